#pragma once

#include "viewer/frame/actions/actions.h"
#include "viewer/measuring/ismer_dlg_owner.h"

#include <QPointer>

class TframeAnalisIsobr;
class TfrmCalcCalcinatSetup;

// Opens the tools that work on the selected images.
class TAnalysisActions : public QObject {
public:
    // The images are the viewer's own, as its tools see them.
    TAnalysisActions(TframeAnalisIsobr &frame, const TViewerActions &actions, IAnalisImages &images);
    ~TAnalysisActions() override;

    void TestGamma();

private:
    void SetImageFragment();
    void MergeImages();
    void SelectAreaHighDensity(bool on);

    TframeAnalisIsobr &FFrame;
    const TViewerActions &FActions;
    IAnalisImages &FImages;
    QPointer<TfrmCalcCalcinatSetup> FfrmCalcCalcinatSetup;
};
