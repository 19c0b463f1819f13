/*
 * Checks that the UID of an image stands for its pixels. Take reads the DICOM files of a folder
 * and enters pixels and UID into two maps that last for the whole test, so that a second UID for
 * one picture, or second pixels for one UID, fails wherever it turns up. TakeEveryRoad exports the
 * window's images as files, DICOMDIR, study package and to an archive, a storescp process that
 * writes into Received, and takes each result. Between such rounds the tests change, save and
 * reopen the study, and the size of the maps tells whether new UIDs were made.
 */
#include "archive/databases/image_volume_writer.h"
#include "foundation/controls/grid/db_grid.h"
#include "image_model/processing/image_filters.h"
#include "measure/measuring_tools/measuring_tool_list.h"
#include "measure/measuring_tools/text_label.h"
#include "network/peer_program.h"
#include "platform/files/paths.h"
#include "support/dialog_answers.h"
#include "support/image_databases.h"
#include "support/programs.h"
#include "support/study_images.h"
#include "support/test_host.h"
#include "viewer/exchange/image_export.h"
#include "viewer/exchange/queues/image_send.h"
#include "viewer/exchange/queues/send_queue_window.h"
#include "viewer/exchange/study_package_export.h"
#include "viewer/frame/analysis_window.h"

#include <QDirIterator>
#include <QTest>

#include <set>

namespace {

// Changes to the images of a study, by their numbers.
const std::function<void(TIsobr &)> Changes[] = {
    [](TIsobr &) {},
    [](TIsobr &image) { image.MeasuringToolList().Add(std::make_unique<ThxMeasuringLabel>()); },
    [](TIsobr &image) {
        image.Rotate90(rtmRight);
        image.Rotate90(rtmLeft);
    },
    [](TIsobr &image) { image.Rotate90(rtmRight); },
    [](TIsobr &image) { image.MirrorX(mrX); },
    [](TIsobr &image) {
        image.ConvertToFragment({10, 20, 50, 40});
    },
    [](TIsobr &image) {
        FilterIsobr(image, 1);
        image.SavePixelsToTempStream();
    },
    // Pictures that have no header.
    [](TIsobr &) {},
    [](TIsobr &image) { image.Rotate90(rtmRight); },
};
// Images 8 and 9 are the pictures, so 7 slices remain. Images 1, 2, 3 and 8 end with the pixels
// that they had: a measurement is no pixel, and the second turn of image 3 undoes the first.
constexpr int ImageCount = std::size(Changes), SliceCount = ImageCount - 2, Untouched = 4;

// A study of a host, which another maker's archive gets from time to time.
class ImageIdentity : public StudyImages {
protected:
    ImageIdentity()
    {
        Host = std::make_shared<TTestHost>(
            QString("insert into DISK_IMG values ('1', '%1', 1, 1, null);"
                    "insert into ARM_CONFIG values ('Модуль диагностики', 'ImageDatabaseProp', '%2');"
                    "insert into DICOM_SERVERS values (1, 'STORESCP', 'archive', 'localhost', %3, 0);"
                    "insert into PROTOCOL (NUMBERKART, NUMBERISSL, STUDYUID) values (5, 7, '1.2.9');")
                .arg(Volume.FileName(), Properties.FileName())
                .arg(Archive.Port()));
        DataModule = std::make_unique<TdtmAnalisIMG>(Host);
        SetLocalDBImagesRoot(Folder.filePath("local"));
    }
    ~ImageIdentity() override
    {
        // The window goes before the data module it was opened on, as members are destroyed only
        // after this body. If a test has deleted the window already, the QPointer is null and
        // nothing happens.
        delete Window;
        qunsetenv(kProgramFolderVariable);
    }

    void Open(const TdtmAnalisIMG &dataModule, TAnalisIsobrMode mode, const TImagesProtocolIDList &studies)
    {
        delete Window;
        Window = new TfrmAnalisIsobr(dataModule, mode, studies);
        Window->resize(900, 700);
        Window->show();
        // Loading goes on in the event loop after show. A timeout ends only this function, as
        // ASSERT_TRUE returns from the function it stands in.
        ASSERT_TRUE(QTest::qWaitFor([this] { return !Frame().IsLoading(); }, 60000));
        QCoreApplication::processEvents();
    }
    void OpenStudy() { Open(*DataModule, raRedakt, {{-1, 5, 7, ptDiagnost}}); }
    void Save()
    {
        QAction &save = Frame().Actions()[actSave];
        save.trigger();
        ASSERT_TRUE(QTest::qWaitFor([&] { return save.isEnabled(); }, 60000));
    }
    TframeAnalisIsobr &Frame() const { return Window->Frame(); }
    // The number has to be that of an image in the window. The reference stays good after the
    // local list is gone because the frame holds the same images.
    TIsobr &Image(int number) const
    {
        const std::vector<IIsobr> images = Frame().Images().Images();
        return **std::ranges::find(images, number,
                                   [](const IIsobr &image) { return image->DataID().NumberIsobr; });
    }

