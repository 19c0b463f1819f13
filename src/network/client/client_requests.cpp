#include "network/client/client.h"

#include "dicom/kit_messages.h"
#include "network/association/sop_classes.h"
#include "network/association/status.h"
#include "network/association/transfer_errors.h"
#include "network/socket/deadline.h"

#include <QScopeGuard>

#include <algorithm>
#include <stdexcept>

namespace {

constexpr int MediumPriority = 0;
constexpr int MaxMessageID = 0xFFFF;
constexpr char SendFailure[] = "Ошибка передачи данных: ";

bool IsPatientLevel(const TDicomAttributes *identifier)
{
    return identifier && identifier->GetString(0x0008, 0x0052) == "PATIENT";
}

} // namespace

TCommandSet TBrlDicomConnection::BuildCommand(int field, int sopClass, const std::string &sopInstance)
{
    FMessageID = FMessageID % MaxMessageID + 1;
    const int id = FMessageID;
    switch (field) {
    case cfStoreRequest:
        return createStoreRequest(id, sopClass, MediumPriority, sopInstance, {}, {});
    case cfGetRequest:
        return createGetRequest(id, sopClass, MediumPriority, CallingTitle);
    case cfFindRequest:
        return createFindRequest(id, sopClass, MediumPriority);
    case cfMoveRequest:
        return createMoveRequest(id, sopClass, MediumPriority, CallingTitle);
    case cfEchoRequest:
        return createEchoRequest(id, sopClass);
    case cfPrivateRequest:
        return createPrivateRequest(id, sopClass, MediumPriority);
    case cfNEventReportRequest:
        return createNEventReportRequest(id, sopClass, sopInstance, true, 1);
    case cfNGetRequest:
        return createNGetRequest(id, sopClass, sopInstance);
    case cfNSetRequest:
        return createNSetRequest(id, sopClass, sopInstance);
    case cfNActionRequest:
        return createNActionRequest(id, sopClass, sopInstance, true, 1);
    case cfNCreateRequest:
        return createNCreateRequest(id, sopClass, sopInstance, true);
    case cfNDeleteRequest:
        return createNDeleteRequest(id, sopClass, sopInstance);
    }
    throw TTransferError("NoDicomCommandDefine");
}

void TBrlDicomConnection::Send(int field, int sopClass, TDatasetSource *dataset,
                               const std::string &sopInstance)
{
    const TCommandSet command = BuildCommand(field, sopClass, sopInstance);
    command->AddVariant(0x0000, ceDataSetType, dataset ? DataSetPresent : NoDataSet);
    FRequestField = field;
    FRequestID = FMessageID;
    SendWithRetries([&] { return FAssociation.SendDataPduBySOP(sopClass, *command, dataset); });
}

// What the steps fail with reaches the caller as what can be done about it.
bool TBrlDicomConnection::Transfer(const std::function<bool()> &steps)
{
    try {
        return steps();
    } catch (const TObjectError &error) { // of which nothing has left
        throw TObjectError(SendFailure + std::string(error.what()));
    } catch (const std::exception &error) {
        Drop();
        const std::string text = SendFailure + std::string(error.what());
        if (FSocket.Interrupted())
            throw TInterruptedError(text);
        if (dynamic_cast<const TUnconfirmedError *>(&error))
            throw TUnconfirmedError(text);
        throw TTransferError(text);
    }
}

bool TBrlDicomConnection::SendRequest(int field, int sopClass, TDatasetSource *dataset,
                                      const std::string &sopInstance)
{
    return Transfer([&] {
        Send(field, sopClass, dataset, sopInstance);
        return ReceiveAnswer();
    });
}

bool TBrlDicomConnection::SendRequest(int field, int sopClass, const TDataset &dataset,
                                      const std::string &sopInstance)
{
    if (!dataset)
        return SendRequest(field, sopClass, static_cast<TDatasetSource *>(nullptr), sopInstance);
    TAttributesSource source(*dataset);
    return SendRequest(field, sopClass, &source, sopInstance);
}

// On an open association the request goes out under the class that this was opened for.
bool TBrlDicomConnection::SendQuery(int field, int sopClass, const TDataset &identifier)
{
    if (!IsOpen())
        FPresentationContext = {sopClass};
    return SendRequest(field, FPresentationContext.front(), identifier);
}

