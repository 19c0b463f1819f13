/*
 * Runs TLoadImagesThreadKZIV on study packages written into a temporary folder and checks the
 * order of what it tells its owner. AddStudy and Writer.Save make the package, Load runs the
 * thread to its end, and the owner turns the calls into words in Events while the images go into
 * List. Hooks in the owner let a test answer an error or act in the middle of a load. The package
 * folder is passed in an environment variable, which the fixture sets and removes again.
 */
#include "archive/load_images_thread.h"
#include "archive/local_images.h"
#include "image_model/study/isobr_list.h"
#include "platform/files/paths.h"
#include "support/dialog_answers.h"
#include "support/study_images.h"

#include <QFileInfo>

#include <csignal>
#include <functional>

#include <sys/resource.h>

namespace {

// Writes down what the loader tells, as "start 2;study 3;image 1.2.3.1;...".
class TOwner : public ILoadImagesThreadOwner {
public:
    explicit TOwner(TIsobrList &list) : FList(list) {}

    void LoadStarted(ThxThreadMessageDlg &, const TLoadDBStudyList &studies) override
    {
        Add("start " + std::to_string(studies.size()));
    }
    void LoadFinished(ThxThreadMessageDlg &, const TLoadDBStudyList &) override { Add("finish"); }
    void StudyStarted(ThxThreadMessageDlg &, const IProtocolItem &, int count) override
    {
        Add("study " + std::to_string(count));
    }
    void StudyLoaded(ThxThreadMessageDlg &, const IProtocolItem &, bool) override { Add("loaded"); }
    TErrorAction ShowLoadError(ThxThreadMessageDlg &, const QString &text, TliErrorCode) override
    {
        Add("error");
        Errors += text;
        // Without a hook an error is passed over and the load goes on with what follows.
        return OnError ? OnError() : eaIgnore;
    }
    int AddImage(ThxThreadMessageDlg &thread, const IIsobr &image) override
    {
        Add("image " + std::to_string(image->DataID().NumberIsobr));
        // The pixels are in memory while an image is handed over; after the load the images in the
        // list have none until a TImgRef asks for them.
        EXPECT_NE(image->BitsPtr(), nullptr);
        if (OnImage)
            OnImage(thread);
        return FList.AddNewIsobr(image, true, 0);
    }
    void ForgetImages(ThxThreadMessageDlg &, const std::vector<IIsobr> &) override { Add("forget"); }
    void LoadThreadDone(ThxThreadMessageDlg &) override { Add("done"); }

    std::string Events;
    QStringList Errors;
    std::function<TErrorAction()> OnError;
    std::function<void(ThxThreadMessageDlg &)> OnImage;

private:
    void Add(const std::string &event) { Events += Events.empty() ? event : ";" + event; }

    TIsobrList &FList;
};

class StudyPackage : public StudyImages {
protected:
    StudyPackage() { qputenv(kProgramFolderVariable, Package.path().toUtf8()); }
    ~StudyPackage() override { qunsetenv(kProgramFolderVariable); }

    // A study of that many slices, the last one first.
    void AddStudy(int card, int count)
    {
        const TPackageStudy study{card, 7, "Жуков Иван", EncodeDate(1950, 2, 3), "ж", 45000.25, 2, "Врач"};
        // Images go in backwards, so package order differs from number order: of four images,
        // files[0] is number 4 and files[3] is number 1. First values of card * 100 + i tell the
        // images of different studies apart.
        for (int i = count; i >= 1; --i)
            MakeSlice(i, 8, 4, card * 100 + i)
                ->SaveToFile(Writer.AddImage(study, {.NumberSerii = 1, .NumberIsobr = i}));
    }

    // Events is not cleared here, so a test that loads twice has to clear it in between.
    std::string Load()
    {
        const auto thread = std::make_shared<TLoadImagesThreadKZIV>(Owner, List);
        thread->Start();
        thread->WaitFor();
        return Owner.Events;
    }

    // The package's files in their order.
    QStringList ImageFiles() const
    {
        QStringList files;
        for (const TPackageImage &image : ReadPackageImages(Package.filePath("Images.cds")))
            files += LocalPath(image.FileName);
        return files;
    }

    // The order of these members matters: Writer takes the path of Package, and Owner keeps a
    // reference to List.
    QTemporaryDir Package;
    TStudyPackageWriter Writer{Package.path()};
    TIsobrList List;
    TOwner Owner{List};
};

} // namespace

