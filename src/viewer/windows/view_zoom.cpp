/*
 * A frameless square lens that gets its content from OnGetImage at each paint and keeps the zoom
 * and window settings used to make it. A left drag moves the lens, and a drag with both buttons
 * changes width and level. The wheel changes the zoom, or the size with Alt or Ctrl, and reports
 * through OnZoomSizeChange. The callbacks are called unchecked, so they must be set before the
 * lens is shown.
 */
#include "viewer/windows/view_zoom.h"

#include "foundation/theme.h"
#include "image_model/geometry/view_area.h"
#include "image_model/image/cursors.h"
#include "platform/rounding.h"

#include <QImage>
#include <QPainter>
#include <QScreen>
#include <QWheelEvent>

#include <algorithm>

TfrmViewZoom::TfrmViewZoom(QWidget *viewer)
    : QWidget(viewer, Qt::Tool | Qt::FramelessWindowHint | Qt::WindowDoesNotAcceptFocus)
{
    setAttribute(Qt::WA_ShowWithoutActivating);
    // Qt then does not clear the background, so paintEvent has to cover the whole window.
    setAttribute(Qt::WA_OpaquePaintEvent);
    setMinimumSize(SmallestSide, SmallestSide);
}

void TfrmViewZoom::paintEvent(QPaintEvent *)
{
    // A new QImage has undefined pixels; OnGetImage must fill all of them.
    QImage picture(size(), QImage::Format_RGB32);
    OnGetImage(picture);
    QPainter canvas(this);
    canvas.drawImage(0, 0, picture);
    canvas.setPen(Theme::DisabledText); // else its edge could be taken for anatomy
    canvas.drawRect(rect().adjusted(0, 0, -1, -1));
}

void TfrmViewZoom::mousePressEvent(QMouseEvent *event)
{
    // The second button of a two-button drag ends here too, and leaves the drag begun by the first
    // one running.
    if (event->modifiers() || (event->buttons() != Qt::LeftButton && event->buttons() != Qt::RightButton))
        return;
    FSavePos = event->pos();
    FProcessing = true;
}

void TfrmViewZoom::mouseMoveEvent(QMouseEvent *event)
{
    if (!FProcessing)
        return;
    if (event->buttons() == Qt::LeftButton && !event->modifiers()) {
        setCursor(Qt::SizeAllCursor);
        move(event->globalPosition().toPoint() - FSavePos);
    } else if (event->buttons().testFlags(Qt::LeftButton | Qt::RightButton)) {
        setCursor(ImageCursor(crJarkKontr));
        const QPoint delta = event->pos() - FSavePos;
        WindowWidth = std::max(2, WindowWidth - ScaleByThousands(WindowWidth, delta.x()));
        WindowLevel += ScaleByThousands(WindowLevel, delta.y());
        // Here the delta counts from the last event, so the position moves on; in a left drag it
        // stays the point at which the lens was grabbed.
        FSavePos = event->pos();
        update();
    }
}

void TfrmViewZoom::mouseReleaseEvent(QMouseEvent *)
{
    // Releasing either button ends the drag, even if the other is still down.
    FProcessing = false;
    unsetCursor();
}

void TfrmViewZoom::wheelEvent(QWheelEvent *event)
{
    constexpr int notch = 120;
    event->accept();
    FWheelDelta += event->angleDelta().y() + event->angleDelta().x(); // with Alt it comes in x
    // Small deltas add up: three of 50 make one step and leave 30 for the next event. Turning up
    // lowers the zoom by an eighth, from 4 to 3.5; turning down raises it, from 4 to 4.5.
    for (; std::abs(FWheelDelta) >= notch; FWheelDelta -= FWheelDelta > 0 ? notch : -notch) {
        const int sign = FWheelDelta > 0 ? 1 : -1;
        if (event->modifiers() & (Qt::AltModifier | Qt::ControlModifier))
            ChangeSize(sign);
        else
            Zoom = std::clamp(Zoom - Zoom * sign / 8, 0.01, 64.0);
    }
    update();
    OnZoomSizeChange();
}

// The middle stays where it is.
void TfrmViewZoom::ChangeSize(int sign)
{
    const QSize area = screen()->availableSize();
    // Changes by a fortieth: from 400, a turn up gives 390 and a turn down 410. Growth stops at
    // the screen's shorter side, while a step below SmallestSide is dropped.
    const int side = std::min(width() - static_cast<int>(RoundEven(width() * sign / 40.0)),
                              std::min(area.width(), area.height()));
    if (side < SmallestSide)
        return;
    // From 400 to 390 the shift is -5, so the corner moves 5 right and 5 down.
    const int shift = (side - width()) / 2;
    setGeometry(x() - shift, y() - shift, side, side);
}
