/*
 * Computes the figures of a region: density statistics with a histogram, axes, perimeter, area,
 * volume and comparisons with a reference region. Density does the costly part by turning the
 * outline into pixel spans, counting the densities there and keeping the result until the image's
 * pixels or density limits change. The geometric figures come from the points in FDataObl, which
 * are magnified by FUvelith and have to be divided by it. Lengths are worked out in millimetres
 * and converted at the end. Without an image most figures are 0.
 */
#include "measure/regions/oblastj.h"

#include "image_model/image/isobr.h"
#include "measure/areas/region_statistics.h"
#include "platform/rounding.h"

#include <algorithm>
#include <cmath>
#include <numbers>

// What a region tells of the pixels inside.

namespace {

constexpr double Pi = std::numbers::pi;
constexpr int LastBin = 255;

// Where in the histogram a density lies; its lowest bin stays empty.
struct TBins {
    explicit TBins(const TIsobr &image)
        : Grey16(image.IsGrey16()),
          Color(image.BitCount() >= 24),
          Intercept(image.RescaleIntercept()),
          Slope(image.DicomHeaderData().RescaleSlope),
          Lowest(std::min(image.PlotnMin(), 0)),
          Range(1.0 * image.PlotnMax() - Lowest)
    {
    }
    int operator()(int density) const
    {
        if (Color)
            return density / 3;
        if (!Grey16)
            return density;
        // PlotnMin and PlotnMax are taken before rescaling, the density after it. With slope 2,
        // intercept -1000 and limits 0 to 2000, a density of 1000 gives 2000 * 255 / 4000, which
        // is bin 127. A range below 1 would divide by zero.
        return Range < 1 ? LastBin
                         : TruncTo((density - Intercept - Lowest * Slope) * LastBin / (Range * Slope));
    }

    bool Grey16, Color;
    // Range is initialised from Lowest, so Lowest has to stay declared before it.
    double Intercept, Slope, Lowest, Range;
};

} // namespace

std::vector<TPolygonRows::TSpan> TOblastj::PixelSpans(int width, int height) const
{
    const TRect picture{0, 0, width, height};
    std::vector<QPointF> points;
    for (const TPoint point : FDataObl)
        points.push_back(QPointF(point.X, point.Y) / FUvelith);
    // An ellipse without points takes this way too, since the line below reads four of them.
    if (FTypeOblastj == toPieLine || points.empty())
        return PixelsInOutline(points, picture);
    return TEllipseData::OfAxes(points[0], points[1], points[2], points[3]).Spans(picture, false);
}

const TOblastj::TDensity &TOblastj::Density() const
{
    static const TDensity none;
    if (!FIsobr)
        return none;
    const std::uint32_t changes = FIsobr->PixelChanges();
    // The reference returned here is valid until a later call replaces FDensity.
    if (FDensity && FDensity->PixelChanges == changes && FDensity->PlotnMin == FIsobr->PlotnMin()
        && FDensity->PlotnMax == FIsobr->PlotnMax())
        return *FDensity;
    // Constructed before BitsPtr is asked, and held until the densities have been counted.
    const TImgRef pixels(*FIsobr);
    if (!FIsobr->BitsPtr())
        return none; // and try again the next time

    const std::vector<TPolygonRows::TSpan> spans = PixelSpans(FIsobr->Width(), FIsobr->Height());
    TDensity result;
    result.PixelChanges = changes;
    result.PlotnMin = FIsobr->PlotnMin();
    result.PlotnMax = FIsobr->PlotnMax();
    result.Gistogram.resize(LastBin + 1);
    for (const auto &span : spans)
        result.Count += span.Right - span.Left;
    const TBins binOf(*FIsobr);
    const std::vector<TDensityCount> densities = CountDensities(*FIsobr, spans);
    for (const auto [density, count] : densities) {
        result.Sum += std::int64_t{density} * count;
        // Pixels outside bins 1 to 255 are missing from the histogram but still count in Sum and
        // Count. A colour density of 2 falls into bin 0, for example.
        if (const int bin = binOf(density); bin >= 1 && bin <= LastBin)
            result.Gistogram[bin] += static_cast<std::int32_t>(count);
    }
    result.GistogramMax = std::ranges::max(result.Gistogram);
    // minmax must not be given an empty range, which is what a region without pixels yields.
    if (!densities.empty()) {
        const auto [least, most] = std::ranges::minmax(densities, {}, &TDensityCount::Density);
        result.Min = least.Density;
        result.Max = most.Density;
    }
    FDensity = std::make_unique<const TDensity>(std::move(result));
    return *FDensity;
}

