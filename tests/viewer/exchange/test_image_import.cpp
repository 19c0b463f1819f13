/*
 * Tests how images from single files, folders, DICOM directories and other programs come into the
 * window, and under which patient's study they land. A test opens the window empty, with made-up
 * studies or with a stored one, writes small files into its folder and runs an import on them.
 * Dialogs come up while the import is still running, so their answers have to be set up before the
 * call; the handlers also keep the dialog's text for later checks. What did not come is then
 * looked for in that text, in the notice, in the image counts and among the files left on disk.
 */
#include "viewer/exchange_window.h"

#include "support/dialog_answers.h"
#include "support/files.h"
#include "support/programs.h"
#include "viewer/exchange/outside_imports.h"
#include "viewer/frame/frame_settings.h"

#include <QFile>
#include <QRadioButton>

#include <csignal>
#include <cstdio>

#include <sys/resource.h>

namespace {

// A window that edits the studies of some of the patients.
class ImportsForOpenPatients : public ExchangeWindow {
protected:
    // Cards are numbered from 1 in the order of the list. A study that already has a card number
    // keeps it, so two studies can share a patient: a second study with NumberKartProt set to 1
    // stays on card 1 although FCard is 2 by then.
    void OpenStudies(const std::vector<TImagesProtocolData2> &studies)
    {
        OpenEmpty(raRedakt);
        for (TImagesProtocolData2 study : studies) {
            ++FCard;
            if (study.NumberKartProt == 0)
                study.NumberKartProt = FCard;
            Frame().Images().FindAddProtocol(study, FCard);
        }
    }
    // A test fills in just the features by which a file is to find its study; a birth date or UID
    // that is left out stays 0 or empty.
    static TImagesProtocolData2 StudyOf(const QString &patient, TDateTime born = 0, const QString &uid = {})
    {
        TImagesProtocolData2 study;
        study.DatabaseID = -1;
        study.ProtocolType = ptDiagnost;
        study.PatientName = patient;
        study.PatientDateOfBirth = born;
        study.StudyUID = uid;
        return study;
    }

    // A BMP names no patient, so the import must ask or decide whose it is. The file name is
    // fixed, and a second call writes over the first picture. The check is an EXPECT because
    // ASSERT works only in functions that return void.
    QString MakePicture() const
    {
        QImage picture(30, 20, QImage::Format_RGB32);
        picture.fill(Qt::red);
        const QString name = Files.filePath("picture.bmp");
        EXPECT_TRUE(picture.save(name));
        return name;
    }

    // Each image by its patient and the value of its pixels.
    QStringList Imported() const
    {
        QStringList result;
        for (const IIsobr &image : Frame().Images().Images()) {
            const TImgRef pixels(*image);
            // The tests expect the value N * 100 for a file made for patient N, so "Щукин Пётр 2:
            // 200" is an image under its own patient. An image without a dataset is listed as
            // "picture" instead.
            result += image->GetProtocolPatientName() + ": "
                      + (image->DicomDataset() ? QString::number(image->GetPixels(3, 3)) : "picture");
        }
        return result;
    }

    // Answers the next questions in turn: "No", "Yes", or whom to choose.
    void Answer(QStringList answers)
    {
        // Ends the recursion: after the last answer no handler is set up for a further question.
        if (answers.isEmpty())
            return;
        // The handler takes one answer and sets up the rest before it clicks, because the click
        // lets the import go on and the next question may follow at once. It is mutable since
        // takeFirst shortens its own copy of the list.
        WhenTold([this, answers](QWidget &dialog) mutable {
            FQuestions += dialog.findChild<QLabel *>("Message")->text();
            QString answer = answers.takeFirst();
            Answer(answers);
            // An answer found in the text of a radio button chooses that patient and is then
            // confirmed with "Yes". With {"No", "Пётр 2"} the first question is refused and the
            // second one gets the button that names Пётр 2.
            for (QRadioButton *const patient : dialog.findChildren<QRadioButton *>())
                if (patient->text().contains(answer)) {
                    patient->click();
                    answer = "Yes";
                }
            Click(dialog, answer.toLatin1());
        });
    }

