#pragma once

#include "image_model/image/isobr.h"

class TdtmAnalisIMG;
class TframeAnalisIsobr;
class TViewerActions;

// Shows the structured report of the active image, each in one window of the frame.
class TReportAction : public QObject {
public:
    // configFileName: as TfrmStructReportView
    TReportAction(TframeAnalisIsobr &frame, TViewerActions &actions, QString configFileName);

    void ActiveImageChanged(const IIsobr &image);

private:
    void Show();

    TframeAnalisIsobr &FFrame;
    TViewerActions &FActions;
    const QString FConfigFileName;
    IIsobr FImage;
};
