#pragma once

#include "foundation/thread_message_dialog.h"
#include "image_model/image/isobr.h"
#include "network/client/client.h"
#include "viewer/exchange/query/study_folders.h"

#include <deque>

enum TStudyStatus : std::uint8_t { ssNone, ssWaiting, ssQuery, ssLoading, ssLoaded, ssError };

// One study to retrieve.
struct TSendData {
    QString Study; // the name of its folder
    std::string HostName, AETitle;
    int Port = 0;
    std::string LocalAETitle;
    std::unique_ptr<TDicomAttributes> DA; // the request's identifier
    TDicomQRSendMode SendMode = smCMove;
};

// Retrieves studies one after the other. What a C-GET brings it writes itself; a C-MOVE
// brings the images to the local server.
class TSendCmdMoveThread : public ThxThreadMessageDlg {
public:
    // Runs on the main thread.
    using TStatusEvent = std::function<void(const QString &study, TStudyStatus)>;

    TSendCmdMoveThread(const QString &imagesFolder, TStatusEvent onStatus);
    void Push(TSendData data);
    void Terminate() override;

private:
    void Execute() override;
    std::optional<TSendData> PopSendData();
    void Retrieve(TSendData &data);
    void DoCGet(TSendData &data);
    void DoCMove(TSendData &data);
    void CheckStatus(const char *command, int sopClass); // raises unless all has come
    void SaveRetrievedImage(std::unique_ptr<TDicomAttributes> image);
    void SetStudyStatus(const QString &study, TStudyStatus status);

    const QString FImagesFolder;
    const TStatusEvent FOnStatus;
    std::mutex FCritSect;
    std::deque<TSendData> FQueue;
    TBrlDicomConnection FDC;
    TImportFailures FFailures; // of the job under way
};
