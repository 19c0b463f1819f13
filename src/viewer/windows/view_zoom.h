#pragma once

#include "image_model/image/isobr.h"

#include <QWidget>

#include <functional>

// The magnifier: floats over the images and shows enlarged, and in a window of its own, what lies
// under its middle. The left button moves it, both buttons change its window, the wheel zooms, and
// with Ctrl or Alt it changes its size. The viewer keeps the focus.
class TfrmViewZoom : public QWidget {
public:
    explicit TfrmViewZoom(QWidget *viewer);

    std::function<void(QImage &picture)> OnGetImage; // fills all of it; called when it is painted
    std::function<void()> OnZoomSizeChange;
    QPoint WindowCenterInScreen() const { return mapToGlobal(QPoint(width() / 2, height() / 2)); }

    static constexpr int SmallestSide = 11;
    double Zoom = 2;
    int WindowWidth = 2, WindowLevel = 0;
    std::weak_ptr<TIsobr> Image; // that they belong to

protected:
    void paintEvent(QPaintEvent *event) override;
    void moveEvent(QMoveEvent *) override { update(); }
    void mousePressEvent(QMouseEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;
    void wheelEvent(QWheelEvent *event) override;

private:
    void ChangeSize(int sign);

    bool FProcessing = false; // a drag
    QPoint FSavePos;
    int FWheelDelta = 0; // not yet a whole notch
};
