/*
 * Answers C-GET and C-MOVE. The handler's images become a TImageSupply, and TSubOperations runs
 * through it with a store function: StoreHere sends over the peer's own association, StoreAt over
 * a new connection to the move destination. The resulting counts are put into the response command
 * by Report and the final status into ReturnStatus, for the response that is sent afterwards.
 * Terminate may come from another thread, so the pointer to the move connection is guarded by
 * FMoveLock.
 */
#include "network/association/transfer_errors.h"
#include "network/client/client.h"
#include "network/server/dicom_session.h"
#include "platform/text/byte_text.h"

#include <QScopeGuard>

#include <thread>

namespace {

constexpr int StatusUnknownDestination = 0xA801;
constexpr int MaxAttempts = 3;
constexpr std::chrono::milliseconds AttemptPause{50};

std::string Trimmed(const std::string &title)
{
    return std::string(TrimControlChars(title));
}

// A lost connection is made again, a few times for each image.
int StoreAt(TBrlDicomConnection &destination, TDatasetSource &image)
{
    // Attempts 1 and 2 are each followed by a pause of 50 ms; a failure of attempt 3 goes to the
    // caller.
    for (int attempt = 1;; ++attempt) {
        try {
            // A plain false becomes an exception so that it is tried again like a lost connection.
            if (!destination.C_STORAGE(image))
                throw TTransferError("SendCommandBySop Result=False");
            // The state is returned whatever it is: an image that the destination refuses is not
            // sent again.
            return destination.GetState();
        } catch (const TObjectError &) {
            // Trying again would not mend a bad image, and an interruption has to end the work at
            // once.
            throw;
        } catch (const TInterruptedError &) {
            throw;
        } catch (const TTransferError &) {
            if (attempt == MaxAttempts)
                throw;
        }
        std::this_thread::sleep_for(AttemptPause);
    }
}

} // namespace

TImagesToSend TDicomClientThread::FindImages(const TDicomRetrieveEvent &event)
{
    TImagesToSend images;
    if (event)
        event(*this, FAddress, *FAssociation->ReceiveCommand(), FAssociation->ReceiveDatasets(), images);
    return images;
}

// The images go back over the association that has asked for them.
void TDicomClientThread::AnswerGet()
{
    // TSubOperations works on the supply by reference, so the supply has to outlive it.
    const auto supply = TImageSupply::Of(FindImages(OnDicomGet));
    const std::string address = FAddress + ":" + std::to_string(Socket().PeerPort());
    TSubOperations operations(*supply,
                              [&](const std::string &message) { LogTransfer(address, "C-GET: " + message); });
    int messageID = 0;
    bool isCancelled = false;
    // A cancel is looked at between images: the one under way is finished, and the rest are
    // counted as remaining.
    operations.Run([&](TDatasetSource &image) { return StoreHere(image, messageID++, isCancelled); },
                   [&](const TSuboperations &) { return !isCancelled; });
    // The failed association is also the one that would carry the answer, so the error is thrown
    // instead of reported.
    if (!operations.Failure().empty())
        throw std::runtime_error(operations.Failure());
    Report(operations.Counts());
    FAssociation->ReturnStatus = operations.Status();
}

int TDicomClientThread::StoreHere(TDatasetSource &image, int messageID, bool &isCancelled)
{
    const TSOPIdentity identity = image.Identity();
    const TUIDEntry *sopClass = DicomUIDRegistry().FindByValue(identity.ClassUID);
    // As a TObjectError this costs only the one image, and the run goes on with the next.
    if (!sopClass)
        throw TObjectError("Unknown UID: '" + identity.ClassUID + "'");
    FAssociation->getPresentationContext(sopClass->Constant); // raises when the peer doesn't take it
    const TCommandSet command =
        createStoreRequest(messageID, sopClass->Constant, 0, identity.InstanceUID, {}, {});
    if (!FAssociation->SendDataPduBySOP(sopClass->Constant, *command, &image))
        throw TTransferError("SendDataPduBySOP Error: " + FAssociation->ErrorMsg);
    // Reads until the answer to the store arrives. A cancel that comes first is only noted, as the
    // answer is still to be read. From here on ReceiveCommand holds what the peer sent last and no
    // longer the C-GET.
    for (;;) {
        const int type = FAssociation->ReadPduType();
        if (type == pduAbort)
            throw TTransferError(FAssociation->receiveAbort(type)->GetText());
        if (!FAssociation->ReceiveDataPdu(type))
            continue;
        const TDicomAttributes &answer = *FAssociation->ReceiveCommand();
        if (getCommandField(answer) == (cfStoreRequest | cfResponse))
            return answer.getInteger(0x0000, ceStatus);
        isCancelled |= getCommandField(answer) == cfCancelRequest;
    }
}

