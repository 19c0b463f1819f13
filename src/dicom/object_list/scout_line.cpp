/*
 * Finds the line that a slice's plane leaves on a scout image, in the scout's pixels. Both images
 * become rectangles in space; the edges of one are cut with the plane of the other, and the two
 * points found are measured from the scout's edges and then clipped. The result is empty when the
 * planes have no common line, a spacing is not positive, fewer than two edges are cut or the line
 * shrinks to a point.
 */
#include "dicom/object_list/scout_line.h"

#include "imaging/dicom_image.h"
#include "imaging/geometry/line_geometry.h"
#include "platform/rounding.h"

#include <algorithm>
#include <array>
#include <vector>

namespace {

// An image as a rectangle in the patient, in millimetres.
struct TPlacedImage {
    explicit TPlacedImage(const TDicomImage &image) : Plane(image.planeForImage())
    {
        // An odd number of turns swaps width and height; swapping them back gives the size before
        // the turn.
        const bool isLying = image.Rotate() % 2 != 0;
        Columns = isLying ? image.Height() : image.Width();
        Rows = isLying ? image.Width() : image.Height();
        constexpr double millimetres = 10;
        ColumnSpacing = image.PixelSpacingX() * millimetres;
        RowSpacing = image.PixelSpacingY() * millimetres;
    }

    bool HasSize() const { return ColumnSpacing > 0 && RowSpacing > 0; }
    TStructMatrix3D At(double column, double row) const
    {
        // Position lies at column and row 0.5, the centre of the first pixel. So 0 and Columns are
        // outer edges: with a spacing of 0.5 mm, column 0 lies 0.25 mm before Position.
        const TStructMatrix3D down = Vec3Scale(Plane.YNormalVector, (row - 0.5) * RowSpacing);
        const TStructMatrix3D right = Vec3Scale(Plane.XNormalVector, (column - 0.5) * ColumnSpacing);
        return Vec3Add(Plane.Position, Vec3Add(down, right));
    }

    TStructPlane3D Plane;
    int Columns, Rows;
    double ColumnSpacing, RowSpacing;
};

// Where the edges of one image meet the plane of the other.
std::vector<TStructMatrix3D> CutEdges(const TPlacedImage &image, const TStructPlane3D &plane)
{
    const double columns = image.Columns, rows = image.Rows;
    const std::array<std::array<double, 4>, 4> edges = {
        {{0, 0, 0, rows}, {columns, 0, columns, rows}, {0, 0, columns, 0}, {0, rows, columns, rows}}};
    constexpr double samePoint = 1e-6; // a corner belongs to two edges
    std::vector<TStructMatrix3D> points;
    for (const auto &[x1, y1, x2, y2] : edges) {
        TStructMatrix3D point;
        // Just the first point is checked for a repeat. A plane through two opposite corners can
        // give a third point, but CalcScoutLine reads no more than two.
        if (IntersectSegmentPlane(image.At(x1, y1), image.At(x2, y2), plane, point) == 1
            && (points.empty() || Vec3Distance(points.front(), point) > samePoint))
            points.push_back(point);
    }
    return points;
}

// The pixel that lies so far from the first edge; negative before it, where the far edge
// is further away than the image is wide.
int PixelAt(double fromFirst, double fromLast, double size, double spacing)
{
    constexpr double tolerance = 10, furthest = 1e6;
    const int pixel = RoundTo(std::min(fromFirst / spacing, furthest));
    // With a size of 200 mm and a spacing of 0.5 mm, a point 30 mm inside has 30 + 170 = 200 and
    // gives 60; one 30 mm before the first edge has 30 + 230 = 260, more than 210, and gives -60.
    return fromFirst <= size && RoundEven(fromFirst + fromLast) > size + tolerance ? -pixel : pixel;
}

TPoint PixelOf(const TStructMatrix3D &point, const TPlacedImage &image)
{
    constexpr double farAway = 200; // images: the edges go on as lines
    const double columns = image.Columns, rows = image.Rows;
    // The distance to a segment is that to its line as long as the nearest point falls within the
    // segment, hence the long reach.
    const auto fromColumn = [&](double column) {
        return DistancePointToSegment3D(image.At(column, -farAway * rows), image.At(column, farAway * rows),
                                        point);
    };
    const auto fromRow = [&](double row) {
        return DistancePointToSegment3D(image.At(-farAway * columns, row), image.At(farAway * columns, row),
                                        point);
    };
    return {PixelAt(fromColumn(0), fromColumn(columns), columns * image.ColumnSpacing, image.ColumnSpacing),
            PixelAt(fromRow(0), fromRow(rows), rows * image.RowSpacing, image.RowSpacing)};
}

} // namespace

std::optional<TScoutLine> CalcScoutLine(const TDicomImage &slice, const TDicomImage &scout)
{
    const TPlacedImage cut(slice), target(scout);
    TStructMatrix3D point, direction;
    if (!cut.HasSize() || !target.HasSize()
        || IntersectPlanes(cut.Plane, target.Plane, point, direction) != piLine)
        return std::nullopt;
    const bool isWider = target.Columns * target.ColumnSpacing > cut.Rows * cut.ColumnSpacing;
    // Either way the points lie on the line common to both planes; the choice settles whose edges
    // end it.
    const auto points = isWider ? CutEdges(cut, target.Plane) : CutEdges(target, cut.Plane);
    if (points.size() < 2)
        return std::nullopt;
    TScoutLine line{PixelOf(points[0], target), PixelOf(points[1], target)};
    constexpr int margin = 2;
    ClipLineToRect(line.From.X, line.From.Y, line.To.X, line.To.Y,
                   {margin, margin, target.Columns - margin, target.Rows - margin});
    if (line.From == line.To)
        return std::nullopt;
    return line;
}
