/*
 * Works out an area's size and pixel statistics on demand and keeps each result until its inputs
 * change. Size() depends on the points and the image's scale, Statistics() on the points and the
 * pixels, so each has its own copy of the points to compare with. Derived classes supply the shape
 * through ForEachSpan, Extent and CalcPerimeter. The label text draws on both results, and an open
 * parameter window is told after either is renewed.
 */
#include "measure/areas/custom_area.h"

#include "image_model/image/isobr.h"
#include "measure/areas/volume_group.h"
#include "measure/measuring_tools/tool_canvas.h"
#include "platform/rounding.h"
#include "platform/text/locale_text.h"

#include <QScopeGuard>

#include <algorithm>
#include <cmath>

namespace {

// Outlines can reach far beyond the image, but not without end.
constexpr int FarthestPixel = 1 << 20;
constexpr TRect Everywhere{-FarthestPixel, -FarthestPixel, FarthestPixel, FarthestPixel};

} // namespace

TCustomArea::~TCustomArea()
{
    // Both are told while the area still exists, so that neither goes on using it.
    if (frmAreaAddParams)
        frmAreaAddParams->AreaDeleted();
    if (const auto volume = frmCalcVolume())
        TfrmCalcVolume::RegionDeleted(volume, this);
}

double TCustomArea::LengthMM(TPointF a, TPointF b) const
{
    return std::hypot((double{b.X} - a.X) * Image().ScaleX(), (double{b.Y} - a.Y) * Image().ScaleY());
}

double TCustomArea::CalcArea(std::int64_t pixelCount) const
{
    // Square millimetres to square centimetres: 400 pixels of 0.5 by 0.5 mm are 100 mm2, which
    // gives 1.
    return Image().ScaleX() * static_cast<double>(pixelCount) * Image().ScaleY() / 100;
}

const TCustomArea::TSize &TCustomArea::Size()
{
    const std::uint32_t scaleChanges = Image().ScaleChanges();
    if (FSize && FSize->Points == FP && FSize->ScaleChanges == scaleChanges)
        return *FSize;
    // Stored before the figures are filled in and the window is told, so a call back into Size()
    // from there finds a matching entry instead of measuring again.
    FSize = std::make_unique<TSize>(TSize{FP, scaleChanges});
    if (FP.empty())
        return *FSize;
    // Not clipped to the image, unlike the spans for the statistics.
    ForEachSpan(Everywhere, [&](const auto &span) { FSize->PixelCount += span.Right - span.Left; });
    const QSizeF extent = Extent();
    FSize->Perimeter = CalcPerimeter();
    FSize->Area = CalcArea(FSize->PixelCount);
    FSize->Depth = std::min(Image().ScaleX() * extent.width(), Image().ScaleY() * extent.height());
    if (frmAreaAddParams)
        frmAreaAddParams->AreaChanged();
    return *FSize;
}

void TCustomArea::SetDepth(double value)
{
    // Brings the stored size up to date first; otherwise the next reader would find it outdated,
    // measure again and lose the value set here.
    Size();
    FSize->Depth = value;
}

const TRegionStatistics &TCustomArea::Statistics()
{
    TIsobr &image = Image();
    if (FStatistics && FPixelChanges == image.PixelChanges() && FStatisticsPoints == FP)
        return *FStatistics;
    const TImgRef pixels(image);
    if (!image.BitsPtr()) {
        static const TRegionStatistics none;
        return none; // and try again the next time
    }
    image.Lock(); // loaders replace pixels only with it
    const auto unlock = qScopeGuard([&] { image.UnLock(); });
    // Read under the lock, so the count belongs to the very pixels that are measured below.
    FPixelChanges = image.PixelChanges();
    FStatisticsPoints = FP;
    std::vector<TPolygonRows::TSpan> spans;
    if (!FP.empty())
        ForEachSpan({0, 0, image.Width(), image.Height()}, [&](const auto &span) { spans.push_back(span); });
    FStatistics = std::make_unique<TRegionStatistics>(CalcRegionStatistics(image, spans));
    if (frmAreaAddParams)
        frmAreaAddParams->AreaChanged();
    return *FStatistics;
}

QStringList TCustomArea::GetLabelText(int, const TMeasuringScale &)
{
    const TRegionStatistics &statistics = Statistics();
    // No values, as when the outline lies wholly beyond the image or its pixels are not there: no
    // label text.
    if (statistics.ValueCount == 0)
        return {};
    QString text = "Dn:" + WholeDigitsToStr(statistics.Density, 1)
                   + " SD:" + WholeDigitsToStr(statistics.PlotnSKO, 1) + " Sq:" + WholeDigitsToStr(Area(), 3);
    if (const auto volume = frmCalcVolume())
        text +=
            " V" + QString::number(volume->VolumeID()) + ": " + WholeDigitsToStr(volume->TotalVolume(), 3);
    return {text};
}

std::vector<TPointF> TCustomArea::MarkedPoints(int pointCount) const
{
    return {FP.begin(), FP.begin() + pointCount};
}

void TCustomArea::DrawPoints(const TToolCanvas &canvas, int pointCount) const
{
    if (canvas.Printing())
        return;
    for (const TPointF point : MarkedPoints(pointCount))
        canvas.Mark(point);
}

bool TCustomArea::DblClick(IhxMeasuringOwner &sender, const TImageViewArea &)
{
    return sender.ShowAddParams(*this);
}

void TCustomArea::PlaceLabelOpposite(TPointF opposite, const TImageViewArea &area)
{
    // Needs a link point for label 0, since the optional is used without asking. The direction
    // runs from that point towards the opposite one.
    const TPointF link = *LabelLinkPoint(0);
    const double direction = std::atan2(double{opposite.Y} - link.Y, double{opposite.X} - link.X);
    Label().PlaceLabel(link, direction, ToolLabelDistanceCanvasDef(), area);
}
