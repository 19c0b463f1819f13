#pragma once

#include "image_model/processing/calcinats.h"

#include <QWidget>

#include <array>
#include <functional>

class QButtonGroup;
class QSlider;
class TEditInteger;
class TIniFileKIV;
class TfrmPanelImageAll;

// How microcalcifications are searched. All windows share it; it is stored with the viewer's
// settings.
struct TCalcinatSettings {
    void LoadConfig(TIniFileKIV &file);
    void SaveConfig(TIniFileKIV &file) const;

    int CircleRadius = 30, Resolution = 10; // pixels
    int Matrix = cm5x5;
    std::array<int, 2> Thresholds = {50, 50}; // percents, for each matrix
    std::array<double, 2> ThresholdMaxValues = {65536, 196608};
};
TCalcinatSettings &CalcinatSettings();

// Marks what may be microcalcifications in the selected mammograms, and outlines the breast.
class TfrmCalcCalcinatSetup : public QWidget {
public:
    TfrmCalcCalcinatSetup(QWidget *parent, TfrmPanelImageAll &imagesPanel);
    ~TfrmCalcCalcinatSetup() override;

    std::function<void()> OnDestroyed;

private:
    void ShowThreshold();
    void ThresholdChanged(int value);
    void MarkEachImage(const std::function<void(TIsobr &)> &mark);
    void Calculate();
    void DeleteMarks();
    void FindBorders();

    TfrmPanelImageAll &FImagesPanel;
    QButtonGroup *const FMatrix;
    QSlider *const FThresholdBar;
    TEditInteger *const FThreshold;
};

// Marks in place of earlier ones; none on pictures without 16 bits of grey.
void MarkCalcinats(TIsobr &image, const TCalcinatSettings &settings);
void MarkBorder(TIsobr &image);