    // Each UID names one picture, and each picture has one UID, wherever and whenever it is seen.
    void Take(const QString &folder, const std::string &road, int count = ImageCount)
    {
        // +L prints the pixels in full, as shortened values of different pictures could look
        // equal; -s takes only the first match of each tag in a file.
        QStringList arguments{"-q", "-s", "+L", "+P", "0008,0018", "+P", "7fe0,0010"};
        const auto options = arguments.size();
        for (QDirIterator files(folder, QDir::Files, QDirIterator::Subdirectories); files.hasNext();) {
            const QString file = files.next();
            // A DICOM file has 128 free bytes and then DICM, 132 in all. DICOMDIR has them too but
            // is no picture.
            if (QFile dicom(file); dicom.open(QIODevice::ReadOnly) && dicom.read(132).endsWith("DICM")
                                   && !file.endsWith("DICOMDIR"))
                arguments += file;
        }
        EXPECT_EQ(arguments.size() - options, count) << road;
        std::string uid;
        // For each file the UID line comes before the pixel line, in the order of the +P options,
        // so uid is that of the file whose pixels follow.
        for (const QByteArray &line : RunProgram("dcmdump", arguments).split('\n')) {
            if (line.startsWith("(0008,0018)"))
                uid =
                    line.mid(line.indexOf('[') + 1, line.indexOf(']') - line.indexOf('[') - 1).toStdString();
            if (!line.startsWith("(7fe0,0010)"))
                continue;
            const QByteArray pixels = line.left(line.indexOf('#')).trimmed();
            // try_emplace keeps the first entry, so a known key gives back what was seen before:
            // pixels met under UID A on one road and under B on the next fail here, and one UID
            // with two sets of pixels fails in the check below.
            EXPECT_EQ(UIDs.try_emplace(pixels, uid).first->second, uid) << road << ": the same pixels";
            EXPECT_TRUE(Pictures.try_emplace(uid, pixels).first->second == pixels) << road << ": " << uid;
        }
    }
    // Before the list of servers, a window can come that shows how far the files are.
    static void ChooseServer()
    {
        // A dialog without a grid is not the list yet. It is left open, and the same answer is set
        // up for the next dialog.
        WhenAsked([](QWidget &dialog) {
            if (dialog.findChild<ThxDBGrid *>())
                dynamic_cast<QDialog &>(dialog).accept();
            else
                ChooseServer();
        });
    }
    void TakeEveryRoad(const std::string &when, int count = ImageCount)
    {
        SCOPED_TRACE(when);
        Frame().ImagesPanel().SelectAllImages(true);
        TPanelImage &panel = *Frame().ImagesPanel().ActivePanel();
        const QTemporaryDir files, directory, package;
        ExportImages(panel, files.filePath("x.dcm"));
        Take(files.path(), "files", count);
        SaveImagesDICOMDIR(ImagesForDirectory(panel), directory.path());
        Take(directory.path(), "DICOMDIR", count);
        WriteStudyPackage(package.path(), Frame().Images().Images(), DataModule->LexemIMG(), {});
        Take(package.path(), "disc and mail", count);

        ChooseServer();
        ExportImagesToDICOMServer(panel, *DataModule);
        TakeSent("network", count);
    }
    TkivClientDataSet &LastOfQueue() const
    {
        TkivClientDataSet &queue = *GetDICOMSendQueueWindow(*DataModule).findChild<ThxDBGrid *>()->DataSet();
        queue.Last();
        return queue;
    }
    void TakeSent(const std::string &road, int count, const QString &status = "передано")
    {
        const auto isOver = [&] { return LastOfQueue().FieldByName("Status").AsString() == status; };
        EXPECT_TRUE(QTest::qWaitFor(isOver, 20000)) << road;
        Take(Received.path(), road, count);
        for (const QString &file : QDir(Received.path()).entryList(QDir::Files)) {
            TDicomDataset object;
            object.LoadFromFile(Received.filePath(file), false);
            Filed.insert(object.PatientID() + ' ' + object.SeriesUID() + " of " + object.StudyUID());
            // Removed so that the next sending finds Received empty; Take counts what lies there,
            // and older files would be counted again.
            QFile::remove(Received.filePath(file));
        }
    }
    // Names only the study and not its images, so the queue has to find them itself, whereas
    // ExportImagesToDICOMServer starts from the window.
    void SendAsHost()
    {
        GetDICOMSendQueueWindow(*DataModule)
            .ADDInDICOMSendQueue({"archive", "localhost", "STORESCP", Archive.Port()},
                                 TProtocolListForSendDicom{{"Щукин", 5, 7, ptDiagnost}});
    }