TEST_F(StudyPackage, StudiesAndImagesAreLoadedInOrder)
{
    AddStudy(1, 3);
    AddStudy(2, 1);
    Writer.Save();
    EXPECT_EQ(Load(), "start 2;study 3;image 3;image 2;image 1;loaded;study 1;image 1;loaded;finish;done");
    ASSERT_EQ(List.Count(), 4);
    for (int i = 0; i < 4; ++i) {
        TIsobr &image = *List.Items(i);
        // The list is in number order although the images came as 3, 2, 1. Items 0 to 2 belong to
        // the first study and item 3 to the second, so their first values are 101, 102, 103 and
        // 201; less 1024, item 0 reads -923.
        const int number = i == 3 ? 1 : i + 1, first = (i == 3 ? 200 : 100) + number;
        EXPECT_EQ(image.DataID().NumberIsobr, number);
        EXPECT_EQ(image.BitsPtr(), nullptr);
        const TImgRef pixels(image);
        EXPECT_EQ(image.GetPixels(0, 0), first - 1024);
        EXPECT_FALSE(image.Modified());
    }
    const TImagesProtocolData2 &study = List.ProtocolCurr()->ProtocolData();
    EXPECT_EQ(study.PatientName, "Жуков Иван");
    EXPECT_EQ(study.PatientSex, QChar(u'ж'));
    EXPECT_EQ(study.DateTimeIssl, 45000.25);
    EXPECT_EQ(study.NumberKartProt, 1);
    // The ID follows the place in the package, where image 1 was written third.
    EXPECT_EQ(List.Items(0)->IsobrDBID(), TIsobrDBID::CreateIDIsobrVer2(3, 1));
}

// Media have their names in any letter case.
TEST_F(StudyPackage, FilesAreFoundWhateverTheirCase)
{
    AddStudy(1, 1);
    Writer.Save();
    QFile::rename(Package.filePath("Images.cds"), Package.filePath("IMAGES.CDS"));
    QFile::rename(Package.filePath("Protocols.cds"), Package.filePath("protocols.cds"));
    Load();
    EXPECT_EQ(List.Count(), 1);
}

TEST_F(StudyPackage, MissingAndDamagedFilesAreToldAndTheRestLoads)
{
    AddStudy(1, 4);
    Writer.Save();
    const QStringList files = ImageFiles();
    // These two files are images 3 and 2. The messages name files and not images, so the missing
    // image 3 is told as 00000002.
    QFile::remove(files[1]);
    QFile::resize(files[2], 300);
    EXPECT_EQ(Load(), "start 1;study 4;image 4;error;error;image 1;loaded;finish;done");
    EXPECT_TRUE(Owner.Errors[0].contains("00000002")) << Owner.Errors[0].toStdString();
    EXPECT_TRUE(Owner.Errors[1].contains("00000003")) << Owner.Errors[1].toStdString();
    EXPECT_EQ(List.Count(), 2);

    // Cut off anywhere, even between two elements.
    const qint64 size = QFileInfo(files[3]).size();
    // The cuts run from two bytes short of the end down in steps of 26, through pixels and header.
    // Each length has to give a third error and not a partial image.
    for (qint64 length = size - 2; length > 0; length -= 26) {
        QFile::resize(files[3], length);
        Owner.Events.clear();
        List.Clear();
        EXPECT_EQ(Load(), "start 1;study 4;image 4;error;error;error;loaded;finish;done") << length;
    }
}

TEST_F(StudyPackage, UserCanRetryOrEndTheLoad)
{
    AddStudy(1, 4);
    Writer.Save();
    const QStringList files = ImageFiles();
    QFile::rename(files[1], files[1] + "x");
    QFile::remove(files[2]);
    // At the first error the renamed file is put back and the retry gives image 3. At the second
    // there is nothing left to rename, so the load is ended: image 1 does not come, but the
    // closing events still do.
    Owner.OnError = [&] { return QFile::rename(files[1] + "x", files[1]) ? eaRetry : eaAbort; };
    EXPECT_EQ(Load(), "start 1;study 4;image 4;error;image 3;error;loaded;finish;done");
}

TEST_F(StudyPackage, StudyWithoutAFolderIsRetriedOrPassedOver)
{
    AddStudy(1, 1);
    AddStudy(2, 1);
    Writer.Save();
    // A plain file of this name stands where the first study's folder has to be. The hook removes
    // it under both answers, so the events differ by the answer alone: ignored, the first study is
    // left out and the second still loads.
    const QString inTheWay = Folder.filePath("0.1.1.7");
    const auto timeout = std::exchange(TldbProtocolImages::BusyTimeout, std::chrono::milliseconds(1));
    for (const TErrorAction answer : {eaIgnore, eaRetry}) {
        Owner.Events.clear();
        List.Clear();
        ASSERT_TRUE(QFile(inTheWay).open(QIODevice::WriteOnly));
        Owner.OnError = [&] {
            QFile::remove(inTheWay);
            return answer;
        };
        EXPECT_EQ(Load(), answer == eaIgnore
                              ? "start 2;error;study 1;image 1;loaded;finish;done"
                              : "start 2;error;study 1;image 1;loaded;study 1;image 1;loaded;finish;done");
    }
    TldbProtocolImages::BusyTimeout = timeout;
}

