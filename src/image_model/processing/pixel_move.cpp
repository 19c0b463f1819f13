/*
 * Expresses a turn, mirror or cut as a walk over the old picture and applies it to DICOM geometry.
 * First is the old pixel that becomes the new top left one, while Row and Column are the steps in
 * the old picture for going one pixel right or down in the new one. TPixelMove::Of builds this
 * from a recorded step, and MoveDicomGeometry carries it through the image plane, the patient
 * orientation letters, the spacings and the overlay planes. Sizes and scales passed in are those
 * from before the step.
 */
#include "image_model/processing/pixel_move.h"

#include "dicom/element_list.h"
#include "dicom/functional_groups.h"

#include <limits>
#include <utility>

namespace {

// Overlay planes use the even groups in this range, hence the step of 2 in MoveDicomGeometry.
constexpr std::uint16_t FirstOverlayGroup = 0x6000, LastOverlayGroup = 0x601E;
constexpr std::int64_t MaxPixels = std::numeric_limits<std::int32_t>::max(); // as for frames

// The element itself or, in enhanced objects, that of the first frame.
TDicomAttribute *FindFrameElement(const TDicomAttributes &attributes, std::uint16_t group,
                                  std::uint16_t element)
{
    TDicomAttribute *found = attributes.GetItem(group, element);
    return found ? found : FindFrameFunction(attributes, group, element);
}

void MovePlane(const TPixelMove &move, double scaleX, double scaleY, const TDicomAttributes &attributes)
{
    TDicomAttribute *position = FindFrameElement(attributes, 0x0020, 0x0032);
    TDicomAttribute *orientation = FindFrameElement(attributes, 0x0020, 0x0037);
    // Without directions there is no way to tell where the corner moves, so the position stays as
    // well.
    if (!orientation)
        return;
    // A missing position counts as 0 here and is not written afterwards, so the element isn't
    // invented.
    const auto value = [](const TDicomAttribute *item, int index) {
        return item ? static_cast<float>(item->GetAsFloat(index)) : 0;
    };
    ThxPoint3D origin{value(position, 0), value(position, 1), value(position, 2)};
    ThxDirectionCos cosines{value(orientation, 0), value(orientation, 1), value(orientation, 2),
                            value(orientation, 3), value(orientation, 4), value(orientation, 5)};
    MovePlane(move, scaleX, scaleY, origin, cosines);
    const auto write = [](TDicomAttribute &item, std::initializer_list<float> values) {
        for (int i = 0; const float number : values)
            item.SetAsFloat(i++, number);
    };
    if (position)
        write(*position, {origin.X, origin.Y, origin.Z});
    write(*orientation, {cosines.RowX, cosines.RowY, cosines.RowZ, cosines.ColX, cosines.ColY, cosines.ColZ});
}

std::string Opposite(std::string direction)
{
    // Opposites stand side by side, so flipping the lowest bit of the index finds the other one: L
    // at 4 gives R at 5. An empty text or an unknown letter comes back unchanged.
    constexpr std::string_view letters = "APHFLRSI";
    if (const auto n = direction.empty() ? letters.npos : letters.find(direction[0]); n != letters.npos)
        direction[0] = letters[n ^ 1];
    return direction;
}

void MovePatientOrientation(const TPixelMove &move, const TDicomAttributes &attributes)
{
    TDicomAttribute *item = attributes.GetItem(0x0020, 0x0020);
    // A plain cut keeps the directions, and returning here also keeps texts of several letters
    // whole.
    if (!item || (move.Row.X == 1 && move.Column.Y == 1))
        return;
    // Only the leading letter of each direction is kept, so an oblique LP goes on as L. Both are
    // copied before the element is overwritten, since each new value may come from either old one.
    const std::string row = item->GetAsString(0).substr(0, 1), column = item->GetAsString(1).substr(0, 1);
    const auto along = [&](TPoint step) {
        // A step has one coordinate that isn't 0: X means along the old row, Y along the old
        // column, and a negative one reverses the letter. Mirroring L\P in X gives R\P.
        const std::string &direction = step.X != 0 ? row : column;
        return step.X + step.Y < 0 ? Opposite(direction) : direction;
    };
    item->SetAsString(0, along(move.Row));
    item->SetAsString(1, along(move.Column));
}

// Foreign readers may take any of them.
void ExchangeSpacing(const TDicomAttributes &attributes)
{
    constexpr std::pair<std::uint16_t, std::uint16_t> spacings[] = {
        {0x0028, 0x0030}, {0x0028, 0x0034}, {0x0018, 0x1164}, {0x0018, 0x2010}, {0x6911, 0x1020}};
    for (const auto &[group, element] : spacings) {
        TDicomAttribute *item = FindFrameElement(attributes, group, element);
        // An element with a single value has nothing to exchange.
        if (!item || item->GetCount() < 2)
            continue;
        // Kept aside because the next line overwrites it: 0.2\0.5 becomes 0.5\0.2.
        const double vertical = item->GetAsFloat(0);
        item->SetAsFloat(0, item->GetAsFloat(1));
        item->SetAsFloat(1, vertical);
    }
}

// Bits count from the lowest of each byte: index 10 is bit 2 of byte 1. Whatever lies past the end
// reads as 0, so data that is too short gives blank pixels.
bool BitOf(TByteSpan bits, std::int64_t index)
{
    const auto byte = static_cast<std::size_t>(index / 8);
    return byte < bits.size() && bits[byte] >> index % 8 & 1;
}

// The bits of a plane of the given width, as another of newWidth x newHeight takes them.
TByteBuffer MovedBits(TByteSpan bits, int width, TPoint first, const TPixelMove &move, int newWidth,
                      int newHeight)
{
    // Turns a point, or a step, into a distance in bits. Rows follow each other without padding.
    const auto place = [width](TPoint p) { return p.Y * std::int64_t{width} + p.X; };
    const std::int64_t count = std::int64_t{newWidth} * newHeight;
    // The length is rounded up to whole 16-bit words: 17 bits take 4 bytes.
    TByteBuffer result = TByteBuffer::Zeroed(static_cast<std::size_t>((count + 15) / 16 * 2));
    std::int64_t target = 0;
    for (int y = 0; y < newHeight; ++y) {
        // A plane 3 wide and 2 high turned right starts at bit 3, with -3 for each step right and
        // 1 for each step down. The new rows take the bits 3 0, 4 1 and 5 2.
        std::int64_t source = place(first) + y * place(move.Column);
        for (int x = 0; x < newWidth; ++x, ++target, source += place(move.Row))
            if (BitOf(bits, source))
                result.Data()[target / 8] |= static_cast<std::uint8_t>(1 << target % 8);
    }
    return result;
}

// A plane keeps its whole extent; after a cut it may reach beyond the picture.
void MoveOverlayPlane(const TPixelMove &move, TDicomAttributes &attributes, std::uint16_t group)
{
    TDicomAttribute *data = attributes.GetItem(group, 0x3000);
    const TOBStream *bits = data ? data->GetOBData(0) : nullptr;
    const int rows = attributes.getInteger(group, 0x0010), columns = attributes.getInteger(group, 0x0011);
    // This must come before Add below, or groups without a plane would be given an origin.
    if (!bits || rows <= 0 || columns <= 0 || std::int64_t{rows} * columns > MaxPixels)
        return;
    TDicomAttribute &origin = attributes.Add(group, 0x0050); // row and column, from 1
    const int top = origin.GetCount() > 0 ? origin.GetAsInteger(0) - 1 : 0;
    const int left = origin.GetCount() > 1 ? origin.GetAsInteger(1) - 1 : 0;

    // Of the old plane's corners the one that becomes its top left.
    const bool fromRight = move.Row.X + move.Column.X < 0, fromBottom = move.Row.Y + move.Column.Y < 0;
    // A negative step along an old axis means that the walk starts from its far end. A right turn
    // goes up the old columns, so it starts at the bottom left corner.
    const TPoint corner{fromRight ? columns - 1 : 0, fromBottom ? rows - 1 : 0};
    // The way from the picture's new first pixel to that corner, still in old coordinates. In a
    // picture 100 high, a plane of 10 rows and 20 columns with top 5 and left 7 has the way (7,
    // -85) for a right turn, and its new origin is row 8, column 86.
    const TPoint way{left + corner.X - move.First.X, top + corner.Y - move.First.Y};
    origin.SetAsInteger(0, way.X * move.Column.X + way.Y * move.Column.Y + 1);
    origin.SetAsInteger(1, way.X * move.Row.X + way.Y * move.Row.Y + 1);
    // A cut moves only the origin, which may become 0 or negative; the bits and the size stay.
    if (move.Row.X == 1 && move.Column.Y == 1)
        return;

    const int newRows = move.Turned() ? columns : rows, newColumns = move.Turned() ? rows : columns;
    // The new bits must be ready before Clear, because the old ones are read from the same
    // element.
    TByteBuffer moved = MovedBits(bits->Span(), columns, corner, move, newColumns, newRows);
    data->Clear();
    data->AddOBData(std::move(moved));
    attributes.AddVariant(group, 0x0010, newRows);
    attributes.AddVariant(group, 0x0011, newColumns);
}

} // namespace

