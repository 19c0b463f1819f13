#pragma once

#include "foundation/thread_message_dialog.h"
#include "image_model/image/isobr.h"
#include "network/client/client.h"
#include "viewer/exchange/query/study_receipt.h"

#include <deque>

enum TStudyStatus : std::uint8_t { ssNone, ssWaiting, ssQuery, ssLoading, ssLoaded, ssError };

// One study to retrieve.
struct TSendData {
    QString Study;     // the name of its folder
    QString PatientID; // as the archive lists it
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
    using TReceiptPtr = std::shared_ptr<TStudyReceipt>;
    // Runs on the main thread. From ssQuery on the local server fills the receipt.
    using TStatusEvent = std::function<void(const TReceiptPtr &, TStudyStatus)>;

    TSendCmdMoveThread(const QString &imagesFolder, TStatusEvent onStatus);
    void Push(TSendData data);
    void Terminate() override;

private:
    void Execute() override;
    std::optional<TSendData> PopSendData();
    void Retrieve(TSendData &data);
    void DoCGet(const TSendData &data);
    bool GetImages(const TSendData &data, std::span<const int> syntaxes);
    void DoCMove(TSendData &data);
    int Come() const; // images, those that could not be kept among them
    int Counted(std::initializer_list<TCommandElement> elements) const; // by the archive's last answer
    void SaveRetrievedImage(std::unique_ptr<TDicomAttributes> image);
    void ImageFailed(const QString &reason);
    void SetStatus(TStudyStatus status);

    const QString FImagesFolder;
    const TStatusEvent FOnStatus;
    std::mutex FCritSect;
    std::deque<TSendData> FQueue;
    TBrlDicomConnection FDC;
    TReceiptPtr FReceipt;    // of the job under way
    std::set<int> FSyntaxes; // in which its images have come
};
