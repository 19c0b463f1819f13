#include "archive/save_images_thread.h"

#include "platform/errors.h"
#include "platform/text/exception_text.h"
#include "platform/window_hub.h"

TSaveImageDBThread::TSaveImageDBThread(std::vector<IIsobr> images, TSaveImagesDatabases databases)
    : FImagesList(std::move(images)), FDatabases(std::move(databases))
{
}

void TSaveImageDBThread::Execute()
{
    bool allSaved = false;
    QString error;
    try {
        TImageSaver saver(FDatabases, [this] { return FStoped || Terminated(); });
        saver.OnStudySaved = [this](const TMessageDataSetImageDBVolumes &volumes) {
            Synchronize([&] { BroadcastToForms(WM_MODULE_NOTIFY, meImagesSaved, volumes); });
        };
        try {
            allSaved = SaveImages(saver);
        } catch (const std::exception &) {
            error = CurrentExceptionText();
        }
        saver.FinishStudy();
    } catch (const std::exception &) {
        error = CurrentExceptionText();
    }
    if (!error.isEmpty())
        hxMessageDlg("Ошибка потока записи изображений в базу данных.\r\n" + error, mtError, {mbOK});
    Synchronize([&] { OnFinished(allSaved); });
}

bool TSaveImageDBThread::SaveImages(TImageSaver &saver)
{
    for (const IIsobr &image : FImagesList) {
        Synchronize(OnImage);
        saver.Begin(image);
        if (!SaveImage(saver)) {
            saver.GiveUp();
            return false;
        }
    }
    return true;
}

bool TSaveImageDBThread::SaveImage(TImageSaver &saver)
{
    while (!MustStop(saver)) {
        try {
            saver.Save();
            return true;
        } catch (const ECancelled &) {
            // The user wants to stop, or the program ends.
        } catch (const std::exception &) {
            if (!Confirmed(saver,
                           "Ошибка записи изображений в базу данных.\r\n" + CurrentExceptionText()
                               + "\r\nПовторить?",
                           mtError))
                return false;
        }
    }
    return false;
}

// The user may be away, and others need the study.
bool TSaveImageDBThread::Confirmed(TImageSaver &saver, const QString &question, TMsgDlgType kind)
{
    saver.LetGoOfStudy();
    return hxMessageDlg(question, kind, {mbYes, mbCancel}) == mrYes;
}

bool TSaveImageDBThread::MustStop(TImageSaver &saver)
{
    if (Terminated())
        return true;
    if (!FStoped)
        return false;
    if (Confirmed(saver, "Прервать запись изображений в базу данных?", mtConfirmation))
        return true;
    FStoped = false;
    return false;
}
