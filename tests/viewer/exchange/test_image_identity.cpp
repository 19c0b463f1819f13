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
                    "insert into PROTOCOL (NUMBERKART, NUMBERISSL) values (5, 7);")
                .arg(Volume.FileName(), Properties.FileName())
                .arg(Archive.Port()));
        DataModule = std::make_unique<TdtmAnalisIMG>(Host);
        SetLocalDBImagesRoot(Folder.filePath("local"));
    }
    ~ImageIdentity() override
    {
        delete Window;
        qunsetenv(kProgramFolderVariable);
    }

    void Open(const TdtmAnalisIMG &dataModule, TAnalisIsobrMode mode, const TImagesProtocolIDList &studies)
    {
        delete Window;
        Window = new TfrmAnalisIsobr(dataModule, mode, studies);
        Window->resize(900, 700);
        Window->show();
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
    TIsobr &Image(int number) const
    {
        const std::vector<IIsobr> images = Frame().Images().Images();
        return **std::ranges::find(images, number,
                                   [](const IIsobr &image) { return image->DataID().NumberIsobr; });
    }

    // Each UID names one picture, and each picture has one UID, wherever and whenever it is seen.
    void Take(const QString &folder, const std::string &road, int count = ImageCount)
    {
        QStringList arguments{"-q", "-s", "+L", "+P", "0008,0018", "+P", "7fe0,0010"};
        const auto options = arguments.size();
        for (QDirIterator files(folder, QDir::Files, QDirIterator::Subdirectories); files.hasNext();) {
            const QString file = files.next();
            if (QFile dicom(file); dicom.open(QIODevice::ReadOnly) && dicom.read(132).endsWith("DICM")
                                   && !file.endsWith("DICOMDIR"))
                arguments += file;
        }
        EXPECT_EQ(arguments.size() - options, count) << road;
        std::string uid;
        for (const QByteArray &line : RunProgram("dcmdump", arguments).split('\n')) {
            if (line.startsWith("(0008,0018)"))
                uid =
                    line.mid(line.indexOf('[') + 1, line.indexOf(']') - line.indexOf('[') - 1).toStdString();
            if (!line.startsWith("(7fe0,0010)"))
                continue;
            const QByteArray pixels = line.left(line.indexOf('#')).trimmed();
            EXPECT_EQ(UIDs.try_emplace(pixels, uid).first->second, uid) << road << ": the same pixels";
            EXPECT_TRUE(Pictures.try_emplace(uid, pixels).first->second == pixels) << road << ": " << uid;
        }
    }
    void TakeEveryRoad(const std::string &when)
    {
        SCOPED_TRACE(when);
        Frame().ImagesPanel().SelectAllImages(true);
        TPanelImage &panel = *Frame().ImagesPanel().ActivePanel();
        const QTemporaryDir files, directory, package;
        ExportImages(panel, files.filePath("x.dcm"));
        Take(files.path(), "files");
        SaveImagesDICOMDIR(ImagesForDirectory(panel), directory.path());
        Take(directory.path(), "DICOMDIR");
        WriteStudyPackage(package.path(), Frame().Images().Images(), DataModule->LexemIMG(), {});
        Take(package.path(), "disc and mail");

        WhenAsked([](QWidget &dialog) { dynamic_cast<QDialog &>(dialog).accept(); });
        ExportImagesToDICOMServer(panel, *DataModule);
        TkivClientDataSet &queue = *GetDICOMSendQueueWindow(*DataModule).findChild<ThxDBGrid *>()->DataSet();
        const auto isSent = [&] {
            queue.Last();
            return queue.FieldByName("Status").AsString() == "передано";
        };
        EXPECT_TRUE(QTest::qWaitFor(isSent, 20000));
        Take(Received.path(), "network");
        for (const QString &file : QDir(Received.path()).entryList(QDir::Files))
            QFile::remove(Received.filePath(file));
    }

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
        slice->SaveToFile(originals.filePath(QString::number(i)));
        import(MakeImage(study, *slice, Numbered(1, i)));
    }
    for (int i = SliceCount + 1; i <= ImageCount; ++i) {
        QImage picture(20, 10, QImage::Format_Grayscale8);
        picture.fill(i);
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
    EXPECT_EQ(UIDs.size(), 2 * ImageCount - Untouched);
    Save();
    TakeEveryRoad("saved");
    const std::size_t known = UIDs.size();
    OpenStudy();
    TakeEveryRoad("the local copy");
    EXPECT_EQ(UIDs.size(), known);

    Image(4).Rotate90(rtmLeft); // the original's pixels again
    Image(5).Rotate90(rtmRight);
    for (const int number : {1, ImageCount - 1})
        Image(number).Rotate90(rtmRight);
    Image(ImageCount).Rotate90(rtmLeft);
    TakeEveryRoad("changed once more");
    EXPECT_EQ(UIDs.size(), known + 3);
    Save();
    SetLocalDBImagesRoot(Folder.filePath("another computer"));
    OpenStudy();
    TakeEveryRoad("the host's database");
    WriteStudyPackage(Package.path(), Frame().Images().Images(), DataModule->LexemIMG(), {});

    qputenv(kProgramFolderVariable, Package.path().toUtf8());
    const TdtmAnalisIMG viewer;
    Open(viewer, raImageViewer, {});
    TakeEveryRoad("a package");
    Image(5).Rotate90(rtmLeft);
    Image(5).MirrorX(mrX);
    for (const int number : {1, ImageCount - 1})
        Image(number).Rotate90(rtmLeft);
    for (const int number : {4, ImageCount})
        Image(number).Rotate90(rtmRight);
    TakeEveryRoad("a package, changed");
    EXPECT_EQ(UIDs.size(), known + 3) << "nothing that was not there before";
    delete Window;
}
