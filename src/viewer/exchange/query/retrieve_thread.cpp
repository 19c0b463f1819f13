/*
 * Retrieves studies from DICOM archives on a thread of its own, one job at a time. Push() queues a
 * job and wakes Execute(), which hands it to Retrieve(); that makes a fresh receipt, runs a C-GET
 * or a C-MOVE over the one connection FDC and reports the status on the main thread. The images of
 * a C-GET come in over FDC and are saved here, while a C-MOVE has them sent to the local server,
 * which enters them in the receipt. Success is judged by comparing the receipt with the counts in
 * the archive's last answer.
 */
#include "viewer/exchange/query/retrieve_thread.h"

#include "network/association/dimse.h"
#include "network/association/sop_classes.h"
#include "network/association/status.h"
#include "network/association/transfer_errors.h"
#include "platform/files/folders.h"
#include "platform/text/exception_text.h"

#include <algorithm>
#include <numeric>
#include <stdexcept>

namespace {

using namespace std::chrono_literals;

constexpr auto MoveLimit = 1h; // for everything that a C-MOVE does
constexpr int ReceiveTimeout = 300000;

// What the last answer counts. Also what remains then has not come.
constexpr std::initializer_list<TCommandElement> Sent{ceCompletedSuboperations, ceWarningSuboperations},
    NotSent{ceFailedSuboperations, ceRemainingSuboperations};

struct ETimeLimit : std::exception {};

std::vector<std::span<const int>> FurtherSyntaxes()
{
    std::vector<std::span<const int>> result{std::span(RetrievalSyntaxes).first(NativeSyntaxes)};
    // Has to be a reference: the span keeps the element's address, and a copy would be gone after
    // each turn.
    for (const int &syntax : PackedSyntaxes)
        result.emplace_back(&syntax, 1);
    return result;
}

// The archive has tried to send every image, so that its counts are those of the study.
bool TriedAll(int status)
{
    constexpr int someFailed = 0xB000, allFailed = 0xA702;
    return status == 0 || status == someFailed || status == allFailed;
}

// Also a warning means that images are missing.
[[noreturn]] void RaiseIncomplete(const char *command, int sopClass, int status, int missing)
{
    // Status 0xA702 with 3 missing gives the command with "a702", the text for that status and a
    // line with the 3. Status 0 keeps this general sentence, and a count of 0 or less adds no
    // line.
    QString text = "Архив передал не все изображения исследования.";
    if (status != 0)
        text = QString("Ошибка запроса %1 \"%2\".\r\n").arg(command, QString::number(status, 16))
               + TStatus::getStatusEntry(sopClass, status).Message;
    if (missing > 0)
        text += QString("\r\nНе передано изображений: %1.").arg(missing);
    throw std::runtime_error(text.toStdString());
}

// An archive can report success without having sent anything, and that must not pass for a loaded
// study.
void CheckHasCome(int images)
{
    if (images == 0)
        throw std::runtime_error("Архив не передал ни одного изображения исследования.");
}

} // namespace

TSendCmdMoveThread::TSendCmdMoveThread(const QString &imagesFolder, TStatusEvent onStatus)
    : FImagesFolder(imagesFolder), FOnStatus(std::move(onStatus))
{
    FDC.CanRetryConnected = false;
    FDC.SetReceiveTimeout(ReceiveTimeout);
    FDC.OnDamagedImage = [this](const std::string &reason) { ImageFailed(QString::fromStdString(reason)); };
    FDC.OnCGETProcess = [this](TBrlDicomConnection &, std::unique_ptr<TDicomAttributes> &image, int) {
        SaveRetrievedImage(std::move(image));
        return !Terminated();
    };
}

void TSendCmdMoveThread::Push(TSendData data)
{
    {
        const std::scoped_lock lock(FCritSect);
        FQueue.push_back(std::move(data));
    }
    // Without this an idle thread might find the job only when its 10 second wait is over.
    Wake();
}

