#pragma once

#include "image_model/image/isobr.h"
#include "measure/overlays/line_overlays.h"

#include <QWidget>

#include <functional>

// Shows the picture of an implant as large as it fits, with distance lines. The right button moves them.
class TProtezPanel : public QWidget {
public:
    explicit TProtezPanel(QWidget *parent) : QWidget(parent) {}

    const IIsobr &Image() const { return FImage; }
    void SetImage(const IIsobr &image); // null: none
    void SetDrawing(bool value);        // the left button draws a line
    void DeleteLines();
    void ScaleChanged();

    std::function<void(const std::shared_ptr<TkivIsmerLine> &)> OnLineDrawn; // the image has it

protected:
    void paintEvent(QPaintEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;

private:
    bool HasImage() const { return FImage && !FImage->Empty(); }
    double Zoom() const;
    QRect ImageCanvasRect() const;
    TOverlayFrame Frame() const;

    IIsobr FImage;
    bool FDrawing = false;
    std::shared_ptr<TkivImageOverlay> FHeld;
    std::shared_ptr<TkivIsmerLine> FNewLine; // FHeld, until it is drawn
    TOverlayHit FHit;
    QPointF FMousePos;
};
