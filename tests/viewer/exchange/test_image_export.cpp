/*
 * Takes images out of the viewer as a study package, a DICOMDIR, single files or a disc, and reads
 * the results back with dcmdump, in the viewer or byte by byte. The fixture imports three files of
 * two patients into an empty window; WritePackage writes them out and OpenPackage shows them in a
 * new window. The last tests stop an export, fill the disk or hold it up, and check that nothing
 * is left behind. PatientAnonymization is global, so a test that sets it has to clear it again.
 */
#include "viewer/exchange_window.h"

#include "image_model/formats/dicom_export.h"
#include "measure/measuring_tools/measuring_tool_list.h"
#include "measure/measuring_tools/text_label.h"
#include "platform/errors.h"
#include "platform/text/code_page.h"
#include "support/dialog_answers.h"
#include "support/disc_writer.h"
#include "support/files.h"
#include "support/full_disk.h"
#include "support/programs.h"
#include "support/stuck_disk.h"
#include "viewer/exchange/disc_export.h"
#include "viewer/exchange/export_menu.h"
#include "viewer/exchange/image_export.h"
#include "viewer/exchange/nameless_export.h"
#include "viewer/exchange/outside_imports.h"
#include "viewer/exchange/study_package_export.h"

#include <QDirIterator>
#include <QFileDialog>
#include <QLineEdit>
#include <QScopeGuard>

namespace {

class ImageExport : public ExchangeWindow {
protected:
    void SetUp() override
    {
        OpenEmpty();
        Frame().ImportMenu().ImportFiles({MakeFile("a", 1), MakeFile("b", 2), MakeFile("c", 1, 2)});
    }
    void WritePackage()
    {
        WriteStudyPackage(Package.path(), Frame().Images().Images(), DataModule.LexemIMG(), "a protocol");
    }
    // Opens whatever lies in Package by now. Before a WritePackage that is nothing, and the window
    // stays empty, which some tests use to start afresh.
    void OpenPackage()
    {
        delete Window;
        OpenEmpty();
    }
};

} // namespace

// Files from elsewhere all belong to study 1 of card 1.
TEST_F(ImageExport, APackageOpensWithTheSamePatientsPicturesAndMeasurements)
{
    const IIsobr first = Frame().Images().Items(0);
    first->Rotate90(rtmRight);
    first->MeasuringToolList().Add(std::make_unique<ThxMeasuringLabel>());
    // 0.25 is exact in binary, so it can be compared for equality after its way through the
    // package.
    const double scale = 0.25;
    first->SetScaleX(scale);
    WritePackage();
    OpenPackage();
    ASSERT_EQ(Frame().Images().Count(), 3);
    EXPECT_EQ(Frame().Images().ProtocolCount(), 2);
    ExpectEachUnderItsPatient();
    const IIsobr again = Frame().Images().Items(0);
    // One turn swaps the sides. If the package kept turned pixels and the turn were applied again
    // on opening, the width would be back at its old value.
    EXPECT_EQ(again->Width(), 8) << "turned once";
    EXPECT_EQ(again->MeasuringToolList().Count(), 1);
    EXPECT_EQ(again->ScaleX(), scale);
    EXPECT_EQ(FileBytes(Package.filePath("protocol.pdf")), "a protocol");

    // 0004,1430 is the type of a directory record, so the words count patients and images;
    // 0004,1511 below is the UID of the file that a record refers to.
    const QByteArray listed = RunProgram("dcmdump", {Package.filePath("DICOMDIR"), "+P", "0004,1430"});
    EXPECT_EQ(listed.count("PATIENT"), 2);
    EXPECT_EQ(listed.count("IMAGE"), 3);

    const auto uidsIn = [](const QString &folder) {
        const QByteArray dump = RunProgram("dcmdump", {folder + "/DICOMDIR", "+P", "0004,1511"});
        return dump.split('\n');
    };
    const QTemporaryDir later;
    // Exporting the reopened images has to give the same UIDs as the package. The turned image has
    // a new one, while its untouched neighbour keeps 1.2.3.1.1.2.
    SaveImagesDICOMDIR(ImagesForDirectory(Panel()), later.path());
    EXPECT_EQ(uidsIn(later.path()), uidsIn(Package.path()));
    EXPECT_FALSE(uidsIn(later.path()).join().contains("[1.2.3.1.1.1]")) << "its pixels are others";
    EXPECT_TRUE(uidsIn(later.path()).join().contains("[1.2.3.1.1.2]"));
}