std::optional<TSendData> TSendCmdMoveThread::PopSendData()
{
    const std::scoped_lock lock(FCritSect);
    if (FQueue.empty())
        return {};
    std::optional<TSendData> data = std::move(FQueue.front());
    FQueue.pop_front();
    return data;
}

// The base class goes first, so that code which Interrupt() breaks off already sees Terminated()
// and Retrieve() ends without a message.
void TSendCmdMoveThread::Terminate()
{
    ThxThreadMessageDlg::Terminate();
    FDC.Interrupt();
}

void TSendCmdMoveThread::Execute()
{
    while (!Terminated())
        if (std::optional<TSendData> data = PopSendData())
            Retrieve(*data);
        else
            WaitForWake(10s);
}

void TSendCmdMoveThread::SetStatus(TStudyStatus status)
{
    Synchronize([&] { FOnStatus(FReceipt, status); });
}

void TSendCmdMoveThread::Retrieve(TSendData &data)
{
    const bool isGet = data.SendMode == smCGet;
    // One receipt per job, made before the first SetStatus() hands it out. Whoever keeps the
    // shared pointer still has it when the next job starts.
    FReceipt = std::make_shared<TStudyReceipt>(data.Study, data.PatientID);
    FDC.Host = data.HostName;
    FDC.Port = data.Port;
    FDC.CalledTitle = data.AETitle;
    FDC.CallingTitle = data.LocalAETitle;
    QString error;
    try {
        isGet ? DoCGet(data) : DoCMove(data);
        for (const QString &folder : FReceipt->Folders())
            SyncFolder(FImagesFolder + '/' + folder);
    } catch (const ETimeLimit &) {
        error = "Ошибка C_MOVE. Превышен интервал ожидания завершения передачи (1 час).";
    } catch (const std::exception &) {
        error = (isGet ? "Ошибка C_GET: " : "Ошибка C_MOVE: ") + CurrentExceptionText();
    }
    // Not earlier, since DoCGet() and DoCMove() read their counts from the association.
    FDC.Clear();
    FDC.Disconnect();
    if (Terminated())
        return;
    // The local server tells itself what it could not take.
    const bool isWhole = error.isEmpty() && (isGet || FReceipt->Failures().IsEmpty());
    SetStatus(isWhole ? ssLoaded : ssError);
    if (!error.isEmpty())
        hxMessageDlg(error, mtError, {mbOK});
    if (const QString text = FReceipt->OtherPatientText(); !text.isEmpty())
        hxMessageDlg(text, mtWarning, {mbOK});
}

// An archive chooses one syntax for all images of a class, and some can't send them in another than
// they are stored in: the rest is asked for in other syntaxes.
void TSendCmdMoveThread::DoCGet(const TSendData &data)
{
    FSyntaxes.clear();
    SetStatus(ssLoading);
    bool isWhole = GetImages(data, RetrievalSyntaxes);
    const int status = FDC.GetState();
    const int failed = Counted(NotSent);
    // A first answer with 95 completed and 5 failed gives 100, which the later requests are
    // measured against. It is worked out now because the next request replaces the archive's last
    // answer.
    const int total = TriedAll(status) ? failed + Counted(Sent) : 0;
    const auto hasAll = [&] { return total > 0 && FReceipt->Images() >= total && !FReceipt->LacksRefused(); };
    for (const std::span<const int> syntaxes : FurtherSyntaxes()) {
        if (isWhole || hasAll() || Terminated())
            break;
        if (std::ranges::any_of(syntaxes, [this](int syntax) { return FSyntaxes.contains(syntax); }))
            continue;
        const int transfers = FReceipt->Transfers(), images = FReceipt->Images();
        isWhole = GetImages(data, syntaxes);
        const bool sendsAllAgain = FReceipt->Transfers() > transfers;
        // No new image ends the loop if old ones came again or the total is unknown. If nothing
        // came at all and the total is known, the next syntaxes get their turn.
        if (FReceipt->Images() == images && (sendsAllAgain || total == 0))
            break; // the archive has no more
    }
    // Counts over all requests: 95 images from the first and 5 from another make the 100, though
    // the first answer reported failures.
    if (hasAll())
        return;
    if (FReceipt->LacksRefused())
        throw std::runtime_error(FReceipt->Failures().Text().toStdString());
    if (!isWhole)
        RaiseIncomplete("C_GET", StudyRootGet, status, total > 0 ? total - FReceipt->Images() : failed);
    CheckHasCome(FReceipt->Transfers());
}

