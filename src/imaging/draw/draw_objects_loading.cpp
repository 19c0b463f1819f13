/*
 * Replaces the annotations of an image with those that a presentation state holds for it. Each
 * item is checked against the image and repeated for the frames it names, and its graphics and
 * texts become objects with coordinates on the unturned image. One helper converts all
 * coordinates, knowing the state's displayed area, rotation and mirroring. What has unknown units,
 * numbers that are not finite or an unknown type is left out without an error.
 * OnAfterNewDrawObject and OnAfterObjectSize have to be set before, as loaded objects are handed
 * to them.
 */
#include "database/dicom_text.h"
#include "dicom/sequence_items.h"
#include "imaging/dicom_image.h"
#include "imaging/draw/draw_objects.h"
#include "imaging/state_references.h"
#include "platform/text/byte_text.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <set>

// The graphic annotations of a presentation state, ours or of other programs, become draw objects.

namespace {

using TPoints = std::vector<TPointF>;

// Missing values read as 0.
TPoints ReadPoints(const TDicomAttributes &item, std::uint16_t element, int count)
{
    // Values lie as x, y, x, y, so the point at index 3 takes values 6 and 7.
    TPoints points(static_cast<std::size_t>(count));
    const TDicomAttribute *values = item.GetItem(0x0070, element);
    for (int i = 0; values && i < count; ++i)
        points[static_cast<std::size_t>(i)] = {static_cast<float>(values->GetAsFloat(2 * i)),
                                               static_cast<float>(values->GetAsFloat(2 * i + 1))};
    return points;
}

// ReadPoints gives 0, 0 for an absent element as well as for a real 0, 0; this tells them apart.
bool HasValue(const TDicomAttributes &item, std::uint16_t element)
{
    const TDicomAttribute *values = item.GetItem(0x0070, element);
    return values && values->GetCount() > 0;
}

// Where a state's coordinates lie on the image.
class TStateSpace {
public:
    // Rotation comes in degrees, so 270 makes 3 quarter turns. Without a displayed area for this
    // image, display coordinates span the whole of it.
    TStateSpace(const TDicomAttributes &state, const TDicomImage &image, std::string_view uid)
        : FCood(image.ImageCood()),
          FShown{0, 0, static_cast<float>(image.Width()), static_cast<float>(image.Height())},
          FQuartersRight(std::clamp(state.getInteger(0x0070, 0x0042) / 90, 0, 3)),
          FIsMirrored(state.GetString(0x0070, 0x0041) == "Y")
    {
        const TDicomAttributes *area = ItemForImage(state, 0x0070, 0x005A, uid);
        if (!area || !HasValue(*area, 0x0052) || !HasValue(*area, 0x0053))
            return;
        // The pixels that are seen in the corners, counted from 1.
        const TPointF a = ReadPoints(*area, 0x0052, 1).front(), b = ReadPoints(*area, 0x0053, 1).front();
        // The corners may come in any order. Pixel n reaches from n - 1 to n, so an area from 1 to
        // 512 becomes 0 to 512.
        FShown = {std::min(a.X, b.X) - 1, std::min(a.Y, b.Y) - 1, std::max(a.X, b.X), std::max(a.Y, b.Y)};
    }

    // Nothing when it cannot be told where they are: they would be seen, and measured, elsewhere.
    std::optional<TPoints> Read(const TDicomAttributes &item, std::uint16_t element, int count,
                                std::uint16_t unitsElement) const
    {
        const std::string text = item.GetString(0x0070, unitsElement);
        const std::string_view units = TrimControlChars(text);
        // An empty unit is taken as PIXEL.
        if (units != "PIXEL" && units != "DISPLAY" && !units.empty())
            return std::nullopt;
        TPoints points = ReadPoints(item, element, count);
        for (TPointF &point : points) {
            if (!std::isfinite(point.X) || !std::isfinite(point.Y))
                return std::nullopt;
            point = FCood.TurnBack(units == "DISPLAY" ? FromDisplay(point) : point);
        }
        return points;
    }

private:
    // From 0 to 1 across what is shown, after it was turned and then mirrored.
    TPointF FromDisplay(TPointF p) const
    {
        // Undone in reverse order, so mirroring comes first. Each pass takes back one right turn:
        // the upper right corner 1, 0 came from 0, 0. After that, 0.25 across a width of 512 is
        // 128.
        if (FIsMirrored)
            p.X = 1 - p.X;
        for (int i = 0; i < FQuartersRight; ++i)
            p = {p.Y, 1 - p.X};
        return {FShown.Left + p.X * FShown.Width(), FShown.Top + p.Y * FShown.Height()};
    }