TEST_F(ImageExport, PicturesOfOneSeriesStayOne)
{
    OpenPackage();
    QImage picture(30, 20, QImage::Format_RGB32);
    picture.fill(Qt::red);
    QStringList names;
    for (const char *name : {"a.bmp", "b.bmp", "c.bmp"}) {
        names += Files.filePath(name);
        ASSERT_TRUE(picture.save(names.back()));
    }
    Frame().ImportMenu().ImportFiles(names);
    WritePackage();
    const QByteArray listed = RunProgram("dcmdump", {Package.filePath("DICOMDIR"), "+P", "0004,1430"});
    EXPECT_EQ(listed.count("SERIES"), 1);
    EXPECT_EQ(listed.count("IMAGE"), 3);
}

TEST_F(ImageExport, AnAnonymousPackageNamesNobody)
{
    Frame().Images().Items(0)->Rotate90(rtmRight); // has its header in the record, too
    PatientAnonymization = true;
    WritePackage();
    PatientAnonymization = false;
    const QString name = "Щукин";
    QByteArray iso; // ISO 8859-5
    // Letters from U+0410 on lie in one run from 0xB0 in this code: Щ is U+0429, 0x19 further, and
    // gives 0xC9.
    for (const QChar letter : name)
        iso += static_cast<char>(letter.unicode() - 0x0410 + 0xB0);
    QDirIterator files(Package.path(), QDir::Files, QDirIterator::Subdirectories);
    int count = 0;
    while (files.hasNext()) {
        const QString file = files.next();
        if (file.endsWith(".exe"))
            continue; // this test, which has the name
        ++count;
        const QByteArray bytes = FileBytes(file);
        for (const QByteArray &form : {iso, name.toUtf8(), QByteArray::fromStdString(ToAnsi(name))})
            EXPECT_FALSE(bytes.contains(form)) << file.toStdString();
    }
    // Without this number an empty or half-written package would pass the search.
    EXPECT_EQ(count, 8);
    EXPECT_FALSE(QFile::exists(Package.filePath("protocol.pdf")));
}

TEST_F(ImageExport, DocumentsStayWhileNamesAreHidden)
{
    const auto document = TMadeDicom{1, 1, 8}(std::vector<std::uint8_t>{1});
    // The DICOM class of an encapsulated PDF: a name can stand in its pages, where changing the
    // header does not reach it.
    document->Attributes().AddVariant(0x0008, 0x0016, "1.2.840.10008.5.1.4.1.1.104.1");
    const IIsobr image = std::make_shared<TIsobr>();
    image->LoadDicomImage(*document);
    image->SetProtocol(Frame().Images().ProtocolCurr());
    Frame().Images().AddNewIsobr(image, false, 0);
    ASSERT_EQ(Frame().Images().Count(), 4);
    EXPECT_EQ(ImagesForDirectory(Panel()).size(), 4U);

    PatientAnonymization = true;
    const auto hidden = qScopeGuard([] { PatientAnonymization = false; });
    EXPECT_EQ(ImagesForDirectory(Panel()).size(), 3U);
    // With the document removed nothing would remain to export, and that is an error rather than
    // an empty result.
    std::vector<IIsobr> alone = {image};
    EXPECT_THROW(LeaveNamedDocumentsOut(alone), std::runtime_error);
    WritePackage();
    EXPECT_EQ(RunProgram("dcmdump", {Package.filePath("DICOMDIR"), "+P", "0004,1430"}).count("IMAGE"), 3);
}

