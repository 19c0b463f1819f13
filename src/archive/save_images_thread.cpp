/*
 * Saves the images one after another on a thread of its own and turns the saver's exceptions into
 * questions or a closing report. Execute owns the saver, SaveImages walks the list, and SaveImage
 * repeats one image until it is saved, left out or the run is stopped. Before a question the saver
 * lets go of the study. Callbacks and broadcasts go through Synchronize to the main thread.
 */
#include "archive/save_images_thread.h"

#include "image_model/image/image_name.h"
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
        // Caught separately so that FinishStudy still runs for the images saved before the
        // failure.
        try {
            allSaved = SaveImages(saver);
        } catch (const std::exception &) {
            error = CurrentExceptionText();
        }
        saver.FinishStudy();
        if (!FDeletedByOthers.isEmpty())
            hxMessageDlg("Другой пользователь удалил из базы данных:\r\n" + FDeletedByOthers.join("\r\n")
                             + "\r\nВаши изменения этих изображений не сохранены.",
                         mtError, {mbOK});
    } catch (const std::exception &) {
        error = CurrentExceptionText();
    }
    if (!error.isEmpty())
        hxMessageDlg("Ошибка потока записи изображений в базу данных.\r\n" + error, mtError, {mbOK});
    // By now the saver is destroyed, as it lives in the try block. OnFinished must be set, since
    // calling an empty std::function raises.
    Synchronize([&] { OnFinished(allSaved); });
}

bool TSaveImageDBThread::SaveImages(TImageSaver &saver)
{
    bool allSaved = true;
    for (const IIsobr &image : FImagesList) {
        Synchronize(OnImage);
        saver.Begin(image);
        const TResult result = SaveImage(saver, *image);
        if (result == srSaved)
            continue;
        // Whatever Begin started and was not saved is given up before the next image or the
        // return. An image left out does not end the run: if the second of three is, the third is
        // still tried, and the result is false.
        saver.GiveUp();
        if (result == srStopped)
            return false;
        allSaved = false;
    }
    return allSaved;
}

TSaveImageDBThread::TResult TSaveImageDBThread::SaveImage(TImageSaver &saver, const TIsobr &image)
{
    // A handler that does not return leads back here, so the same image is tried again after the
    // stop request has been looked at. ECancelled relies on this: if the user declines to stop,
    // saving simply starts over.
    while (!MustStop(saver)) {
        try {
            saver.Save();
            return srSaved;
        } catch (const ECancelled &) {
            // The user wants to stop, or the program ends.
        } catch (const EChangedByOthers &) {
            if (!MayReplace(saver, image))
                return srLeftOut;
            saver.ReplaceOthersChanges();
        } catch (const EDeletedByOthers &) {
            FDeletedByOthers += ImageName(image);
            return srLeftOut;
        } catch (const std::exception &) {
            if (!Confirmed(saver,
                           "Ошибка записи изображений в базу данных.\r\n" + CurrentExceptionText()
                               + "\r\nПовторить?",
                           mtError))
                return srStopped;
        }
    }
    return srStopped;
}

bool TSaveImageDBThread::MayReplace(TImageSaver &saver, const TIsobr &image)
{
    // Only the "to all" answers are remembered, for the rest of the run. A plain Yes or No holds
    // for this image, and anything but a Yes keeps the other user's changes.
    if (FMayReplaceAll)
        return *FMayReplaceAll;
    saver.LetGoOfStudy();
    constexpr TMsgDlgButtons buttons = {mbYes, mbNo, mbYesToAll, mbNoToAll};
    const int answer = hxMessageDlg(ImageName(image)
                                        + ": другой пользователь тем временем сохранил свои изменения.\r\n"
                                          "Заменить их вашими?",
                                    mtConfirmation, buttons.WithDefault(mbNo));
    if (answer == mrYesToAll || answer == mrNoToAll)
        FMayReplaceAll = answer == mrYesToAll;
    return answer == mrYes || answer == mrYesToAll;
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
    // Withdraws the request. The saver's stop test reads the same flag and would otherwise go on
    // reporting it.
    FStoped = false;
    return false;
}