    IIsobr Photo(int number) const
    {
        QImage picture(20, 10, QImage::Format_Grayscale8);
        picture.fill(number);
        picture.setPixel(3, 2, 0xFFFFFFFF);
        const auto image = std::make_shared<TIsobr>();
        image->AssignFromBitmap(picture);
        image->SetProtocol(Frame().Images().ProtocolCurr());
        image->SetDataID(Numbered(1, number));
        return image;
    }
    IIsobr CapturedFilm(int number) const
    {
        const QString name = Folder.filePath("captured.avi");
        RunProgram("ffmpeg", {"-v", "error", "-f", "lavfi", "-i", "testsrc=size=16x8:rate=10", "-frames:v",
                              "9", "-c:v", "mjpeg", name});
        const auto film = std::make_shared<TIsobr>();
        film->LoadFromFile(name);
        film->SetProtocol(Frame().Images().ProtocolCurr());
        film->SetDataID(Numbered(1, number));
        return film;
    }
    // Each of them is the first image of the first series.
    IIsobr WithoutUIDs(int firstValue) const
    {
        const auto slice = MakeSlice(1, 8, 4, firstValue);
        // Image and series UID are taken away; firstValue makes the pixels of one such image
        // differ from those of another.
        slice->Attributes().Remove(0x0008, 0x0018);
        slice->Attributes().Remove(0x0020, 0x000E);
        slice->Attributes().AddVariant(0x0010, 0x0020, "5");
        return MakeImage(Frame().Images().ProtocolCurr(), *slice);
    }
    void Import(const std::vector<IIsobr> &images) const
    {
        for (const IIsobr &image : images) {
            image->AddImgRef();
            Frame().ImportIsobr(image);
        }
        Frame().ImageListChanged();
        QCoreApplication::processEvents();
    }

    // Declared in the order of need: the archive is started with the path of Received, and the
    // host's rows take its port and the names of the database files.
    const QTemporaryDir Received, Package;
    const TPeerProgram Archive{"storescp", [this](int port) {
                                   return QStringList{"-od", Received.path(), QString::number(port)};
                               }};
    const TTestDatabase Volume{VolumeTables(1)}, Properties{ImagePropertiesTables};
    std::shared_ptr<TTestHost> Host;
    std::unique_ptr<TdtmAnalisIMG> DataModule;
    QPointer<TfrmAnalisIsobr> Window;
    std::map<QByteArray, std::string> UIDs; // by the pixels
    std::map<std::string, QByteArray> Pictures;
    std::set<std::string> Filed; // under which patients, series and studies the archive has them
};

} // namespace