    const TCoodZoom FCood;
    TRectF FShown;
    const int FQuartersRight;
    const bool FIsMirrored;
};

// A circle comes as its centre and a point on it.
void MakeEllipse(TPoints &points)
{
    // Needs two points, which the caller has checked. Centre 100, 100 and a point at 103, 104 give
    // radius 5 and the axis ends 95, 100 and 105, 100, then 100, 95 and 100, 105.
    const TPointF center = points[0];
    const float radius = std::hypot(points[1].X - center.X, points[1].Y - center.Y);
    points = {{center.X - radius, center.Y},
              {center.X + radius, center.Y},
              {center.X, center.Y - radius},
              {center.X, center.Y + radius}};
}

// Frames that the image has; every one of them when none is named.
std::set<int> FramesOf(const TDicomAttributes &item, std::string_view uid, int frameCount)
{
    const std::vector<int> named = FramesNamed(item, uid);
    if (named.empty())
        return {frameCount > 1 ? AllFrames : 0};
    // The set merges frames named twice, which would otherwise give an object twice. When the
    // image has none of the named frames it ends up empty, and nothing is loaded.
    std::set<int> frames(named.begin(), named.end());
    std::erase_if(frames, [&](int frame) { return frame < 0 || frame >= frameCount; });
    return frames;
}

} // namespace

void TDicomDrawObjects::LoadAll(const TDicomAttributes &state, std::string_view imageUID)
{
    constexpr int mostPoints = 65535; // of an element with 16 bits
    RemoveAll();
    const TStateSpace space(state, FOwnImageData, imageUID);
    const std::string charSet = state.GetString(0x0008, 0x0005);
    const auto add = [&](TLeaderMouserInspect kind, int frame, const TDicomAttributes &from,
                         const TPoints &points) -> TDicomDrawObject & {
        TDicomDrawObject &object = Add(kind);
        object.RelateFrameIndex = frame;
        object.UserText = DecodeDicomString(from.GetString(0x0070, 0x0006), charSet);
        for (const TPointF point : points)
            object.AddPoint(point.X, point.Y);
        return object;
    };
    const auto loadText = [&](const TDicomAttributes &text, int frame) {
        // Others may give a place for the text instead of a box.
        const bool hasBox = HasValue(text, 0x0010);
        const std::uint16_t units = hasBox ? 0x0003 : 0x0004;
        const auto first = space.Read(text, hasBox ? 0x0010 : 0x0014, 1, units);
        // Without a box both corners are the anchor point, so the text starts with a box of no
        // size.
        const auto last = space.Read(text, hasBox ? 0x0011 : 0x0014, 1, units);
        if (first && last)
            OnAfterObjectSize(add(ldmiText, frame, text, {first->front(), last->front()}));
    };
    const auto loadGraphic = [&](const TDicomAttributes &graphic, int frame) {
        const std::string text = graphic.GetString(0x0070, 0x0023);
        const std::string_view type = TrimControlChars(text);
        const int count = std::clamp(graphic.getInteger(0x0070, 0x0021), 0, mostPoints);
        const bool isCircle = type == "CIRCLE";
        auto points = space.Read(graphic, 0x0022, count, 0x0005);
        // MakeEllipse takes a centre and one point, so a circle with another count is passed over.
        if (!points || KindOfGraphicType(type) == ldmiNone || (isCircle && count != 2))
            return;
        if (isCircle)
            MakeEllipse(*points);
        TDicomDrawObject &object = add(KindOfGraphicType(type), frame, graphic, *points);
        object.PlaceText();
        // Read gives 0, 0 for an absent anchor, hence HasValue; the place set by PlaceText then
        // stays.
        if (const auto anchor = space.Read(graphic, 0x0014, 1, 0x0005); anchor && HasValue(graphic, 0x0014))
            object.TextPoint = anchor->front();
        OnAfterNewDrawObject(object);
        OnAfterObjectSize(object);
    };

    for (int i = 0; const TDicomAttributes *item = ItemOf(state, 0x0070, 0x0001, i); ++i) {
        if (!IsForImage(state, *item, imageUID))
            continue;
        // An annotation for three frames becomes three objects, one on each.
        for (const int frame : FramesOf(*item, imageUID, FOwnImageData.GetFrameCount())) {
            // Graphics go in before texts, and so are drawn below the texts of the same item.
            for (int k = 0; const TDicomAttributes *graphic = ItemOf(*item, 0x0070, 0x0009, k); ++k)
                loadGraphic(*graphic, frame);
            for (int k = 0; const TDicomAttributes *text = ItemOf(*item, 0x0070, 0x0008, k); ++k)
                loadText(*text, frame);
        }
    }
}
