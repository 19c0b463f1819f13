/*
 * Makes, selects and drags annotations with the mouse. A press with a tool creates an object
 * without points; the releases add them, until the number for its kind is reached or, for kinds
 * without a fixed number, the right button closes it. Without a tool a press picks an object, and
 * each move shifts it by the step since the last mouse position. FNewDrawObject is set as long as
 * an insertion or drag is on, and afterwards remains as the selection.
 */
#include "imaging/dicom_image.h"
#include "imaging/draw/draw_objects.h"
#include "platform/text/code_page.h"

#include <QPainter>

#include <algorithm>
#include <cmath>

// Changing from one tool to another leaves an object being made alone; only ldmiNone ends it, and
// drops it when it has fewer than two points.
void TDicomDrawObjects::SetLeaderMouserInspect(TLeaderMouserInspect value)
{
    if (value == FLeaderMouserInspect)
        return;
    FLeaderMouserInspect = value;
    if (!FObjectInserting || value != ldmiNone)
        return;
    FObjectInserting = false;
    if (FNewDrawObject->GetCount() < 2)
        RemoveSelectedDrawObject();
    else if (OnAfterNewDrawObject)
        OnAfterNewDrawObject(*FNewDrawObject);
}

bool TDicomDrawObjects::MouseDown(Qt::MouseButton button, TPoint mouse, int frameIndex)
{
    if (FObjectInserting)
        return false;
    Deselect();
    if (FLeaderMouserInspect != ldmiNone) {
        if (button == Qt::RightButton)
            return true;
        FNewDrawObject = &Add(FLeaderMouserInspect);
        FNewDrawObject->RelateFrameIndex = frameIndex;
        FObjectInserting = true;
        return false;
    }
    // The first hit in list order wins, so of overlapping objects the one drawn earlier is taken.
    for (const auto &object : FList) {
        if (!object->IsOnFrame(frameIndex))
            continue;
        FDrag = object->HitTest(mouse);
        if (FDrag.State == cdsNone)
            continue;
        FNewDrawObject = object.get();
        FMouseMovePoint = mouse;
        return false;
    }
    return true;
}

bool TDicomDrawObjects::MouseMove(TPoint mouse)
{
    if (FObjectInserting) {
        FMouseMovePoint = mouse;
        return true;
    }
    if (FDrag.State != cdsNone) {
        FCursor = FNewDrawObject->CursorFor(FDrag);
        DragTo(mouse, FDrag);
        return false;
    }
    FCursor = Qt::ArrowCursor;
    for (const auto &object : FList) {
        if (const TDragHit hit = object->HitTest(mouse); hit.State != cdsNone) {
            FCursor = object->CursorFor(hit);
            break;
        }
    }
    return false;
}

void TDicomDrawObjects::DragTo(TPoint mouse, TDragHit hit)
{
    TDicomDrawObject &object = *FNewDrawObject;
    // Each step counts from the last position, not from the start of the drag, so that position is
    // renewed on every call.
    const TPoint from = std::exchange(FMouseMovePoint, mouse);
    object.Drag(hit, FOwnImageData.ImageCood().ScrStep2Bmp(mouse.X - from.X, mouse.Y - from.Y));
    Modify = true;
    // Measuring a region goes through its pixels, which would be repeated at every step of the
    // mouse.
    if (hit.State == cdsMove && !IsRegionKind(object.Kind()))
        object.Measure();
    const TEvent &event = hit.State == cdsMove ? OnAfterObjectMove : OnAfterObjectSize;
    if (event)
        event(object);
}

bool TDicomDrawObjects::MouseUp(Qt::MouseButton button, TPoint mouse)
{
    if (!FNewDrawObject)
        return true;
    if (!FObjectInserting) {
        // Cleared before the last step, so that the drag is over when the handlers run; the object
        // stays selected.
        if (const TDragHit hit = std::exchange(FDrag, {}); hit.State != cdsNone)
            DragTo(mouse, hit);
        return true;
    }
    if (DrawObjectKind(FNewDrawObject->Kind()).MaxPoint <= 0 && button == Qt::RightButton) {
        CloseContour(mouse);
        return false;
    }
    AddPointAt(mouse);
    const int points = DrawObjectKind(FNewDrawObject->Kind()).MaxPoint;
    // Kinds without a fixed number have 0 or less here and must not end at their first point.
    if (points > 0 && FNewDrawObject->GetCount() >= points)
        AddLastPoint();
    return false;
}

void TDicomDrawObjects::AddPointAt(TPoint mouse)
{
    const TPointF point = FOwnImageData.ImageCood().Scr2Bmp(mouse);
    FNewDrawObject->AddPoint(point.X, point.Y);
    FMouseMovePoint = mouse;
}

