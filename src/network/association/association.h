#pragma once

#include "network/association/dataset_source.h"
#include "network/association/dimse.h"
#include "network/association/io_stream.h"
#include "network/association/pdu.h"

#include <functional>
#include <memory>
#include <string>
#include <vector>

class TAssociateFilePdu;

// One DICOM association, from either side. It carries messages; its owner reads the
// type of each PDU with ReadPduType, calls the matching operation and decides what to
// answer. Used by one thread.
class TAssociation {
public:
    using TDatasets = std::vector<std::unique_ptr<TDicomAttributes>>;
    // The position is where the data set ends in the received message.
    using TOnAssociationNewDatasetEvent =
        std::function<void(TAssociation &, TDicomAttributes &, std::int64_t position)>;
    using TOnAssociationNewDicomImage =
        std::function<void(const QString &dataFileName, std::int64_t imagePos, int syntax)>;

    explicit TAssociation(TQWSock &socket);
    explicit TAssociation(TByteStream &stream);
    ~TAssociation();

    TDicomIOStream &Stream() const { return *FStream; }
    int ReceiveTimeout() const { return FReceiveTimeout; }
    void SetReceiveTimeout(int value); // ms for each read; 0 or less: for ever

    void Clear(); // what was received
    void Init();  // and what was negotiated
    bool IsConnected() const { return FRequest && FAcknowledge; }
    int ReadPduType() { return FStream->ReadInt8(); }
    const TRequest *Request() const { return FRequest.get(); }
    const TAcknowledge *Acknowledge() const { return FAcknowledge.get(); }

    void sendAssociateRequest(std::unique_ptr<TRequest> request);
    // The acknowledge, reject or abort; it stays the association's. Null for another PDU.
    const TDicomResponse *receiveAssociateResponse(int type);
    const TRequest &receiveAssociateRequest(int type);
    // An acknowledge, reject or abort.
    void sendAssociateResponse(std::unique_ptr<TDicomResponse> response);
    void sendReleaseRequest() { WriteRelease(*FStream, pduReleaseRequest); }
    void sendReleaseResponse() { WriteRelease(*FStream, pduReleaseResponse); }
    void receiveReleaseRequest(int type);
    void receiveReleaseResponse(int type);
    void sendAbort(int source, int reason) noexcept; // a peer that is gone needs none
    std::unique_ptr<TDicomAbort> receiveAbort(int type) { return ReadAbort(*FStream, type); }

    // The accepted context of a SOP class (registry constant); raises when there is none.
    std::uint8_t getPresentationContext(int sopClass, const TUIDEntry **transferSyntax = nullptr) const;
    const TUIDEntry &getAcceptedTransferSyntax(std::uint8_t id) const;
    int getResult(int abstractSyntax) const;

    // A command and its data set, if there is one. False when the message could not be
    // sent, for the reason in ErrorMsg. A data set that cannot be encoded raises
    // TObjectError before anything has left. Pixels that were stored without loss are
    // never sent with one.
    [[nodiscard]] bool SendDataPdu(std::uint8_t id, TDicomAttributes &command, TDatasetSource *dataset);
    [[nodiscard]] bool SendDataPdu(std::uint8_t id, TDicomAttributes &command, TDicomAttributes *dataset);
    [[nodiscard]] bool SendDataPduBySOP(int sopClass, TDicomAttributes &command, TDatasetSource *dataset);
    [[nodiscard]] bool SendDataPduBySOP(int sopClass, TDicomAttributes &command, TDicomAttributes *dataset);
    [[nodiscard]] bool ResponseDataPdu(TDicomAttributes &command, TDicomAttributes *dataset);
    [[nodiscard]] bool SendFilePduRequestEx(TAssociateFilePdu &pdu);

    // Reads one P-DATA-TF. True when a request or an answer is complete; while an answer
    // is pending its data sets gather and the result stays false. Large pixel data stays
    // in a temporary file until somebody asks for it.
    bool ReceiveDataPdu(int type);
    const TDicomAttributes *ReceiveCommand() const { return FReceiveCommand.get(); }
    TDatasets &ReceiveDatasets() { return FReceiveDatasets; }
    int GetReceiveCount() const { return static_cast<int>(FReceiveDatasets.size()); }
    TDicomAttributes &GetReceiveDataset(int index) const { return *FReceiveDatasets[index]; }
    // What can be read of a data set that came damaged, or is not complete: whose it is, as a rule.
    std::unique_ptr<TDicomAttributes> HeaderOfLostDataset();
    std::uint8_t PresentationContextId() const { return FPresentationContextId; } // of what was received

    // The answer to the request received last; null when there is none for it.
    TCommandSet PrepareResponseCommand() const;
    void SendStatus(int status); // raises when the peer is gone

    std::string ErrorMsg;
    int ReturnStatus = 0; // kept for the owner, as is the next one
    TCommandSet ResponseCommand;
    TOnAssociationNewDatasetEvent OnNewCommand, OnNewData;
    // Takes over C-STORE data sets as files, undecoded. The handler deletes them.
    TOnAssociationNewDicomImage OnAssociationNewDicomImage;

private:
    struct TPart { // of a message: the command set or the data set
        std::unique_ptr<TPDUStream> Spool;
        std::uint8_t ContextID = 0;
        bool Complete = false;
    };

    std::vector<std::uint8_t> AcceptedContexts(int sopClass) const;
    std::uint8_t ContextFor(int sopClass, const TDatasetSource *dataset) const;
    void SendMessage(std::uint8_t id, int kind, TByteStream &message);
    std::size_t FragmentSize() const;
    void ReadFragments(int type);
    void ReadFragment(std::int64_t &pduLeft);
    bool ProcessCommand(TPart part);
    bool ProcessData(TPart &part);
    void HandOverImage(TPart &part, int syntax);
    std::string StoredInstanceUID() const;
    TCommandSet ResponseTo(const TDicomAttributes &request) const;

    std::unique_ptr<TDicomIOStream> FStream;
    int FReceiveTimeout = 120000;
    std::unique_ptr<TRequest> FRequest;
    std::unique_ptr<TAcknowledge> FAcknowledge;
    std::unique_ptr<TDicomResponse> FRefusal;
    bool FIsAcceptor = false;
    TPart FCommandPart, FDataPart;
    TPart FLostPart; // a data set that could not be read
    TCommandSet FReceiveCommand;
    TDatasets FReceiveDatasets;
    std::uint8_t FPresentationContextId = 0;
    std::string FHandedOver; // the instance UID of the data set
    TByteBuffer FBlock;
};
