/*
 * Sends queued letters one after another, each with a study's images as a zip and its protocol as
 * a PDF. DoJob runs one letter and turns its outcome into a status; SendEMailJob composes it, and
 * BuildImagesPackage lets a TImagesLoader feed images back through AddImage, ResetLoadedImages and
 * ShowLoadError. The package, its folder and the flags about absent images are members that serve
 * one letter at a time. Cancelling works both by a flag checked between steps and by a direct call
 * to the active sender.
 */
#include "viewer/exchange/queues/email_thread.h"

#include "image_model/study/study_item.h"
#include "network/mail/mail_sender.h"
#include "network/mail/zip_package.h"
#include "platform/files/folders.h"
#include "platform/text/exception_text.h"
#include "viewer/exchange/images_without_data.h"
#include "viewer/exchange/study_package_export.h"
#include "viewer/module/data_module.h"

#include <QScopeGuard>

TEmailSendThread::TEmailSendThread(const TdtmAnalisIMG &dataModule, TReport report)
    : FDataModule(dataModule), FReport(std::move(report))
{
}

TEmailSendThread::~TEmailSendThread() = default;

void TEmailSendThread::Cancel(int id)
{
    // The job is marked first, for the steps that poll IsCancelled; then a running transfer is
    // broken off through its sender. The ID is compared so that a late cancel does not hit the
    // next letter.
    TJobThread::Cancel(id);
    const std::scoped_lock lock(FSenderLock);
    if (FSender && FSendID == id)
        FSender->Cancel();
}

void TEmailSendThread::Terminate()
{
    TJobThread::Terminate();
    const std::scoped_lock lock(FSenderLock);
    // No ID is compared here, as the whole thread is to end, whichever letter is under way.
    if (FSender)
        FSender->Cancel();
}

void TEmailSendThread::SetSender(TMailSender *sender, int id)
{
    const std::scoped_lock lock(FSenderLock);
    FSender = sender;
    FSendID = id;
}

void TEmailSendThread::CheckCancelled() const
{
    if (IsCancelled())
        throw ECancelled("Отправка письма прервана.");
}

void TEmailSendThread::Report(TEmailStatus status, double percent)
{
    // FSendID must already be that of the current letter, so DoJob calls SetSender before the
    // first report.
    Synchronize([&] { FReport(FSendID, status, percent); });
}

void TEmailSendThread::DoJob(TEmailJob &job)
{
    TMailSender sender(job.Account);
    SetSender(&sender, job.ID);
    // Declared after the sender and so run before its destruction: Cancel and Terminate, which use
    // the pointer under the lock, cannot reach a sender that is gone.
    const auto forget = qScopeGuard([&] { SetSender(nullptr, job.ID); });
    try {
        SendEMailJob(job, sender);
        Report(FWithoutData.isEmpty() ? esSent : esPartly, 100);
        // The letter has gone out by now; the warning tells the user which images it lacks.
        if (!FWithoutData.isEmpty())
            hxMessageDlg(QString("Пациенту \"%1\" отправлены не все изображения.\r\n%2")
                             .arg(ShownPatientName(job.Data.PatientName), WithoutDataText(FWithoutData)),
                         mtWarning, {mbOK});
    } catch (const ECancelled &) {
        // A cancelled letter ends without a dialog, unlike an error. Neither exception leaves
        // DoJob, so one failed letter does not keep the next from being sent.
        Report(esBroken);
    } catch (const std::exception &) {
        const QString text = CurrentExceptionText();
        Report(esError);
        hxMessageDlg(QString("Ошибка отправки письма пациенту \"%1\".\r\n%2")
                         .arg(ShownPatientName(job.Data.PatientName), text),
                     mtError, {mbOK});
    }
}

