#include "viewer/exchange/queues/send_thread.h"

#include "dicom/uid_registry.h"
#include "network/association/dataset_source.h"
#include "network/association/status.h"
#include "network/association/transfer_errors.h"
#include "network/client/client.h"
#include "platform/text/code_page.h"
#include "platform/text/exception_text.h"

#include <QElapsedTimer>
#include <QScopeGuard>

#include <set>

namespace {

constexpr int AnswerTimeout = 61440; // milliseconds
constexpr int ReportInterval = 100;
constexpr int Warning = 0xB000; // stored, but something was changed or is odd

int SOPClassOf(const QString &fileName)
{
    const std::string uid = TDicomFileSource(fileName).Identity().ClassUID;
    try {
        return DicomUIDRegistry().getUIDEntryByValue(uid).Constant;
    } catch (const std::exception &error) {
        throw std::runtime_error("Неизвестный SOPClass: \"" + uid + "\".\r\n" + error.what());
    }
}

void CheckIsStored(int status)
{
    if (status != 0 && (status & 0xF000) != Warning)
        throw std::runtime_error("Сервер не принял изображение: " + TStatus::toString(status));
}

} // namespace

std::unique_ptr<TBrlDicomConnection> NewConnection(const TSendServer &server, const QString &myAETitle)
{
    auto connection = std::make_unique<TBrlDicomConnection>();
    connection->Host = server.Host.toStdString();
    connection->Port = server.Port;
    connection->CalledTitle = ToAnsi(server.AETitle);
    connection->CallingTitle = ToAnsi(myAETitle);
    connection->SetReceiveTimeout(AnswerTimeout);
    connection->CanRetryConnected = false;
    return connection;
}

void TSendThread::Terminate()
{
    TJobThread::Terminate();
    const std::scoped_lock lock(FConnectionLock);
    if (FConnection)
        FConnection->Interrupt();
}

void TSendThread::Report(int id, TSendStatus status)
{
    Synchronize([&] { FOwner.MarkProgress(id, status, FImagesSent); });
}

void TSendThread::DoJob(TSendDicomData &data)
{
    FImagesSent = 0;
    Report(data.ID, ssSending);
    try {
        SendItem(data);
        Report(data.ID, FImagesSent == data.Images.ImageList.size() ? ssSent : ssBroken);
    } catch (const TInterruptedError &) {
        Report(data.ID, ssBroken);
    } catch (const std::exception &) {
        const QString text = CurrentExceptionText();
        Report(data.ID, ssError);
        if (hxMessageDlg(FErrorTitle + "\r\n" + text + "\r\nОтменить?", mtInformation, {mbYes, mbNo})
            == mrYes)
            Synchronize([&] { FOwner.CancelAll(); });
    }
}

void TSendThread::SendItem(const TSendDicomData &data)
{
    const TSendServer &server = data.Server;
    const auto connection = NewConnection(server, FMyAETitle);
    const auto setConnection = [this](TBrlDicomConnection *value) {
        const std::scoped_lock lock(FConnectionLock);
        FConnection = value;
    };
    setConnection(connection.get());
    const auto forget = qScopeGuard([&] { setConnection(nullptr); });
    try {
        SendFiles(*connection, data);
    } catch (const TInterruptedError &) {
        throw;
    } catch (const std::exception &) {
        throw std::runtime_error(QString("Ошибка передачи изображений на DICOM сервер %1 \r\n"
                                         "(AE_Title: %2   Host: %3   Port: %4).\r\n%5")
                                     .arg(server.Caption, server.AETitle, server.Host,
                                          QString::number(server.Port), CurrentExceptionText())
                                     .toStdString());
    }
}

void TSendThread::SendFiles(TBrlDicomConnection &connection, const TSendDicomData &data)
{
    std::set<int> classes;
    for (const QString &fileName : data.Images.ImageList)
        classes.insert(SOPClassOf(fileName));
    for (const int sopClass : classes)
        connection.addPresentationContext(sopClass);

    QElapsedTimer sinceReport;
    sinceReport.start();
    for (const QString &fileName : data.Images.ImageList) {
        if (IsCancelled())
            break;
        if (!connection.C_STORAGE(fileName))
            throw std::runtime_error("Неизвестная ошибка.");
        CheckIsStored(connection.GetState());
        ++FImagesSent;
        if (sinceReport.hasExpired(ReportInterval)) {
            Report(data.ID, ssSending);
            sinceReport.restart();
        }
    }
}