TEST_F(ImageIdentity, IsThatOfThePixelsOnEveryRoadAndAfterEveryReopening)
{
    OpenStudy();
    TProtocolDataImageLoad data;
    data.NumberKartImg = 5;
    data.NumberIsslImg = 7;
    const IProtocolItem study =
        Frame().Images().FindAddProtocol(TImagesProtocolID{-1, 5, 7, ptDiagnost}, data, 1);
    const QTemporaryDir originals;
    const auto import = [&](const IIsobr &image) {
        image->AddImgRef();
        Frame().ImportIsobr(image);
    };
    for (int i = 1; i <= SliceCount; ++i) {
        const auto slice = MakeSlice(i, 64, 64, 32000 + 10 * i); // passes 32767: an edge to filter
        // Written from the slice itself, not by the viewer: taken first, these files fix the UIDs
        // that the later rounds must repeat.
        slice->SaveToFile(originals.filePath(QString::number(i)));
        import(MakeImage(study, *slice, Numbered(1, i)));
    }
    for (int i = SliceCount + 1; i <= ImageCount; ++i) {
        QImage picture(20, 10, QImage::Format_Grayscale8);
        picture.fill(i);
        // One bright spot off the centre. The dump has pixel values but no width or height, so a
        // plain picture would read the same after a turn.
        picture.setPixel(3, 2, 0xFFFFFFFF);
        const auto image = std::make_shared<TIsobr>();
        image->AssignFromBitmap(picture);
        image->SetProtocol(study);
        image->SetDataID(Numbered(1, i));
        import(image);
    }
    Frame().ImageListChanged();
    QCoreApplication::processEvents();
    Take(originals.path(), "originals", SliceCount);
    TakeEveryRoad("as they came");
    EXPECT_EQ(UIDs.size(), ImageCount);

    for (int i = 1; i <= ImageCount; ++i)
        Changes[i - 1](Image(i));
    TakeEveryRoad("changed");
    // Nine pictures as they came plus nine after the changes, less the four that kept their
    // pixels: 14.
    EXPECT_EQ(UIDs.size(), 2 * ImageCount - Untouched);
    Save();
    TakeEveryRoad("saved");
    const std::size_t known = UIDs.size();
    OpenStudy();
    TakeEveryRoad("the local copy");
    EXPECT_EQ(UIDs.size(), known);

    // This round makes three new pictures: image 5, mirrored and now turned as well, and images 1
    // and 8, turned for the first time. Images 4 and 9 are back at the pixels they came with.
    Image(4).Rotate90(rtmLeft); // the original's pixels again
    Image(5).Rotate90(rtmRight);
    for (const int number : {1, ImageCount - 1})
        Image(number).Rotate90(rtmRight);
    Image(ImageCount).Rotate90(rtmLeft);
    TakeEveryRoad("changed once more");
    EXPECT_EQ(UIDs.size(), known + 3);
    Save();
    // A new root has no local copies, so the study has to come from the host's database.
    SetLocalDBImagesRoot(Folder.filePath("another computer"));
    OpenStudy();
    TakeEveryRoad("the host's database");
    WriteStudyPackage(Package.path(), Frame().Images().Images(), DataModule->LexemIMG(), {});

    qputenv(kProgramFolderVariable, Package.path().toUtf8());
    // Has no host: the window shows the package in the folder that the variable names.
    const TdtmAnalisIMG viewer;
    Open(viewer, raImageViewer, {});
    TakeEveryRoad("a package");
    // Each image that changes here goes back to a picture seen before: 5, 1 and 8 to their
    // originals, 4 and 9 to their turned form.
    Image(5).Rotate90(rtmLeft);
    Image(5).MirrorX(mrX);
    for (const int number : {1, ImageCount - 1})
        Image(number).Rotate90(rtmLeft);
    for (const int number : {4, ImageCount})
        Image(number).Rotate90(rtmRight);
    TakeEveryRoad("a package, changed");
    EXPECT_EQ(UIDs.size(), known + 3) << "nothing that was not there before";
    // viewer is local and ends with the test, before the fixture's destructor would delete the
    // window that uses it.
    delete Window;
}

TEST_F(ImageIdentity, PhotosFilmsAndFilesWithoutUIDsKeepTheirOwnAlsoThroughTheHostsQueue)
{
    OpenStudy();
    Import({WithoutUIDs(100), WithoutUIDs(200), WithoutUIDs(300), Photo(2), CapturedFilm(9)});
    TakeEveryRoad("fresh", 5);
    Save();
    // Sent twice, as a UID made up at each sending would differ the second time.
    for (const char *road : {"the host's queue", "the host's queue again"}) {
        SendAsHost();
        TakeSent(road, 5);
    }
    OpenStudy();
    TakeEveryRoad("the local copy", 5);
    // With the first image gone, the UIDs of the others must not follow their new place in the
    // list. Five UIDs in all means that none of the images got a second one.
    DataModule->DeleteIsobrFromBD({Frame().Images().Images().front()}, [](const IIsobr &) {});
    SetLocalDBImagesRoot(Folder.filePath("another computer"));
    OpenStudy();
    TakeEveryRoad("the host's database, without the first", 4);
    EXPECT_EQ(Pictures.size(), 5U);
    const std::string study = JoinUID(DicomImplementation().ClassUID, 5, 7);
    // All that was sent lay under patient 5 in one series, whose UID is built from the card, the
    // study and the series number.
    EXPECT_EQ(Filed, std::set{"5 " + JoinUID(study, 1) + " of " + study});
}

