/*
 * Declares a QObject that keeps references to a frame and its action table, so both must outlive
 * it, and a QPointer to the calcification window that turns null once that window is deleted.
 */
#pragma once

#include "image_model/image/isobr.h"
#include "viewer/frame/actions/actions.h"

#include <QPointer>

class TframeAnalisIsobr;
class TfrmCalcCalcinatSetup;

// Opens the tools that work on the selected images.
class TAnalysisActions : public QObject {
public:
    TAnalysisActions(TframeAnalisIsobr &frame, const TViewerActions &actions);
    ~TAnalysisActions() override;

    void TestGamma();

private:
    IIsobr ActiveImage() const;
    void SetImageFragment();
    void MergeImages();
    void SelectAreaHighDensity(bool on);

    TframeAnalisIsobr &FFrame;
    const TViewerActions &FActions;
    QPointer<TfrmCalcCalcinatSetup> FfrmCalcCalcinatSetup;
};
