#include "archive/study_update.h"

#include "archive/local_images.h"
#include "image_model/study/study_item.h"

#include <QScopeGuard>

#include <utility>

TStudyUpdate::TStudyUpdate(TDatabaseRIS &risDatabase, const IProtocolItem &study)
    : FRISDatabase(risDatabase), FStudy(study)
{
    if (!study)
        throw std::runtime_error("Изображение не относится ни к одному исследованию.");
    const TImagesProtocolData2 &data = study->ProtocolData();
    study->CheckIsOfHost("Изменить его изображения нельзя.");
    study->LocalDB().LockDatabase();
    FLocked = true;
    try {
        const auto start = risDatabase.SetProtocolImagesUpdateDateTime(data.ProtocolType, data.NumberKartProt,
                                                                       data.NumberIsslProt);
        FStarted = start.DateTime;
        FLocalDBCurrent = start.Before.ImageDBFilesList.empty()
                          || study->LocalDB().IsCurrent(start.Before.DateTimeImgUpdate);
        study->LocalDB().SetProtocolDateTimeUpdated(0);
    } catch (...) {
        UnlockLocalDB();
        throw;
    }
}

void TStudyUpdate::UnlockLocalDB() noexcept
{
    if (!std::exchange(FLocked, false))
        return;
    try {
        FStudy->LocalDB().UnLockDatabase();
    } catch (const std::exception &) {
        // It is unlocked. What it could not save is in no copy that counts as current.
    }
}

TDatabaseRIS::TImagesUpdate TStudyUpdate::Finish()
{
    const auto unlock = qScopeGuard([this] { UnlockLocalDB(); });
    const bool isCurrent = std::exchange(FLocalDBCurrent, false); // others may change it before another try
    const TImagesProtocolData2 &data = FStudy->ProtocolData();
    const auto update = FRISDatabase.SetProtocolImagesUpdateDateTime(data.ProtocolType, data.NumberKartProt,
                                                                     data.NumberIsslProt);
    const bool isAlone = update.Before.DateTimeImgUpdate == FStarted; // else it lacks what others did
    FStudy->LocalDB().SetProtocolDateTimeUpdated(isCurrent && isAlone ? update.DateTime : 0);
    return update;
}