void TDicomDrawObjects::AddLastPoint()
{
    TDicomDrawObject &object = *FNewDrawObject;
    // The opposite corner is made here: a first corner at 100, 50 gets its second at 108, 58.
    if (IsRegionKind(object.Kind()) || object.Kind() == ldmiSolidRect) {
        constexpr float firstSize = 8; // to be pulled to its own
        object.AddPoint(object.Point(0).X + firstSize, object.Point(0).Y + firstSize);
    }
    object.PlaceText();
    FObjectInserting = false;
    if (OnAfterNewDrawObject)
        OnAfterNewDrawObject(object);
    if ((object.Kind() != ldmiText && object.Kind() != ldmiArrow) || !object.UserText.empty() || !OnAskText)
        return;
    // The view goes on working while the user types.
    const std::string text = ToAnsi(OnAskText());
    // Compares addresses only, as the object may be gone by now; its text is then dropped.
    if (std::ranges::any_of(FList, [&](const auto &item) { return item.get() == &object; }))
        object.UserText = text;
}

// The right button, on objects of any number of points.
void TDicomDrawObjects::CloseContour(TPoint mouse)
{
    TDicomDrawObject &object = *FNewDrawObject;
    const int count = object.GetCount();
    Modify = true;
    switch (object.Kind()) {
    case ldmiVentricularPolyon:
        break;
    case ldmiCAPoly:
        // PloyID becomes the index of the first contour's last point, 4 after 5 points. The second
        // contour needs 4 points of its own: with 9 in all, 9 - 1 - 4 = 4 finishes, while with 8
        // drawing goes on.
        if (object.PloyID > 0 && count - 1 - object.PloyID > 3)
            FinishContour();
        else if (object.PloyID <= 0 && count > 2)
            object.PloyID = count - 1; // the next point begins the second contour
        break;
    case ldmiPolyonA:
        // The place of the right click becomes a point too, but count is from before it: after 2
        // points a third is added and drawing goes on, after 3 the fourth closes the contour.
        AddPointAt(mouse);
        if (count > 2)
            FinishContour();
        break;
    default:
        FinishContour();
    }
}

void TDicomDrawObjects::FinishContour()
{
    FObjectInserting = false;
    if (FNewDrawObject->GetCount() < 2) {
        RemoveSelectedDrawObject();
        return;
    }
    FNewDrawObject->Measure();
    FNewDrawObject->PlaceText();
    if (OnAfterNewDrawObject)
        OnAfterNewDrawObject(*FNewDrawObject);
}

void TDicomDrawObjects::DrawRubberBand(QPainter &canvas) const
{
    const int count = FObjectInserting ? FNewDrawObject->GetCount() : 0;
    const TLeaderMouserInspect kind = count > 0 ? FNewDrawObject->Kind() : ldmiNone;
    if (kind == ldmiNone || (count == 2 && kind != ldmiAngle))
        return;
    canvas.save();
    canvas.setCompositionMode(QPainter::RasterOp_SourceXorDestination); // seen on any picture
    canvas.setPen(Qt::white);
    canvas.setBrush(Qt::NoBrush);
    const QPoint from = ToQPoint(FNewDrawObject->ScreenPoint(count - 1)), to = ToQPoint(FMouseMovePoint);
    const QRect box(std::min(from.x(), to.x()), std::min(from.y(), to.y()), std::abs(from.x() - to.x()),
                    std::abs(from.y() - to.y()));
    const bool isRound = kind == ldmiROI_Cycle || kind == ldmiCycle || kind == ldmiSolidRect;
    if (isRound || !IsBoxKind(kind))
        canvas.drawLine(from, to);
    if (isRound)
        canvas.drawEllipse(box);
    else if (IsBoxKind(kind))
        canvas.drawRect(box);
    if (kind == ldmiArrow) {
        constexpr int cross = 4, smallest = 11;
        canvas.drawLine(from - QPoint(cross, 0), from + QPoint(cross, 0));
        canvas.drawLine(from - QPoint(0, cross), from + QPoint(0, cross));
        // The head reaches 2 units back and half a unit to either side, hence atan(0.25) and
        // sqrt(4.25). A unit is a quarter of the arrow's length, at most 8: for 50 pixels 12.5
        // becomes 8, so 16 back and 4 aside.
        const double along = std::atan2(from.y() - to.y(), from.x() - to.x()), spread = std::atan(0.25);
        const double length = std::min(std::hypot(box.width(), box.height()) / 4, 8.0) * std::sqrt(4.25);
        for (const double angle : {along - spread, along + spread})
            if (box.width() >= smallest && box.height() >= smallest)
                canvas.drawLine(to,
                                to + QPointF(length * std::cos(angle), length * std::sin(angle)).toPoint());
    }
    canvas.restore();
}