TPixelMove TPixelMove::Of(const TImageProcessItem &step, int width, int height)
{
    switch (step.Proc) {
    case ipRotate90Right:
        // In a picture 4 wide and 3 high the new top left pixel is the old (0, 2). Going right in
        // the new picture climbs the old column, and going down follows the old row.
        return {{0, height - 1}, {0, -1}, {1, 0}};
    case ipRotate90Left:
        return {{width - 1, 0}, {0, 1}, {-1, 0}};
    case ipMirrorX:
        return {{width - 1, 0}, {-1, 0}, {0, 1}};
    case ipMirrorY:
        return {{0, height - 1}, {1, 0}, {0, -1}};
    case ipFragment:
        // Only the corner is given; Row and Column keep their defaults, since a cut doesn't change
        // directions.
        return {{step.Fragment.Left, step.Fragment.Top}};
    case ipFilter:
        break;
    }
    return {};
}

void MovePlane(const TPixelMove &move, double scaleX, double scaleY, ThxPoint3D &position,
               ThxDirectionCos &orientation)
{
    // All six new cosines are made from the old ones, so the old set must outlive the assignment.
    const ThxDirectionCos old = orientation;
    const auto along = [](double x, double row, double y, double column) {
        return static_cast<float>(x * row + y * column);
    };
    // The distance from the old first pixel to the new one, along the old row and column. A right
    // turn of a picture 100 high with a scaleY of 0.5 moves the position by 49.5 along the old
    // column direction.
    const double x = move.First.X * scaleX, y = move.First.Y * scaleY;
    position.X += along(x, old.RowX, y, old.ColX);
    position.Y += along(x, old.RowY, y, old.ColY);
    position.Z += along(x, old.RowZ, y, old.ColZ);
    const auto [rowX, rowY] = move.Row;
    const auto [columnX, columnY] = move.Column;
    // A right turn makes the new row direction the reverse of the old column and the new column
    // direction the old row.
    orientation = {along(rowX, old.RowX, rowY, old.ColX),       along(rowX, old.RowY, rowY, old.ColY),
                   along(rowX, old.RowZ, rowY, old.ColZ),       along(columnX, old.RowX, columnY, old.ColX),
                   along(columnX, old.RowY, columnY, old.ColY), along(columnX, old.RowZ, columnY, old.ColZ)};
}

void MoveDicomGeometry(const TPixelMove &move, double scaleX, double scaleY, TDicomAttributes &attributes)
{
    MovePlane(move, scaleX, scaleY, attributes);
    MovePatientOrientation(move, attributes);
    // Mirrors and cuts keep both spacings in place; only a quarter turn exchanges them.
    if (move.Turned())
        ExchangeSpacing(attributes);
    for (int group = FirstOverlayGroup; group <= LastOverlayGroup; group += 2)
        MoveOverlayPlane(move, attributes, static_cast<std::uint16_t>(group));
}
