/*
 * Adapts Qt's scroll bar so that the page step serves only as the length of the thumb, while a
 * separate step says how far a click beside it moves. Range and position set by the program raise
 * no signals, but the user's actions do.
 */
#include "viewer/panels/scroll_bar.h"

#include "foundation/application.h"

#include <QSignalBlocker>
#include <QStyleOptionSlider>
#include <QWheelEvent>

#include <algorithm>

ThxScrollBar::ThxScrollBar(Qt::Orientation orientation, QWidget *parent) : QScrollBar(orientation, parent)
{
    setFocusPolicy(Qt::StrongFocus);
    setContextMenuPolicy(Qt::NoContextMenu);
    ConnectHandler(this, &QAbstractSlider::actionTriggered, this, &ThxScrollBar::StepPage);
}

void ThxScrollBar::SetRange(int maxActual, int largeChange)
{
    const QSignalBlocker silence(this);
    FLargeChange = largeChange;
    setRange(0, maxActual);
    // The thumb's length depends on the range, so it follows each change of it.
    UpdatePageSize();
}

void ThxScrollBar::SetPosition(int value)
{
    const QSignalBlocker silence(this);
    setValue(value);
}

void ThxScrollBar::UpdatePageSize()
{
    QStyleOptionSlider option;
    initStyleOption(&option);
    const QSize track =
        style()->subControlRect(QStyle::CC_ScrollBar, &option, QStyle::SC_ScrollBarGroove, this).size();
    const int length = orientation() == Qt::Horizontal ? track.width() : track.height();
    const int shortest = style()->pixelMetric(QStyle::PM_ScrollBarSliderMin, &option, this);
    // A track of 300 pixels with MaxActual 100 gives a page of 201. Qt makes the thumb 300 * 201 /
    // 301, about 200 pixels, which leaves 100 for the 100 steps. Longer ranges fall back on the
    // style's shortest thumb.
    setPageStep(std::max(length - MaxActual() + 1, shortest));
}

// The slider has already moved by its page, which here only gives the thumb its length.
void ThxScrollBar::StepPage(int action)
{
    // Works because Qt emits actionTriggered before it applies the new slider position: value() is
    // still the old one, and the position set here replaces Qt's.
    if (action == SliderPageStepAdd)
        setSliderPosition(value() + FLargeChange);
    else if (action == SliderPageStepSub)
        setSliderPosition(value() - FLargeChange);
}

void ThxScrollBar::resizeEvent(QResizeEvent *event)
{
    QScrollBar::resizeEvent(event);
    UpdatePageSize();
}

void ThxScrollBar::mousePressEvent(QMouseEvent *event)
{
    if (OnPress)
        OnPress();
    QScrollBar::mousePressEvent(event);
}

// Qt's goes back at the right arrow.
void ThxScrollBar::keyPressEvent(QKeyEvent *event)
{
    const bool back = event->key() == Qt::Key_Left;
    if (back || event->key() == Qt::Key_Right)
        triggerAction(back ? SliderSingleStepSub : SliderSingleStepAdd);
    else
        QScrollBar::keyPressEvent(event);
}

void ThxScrollBar::wheelEvent(QWheelEvent *event)
{
    // Qt passes an ignored wheel event on to the parent widget.
    event->ignore();
}