    QStringList FQuestions;

private:
    int FCard = 0;
};

} // namespace

TEST_F(ImportsForOpenPatients, ComeUnderTheirOwnOrAreLeftOut)
{
    // Three ways to be recognised: card 1 differs from the files in capitals, spacing and a birth
    // date, card 2 has the plain name, and card 3 has a name in Latin letters, which leaves the
    // study UID to go by.
    OpenStudies({StudyOf("ЩУКИН  Пётр 1", EncodeDate(1950, 2, 1)), StudyOf("Щукин Пётр 2"),
                 StudyOf("Shchukin", 0, "1.2.3.3")});
    // "No" is for patient 4, who has no study here, and "Пётр 2" is for the picture.
    Answer({"No", "Пётр 2"});
    Frame().ImportMenu().ImportFiles({MakeFile("a", 4), MakeFile("b", 3), MakeFile("c", 1), MakePicture(),
                                      MakeFile("d", 2), MakeFile("e", 4, 2), MakeFile("f", 1, 2)});
    // Seven files lead to two questions: both files of patient 4 share one, though they stand at
    // opposite ends of the list, and the picture has its own.
    ASSERT_EQ(FQuestions.size(), 2);
    EXPECT_TRUE(FQuestions[0].contains("Щукин Пётр 4")) << FQuestions[0].toStdString();
    QStringList imported = Imported();
    // Sorted because this test is about who got which image and not about their order.
    imported.sort();
    EXPECT_EQ(imported, (QStringList{"Shchukin: 300", "ЩУКИН  Пётр 1: 100", "ЩУКИН  Пётр 1: 100",
                                     "Щукин Пётр 2: 200", "Щукин Пётр 2: picture"}))
        << imported.join('\n').toStdString();
    EXPECT_TRUE(Notice().contains("Щукин Пётр 4: не импортировано изображений: 2")) << Notice().toStdString();
}

TEST_F(ImportsForOpenPatients, AreNamedAsLeftOutUntilTheyHaveCome)
{
    OpenStudies({StudyOf("Щукин Пётр 1")});
    const QString first = MakeFile("a", 2), second = MakeFile("b", 2, 2), other = MakeFile("c", 3);
    // Every call sets up one answer, so it suits files that raise a single question.
    const auto import = [this](const char *answer, const QStringList &files) {
        Answer({answer});
        Frame().ImportMenu().ImportFiles(files);
    };
    import("No", {first, second});
    const QString notice = Notice();
    EXPECT_TRUE(notice.contains("Щукин Пётр 2: не импортировано изображений: 2")) << notice.toStdString();
    // This file belongs to the open patient, so no answer is set up. Its success must not wipe the
    // notice about patient 2.
    Frame().ImportMenu().ImportFiles({MakeFile("d", 1)});
    EXPECT_EQ(Notice(), notice) << "another import";
    import("No", {other});
    EXPECT_TRUE(Notice().contains("Пётр 2") && Notice().contains("Пётр 3")) << Notice().toStdString();
    import("Yes", {other});
    EXPECT_EQ(Notice(), notice);
    import("Yes", {first});
    // One of the two refused images has come, yet the notice still speaks of 2. The count changes
    // with the next refusal: "No" to the second file makes it 1, and once that file is taken the
    // notice is empty.
    EXPECT_EQ(Notice(), notice) << "a part of them";
    import("No", {second});
    EXPECT_TRUE(Notice().contains(": 1") && !Notice().contains(": 2")) << Notice().toStdString();
    import("Yes", {second});
    EXPECT_EQ(Notice(), "");
}

