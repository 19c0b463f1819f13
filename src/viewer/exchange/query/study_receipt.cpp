/*
 * Keeps the account of one requested study while its images come in. The receiving threads report
 * each image as saved or failed, and other threads ask for counts, files, folders and errors. A
 * single mutex guards all that changes, and the getters return copies, so results stay valid after
 * the lock is released.
 */
#include "viewer/exchange/query/study_receipt.h"

QString OtherPatientText(const QString &listed, const QStringList &others)
{
    return QString("Изображения исследования пришли под другим № пациента.\r\n"
                   "В списке архива: \"%1\".\r\nВ изображениях: \"%2\".")
        .arg(listed, others.join("\", \""));
}

void TStudyReceipt::ImageSaved(const TDicomDataset &image)
{
    const std::scoped_lock lock(FLock);
    ++FTransfers;
    // Keyed by UID, so an image that comes twice counts as two transfers but one image. Coming
    // again also clears an earlier refusal of the same UID.
    FImages[image.ImageUID()] = StudyFolderName(image);
    FRefused.erase(image.ImageUID());
    FPatientIDs[StudyFolderName(image)] = PatientIDOf(image);
}

void TStudyReceipt::ImageFailed(const std::string &uid, const QString &reason)
{
    const std::scoped_lock lock(FLock);
    // An empty UID is kept like any other. No saved image clears it, so LacksRefused then stays
    // true for good.
    FRefused.insert(uid);
    FFailures.Add(reason);
}

int TStudyReceipt::Transfers() const
{
    const std::scoped_lock lock(FLock);
    return FTransfers;
}

int TStudyReceipt::Images() const
{
    const std::scoped_lock lock(FLock);
    return static_cast<int>(FImages.size());
}

bool TStudyReceipt::LacksRefused() const
{
    const std::scoped_lock lock(FLock);
    return !FRefused.empty();
}

std::set<QString> TStudyReceipt::Files() const
{
    const std::scoped_lock lock(FLock);
    std::set<QString> files;
    // The paths are relative to the folder of images.
    for (const auto &[uid, folder] : FImages)
        files.insert(StudyImageFile(folder, QString::fromStdString(uid)));
    return files;
}

QStringList TStudyReceipt::Folders() const
{
    const std::scoped_lock lock(FLock);
    QStringList folders;
    for (const auto &[folder, patientID] : FPatientIDs)
        folders += folder;
    return folders;
}

TImportFailures TStudyReceipt::Failures() const
{
    const std::scoped_lock lock(FLock);
    return FFailures;
}

QString TStudyReceipt::OtherPatientText() const
{
    const std::scoped_lock lock(FLock);
    QStringList others;
    for (const auto &[folder, patientID] : FPatientIDs)
        if (folder != FStudy)
            others += patientID;
    // The "::" is needed because the member of the same name hides the free function.
    return others.isEmpty() ? QString() : ::OtherPatientText(FPatientID, others);
}
