/*
 * Sends the files of one queue row over one connection object and tells the owner how it went.
 * DoJob calls SendItem, which makes the connection, publishes it under FConnectionLock so that
 * Terminate can interrupt it, and passes it to SendFiles. Refusals and errors gather in FReasons,
 * but the final status comes from comparing FImagesSent with the row's image count. Both members
 * belong to the row under way and are reset when the next one starts.
 */
#include "viewer/exchange/queues/send_thread.h"

#include "dicom/uid_registry.h"
#include "network/association/dataset_source.h"
#include "network/association/status.h"
#include "network/association/transfer_errors.h"
#include "network/client/client.h"
#include "platform/text/code_page.h"
#include "platform/text/exception_text.h"
#include "viewer/exchange/images_without_data.h"

#include <QElapsedTimer>
#include <QScopeGuard>

#include <set>

namespace {

constexpr int AnswerTimeout = 61440; // milliseconds
constexpr int ReportInterval = 100;
constexpr int Warning = 0xB000; // stored, but something was changed or is odd

// Gives the registry's constant, which is what addPresentationContext takes. An unknown UID
// raises, and SendFiles then leaves the file out before anything is sent.
int SOPClassOf(const TDicomFileSource &file)
{
    const std::string uid = file.Identity().ClassUID;
    try {
        return DicomUIDRegistry().getUIDEntryByValue(uid).Constant;
    } catch (const std::exception &error) {
        throw std::runtime_error("Неизвестный SOPClass: \"" + uid + "\".\r\n" + error.what());
    }
}

// The top four bits tell a warning: 0xB007 masked gives 0xB000 and counts as stored, while 0xA700
// gives 0xA000 and raises. It raises TObjectError because SendFile treats that as a matter of this
// one file.
void CheckIsStored(int status)
{
    if (status != 0 && (status & 0xF000) != Warning)
        throw TObjectError("Сервер не принял изображение: " + TStatus::toString(status));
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
    // SendItem needs the same lock to clear the pointer, so the connection cannot be destroyed
    // during the interrupt. Between rows the pointer is null.
    const std::scoped_lock lock(FConnectionLock);
    if (FConnection)
        FConnection->Interrupt();
}

void TSendThread::Report(int id, TSendStatus status)
{
    // The arguments are captured by reference, so this relies on Synchronize returning only after
    // the call has run.
    Synchronize([&] { FOwner.MarkProgress(id, status, FImagesSent); });
}

void TSendThread::DoJob(TSendDicomData &data)
{
    FImagesSent = 0;
    FReasons.clear();
    Report(data.ID, ssSending);
    try {
        SendItem(data);
    } catch (const std::exception &) {
        // This ends the row, not the thread. Files confirmed earlier stay counted.
        FReasons += CurrentExceptionText();
    }
    if (!data.Images.WithoutData.isEmpty())
        FReasons += WithoutDataText(data.Images.WithoutData);
    // The count is tested before the cancellation, so a row cancelled just after its last file
    // still ends as sent.
    if (FImagesSent == data.Images.ImageCount()) {
        Report(data.ID, ssSent);
    } else if (IsCancelled()) {
        Report(data.ID, ssBroken);
    } else {
        Report(data.ID, ssError);
        if (WantsNoMore(data))
            Synchronize([&] { FOwner.CancelAll(); });
    }
}

bool TSendThread::WantsNoMore(const TSendDicomData &data)
{
    const TSendServer &server = data.Server;
    // One arg call with all the texts replaces the markers in a single pass, so a "%1" inside a
    // caption or reason stays as it is.
    const QString text =
        QString("%1\r\n"
                "Ошибка передачи изображений на DICOM сервер %2 \r\n"
                "(AE_Title: %3   Host: %4   Port: %5).\r\n%6\r\n"
                "Не передано изображений: %7.\r\nОтменить?")
            .arg(FErrorTitle, server.Caption, server.AETitle, server.Host, QString::number(server.Port),
                 FReasons.join("\r\n"), QString::number(data.Images.ImageCount() - FImagesSent));
    return hxMessageDlg(text, mtInformation, {mbYes, mbNo}) == mrYes;
}

// Keeps only the first refusal: fifty files refused alike give one line in the question.
void TSendThread::NoteRefusal()
{
    if (FReasons.isEmpty())
        FReasons += CurrentExceptionText();
}

void TSendThread::SendItem(const TSendDicomData &data)
{
    const auto connection = NewConnection(data.Server, FMyAETitle);
    const auto setConnection = [this](TBrlDicomConnection *value) {
        const std::scoped_lock lock(FConnectionLock);
        FConnection = value;
    };
    setConnection(connection.get());
    // Declared after the connection and so run before its destruction, also when SendFiles raises.
    const auto forget = qScopeGuard([&] { setConnection(nullptr); });
    SendFiles(*connection, data);
}

void TSendThread::SendFiles(TBrlDicomConnection &connection, const TSendDicomData &data)
{
    // DICOM agrees on classes and syntaxes when the association opens, so all files are read
    // before the first is sent. The set holds each class once, however many files have it.
    std::set<int> classes;
    QStringList files;
    for (const QString &fileName : data.Images.ImageList) {
        try {
            const TDicomFileSource file(fileName);
            classes.insert(SOPClassOf(file));
            files += fileName;
            if (file.Syntax() != 0) // not everything can be packed anew
                connection.AddTransferSyntax(file.Syntax());
        } catch (const std::exception &) {
            NoteRefusal();
        }
    }
    for (const int sopClass : classes)
        connection.addPresentationContext(sopClass);

    QElapsedTimer sinceReport;
    sinceReport.start();
    for (const QString &fileName : files) {
        if (IsCancelled())
            break;
        SendFile(connection, fileName);
        if (sinceReport.hasExpired(ReportInterval)) {
            Report(data.ID, ssSending);
            sinceReport.restart();
        }
    }
}

// Raises when nothing behind it can be sent either.
void TSendThread::SendFile(TBrlDicomConnection &connection, const QString &fileName)
{
    // Only these two kinds of error let the loop go on to the next file. Others pass through to
    // DoJob and end the row.
    try {
        if (!connection.C_STORAGE(fileName))
            throw TUnconfirmedError("Неизвестная ошибка.");
        CheckIsStored(connection.GetState());
        ++FImagesSent;
    } catch (const TObjectError &) {
        NoteRefusal();
    } catch (const TUnconfirmedError &) {
        NoteRefusal();
    }
}
