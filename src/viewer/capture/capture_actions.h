#pragma once

#include "viewer/frame/actions/actions.h"

class TCaptureLibrary;
class TframeAnalisIsobr;

// Takes pictures from the windows of capture libraries into a study that is being edited. Hidden
// where there is no such library.
class TCaptureActions : public QObject {
public:
    TCaptureActions(TframeAnalisIsobr &frame, const TViewerActions &actions, QWidget &buttons);

    void SetEditing(bool value);

private:
    void Capture(const TCaptureLibrary &library, QWidget *owner);

    TframeAnalisIsobr &FFrame;
    const TViewerActions &FActions;
};