bool TBrlDicomConnection::C_Echo()
{
    return SendQuery(cfEchoRequest, Verification, nullptr) && ReceiveSubOperations(true);
}

bool TBrlDicomConnection::C_FIND(TDataset identifier)
{
    return SendQuery(cfFindRequest, IsPatientLevel(identifier.get()) ? PatientRootFind : StudyRootFind,
                     identifier);
}

bool TBrlDicomConnection::C_MWL(TDataset identifier)
{
    return SendQuery(cfFindRequest, ModalityWorklist, identifier);
}

bool TBrlDicomConnection::C_MOVE(TDataset identifier)
{
    return SendQuery(cfMoveRequest, IsPatientLevel(identifier.get()) ? PatientRootMove : StudyRootMove,
                     identifier)
           && ReceiveSubOperations(true);
}

bool TBrlDicomConnection::C_MOVE_Process(TDataset identifier, std::chrono::milliseconds limit)
{
    const auto deadline = std::chrono::steady_clock::now() + limit;
    if (!IsOpen())
        FPresentationContext = {IsPatientLevel(identifier.get()) ? PatientRootMove : StudyRootMove};
    return Transfer([&] {
        TAttributesSource source(*identifier);
        Send(cfMoveRequest, FPresentationContext.front(), &source, {});
        const int timeout = ReceiveTimeout();
        const auto restored = qScopeGuard([&] { SetReceiveTimeout(timeout); });
        return ReceiveAnswersUntil(deadline);
    });
}

bool TBrlDicomConnection::ReceiveAnswersUntil(std::chrono::steady_clock::time_point deadline)
{
    do {
        SetReceiveTimeout(std::max(MillisecondsUntil(deadline), 1)); // 0 would be for ever
        if (!ReceiveAnswer())
            return false;
    } while (TStatus::isPending(GetState()));
    return true;
}

bool TBrlDicomConnection::Retrieve(const TDataset &identifier, bool keepImages)
{
    if (!IsOpen()) {
        FPresentationContext = {StudyRootGet};
        AddCGETPresentationContexts();
    }
    FPduCount = 0;
    return SendRequest(cfGetRequest, FPresentationContext.front(), identifier)
           && ReceiveSubOperations(keepImages);
}

bool TBrlDicomConnection::C_GET(TDataset identifier)
{
    return Retrieve(identifier, true);
}

bool TBrlDicomConnection::C_GET_Process(TDataset identifier)
{
    return Retrieve(identifier, false);
}

// Takes the images that the peer stores here before it gives its final answer.
bool TBrlDicomConnection::ReceiveSubOperations(bool keepImages)
{
    TAssociation::TDatasets kept;
    try {
        for (int count = 0; IsSubOperationUnderWay();) {
            if (getCommandField(*FAssociation.ReceiveCommand()) == cfStoreRequest) {
                if (!ReceiveImage(++count, keepImages ? &kept : nullptr)) {
                    FAssociation.sendAbort(0, 0); // nothing else stops the peer at once
                    Drop();
                    return true;
                }
            }
            const int type = FAssociation.ReadPduType();
            if (type != pduData && type != pduAbort && type != pduReleaseRequest)
                throw TTransferError(MsgNoImageInformation);
            ReceiveMessage(type);
        }
    } catch (...) {
        FAssociation.sendAbort(0, 0);
        Drop();
        ReceiveDatasets() = std::move(kept);
        if (FSocket.Interrupted())
            throw TInterruptedError(MsgNoImageInformation);
        throw;
    }
    // What else came is the list of those that failed, not an image.
    ReceiveDatasets() = std::move(kept);
    return true;
}

bool TBrlDicomConnection::IsSubOperationUnderWay() const
{
    const TDicomAttributes *command = FAssociation.ReceiveCommand();
    if (!command)
        return false;
    const int field = getCommandField(*command);
    return field == cfStoreRequest
           || (field == (cfGetRequest | cfResponse) && TStatus::isPending(GetState()));
}

