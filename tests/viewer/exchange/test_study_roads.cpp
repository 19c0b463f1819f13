/*
 * Builds a study with many kinds of images, edits and saves it, and then takes it along each road
 * by which it can leave the viewer and come back: the local copy, the host's databases, files,
 * DICOMDIRs, a disc and a network archive. Study describes each image in a line of text and
 * Pictures hashes what is seen on the screen. Both are taken once after the last save and compared
 * again after each road. The roads run in order, and some build on what an earlier one left
 * behind.
 */
#include "viewer/exchange_window.h"

#include "archive/databases/database_ris.h"
#include "archive/local_images.h"
#include "database/client_dataset.h"
#include "dicom/dataset.h"
#include "foundation/controls/grid/db_grid.h"
#include "image_model/study/isobr_list.h"
#include "network/store_scp.h"
#include "support/disc_writer.h"
#include "support/image_databases.h"
#include "support/programs.h"
#include "support/test_host.h"
#include "viewer/exchange/disc_export.h"
#include "viewer/exchange/image_export.h"
#include "viewer/exchange/queues/send_queue_window.h"

#include <QCryptographicHash>
#include <QDirIterator>
#include <QImage>

#include <map>

namespace {

// A study of a host's patient with all that can get lost on the way.
class StudyRoads : public ExchangeWindow {
protected:
    // Host is made here and not in the member list because its SQL needs the names of the two
    // database files. Module needs the finished host in turn. The root of the local copy is a
    // global setting and points into a temporary folder.
    StudyRoads()
    {
        Host = std::make_shared<TTestHost>(
            QString("insert into KART values (5, 'Щукина', 'Анна', '', '1950-01-02', 'ж', '');"
                    "insert into PROTOCOL (ID, NUMBERKART, NUMBERISSL, DATEISSL, TIMEISSL)"
                    " values (1, 5, 7, '2020-01-05', '12:00');"
                    "insert into DISK_IMG values ('1', '%1', 1, 1, null);"
                    "insert into ARM_CONFIG values ('%2', 'ImageDatabaseProp', '%3');")
                .arg(Volume.FileName(), ImageModuleSection, Properties.FileName()));
        Module.emplace(Host);
        SetLocalDBImagesRoot(LocalCopy.path());
    }
    // The window works with Module and the folders, which are destroyed after this body, so it has
    // to go first.
    ~StudyRoads() override
    {
        delete Window;
        SetLocalDBImagesRoot({});
    }

    struct TFile {
        // These pointers own nothing. MakeStudyFiles passes c_str() of temporary strings, which
        // live until the end of the full expression, so Write must be done with them when it
        // returns.
        const char *Name, *Modality, *SOPClass, *Series, *Description;
        std::vector<std::pair<std::uint32_t, const char *>> Elements;
        bool HasLookupTable = false, HasPalette = false;
    };
    template <class T>
    QString Write(const TFile &file, const TMadeDicom &picture,
                  const std::vector<std::vector<T>> &frames) const
    {
        const auto object = picture.OfFrames(frames);
        TDicomAttributes &data = object->Attributes();
        // Splits the tag into group and element, 0x00280030 into 0028 and 0030, and the value at
        // each backslash. "0.5\0.8" thus becomes item 0 with 0.5 and item 1 with 0.8. An empty
        // text still sets one empty item.
        const auto set = [&data](std::uint32_t tag, std::string_view value) {
            TDicomAttribute &item =
                data.Add(static_cast<std::uint16_t>(tag >> 16), static_cast<std::uint16_t>(tag));
            for (int i = 0; const QByteArray &part : QByteArray(value.data(), std::ssize(value)).split('\\'))
                item.SetAsString(i++, part.toStdString());
        };
        set(0x00080005, "ISO_IR 192");
        set(0x00080016, file.SOPClass);
        set(0x00080018, std::string("1.2.3.7.") + file.Name);
        set(0x00080060, file.Modality);
        data.Add(0x0008, 0x0020).SetAsDatetime(0, EncodeDate(2020, 1, 5));
        // Half a day is 12:00, the time that the host's PROTOCOL row gives for this study, just as
        // the date and the patient match its tables.
        data.Add(0x0008, 0x0030).SetAsDatetime(0, 0.5);
        set(0x0008103E, file.Description);
        set(0x00100010, "Щукина^Анна");
        set(0x00100020, "5");
        data.Add(0x0010, 0x0030).SetAsDatetime(0, EncodeDate(1950, 1, 2));
        set(0x00100040, "F");
        set(0x0020000D, "1.2.3.7");
        set(0x00200010, "7");
        set(0x0020000E, std::string("1.2.3.8.") + file.Series);
        for (const auto &[tag, value] : file.Elements)
            set(tag, value);
        if (file.HasLookupTable) {
            // A lookup table of 200 entries for values from 50 on, with 16 bits each. The squares
            // make a curve that no window could imitate, and the largest, 199 * 199 = 39601, fits
            // into 16 bits.
            TDicomAttributes &table = data.Add(0x0028, 0x3010).AddItem();
            for (int i = 0; const int value : {200, 50, 16})
                table.Add(0x0028, 0x3002).SetAsInteger(i++, value);
            for (int i = 0; i < 200; ++i)
                table.Add(0x0028, 0x3006).SetAsInteger(i, i * i);
        }
        if (file.HasPalette)
            AddPalette(data, 2, [](int channel, int i) { return i * (90 * channel << 8 | 9); });
        const QString name = Files.filePath(file.Name);
        object->SaveToFile(name);
        return name;
    }