// A directory may name nothing outside its folder, and a picture from another program has no file.
TEST_F(ImportsForOpenPatients, AreNamedAsMissingWhateverElseComes)
{
    OpenStudies({StudyOf("Щукин Пётр 1")});
    TDicomDataset directory;
    // A directory record of type IMAGE whose file ID has two components, since a backslash
    // separates values in DICOM: ".." and "OUTSIDE", which is a file beside the folder and not in
    // it.
    TDicomAttributes &record = directory.Attributes().Add(0x0004, 0x1220).AddItem();
    record.AddVariant(0x0004, 0x1430, "IMAGE");
    record.AddVariant(0x0004, 0x1500, "..\\OUTSIDE");
    directory.SaveToFile(Files.filePath("DICOMDIR"));
    Frame().ImportMenu().ImportFiles({Files.filePath("DICOMDIR")});
    const QString notice = Notice();
    EXPECT_TRUE(notice.contains("OUTSIDE")) << notice.toStdString();
    const QByteArray picture = FileBytes(MakePicture());
    // The picture goes in as bytes in memory. They belong to the named array, which has to live
    // until the call returns.
    ImportImageBMP(Frame(), {reinterpret_cast<const std::uint8_t *>(picture.constData()),
                             static_cast<std::size_t>(picture.size())});
    // The one image is the picture; the directory brought none. The notice about OUTSIDE must
    // survive an import that has no file name of its own.
    EXPECT_EQ(Frame().Images().Count(), 1);
    EXPECT_EQ(Notice(), notice);
}

TEST_F(ImportsForOpenPatients, OfSomebodyElseAreAskedAboutOnce)
{
    TImagesProtocolData2 second = StudyOf("Иванов Иван");
    second.NumberKartProt = 1; // the same patient
    OpenStudies({StudyOf("Иванов Иван"), second});
    // Both studies are on card 1, so there is one patient to choose and the picture needs no
    // question. The single "Yes" covers both files of the other patient, and the question has to
    // name the two people it would bring together.
    Answer({"Yes"});
    Frame().ImportMenu().ImportFiles({MakePicture(), MakeFile("a", 1), MakeFile("b", 1, 2)});
    ASSERT_EQ(FQuestions.size(), 1);
    for (const char *name : {"Иванов Иван", "Щукин Пётр 1"})
        EXPECT_TRUE(FQuestions[0].contains(name)) << FQuestions[0].toStdString();
    EXPECT_EQ(Imported().size(), 3);
    EXPECT_EQ(Notice(), "");
}

// Card 1 lacks the birth date that the first file has.
TEST_F(ImportsForOpenPatients, NeverGoToANamesakesCardUnasked)
{
    OpenStudies({StudyOf("Щукин Пётр 1"), StudyOf("Щукин Пётр 1", EncodeDate(1950, 2, 1))});
    const QString known = MakeFile("a", 1), unknown = MakeFile("b", 1, 2);
    TDicomDataset object;
    object.LoadFromFile(known, true);
    // Writes the birth date (0010,0030) into the first file, which makes it match card 2. The
    // second file stays as it was made and could belong to either namesake.
    object.Attributes().Add(0x0010, 0x0030).SetAsDatetime(0, EncodeDate(1950, 2, 1));
    object.SaveToFile(known);
    // One answer for two files: the file with the date must find card 2 without a question, and
    // the other one is sent to card 1 by the user.
    Answer({"карта № 1"});
    Frame().ImportMenu().ImportFiles({known, unknown});
    EXPECT_EQ(FQuestions.size(), 1);
    std::vector<int> cards;
    for (const IIsobr &image : Frame().Images().Images())
        cards.push_back(image->Protocol()->ProtocolData().NumberKartProt);
    // The images are listed in the order of the studies, so card 1 comes first although its file
    // was imported second.
    EXPECT_EQ(cards, (std::vector{1, 2})) << "by study";
}

TEST_F(ImportsForOpenPatients, FromOtherProgramsAskNothing)
{
    OpenStudies({StudyOf("Щукин Пётр 1"), StudyOf("Щукин Пётр 2")});
    Answer({"OK"});
    // This way in does not ask whose the images are: the picture goes to the first patient, and
    // the file of patient 3, who has no study here, is left out and named in a message that can
    // just be confirmed.
    ImportImagesFromDicomFiles(Frame(), {MakeFile("a", 2), MakeFile("b", 3), MakePicture()});
    EXPECT_EQ(Imported(), (QStringList{"Щукин Пётр 1: picture", "Щукин Пётр 2: 200"}));
    ASSERT_EQ(FQuestions.size(), 1);
    EXPECT_TRUE(FQuestions[0].contains(Files.filePath("b"))) << FQuestions[0].toStdString();
}

