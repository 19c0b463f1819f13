/*
 * Draws a picture centred and scaled to the widget, with its measuring lines on top, and turns
 * mouse events into drawing or moving those lines. A press chooses the held line and the part that
 * is hit, moves drag it, and the release lets it go. A new line stays apart from the picture's
 * list until it is finished, then it is added and reported. Painting and mouse handling share one
 * frame, so lines are hit where they are seen.
 */
#include "viewer/reference/protez_panel.h"

#include "image_model/image/image_routines.h"
#include "measure/overlays/overlay_canvas.h"
#include "measure/regions/ismer_list.h"
#include "platform/rounding.h"

#include <QMouseEvent>
#include <QPainter>

#include <algorithm>
#include <utility>

void TProtezPanel::SetImage(const IIsobr &image)
{
    // Held and unfinished lines refer to the former picture, so they are dropped before it is
    // replaced.
    FHeld.reset();
    FNewLine.reset();
    FImage = image;
    update();
}

void TProtezPanel::SetDrawing(bool value)
{
    FDrawing = value;
    if (value)
        setCursor(Qt::CrossCursor);
    else
        unsetCursor();
}

void TProtezPanel::DeleteLines()
{
    if (FImage)
        FImage->OverlayList().Clear();
    update();
}

void TProtezPanel::ScaleChanged()
{
    if (!FImage)
        return;
    // Lines keep a computed value, which a new scale makes out of date.
    for (const auto &line : FImage->OverlayList())
        line->CalcValue();
    update();
}

double TProtezPanel::Zoom() const
{
    // The smaller ratio lets the whole picture fit: 400 x 200 in a panel of 800 x 600 gives min(2,
    // 3) = 2, drawn as 800 x 400 with its corner at (0, 100). The picture must not be empty, as
    // its size is the divisor.
    return std::min(double{1} * width() / FImage->Width(), double{1} * height() / FImage->Height());
}

QRect TProtezPanel::ImageCanvasRect() const
{
    const QSize size(RoundTo(FImage->Width() * Zoom()), RoundTo(FImage->Height() * Zoom()));
    return {QPoint((width() - size.width()) / 2, (height() - size.height()) / 2), size};
}

TOverlayFrame TProtezPanel::Frame() const
{
    const QPoint corner = ImageCanvasRect().topLeft();
    return {{{}, MakePointF(corner.x(), corner.y())}, Zoom(), size()};
}

void TProtezPanel::paintEvent(QPaintEvent *)
{
    QPainter canvas(this);
    canvas.fillRect(rect(), palette().color(QPalette::Dark));
    if (!HasImage())
        return;
    const QRect place = ImageCanvasRect();
    // Left plus width is used because QRect::right() lies one pixel short of the edge.
    FImage->StretchDraw(canvas, TRectF(place.left(), place.top(), place.left() + place.width(),
                                       place.top() + place.height()));
    const TOverlayCanvas overlays(canvas, Frame());
    FImage->OverlayList().Draw(overlays);
    if (FNewLine)
        FNewLine->Draw(overlays);
}

void TProtezPanel::mousePressEvent(QMouseEvent *event)
{
    // While one line is held, a second button cannot take another.
    if (!HasImage() || FHeld)
        return;
    FMousePos = event->position();
    if (event->button() == Qt::LeftButton && FDrawing) {
        const double fontHeight = 0.65 * GetOverlayFontSize(width(), height(), 8, 30);
        FNewLine = std::make_shared<TkivIsmerLine>(FMousePos, Frame(), fontHeight);
        FNewLine->AssignIsobr(FImage.get()); // for its value
        FHeld = FNewLine;
        // Moves drag point 1 of the new line, as if it had been hit.
        FHit = {opPoint, 1};
    } else if (event->button() == Qt::RightButton) {
        for (const auto &line : FImage->OverlayList())
            if (const TOverlayHit hit = line->HitTest(FMousePos, Frame())) {
                // The search goes on after a hit, so the last line in the list that matches is
                // taken.
                FHeld = line;
                FHit = hit;
            }
    }
}

void TProtezPanel::mouseMoveEvent(QMouseEvent *event)
{
    if (!FHeld)
        return;
    FHeld->Drag(FHit, std::exchange(FMousePos, event->position()), event->position(), Frame());
    update();
}

void TProtezPanel::mouseReleaseEvent(QMouseEvent *)
{
    FHeld.reset();
    // Empty when an existing line was moved; the release then only lets go of it.
    const auto line = std::exchange(FNewLine, nullptr);
    update();
    if (!line || line->EndDrawing(Frame()) == odTooSmall)
        return;
    FImage->OverlayList().Add(line);
    if (OnLineDrawn)
        OnLineDrawn(line);
}
