#pragma once

#include "viewer/panels/image_view.h"
#include "viewer/panels/mpr/mpr_planes.h"

// Shows one plane of an MPR layout with the lines of the two others, which take the mouse
// before anything else on the picture but what the user draws.
class TImageViewMPR : public TImageView {
public:
    explicit TImageViewMPR(TPanelImage *parentPanel);

    void SetPlanes(const std::shared_ptr<TMPRPlanes> &planes, TPanelTypeMPR plane);
    const std::shared_ptr<TMPRPlanes> &Planes() const { return FPlanes; }

protected:
    void mousePressEvent(QMouseEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;

private:
    struct TDraggedLine {
        ThxLineMPR *Line;
        TLineMPRMode Mode;
    };
    // The uppermost line at that place; two when both would move along their normals.
    std::vector<TDraggedLine> FindLines(QPointF pos) const;
    void DragLines(QPointF pos);
    void PaintLines(QPainter &canvas) const;

    std::shared_ptr<TMPRPlanes> FPlanes;
    TPanelTypeMPR FPlane = ptAxial;
    std::vector<TDraggedLine> FDragged;
    QPointF FSaveMousePos;
};
