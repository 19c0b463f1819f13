#pragma once

#include "dicom/dataset.h"
#include "network/server/retrieve_images.h"
#include "network/server/tcp_session.h"
#include "platform/date_time.h"

class TDicomClientThread;
class TDicomServerCore;
class TBrlDicomConnection;

// A file for a peer and what tells the peer about it.
struct TPrivateFile {
    std::unique_ptr<TDicomAttributes> Item;
    std::unique_ptr<TByteStream> Stream; // or else the file of that name
    QString FileName;
};

// Where the images of a C-MOVE go, and the titles of the association that takes them there.
struct TMoveDestination {
    std::string Host;
    int Port = 0; // 0: unknown
    std::string CallingTitle, CalledTitle;
    // Data sets go each over an association of its own, and the peer is told of each.
    bool SynchronousCMove = false;
};

// What a DICOM server leaves to its user. All of it runs on the association's thread.
struct TDicomServerEvents {
    using TDatasets = TAssociation::TDatasets;
    // handleType arrives as htNegotiate; other values than those of THandleType leave the
    // peer without an answer. Events and data of the thread can be set here too.
    using TDicomAssociationEvent = std::function<void(TDicomClientThread &, const std::string &address,
                                                      const TRequest &, int &handleType)>;
    // Answers with SendStatus, which the server doesn't.
    using TDicomImageEvent =
        std::function<void(TDicomClientThread &, const std::string &address, std::unique_ptr<TDicomDataset>)>;
    // What is added to the responses goes to the peer, followed by the association's ReturnStatus.
    using TDicomRequestEvent =
        std::function<void(TDicomClientThread &, const std::string &address, const TDicomAttributes &command,
                           TDatasets &request, TDatasets &responses)>;
    using TDicomRetrieveEvent =
        std::function<void(TDicomClientThread &, const std::string &address, const TDicomAttributes &command,
                           TDatasets &request, TImagesToSend &images)>;
    using TOnGetCMoveLocalPortEvent =
        std::function<void(TDicomClientThread &, const std::string &title, std::string &host, int &port)>;
    using TOnGetCMoveLocalPortExEvent =
        std::function<void(TDicomClientThread &, const std::string &title, TMoveDestination &)>;
    using TDicomLogitEvent =
        std::function<void(TDicomClientThread *, const std::string &address, const std::string &message)>;

    TDicomAssociationEvent OnDicomAssociation;
    TDicomImageEvent OnDicomImage;
    TDicomRequestEvent OnDicomFind;
    TDicomRetrieveEvent OnDicomGet, OnDicomMove;
    TDicomRequestEvent OnNormalisedReceived; // each N-service, before its own event
    TDicomRequestEvent OnNormalisedReceivedNEventReport, OnNormalisedReceivedNGet, OnNormalisedReceivedNSet,
        OnNormalisedReceivedNAction, OnNormalisedReceivedNCreate, OnNormalisedReceivedNDelete;
    TOnGetCMoveLocalPortEvent OnGetCMoveLocalPort;     // for the title of the caller
    TOnGetCMoveLocalPortExEvent OnGetCMoveLocalPortEx; // after it, with the title that was called
    bool SynchronousCMove = false;
    TDicomLogitEvent OnDicomLogit;

    // Whole files from and to trusted peers. Where an upload goes, or null to refuse it; it
    // is committed once all of it is there.
    std::function<std::unique_ptr<TFileStream>(TDicomClientThread &, const TDicomAttributes &item)>
        OnPrivateSaveDicomImage;
    std::function<std::vector<TPrivateFile>(TDicomClientThread &, const TDicomAttributes &request)>
        OnPrivateDicomGetRequest;

    // Peers that may use the private services: "TITLE", or "TITLE=address" for one machine.
    std::vector<std::string> TrustedCallingTitles;
    // How long a peer may take to ask for an association, and to send on within a message.
    std::chrono::milliseconds RequestTimeout{30000}, MessageTimeout{120000};
};

enum THandleType : int { htReject = 0, htNegotiate = 1 };

// Serves the association of one peer.
class TDicomClientThread : public TQWClientThread, public TDicomServerEvents {
public:
    // The data set lies in the file at the position, in that syntax. The handler owns the
    // file and answers with SendStatus.
    using TOnClientThreadNewDicomImage = std::function<void(TDicomClientThread &, const QString &dataFileName,
                                                            std::int64_t imagePos, int syntax)>;

    TAssociation &Association() const { return *FAssociation; }
    bool IsInImage() const; // the last message is one, whole or not
    void Terminate() override;

    // When set in OnDicomAssociation, images come here undecoded instead of to OnDicomImage.
    TOnClientThreadNewDicomImage OnClientThreadNewDicomImage;
    std::string UserID, UserName; // for handlers; empty at every new association
    TDateTime LoginTime = 0;
    int AssociationID = 0; // counts from 0
    TDicomServerCore *DicomServerCore = nullptr;

protected:
    void ProcessSession() override;
    const std::string &Address() const { return FAddress; } // of the peer
    void DoLogit(const std::string &message);

private:
    bool ProcessData();
    int ReadPduType();
    bool AnswerAssociateRequest(int type);
    bool ProcessMessage(int type);
    bool ProcessRequest();
    bool Abort(int source, int reason);

    void TriggerRequest(TDatasets &responses);
    void ReceiveImage();
    void RaiseRequest(const TDicomRequestEvent &event, TDatasets &responses);
    void RaiseNormalised(const TDicomRequestEvent &event, TDatasets &responses);

    TImagesToSend FindImages(const TDicomRetrieveEvent &event);
    void AnswerGet();
    int StoreHere(TDatasetSource &image, int messageID, bool &isCancelled);
    void AnswerMove();
    TMoveDestination FindMoveDestination(IImagesForMove *images);
    void Report(const TSuboperations &counts);
    void LogTransfer(const std::string &address, const std::string &message);
    void SetMoveConnection(TBrlDicomConnection *connection);

    void ProcessFileRequest();
    void RefuseFileRequest();
    void AnswerUnknownFileCommand(int count); // of the blocks that were announced
    void ReceiveFile(const TDicomAttributes &item, bool hasData);
    void SendFiles(const TDicomAttribute &requests);

    void SendResponses(const TDatasets &responses);
    void SendResponse(int status, TDicomAttributes *dataset);

    bool IsTrusted() const;
    bool IsPrivateContext() const;

    std::unique_ptr<TAssociation> FAssociation;
    std::string FAddress;
    bool FMessageUnderWay = false;
    int FRequestField = 0; // of the request being answered, which others may follow
    std::uint8_t FRequestContext = 0;
    std::mutex FMoveLock;
    TBrlDicomConnection *FMoveConnection = nullptr; // while a C-MOVE sends
};
