/*
 * Holds the points of an annotation and the list that owns the annotations of one image. Each
 * object has an allocation of its own, so references to it stay valid while the list grows and end
 * only with its removal. The selected or half-made object is a plain pointer into that list, and
 * each removal clears it when its object goes. Modify is only raised here, never lowered.
 */
#include "imaging/draw/draw_objects.h"

#include "imaging/dicom_image.h"
#include "imaging/geometry/plane_geometry.h"
#include "platform/rounding.h"

#include <algorithm>
#include <utility>

namespace {

constexpr float TextDistance = 20;

} // namespace

void TDicomDrawObject::AddPoint(float x, float y)
{
    FParent.Modify = true;
    FPoints.push_back({x, y});
    if (GetCount() == 1)
        TextPoint = {x + TextDistance, y + TextDistance};
}

void TDicomDrawObject::PlaceText()
{
    const TPointF start = Point(FKind == ldmiAngle ? 1 : 0);
    TextPoint = {start.X + TextDistance, start.Y + TextDistance};
}

void TDicomDrawObject::ClearPoints()
{
    FParent.Modify |= !FPoints.empty();
    FPoints.clear();
}

// Unlike AddPoint, leaves Modify as it is.
void TDicomDrawObject::SetPoint(int index, TPointF value)
{
    if (index >= 0 && index < GetCount())
        FPoints[static_cast<std::size_t>(index)] = value;
}

TPoint TDicomDrawObject::ScreenPoint(int index) const
{
    return index >= 0 && index < GetCount() ? FParent.Image().ImageCood().Bmp2Scr(Point(index)) : TPoint();
}

TPoint TDicomDrawObject::ScreenTextPoint() const
{
    return FParent.Image().ImageCood().Bmp2Scr(TextPoint);
}

TRect TDicomDrawObject::Rect() const
{
    // Starts inside out, so that the first point from 0 to 65535 sets all sides. Without points it
    // stays that way, with its left beyond its right.
    TRect rect{65535, 65535, 0, 0};
    for (const TPointF point : FPoints) {
        const int x = TruncTo(point.X), y = TruncTo(point.Y);
        rect = {std::min(rect.Left, x), std::min(rect.Top, y), std::max(rect.Right, x),
                std::max(rect.Bottom, y)};
    }
    return rect;
}

bool TDicomDrawObject::IsNearLine(int x, int y) const
{
    constexpr double near = 3;
    const TPointF from = Point(0), to = Point(1);
    TVec2D nearest;
    double place;
    return DistancePointToSegment2D({double(x), double(y)}, {{from.X, from.Y}, {to.X, to.Y}}, nearest, place)
           < near;
}

TDicomDrawObject &TDicomDrawObjects::Add(TLeaderMouserInspect kind)
{
    Modify = true;
    TDicomDrawObject &object = *FList.emplace_back(std::make_unique<TDicomDrawObject>(*this, kind));
    object.LabelPosition = FLabelPosition;
    return object;
}

TDicomDrawObject *TDicomDrawObjects::GetDrawObject(int index) const
{
    return index >= 0 && index < GetCount() ? FList[static_cast<std::size_t>(index)].get() : nullptr;
}

// The first match counts; an empty name finds the first object without one.
TDicomDrawObject *TDicomDrawObjects::FindByObjectName(std::string_view name) const
{
    const auto found = std::ranges::find(FList, name, [](const auto &object) { return object->ObjectName; });
    return found == FList.end() ? nullptr : found->get();
}

void TDicomDrawObjects::RemoveAll()
{
    Modify |= !FList.empty();
    Deselect();
    FList.clear();
}

// The three go together: an insertion or a drag uses FNewDrawObject without a check, so neither
// may outlast it.
void TDicomDrawObjects::Deselect()
{
    FNewDrawObject = nullptr;
    FObjectInserting = false;
    FDrag = {};
}

void TDicomDrawObjects::RemoveSelectedDrawObject()
{
    if (!FNewDrawObject)
        return;
    Modify = true;
    // Deselect has to follow, since it clears the pointer that is compared here.
    std::erase_if(FList, [this](const auto &object) { return object.get() == FNewDrawObject; });
    Deselect();
}

void TDicomDrawObjects::RemoveKind(TLeaderMouserInspect kind)
{
    // Asks the selected object for its kind while it still exists.
    if (FNewDrawObject && FNewDrawObject->Kind() == kind)
        Deselect();
    if (std::erase_if(FList, [kind](const auto &object) { return object->Kind() == kind; }) > 0)
        Modify = true;
}

void TDicomDrawObjects::CopyFrom(const TDicomDrawObjects &source, int frameIndex)
{
    Modify = true;
    SetLabelPosition(source.FLabelPosition);
    // Counted before the loop, as Add would otherwise keep lengthening the list that is walked.
    const int count = source.GetCount(); // the source may be this list
    for (int i = 0; i < count; ++i) {
        const TDicomDrawObject &from = *source.GetDrawObject(i);
        if (!from.IsOnFrame(frameIndex) || from.Kind() == ldmiSelectRect)
            continue;
        TDicomDrawObject &copy = Add(from.Kind());
        copy.CalText = from.CalText;
        copy.UserText = from.UserText;
        copy.TextIndex = from.TextIndex;
        copy.Name = from.Name;
        copy.CanNotMove = from.CanNotMove;
        copy.CanNotResize = from.CanNotResize;
        copy.RulerUnit = from.RulerUnit;
        copy.LabelPosition = from.LabelPosition;
        copy.PenColor32 = from.PenColor32;
        for (int k = 0; k < from.GetCount(); ++k)
            copy.AddPoint(from.Point(k).X, from.Point(k).Y);
        // Has to come after the points, as the first AddPoint moves the text to 20 pixels beside
        // it.
        copy.TextPoint = from.TextPoint;
    }
}

// Replaces what single objects had, and is also the position that Add gives to later ones.
void TDicomDrawObjects::SetLabelPosition(TDicomDrawObjectLabelPosition value)
{
    FLabelPosition = value;
    for (const auto &object : FList)
        object->LabelPosition = value;
}