    // Makes 15 files. The first digit of a name groups similar images, the second tells them
    // apart, and the same name ends the image's UID, by which the test finds it later.
    QStringList MakeStudyFiles() const
    {
        constexpr const char *ct = "1.2.840.10008.5.1.4.1.1.2", *cr = "1.2.840.10008.5.1.4.1.1.1",
                             *us = "1.2.840.10008.5.1.4.1.1.3.1", *nm = "1.2.840.10008.5.1.4.1.1.20";
        const TMadeDicom grey{16, 8, 16}, colour{16, 8, 8, 3, "RGB"}, film{16, 8, 8};
        std::vector<std::int16_t> slice(128);
        // The values run from 100 to 227 without repeating, so a turned or shifted picture has
        // other pixels than the right one.
        std::iota(slice.begin(), slice.end(), std::int16_t{100});
        std::vector<std::uint8_t> dark(128, 20), bright(128, 220), red(384, 0);
        for (std::size_t i = 0; i < red.size(); i += 3)
            red[i] = 255;
        QStringList files;
        // Without a window, and with one; the slices of both have the same numbers.
        for (const char *number : {"3", "1", "2"}) {
            // The files come in the order 3, 1, 2, so the order of the slices has to be taken from
            // their numbers and not from the order of the files.
            files +=
                Write<std::int16_t>({(std::string("1") + number).c_str(),
                                     "CT",
                                     ct,
                                     "2",
                                     "Грудь",
                                     {{0x00200011, "2"}, {0x00200013, number}, {0x00280030, "0.7\\0.7"}}},
                                    grey, {slice});
            // The two spacings differ, so swapping rows and columns would show. Two windows are
            // given, 350 around 40.5 and 1500 around -600, to see that the choice between them is
            // the same after each road.
            files += Write<std::int16_t>({(std::string("2") + number).c_str(),
                                          "CT",
                                          ct,
                                          "3",
                                          "Лёгкие",
                                          {{0x00200011, "3"},
                                           {0x00200013, number},
                                           {0x00280030, "0.5\\0.8"},
                                           {0x00281050, "40.5\\-600"},
                                           {0x00281051, "350\\1500"}}},
                                         grey, {slice});
        }
        // Has no pixel spacing of its own, but the spacing at the detector, 0.2 mm, and a
        // magnification of 1.25.
        files += Write<std::int16_t>(
            {"31",
             "CR",
             cr,
             "4",
             "",
             {{0x00200011, "4"}, {0x00200013, "1"}, {0x00181114, "1.25"}, {0x00181164, "0.2\\0.2"}}},
            grey, {slice});
        // Has neither a series number nor an image number, which a viewer might otherwise rely on
        // for its order.
        files += Write<std::int16_t>({"32", "CR", cr, "9", "Без номеров", {}}, grey, {slice});
        // This one and the next carry a lookup table in place of a window. The next has no spacing
        // either.
        files += Write<std::int16_t>(
            {"33", "CR", cr, "5", "", {{0x00200011, "5"}, {0x00200013, "1"}, {0x00280030, "0.2\\0.2"}}, true},
            grey, {slice});
        files += Write<std::int16_t>({"34", "CR", cr, "5", "", {{0x00200011, "5"}, {0x00200013, "2"}}, true},
                                     grey, {slice});
        // Three frames, 66.7 ms apart, which is about 15 a second. The middle one differs from its
        // neighbours, so a lost or swapped frame changes the hash.
        files += Write<std::uint8_t>(
            {"41",
             "US",
             us,
             "6",
             "Сердце",
             {{0x00200011, "6"}, {0x00200013, "1"}, {0x00181063, "66.7"}, {0x00280006, "0"}}},
            colour, {red, std::vector<std::uint8_t>(384, 9), red});
        files += Write<std::uint16_t>(
            {"42", "US", us, "6", "Сердце", {{0x00200011, "6"}, {0x00200013, "2"}, {0x00280006, "0"}}},
            {16, 8, 16, 3, "RGB"}, {std::vector<std::uint16_t>(384, 0x1234)});
        files += Write<std::uint8_t>(
            {"43", "US", us, "6", "Сердце", {{0x00200011, "6"}, {0x00200013, "3"}}, false, true},
            {16, 8, 8, 1, "PALETTE COLOR"}, {std::vector<std::uint8_t>(128, 1)});
        // The times between frames are given as a list here, 0, 100 and 100 ms, and not as one
        // number.
        files += Write<std::uint8_t>(
            {"51", "NM", nm, "7", "", {{0x00200011, "7"}, {0x00200013, "1"}, {0x00181065, "0\\100\\100"}}},
            film, {dark, bright, dark});
        // One bit per pixel, so a frame of 16 x 8 takes 16 bytes. The two frames have different
        // bit patterns.
        files += Write<std::uint8_t>(
            {"61",
             "SEG",
             "1.2.840.10008.5.1.4.1.1.66.4",
             "8",
             "Печень",
             {{0x00200011, "8"}, {0x00200013, "1"}}},
            {16, 8, 1}, {std::vector<std::uint8_t>(16, 0x5A), std::vector<std::uint8_t>(16, 0xF1)});
        return files;
    }

