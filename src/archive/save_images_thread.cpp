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
    while (!MustStop()) {
        try {
            saver.Save();
            return true;
        } catch (const ECancelled &) {
            // The user wants to stop, or the program ends.
        } catch (const std::exception &) {
            if (hxMessageDlg("Ошибка записи изображений в базу данных.\r\n" + CurrentExceptionText()
                                 + "\r\nПовторить?",
                             mtError, {mbYes, mbCancel})
                != mrYes)
                return false;
        }
    }
    return false;
}

bool TSaveImageDBThread::MustStop()
{
    if (Terminated())
        return true;
    if (!FStoped)
        return false;
    if (hxMessageDlg("Прервать запись изображений в базу данных?", mtConfirmation, {mbYes, mbCancel})
        == mrYes)
        return true;
    FStoped = false;
    return false;
}