// The program that burns the disc reads the folder on its own.
TEST_F(ImageExport, TheDiscWriterGetsAWholeFolderAndKeepsItToTheEnd)
{
    const TDiscWriter writer;
    const QString folder = Package.filePath("WriteCDImg");
    QDir().mkpath(folder);
    // A leftover from an earlier disc. It has to survive the call that fails for want of a writer
    // and to be gone from the next disc.
    ASSERT_TRUE(QFile::copy(writer.Program, folder + "/of the last disc"));
    QFile::rename(writer.Program, writer.Program + " later");
    EXPECT_THROW(SaveImagesToCD(ImagesForDisc(Panel()), DataModule.LexemIMG(), {}), EFileError);
    EXPECT_TRUE(QFile::exists(folder + "/of the last disc")) << "without a writer nothing changes";
    QFile::rename(writer.Program + " later", writer.Program);

    SaveImagesToCD(ImagesForDisc(Panel()), DataModule.LexemIMG(), {});
    ASSERT_TRUE(writer.Burns());
    // QDir sorts without regard to case, hence kzImageViewer.exe before lex_img.cds and
    // Protocols.cds last. Only the top level is listed, where the leftover would show.
    EXPECT_EQ(QDir(writer.Disc()).entryList(QDir::Files),
              (QStringList{"Autorun.inf", "DICOMDIR", "Images.cds", "kzImageViewer.exe", "lex_img.cds",
                           "Protocols.cds"}));

    // The writer is still at work. If the next call wrote into the folder, DICOMDIR would be there
    // again.
    QFile::remove(folder + "/DICOMDIR");
    QString message;
    WhenTold([&](QWidget &dialog) {
        message = dialog.findChild<QLabel *>("Message")->text();
        Click(dialog, "OK");
    });
    SaveImagesToCD(ImagesForDisc(Panel()), DataModule.LexemIMG(), {});
    EXPECT_TRUE(message.startsWith("Предыдущая запись на CD не завершена.")) << message.toStdString();
    EXPECT_FALSE(QFile::exists(folder + "/DICOMDIR")) << "nothing is written under its hands";
}

TEST_F(ImageExport, NumberedFilesReplaceNothing)
{
    const QTemporaryDir folder;
    for (const char *name : {"x01.dcm", "x03.dcm"}) {
        QFile file(folder.filePath(name));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    }
    Frame().ImagesPanel().SelectAllImages(true);
    // x.dcm is numbered as x01.dcm, x02.dcm and so on. With 01 and 03 taken, the three images get
    // 02, 04 and 05, and the empty x03.dcm keeps its size of 0.
    ExportImages(Panel(), folder.filePath("x.dcm"));
    for (const char *name : {"x02.dcm", "x04.dcm", "x05.dcm"})
        EXPECT_GT(QFileInfo(folder.filePath(name)).size(), 0) << name;
    EXPECT_EQ(QFileInfo(folder.filePath("x03.dcm")).size(), 0);
}

TEST_F(ImageExport, ADirectoryIsReplacedOnlyWhenTheUserAgrees)
{
    const QTemporaryDir folder;
    SaveImagesDICOMDIR(ImagesForDirectory(Panel()), folder.path());
    const QByteArray directory = FileBytes(folder.filePath("DICOMDIR"));
    EXPECT_FALSE(directory.isEmpty());
    WhenAsked([](QWidget &dialog) { Click(dialog, "Cancel"); });
    SaveImagesDICOMDIR(ImagesForDirectory(Panel()), folder.path());
    EXPECT_EQ(FileBytes(folder.filePath("DICOMDIR")), directory);

    OpenPackage();
    Frame().ImportMenu().ImportFiles({folder.filePath("DICOMDIR")});
    EXPECT_EQ(Frame().Images().Count(), 3);
    ExpectEachUnderItsPatient();
}

TEST_F(ImageExport, PicturesAreWrittenAsTheViewShowsThem)
{
    const QTemporaryDir folder;
    // The export may lead the view through the images, but must leave it on the one that was
    // shown.
    const int shown = View().IsobrIndex();
    Frame().ImagesPanel().SelectAllImages(true);
    ExportImages(Panel(), folder.filePath("x.BMP"));
    EXPECT_EQ(View().IsobrIndex(), shown);
    for (const char *name : {"x01.BMP", "x02.BMP", "x03.BMP"})
        EXPECT_FALSE(QImage(folder.filePath(name)).isNull()) << name;
}

// Another one comes while he chooses the file.
TEST_F(ImageExport, TheUsersFileHasTheImageThatHeSaw)
{
    const IIsobr image = View().IsobrView();
    const QString name = Files.filePath("x.dcm");
    TExportMenu menu(Frame());
    // Runs while the file dialog is open: a new image arrives and becomes the visible one, so an
    // export that looked for the current image only after the dialog would write the wrong one.
    WhenAsked([&](QWidget &dialog) {
        ImportImagesFromDicomFiles(Frame(), {MakeFile("late", 4)});
        Panel().SetVisibleSerii(Frame().Images(), Frame().Images().Images().back()->SeriesID());
        EXPECT_NE(View().IsobrView(), image);
        auto &files = dynamic_cast<QFileDialog &>(dialog);
        files.selectFile(name);
        files.findChild<QLineEdit *>()->setText(name);
        // accept is protected in QFileDialog, but as a slot it can be called by name.
        QMetaObject::invokeMethod(&files, "accept");
    });
    menu.actions()[0]->trigger();
    EXPECT_TRUE(RunProgram("dcmdump", {"+P", "0008,0018", name}).contains(image->SOPInstanceUID().toUtf8()));
}

