/*
 * Writes every draw object whose kind names a graphic type into a presentation state, as an
 * annotation with a layer of its own and a reference to the image it was drawn on. SaveAll walks
 * the list once, turns the points with the image's coordinates and lets SaveText or SaveGraphic
 * fill the one item below the annotation. Objects without a graphic type leave no trace, so a list
 * of nothing else adds no sequence.
 */
#include "database/dicom_text.h"
#include "dicom/element_list.h"
#include "imaging/dicom_image.h"
#include "imaging/draw/draw_objects.h"

// Draw objects become the graphic annotations of a presentation state.

namespace {

using TPoints = std::vector<TPointF>;

// Flattens the points into one element, X before Y: (3, 4) and (5, 6) become the values 3, 4, 5, 6
// at the indexes 0 to 3.
void SetPoints(TDicomAttributes &item, std::uint16_t element, const TPoints &points)
{
    TDicomAttribute &values = item.Add(0x0070, element);
    int index = 0;
    for (const TPointF point : points)
        for (const float value : {point.X, point.Y})
            values.SetAsFloat(index++, value);
}

// Reads two points without looking at the count; SaveAll collects exactly two for a text.
void SaveText(const TPoints &points, TDicomAttributes &item)
{
    item.AddVariant(0x0070, 0x0003, "PIXEL");
    SetPoints(item, 0x0010, {points[0]});
    SetPoints(item, 0x0011, {points[1]});
    item.AddVariant(0x0070, 0x0012, "LEFT");
}

// What only others draw keeps their name for it.
const char *GraphicTypeOf(const TDicomDrawObject &object)
{
    // One point and a whole line share this kind, so only the count tells them apart.
    if (object.Kind() == ldmiPoly && object.GetCount() == 1)
        return "POINT";
    return object.IsEllipse() ? "ELLIPSE" : DrawObjectKind(object.Kind()).GraphicType;
}

void SaveGraphic(const TDicomDrawObject &object, const TPoints &points, TPointF textPoint,
                 TDicomAttributes &item)
{
    item.AddVariant(0x0070, 0x0005, "PIXEL");
    item.AddVariant(0x0070, 0x0020, 2);
    item.AddVariant(0x0070, 0x0021, object.GetCount());
    SetPoints(item, 0x0014, {textPoint});
    SetPoints(item, 0x0022, points);
    item.AddVariant(0x0070, 0x0023, GraphicTypeOf(object));
    item.AddVariant(0x0070, 0x0024, "N");
}

} // namespace

void TDicomDrawObjects::SaveAll(TDicomAttributes &state) const
{
    const TDicomAttributes &image = FOwnImageData.Attributes();
    const TCoodZoom cood = FOwnImageData.ImageCood();
    // Texts are encoded for the character set the state names, so it must be in the state before
    // this call.
    const std::string charSet = state.GetString(0x0008, 0x0005);
    int layer = 0;
    for (const auto &object : FList) {
        if (!DrawObjectKind(object->Kind()).GraphicType)
            continue;
        // Only with an item: for other programs an empty sequence spoils the state.
        TDicomAttributes &item = state.Add(0x0070, 0x0001).AddItem();
        TDicomAttributes &reference = item.Add(0x0008, 0x1140).AddItem();
        reference.AddVariant(0x0008, 0x1150, image.GetString(0x0008, 0x0016));
        reference.AddVariant(0x0008, 0x1155, image.GetString(0x0008, 0x0018));
        // Counted after the skip above, so the numbers have no gaps: if the second of three
        // objects is skipped, the names are LAYER1 and LAYER2.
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
        TDicomAttributes &drawn = item.Add(0x0070, isText ? 0x0008 : 0x0009).AddItem();
        if (isText)
            SaveText(points, drawn);
        else
            SaveGraphic(*object, points, cood.Turn(object->TextPoint), drawn);
        if (isText || object->Kind() == ldmiArrow)
            drawn.AddVariant(0x0070, 0x0006, EncodeDicomString(object->UserText, charSet));
    }
}
