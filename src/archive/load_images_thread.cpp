/*
 * Holds the frame that loader threads share, and the loader for a study package in the program's
 * folder. Execute runs LoadStudies and sends errors to the owner, whose answer makes TryWork
 * repeat, skip or end the work. The package loader reads two tables, then takes the studies in
 * turn: a pool unpacks a few images ahead while this thread saves them to the study's local
 * database and hands them to the owner in the order of the table.
 */
#include "archive/load_images_thread.h"

#include "archive/do_and_finish.h"
#include "archive/local_images.h"
#include "foundation/work_progress.h"
#include "image_model/study/isobr_list.h"
#include "image_model/study/mammography.h"
#include "image_model/study/study_item.h"
#include "platform/files/paths.h"
#include "platform/text/exception_text.h"

#include <QFileInfo>
#include <QThreadPool>

#include <deque>
#include <stdexcept>

namespace {

constexpr int PackageDBNumber = 1;
constexpr std::size_t ImagesReadAhead = 4; // large ones take a lot of memory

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
    // front() must not be called on an empty string, so a missing value becomes a null character.
    data.StudyData.PatientSex = study.Pol.isEmpty() ? QChar() : study.Pol.front();
    return data;
}

IIsobr ReadImage(const QString &storedName)
{
    auto image = std::make_shared<TIsobr>();
    image->LoadFromFileDicom(LocalPath(storedName));
    if (image->DicomImageDataType() == ditOther) // packages list nothing but images
        throw std::runtime_error("В файле нет изображения. Возможно, файл повреждён.");
    return image;
}

} // namespace

void TLoadImagesThread::WorkBreak()
{
    // Set before Terminate(), so that an Execute that stops because of it already sees the flag
    // and leaves LoadThreadDone out.
    FWorkBreak = true;
    Terminate();
    TWorkProgress("Загрузка изображений", 0).WaitFor(*this); // the disk may be slow
}

void TLoadImagesThread::Execute()
{
    // Catches what no TryWork has caught, as no exception may leave the thread. The owner's answer
    // is dropped, for there is nothing to repeat at this level.
    try {
        LoadStudies();
    } catch (...) {
        ReportError();
    }
    if (!FWorkBreak)
        FOwner.LoadThreadDone(*this);
}

// Nobody is left to ask once the owner waits for the end.
TErrorAction TLoadImagesThread::ReportError(const QString &subject)
{
    // Reads the exception being handled, so ReportError can be called from a catch block only.
    const QString text = CurrentExceptionText();
    return Terminated()
               ? eaAbort
               : FOwner.ShowLoadError(*this, subject.isEmpty() ? text : subject + "\r\n" + text, liecOther);
}

bool TLoadImagesThread::TryWork(const QString &subject, const std::function<void()> &work)
{
    // A retry runs the whole work again, so the work must stand being repeated after getting
    // partway. eaAbort also terminates the thread, which stops the loops over studies and images;
    // eaIgnore just gives up this piece.
    for (;;) {
        try {
            work();
            return true;
        } catch (const std::exception &) {
            const TErrorAction action = ReportError(subject);
            if (action == eaAbort)
                Terminate();
            if (action != eaRetry)
                return false;
        }
    }
}

