#pragma once

#include "archive/study_package.h"
#include "foundation/thread_message_dialog.h"
#include "image_model/image/image_types.h"

#include <atomic>
#include <future>
#include <memory>
#include <optional>

class TIsobr;
class TIsobrList;
class TProtocolItem;

// Who started a loader thread and hears of its progress, on the loader's thread. Images
// that fail are told by ShowLoadError alone, so a study can end short of its count.
class ILoadImagesThreadOwner {
public:
    virtual ~ILoadImagesThreadOwner() = default;
    virtual void LoadStarted(ThxThreadMessageDlg &thread, const TLoadDBStudyList &studies) = 0;
    virtual void LoadFinished(ThxThreadMessageDlg &thread, const TLoadDBStudyList &studies) = 0;
    virtual void StudyStarted(ThxThreadMessageDlg &thread, const std::shared_ptr<TProtocolItem> &study,
                              int imageCount) = 0;
    virtual void StudyLoaded(ThxThreadMessageDlg &thread, const std::shared_ptr<TProtocolItem> &study) = 0;
    // eaRetry tries again, eaIgnore goes on without the image or study, eaAbort ends the load.
    virtual TErrorAction ShowLoadError(ThxThreadMessageDlg &thread, const QString &text,
                                       TliErrorCode code) = 0;
    // The image is complete and its pixels are still in memory.
    virtual int AddImage(ThxThreadMessageDlg &thread, const std::shared_ptr<TIsobr> &image) = 0;
    virtual void LoadThreadDone(ThxThreadMessageDlg &thread) = 0;
};

// Loads the study package that lies in the program's folder.
class TLoadImagesThreadKZIV : public ThxThreadMessageDlg {
public:
    // Both live until the thread has called LoadThreadDone or WorkBreak has returned.
    TLoadImagesThreadKZIV(ILoadImagesThreadOwner &owner, TIsobrList &images)
        : FOwner(owner), FImageList(images)
    {
    }

    // Ends the thread after the image that it is at, and waits for it. It then calls
    // LoadThreadDone no more. Hold no lock that the owner's functions take.
    void WorkBreak();

protected:
    void Execute() override;

private:
    void LoadPackage();
    template <class T>
    bool ReadTable(const char *name, const char *error, std::vector<T> (*read)(const QString &),
                   std::optional<std::vector<T>> &rows);
    template <class TWork>
    bool TryWork(const QString &subject, TWork &&work);
    void LoadStudy(const TStudyLoadDBData &study);
    void LoadStudyImages(const std::shared_ptr<TProtocolItem> &study, const TProtocolLoadDB_ID &id);
    // The number is the record's in the package, from 1.
    void LoadImageFromFile(const std::shared_ptr<TProtocolItem> &study, int number,
                           std::future<std::shared_ptr<TIsobr>> firstTry);
    TErrorAction ReportError(const QString &subject = {});

    ILoadImagesThreadOwner &FOwner;
    TIsobrList &FImageList;
    std::vector<TPackageImage> FImages;
    std::atomic<bool> FWorkBreak = false;
};
