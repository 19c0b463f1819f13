#pragma once

#include "archive/study_package.h"
#include "foundation/thread_message_dialog.h"
#include "image_model/image/image_types.h"

#include <atomic>
#include <functional>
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
    // allFound: false when the study may have more images than StudyStarted counted.
    virtual void StudyLoaded(ThxThreadMessageDlg &thread, const std::shared_ptr<TProtocolItem> &study,
                             bool allFound) = 0;
    // eaRetry tries again, eaIgnore goes on without the image or study, eaAbort ends the load.
    virtual TErrorAction ShowLoadError(ThxThreadMessageDlg &thread, const QString &text,
                                       TliErrorCode code) = 0;
    // The image is complete and its pixels are still in memory.
    virtual int AddImage(ThxThreadMessageDlg &thread, const std::shared_ptr<TIsobr> &image) = 0;
    // These could not be loaded to the end and come again from the start.
    virtual void ForgetImages(ThxThreadMessageDlg &thread,
                              const std::vector<std::shared_ptr<TIsobr>> &images) = 0;
    virtual void LoadThreadDone(ThxThreadMessageDlg &thread) = 0;
};

// Loads images for a window, which lives until the thread has called LoadThreadDone or WorkBreak
// has returned.
class TLoadImagesThread : public ThxThreadMessageDlg {
public:
    explicit TLoadImagesThread(ILoadImagesThreadOwner &owner) : FOwner(owner) {}

    // Ends the thread after the image that it is at, and waits for it. It then calls
    // LoadThreadDone no more. Hold no lock that the owner's functions take.
    void WorkBreak();

protected:
    void Execute() override;
    virtual void LoadStudies() = 0;

    // Repeats the work for as long as it fails and the user wants to retry. False when it was
    // given up.
    bool TryWork(const QString &subject, const std::function<void()> &work);

    ILoadImagesThreadOwner &FOwner;

private:
    TErrorAction ReportError(const QString &subject = {});

    std::atomic<bool> FWorkBreak = false;
};

// Loads the study package that lies in the program's folder.
class TLoadImagesThreadKZIV : public TLoadImagesThread {
public:
    TLoadImagesThreadKZIV(ILoadImagesThreadOwner &owner, TIsobrList &images)
        : TLoadImagesThread(owner), FImageList(images)
    {
    }

protected:
    void LoadStudies() override;

private:
    template <class T>
    bool ReadTable(const char *name, const char *error, std::vector<T> (*read)(const QString &),
                   std::optional<std::vector<T>> &rows);
    void LoadStudy(const TStudyLoadDBData &study);
    void LoadStudyImages(const std::shared_ptr<TProtocolItem> &study, const TProtocolLoadDB_ID &id);
    // The number is the record's in the package, from 1.
    void LoadImageFromFile(const std::shared_ptr<TProtocolItem> &study, int number,
                           std::future<std::shared_ptr<TIsobr>> firstTry);

    TIsobrList &FImageList;
    std::vector<TPackageImage> FImages;
};
