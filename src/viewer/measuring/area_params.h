#pragma once

#include "measure/areas/custom_area.h"

#include <QLineEdit>

class QLabel;
class TEditReal;
class TPlotWidget;

// All figures of one area with its histogram. The user can set the depth that the volume
// is calculated with. Deletes itself when it is closed or its area goes.
class TfrmAreaAddParams : public QWidget, public IAreaParamsWindow {
public:
    // Opens the area's window, or brings it to the front; the corner is its top right one.
    static void Open(TCustomArea &area, QPoint corner, QWidget *owner);
    ~TfrmAreaAddParams() override;

    void AreaChanged() override;
    void AreaDeleted() override;

private:
    TfrmAreaAddParams(TCustomArea &area, QWidget *owner);
    void SetData();
    double UnitsPerCm() const;
    void ShowCaptions();
    void ShowHistogram(const TRegionStatistics &statistics);
    void ShowVolume();
    void DepthChanged();

    const std::shared_ptr<TIsobr> FImage;
    TCustomArea *FRegion; // null: gone
    bool FUpdatePending = false, FFilling = false;

    TPlotWidget *const chrGist1;
    QLabel *const FPerimetrCaption, *const FAreaCaption, *const FVolumeCaption, *const FDepthCaption;
    QLineEdit *edtPixelCount = nullptr, *edtDensityAverage = nullptr, *edtDensityMin = nullptr,
              *edtDensityMax = nullptr, *edtSKO = nullptr, *edtPerimetr = nullptr, *edtArea = nullptr,
              *edtVolume = nullptr;
    TEditReal *edtDepth = nullptr; // null for a circle: a sphere has no other depth
};