// False when the user wants no more of it.
template <class T>
bool TLoadImagesThreadKZIV::ReadTable(const char *name, const char *error,
                                      std::vector<T> (*read)(const QString &),
                                      std::optional<std::vector<T>> &rows)
{
    // A missing table, or a failed one that the user passes over, gives true with `rows` unset.
    // That differs from a table without rows, with which LoadStudies still reports a start and a
    // finish.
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

void TLoadImagesThreadKZIV::LoadStudies()
{
    std::optional<std::vector<TPackageImage>> images;
    std::optional<std::vector<TPackageStudy>> packageStudies;
    // Both tables are tried before either is checked for being there, so a missing first one
    // doesn't hide an error in the second.
    if (!ReadTable("Images.cds", "Ошибка открытия таблицы изображений \"%1\".", ReadPackageImages, images)
        || !ReadTable("Protocols.cds", "Ошибка открытия таблицы исследований \"%1\".", ReadPackageStudies,
                      packageStudies)
        || !images || !packageStudies || Terminated())
        return;
    // Must be in place before the first LoadStudy and stay unchanged afterwards: images are known
    // by their position in it.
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
    IProtocolItem study;
    // Success leaves the local database locked and emptied, to be released by FinishSaveImages
    // below. When it is given up, nothing is locked and the owner hears no StudyLoaded.
    if (!TryWork(ShownPatientName(data.StudyData.PatientName), [&] {
            study = FImageList.FindAddProtocol(data.StudyID, data.StudyData);
            study->LocalDB().StartSaveImages(true);
        }))
        return;
    DoAndFinish([&] { LoadStudyImages(study, data.StudyID); },
                [&] {
                    try {
                        // The date is not 0 even if the user skipped images, so it alone doesn't
                        // tell that they are missing.
                        study->LocalDB().FinishSaveImages(NowDateTime());
                    } catch (const std::exception &) {
                        // The images are there; only a later opening has to read them anew.
                    }
                    FOwner.StudyLoaded(*this, study, true);
                });
}

void TLoadImagesThreadKZIV::LoadStudyImages(const IProtocolItem &study, const TProtocolLoadDB_ID &id)
{
    std::vector<int> numbers;
    // Numbers count through the whole package, not the study, since they go into the image's ID.
    // If records 1 and 3 belong to this study and 2 to another, `numbers` is 1, 3.
    for (int i = 0; const TPackageImage &image : FImages) {
        ++i;
        if (IsOf(image, id))
            numbers.push_back(i);
    }
    FOwner.StudyStarted(*this, study, static_cast<int>(numbers.size()));

    // Outlives `ahead` and waits in its destructor, so a break ends after the reads under way. The
    // tasks hold the file name by value and depend on nothing here.
    QThreadPool readers;
    readers.setMaxThreadCount(ImagesReadAhead);
    std::deque<std::future<IIsobr>> ahead;
    std::size_t next = 0;
    for (const int number : numbers) {
        if (Terminated())
            break;
        // The queue's front belongs to `number`, because both move on by one per round. Of 5
        // images the first round starts 4 and takes the first; the second starts the fifth.
        for (; next < numbers.size() && ahead.size() < ImagesReadAhead; ++next) {
            const TPackageImage &record = FImages[static_cast<std::size_t>(numbers[next]) - 1];
            const auto read = std::make_shared<std::packaged_task<IIsobr()>>(
                [name = record.FileName] { return ReadImage(name); });
            ahead.push_back(read->get_future());
            readers.start([read] { (*read)(); });
        }
        LoadImageFromFile(study, number, std::move(ahead.front()));
        ahead.pop_front();
    }
}

void TLoadImagesThreadKZIV::LoadImageFromFile(const IProtocolItem &study, int number,
                                              std::future<IIsobr> firstTry)
{
    const TPackageImage &record = FImages[static_cast<std::size_t>(number) - 1];
    TryWork(record.FileName, [&] {
        // get() leaves the future invalid even when it throws, so a retry reads the file afresh on
        // this thread instead of meeting the old error.
        const IIsobr image = firstTry.valid() ? firstTry.get() : ReadImage(record.FileName);
        image->SetDataID({record.NumberSerii, record.NumberIsobr, record.DateTime, {}});
        image->SetIsSavedBD(true);
        image->SetProtocol(study);
        image->SetIsobrDBID(TIsobrDBID::CreateIDIsobrVer2(number, PackageDBNumber));
        // Comes after the study and IDs are set, which go into the index, and before processing,
        // which is repeated whenever the copy is read.
        study->LocalDB().SaveImage(*image, isSavedToServer, record.ImageProp);
        if (record.ImageProp.empty())
            MGImageProcessing(*image, true);
        else
            image->SetImageProperties(record.ImageProp);
        image->SetModified(false);
        FOwner.AddImage(*this, image);
        image->ReleaseImgRef();
    });
}
