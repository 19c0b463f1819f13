/*
 * Turns the points of an annotation into lengths, areas, angles and pixel statistics, and into the
 * text that shows them. The geometry uses positions whose two axes share one scale, the width of a
 * pixel, so a single factor brings results to centimetres. Measure stores the text: regions go to
 * the statistics of the image's pixels, other kinds to the formulas on their points. Nothing else
 * is kept, so it has to be called again after the points change.
 */
#include "imaging/dicom_image.h"
#include "imaging/draw/draw_objects.h"
#include "imaging/geometry/line_geometry.h"
#include "platform/rounding.h"
#include "platform/text/code_page.h"
#include "platform/text/locale_text.h"

#include <QLocale>

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

constexpr double MillimetresPerCentimetre = 10;

std::string Number(double value)
{
    return ToAnsi(QLocale().toString(value, 'f', 2));
}

// Has a decimal point and no digit grouping, where Number follows the default locale: 1234.5 is
// 1234.50 here and may be 1,234.50 there.
std::string PlainNumber(double value)
{
    return QString::number(value, 'f', 2).toStdString();
}

} // namespace

TDicomDrawObject::TPosition TDicomDrawObject::At(int index) const
{
    const double width = FParent.Image().PixelSpacingX(), height = FParent.Image().PixelSpacingY();
    const TPointF point = Point(index);
    // Only y is scaled: with pixels 0.05 wide and 0.1 high, point 10, 10 becomes 10, 20. Without a
    // spacing the pixels count as square.
    return {point.X, point.Y * (width > 0 && height > 0 ? height / width : 1)};
}

double TDicomDrawObject::Distance(int from, int to) const
{
    const TPosition a = At(from), b = At(to);
    return std::hypot(a.X - b.X, a.Y - b.Y);
}

double TDicomDrawObject::LengthUnit() const
{
    return FParent.Image().PixelSpacingX() * (RulerUnit == ruMillimeter ? MillimetresPerCentimetre : 1);
}

double TDicomDrawObject::CalcLength() const
{
    const int count = GetCount();
    double length = 0;
    for (int i = 0; i + 1 < count; ++i)
        length += Distance(i, i + 1);
    // A closed contour also has the side back to point 0; with two points that would count the
    // same line twice.
    if (FKind == ldmiPolyonA && count > 2)
        length += Distance(count - 1, 0);
    return length * LengthUnit();
}

// Adds up doubled, signed trapezoids, one for each side. The square 0,0 10,0 10,10 0,10 gives 200,
// and with pixels of 0.05 cm the area is 200 * 0.0025 / 2 = 0.25. The sign only tells which way
// round it was drawn.
double TDicomDrawObject::CalcArea() const
{
    double sum = 0;
    for (int i = 0; i < GetCount(); ++i) {
        const TPosition a = At(i), b = At((i + 1) % GetCount());
        sum += (a.X - b.X) * (a.Y + b.Y);
    }
    const double unit = FParent.Image().PixelSpacingX();
    return std::abs(sum * unit * unit) / 2;
}

double TDicomDrawObject::CalcVolume() const
{
    const int count = GetCount();
    if (count < 3)
        return 0;
    const auto middle = [](TPosition a, TPosition b) { return TPosition{(a.X + b.X) / 2, (a.Y + b.Y) / 2}; };
    const auto distance = [](TPosition a, TPosition b) { return std::hypot(a.X - b.X, a.Y - b.Y); };
    // The long axis runs from the middle between the first and last points to the contour point
    // farthest from there.
    const TPosition base = middle(At(0), At(count - 1));
    TPosition top = At(1);
    for (int i = 2; i + 1 < count; ++i)
        if (distance(At(i), base) > distance(top, base))
            top = At(i);

    // The widest place across the axis from the base to the top.
    double widest = 0;
    // For each point but the first and last, looks for sides that cross the line through it at
    // right angles to the axis. The width is taken to the middle of such a side, not to the exact
    // crossing, so closely set points make it more exact.
    for (int j = 1; j + 1 < count; ++j) {
        const TPosition from = At(j);
        const auto isAbove = [&](TPosition p) {
            const double along = (top.X - base.X) * (p.X - from.X) + (top.Y - base.Y) * (p.Y - from.Y);
            return along > 0 ? 1 : along < 0 ? -1 : 0;
        };
        for (int t = 2; t + 1 < count; ++t) {
            const TPosition a = At((j + t) % count), b = At((j + t + 1) % count);
            if (isAbove(a) != isAbove(b))
                widest = std::max(widest, distance(from, middle(a, b)));
        }
    }
    const double unit = FParent.Image().PixelSpacingX();
    return std::numbers::pi / 3 * distance(top, base) * widest * widest * unit * unit * unit;
}

double TDicomDrawObject::CalcAngle() const
{
    return VertexAngleDeg(At(0).X, At(0).Y, At(1).X, At(1).Y, At(2).X, At(2).Y);
}

double TDicomDrawObject::CalcCalLength() const
{
    return std::hypot(double{Point(0).X} - Point(1).X, double{Point(0).Y} - Point(1).Y);
}

