#include "archive/load_images_thread.h"

#include "archive/local_images.h"
#include "image_model/image/isobr_list.h"
#include "image_model/image/mammography.h"
#include "platform/exception_text.h"
#include "platform/paths.h"

#include <QFileInfo>

#include <algorithm>

namespace {

constexpr int PackageDBNumber = 1;

bool IsOf(const TPackageImage &image, const TProtocolLoadDB_ID &study)
{
    return image.NumberKart == study.CardID && image.NumberIssl == study.ProtocolID;
}

TStudyLoadDBData LoadDataOf(const TPackageStudy &study, int index)
{
    TStudyLoadDBData data;
    data.StudyID = {0, study.NumberKart, study.NumberIssl, ptDiagnost, index};
    data.StudyData.NumberKartImg = study.NumberKart;
    data.StudyData.NumberIsslImg = study.NumberIssl;
    data.StudyData.StudyType = study.StudyType;
    data.StudyData.DateTimeIssl = study.DateTimeIssl;
    data.StudyData.Vrath = study.Vrath;
    data.StudyData.PatientName = study.FIO;
    data.StudyData.PatientDateOfBirth = study.DateRoshd;
    data.StudyData.PatientSex = study.Pol.isEmpty() ? QChar(u'м') : study.Pol.front();
    return data;
}

// Calls the second function however the first one ends.
template <class TWork, class TFinish>
void DoAndFinish(TWork &&work, TFinish &&finish)
{
    try {
        work();
    } catch (...) {
        finish();
        throw;
    }
    finish();
}

} // namespace

void TLoadImagesThreadKZIV::WorkBreak()
{
    FWorkBreak = true;
    Terminate();
    WaitFor();
}

void TLoadImagesThreadKZIV::Execute()
{
    try {
        LoadPackage();
    } catch (...) {
        ReportError();
    }
    if (!FWorkBreak)
        FOwner.LoadThreadDone(*this);
}

// Nobody is left to ask once the owner waits for the end.
TErrorAction TLoadImagesThreadKZIV::ReportError(const QString &subject)
{
    const QString text = CurrentExceptionText();
    return Terminated()
               ? eaAbort
               : FOwner.ShowLoadError(*this, subject.isEmpty() ? text : subject + "\r\n" + text, liecOther);
}

// False when the user wants no more of it.
template <class T>
bool TLoadImagesThreadKZIV::ReadTable(const char *name, const char *error,
                                      std::vector<T> (*read)(const QString &),
                                      std::optional<std::vector<T>> &rows)
{
    const QString path = LocalPath(name);
    if (!QFileInfo::exists(path))
        return true;
    try {
        rows = read(path);
        return true;
    } catch (const std::exception &) {
        const QString text =
            QString(error).arg(path) + "\r\n" + CurrentExceptionText() + "\r\n" + "Продолжить?";
        return hxMessageDlg(text, mtError, {mbYes, mbCancel}) == mrYes;
    }
}

void TLoadImagesThreadKZIV::LoadPackage()
{
    std::optional<std::vector<TPackageImage>> images;
    std::optional<std::vector<TPackageStudy>> packageStudies;
    if (!ReadTable("Images.cds", "Ошибка открытия таблицы изображений \"%1\".", ReadPackageImages, images)
        || !ReadTable("Protocols.cds", "Ошибка открытия таблицы исследований \"%1\".", ReadPackageStudies,
                      packageStudies)
        || !images || !packageStudies || Terminated())
        return;
    FImages = std::move(*images);
    TLoadDBStudyList studies;
    for (const TPackageStudy &study : *packageStudies)
        studies.push_back(LoadDataOf(study, static_cast<int>(studies.size())));

    FOwner.LoadStarted(*this, studies);
    DoAndFinish(
        [&] {
            for (const TStudyLoadDBData &study : studies) {
                if (Terminated())
                    break;
                LoadStudy(study);
            }
        },
        [&] { FOwner.LoadFinished(*this, studies); });
}

void TLoadImagesThreadKZIV::LoadStudy(const TStudyLoadDBData &data)
{
    const IProtocolItem study = OpenStudy(data);
    if (!study)
        return;
    DoAndFinish(
        [&] {
            const auto count = std::ranges::count_if(
                FImages, [&data](const TPackageImage &image) { return IsOf(image, data.StudyID); });
            FOwner.StudyStarted(*this, study, static_cast<int>(count));
            LoadStudyImages(study, data.StudyID);
        },
        [&] {
            study->LocalDB().FinishSaveImages(NowDateTime());
            FOwner.StudyLoaded(*this, study);
        });
}

// Null, and the error is reported, when the study's folder cannot be had.
IProtocolItem TLoadImagesThreadKZIV::OpenStudy(const TStudyLoadDBData &data)
{
    try {
        IProtocolItem study = FImageList.FindAddProtocol(data.StudyID, data.StudyData);
        study->LocalDB().StartSaveImages(true);
        return study;
    } catch (const std::exception &) {
        if (ReportError() == eaAbort)
            Terminate();
        return {};
    }
}

void TLoadImagesThreadKZIV::LoadStudyImages(const IProtocolItem &study, const TProtocolLoadDB_ID &id)
{
    for (std::size_t i = 0; i < FImages.size() && !Terminated(); ++i)
        if (IsOf(FImages[i], id))
            LoadImageFromFile(study, FImages[i], static_cast<int>(i) + 1);
}

bool TLoadImagesThreadKZIV::ReadFile(TIsobr &image, const QString &fileName)
{
    for (;;) {
        try {
            image.LoadFromFileDicom(LocalPath(fileName));
            return true;
        } catch (const std::exception &) {
            const TErrorAction action = ReportError(fileName);
            if (action == eaAbort)
                Terminate();
            if (action != eaRetry)
                return false;
        }
    }
}

void TLoadImagesThreadKZIV::LoadImageFromFile(const IProtocolItem &study, const TPackageImage &record,
                                              int number)
{
    const auto image = std::make_shared<TIsobr>();
    if (!ReadFile(*image, record.FileName))
        return;
    image->SetDataID({record.NumberSerii, record.NumberIsobr, record.DateTime, {}});
    image->SetIsSavedBD(true);
    image->SetProtocol(study);
    image->SetIsobrDBID(TIsobrDBID::CreateIDIsobrVer2(number, PackageDBNumber));
    study->LocalDB().SaveImage(*image, isSavedToServer, record.ImageProp);
    if (record.ImageProp.empty())
        MGImageProcessing(*image, true);
    else
        image->SetImageProperties(record.ImageProp);
    image->SetModified(false);
    FOwner.AddImage(*this, image);
    image->ReleaseImgRef();
}
