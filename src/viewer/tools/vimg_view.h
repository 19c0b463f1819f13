#pragma once

#include "image_model/image/isobr.h"

#include <QImage>
#include <QWidget>

// Shows one image, zoomed and moved by whoever owns the view.
class ThxImageView : public QWidget {
public:
    explicit ThxImageView(QWidget *parent = nullptr);

    void SetImage(const IIsobr &value); // fits it into the view
    void ImageChanged();                // its pixels
    void MoveImage(double dx, double dy);
    void ZoomChange(int delta, QPointF point); // which stays where it is; 50 is an eighth less
    double Zoom() const { return FImageViewArea.Zoom; }

    std::function<void(QMouseEvent &)> OnMouse; // pressed, moved, released

protected:
    void resizeEvent(QResizeEvent *event) override;
    void paintEvent(QPaintEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override { OnMouse(*event); }
    void mouseMoveEvent(QMouseEvent *event) override { OnMouse(*event); }
    void mouseReleaseEvent(QMouseEvent *event) override { OnMouse(*event); }

private:
    void FitImage();
    void SetZoom(double zoom, QPointF from, QPointF to); // the image's point at from comes to to
    void Render();

    IIsobr FImage;
    TImageViewArea FImageViewArea;
    QImage FBmpView;
    bool FImageChanged = true;
};
