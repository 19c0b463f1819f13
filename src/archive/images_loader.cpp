/*
 * Loads a study's images for an owner, from the study's local copy where that is current and
 * otherwise from the volumes, renewing the copy on the way. LoadImages asks the host's database
 * for the study's data and picks the path. LoadFromImageDB locks and empties the copy,
 * LoadStoredImages fetches and unpacks, and TakeImage saves an image before handing it on.
 * FComplete and the returned error text decide whether the copy may be used again: one finished
 * with date 0 is not current next time.
 */
#include "archive/images_loader.h"

#include "archive/databases/database_ris.h"
#include "archive/do_and_finish.h"
#include "archive/local_images.h"
#include "image_model/image/image_name.h"
#include "image_model/study/mammography.h"
#include "image_model/study/study_item.h"
#include "platform/errors.h"
#include "platform/text/code_page.h"
#include "platform/text/exception_text.h"

#include <QFile>
#include <QScopeGuard>
#include <QThreadPool>

#include <algorithm>
#include <deque>
#include <future>

namespace {

constexpr std::size_t ImagesReadAhead = 4; // large ones take a lot of memory

// Reports are without a picture.
bool HasContent(const TIsobr &image)
{
    return !image.Empty() || image.DicomDataset();
}

void SetStoredData(TIsobr &image, const IProtocolItem &study, const TRetrieveImageData &data)
{
    image.SetIsobrDBID(data.ImageDBID);
    image.SetDataID({data.NumberSerii, data.NumberIsobr, data.ImageDateTime, FromAnsi(data.Marker)});
    if (data.NumberSerii < 0)
        image.SetNumberIsobrFullOLD(data.NumberIsobr);
    image.SetIsSavedBD(true);
    image.SetProtocol(study);
}

// The cause alone would not tell which image it is.
template <class TRead>
auto ReadNamed(const IProtocolItem &study, const TRetrieveImageData &data, TRead &&read)
{
    try {
        return read();
    } catch (const std::exception &) {
        // A bare image is filled just so that ImageName can name it in the message.
        TIsobr image;
        image.SetIsKino(data.Kino);
        SetStoredData(image, study, data);
        RaiseAgain(QString("%1 (%2) в базе данных не читается.\r\n")
                       .arg(ImageName(image), ShownPatientName(study))
                       .toStdString());
    }
}

IIsobr ReadArchiveFile(const QString &fileName, const QString &kinoFileName, bool isKino)
{
    // Declared before the stream, so it runs after the stream has closed the file, whether loading
    // succeeds or throws.
    const auto remove = qScopeGuard([&] { QFile::remove(fileName); });
    QFile::remove(kinoFileName); // an open window may have it in use
    TFileStream file(fileName, TFileMode::OpenRead);
    auto image = std::make_shared<TIsobr>();
    image->SetIsKino(isKino);
    image->LoadKinoFromArhivStream(file, kinoFileName);
    if (!HasContent(*image))
        throw EDataError("Неизвестный формат изображения.");
    return image;
}

// Keeps the record beside its future, so that the image taken from the queue gets its own numbers
// and properties. The pointer owns nothing.
struct TReadingImage {
    const TImageData *Stored;
    std::future<IIsobr> Image;
};

std::future<IIsobr> StartReading(QThreadPool &readers, const IProtocolItem &study, const TImageData &stored)
{
    const TRetrieveImageData &data = stored.RetrieveData();
    const QString fileName = study->LocalDB().GetImageArchiveFileName(data.ImageDBID);
    try {
        ReadNamed(study, data, [&] { stored.GetImage(fileName); });
    } catch (...) {
        // ReadArchiveFile, which otherwise removes the file, will not run for this image.
        QFile::remove(fileName);
        throw;
    }
    // A packaged_task can only be moved while std::function needs something it can copy, hence the
    // shared pointer. The lambda holds `data` by reference, so the record must outlive the pool's
    // work.
    const auto read = std::make_shared<std::packaged_task<IIsobr()>>(
        [study, &data, fileName, kinoFileName = study->LocalDB().GetImageKinoFileName(data.ImageDBID)] {
            return ReadNamed(study, data, [&] { return ReadArchiveFile(fileName, kinoFileName, data.Kino); });
        });
    readers.start([read] { (*read)(); });
    return read->get_future();
}

// Goes through the study's volumes just to learn whether an error is reported; the list that this
// builds is dropped.
bool AreVolumesAtHand(const TStudyLoadDBData &data, const QString &imagePropertiesDBName)
{
    struct TErrors : ILoadImagesDBFBOwner {
        bool Any = false;
        void ShowDBLoadError(const QString &) override { Any = true; }
    } errors;
    TdtmLoadImagesDBFB(errors, imagePropertiesDBName).LoadProtocolImages({data});
    return !errors.Any;
}

} // namespace