int TOblastj::PlotnostjSredn() const
{
    const TDensity &density = Density();
    // Truncates towards zero: a sum of -7 over 2 pixels gives -3.
    return density.Count > 0 ? static_cast<int>(density.Sum / density.Count) : 0;
}

TOblastj::TAxes TOblastj::EllipseAxesMM() const
{
    if (!FIsobr || FTypeOblastj != toEllipse || FDataObl.empty())
        return {};
    // Points 0 and 1 end one axis, 2 and 3 the other. Ends 100 apart horizontally, at 0.5 mm per
    // pixel and magnification 2, give 0.5 * 100 / 2 / 2 = 12.5 mm.
    const auto half = [&](TPoint start, TPoint end) {
        return std::hypot(FIsobr->ScaleX() * (1.0 * end.X - start.X),
                          FIsobr->ScaleY() * (1.0 * end.Y - start.Y))
               / 2 / FUvelith;
    };
    const double first = half(FDataObl[0], FDataObl[1]), second = half(FDataObl[2], FDataObl[3]);
    return {std::max(first, second), std::min(first, second)};
}

bool TOblastj::HasOwnDepth() const
{
    if (!FIsobr)
        return FTypeOblastj == toEllipse && FGlubinaMM == 0;
    // A depth equal to the full shorter axis counts as the region's own; the tolerance is
    // relative, since both are computed values.
    const double own = 2 * EllipseAxesMM().B;
    return own > 0 && std::abs(FGlubinaMM - own) <= 1e-6 * own;
}

double TOblastj::PerimetrSM() const
{
    if (!FIsobr)
        return 0;
    if (FTypeOblastj == toEllipse) {
        const auto [a, b] = EllipseAxesMM();
        // An approximation that is exact for a circle: a = b = 10 mm gives Pi * (30 - 10) = 62.8
        // mm, or 6.28 cm.
        return Pi * (1.5 * (a + b) - std::sqrt(a * b)) / 10;
    }
    double length = 0;
    for (std::size_t i = 0; i < FDataObl.size(); ++i) {
        // The remainder joins the last point to the first, closing the polygon.
        const TPoint from = FDataObl[i], to = FDataObl[(i + 1) % FDataObl.size()];
        length +=
            std::hypot(FIsobr->ScaleX() * (1.0 * to.X - from.X), FIsobr->ScaleY() * (1.0 * to.Y - from.Y));
    }
    return length / 10 / FUvelith;
}

double TOblastj::PloshSM() const
{
    if (!FIsobr)
        return 0;
    // 400 pixels of 0.5 x 0.5 mm make 100 mm², which is 1 cm².
    if (FTypeOblastj == toPieLine)
        return static_cast<double>(CountPointImage()) * FIsobr->ScaleX() * FIsobr->ScaleY() / 100;
    const auto [a, b] = EllipseAxesMM();
    return a * Pi * b / 100;
}

double TOblastj::VolumeSM() const
{
    const auto [a, b] = EllipseAxesMM();
    // An ellipsoid whose third half-axis is half the depth: 10, 10 and 20 / 2 mm give about 4.19
    // cm³.
    return a * (4 * Pi / 3) * b * FGlubinaMM / 2 / 1000;
}

double TOblastj::Relative(double (TOblastj::*value)() const) const
{
    const auto reference = OpornOblastj();
    const double whole = reference ? (*reference.*value)() : 0;
    return whole > 0 ? (this->*value)() / whole * 100 : 0;
}

std::int64_t TOblastj::PlotnostjPrived() const
{
    const auto reference = OpornOblastj();
    const double area = PloshSM(), whole = reference ? reference->PloshSM() : 0;
    // Scales the sum to the reference's area: 6000 on 2 cm² becomes 9000 for a reference of 3 cm².
    return area > 0 && whole > 0 ? RoundTo<std::int64_t>(static_cast<double>(PlotnostjSum()) / area * whole)
                                 : 0;
}

double TOblastj::PlotnostjOtnosit() const
{
    const auto reference = OpornOblastj();
    const double area = PloshSM();
    const auto sum = reference ? static_cast<double>(reference->PlotnostjSum()) : 0;
    // Compares density sums per area, in percent. A positive sum also proves that reference is not
    // null.
    return area > 0 && sum > 0 ? static_cast<double>(PlotnostjSum()) / sum * reference->PloshSM() / area * 100
                               : 0;
}