// False when the handler wants no more.
bool TBrlDicomConnection::ReceiveImage(int count, TAssociation::TDatasets *kept)
{
    auto received = std::exchange(ReceiveDatasets(), {});
    FAssociation.SendStatus(received.empty() ? StatusCannotUnderstand : 0);
    if (received.empty()) {
        if (OnDamagedImage)
            OnDamagedImage(MsgNoDatasetInStore);
        return true;
    }
    TDataset image = std::move(received.front());
    const bool goOn = !OnCGETProcess || OnCGETProcess(*this, image, count);
    FPduCount = 0;
    if (kept && image)
        kept->push_back(std::move(image));
    return goOn || kept;
}

bool TBrlDicomConnection::C_STORAGE(TDatasetSource &dataset)
{
    const TSOPIdentity identity = dataset.Identity();
    int sopClass;
    try {
        sopClass = DicomUIDRegistry().getUIDEntryByValue(identity.ClassUID).Constant;
    } catch (const std::exception &error) {
        throw TObjectError(error.what());
    }
    if (!IsOpen() && FPresentationContext.empty())
        addPresentationContext(sopClass);
    return SendRequest(cfStoreRequest, sopClass, &dataset, identity.InstanceUID);
}

bool TBrlDicomConnection::C_STORAGE(TDicomAttributes &dataset)
{
    TAttributesSource source(dataset);
    return C_STORAGE(source);
}

bool TBrlDicomConnection::C_STORAGE(const QString &fileName)
{
    std::optional<TDicomFileSource> source;
    try {
        source.emplace(fileName);
    } catch (const std::exception &error) {
        throw TObjectError(SendFailure + std::string(error.what()));
    }
    return C_STORAGE(*source);
}

bool TBrlDicomConnection::N_CREATE(int sopClass, const std::string &sopInstance, TDataset dataset)
{
    return SendRequest(cfNCreateRequest, sopClass, dataset, sopInstance);
}

bool TBrlDicomConnection::N_SET(int sopClass, const std::string &sopInstance, TDataset dataset)
{
    return SendRequest(cfNSetRequest, sopClass, dataset, sopInstance);
}

bool TBrlDicomConnection::N_GET(int sopClass, const std::string &sopInstance, TDataset dataset)
{
    return SendRequest(cfNGetRequest, sopClass, dataset, sopInstance);
}

bool TBrlDicomConnection::N_ACTION(int sopClass, const std::string &sopInstance, TDataset dataset)
{
    return SendRequest(cfNActionRequest, sopClass, dataset, sopInstance);
}

bool TBrlDicomConnection::N_DELETE(int sopClass, const std::string &sopInstance, TDataset dataset)
{
    return SendRequest(cfNDeleteRequest, sopClass, dataset, sopInstance);
}

bool TBrlDicomConnection::N_EVENT_REPORT(int sopClass, const std::string &sopInstance, TDataset dataset)
{
    return SendRequest(cfNEventReportRequest, sopClass, dataset, sopInstance);
}

bool TBrlDicomConnection::SendCommand(std::uint8_t contextID, TDicomAttributes &command,
                                      TDicomAttributes *dataset)
{
    Connect();
    return SendNextCommand(contextID, command, dataset);
}

bool TBrlDicomConnection::SendNextCommand(std::uint8_t contextID, TDicomAttributes &command,
                                          TDicomAttributes *dataset)
{
    FAssociation.Clear();
    FRequestField = getCommandField(command);
    FRequestID = getMessageID(command);
    if (!FAssociation.SendDataPdu(contextID, command, dataset)) {
        const std::string reason = FAssociation.ErrorMsg;
        Disconnect();
        throw TTransferError(reason);
    }
    return ReceiveAnswer();
}

TBrlDicomConnection::TDataset TBrlDicomConnection::N_GETPrinter(int sopInstance)
{
    Connect();
    const TCommandSet command = createNGetRequest(1, PrinterClass, DicomUIDRegistry().AsString(sopInstance));
    if (!SendCommand(FAssociation.getPresentationContext(Verification), *command, nullptr))
        throw TTransferError("N-Get Error");
    return TakeFirstDataset();
}

TBrlDicomConnection::TDataset TBrlDicomConnection::TakeFirstDataset()
{
    auto received = std::exchange(ReceiveDatasets(), {});
    return received.empty() ? nullptr : std::move(received.front());
}
