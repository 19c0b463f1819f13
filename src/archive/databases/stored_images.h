#pragma once

#include "archive/databases/image_volume_reader.h"

class ILoadImagesDBFBOwner {
public:
    virtual ~ILoadImagesDBFBOwner() = default;
    virtual void ShowDBLoadError(const QString &text) = 0;
};

// Finds what all volumes hold of some studies. What fails is told to the owner and left out.
class TdtmLoadImagesDBFB {
public:
    TdtmLoadImagesDBFB(ILoadImagesDBFBOwner &owner, const QString &imagePropertiesDBName,
                       const std::optional<TAtlasImages> &atlas = {});

    void LoadProtocolImages(const TLoadDBStudyList &studies);
    // Gives the images one by one, for as long as this object lives.
    TImageLoadList &ImageList() { return FImageList; }

private:
    bool LoadImageProperties(const TLoadDBStudyList &studies);
    void LoadStudyFromVolumes(const TStudyLoadDBData &study);
    TdtbLoadImagesFB *GetVolumeLoader(const QString &fileName, QString &errorText);

    ILoadImagesDBFBOwner &FLoadImagesOwner;
    const QString FImagePropertiesDBName;
    const std::optional<TAtlasImages> FAtlas;
    TImagePropsList FImagesPropsList;
    TImageDeletedList FImagesDeletedList;
    std::vector<std::unique_ptr<TdtbLoadImagesFB>> FImgDBList;
    TImageLoadList FImageList;
};
