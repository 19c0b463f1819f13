#include "viewer/exchange/query/study_receipt.h"

void TStudyReceipt::ImageSaved(const TDicomDataset &image)
{
    const std::scoped_lock lock(FLock);
    ++FTransfers;
    FImages.insert(image.ImageUID());
    FPatientIDs[StudyFolderName(image)] = PatientIDOf(image);
}

void TStudyReceipt::ImageFailed(const QString &reason)
{
    const std::scoped_lock lock(FLock);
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
            others += '"' + patientID + '"';
    if (others.isEmpty())
        return {};
    return QString("Изображения исследования пришли под другим № пациента.\r\n"
                   "В списке архива: \"%1\".\r\nВ изображениях: %2.")
        .arg(FPatientID, others.join(", "));
}
