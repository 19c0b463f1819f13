#pragma once

#include "archive/databases/image_load_list.h"
#include "archive/databases/image_properties_database.h"
#include "archive/databases/image_volume.h"

#include <optional>
#include <set>

// The images and cine loops that an entry of the atlas shows, as numbers separated by commas. With
// one of the texts empty it has none of that kind, with both all images of the study.
struct TAtlasImages {
    QString Images, Series;
};

// Lists what one volume holds of a study, in any of the three forms that volumes have had. The
// images are fetched through its connection later: it must outlive the load list's use.
class TdtbLoadImagesFB : public TdtbImagesFB {
public:
    // Connects at once. What the lists say goes before the volume; they may be null.
    TdtbLoadImagesFB(const QString &databaseName, const TImagePropsList *properties,
                     const TImageDeletedList *deleted, TImageLoadList &images,
                     const std::optional<TAtlasImages> &atlas = {});

    // False with the reason.
    bool LoadImages(const TProtocolLoadDB_ID &protocol, const TLoadImageProtocolData &data,
                    QString &errorText);
    std::vector<QString> GetProtocolIDList(); // the studies that have images here

    int VolumeID() const { return FVolumeID; } // known once something was read

private:
    struct TStudy;

    int ReadVolumeVersion();
    void LoadVersion2(const TStudy &study);
    void LoadVersion1(const TStudy &study);
    void LoadVersion0(const TStudy &study);
    void LoadVersion0Kino(const TStudy &study);
    bool Describe(TRetrieveImageData &image) const; // false: it was deleted

    const TImagePropsList *const FImagesPropsList;
    const TImageDeletedList *const FImagesDeletedList;
    TImageLoadList &FImageLoadList;
    std::optional<std::set<int>> FAtlasImages, FAtlasSeries; // no value: all
    int FVolumeID = 0;
};
