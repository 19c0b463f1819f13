#pragma once

#include "viewer/frame/actions/actions.h"
#include "viewer/panels/image_form.h"

class TfrmPanelImageAll;

// The buttons that step through series and images, and the one that splits a series by phases.
class TSeriesActions : public QObject {
public:
    TSeriesActions(TViewerActions &actions, TfrmPanelImageAll &panels);

    void ActiveImageChanged(const IIsobr &image); // null: none

private:
    void StepSeries(bool next);
    void StepImage(int step);
    void SplitByPhases();

    TViewerActions &FActions;
    TfrmPanelImageAll &FPanels;
};
