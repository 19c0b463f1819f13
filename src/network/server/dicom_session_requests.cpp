/*
 * Hands a received request to the handler for its command field and turns what the handler leaves
 * behind into response messages. Handlers add data sets to the responses and set the association's
 * ReturnStatus; SendResponses then reads both, so it has to come after TriggerRequest. C-STORE
 * stands apart, as its answer is sent with SendStatus while the request is being handled.
 */
#include "network/server/dicom_server.h"

#include <stdexcept>

namespace {

constexpr int StatusUnrecognizedOperation = 0x0211, StatusClassNotSupported = 0x0122;

} // namespace

void TDicomClientThread::TriggerRequest(TDatasets &responses)
{
    const TDicomAttributes &command = *FAssociation->ReceiveCommand();
    // A status other than 0 is only logged; the request is handled as usual.
    if (const int status = command.getInteger(0x0000, ceStatus))
        DoLogit("Status=" + std::to_string(status) + " in a request: please report it");
    // A field without a case leaves the responses and ReturnStatus as they were.
    switch (getCommandField(command)) {
    case cfStoreRequest:
        return ReceiveImage();
    case cfFindRequest:
        return RaiseRequest(OnDicomFind, responses);
    case cfGetRequest:
        return AnswerGet();
    case cfMoveRequest:
        return AnswerMove();
    case cfNEventReportRequest:
        return RaiseNormalised(OnNormalisedReceivedNEventReport, responses);
    case cfNGetRequest:
        return RaiseNormalised(OnNormalisedReceivedNGet, responses);
    case cfNSetRequest:
        return RaiseNormalised(OnNormalisedReceivedNSet, responses);
    case cfNActionRequest:
        return RaiseNormalised(OnNormalisedReceivedNAction, responses);
    case cfNCreateRequest:
        return RaiseNormalised(OnNormalisedReceivedNCreate, responses);
    case cfNDeleteRequest:
        return RaiseNormalised(OnNormalisedReceivedNDelete, responses);
    case cfPrivateRequest:
        DicomServerCore->ExecuteServices(FAddress, command, FAssociation->ReceiveDatasets(), responses);
    }
}

void TDicomClientThread::ReceiveImage()
{
    TDatasets &received = FAssociation->ReceiveDatasets();
    const bool hasImage = hasDataSet(*FAssociation->ReceiveCommand());
    // The file's handler answers for itself, so a status from here would be a second answer. This
    // has to precede the test of OnDicomImage, which may be unset when images are taken as files.
    if (hasImage && received.empty()) // handed over as a file
        return;
    if (!hasImage || !OnDicomImage) { // a peer without an answer waits for it
        DoLogit(hasImage ? "Приём изображений не поддерживается." : MsgNoDatasetInStore);
        FAssociation->SendStatus(hasImage ? StatusClassNotSupported : StatusCannotUnderstand);
        return;
    }
    auto image = std::make_unique<TDicomDataset>(std::move(received.front()));
    // The entry was moved from and must not stay in the list as an empty one.
    received.erase(received.begin());
    OnDicomImage(*this, FAddress, std::move(image));
}

void TDicomClientThread::RaiseRequest(const TDicomRequestEvent &event, TDatasets &responses)
{
    if (event)
        event(*this, FAddress, *FAssociation->ReceiveCommand(), FAssociation->ReceiveDatasets(), responses);
}

void TDicomClientThread::RaiseNormalised(const TDicomRequestEvent &event, TDatasets &responses)
{
    // One of the two handlers is enough. The general one runs first, and both work on the same
    // request and the same responses.
    if (!OnNormalisedReceived && !event)
        FAssociation->ReturnStatus = StatusUnrecognizedOperation;
    RaiseRequest(OnNormalisedReceived, responses);
    RaiseRequest(event, responses);
}

// One answer for each data set and the status with the last, or after it for a query.
void TDicomClientThread::SendResponses(const TDatasets &responses)
{
    // A negative status without data sets means that nothing is sent; with data sets it goes out
    // as 0. Two data sets for C-FIND give pending, pending, then the status alone; for an
    // N-service they give pending, then the status with the second.
    const int status = FAssociation->ReturnStatus;
    if (FRequestField == cfStoreRequest || (responses.empty() && status < 0))
        return;
    const bool endsAlone = FRequestField == cfFindRequest || responses.empty();
    for (const auto &response : responses) {
        const bool isLast = !endsAlone && response == responses.back();
        SendResponse(isLast ? std::max(status, 0) : StatusPending, response.get());
    }
    if (endsAlone)
        SendResponse(std::max(status, 0), nullptr);
}

void TDicomClientThread::SendResponse(int status, TDicomAttributes *dataset)
{
    // The same command object serves each response, so suboperation counts written by Report go
    // out with it. The context is that of the request, since other messages may have been received
    // meanwhile.
    TDicomAttributes &command = *FAssociation->ResponseCommand;
    command.AddVariant(0x0000, ceStatus, status);
    command.AddVariant(0x0000, ceDataSetType, dataset ? DataSetPresent : NoDataSet);
    if (!FAssociation->SendDataPdu(FRequestContext, command, dataset))
        throw std::runtime_error(FAssociation->ErrorMsg);
}