    // Hashes the colour model and the bytes of each frame. The image is first written out as
    // implicit little endian, unpacked, so that images packed differently on different roads can
    // still be compared. An image without pixel data gives the hash of its colour model alone.
    static QByteArray Pixels(TIsobr &image)
    {
        const TImgRef reference(image);
        TMemoryStream file;
        image.SaveToStreamDicom(file, tsImplicitLittle);
        TDicomDataset object;
        object.LoadFromStream(file, false);
        const TDicomAttribute *pixels = object.Attributes().GetItem(0x7FE0, 0x0010);
        QByteArray bytes = QByteArray::fromStdString(object.Attributes().GetString(0x0028, 0x0004) + ' ');
        for (int i = 0; pixels && i < std::ssize(pixels->Frames()); ++i) {
            const TByteSpan frame = pixels->Frames()[static_cast<std::size_t>(i)]->Span();
            bytes.append(reinterpret_cast<const char *>(frame.data()), std::ssize(frame));
        }
        return QCryptographicHash::hash(bytes, QCryptographicHash::Sha1).toHex();
    }

    // What must be the same everywhere, a line for each image.
    QStringList Study() const
    {
        // Counts the place of each image within its series in the viewer's order. The lines are
        // sorted afterwards, so without this number a changed order would go unnoticed.
        std::map<int, int> inSeries;
        QStringList lines;
        for (const IIsobr &image : Frame().Images().Images()) {
            const TImagesProtocolData2 &study = image->Protocol()->ProtocolData();
            const auto header = image->CopyHeader(); // made pictures have none of their own
            const TIsobrDataID id = image->DataID();
            // Each arg call fills the lowest marker that is left, so the order of the calls
            // matters. In the second text %7 stands near the front but is filled last, by the
            // height.
            lines += QString("%1 %2 %3, series %4 '%5' %6: %7. image %8 %9")
                         .arg(study.PatientName)
                         .arg(study.PatientDateOfBirth)
                         .arg(study.PatientSex)
                         .arg(id.NumberSerii)
                         .arg(image->DicomHeaderData().SeriesDescript, header->SeriesUID().c_str())
                         .arg(++inSeries[image->SeriesID()])
                         .arg(id.NumberIsobr)
                         .arg(header->ImageUID().c_str())
                     + QString(", %1 frames of %7 rows %2/s, %3 x %4 mm, window %5 %6")
                           .arg(image->IsKino() ? image->KinoFrameCount() : 1)
                           .arg(image->IsKino() ? image->KinoFrameRate() : 0, 0, 'f', 2)
                           .arg(image->ScaleX(), 0, 'f', 4)
                           .arg(image->ScaleY(), 0, 'f', 4)
                           .arg(image->WindowWidth())
                           .arg(image->WindowCenter())
                           .arg(image->Height())
                     + ", pixels " + Pixels(*image);
        }
        lines.sort(); // pictures made here leave as a study of their own
        return lines;
    }

