#pragma once

#include "measure/areas/region_statistics.h"
#include "measure/measuring_tools/multi_line.h"

#include <functional>
#include <memory>

class TfrmCalcVolume;

// The window of an area's further parameters. It holds the image for as long as it is open,
// so the area can only go on the main thread.
class IAreaParamsWindow {
public:
    virtual ~IAreaParamsWindow() = default;
    virtual void AreaChanged() = 0; // comes while a view paints: don't wait, don't ask the user
    virtual void AreaDeleted() = 0;
};

// Outlines a region of the image and tells its density, size and, with other slices, the
// volume. The figures are calculated when somebody asks for them and the outline, the pixels
// or the spacing have changed since.
class TCustomArea : public ThxCustomMeasuringMultiLine {
public:
    ~TCustomArea() override;

    const TRegionStatistics &Statistics();
    std::int64_t PixelCount() { return Size().PixelCount; } // also beyond the edge of the image
    double Perimeter() { return Size().Perimeter; }         // cm
    double Area() { return Size().Area; }                   // cm2
    double Depth() { return Size().Depth; }                 // mm, estimated from the outline
    void SetDepth(double value);                            // until that changes
    virtual double Volume() = 0;                            // cm3

    // Of several slices; null without one.
    std::shared_ptr<TfrmCalcVolume> frmCalcVolume() const { return FfrmCalcVolume.lock(); }
    void SetCalcVolume(const std::shared_ptr<TfrmCalcVolume> &value) { FfrmCalcVolume = value; }

    IAreaParamsWindow *frmAreaAddParams = nullptr;

    QStringList GetLabelText(int label, const TMeasuringScale &scale) override;
    bool DblClick(IhxMeasuringOwner &sender, const TImageViewArea &area) override;

protected:
    using ThxCustomMeasuringMultiLine::ThxCustomMeasuringMultiLine;
    using TSpanVisitor = std::function<void(const TPolygonRows::TSpan &)>;

    // The pixels inside the outline, row by row.
    virtual void ForEachSpan(const TRect &clip, const TSpanVisitor &visit) const = 0;
    virtual QSizeF Extent() const = 0; // its width and height in pixels
    virtual double CalcPerimeter() const = 0;
    virtual double CalcArea(std::int64_t pixelCount) const;

    virtual std::vector<TPointF> MarkedPoints(int pointCount) const; // on the screen

    std::vector<TToolLine> Lines(int, const TMeasuringScale &) const override { return {}; }
    void DrawPoints(const TToolCanvas &canvas, int pointCount) const override;
    double LengthMM(TPointF a, TPointF b) const;
    void PlaceLabelOpposite(TPointF opposite, const TImageViewArea &area);

private:
    struct TSize {
        std::vector<TPointF> Points; // it was measured with
        std::uint32_t ScaleChanges = 0;
        std::int64_t PixelCount = 0;
        double Perimeter = 0, Area = 0, Depth = 0;
    };
    const TSize &Size();

    std::unique_ptr<TSize> FSize;
    std::vector<TPointF> FStatisticsPoints;
    std::uint32_t FPixelChanges = 0;
    std::unique_ptr<TRegionStatistics> FStatistics;
    std::weak_ptr<TfrmCalcVolume> FfrmCalcVolume;
};
