/*
 * Collects the images of studies from all their volumes into one load list. The properties and
 * deletions are read first, then each study is looked up in each of its volumes through a loader
 * that is opened on first use and kept for later studies. The loaders stay open because the images
 * are fetched through them afterwards. Errors in a volume are reported and the next one is tried.
 */
#include "archive/databases/stored_images.h"

#include "platform/text/exception_text.h"

#include <algorithm>

namespace {

// As the volumes name a study.
QString ImagesProtocolID(const TStudyLoadDBData &study)
{
    return ProtocolIDToStr(study.StudyID.ProtocolType, study.StudyData.NumberKartImg,
                           study.StudyData.NumberIsslImg);
}

} // namespace

TdtmLoadImagesDBFB::TdtmLoadImagesDBFB(ILoadImagesDBFBOwner &owner, const QString &imagePropertiesDBName,
                                       const std::optional<TAtlasImages> &atlas)
    : FLoadImagesOwner(owner), FImagePropertiesDBName(imagePropertiesDBName), FAtlas(atlas)
{
}

void TdtmLoadImagesDBFB::LoadProtocolImages(const TLoadDBStudyList &studies)
{
    // Without these, deleted images would come back.
    if (!LoadImageProperties(studies))
        return;
    for (const TStudyLoadDBData &study : studies)
        LoadStudyFromVolumes(study);
}

bool TdtmLoadImagesDBFB::LoadImageProperties(const TLoadDBStudyList &studies)
{
    std::vector<QString> protocolIDs;
    std::ranges::transform(studies, std::back_inserter(protocolIDs), ImagesProtocolID);
    // Emptied in place: loaders from earlier calls point to these same two lists.
    FImagesPropsList.clear();
    FImagesDeletedList.clear();
    try {
        TdtmDBImageProps(FImagePropertiesDBName)
            .OpenImagesData(FImagesPropsList, FImagesDeletedList, protocolIDs);
        return true;
    } catch (const std::exception &) {
        FLoadImagesOwner.ShowDBLoadError(
            QString("Ошибка чтения базы данных свойств изображений \"%1\".\r\n%2")
                .arg(FImagePropertiesDBName, CurrentExceptionText()));
        return false;
    }
}

void TdtmLoadImagesDBFB::LoadStudyFromVolumes(const TStudyLoadDBData &study)
{
    // Only a report; the volumes that are known are still read.
    if (const QStringList &unknown = study.StudyData.UnknownVolumes; !unknown.isEmpty())
        FLoadImagesOwner.ShowDBLoadError(
            QString("Часть изображений исследования не найдена: в списке баз данных изображений "
                    "нет томов с номерами %1.")
                .arg(unknown.join(", ")));
    for (const QString &fileName : study.StudyData.ImageDBFilesList) {
        QString errorText;
        TdtbLoadImagesFB *const volume = GetVolumeLoader(fileName, errorText);
        // Either step leaves its reason in errorText, which is new for each volume.
        if (!volume || !volume->LoadImages(study.StudyID, study.StudyData, errorText))
            FLoadImagesOwner.ShowDBLoadError(errorText);
    }
}

// The returned pointer stays valid when the list grows, since the list holds pointers and not the
// loaders themselves. Names are compared as text, so another spelling of the same file opens a
// second connection.
TdtbLoadImagesFB *TdtmLoadImagesDBFB::GetVolumeLoader(const QString &fileName, QString &errorText)
{
    if (fileName.isEmpty()) {
        errorText = "Ошибка открытия базы данных изображений.\r\nИмя файла базы данных не задано.";
        return nullptr;
    }
    for (const auto &volume : FImgDBList)
        if (volume->dtbImages().DatabaseName == fileName)
            return volume.get();
    try {
        // If connecting throws, nothing is added, and the next study with this volume tries again.
        return FImgDBList
            .emplace_back(std::make_unique<TdtbLoadImagesFB>(fileName, &FImagesPropsList, &FImagesDeletedList,
                                                             FImageList, FAtlas))
            .get();
    } catch (const std::exception &) {
        errorText = QString("Ошибка открытия базы данных изображений (%1).\r\n%2")
                        .arg(fileName, CurrentExceptionText());
        return nullptr;
    }
}
