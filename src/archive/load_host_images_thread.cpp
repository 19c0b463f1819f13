/*
 * Runs TImagesLoader over the listed studies, one after another, and passes its reports on to the
 * window's owner. A study's images are gathered in FStudyImages, so that a retry, or a local copy
 * given up halfway, can take them back through ForgetImages. The owner hears StudyLoaded after the
 * last try, not after each.
 */
#include "archive/load_host_images_thread.h"

#include "archive/do_and_finish.h"
#include "platform/errors.h"

void TLoadHostImagesThread::LoadStudies()
{
    TLoadDBStudyList studies;
    for (const TImagesProtocolID &id : FProtocols)
        studies.push_back({{id.DatabaseID, id.PatientCardID, id.ProtocolID, id.ProtocolType,
                            static_cast<int>(studies.size())},
                           {}});
    FOwner.LoadStarted(*this, studies);
    DoAndFinish(
        [&] {
            for (const TStudyLoadDBData &study : studies) {
                if (Terminated())
                    break;
                LoadStudy(study.StudyID);
            }
        },
        [&] { FOwner.LoadFinished(*this, studies); });
}

void TLoadHostImagesThread::LoadStudy(const TProtocolLoadDB_ID &id)
{
    FStudy.reset();
    FStudyImages.clear();
    TryWork({}, [&] {
        ResetLoadedImages(); // of an earlier try
        TImagesLoader(*this).LoadImages(id);
    });
    // Null when the last try, like those before it, failed ahead of StudyStarted; the owner then
    // hears no end of the study.
    if (FStudy)
        FOwner.StudyLoaded(*this, FStudy, FAllFound);
}

void TLoadHostImagesThread::StudyStarted(const std::shared_ptr<TProtocolItem> &study, int imageCount)
{
    FStudy = study;
    FOwner.StudyStarted(*this, study, imageCount);
}

void TLoadHostImagesThread::ShowLoadError(const QString &text)
{
    FAllFound = false;
    hxMessageDlg(text, mtError, {mbOK});
}

void TLoadHostImagesThread::AddImage(const std::shared_ptr<TIsobr> &image)
{
    // TryWork catches this too, but asks the user nothing once the thread is terminated.
    if (Terminated())
        throw ECancelled("Загрузка изображений прервана.");
    FStudyImages.push_back(image);
    FOwner.AddImage(*this, image);
}

void TLoadHostImagesThread::ResetLoadedImages()
{
    if (!FStudyImages.empty())
        FOwner.ForgetImages(*this, FStudyImages);
    FStudyImages.clear();
    FAllFound = true;
}
