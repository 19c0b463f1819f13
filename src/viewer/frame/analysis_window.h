/*
 * Declares the window that holds one viewer frame and passes messages on to it; a Tag of -1 marks
 * a window that is going away.
 */
#pragma once

#include "platform/window_hub.h"
#include "viewer/frame/viewer_frame.h"

class TOutsideMessages;

// The viewer's top-level window around one frame.
class TfrmAnalisIsobr : public QWidget, public TBroadcastForm {
public:
    TfrmAnalisIsobr(const TdtmAnalisIMG &dataModule, TAnalisIsobrMode mode,
                    const TImagesProtocolIDList &protocols = {}, TProtocolType protocolType = ptProtUnknown,
                    int workstationID = -1);
    ~TfrmAnalisIsobr() override { Tag = -1; }

    TframeAnalisIsobr &Frame() { return *FframeAnalisIsobr; }
    std::intptr_t HandleFormMessage(const TFormMessage &message) override;

protected:
    void closeEvent(QCloseEvent *event) override;

private:
    void PlaceWindow();

    // A child widget of this window, so Qt deletes it.
    TframeAnalisIsobr *const FframeAnalisIsobr;
    // Shared, so the object lives at least as long as this window.
    const std::shared_ptr<TOutsideMessages> FOutsideMessages;
};