TEST_F(StudyPackage, ImageThatCannotBeWrittenIsRetriedOrPassedOver)
{
    AddStudy(1, 3);
    Writer.Save();
    // By default this signal ends the process when a write passes the file size limit. Ignored, it
    // lets the write fail with an error that the loader can tell.
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit old;
    getrlimit(RLIMIT_FSIZE, &old);
    for (const TErrorAction answer : {eaIgnore, eaRetry}) {
        Owner.Events.clear();
        List.Clear();
        bool isFull = false;
        Owner.OnImage = [&](ThxThreadMessageDlg &) { // no room behind the first image
            const auto size = static_cast<rlim_t>(QFileInfo(Folder.filePath("0.1.1.7/images.dat")).size());
            // isFull is true from the second image on, so the limit is set once per load: ten
            // bytes above the present size of images.dat, too little for another image.
            if (const rlimit full{size + 10, old.rlim_max}; !std::exchange(isFull, true))
                setrlimit(RLIMIT_FSIZE, &full);
        };
        Owner.OnError = [&] {
            setrlimit(RLIMIT_FSIZE, &old);
            return answer;
        };
        EXPECT_EQ(Load(), answer == eaIgnore
                              ? "start 1;study 3;image 3;error;image 1;loaded;finish;done"
                              : "start 1;study 3;image 3;error;image 2;image 1;loaded;finish;done");
    }
    setrlimit(RLIMIT_FSIZE, &old);
}

TEST_F(StudyPackage, WithoutTablesNothingIsLoaded)
{
    // Missing tables end the load before "start", while the empty tables saved below are a package
    // of no studies and run through to "finish".
    EXPECT_EQ(Load(), "done");
    Writer.Save();
    Owner.Events.clear();
    EXPECT_EQ(Load(), "start 0;finish;done");
}

TEST_F(StudyPackage, DamagedTableIsAskedAbout)
{
    AddStudy(1, 1);
    Writer.Save();
    QFile::resize(Package.filePath("Images.cds"), 100);
    WhenAsked([](QWidget &dialog) { Click(dialog, "Cancel"); });
    EXPECT_EQ(Load(), "done");
}

TEST_F(StudyPackage, BreakEndsTheLoadAfterTheImage)
{
    AddStudy(1, 5);
    Writer.Save();
    const auto thread = std::make_shared<TLoadImagesThreadKZIV>(Owner, List);
    // As a window does: the loader waits for the main thread, which waits for the loader.
    Owner.OnImage = [](ThxThreadMessageDlg &loader) { loader.Synchronize([] {}); };
    thread->Start();
    thread->WorkBreak();
    // A load that was broken off does not tell "done". The break may come before or during the
    // first image, so List has none or one.
    EXPECT_EQ(Owner.Events.find("done"), std::string::npos);
    EXPECT_LE(List.Count(), 1);
    EXPECT_NO_THROW(List.ClearLocalDatabase()) << "the study's folder is free";
}

TEST_F(StudyPackage, PropertiesOfTheUserAreApplied)
{
    const IIsobr image = MakeImage(MakeStudy(9), *MakeSlice(1));
    image->SetWindowWidth(77);
    image->SetWindowCenter(-300);
    image->SetMarker("Метка");
    // The slice's file has none of the values set above; they travel in the package's table as
    // ImageProp. No sex is given for the patient, which has to come out as a null character.
    MakeSlice(1)->SaveToFile(
        Writer.AddImage({.NumberKart = 1, .NumberIssl = 1},
                        {.NumberSerii = 1, .NumberIsobr = 1, .ImageProp = image->ImageProperties()}));
    Writer.Save();
    Load();
    ASSERT_EQ(List.Count(), 1);
    EXPECT_EQ(List.Items(0)->WindowWidth(), 77);
    EXPECT_EQ(List.Items(0)->WindowCenter(), -300);
    EXPECT_EQ(List.Items(0)->DataID().Marker, "Метка");
    EXPECT_TRUE(List.ProtocolCurr()->ProtocolData().PatientSex.isNull());
}
