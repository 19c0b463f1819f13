#include "network/server/dicom_session.h"

#include "network/association/acceptance.h"
#include "network/association/sop_classes.h"
#include "network/association/transfer_errors.h"

#include <algorithm>
#include <stdexcept>

namespace {

enum : int { abServiceUser = 0, abServiceProvider = 2 }; // sources of an abort
enum : int { abNotSpecified = 0, abUnexpectedPdu = 2 };  // and reasons

int Milliseconds(std::chrono::milliseconds time)
{
    return static_cast<int>(time.count());
}

bool IsAnswer(int commandField)
{
    return commandField & cfResponse || commandField == cfPrivateResponse;
}

} // namespace

void TDicomClientThread::ProcessSession()
{
    FAddress = Socket().PeerIPAddress();
    FAssociation = std::make_unique<TAssociation>(Socket());
    FMessageUnderWay = false;
    try {
        while (!Terminated() && ProcessData())
            ;
    } catch (const std::exception &error) {
        if (!Terminated())
            DoLogit(std::string("ProcessData:") + error.what());
        Abort(abServiceProvider, abNotSpecified);
    }
    FAssociation.reset();
}

// The peer may rest between messages for as long as it likes, but not elsewhere.
int TDicomClientThread::ReadPduType()
{
    constexpr int forEver = -1;
    FAssociation->SetReceiveTimeout(!FAssociation->IsConnected() ? Milliseconds(RequestTimeout)
                                    : FMessageUnderWay           ? Milliseconds(MessageTimeout)
                                                                 : forEver);
    int type;
    try {
        type = FAssociation->ReadPduType();
    } catch (const std::exception &) {
        if (!Socket().ValidSocket())
            throw std::runtime_error("Disconnect");
        throw;
    }
    FAssociation->SetReceiveTimeout(Milliseconds(MessageTimeout));
    return type;
}

// False when the session is over.
bool TDicomClientThread::ProcessData()
{
    const int type = ReadPduType();
    switch (type) {
    case pduAssociateRequest:
        return AnswerAssociateRequest(type);
    case pduAssociateAcknowledge: // nothing that a server has asked for
        ReadAssociateAcknowledge(FAssociation->Stream(), type);
        return true;
    case pduReleaseResponse:
        FAssociation->receiveReleaseResponse(type);
        return true;
    case pduData:
        return ProcessMessage(type);
    case pduFile:
        if (!FAssociation->IsConnected())
            return Abort(abServiceProvider, abUnexpectedPdu);
        try {
            ProcessFileRequest();
        } catch (const std::exception &error) {
            DoLogit(std::string("ProcessFileRequest:") + error.what());
            return Abort(abServiceProvider, abNotSpecified);
        }
        return true;
    case pduReleaseRequest:
        FAssociation->receiveReleaseRequest(type);
        FAssociation->sendReleaseResponse();
        return false;
    case pduAbort:
        DoLogit(FAssociation->receiveAbort(type)->GetText());
        return false;
    }
    throw std::runtime_error("close connection");
}

bool TDicomClientThread::AnswerAssociateRequest(int type)
{
    FAssociation->Init();
    FMessageUnderWay = false;
    LoginTime = NowDateTime();
    UserID.clear();
    UserName.clear();
    const TRequest &request = FAssociation->receiveAssociateRequest(type);
    int handleType = htNegotiate;
    if (OnDicomAssociation)
        OnDicomAssociation(*this, FAddress, request, handleType);
    FAssociation->OnAssociationNewDicomImage = nullptr;
    if (OnClientThreadNewDicomImage)
        FAssociation->OnAssociationNewDicomImage = [this](const QString &name, std::int64_t pos, int syntax) {
            OnClientThreadNewDicomImage(*this, name, pos, syntax);
        };
    if (handleType == htNegotiate) {
        FAssociation->sendAssociateResponse(PrepareResponse(request, IsTrusted()));
    } else if (handleType == htReject) {
        auto reject = std::make_unique<TDicomReject>(1, 1, 1); // by the user, for no reason, for good
        DoLogit(reject->GetText());
        FAssociation->sendAssociateResponse(std::move(reject));
    }
    return true;
}

bool TDicomClientThread::ProcessMessage(int type)
{
    if (!FAssociation->IsConnected())
        return Abort(abServiceProvider, abUnexpectedPdu);
    try {
        FMessageUnderWay = !FAssociation->ReceiveDataPdu(type);
    } catch (const TDamagedDatasetError &error) { // what comes behind it may be sound
        DoLogit(std::string("ReceiveDataPdu: ") + error.what());
        FAssociation->SendStatus(StatusCannotUnderstand);
        FAssociation->Clear();
        FMessageUnderWay = false;
        return true;
    } catch (const std::exception &error) {
        DoLogit(std::string("ReceiveDataPdu: ") + error.what());
        return Abort(abServiceProvider, abNotSpecified);
    }
    if (FMessageUnderWay)
        return true;
    const bool goesOn = ProcessRequest();
    FAssociation->Clear();
    return goesOn;
}

bool TDicomClientThread::ProcessRequest()
{
    const int field = getCommandField(*FAssociation->ReceiveCommand());
    // A cancellation comes too late: every request is answered before the next is read.
    if (IsAnswer(field) || field == cfCancelRequest)
        return true;
    FRequestField = field;
    FRequestContext = FAssociation->PresentationContextId();
    FAssociation->getAcceptedTransferSyntax(FRequestContext); // raises without one
    if (field == cfPrivateRequest && !(IsTrusted() && IsPrivateContext()))
        return Abort(abServiceProvider, abUnexpectedPdu);
    FAssociation->ReturnStatus = 0;
    FAssociation->ResponseCommand = FAssociation->PrepareResponseCommand();
    if (!FAssociation->ResponseCommand)
        return Abort(abServiceProvider, abUnexpectedPdu);
    TDatasets responses;
    const char *step = "TriggerRequest:";
    try {
        TriggerRequest(responses);
        step = "DicomTransferFail";
        SendResponses(responses);
    } catch (const std::exception &error) {
        DoLogit(std::string(step) + error.what());
        return Abort(abServiceUser, abNotSpecified);
    }
    return true;
}

bool TDicomClientThread::Abort(int source, int reason)
{
    FAssociation->sendAbort(source, reason);
    return false;
}

bool TDicomClientThread::IsInImage() const
{
    const TDicomAttributes *const command = FAssociation ? FAssociation->ReceiveCommand() : nullptr;
    return command && getCommandField(*command) == cfStoreRequest;
}

bool TDicomClientThread::IsTrusted() const
{
    const std::string &title = FAssociation->Request()->CallingTitle;
    // A peer could otherwise say an entry's address itself.
    return title.find('=') == std::string::npos
           && std::ranges::any_of(TrustedCallingTitles, [&](const std::string &entry) {
                  return entry == title || entry == title + "=" + FAddress;
              });
}

bool TDicomClientThread::IsPrivateContext() const
{
    const TRequest &request = *FAssociation->Request();
    for (int i = 0; i < request.getPresentationContexts(); ++i)
        if (request.getPresentationContextID(i) == FAssociation->PresentationContextId())
            return request.getAbstractSyntax(i).Constant == PrivateServices;
    return false;
}

void TDicomClientThread::DoLogit(const std::string &message)
{
    if (OnDicomLogit)
        OnDicomLogit(this, FAddress, message);
}
