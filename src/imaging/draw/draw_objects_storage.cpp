#include "dicom/element_list.h"
#include "imaging/dicom_image.h"
#include "imaging/draw/draw_objects.h"
#include "platform/text/byte_text.h"

#include <algorithm>
#include <cmath>

// Draw objects as the graphic annotations of a presentation state.

namespace {

using TPoints = std::vector<TPointF>;

void SetPoints(TDicomAttributes &item, std::uint16_t element, const TPoints &points)
{
    TDicomAttribute &values = item.Add(0x0070, element);
    int index = 0;
    for (const TPointF point : points)
        for (const float value : {point.X, point.Y})
            values.SetAsFloat(index++, value);
}

// Missing values read as 0.
TPoints ReadPoints(const TDicomAttributes &item, std::uint16_t element, int count)
{
    TPoints points(static_cast<std::size_t>(count));
    const TDicomAttribute *values = item.GetItem(0x0070, element);
    for (int i = 0; values && i < count; ++i)
        points[static_cast<std::size_t>(i)] = {static_cast<float>(values->GetAsFloat(2 * i)),
                                               static_cast<float>(values->GetAsFloat(2 * i + 1))};
    return points;
}

bool HasValue(const TDicomAttributes &item, std::uint16_t element)
{
    const TDicomAttribute *values = item.GetItem(0x0070, element);
    return values && values->GetCount() > 0;
}

TDicomAttributes *FirstItem(const TDicomAttributes &item, std::uint16_t element)
{
    const TDicomAttribute *sequence = item.GetItem(0x0070, element);
    return sequence ? sequence->GetAttributes(0) : nullptr;
}

// The part of the image that a state shows: coordinates in units of the display go from 0 to 1
// across it.
TRectF ShownArea(const TDicomAttributes &state, const TDicomDrawObjects::TFilter &isForImage, TRectF whole)
{
    const TDicomAttribute *areas = state.GetItem(0x0070, 0x005A);
    for (int i = 0; areas && areas->GetAttributes(i); ++i) {
        const TDicomAttributes &area = *areas->GetAttributes(i);
        if ((isForImage && !isForImage(area)) || !HasValue(area, 0x0052) || !HasValue(area, 0x0053))
            continue;
        const TPointF first = ReadPoints(area, 0x0052, 1).front(), last = ReadPoints(area, 0x0053, 1).front();
        return {first.X - 1, first.Y - 1, last.X, last.Y}; // pixels count from 1 there
    }
    return whole;
}

void SaveText(const TDicomDrawObject &object, const TPoints &points, TDicomAttributes &item)
{
    item.AddVariant(0x0070, 0x0003, "PIXEL");
    item.AddVariant(0x0070, 0x0006, object.UserText);
    SetPoints(item, 0x0010, {points[0]});
    SetPoints(item, 0x0011, {points[1]});
    item.AddVariant(0x0070, 0x0012, "LEFT");
}

void SaveGraphic(const TDicomDrawObject &object, const TPoints &points, TPointF textPoint,
                 TDicomAttributes &item)
{
    item.AddVariant(0x0070, 0x0005, "PIXEL");
    item.AddVariant(0x0070, 0x0020, 2);
    item.AddVariant(0x0070, 0x0021, object.GetCount());
    SetPoints(item, 0x0014, {textPoint});
    SetPoints(item, 0x0022, points);
    item.AddVariant(0x0070, 0x0023, DrawObjectKind(object.Kind()).GraphicType);
    if (object.Kind() == ldmiArrow)
        item.AddVariant(0x0070, 0x0006, object.UserText);
    item.AddVariant(0x0070, 0x0024, "N");
}

} // namespace

