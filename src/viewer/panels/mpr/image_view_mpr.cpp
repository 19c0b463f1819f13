/*
 * Lets the user drag the lines of the other planes over the picture of one plane. A press looks
 * for lines under the mouse and keeps them in FDragged; while that is filled, moves go to
 * DragLines, and otherwise events pass to TImageView. DragLines changes the planes through the
 * lines, then reports each changed plane through OnSliceChanged. The planes are shared between
 * views through FPlanes.
 */
#include "viewer/panels/mpr/image_view_mpr.h"

#include "image_model/image/cursors.h"
#include "viewer/panels/panel_image.h"

#include <algorithm>

TImageViewMPR::TImageViewMPR(TPanelImage *parentPanel) : TImageView(parentPanel)
{
    // DrawOver calls this between the slice line and the 3D cursor, already clipped to the image
    // area.
    OnPaintOver = [this](QPainter &canvas) { PaintLines(canvas); };
}

void TImageViewMPR::SetPlanes(const std::shared_ptr<TMPRPlanes> &planes, TPanelTypeMPR plane)
{
    // FDragged points at lines inside the old planes, so it must be emptied before these are let
    // go.
    FDragged.clear();
    FPlanes = planes;
    FPlane = plane;
}

void TImageViewMPR::PaintLines(QPainter &canvas) const
{
    if (!FPlanes || !FPlanes->LinesVisible || !IsobrData())
        return;
    for (const ThxLineMPR &line : FPlanes->LinesIn(FPlane))
        line.Paint(canvas, IsobrData()->ImageViewArea);
}

std::vector<TImageViewMPR::TDraggedLine> TImageViewMPR::FindLines(QPointF pos) const
{
    const bool isHalfDrawn = HasMeasuringTool() || OnPaintDrawing;
    if (!FPlanes || !FPlanes->LinesVisible || !IsobrData() || isHalfDrawn)
        return {};
    // They cross where the user looks, and measures: a chosen tool draws on their bodies, too.
    const bool handlesOnly = ParentPanel()->AnalisImageForm().IsMeasuring();
    const auto modeOf = [&](const ThxLineMPR &line) {
        const TLineMPRMode mode = line.GetProcessingMode(pos, IsobrData()->ImageViewArea);
        return handlesOnly && mode == lmMoveNormal ? lmNone : mode;
    };
    // Bound by reference, so that the pointers returned lead to the lines in FPlanes and not to
    // copies. PaintLines draws upper last, which is why it is preferred below.
    auto &[lower, upper] = FPlanes->LinesIn(FPlane);
    const TLineMPRMode lowerMode = modeOf(lower), upperMode = modeOf(upper);
    // Where the two bodies cross, both are taken and the crossing point follows the mouse.
    if (lowerMode == lmMoveNormal && upperMode == lmMoveNormal)
        return {{&upper, upperMode}, {&lower, lowerMode}};
    if (upperMode != lmNone)
        return {{&upper, upperMode}};
    if (lowerMode != lmNone)
        return {{&lower, lowerMode}};
    return {};
}

void TImageViewMPR::mousePressEvent(QMouseEvent *event)
{
    setFocus(Qt::MouseFocusReason); // first: a thickness that was being typed moves the lines
    if (event->buttons() == Qt::LeftButton)
        FDragged = FindLines(event->position());
    if (FDragged.empty()) {
        TImageView::mousePressEvent(event);
        return;
    }
    FSaveMousePos = event->position();
    SetActive(true);
}

void TImageViewMPR::mouseMoveEvent(QMouseEvent *event)
{
    if (!(event->buttons() & Qt::LeftButton)) // the release can have gone to a dialog
        FDragged.clear();
    if (!FDragged.empty()) {
        DragLines(event->position());
        return;
    }
    const auto lines = event->buttons() ? std::vector<TDraggedLine>() : FindLines(event->position());
    if (lines.empty()) {
        TImageView::mouseMoveEvent(event);
        return;
    }
    SetMeasuringCursor(lines.size() > 1 ? ImageCursor(crCross)
                                        : lines.front().Line->GetModeCursor(lines.front().Mode));
    // The base class is passed over here, so the pixel value has to be shown from this place.
    ParentPanel()->AnalisImageForm().ShowPixelValue(event->pos().x(), event->pos().y(), this);
}

void TImageViewMPR::DragLines(QPointF pos)
{
    std::vector<TPanelTypeMPR> changed;
    for (const auto &[line, mode] : FDragged)
        if (line->MouseProcessing(mode, FSaveMousePos, pos, IsobrData()->ImageViewArea))
            changed.push_back(FPlanes->PlaneOf(*line));
    // Each move starts where the last one ended, even if no line could follow.
    FSaveMousePos = pos;
    if (changed.empty())
        return;
    // True for the dragged lines, which MouseProcessing has already placed.
    FPlanes->SetLineLocations([this](const ThxLineMPR &line) {
        return std::ranges::find(FDragged, &line, &TDraggedLine::Line) != FDragged.end();
    });
    for (const TPanelTypeMPR plane : changed)
        if (FPlanes->OnSliceChanged)
            FPlanes->OnSliceChanged(plane);
}

void TImageViewMPR::mouseReleaseEvent(QMouseEvent *event)
{
    if (FDragged.empty()) {
        TImageView::mouseReleaseEvent(event);
        return;
    }
    // Letting go of another button does not end the drag.
    if (event->button() != Qt::LeftButton)
        return;
    FDragged.clear();
    SetMeasuringCursor(QCursor());
}
