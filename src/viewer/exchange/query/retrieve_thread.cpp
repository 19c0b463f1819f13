#include "viewer/exchange/query/retrieve_thread.h"

#include "network/association/dimse.h"
#include "network/association/sop_classes.h"
#include "network/association/status.h"
#include "network/association/transfer_errors.h"
#include "platform/files/folders.h"
#include "platform/text/exception_text.h"

#include <stdexcept>

namespace {

using namespace std::chrono_literals;

constexpr auto MoveLimit = 1h; // for everything that a C-MOVE does
constexpr int ReceiveTimeout = 300000;

constexpr int Syntaxes[] = {tsExplicitLittle, tsImplicitLittle, tsExplicitBig, tsJpegLosslessSV1, tsRLE,
                            tsJpegBaseline,   tsJpegExtended};
constexpr std::size_t PlainSyntaxes = 3;

struct ETimeLimit : std::exception {};

} // namespace

TSendCmdMoveThread::TSendCmdMoveThread(const QString &imagesFolder, TStatusEvent onStatus)
    : FImagesFolder(imagesFolder), FOnStatus(std::move(onStatus))
{
    FDC.CanRetryConnected = false;
    FDC.SetReceiveTimeout(ReceiveTimeout);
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

void TSendCmdMoveThread::SetStudyStatus(const QString &study, TStudyStatus status)
{
    Synchronize([&] { FOnStatus(study, status); });
}

void TSendCmdMoveThread::Retrieve(TSendData &data)
{
    const bool isGet = data.SendMode == smCGet;
    FDC.Host = data.HostName;
    FDC.Port = data.Port;
    FDC.CalledTitle = data.AETitle;
    FDC.CallingTitle = data.LocalAETitle;
    QString error;
    try {
        isGet ? DoCGet(data) : DoCMove(data);
        if (!HasStudyImages(FImagesFolder, data.Study))
            throw std::runtime_error("Архив не передал ни одного изображения исследования.");
        SyncFolder(FImagesFolder + '/' + data.Study);
    } catch (const ETimeLimit &) {
        error = "Ошибка C_MOVE. Превышен интервал ожидания завершения передачи (1 час).";
    } catch (const std::exception &) {
        error = (isGet ? "Ошибка C_GET: " : "Ошибка C_MOVE: ") + CurrentExceptionText();
    }
    FDC.Clear();
    FDC.Disconnect();
    if (Terminated())
        return;
    SetStudyStatus(data.Study, error.isEmpty() ? ssLoaded : ssError);
    if (!error.isEmpty())
        hxMessageDlg(error, mtError, {mbOK});
}

// An archive chooses one syntax for all images of a class, and some can't send them in another
// than they are stored in. Where nothing came, they may be plain ones.
void TSendCmdMoveThread::DoCGet(TSendData &data)
{
    FFailures = {};
    SetStudyStatus(data.Study, ssLoading);
    const auto get = [&](std::span<const int> syntaxes) {
        FDC.Disconnect();
        FDC.SetTransferSyntax(syntaxes);
        if (!FDC.C_GET_Process(data.DA->CloneAttributes()))
            throw std::runtime_error("Ошибка запроса C_GET.");
    };
    get(Syntaxes);
    const TDicomAttributes *const answer = FDC.Association().ReceiveCommand();
    if (FDC.GetState() != 0 && answer->getInteger(0x0000, ceCompletedSuboperations) == 0)
        get(std::span(Syntaxes).first(PlainSyntaxes));
    if (!FFailures.IsEmpty())
        throw std::runtime_error(FFailures.Text().toStdString());
    CheckStatus("C_GET", StudyRootGet);
}

void TSendCmdMoveThread::DoCMove(TSendData &data)
{
    SetStudyStatus(data.Study, ssQuery);
    const auto end = std::chrono::steady_clock::now() + MoveLimit;
    try {
        if (!FDC.C_MOVE_Process(std::move(data.DA), MoveLimit))
            throw std::runtime_error("Ошибка запроса C_MOVE.");
    } catch (const TTransferError &) {
        if (std::chrono::steady_clock::now() < end)
            throw;
        throw ETimeLimit();
    }
    CheckStatus("C_MOVE", StudyRootMove);
}

// Also a warning means that images are missing.
void TSendCmdMoveThread::CheckStatus(const char *command, int sopClass)
{
    const int status = FDC.GetState();
    if (status == 0)
        return;
    QString text = QString("Ошибка запроса %1 \"%2\".").arg(command, QString::number(status, 16));
    text += QString("\r\n") + TStatus::getStatusEntry(sopClass, status).Message;
    if (const int failed = FDC.Association().ReceiveCommand()->getInteger(0x0000, ceFailedSuboperations))
        text += QString("\r\nНе передано изображений: %1.").arg(failed);
    throw std::runtime_error(text.toStdString());
}

void TSendCmdMoveThread::SaveRetrievedImage(std::unique_ptr<TDicomAttributes> image)
{
    try {
        TDicomDataset dataset(std::move(image));
        SaveStudyImage(dataset, FImagesFolder);
    } catch (const std::exception &) {
        FFailures.Add(CurrentExceptionText());
    }
}