TEST_F(ImageExport, AStoppedExportLeavesNoFiles)
{
    const QTemporaryDir folder;
    Frame().ImagesPanel().SelectAllImages(true);
    const std::function<void()> exports[] = {
        [&] { SaveImagesDICOMDIR(ImagesForDirectory(Panel()), folder.path()); },
        [&] { ExportImages(Panel(), folder.filePath("x.dcm")); }};
    for (const auto &write : exports) {
        // The export is held at the last of three images, when the first two may already be
        // written; they have to go as well.
        const IIsobr last = Frame().Images().Items(2);
        last->Lock(); // whoever writes it has to wait
        WhenAsked([&last](QWidget &progress) {
            // Stop comes before the unlock, so the writer goes on with the cancellation already
            // asked for.
            ClickStop(progress);
            last->UnLock();
        });
        EXPECT_THROW(write(), ECancelled);
        EXPECT_TRUE(QDir(folder.path()).isEmpty());
    }
}

TEST_F(ImageExport, ADirectoryForWhichTheDiskHasNoRoomLeavesNoImagesBehind)
{
    const QTemporaryDir folder;
    QImage large(200, 200, QImage::Format_RGB32);
    large.fill(Qt::red);
    ASSERT_TRUE(large.save(Files.filePath("large.bmp")));
    Frame().ImportMenu().ImportFiles({Files.filePath("large.bmp")});
    // Set only now, so that the sources are written and imported without the limit.
    const TFullDisk disk(50000);
    EXPECT_THROW(SaveImagesDICOMDIR(ImagesForDirectory(Panel()), folder.path()), EFileError);
    EXPECT_TRUE(QDir(folder.path()).isEmpty());
}

TEST_F(ImageExport, StoppedWhileTheDiskIsBusyItLeavesEverythingAsItWas)
{
    const QTemporaryDir folder;
    for (const char *name : {"old.jpg", "old.dcm", "DICOMDIR"}) {
        QFile file(folder.filePath(name));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.write("old") == 3);
    }
    // For an export onto an existing file: first agrees to the replacement, then stops at the
    // disk. Exports to new names ask nothing and need only WhenAtDiskStop.
    const auto answerAndStop = [] {
        WhenAsked([](QWidget &question) {
            Click(question, "Yes"); // it may be replaced
            WhenAtDiskStop();
        });
    };
    // Three entries and no more: a temporary file left beside the old ones would count, too.
    const auto expectUnchanged = [&](const char *after) {
        EXPECT_EQ(QDir(folder.path()).entryList(QDir::AllEntries | QDir::NoDotAndDotDot).size(), 3) << after;
        for (const char *name : {"old.jpg", "old.dcm", "DICOMDIR"})
            EXPECT_EQ(FileBytes(folder.filePath(name)), "old") << after;
    };
    // SaveImagesToCD fails without a writer before it gets to the disk.
    const TDiscWriter writer;
    const TStuckDisk disk;
    for (const char *name : {"old.jpg", "old.dcm"}) {
        answerAndStop();
        EXPECT_THROW(ExportImages(Panel(), folder.filePath(name)), ECancelled);
        expectUnchanged(name);
    }
    WhenAtDiskStop();
    EXPECT_THROW(ExportImages(Panel(), folder.filePath("new.bmp")), ECancelled);
    expectUnchanged("new.bmp");
    answerAndStop();
    EXPECT_THROW(SaveImagesDICOMDIR(ImagesForDirectory(Panel()), folder.path()), ECancelled);
    expectUnchanged("DICOMDIR");
    // With several images the names get numbers, x01.jpg and so on, so nothing is replaced and no
    // question comes.
    Frame().ImagesPanel().SelectAllImages(true);
    for (const char *name : {"x.jpg", "x.dcm"}) {
        WhenAtDiskStop();
        EXPECT_THROW(ExportImages(Panel(), folder.filePath(name)), ECancelled);
        expectUnchanged(name);
    }
    WhenAtDiskStop();
    EXPECT_THROW(SaveImagesToCD(ImagesForDisc(Panel()), DataModule.LexemIMG(), {}), ECancelled);
    EXPECT_TRUE(QDir(Package.filePath("WriteCDImg")).isEmpty());
}