// The images go to the peer's own server, over an association that we ask for.
void TDicomClientThread::AnswerMove()
{
    TImagesToSend images = FindImages(OnDicomMove);
    // ReturnStatus isn't touched here, so what the handler left in it decides the answer.
    if (images.Empty())
        return;
    // The destination and the total have to be taken before the images are moved into the supply.
    const auto destination = FindMoveDestination(images.Images.get());
    // Only data sets are counted. A list of files gives 0, and then no reports go out between
    // images, even with SynchronousCMove.
    const int total = static_cast<int>(images.Datasets.size()); // 0: not known, so not told
    const auto supply = TImageSupply::Of(std::move(images));
    const std::string address = destination.Host + ":" + std::to_string(destination.Port);
    TSubOperations operations(
        *supply, [&](const std::string &message) { LogTransfer(address, "C-MOVE: " + message); });
    if (destination.Port < 1 || destination.Host.empty()) {
        operations.DropAll();
        Report(operations.Counts());
        FAssociation->ReturnStatus = StatusUnknownDestination;
        return;
    }

    TBrlDicomConnection connection;
    connection.Host = destination.Host;
    connection.Port = destination.Port;
    connection.CallingTitle = destination.CallingTitle;
    connection.CalledTitle = destination.CalledTitle;
    connection.CanRetryConnected = false;
    connection.SetReceiveTimeout(static_cast<int>(MessageTimeout.count()));
    // The classes are needed before the first image is sent, because contexts are agreed on when
    // the association is made.
    for (const int sopClass : supply->SOPClasses())
        connection.addPresentationContext(sopClass);
    SetMoveConnection(&connection);
    // Declared after the connection, so it runs first and Terminate can't reach a connection that
    // is being destroyed.
    const auto forgotten = qScopeGuard([this] { SetMoveConnection(nullptr); });
    const bool reportsEach = destination.SynchronousCMove && total > 0;
    operations.Run([&](TDatasetSource &image) { return StoreAt(connection, image); },
                   [&](TSuboperations counts) {
                       if (!reportsEach)
                           return true;
                       // The next image then has to go over a new association.
                       connection.Disconnect();
                       // With 5 images, 2 completed and 1 failed, 2 remain. The counts are a copy:
                       // a remainder in those of the operations would make Status report a cancel.
                       counts.Remaining = total - counts.Completed - counts.Warning - counts.Failed;
                       Report(counts);
                       SendResponse(StatusPending, nullptr);
                       return true;
                   });
    // A failure is not thrown as for C-GET: it concerns the other connection, and the peer can
    // still be told here.
    Report(operations.Counts());
    FAssociation->ReturnStatus = operations.Status();
}

// Images go to nobody but the peer that asks for them.
TMoveDestination TDicomClientThread::FindMoveDestination(IImagesForMove *images)
{
    const TRequest &request = *FAssociation->Request();
    // The titles change places: if A called B, B now calls A. The port stays 0 until a handler
    // supplies it.
    TMoveDestination found{FAddress, 0, Trimmed(request.CalledTitle), Trimmed(request.CallingTitle),
                           SynchronousCMove};
    const std::string wanted = FAssociation->ReceiveCommand()->GetString(0x0000, ceMoveDestination);
    if (Trimmed(wanted) != found.CalledTitle) {
        DoLogit("C-MOVE: " + found.CalledTitle + " -> " + wanted);
        // With port 0, AnswerMove sends nothing and answers that the destination is unknown.
        return found;
    }
    if (images) {
        images->GetMoveDestination(*this, request.CallingTitle, found.Host, found.Port);
    } else {
        if (OnGetCMoveLocalPort)
            OnGetCMoveLocalPort(*this, request.CallingTitle, found.Host, found.Port);
        // Sees what the first event has filled in and may replace any of it, titles and
        // SynchronousCMove included.
        if (OnGetCMoveLocalPortEx)
            OnGetCMoveLocalPortEx(*this, request.CalledTitle, found);
    }
    if (found.Port < 1 || found.Host.empty())
        DoLogit("Dicom сервер (AE Title=" + request.CallingTitle
                + ") не найден в таблице удаленных Dicom серверов.");
    return found;
}

void TDicomClientThread::Report(const TSuboperations &counts)
{
    TDicomAttributes &answer = *FAssociation->ResponseCommand;
    answer.AddVariant(0x0000, ceRemainingSuboperations, counts.Remaining);
    answer.AddVariant(0x0000, ceCompletedSuboperations, counts.Completed);
    answer.AddVariant(0x0000, ceFailedSuboperations, counts.Failed);
    answer.AddVariant(0x0000, ceWarningSuboperations, counts.Warning);
}

void TDicomClientThread::LogTransfer(const std::string &address, const std::string &message)
{
    if (OnDicomLogit)
        OnDicomLogit(nullptr, address, message);
}

void TDicomClientThread::SetMoveConnection(TBrlDicomConnection *connection)
{
    const std::lock_guard lock(FMoveLock);
    FMoveConnection = connection;
    // If Terminate ran before the connection was set, it found none to interrupt, so that is made
    // up for here.
    if (connection && Terminated())
        connection->Interrupt();
}

void TDicomClientThread::Terminate()
{
    // Comes before the lock, so that a connection set later finds the thread terminated. Holding
    // the lock keeps the connection alive during Interrupt.
    TQWClientThread::Terminate();
    const std::lock_guard lock(FMoveLock);
    if (FMoveConnection)
        FMoveConnection->Interrupt();
}