// Its pixels could not be read again, and saving would stop at it.
TEST_F(ImportsForOpenPatients, ForWhichThereIsNoRoomAreNotInTheList)
{
    OpenStudies({StudyOf("Щукин Пётр 1")});
    const QStringList files = {MakeFile("a", 1), MakeFile("b", 1, 2)};
    // A write beyond the size limit raises SIGXFSZ, which ends the process by default. Ignored, it
    // lets the write fail with an error, much as on a full disk.
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit old;
    getrlimit(RLIMIT_FSIZE, &old);
    // Lowers the soft limit to 100 bytes and keeps the hard one, so that the old limit can be set
    // again. The files above had to be written before this.
    const rlimit full{100, old.rlim_max};
    Answer({"OK"});
    setrlimit(RLIMIT_FSIZE, &full);
    Frame().ImportMenu().ImportFiles(files);
    // Restored before the checks, as the limit holds for whatever the process writes.
    setrlimit(RLIMIT_FSIZE, &old);
    EXPECT_EQ(Imported(), QStringList());
    ASSERT_EQ(FQuestions.size(), 1);
    for (const QString &file : files)
        EXPECT_TRUE(FQuestions[0].contains(file)) << FQuestions[0].toStdString();
    // With room again the same files come in, so the failed attempt has left nothing behind that
    // would shut them out.
    Frame().ImportMenu().ImportFiles(files);
    EXPECT_EQ(Imported(), (QStringList{"Щукин Пётр 1: 100", "Щукин Пётр 1: 100"}));
}

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

TEST_F(ExchangeWindow, FilesInMixedOrderComeUnderTheirOwnPatients)
{
    OpenEmpty();
    EXPECT_FALSE(Notice().isEmpty());
    // The names have no extension, a meaningless one or dots throughout, and two patients
    // alternate, so neither name nor position can tell what a file is or whose.
    Frame().ImportMenu().ImportFiles(
        {MakeFile("a", 1), MakeFile("b.7", 2), MakeFile("c.dcm", 1, 2), MakeFile("1.2.3.4.5", 2, 2)});
    EXPECT_EQ(Frame().Images().Count(), 4);
    EXPECT_EQ(Frame().Images().ProtocolCount(), 2);
    ExpectEachUnderItsPatient();
    EXPECT_EQ(Notice(), "");
    ASSERT_TRUE(View().IsobrView());
    // TDateTime counts days, so 0.5 is noon of January 1.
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
    // Patients 1, 2 and 3 have a study each, and the two pictures share one without a name: 3 + 1
    // = 4.
    EXPECT_EQ(Frame().Images().ProtocolCount(), 4);
}

TEST_F(ExchangeWindow, ADirectoryOfAnotherProgramIsReadWhateverItsStateIs)
{
    for (const int patient : {1, 2})
        for (int number = 1; number <= 3; ++number)
            MakeFile(QString("P%1/I%2").arg(patient).arg(number), patient, number);
    // The directory is made while the six files are still whole, so that it goes on listing them
    // after the changes below.
    RunProgram("dcmmkdir", {"+r", "-Nrc", "+id", Files.path(), "+D", Files.filePath("DICOMDIR")});
    // One kind of damage each: a folder whose case differs from the directory, a file that is gone
    // and a file cut to 300 bytes. The first must still be found, which leaves 6 - 1 - 1 = 4
    // images.
    QFile::rename(Files.filePath("P1"), Files.filePath("p1"));
    QFile::remove(Files.filePath("P2/I1"));
    QFile::resize(Files.filePath("P2/I2"), 300);

    OpenEmpty();
    QString question;
    WhenTold([&](QWidget &dialog) {
        question = dialog.findChild<QLabel *>("Message")->text();
        Click(dialog, "Yes");
    });
    Frame().ImportMenu().ImportFiles({Files.filePath("DICOMDIR")});
    EXPECT_TRUE(question.contains("I2")) << question.toStdString();
    EXPECT_EQ(Frame().Images().Count(), 4);
    ExpectEachUnderItsPatient();
    EXPECT_TRUE(Notice().contains("I1")) << Notice().toStdString();
    Frame().ImportMenu().ImportFiles({MakeFile("another", 3)});
    EXPECT_TRUE(Notice().contains("I1")) << Notice().toStdString();
    // The missing file is back under its old path, and importing it by itself settles the notice.
    Frame().ImportMenu().ImportFiles({MakeFile("P2/I1", 2)});
    EXPECT_EQ(Notice(), "");
}