// Does in one go, on the caller's thread, what TImagesLoader splits between StartReading and its
// pool.
IIsobr ReadStoredImage(const TImageData &stored, const IProtocolItem &study, const QString &fileName,
                       const QString &kinoFileName, std::set<std::string> &madeUIDs)
{
    const TRetrieveImageData &data = stored.RetrieveData();
    IIsobr image = ReadNamed(study, data, [&] {
        stored.GetImage(fileName);
        return ReadArchiveFile(fileName, kinoFileName, data.Kino);
    });
    SetStoredData(*image, study, data);
    image->NameApartFrom(madeUIDs);
    image->SetImageProperties(data.ImageProps);
    return image;
}

void TImagesLoader::LoadImages(const TProtocolLoadDB_ID &protocol)
{
    TStudyLoadDBData data{protocol, {}};
    QString imagePropertiesDBName;
    {
        // The block ends the use of the host's database before the long loading starts.
        TDatabaseRIS host(FOwner.GetRISDatabaseNameByID(protocol.DatabaseID));
        data.StudyData = host.GetLoadImagesProtocolData(protocol);
        imagePropertiesDBName = host.GetImagePropertiesDatabaseName();
    }
    const auto study = std::make_shared<TProtocolItem>(data.StudyID, data.StudyData);
    // A study that no volume holds yet may have the numbers of an older one.
    if (data.StudyData.ImageDBFilesList.empty() || !LoadFromLocalDB(study, data, imagePropertiesDBName))
        LoadFromImageDB(study, data, imagePropertiesDBName);
}

void TImagesLoader::ShowDBLoadError(const QString &text)
{
    // LoadFromImageDB then finishes the copy with date 0, so that a copy lacking a volume's images
    // is not taken for current.
    FComplete = false;
    FOwner.ShowLoadError(text);
}

bool TImagesLoader::LoadFromLocalDB(const IProtocolItem &study, const TStudyLoadDBData &data,
                                    const QString &imagePropertiesDBName)
{
    TldbProtocolImages &database = study->LocalDB();
    bool isCurrent = false;
    try {
        DoAndFinish(
            [&] {
                int count = 0;
                // StartLoadImages leaves the database locked even when it answers false, so
                // FinishLoadImages is due in both cases.
                isCurrent = database.StartLoadImages(data.StudyData.DateTimeImgUpdate, count);
                if (isCurrent && !LoadLocalImages(study, count, data, imagePropertiesDBName)) {
                    isCurrent = false;
                    FOwner.ResetLoadedImages();
                }
            },
            [&] { database.FinishLoadImages(); });
        return isCurrent;
    } catch (const ECancelled &) {
        // Has to be caught ahead of std::exception, or a cancelled load would be shown as an error
        // and go on with the volumes.
        throw;
    } catch (const std::exception &) {
        FOwner.ShowLoadError(CurrentExceptionText());
        // After the message, not before: in TLoadHostImagesThread an error marks the study as not
        // fully found, and the reset takes that back, since the volumes are still to be tried.
        FOwner.ResetLoadedImages();
        return false;
    }
}

// In older copies images can share a UID. Which of them keeps it says the order of the volumes, which
// is the same for everybody. While they can't be read the copy is all there is, and stays.
bool TImagesLoader::LoadLocalImages(const IProtocolItem &study, int imageCount, const TStudyLoadDBData &data,
                                    const QString &imagePropertiesDBName)
{
    std::set<std::string> madeUIDs;
    // Empty: no shared UID was met. False: one was met, but the volumes can't be read and the copy
    // is used. True: the copy is given up.
    std::optional<bool> isReplaced; // asked once: a server that is away takes long
    DoAndFinish(
        [&] {
            FOwner.StudyStarted(study, imageCount);
            for (;;) {
                const auto image = std::make_shared<TIsobr>();
                image->SetProtocol(study);
                if (!study->LocalDB().LoadNextImage(*image))
                    break;
                // LoadNextImage answers true without filling the image when it meets a temporary
                // entry, so an empty one is skipped and not taken for the end.
                if (!HasContent(*image))
                    continue;
                // NameApartFrom stands first so that it runs for later images too, once the answer
                // is known. If the third image shares the first one's UID and the volumes can be
                // read, the two already handed over are taken back by ResetLoadedImages in
                // LoadFromLocalDB.
                if (image->NameApartFrom(madeUIDs) && !isReplaced.has_value())
                    isReplaced = AreVolumesAtHand(data, imagePropertiesDBName);
                if (isReplaced == true)
                    break;
                FOwner.AddImage(image);
            }
        },
        [&] { FOwner.StudyLoaded(study); });
    return isReplaced != true;
}

