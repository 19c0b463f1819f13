/*
 * Draws a tool button whose menu arrow comes and goes with HasArrow(), and whose icon can be shown
 * in gray. Size, style option and mouse handling each ask HasArrow() anew, so they agree on
 * whether there is an arrow. A press on the arrow goes to OnDrop if it is set.
 */
#include "foundation/controls/arrow_button.h"

#include <QMouseEvent>
#include <QStyleOptionToolButton>

namespace {

QIcon Grayed(const QPixmap &picture)
{
    // With 32 bits a pixel, each scan line can be read as QRgb values.
    QImage image = picture.toImage().convertToFormat(QImage::Format_ARGB32);
    for (int y = 0; y < image.height(); ++y) {
        auto *pixels = reinterpret_cast<QRgb *>(image.scanLine(y));
        for (int x = 0; x < image.width(); ++x) {
            const int gray = qGray(pixels[x]);
            pixels[x] = qRgba(gray, gray, gray, qAlpha(pixels[x]));
        }
    }
    const QPixmap gray = QPixmap::fromImage(image);
    QIcon icon;
    // One picture serves all modes, as the caller has already picked the enabled or disabled look;
    // otherwise Qt would derive a disabled version itself.
    for (const QIcon::Mode mode : {QIcon::Normal, QIcon::Disabled, QIcon::Active, QIcon::Selected})
        icon.addPixmap(gray, mode);
    return icon;
}

} // namespace

TkivArrowButton::TkivArrowButton(QWidget *parent) : QToolButton(parent)
{
    setAutoRaise(true);
    setFocusPolicy(Qt::NoFocus);
    setCursor(Qt::PointingHandCursor);
    setPopupMode(MenuButtonPopup);
}

void TkivArrowButton::SetGlyphGrayed(bool value)
{
    // Only the flag changes here; the icon is turned gray whenever a style option is filled.
    FGlyphGrayed = value;
    update();
}

QSize TkivArrowButton::sizeHint() const
{
    QSize size = QToolButton::sizeHint(); // with room for an arrow, whether there is one or not
    // With a hint of 40 and an indicator of 12, a button without an arrow gets 28.
    if (!HasArrow())
        size.rwidth() -= style()->pixelMetric(QStyle::PM_MenuButtonIndicator, nullptr, this);
    return size;
}

void TkivArrowButton::initStyleOption(QStyleOptionToolButton *option) const
{
    QToolButton::initStyleOption(option);
    option->features.setFlag(QStyleOptionToolButton::MenuButtonPopup, HasArrow());
    option->subControls.setFlag(QStyle::SC_ToolButtonMenu, HasArrow());
    if (FGlyphGrayed && !option->icon.isNull()) {
        const auto mode = isEnabled() ? QIcon::Normal : QIcon::Disabled;
        option->icon =
            Grayed(option->icon.pixmap(option->iconSize, mode, isChecked() ? QIcon::On : QIcon::Off));
    }
}

void TkivArrowButton::mousePressEvent(QMouseEvent *event)
{
    QStyleOptionToolButton option;
    initStyleOption(&option);
    const QRect arrow =
        style()->subControlRect(QStyle::CC_ToolButton, &option, QStyle::SC_ToolButtonMenu, this);
    // OnDrop replaces the normal press, so the button does not go down.
    if (OnDrop && event->button() == Qt::LeftButton && arrow.contains(event->position().toPoint()))
        OnDrop();
    else if (HasArrow())
        QToolButton::mousePressEvent(event);
    else
        QAbstractButton::mousePressEvent(event); // the other one takes the whole button for an arrow
}