// What nobody else has must not be lost. Files that never were images are nothing to report.
TEST_F(ExchangeWindow, OnlySavedFilesAreDeletedFromTheFolder)
{
    // The settings outlast a test, so this one starts from the defaults and puts them back at the
    // end.
    FrameSettings() = {};
    MakeFile("in/a", 1);
    // The bytes of this name are not valid UTF-8, so a QString could not carry it unchanged. It is
    // put together as bytes and given to std::rename directly.
    const QByteArray ofOldMedia = QFile::encodeName(Files.filePath("in/sub/")) + "\xC8\xE2\xE0\xED.dcm";
    ASSERT_EQ(std::rename(QFile::encodeName(MakeFile("in/sub/b", 1, 2)).constData(), ofOldMedia.constData()),
              0);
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
    WhenTold([&](QWidget &question) { // of another patient
        // Set up before the "Yes", since the import goes on from there and then reports the
        // damaged file.
        WhenTold([&](QWidget &dialog) {
            message = dialog.findChild<QLabel *>("Message")->text();
            Click(dialog, "OK");
        });
        Click(question, "Yes");
    });
    Frame().ImportMenu().ImportFolder(Files.filePath("in"));
    EXPECT_TRUE(message.contains(damaged)) << message.toStdString();
    for (const QString &name : foreign)
        EXPECT_FALSE(message.contains(name)) << message.toStdString();
    EXPECT_EQ(Frame().Images().Count(), before + 3);
    const auto left = [this] {
        return QDir(Files.filePath("in")).entryList(QDir::AllEntries | QDir::NoDotAndDotDot);
    };
    // Nothing may be deleted before the images are saved: a, sub, unsaved, damaged and the three
    // foreign files make 7 entries.
    EXPECT_EQ(left().size(), 7);
    // Image 3 came from in/unsaved and plays the one that could not be saved, so its file has to
    // stay.
    for (const IIsobr &image : Frame().Images().Images())
        image->SetIsSavedBD(image->DataID().NumberIsobr != 3);
    Frame().ImportMenu().ImagesSaved();
    // Both saved files are gone, and so is the subfolder that became empty. QDir sorts without
    // regard to case, which puts README after notes.txt.
    EXPECT_EQ(left(), (QStringList{"damaged", "index.html", "notes.txt", "README", "unsaved"}));
    FrameSettings() = {};
}

TEST_F(ExchangeWindow, AFileWhosePagesDidNotAllComeStaysButComesNoMore)
{
    const auto make = [this](const QString &name, const QStringList &pages) {
        // Every xc: argument becomes a page of its own, so a list of two colours makes a TIFF of
        // two pages.
        RunProgram("convert", QStringList{"-size", "9x7"} + pages << Files.filePath(name));
    };
    make("1.tif", {"xc:red"});
    Open(1, raRedakt);
    WaitForImages();
    const int before = Frame().Images().Count();
    FrameSettings().ImportFolderDefault = Files.path();
    FrameSettings().DeleteFolderAfterImport = true;
    for (const int kept : {1, 2}) {
        make("2.tif", {"xc:red", "xc:blue"}); // the device gives a name again
        Frame().ImportMenu().ImportFolder(Files.path());
        // The first round adds 1.tif and one page of 2.tif, before + 2. The second adds one page
        // of the new 2.tif, before + 3; the file kept from the first round must add nothing.
        EXPECT_EQ(Frame().Images().Count(), before + 1 + kept);
        EXPECT_TRUE(Notice().contains(Files.filePath("2.tif"))) << Notice().toStdString();
        EXPECT_FALSE(Notice().contains("1.tif"));
        for (const IIsobr &image : Frame().Images().Images())
            image->SetIsSavedBD(true);
        Frame().ImportMenu().ImagesSaved();
        // Two files after the second round mean that the first 2.tif had been given another name;
        // otherwise the new one would have been written over it.
        EXPECT_EQ(QDir(Files.path()).entryList(QDir::Files).size(), kept);
    }
    Frame().ImportMenu().ImportFolder(Files.path());
    EXPECT_EQ(Frame().Images().Count(), before + 3) << "for the next patient";
    FrameSettings() = {};
}