    // What the user sees, curve and all. Files for other programs have the device's curve alone.
    QStringList Pictures() const
    {
        QStringList lines;
        for (const IIsobr &image : Frame().Images().Images()) {
            if (!image->HasPalette()) // colours have no curves, and records pack some with loss
                continue;
            const QImage picture = image->AssignToBitmap();
            const QByteArrayView bits(reinterpret_cast<const char *>(picture.constBits()),
                                      picture.sizeInBytes());
            lines += QString::fromStdString(image->CopyHeader()->ImageUID()) + " looks like "
                     + QCryptographicHash::hash(bits, QCryptographicHash::Sha1).toHex();
        }
        lines.sort();
        return lines;
    }
    static void ExpectSame(const QStringList &before, const QStringList &after)
    {
        // Runs to the end of the longer list. Beyond its end a QStringList gives an empty text for
        // value, so a missing or surplus image fails the comparison with its own line printed.
        for (int i = 0; i < std::max(before.size(), after.size()); ++i)
            EXPECT_TRUE(before.value(i) == after.value(i)) << before.value(i).toStdString() << '\n'
                                                           << after.value(i).toStdString();
    }

    void OpenHosts(TAnalisIsobrMode mode)
    {
        delete Window;
        // Set anew at each opening, as the road by disc points this variable at the disc.
        qputenv(kProgramFolderVariable, Package.path().toUtf8());
        Window = new TfrmAnalisIsobr(*Module, mode, {{-1, 5, 7, ptDiagnost}}, ptDiagnost);
        Window->resize(900, 700);
        Window->show();
        WaitForImages();
    }
    void Save() const
    {
        // The action being enabled again is taken as the end of saving. The images are then asked
        // one by one, since that alone does not tell whether each was stored.
        QAction &save = Frame().Actions()[actSave];
        save.trigger();
        ASSERT_TRUE(QTest::qWaitFor([&] { return save.isEnabled(); }, 60000));
        for (const IIsobr &image : Frame().Images().Images())
            ASSERT_TRUE(image->IsSavedBD() && !image->Modified());
    }
    // Into a viewer that knows nothing of the host.
    void OpenFiles(const QString &folder)
    {
        QStringList files;
        QDirIterator all(folder, QDir::Files, QDirIterator::Subdirectories);
        while (all.hasNext())
            files += all.next();
        delete Window;
        OpenEmpty();
        Frame().ImportMenu().ImportFiles(files);
    }

    const QTemporaryDir LocalCopy;
    // Members are destroyed from the last to the first, so Module and Host are gone before the
    // database files they use.
    const TTestDatabase Volume{VolumeTables(1)}, Properties{ImagePropertiesTables};
    std::shared_ptr<TTestHost> Host;
    std::optional<TdtmAnalisIMG> Module;
};

} // namespace

