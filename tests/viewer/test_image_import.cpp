/*
 * Imports generated files through the import menu of the viewer, as a list of files, through a
 * DICOMDIR and as a whole folder. Each test then compares the number of images with what could be
 * read, and checks where they were filed, what the user was told or what is left on disk. Dialogs
 * are answered by handlers that must be set before the import starts.
 */
#include "viewer/exchange_window.h"

#include "support/dialog_answers.h"
#include "support/programs.h"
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
    // Half a day added to the date means noon on 1 January 2020.
    EXPECT_EQ(View().IsobrView()->DataID().DateTime, EncodeDate(2020, 1, 1) + 0.5);

    Frame().ImportMenu().ImportFiles({MakeFile("later", 3)});
    EXPECT_TRUE(View().IsobrView()->GetProtocolPatientName().endsWith('3')) << "the user sees what he opened";
}

TEST_F(ExchangeWindow, ADirectoryOfAnotherProgramIsReadWhateverItsStateIs)
{
    for (const int patient : {1, 2})
        for (int number = 1; number <= 3; ++number)
            MakeFile(QString("P%1/I%2").arg(patient).arg(number), patient, number);
    RunProgram("dcmmkdir", {"+r", "-Nrc", "+id", Files.path(), "+D", Files.filePath("DICOMDIR")});
    // The directory was written before these three changes, so its records still name P1 in
    // capitals, a file that is gone and a file that is cut short.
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
    // Of the six files, P2/I1 is missing and P2/I2 is damaged, which leaves three of the first
    // patient and one of the second.
    EXPECT_EQ(Frame().Images().Count(), 4);
    ExpectEachUnderItsPatient();
    EXPECT_TRUE(Notice().contains("I1")) << Notice().toStdString();
}

// What could not be taken over must not be lost.
TEST_F(ExchangeWindow, OnlyImportedFilesAreDeletedFromTheFolder)
{
    FrameSettings() = {};
    MakeFile("in/a", 1);
    MakeFile("in/sub/b", 1, 2);
    const QString damaged = MakeFile("in/damaged", 2);
    QFile::resize(damaged, 300);
    QFile text(Files.filePath("in/notes.txt"));
    ASSERT_TRUE(text.open(QIODevice::WriteOnly));
    text.close();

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
    // Only in/a and in/sub/b can be read; the opened study has images of its own, hence the count
    // taken before.
    EXPECT_EQ(Frame().Images().Count(), before + 2);
    // The emptied subfolder has to go as well, since the listing includes directories.
    EXPECT_EQ(QDir(Files.filePath("in")).entryList(QDir::AllEntries | QDir::NoDotAndDotDot),
              (QStringList{"damaged", "notes.txt"}));
    // The settings are shared by the whole program, so a later test would otherwise delete its
    // import folder too.
    FrameSettings() = {};
}
