#pragma once

#include "network/server/dicom_server.h"
#include "viewer/exchange/import_notice.h"

#include <QString>

#include <vector>

class TframeAnalisIsobr;
class TIsobr;

// Takes the images that other programs make of exported ones, and files each in the window that has
// its patient. One serves all windows of the process, on one port.
class TResultReceiver {
public:
    // Starts with the first window that needs it and ends with the last one. Raises when it cannot
    // listen.
    static std::shared_ptr<TResultReceiver> Instance(int port);

    explicit TResultReceiver(int port);
    ~TResultReceiver() { FDicomServer.Stop(); }

    void AddFrame(TframeAnalisIsobr &frame);
    void RemoveFrame(TframeAnalisIsobr &frame) { std::erase(FFrames, &frame); }

private:
    void DicomServerAssociation(TDicomClientThread &thread);
    void DicomServerImageReceived(TDicomClientThread &thread, TDicomDataset &dataset);
    void DicomServerSessionDestroyed(TQWClientThread &thread);
    TframeAnalisIsobr &ImportIsobr(const std::shared_ptr<TIsobr> &image);

    std::vector<TframeAnalisIsobr *> FFrames; // the last one exported last
    TImportNotice FNotice;
    TDicomServerCore FDicomServer;
};