// Changes are made at three stages: on fresh images before the first save, on images already
// stored before the second, and on images read back from the databases before the third. Each
// stage has to reach the databases for the roads to show it.
TEST_F(StudyRoads, AStudyComesBackAsItLeft)
{
    OpenHosts(raRedakt);
    Frame().ImportMenu().ImportFiles(MakeStudyFiles());
    // Asks the current window each time, as reopening replaces it and its images. The UID must be
    // there, because the result of the search is used unchecked.
    const auto find = [this](const char *uid) {
        const std::vector<IIsobr> images = Frame().Images().Images();
        return *std::ranges::find(images, QString("1.2.3.7.") + uid, &TIsobr::SOPInstanceUID);
    };
    Frame().Images().RenumberIsobr(find("11"), 2, 9); // the first becomes the last
    const auto setCurve = [&find](const char *uid, int mode) {
        const IIsobr image = find(uid);
        int width = 0, center = 0;
        image->SetGammaCorrData(mode, width, center);
    };
    constexpr int none = 1, ofHeader = 2, lungs = 3;
    setCurve("21", lungs);
    // The film is made after slice 21 got its curve, and must take that curve over from its first
    // frame.
    TIsobrItemList frames;
    frames.Add(find("21"));
    frames.Add(find("22"));
    const auto film = std::make_shared<TIsobr>();
    film->CreateImageKinoFromImageList(frames);
    EXPECT_EQ(film->Lut(), find("21")->Lut());
    film->SetProtocol(find("21")->Protocol());
    Frame().AddNewImage(film, EncodeDate(2020, 1, 6));
    // Photos have no header; the changed ones get one when they are stored.
    const auto addPhoto = [&](QImage::Format format, int shade) {
        QImage picture(16, 8, format);
        // Green differs in each of the 16 columns and blue in each of the 8 rows, where the
        // largest is 7 * 31 = 217. Turning or cutting a photo therefore changes its pixels.
        for (int y = 0; y < picture.height(); ++y)
            for (int x = 0; x < picture.width(); ++x)
                picture.setPixelColor(x, y, QColor(shade, x * 97 % 256, y * 31));
        const auto photo = std::make_shared<TIsobr>();
        photo->AssignFromBitmap(picture);
        photo->SetProtocol(find("21")->Protocol());
        Frame().AddNewImage(photo, EncodeDate(2020, 1, 6));
        return photo;
    };
    addPhoto(QImage::Format_Grayscale8, 20);
    addPhoto(QImage::Format_RGB888, 90)->Rotate90(rtmLeft);
    const IIsobr cut = addPhoto(QImage::Format_RGB888, 160);
    cut->ConvertToFragment({2, 1, 12, 7});
    setCurve("32", lungs);
    setCurve("34", none); // not even the device's
    // Plays at once, and stays the file that it came in.
    const QString capturedName = Files.filePath("captured.avi");
    // Nine frames of 16 x 8, ten a second, each packed as a JPEG.
    RunProgram("ffmpeg", {"-v", "error", "-f", "lavfi", "-i", "testsrc=size=16x8:rate=10", "-frames:v", "9",
                          "-c:v", "mjpeg", capturedName});
    const auto captured = std::make_shared<TIsobr>();
    captured->LoadFromFile(capturedName);
    captured->SetProtocol(find("21")->Protocol());
    Frame().AddNewImage(captured, EncodeDate(2020, 1, 6));
    Save();
    // These images are already stored, so the second save has to update records and not just add
    // them. The new windows replace one from the header, a lookup table or none at all.
    for (const auto &[uid, width, center] :
         {std::tuple{"12", 90, 150}, {"22", 60, 130}, {"33", 70, 120}, {"41", 200, 90}, {"51", 100, 90}}) {
        find(uid)->SetWindowWidth(width);
        find(uid)->SetWindowCenter(center);
    }
    find("13")->Rotate90(rtmRight);
    // The two scales differ slightly, so that a swap or the use of one for both would show.
    find("31")->SetScaleX(0.11);
    find("31")->SetScaleY(0.12);
    find("23")->SetScaleX(0); // not to be measured in
    Save();
    // Read after the save, because a photo has no header before it. The object itself belongs to
    // the window that is about to be closed, so the UID is what finds the photo again.
    const std::string cutUID = cut->CopyHeader()->ImageUID();
    OpenHosts(raRedakt);
    const std::vector<IIsobr> images = Frame().Images().Images();
    const auto sameCut = std::ranges::find(
        images, cutUID, [](const IIsobr &image) { return image->CopyHeader()->ImageUID(); });
    ASSERT_NE(sameCut, images.end());
    (*sameCut)->Rotate90(rtmRight);
    setCurve("21", ofHeader); // which has none
    find("32")->Rotate90(rtmRight);
    const IIsobr storedFilm = *std::ranges::find(images, true, &TIsobr::IsKinoAVI);
    EXPECT_TRUE(storedFilm->IsKinoPacked());
    storedFilm->MoveImageFrameFromKino(5);
    storedFilm->SetScaleX(0.3);
    storedFilm->SetScaleY(0.3);
    Save();
    // Taken after the last save. The same window shows the images as edited, and the roads are
    // measured against that.
    const QStringList before = Study(), pictures = Pictures();
    // The 15 files, the film, three photos and the captured video.
    ASSERT_EQ(before.size(), 20);

    // Pictures made in the viewer have a study UID of their own, so the host's one study leaves as
    // several. The archive has to be asked for each of them.
    QStringList studies;
    for (const IIsobr &image : Frame().Images().Images())
        studies += QString::fromStdString(image->CopyHeader()->StudyUID());
    studies.removeDuplicates();

    const TDiscWriter writer;
    const QTemporaryDir hostsCopy, files, directory, foreignDirectory, archive, retrieved;
    // Travel starts with the host's study open and must end with Window showing what came back.
    // HasCurves is set where the curve chosen by the user travels too, so that the visible
    // pictures can be compared as well.
    const struct {
        const char *Name;
        std::function<void()> Travel;
        bool HasCurves = false;
    } roads[] = {
        {"the local copy", [&] { OpenHosts(raSmotr); }, true},
        {"the host's databases",
         [&] {
             // The new root is an empty folder, so nothing can come from the local copy and the
             // images must be read from the databases. It stays in force for the roads that
             // follow.
             SetLocalDBImagesRoot(hostsCopy.path());
             OpenHosts(raSmotr);
         },
         true},
        {"files",
         [&] {
             Frame().ImagesPanel().SelectAllImages(true);
             ExportImages(Panel(), files.filePath("x.dcm"));
             OpenFiles(files.path());
         }},
        {"a DICOMDIR",
         [&] {
             SaveImagesDICOMDIR(ImagesForDirectory(Panel()), directory.path());
             delete Window;
             OpenEmpty();
             Frame().ImportMenu().ImportFiles({directory.filePath("DICOMDIR")});
         }},
        {"a DICOMDIR of another program",
         [&] {
             // Needs the road before it: the image files are those it wrote, and only the
             // directory file is replaced by one that dcmmkdir makes.
             const QString name = directory.filePath("DICOMDIR");
             QFile::remove(name);
             RunProgram("dcmmkdir", {"+r", "-Nrc", "+id", directory.path(), "+D", name});
             delete Window;
             OpenEmpty();
             Frame().ImportMenu().ImportFiles({name});
         }},
        {"a disc",
         [&] {
             SaveImagesToCD(ImagesForDisc(Panel()), Module->LexemIMG(), {});
             ASSERT_TRUE(writer.Burns());
             delete Window;
             // The viewer is told that its program lies on the disc before it is opened. Nothing
             // is imported here, so it has to find the study there by itself.
             qputenv(kProgramFolderVariable, writer.Disc().toUtf8());
             OpenEmpty();
         },
         true},
        {"an archive",
         [&] {
             const TPeerProgram server("dcmqrscp", [&](int port) {
                 // The configuration can be written only when the port is known. The file is
                 // closed as this function returns, so its text is on disk before the server reads
                 // it.
                 QFile file(archive.filePath("dcmqrscp.cfg"));
                 file.open(QIODevice::WriteOnly);
                 file.write(QString("NetworkTCPPort = %1\nMaxPDUSize = 16384\nMaxAssociations = 16\n"
                                    "HostTable BEGIN\nHostTable END\nVendorTable BEGIN\nVendorTable END\n"
                                    "AETable BEGIN\nARCHIVE %2 RW (200, 1024mb) ANY\nAETable END\n")
                                .arg(QString::number(port), archive.path())
                                .toUtf8());
                 return QStringList{"-c", file.fileName()};
             });
             // The queue reads the study from the host's databases through Module, not from the
             // open window. It has one row, so the current record is the one to watch.
             TfrmSendDICOMServerControl queue(*Module, TfrmSendDICOMServerControl::DICOM);
             queue.ADDInDICOMSendQueue({"Архив", "127.0.0.1", "ARCHIVE", server.Port()},
                                       TProtocolListForSendDicom{{"Щукина", 5, 7, ptDiagnost}});
             const TkivClientDataSet &rows = *queue.findChild<ThxDBGrid *>()->DataSet();
             ASSERT_TRUE(
                 QTest::qWaitFor([&] { return rows.FieldByName("Status").AsString() == "передано"; }, 30000));
             // Asks for whole studies, with their UIDs joined by backslashes as DICOM writes a
             // list, and stores what comes into an empty folder.
             RunProgram("getscu",
                        {"-S", "-aec", "ARCHIVE", "-od", retrieved.path(), "-k", "0008,0052=STUDY", "-k",
                         "0020,000D=" + studies.join('\\'), "localhost", QString::number(server.Port())});
             OpenFiles(retrieved.path());
         }},
    };
    for (const auto &[name, travel, hasCurves] : roads) {
        SCOPED_TRACE(name);
        // Each road starts from the host's study again, as the one before may have left a viewer
        // without a host.
        OpenHosts(raSmotr);
        travel();
        ExpectSame(before, Study());
        if (hasCurves)
            ExpectSame(pictures, Pictures());
    }
}
