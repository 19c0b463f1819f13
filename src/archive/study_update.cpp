#include "archive/study_update.h"

#include "archive/local_images.h"
#include "image_model/image/study_item.h"

#include <QScopeGuard>

#include <utility>

namespace {

constexpr int HostDatabaseID = -1;

} // namespace

TStudyUpdate::TStudyUpdate(TDatabaseRIS &risDatabase, const IProtocolItem &study)
    : FRISDatabase(risDatabase), FStudy(study)
{
    if (!study)
        throw std::runtime_error("Изображение не относится ни к одному исследованию.");
    const TImagesProtocolData2 &data = study->ProtocolData();
    if (data.DatabaseID != HostDatabaseID) // its numbers mean another patient here
        throw std::runtime_error(
            "Исследование хранится в другой базе данных. Изменить его изображения нельзя.");
    const TLoadImageProtocolData known = risDatabase.GetLoadImagesProtocolData(
        {data.DatabaseID, data.NumberKartProt, data.NumberIsslProt, data.ProtocolType});
    study->LocalDB().LockDatabase();
    FLocked = true;
    try {
        FLocalDBCurrent =
            known.ImageDBFilesList.empty() || study->LocalDB().IsCurrent(known.DateTimeImgUpdate);
        risDatabase.SetProtocolImagesUpdateDateTime(data.ProtocolType, data.NumberKartProt,
                                                    data.NumberIsslProt);
        study->LocalDB().SetProtocolDateTimeUpdated(0);
    } catch (...) {
        UnlockLocalDB();
        throw;
    }
}

void TStudyUpdate::UnlockLocalDB()
{
    if (std::exchange(FLocked, false))
        FStudy->LocalDB().UnLockDatabase();
}

TDatabaseRIS::TImagesUpdate TStudyUpdate::Finish()
{
    const auto unlock = qScopeGuard([this] { UnlockLocalDB(); });
    const bool isCurrent = std::exchange(FLocalDBCurrent, false); // others may change it before another try
    const TImagesProtocolData2 &data = FStudy->ProtocolData();
    const auto update = FRISDatabase.SetProtocolImagesUpdateDateTime(data.ProtocolType, data.NumberKartProt,
                                                                     data.NumberIsslProt);
    FStudy->LocalDB().SetProtocolDateTimeUpdated(isCurrent ? update.DateTime : 0);
    return update;
}
