#include "viewer/exchange_window.h"

#include "support/dialog_answers.h"
#include "support/programs.h"
#include "viewer/exchange/outside_imports.h"
#include "viewer/frame/frame_settings.h"

#include <QFile>

TEST_F(ExchangeWindow, FilesInMixedOrderComeUnderTheirOwnPatients)
{
    OpenEmpty();
    EXPECT_FALSE(Notice().isEmpty());
    Frame().ImportMenu().ImportFiles(
        {MakeFile("a", 1), MakeFile("b.7", 2), MakeFile("c.dcm", 1, 2), MakeFile("1.2.3.4.5", 2, 2)});
    EXPECT_EQ(Frame().Images().Count(), 4);
    EXPECT_EQ(Frame().Images().ProtocolCount(), 2);
    ExpectEachUnderItsPatient();
    EXPECT_EQ(Notice(), "");
    ASSERT_TRUE(View().IsobrView());
    EXPECT_EQ(View().IsobrView()->DataID().DateTime, EncodeDate(2020, 1, 1) + 0.5);

    Frame().ImportMenu().ImportFiles({MakeFile("later", 3)});
    EXPECT_TRUE(View().IsobrView()->GetProtocolPatientName().endsWith('3')) << "the user sees what he opened";

    QImage picture(30, 20, QImage::Format_RGB32);
    picture.fill(Qt::red);
    for (const char *name : {"a.bmp", "b.bmp"}) {
        ASSERT_TRUE(picture.save(Files.filePath(name)));
        Frame().ImportMenu().ImportFiles({Files.filePath(name)});
        EXPECT_EQ(View().IsobrView()->GetProtocolPatientName(), "") << "it can be anybody's";
    }
    EXPECT_EQ(Frame().Images().ProtocolCount(), 4);
}

TEST_F(ExchangeWindow, ADirectoryOfAnotherProgramIsReadWhateverItsStateIs)
{
    for (const int patient : {1, 2})
        for (int number = 1; number <= 3; ++number)
            MakeFile(QString("P%1/I%2").arg(patient).arg(number), patient, number);
    RunProgram("dcmmkdir", {"+r", "-Nrc", "+id", Files.path(), "+D", Files.filePath("DICOMDIR")});
    QFile::rename(Files.filePath("P1"), Files.filePath("p1"));
    QFile::remove(Files.filePath("P2/I1"));
    QFile::resize(Files.filePath("P2/I2"), 300);

    OpenEmpty();
    QString question;
    WhenAsked([&](QWidget &dialog) {
        question = dialog.findChild<QLabel *>("Message")->text();
        Click(dialog, "Yes");
    });
    Frame().ImportMenu().ImportFiles({Files.filePath("DICOMDIR")});
    EXPECT_TRUE(question.contains("I2")) << question.toStdString();
    EXPECT_EQ(Frame().Images().Count(), 4);
    ExpectEachUnderItsPatient();
    EXPECT_TRUE(Notice().contains("I1")) << Notice().toStdString();
}

// What nobody else has must not be lost. Files that never were images are nothing to report.
TEST_F(ExchangeWindow, OnlySavedFilesAreDeletedFromTheFolder)
{
    FrameSettings() = {};
    MakeFile("in/a", 1);
    MakeFile("in/sub/b", 1, 2);
    MakeFile("in/unsaved", 1, 3);
    const QString damaged = MakeFile("in/damaged", 2);
    QFile::resize(damaged, 300);
    const QStringList foreign = {"README", "index.html", "notes.txt"};
    for (const QString &name : foreign) {
        QFile text(Files.filePath("in/" + name));
        ASSERT_TRUE(text.open(QIODevice::WriteOnly));
        text.write("Read this first.");
    }

    Open(1, raRedakt);
    WaitForImages();
    const int before = Frame().Images().Count();
    FrameSettings().ImportFolderDefault = Files.filePath("in");
    FrameSettings().DeleteFolderAfterImport = true;
    QString message;
    WhenAsked([&](QWidget &dialog) {
        message = dialog.findChild<QLabel *>("Message")->text();
        Click(dialog, "OK");
    });
    Frame().ImportMenu().ImportFolder(Files.filePath("in"));
    EXPECT_TRUE(message.contains(damaged)) << message.toStdString();
    for (const QString &name : foreign)
        EXPECT_FALSE(message.contains(name)) << message.toStdString();
    EXPECT_EQ(Frame().Images().Count(), before + 3);
    const auto left = [this] {
        return QDir(Files.filePath("in")).entryList(QDir::AllEntries | QDir::NoDotAndDotDot);
    };
    EXPECT_EQ(left().size(), 7);
    for (const IIsobr &image : Frame().Images().Images())
        image->SetIsSavedBD(image->DataID().NumberIsobr != 3);
    Frame().ImportMenu().ImagesSaved();
    EXPECT_EQ(left(), (QStringList{"damaged", "index.html", "notes.txt", "README", "unsaved"}));
    FrameSettings() = {};
}

TEST_F(ExchangeWindow, RetrievedStudiesCanBeLoadedAnew)
{
    MakeFile("1.2.3.1/a.dcm", 1);
    MakeFile("1.2.3.2/b.dcm", 2);
    MakeFile("1.2.3.3/c.dcm", 3);
    OpenEmpty(raDicomQRViewer);
    ImportImagesFromDicomFiles(Frame(), Files.path(), {"1.2.3.2", "1.2.3.1", "../1.2.3.3"});
    EXPECT_EQ(Frame().Images().Count(), 2);
    MakeFile("1.2.3.2/b2.dcm", 2, 2);
    Frame().ReloadImages(false);
    EXPECT_EQ(Frame().Images().Count(), 3);
    ImportDicomImagesFromDirectory(Frame(), Files.filePath("1.2.3.3/"));
    EXPECT_EQ(Frame().Images().Count(), 4);
    ExpectEachUnderItsPatient();
}

// The scanner deletes nothing itself.
TEST_F(ExchangeWindow, TheScannersFileStaysUntilItIsWhole)
{
    const auto write = [this](const char *name, const QByteArray &bytes) {
        QFile file(Files.filePath(name));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(bytes);
    };
    const QByteArray description =
        "[Raw Image Header]\nImage Width=4\nImage Height=4\n[Image Info]\nBits Allocated=8\n";
    write("x.ini", description);
    write("x.icr", QByteArray(8 + 15, 'a'));
    Open(1, raRedakt);
    WaitForImages();
    const int before = Frame().Images().Count();
    FrameSettings().PathImagesICR = Files.path();
    WhenAsked([](QWidget &dialog) { Click(dialog, "OK"); });
    ImportImagesICR(Frame());
    EXPECT_EQ(Frame().Images().Count(), before);
    EXPECT_TRUE(QFile::exists(Files.filePath("x.icr")));

    write("x.icr", QByteArray(8 + 16, 'a'));
    ImportImagesICR(Frame());
    EXPECT_EQ(Frame().Images().Count(), before + 1);
    EXPECT_TRUE(QDir(Files.path()).isEmpty());

    delete Window;
    Open(1, raSmotr);
    WaitForImages();
    write("x.ini", description);
    write("x.icr", QByteArray(8 + 16, 'a'));
    ImportImagesICR(Frame());
    EXPECT_EQ(Frame().Images().Count(), before + 1);
    EXPECT_TRUE(QFile::exists(Files.filePath("x.icr"))) << "the window cannot save it";
    FrameSettings() = {};
}
