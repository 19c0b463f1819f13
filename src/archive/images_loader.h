#pragma once

#include "archive/databases/stored_images.h"

#include <set>

class TIsobr;
class TProtocolItem;

// Who loads studies and takes their images, on the thread that calls TImagesLoader. Any of
// these may raise ECancelled to end the load.
class ILoadImagesOwner {
public:
    virtual ~ILoadImagesOwner() = default;
    virtual void StudyStarted(const std::shared_ptr<TProtocolItem> &study, int imageCount) = 0;
    virtual void StudyLoaded(const std::shared_ptr<TProtocolItem> &study) = 0; // however it ended
    virtual void ShowLoadError(const QString &text) = 0;
    virtual void AddImage(const std::shared_ptr<TIsobr> &image) = 0;
    // The study's images so far are to be forgotten: they come again from the start.
    virtual void ResetLoadedImages() = 0;
    virtual QString GetRISDatabaseNameByID(int databaseID) = 0;
};

// One image as users have left it. The file is used on the way; the film's own stays for as long
// as the image. `madeUIDs` serves all images of the study: see TIsobr::NameApartFrom.
std::shared_ptr<TIsobr> ReadStoredImage(const TImageData &stored, const std::shared_ptr<TProtocolItem> &study,
                                        const QString &fileName, const QString &kinoFileName,
                                        std::set<std::string> &madeUIDs);

// Loads the images that a host's databases hold of a study: from the study's local database if
// that has them all, else from the volumes, and then they are kept there for the next time.
class TImagesLoader : private ILoadImagesDBFBOwner {
public:
    explicit TImagesLoader(ILoadImagesOwner &owner) : FOwner(owner) {}

    void LoadImages(const TProtocolLoadDB_ID &protocol);

private:
    void ShowDBLoadError(const QString &text) override;
    bool LoadFromLocalDB(const std::shared_ptr<TProtocolItem> &study, const TStudyLoadDBData &data,
                         const QString &imagePropertiesDBName);
    void LoadFromImageDB(const std::shared_ptr<TProtocolItem> &study, const TStudyLoadDBData &data,
                         const QString &imagePropertiesDBName);
    // False: the copy is of no use, and what came of it is to be forgotten.
    bool LoadLocalImages(const std::shared_ptr<TProtocolItem> &study, int imageCount,
                         const TStudyLoadDBData &data, const QString &imagePropertiesDBName);
    // What ended it early, if anything did.
    QString LoadStoredImages(const std::shared_ptr<TProtocolItem> &study, TImageLoadList &stored);
    void TakeImage(const std::shared_ptr<TProtocolItem> &study, const std::shared_ptr<TIsobr> &image,
                   const TRetrieveImageData &data);

    ILoadImagesOwner &FOwner;
    bool FComplete = true; // no image was left out
    std::set<std::string> FMadeUIDs;
};