// False when the archive has not sent all that it has.
bool TSendCmdMoveThread::GetImages(const TSendData &data, std::span<const int> syntaxes)
{
    const int before = Come();
    // Transfer syntaxes are negotiated when an association opens, so another set needs a new one.
    FDC.Disconnect();
    FDC.SetTransferSyntax(syntaxes);
    // A copy, as DoCGet() may ask several times with the same identifier.
    if (!FDC.C_GET_Process(data.DA->CloneAttributes()))
        throw std::runtime_error("Ошибка запроса C_GET.");
    // Come() runs over the whole job, so the difference is this request's share: 10 before and 58
    // after is 48, too few if the archive counts 50 as sent.
    return FDC.GetState() == 0 && Counted(NotSent) == 0 && !FReceipt->LacksRefused()
           && Come() - before >= Counted(Sent);
}

void TSendCmdMoveThread::DoCMove(TSendData &data)
{
    // Comes before the request, since the handler must know the receipt when the first image
    // reaches the local server.
    SetStatus(ssQuery);
    FDC.SetTransferSyntax(RetrievalSyntaxes); // the last C-GET may have left others
    const auto end = std::chrono::steady_clock::now() + MoveLimit;
    try {
        if (!FDC.C_MOVE_Process(std::move(data.DA), MoveLimit))
            throw std::runtime_error("Ошибка запроса C_MOVE.");
    } catch (const TTransferError &) {
        if (std::chrono::steady_clock::now() < end)
            throw;
        throw ETimeLimit();
    }
    const int sent = Counted(Sent);
    const int failed = Counted(NotSent);
    const int come = Come();
    // With 40 sent, 2 failed and 37 come, 2 + 3 = 5 are missing. max() keeps surplus arrivals from
    // hiding failed ones.
    if (FDC.GetState() != 0 || failed > 0 || come < sent)
        RaiseIncomplete("C_MOVE", StudyRootMove, FDC.GetState(), failed + std::max(sent - come, 0));
    CheckHasCome(come);
}

int TSendCmdMoveThread::Come() const
{
    return FReceipt->Transfers() + FReceipt->Failures().Count();
}

int TSendCmdMoveThread::Counted(std::initializer_list<TCommandElement> elements) const
{
    const TDicomAttributes *const answer = FDC.Association().ReceiveCommand();
    return std::accumulate(elements.begin(), elements.end(), 0, [&](int sum, TCommandElement element) {
        return answer ? sum + answer->getInteger(0x0000, element) : 0; // none when we have ended it
    });
}

void TSendCmdMoveThread::SaveRetrievedImage(std::unique_ptr<TDicomAttributes> image)
{
    try {
        const TAssociation &association = FDC.Association();
        FSyntaxes.insert(association.getAcceptedTransferSyntax(association.PresentationContextId()).Constant);
        TDicomDataset dataset(std::move(image));
        if (!AreOfOneStudy(StudyFolderName(dataset), FReceipt->Study()))
            throw std::runtime_error("Архив передал изображение другого исследования.");
        SaveStudyImage(dataset, FImagesFolder);
        // Entered after the save and the check of the study, so an image that fails either goes to
        // the failures instead and the transfer can go on.
        FReceipt->ImageSaved(dataset);
    } catch (const std::exception &) {
        ImageFailed(CurrentExceptionText());
    }
}

// The one that the last command has announced.
void TSendCmdMoveThread::ImageFailed(const QString &reason)
{
    // The C-STORE command names the image, so a failure can be entered under its UID even when the
    // data can't be read.
    const TDicomAttributes *const command = FDC.Association().ReceiveCommand();
    FReceipt->ImageFailed(command ? command->GetString(0x0000, ceAffectedSOPInstanceUID) : std::string(),
                          reason);
}
