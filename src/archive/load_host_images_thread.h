#pragma once

#include "archive/images_loader.h"
#include "archive/load_images_thread.h"

// Loads the studies that a host program lists for a window.
class TLoadHostImagesThread : public TLoadImagesThread, private ILoadImagesOwner {
public:
    // getDatabaseName gives the host's databases by their IDs; it is called on the thread.
    TLoadHostImagesThread(ILoadImagesThreadOwner &owner, TImagesProtocolIDList protocols,
                          std::function<QString(int)> getDatabaseName)
        : TLoadImagesThread(owner),
          FProtocols(std::move(protocols)),
          FGetDatabaseName(std::move(getDatabaseName))
    {
    }

protected:
    void LoadStudies() override;

private:
    void LoadStudy(const TProtocolLoadDB_ID &id);

    void StudyStarted(const std::shared_ptr<TProtocolItem> &study, int imageCount) override;
    void StudyLoaded(const std::shared_ptr<TProtocolItem> &) override {} // it may start once more
    void ShowLoadError(const QString &text) override;
    void AddImage(const std::shared_ptr<TIsobr> &image) override;
    void ResetLoadedImages() override;
    QString GetRISDatabaseNameByID(int databaseID) override { return FGetDatabaseName(databaseID); }

    const TImagesProtocolIDList FProtocols;
    const std::function<QString(int)> FGetDatabaseName;
    std::shared_ptr<TProtocolItem> FStudy; // under way
    std::vector<std::shared_ptr<TIsobr>> FStudyImages;
    bool FAllFound = true;
};