void TImagesLoader::LoadFromImageDB(const IProtocolItem &study, const TStudyLoadDBData &data,
                                    const QString &imagePropertiesDBName)
{
    FComplete = true;
    FMadeUIDs.clear();
    TdtmLoadImagesDBFB databases(*this, imagePropertiesDBName);
    // Done before PrepareForLoadImages(true) empties the copy: if this throws, the old copy is
    // untouched.
    databases.LoadProtocolImages({data});
    study->LocalDB().PrepareForLoadImages(true);
    bool loaded = false;
    QString error;
    DoAndFinish(
        [&] {
            error = LoadStoredImages(study, databases.ImageList());
            // Not reached when the load is cancelled or throws, so `loaded` stays false and the
            // copy gets date 0.
            loaded = FComplete && error.isEmpty();
        },
        [&] {
            try {
                study->LocalDB().UnPrepareForLoadImages(loaded ? data.StudyData.DateTimeImgUpdate : 0);
            } catch (const std::exception &) {
                // The images are there; only the next opening has to read them anew.
            }
        });
    if (!error.isEmpty()) // told when others can have the study: the user may be away
        FOwner.ShowLoadError(error);
}

// The volumes are read on this thread, one image after another, while others unpack them.
QString TImagesLoader::LoadStoredImages(const IProtocolItem &study, TImageLoadList &stored)
{
    QString error;
    DoAndFinish(
        [&] {
            FOwner.StudyStarted(study, stored.ImageCount());
            // Declared before `ahead`, so destroyed after it: the pool's destructor waits for
            // tasks still running, which use the records of `stored`.
            QThreadPool readers;
            readers.setMaxThreadCount(ImagesReadAhead);
            std::deque<TReadingImage> ahead;
            // `next` is the image to start next, `ahead` holds those started and not yet taken.
            // With 6 images the first round starts 1 to 4 and takes 1, the second starts 5 and
            // takes 2; once 6 is started `next` is null and the queue runs empty. The limit counts
            // unpacked images as well, which bounds the memory.
            for (const TImageData *next = stored.FirstImage(); next || !ahead.empty();) {
                for (; next && ahead.size() < ImagesReadAhead; next = stored.NextImage())
                    ahead.push_back({next, StartReading(readers, study, *next)});
                IIsobr image;
                try {
                    // Waits for the oldest one even if a later one is ready, because the order of
                    // the volumes decides who keeps a shared UID. An error from the pool's thread
                    // is thrown again here.
                    image = ahead.front().Image.get();
                } catch (const std::exception &) {
                    error = CurrentExceptionText();
                    return;
                }
                TakeImage(study, image, ahead.front().Stored->RetrieveData());
                ahead.pop_front();
            }
        },
        [&] { FOwner.StudyLoaded(study); });
    return error;
}

void TImagesLoader::TakeImage(const IProtocolItem &study, const IIsobr &image, const TRetrieveImageData &data)
{
    // The index entry that SaveImage makes takes the ID, numbers and study from the image, so they
    // must be set by then.
    SetStoredData(*image, study, data);
    image->NameApartFrom(FMadeUIDs);
    study->LocalDB().SaveImage(*image, isSavedToServer, data.ImageProps);
    // The copy was saved before this step, with the properties as stored; LoadImageFromEntry makes
    // the same choice when it reads the copy back.
    if (data.ImageProps.empty())
        MGImageProcessing(*image, true);
    else
        image->SetImageProperties(data.ImageProps);
    image->SetModified(false);
    FOwner.AddImage(image);
    // Not before AddImage, during which the owner may count on the pixels being in memory.
    image->ReleaseImgRef();
}