TEST_F(ExchangeWindow, WhatIsCutOffOrGoneIsTold)
{
    OpenEmpty();
    QString message;
    const auto expectTold = [&](const QString &name, const std::function<void()> &import) {
        // Emptied so that the message of an earlier import cannot pass for this one.
        message.clear();
        WhenTold([&](QWidget &dialog) {
            message = dialog.findChild<QLabel *>("Message")->text();
            Click(dialog, "OK");
        });
        import();
        EXPECT_TRUE(message.contains(name)) << name.toStdString() << ": " << message.toStdString();
    };
    for (const char *firstLost : {"\xE0\x7F\x10", "\x28\0\x02", "\x08\0\x60"}) { // pixels, picture, modality
        const QString file = MakeFile("cut", 1);
        // Cuts the file just before the tag, at the border of an element, so that no half-read
        // element gives the loss away. Tags are little-endian: E0 7F 10 00 is (7FE0,0010). The
        // length 3 is given because two of the strings contain zero bytes, and the fourth byte is
        // added here.
        QFile::resize(file, FileBytes(file).indexOf(QByteArray(firstLost, 3) + '\0'));
        expectTold(file, [&] { Frame().ImportMenu().ImportFiles({file}); });
        // A folder import passes over files that never were images, but one that lost even its
        // modality must still be reported.
        expectTold(file, [&] { Frame().ImportMenu().ImportFolder(Files.path()); });
    }
    EXPECT_EQ(Frame().Images().Count(), 0);
    const QString gone = Files.filePath("gone");
    expectTold(gone, [&] { Frame().ImportMenu().ImportFolder(gone); });
}

TEST_F(ExchangeWindow, GreysThatCannotBeShownAreTold)
{
    OpenEmpty();
    for (const int bits : {1, 32}) {
        const QString name = Files.filePath(QString::number(bits));
        // The data have the full size, so it is the depth that is refused: 16 * 8 pixels of 1 bit
        // take 16 bytes, of 32 bits 512 bytes.
        TMadeDicom{16, 8, bits}(std::vector<std::uint8_t>(static_cast<std::size_t>(16 * bits)))
            ->SaveToFile(name);
        QString message;
        WhenTold([&](QWidget &dialog) {
            message = dialog.findChild<QLabel *>("Message")->text();
            Click(dialog, "OK");
        });
        Frame().ImportMenu().ImportFiles({name});
        EXPECT_TRUE(message.contains(name) && message.contains("Изображение нельзя показать"))
            << message.toStdString();
    }
}

TEST_F(ExchangeWindow, GreysThatCannotBeShownDoNotHoldUpADirectory)
{
    for (int number = 1; number <= 4; ++number)
        MakeFile(QString("I%1").arg(number), 1, number);
    RunProgram("dcmmkdir", {"+r", "-Nrc", "+id", Files.path(), "+D", Files.filePath("DICOMDIR")});
    // Replaced after the directory was made, so it still lists four images, two of which cannot be
    // shown.
    for (const char *name : {"I1", "I2"})
        TMadeDicom{16, 8, 32}(std::vector<std::uint8_t>(512))->SaveToFile(Files.filePath(name));
    OpenEmpty();
    QString message;
    WhenTold([&](QWidget &dialog) {
        message = dialog.findChild<QLabel *>("Message")->text();
        // Closed without a button, and the other two images must come all the same. The handler is
        // set up once, so one message has to name both files.
        dialog.close();
    });
    Frame().ImportMenu().ImportFiles({Files.filePath("DICOMDIR")});
    EXPECT_EQ(Frame().Images().Count(), 2);
    EXPECT_TRUE(message.contains("I1") && message.contains("I2")) << message.toStdString();
}