std::string TDicomDrawObject::Calc2Text() const
{
    if (GetCount() < 2)
        return {};
    const std::string unit = RulerUnitString(), length = Number(CalcLength()) + unit;
    const double pixel = FParent.Image().PixelSpacingX();
    const double width = std::abs(At(0).X - At(1).X) * pixel, height = std::abs(At(0).Y - At(1).Y) * pixel;
    switch (FKind) {
    case ldmiRulerCalc:
        return ToAnsi(FloatToStrGrouped(CalLength)) + unit;
    case ldmiRuler:
    case ldmiPoly:
        return length;
    case ldmiRulerVer:
        return length + "\r\n,H:" + Number(height);
    case ldmiRulerHiz:
        return length + "\r\n,W:" + Number(width);
    case ldmiRulerVerHiz:
        return length + "\r\n,W:" + Number(width) + "\r\n,H:" + Number(height)
               + (height != 0 ? ",W/H:" + Number(width / height) : "");
    case ldmiPolyonA:
        return "L:" + length + "\r\n;AREA:" + Number(CalcArea());
    case ldmiPolyonV:
        return "V:" + Number(CalcVolume());
    case ldmiAngle:
        return GetCount() == 3 ? "a=" + Number(CalcAngle()) + "D" : "";
    case ldmiCross: {
        const double l1 = Distance(0, 1) * LengthUnit(), l2 = Distance(2, 3) * LengthUnit();
        const std::string first = "L1:" + Number(l1) + unit;
        if (l2 == 0)
            return first;
        const double ux = At(1).X - At(0).X, uy = At(1).Y - At(0).Y;
        const double vx = At(3).X - At(2).X, vy = At(3).Y - At(2).Y;
        // From 0 to 180, depending on the way each line was drawn: directions 10,0 and 0,5 give
        // 90, but 10,0 and -5,5 give 135.
        const double angle =
            std::atan2(std::abs(ux * vy - uy * vx), ux * vx + uy * vy) * 180 / std::numbers::pi;
        return first + "\r\n,L2:" + Number(l2) + unit + "\r\n,L1/L2:" + Number(l1 / l2)
               + "\r\n,Angle:" + Number(angle);
    }
    default:
        return {};
    }
}

TMeanAndArea TDicomDrawObject::CalAverage() const
{
    TDicomImage &image = FParent.Image();
    if (!IsRegionKind(FKind) || !image.IsMONOCHROME() || image.GetFrameCount() == 0)
        return {};
    const TPointF a = Point(0), b = Point(1);
    double left = a.X, right = b.X, top = a.Y, bottom = b.Y;
    const double centerX = (left + right) / 2, centerY = (top + bottom) / 2;
    const double radius = std::max(std::abs(right - left), std::abs(bottom - top)) / 2;
    // The circle keeps the centre of the drawn box and takes its longer side as diameter: 20 by 10
    // becomes 20 by 20.
    if (FKind == ldmiROI_Cycle) {
        left = centerX - radius;
        right = centerX + radius;
        top = centerY - radius;
        bottom = centerY + radius;
    }
    // From here on pixels count from 1.
    const TCoodZoom cood = image.ImageCood();
    // Corners may come in either order, and what lies off the image is cut away. On 512 columns,
    // 10.4 to 20.6 gives 10 to 21, while -30 to -5 gives 1 to -5, which counts as empty below.
    const auto bounds = [](double from, double to, int size) {
        const auto [low, high] = std::minmax({RoundEven(from), RoundEven(to)});
        return std::pair(TruncTo(std::max(low, 1.0)), TruncTo(std::min(high, double{1} * size)));
    };
    const auto [firstColumn, lastColumn] = bounds(left, right, cood.BitmapWidth);
    const auto [firstRow, lastRow] = bounds(top, bottom, cood.BitmapHeight);
    if (firstColumn > lastColumn || firstRow > lastRow)
        return {};

    std::vector<TPixelRun> runs;
    for (int y = firstRow; y <= lastRow; ++y) {
        int first = firstColumn, last = lastColumn;
        if (FKind == ldmiROI_Cycle) {
            // The square of half the chord in this row: with radius 5 and a row 3 from the centre,
            // 25 - 9 = 16, so 4 to either side. Below 0 the row misses the circle.
            const double across = radius * radius - (y - 1 - centerY) * (y - 1 - centerY);
            if (across < 0)
                continue;
            first = std::max(first, TruncTo(std::ceil(centerX - std::sqrt(across))));
            last = std::min(last, TruncTo(std::floor(centerX + std::sqrt(across))));
        }
        if (first <= last)
            runs.push_back({y - 1, first - 1, last - 1});
    }
    TMeanAndArea result = image.CalStatistics(runs);
    result.AR = double{1} * (lastColumn - firstColumn + 1) * (lastRow - firstRow + 1) * image.PixelSpacingX()
                * image.PixelSpacingY();
    return result;
}

// A region that CalAverage turns down, such as one on a colour image, gets a text of zeros; only
// an exception leaves the text empty.
void TDicomDrawObject::Measure()
{
    if (!IsRegionKind(FKind)) {
        CalText = Calc2Text();
        return;
    }
    try {
        const TMeanAndArea region = CalAverage();
        CalText = "AV:" + PlainNumber(region.AV) + "\r\nSD:" + PlainNumber(region.SD)
                  + "\r\nAR:" + PlainNumber(region.AR);
    } catch (const std::exception &) {
        CalText.clear(); // whoever shows the picture says why it cannot be decoded
    }
}
