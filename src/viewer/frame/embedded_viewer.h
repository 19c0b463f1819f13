#pragma once

#include "platform/window_hub.h"

#include "viewer/frame/viewer_frame.h"

// A viewer frame inside a window of the host. The images' own news reach it, but nothing that
// would close that window or bring it to the front.
class TEmbeddedViewer : public QWidget, public TBroadcastForm {
public:
    TEmbeddedViewer(const TdtmAnalisIMG &dataModule, const TImagesProtocolIDList &protocols,
                    TAnalisIsobrMode mode = raSmotr, TProtocolType protocolType = ptDiagnost);
    ~TEmbeddedViewer() override { Tag = -1; }

    TframeAnalisIsobr &Frame() { return *FFrame; }
    std::intptr_t HandleFormMessage(const TFormMessage &message) override;
    bool eventFilter(QObject *watched, QEvent *event) override;

protected:
    void showEvent(QShowEvent *event) override;

private:
    TframeAnalisIsobr *const FFrame;
};