TEST_F(ImageIdentity, OfOlderRecordsWithEqualNumbersOneKeepsTheirUID)
{
    OpenStudy();
    const IProtocolItem study = Frame().Images().ProtocolCurr();
    // The one with a UID of its own takes nobody's. Local copies list the tenth before the second.
    std::vector<IIsobr> images{MakeImage(study, *MakeSlice(1)), Photo(2), Photo(2)};
    // Equal number but other pixels, so the two photos need two UIDs.
    images.back()->SetPixels(0, 0, 99);
    for (int i = 1; i <= 8; ++i)
        images.push_back(WithoutUIDs(100 * i));
    for (const IIsobr &image : images) {
        const TImgRef pixels(*image);
        Frame().Images().AddNewIsobr(image, false, 0);
        study->LocalDB().SaveImageTemp(*image);
    }
    const int count = static_cast<int>(images.size());
    Save();
    SendAsHost();
    TakeSent("the host's queue", count);
    for (const char *when : {"the older local copy", "the local copy"}) {
        OpenStudy();
        TakeEveryRoad(when, count);
    }
    EXPECT_EQ(Pictures.size(), images.size());
    // One of the eight without a UID keeps the UID built from number 1, and one of the two photos
    // that from number 2.
    for (const int number : {1, 2})
        EXPECT_TRUE(Pictures.contains(JoinUID(JoinUID(DicomImplementation().ClassUID, 5, 7), 1, number)));
}

TEST_F(ImageIdentity, ASegmentationWithoutItsDataStaysAndTheRestLeaves)
{
    OpenStudy();
    const IProtocolItem study = Frame().Images().ProtocolCurr();
    const auto object = MakeSlice(2);
    object->Attributes().AddVariant(0x0008, 0x0060, "SEG");
    object->Attributes().RemoveImage();
    const IIsobr segmentation = MakeImage(study, *object, Numbered(1, 2));
    Import({MakeImage(study, *MakeSlice(1)), segmentation, Photo(3)});
    Save();
    const auto expectTold = [](const char *button, const std::function<void()> &send) {
        // Shared with the handler, which may still run after a failed wait has ended this
        // function.
        const auto told = std::make_shared<QString>();
        WhenTold([=](QWidget &dialog) {
            *told = dialog.findChild<QLabel *>("Message")->text();
            Click(dialog, button);
        });
        send();
        EXPECT_TRUE(
            QTest::qWaitFor([&] { return told->contains("только её описание: Изображение № 1/2."); }, 20000))
            << told->toStdString();
    };
    const std::vector<IIsobr> images = Frame().Images().Images();
    const QTemporaryDir directory, package, empty;
    expectTold("OK", [&] { SaveImagesDICOMDIR(images, directory.path()); });
    Take(directory.path(), "DICOMDIR", 2);
    expectTold("OK", [&] { WriteStudyPackage(package.path(), images, DataModule->LexemIMG(), {}); });
    Take(package.path(), "disc", 2);
    EXPECT_EQ(ReadPackageImages(package.filePath("Images.cds")).size(), 2U);
    EXPECT_THROW(SaveImagesDICOMDIR({segmentation}, empty.path()), std::runtime_error);
    EXPECT_TRUE(QDir(empty.path()).isEmpty());

    for (const bool byHost : {true, false}) {
        if (byHost) {
            SendAsHost();
        } else {
            Frame().ImagesPanel().SelectAllImages(true);
            ChooseServer();
            ExportImagesToDICOMServer(*Frame().ImagesPanel().ActivePanel(), *DataModule);
        }
        // The sending has been started above, so there is nothing to call; the message comes while
        // this waits.
        expectTold("No", [] {});
        TakeSent(byHost ? "the host's queue" : "the window's queue", 2, "ошибка");
        // Two of three images arrived, and the row still ends as an error.
        EXPECT_EQ(LastOfQueue().FieldByName("ImageSend").AsInteger(), 2);
        EXPECT_EQ(LastOfQueue().FieldByName("ImageCount").AsInteger(), 3);
    }
}
