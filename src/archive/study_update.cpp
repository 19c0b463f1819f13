/*
 * Brackets a change of a study's stored images. The constructor locks the local database and
 * stamps the study at the host, callers pass their edits through ChangeLocalDB, and Finish stamps
 * the host again and unlocks. FLocalDBCurrent carries along whether the local copy still has
 * everything, and a failed edit clears it. The copy gets the closing stamp when it was current at
 * the start, took the edits and met no other writer; otherwise it gets 0.
 */
#include "archive/study_update.h"

#include "archive/local_images.h"
#include "image_model/study/study_item.h"

#include <QScopeGuard>

#include <utility>

namespace {

// Hosts give the numbers of deleted protocols again, and correct what they have of a patient.
bool IsAnotherPatients(const TLoadImageProtocolData &stored, const TImagesProtocolData2 &opened)
{
    // A birth date of 0 is unknown, so two zeros do not count as the same birth.
    const bool isSameBirth =
        opened.PatientDateOfBirth != 0 && stored.PatientDateOfBirth == opened.PatientDateOfBirth;
    return !opened.PatientName.isEmpty() && stored.PatientName != opened.PatientName && !isSameBirth
           && stored.DateTimeIssl != opened.DateTimeIssl;
}

} // namespace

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
        if (IsAnotherPatients(start.Before, data))
            throw std::runtime_error(
                "Номер этого исследования в базе данных теперь у другого пациента. Изменить его нельзя.");
        FStarted = start.DateTime;
        // Compared with the stamp from before ours, the latest that a copy can have by now.
        FLocalDBCurrent = study->LocalDB().IsCurrent(start.Before.DateTimeImgUpdate);
        ChangeLocalDB([](TldbProtocolImages &copy) { copy.SetProtocolDateTimeUpdated(0); });
    } catch (...) {
        // No destructor runs for a constructor that throws, so the lock is released here.
        UnlockLocalDB();
        throw;
    }
}

void TStudyUpdate::UnlockLocalDB() noexcept
{
    // The flag is cleared first, so that the destructor does nothing after Finish.
    if (!std::exchange(FLocked, false))
        return;
    try {
        FStudy->LocalDB().UnLockDatabase();
    } catch (const std::exception &) {
        // It is unlocked. What it could not save is in no copy that counts as current.
    }
}

void TStudyUpdate::ChangeLocalDB(const std::function<void(TldbProtocolImages &)> &change) noexcept
{
    try {
        change(FStudy->LocalDB());
    } catch (const std::exception &) {
        FLocalDBCurrent = false;
    }
}

TDatabaseRIS::TImagesUpdate TStudyUpdate::Finish()
{
    // Runs on leaving, after the copy has got its date below.
    const auto unlock = qScopeGuard([this] { UnlockLocalDB(); });
    const bool isCurrent = std::exchange(FLocalDBCurrent, false); // others may change it before another try
    const TImagesProtocolData2 &data = FStudy->ProtocolData();
    const auto update = FRISDatabase.SetProtocolImagesUpdateDateTime(data.ProtocolType, data.NumberKartProt,
                                                                     data.NumberIsslProt);
    const bool isAlone = update.Before.DateTimeImgUpdate == FStarted; // else it lacks what others did
    ChangeLocalDB([&](TldbProtocolImages &copy) {
        copy.SetProtocolDateTimeUpdated(isCurrent && isAlone ? update.DateTime : 0);
    });
    return update;
}
