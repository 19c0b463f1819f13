#pragma once

#include "archive/image_saver.h"
#include "foundation/thread_message_dialog.h"

#include <QStringList>

#include <atomic>
#include <optional>

// Saves a list of images to the databases and asks the user what to do about failures.
class TSaveImageDBThread : public ThxThreadMessageDlg {
public:
    TSaveImageDBThread(std::vector<IIsobr> images, TSaveImagesDatabases databases);

    void Stop() { FStoped = true; } // asks the user before the next image

    // On the main thread.
    std::function<void()> OnImage;                 // before each image
    std::function<void(bool allSaved)> OnFinished; // always, as the last thing

protected:
    void Execute() override;

private:
    enum TResult { srSaved, srLeftOut, srStopped };

    bool SaveImages(TImageSaver &saver);
    TResult SaveImage(TImageSaver &saver, const TIsobr &image);
    bool MustStop(TImageSaver &saver);
    bool MayReplace(TImageSaver &saver, const TIsobr &image);
    bool Confirmed(TImageSaver &saver, const QString &question, TMsgDlgType kind);

    const std::vector<IIsobr> FImagesList;
    const TSaveImagesDatabases FDatabases;
    std::atomic<bool> FStoped = false;
    std::optional<bool> FMayReplaceAll; // what others have changed meanwhile; no value: ask each time
    QStringList FDeletedByOthers;
};