TEST_F(ExchangeWindow, RetrievedStudiesCanBeLoadedAnew)
{
    MakeFile("1.2.3.1/a.dcm", 1);
    MakeFile("1.2.3.2/b.dcm", 2);
    MakeFile("1.2.3.3/c.dcm", 3);
    OpenEmpty(raDicomQRViewer);
    // The list names the subfolders to read. The third entry leads out of the folder and must
    // bring nothing.
    ImportImagesFromDicomFiles(Frame(), Files.path(), {"1.2.3.2", "1.2.3.1", "../1.2.3.3"});
    EXPECT_EQ(Frame().Images().Count(), 2);
    MakeFile("1.2.3.2/b2.dcm", 2, 2);
    // The reload reads the same subfolders again and so finds the file added since.
    Frame().ReloadImages(false);
    EXPECT_EQ(Frame().Images().Count(), 3);

    QFile::rename(Files.filePath("1.2.3.1"), Files.filePath("gone")); // as by a later query
    for (const bool full : {false, true}) {
        QString message;
        WhenTold([&](QWidget &dialog) {
            message = dialog.findChild<QLabel *>("Message")->text();
            Click(dialog, "OK");
        });
        Frame().ReloadImages(full);
        // A study whose folder has gone is reported, but its image stays in the window with either
        // kind of reload.
        EXPECT_EQ(Frame().Images().Count(), 3);
        EXPECT_TRUE(message.contains("удалены")) << message.toStdString();
    }
    QFile::rename(Files.filePath("gone"), Files.filePath("1.2.3.1"));
    Frame().ReloadImages(true);
    EXPECT_EQ(Frame().Images().Count(), 3);
    ImportDicomImagesFromDirectory(Frame(), Files.filePath("1.2.3.3/"));
    EXPECT_EQ(Frame().Images().Count(), 4);
    ExpectEachUnderItsPatient();
}

TEST_F(ExchangeWindow, AnImportThatFailsOrIsStoppedLeavesWhatWasThereBefore)
{
    OpenEmpty();
    const QString dot = Files.filePath("dot.bmp"); // too small to be shown
    ASSERT_TRUE(QImage(2, 2, QImage::Format_RGB32).save(dot));
    Frame().ImportMenu().ImportFiles({dot});
    // The study meant for the refused picture must not stay behind empty.
    EXPECT_EQ(Frame().Images().ProtocolCount(), 0);
    const QString slow = Files.filePath("slow"); // nobody writes into it
    // Opening a pipe for reading blocks until somebody opens it for writing, which holds the
    // import at the third file long enough to be stopped.
    ASSERT_EQ(mkfifo(QFile::encodeName(slow).constData(), 0600), 0);
    // The first round starts from an empty window, the second with image "a" of patient 1. As "b"
    // belongs to the same patient, the second round shows that it is taken out again without the
    // study it had joined.
    for (const int before : {0, 1}) {
        WhenAsked([&slow](QWidget &progress) {
            ClickStop(progress);
            // O_NONBLOCK keeps this side from waiting if there is no reader. Closing at once gives
            // the reader the end of the file.
            close(open(QFile::encodeName(slow).constData(), O_WRONLY | O_NONBLOCK)); // lets the reader go
        });
        Frame().ImportMenu().ImportFiles({MakeFile("b", 1, 2), MakeFile("c", 2), slow, MakeFile("d", 3)});
        EXPECT_EQ(Frame().Images().Count(), before);
        EXPECT_EQ(Frame().Images().ProtocolCount(), before);
        Frame().ImportMenu().ImportFiles({MakeFile("a", 1)});
    }
}
