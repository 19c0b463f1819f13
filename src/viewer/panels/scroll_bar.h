#pragma once

#include <QScrollBar>

#include <functional>

// A scroll bar over the positions 0 to MaxActual. Its thumb is as long as lets one pixel
// stand for one position. The wheel is left to the window, which knows what it scrolls.
class ThxScrollBar : public QScrollBar {
public:
    ThxScrollBar(Qt::Orientation orientation, QWidget *parent);

    int MaxActual() const { return maximum(); }
    int Position() const { return value(); }
    // Both without telling anybody.
    void SetRange(int maxActual, int largeChange);
    void SetPosition(int value);

    std::function<void()> OnPress; // the user takes it, before it moves

protected:
    void resizeEvent(QResizeEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;
    void wheelEvent(QWheelEvent *event) override;

private:
    void UpdatePageSize();
    void StepPage(int action);

    int FLargeChange = 1; // positions that a click beside the thumb moves
};