void TEmailSendThread::SendEMailJob(const TEmailJob &job, TMailSender &sender)
{
    Report(esPreparing);
    const TSendEmailData &data = job.Data;
    TMailMessage message{job.Account.Email,
                         ParseMailAddresses(data.EmailTo),
                         data.EmailSubject,
                         data.EmailContent.join("\r\n"),
                         {}};
    FIsAnonymous = job.IsAnonymous;
    FFolder = NewJobFolder();
    // Runs on errors too. The package goes before the folder it writes into, and both last until
    // Send has returned, because the attachments are files in that folder.
    const auto release = qScopeGuard([this] {
        FPackage.reset();
        FFolder.reset();
    });
    // Must come before the text is completed, since loading the images is what fills FWithoutData.
    const QString package = BuildImagesPackage(data);
    if (!FWithoutData.isEmpty()) // the patient would take a part for the whole
        message.Text += "\r\n\r\nОтправлены не все изображения.\r\n" + WithoutDataText(FWithoutData);
    if (!data.ProtocolStream.isEmpty()) {
        const QString name = FFolder->filePath("protocol.pdf");
        WriteWholeFile(name, data.ProtocolStream, TFileMode::ReplaceUnsynced);
        message.Attachments.push_back({"protocol.pdf", name});
    }
    // Without images the letter still goes out, with the protocol alone or just its text.
    if (!package.isEmpty())
        message.Attachments.push_back({"Images.zip", package});
    sender.CertificateFile = CertificateFile;
    sender.OnProgress = [this](double percent) { Report(esSending, percent); };
    // The last check before the transfer; from here on a cancel acts through the sender.
    CheckCancelled();
    Report(esSending);
    sender.Send(message);
}

QString TEmailSendThread::BuildImagesPackage(const TSendEmailData &data)
{
    // Both still hold the state of the previous letter.
    FLacksImages = false;
    FWithoutData.clear();
    TImagesLoader(*this).LoadImages({data.DatabaseID, data.NumberKart, data.NumberIssl, ptDiagnost, 0});
    CheckCancelled();
    // An image that failed to load stops the whole letter, while segmentations without data only
    // make it a partial one with a note in the text.
    if (FLacksImages) // the patient would take a part for the whole
        throw std::runtime_error("Загружены не все изображения исследования.");
    // No image was added, for instance when all were segmentations without data.
    if (!FPackage)
        return {};
    // The data module is read on the main thread. This and Save must come before packing, as the
    // zip is made from what lies in the folder.
    Synchronize([this] { FPackage->AddLexems(FDataModule.LexemIMG()); });
    FPackage->Save();
    const QString file = FFolder->filePath("Images.zip");
    PackFolder(FFolder->filePath("package"), file, [this] { return IsCancelled(); });
    return file;
}

void TEmailSendThread::AddImage(const std::shared_ptr<TIsobr> &image)
{
    // Throws out of the loader's call, which ends the loading early when the letter is cancelled.
    CheckCancelled();
    if (image->IsSegmentationWithoutData()) {
        FWithoutData += ImageName(*image);
        return;
    }
    // Created with the first real image, so a null package means that there is nothing to attach.
    if (!FPackage)
        FPackage = std::make_unique<TStudyPackageExport>(FFolder->filePath("package"), FIsAnonymous);
    FPackage->AddImage(image);
}

void TEmailSendThread::ResetLoadedImages()
{
    FLacksImages = false; // they come again
    FWithoutData.clear();
    // The package is dropped before its folder is cleared; the next AddImage then starts a new one
    // in the empty folder.
    FPackage.reset();
    ClearFolderTree(FFolder->filePath("package"));
}

void TEmailSendThread::ShowLoadError(const QString &text)
{
    // Only noted here, so that loading can go on; BuildImagesPackage raises the error afterwards,
    // unless a reset has cleared the flag.
    FLacksImages = true;
    hxMessageDlg(text, mtError, {mbOK});
}

QString TEmailSendThread::GetRISDatabaseNameByID(int databaseID)
{
    return FDataModule.GetRISDatabaseNameByID(databaseID);
}