void TDicomDrawObjects::SaveAll(TDicomAttributes &state) const
{
    const TDicomAttributes &image = FOwnImageData.Attributes();
    const TCoodZoom cood = FOwnImageData.ImageCood();
    int layer = 0;
    for (const auto &object : FList) {
        if (!DrawObjectKind(object->Kind()).GraphicType)
            continue;
        // Only with an item: for other programs an empty sequence spoils the state.
        TDicomAttributes &item = state.Add(0x0070, 0x0001).AddItem();
        TDicomAttributes &reference = item.Add(0x0008, 0x1140).AddItem();
        reference.AddVariant(0x0008, 0x1150, image.GetString(0x0008, 0x0016));
        reference.AddVariant(0x0008, 0x1155, image.GetString(0x0008, 0x0018));
        const std::string layerName = "LAYER" + std::to_string(++layer);
        item.AddVariant(0x0070, 0x0002, layerName);
        // Other programs show only annotations on layers that are listed.
        TDicomAttributes &listed = state.Add(0x0070, 0x0060).AddItem();
        listed.AddVariant(0x0070, 0x0002, layerName);
        listed.AddVariant(0x0070, 0x0062, layer);

        const bool isText = object->Kind() == ldmiText;
        TPoints points;
        for (int i = 0; i < (isText ? 2 : object->GetCount()); ++i)
            points.push_back(cood.Turn(object->Point(i)));
        if (isText)
            SaveText(*object, points, item.Add(0x0070, 0x0008).AddItem());
        else
            SaveGraphic(*object, points, cood.Turn(object->TextPoint), item.Add(0x0070, 0x0009).AddItem());
    }
}

void TDicomDrawObjects::LoadAll(const TDicomAttributes &state, const TFilter &isForImage)
{
    constexpr int mostPoints = 65535; // of an element with 16 bits
    RemoveAll();
    const TCoodZoom cood = FOwnImageData.ImageCood();
    const TRectF shown = ShownArea(
        state, isForImage,
        {0, 0, static_cast<float>(FOwnImageData.Width()), static_cast<float>(FOwnImageData.Height())});
    const auto add = [&](TLeaderMouserInspect kind, const TDicomAttributes &from,
                         const TPoints &points) -> TDicomDrawObject * {
        // What lies nowhere would be measured somewhere.
        if (!std::ranges::all_of(points, [](TPointF p) { return std::isfinite(p.X) && std::isfinite(p.Y); }))
            return nullptr;
        TDicomDrawObject &object = Add(kind);
        object.UserText = from.GetString(0x0070, 0x0006);
        for (const TPointF point : points) {
            const TPointF place = cood.TurnBack(point);
            object.AddPoint(place.X, place.Y);
        }
        return &object;
    };
    const auto read = [&](const TDicomAttributes &item, std::uint16_t element, int count,
                          std::uint16_t units) {
        TPoints points = ReadPoints(item, element, count);
        if (item.GetString(0x0070, units) == "DISPLAY")
            for (TPointF &point : points)
                point = {shown.Left + point.X * shown.Width(), shown.Top + point.Y * shown.Height()};
        return points;
    };

    const TDicomAttribute *annotations = state.GetItem(0x0070, 0x0001);
    for (int i = 0; annotations && annotations->GetAttributes(i); ++i) {
        const TDicomAttributes &item = *annotations->GetAttributes(i);
        if (isForImage && !isForImage(item))
            continue;
        TDicomDrawObject *object = nullptr;
        if (const TDicomAttributes *text = FirstItem(item, 0x0008)) {
            // Others may give a place for the text instead of a box.
            const bool hasBox = HasValue(*text, 0x0010);
            const std::uint16_t units = hasBox ? 0x0003 : 0x0004;
            object = add(ldmiText, *text,
                         {read(*text, hasBox ? 0x0010 : 0x0014, 1, units).front(),
                          read(*text, hasBox ? 0x0011 : 0x0014, 1, units).front()});
        } else if (const TDicomAttributes *graphic = FirstItem(item, 0x0009)) {
            const std::string type = graphic->GetString(0x0070, 0x0023);
            const TLeaderMouserInspect kind = KindOfGraphicType(TrimControlChars(type));
            if (kind == ldmiNone)
                continue;
            const int count = std::clamp(graphic->getInteger(0x0070, 0x0021), 0, mostPoints);
            object = add(kind, *graphic, read(*graphic, 0x0022, count, 0x0005));
            if (!object)
                continue;
            object->PlaceText();
            if (HasValue(*graphic, 0x0014))
                object->TextPoint = cood.TurnBack(read(*graphic, 0x0014, 1, 0x0005).front());
            if (OnAfterNewDrawObject)
                OnAfterNewDrawObject(*object);
        }
        if (object && OnAfterObjectSize)
            OnAfterObjectSize(*object);
    }
}
