/*
 * Sends letters with studies through the e-mail queue window to a local mail server and checks
 * what arrives. The fixture puts two patients into a temporary host database, stores an image for
 * each, starts the server and opens the queue. A test pushes letters and waits until the statuses
 * of the rows read as expected; then it opens what the server left in Mailbox. Answers to dialogs
 * have to be set up before that wait, as the dialogs come while it runs the event loop.
 */
#include "archive/saving_databases.h"
#include "archive/study_package.h"
#include "foundation/controls/grid/db_grid.h"
#include "network/peer_program.h"
#include "platform/files/paths.h"
#include "support/dialog_answers.h"
#include "support/files.h"
#include "support/programs.h"
#include "support/study_images.h"
#include "support/test_host.h"
#include "viewer/exchange/queues/email_queue_window.h"
#include "viewer/module/data_module.h"

#include <QLabel>
#include <QTest>

namespace {

// Two patients of a host whose images lie in its databases, and a server for their letters.
class EMailQueue : public StudyImages {
protected:
    EMailQueue()
    {
        // Self-signed, so the queue is handed this very certificate in its constructor; it names
        // localhost because Account connects there.
        RunProgram("openssl",
                   {"req", "-x509", "-newkey", "rsa:2048", "-nodes", "-subj", "/CN=localhost", "-addext",
                    "subjectAltName=DNS:localhost", "-keyout", Mailbox.filePath("key"), "-out", Certificate});
        QFile pem(Mailbox.filePath("server.pem"));
        EXPECT_TRUE(pem.open(QIODevice::WriteOnly));
        pem.write(FileBytes(Certificate) + FileBytes(Mailbox.filePath("key")));
        pem.close();
        Server = std::make_unique<TPeerProgram>("/usr/bin/python3", [this](int port) {
            return QStringList{TESTS_FOLDER "/network/mail_server.py", QString::number(port), Mailbox.path(),
                               Mailbox.filePath("server.pem")};
        });
        // Volume 1 is the one that the PROTOCOL rows name in NUMBERDISKISOBR, so the images of
        // both studies are looked for in it.
        Change(QString("insert into DISK_IMG values ('1', '%1', 1, 1, null)").arg(Volume.FileName()));
        Change(QString("insert into ARM_CONFIG values ('%1', 'ImageDatabaseProp', '%2')")
                   .arg(ImageModuleSection, Properties.FileName()));
        Host->RISDatabases[-1] = Host->Database.File.FileName();
        TDatabaseRIS database(Host->Database.File.FileName());
        TdtbSaveImagesFB volumes(database);
        // Image 5 goes to study 7 of card 5 and image 6 to study 7 of card 6, so a mix-up shows in
        // the UID as well as in the name.
        for (int card : {5, 6}) {
            const auto slice = MakeSlice(card);
            // Differs from the name in KART, so the tests can tell the image's header from the
            // host's record.
            slice->Attributes().AddVariant(0x0010, 0x0010, "PATIENT " + std::to_string(card));
            const IIsobr image = MakeImage(MakeStudy(card), *slice);
            TMemoryStream record;
            image->SaveImageToArhiveStream(record);
            volumes.SaveImageToDatabase(QString("1.%1.7").arg(card), {1, card, false, 45000, ""}, record);
        }
        Queue = std::make_unique<TfrmSendEMailQueue>(*Module, Certificate);
    }

    void Change(const QString &sql)
    {
        TIBTransaction transaction(Host->Database.Connection);
        SetTransactionParams(transaction.Params, false);
        transaction.StartTransaction();
        TIBSQL(Host->Database.Connection, transaction, sql).ExecQuery();
        transaction.Commit();
    }

    // Both letters are of study 7 but differ in name, protocol, address and subject, so that parts
    // of one cannot pass for parts of the other.
    static TSendEmailData Letter(int card)
    {
        TSendEmailData data;
        data.NumberKart = card;
        data.NumberIssl = 7;
        data.PatientName = QString("Пациент %1").arg(card);
        data.ProtocolStream = "protocol " + QByteArray::number(card);
        data.EmailTo = QString("patient%1@example.org").arg(card);
        data.EmailSubject = QString("Снимки %1").arg(card);
        data.EmailContent = {"Добрый день!", "Ваши снимки."};
        return data;
    }
    TSendEmailMainData Account(const QString &password = "тайна") const
    {
        return {"clinic@example.org", "doctor", password, "localhost", Server->Port()};
    }
    // Joins the statuses of all rows in their order, one digit each: "43" is a first letter with
    // status 4 and a second with 3.
    QString Statuses() const
    {
        TkivClientDataSet &rows = *Queue->findChild<ThxDBGrid *>()->DataSet();
        QString text;
        rows.WithEachRecord([&] { text += rows.FieldByName("Status").AsString(); });
        return text;
    }
    void ExpectStatuses(const QString &expected) const
    {
        EXPECT_TRUE(QTest::qWaitFor([&] { return Statuses() == expected; }, 60000))
            << Statuses().toStdString();
    }

    // Mailbox stands before Certificate, whose path it gives, and Host before Module. Queue stands
    // last, so it is destroyed before the module and the server that it works with.
    const QTemporaryDir Mailbox;
    const QString Certificate = Mailbox.filePath("certificate");
    const std::shared_ptr<TTestHost> Host = std::make_shared<TTestHost>(R"(
        insert into KART values (5, 'Щукин', 'Пётр', '', '1950-01-02', 'м', '');
        insert into KART values (6, 'Орлова', 'Анна', '', '1960-01-02', 'ж', '');
        insert into PROTOCOL (ID, NUMBERKART, NUMBERISSL, NUMBERDISKISOBR) values (1, 5, 7, '1');
        insert into PROTOCOL (ID, NUMBERKART, NUMBERISSL, NUMBERDISKISOBR) values (2, 6, 7, '1');
    )");
    const TOpenDatabase Volume{VolumeTables(1)}, Properties{ImagePropertiesTables};
    std::unique_ptr<TPeerProgram> Server;
    const std::unique_ptr<TdtmAnalisIMG> Module = std::make_unique<TdtmAnalisIMG>(Host);
    std::unique_ptr<TfrmSendEMailQueue> Queue;
};

} // namespace

TEST_F(EMailQueue, EachPatientGetsHisOwnStudy)
{
    for (const int card : {5, 6}) {
        SCOPED_TRACE(card);
        // Pushed one at a time, since the files in Mailbox itself are those of the latest letter.
        Queue->Push(Letter(card), Account());
        ExpectStatuses(card == 5 ? "3" : "33");
        EXPECT_EQ(FileBytes(Mailbox.filePath("protocol.pdf")), "protocol " + QByteArray::number(card));
        EXPECT_EQ(QString(FileBytes(Mailbox.filePath("text"))), "Добрый день!\r\nВаши снимки.");
        const QString headers = FileBytes(Mailbox.filePath("headers"));
        EXPECT_TRUE(headers.contains(QString("Subject: Снимки %1\n").arg(card))
                    && headers.contains(QString("Receivers: patient%1@example.org\n").arg(card)))
            << headers.toStdString();

        const QTemporaryDir package;
        RunProgram("python3", {"-m", "zipfile", "-e", Mailbox.filePath("Images.zip"), package.path()});
        const auto studies = ReadPackageStudies(package.filePath("Protocols.cds"));
        const auto images = ReadPackageImages(package.filePath("Images.cds"));
        ASSERT_TRUE(studies.size() == 1 && images.size() == 1);
        EXPECT_EQ(studies[0].FIO.trimmed(), card == 5 ? "Щукин Пётр" : "Орлова Анна");
        TDicomDataset slice;
        slice.LoadFromFile(LocalPath(images[0].FileName, package.path()), false);
        EXPECT_EQ(slice.ImageUID(), "1.2.3." + std::to_string(card));
        EXPECT_TRUE(QFile::exists(package.filePath("DICOMDIR"))
                    && QFile::exists(package.filePath("lex_img.cds"))
                    && QFile::exists(package.filePath("kzImageViewer.exe")));
    }
}

TEST_F(EMailQueue, ALetterLeavesUnderTheNameThatItsRowShows)
{
    const auto shown = qScopeGuard([] { PatientAnonymization = false; });
    for (const int card : {5, 6}) {
        // Card 5 is pushed with names hidden and card 6 with names shown. The flag then goes back
        // on, so a letter prepared by the flag of the moment would hide patient 6 too.
        PatientAnonymization = card == 5;
        Queue->Push(Letter(card), Account());
    }
    PatientAnonymization = true;
    ExpectStatuses("33");

    TkivClientDataSet &rows = *Queue->findChild<ThxDBGrid *>()->DataSet();
    for (const char *unknown : {"PatientdateOfBirth", "StudyDateTime"})
        EXPECT_EQ(rows.FieldByName(unknown).DisplayText(), "");
    QStringList names;
    rows.WithEachRecord([&] { names += rows.FieldByName("PatientName").AsString(); });
    EXPECT_EQ(names.join(", "), "Анонимный, Пациент 6");
    for (const int card : {5, 6}) {
        SCOPED_TRACE(card);
        const QTemporaryDir package;
        // Both letters have gone by now, so each is read from the folder of its receiver and not
        // from Mailbox itself.
        RunProgram("python3",
                   {"-m", "zipfile", "-e",
                    Mailbox.filePath(QString("patient%1@example.org/Images.zip").arg(card)), package.path()});
        const auto studies = ReadPackageStudies(package.filePath("Protocols.cds"));
        const auto images = ReadPackageImages(package.filePath("Images.cds"));
        ASSERT_TRUE(studies.size() == 1 && images.size() == 1);
        EXPECT_EQ(studies[0].FIO.trimmed(), card == 5 ? "Анонимный" : "Орлова Анна");
        TDicomDataset slice;
        slice.LoadFromFile(LocalPath(images[0].FileName, package.path()), false);
        EXPECT_EQ(slice.Attributes().GetString(0x0010, 0x0010), card == 5 ? "ANONYMOUS" : "PATIENT 6");
    }
}

TEST_F(EMailQueue, SenderAndPatientHearOfASegmentationThatStays)
{
    // Left with its description but no pixel data, the object can be stored yet cannot go into the
    // package.
    const auto object = MakeSlice(9);
    object->Attributes().AddVariant(0x0008, 0x0060, "SEG");
    object->Attributes().RemoveImage();
    TMemoryStream record;
    MakeImage(MakeStudy(5), *object)->SaveImageToArhiveStream(record);
    TDatabaseRIS database(Host->Database.File.FileName());
    // Filed as image 2 of series 1 in the study of card 5, which is the "1/2" that the message has
    // to name.
    TdtbSaveImagesFB(database).SaveImageToDatabase("1.5.7", {1, 2, false, 45000, ""}, record);
    QString message;
    WhenTold([&](QWidget &dialog) {
        message = dialog.findChild<QLabel *>("Message")->text();
        Click(dialog, "OK");
    });
    Queue->Push(Letter(5), Account());
    // The status is read only after the message has come, when the row must already show 6: sent,
    // but not whole.
    ASSERT_TRUE(QTest::qWaitFor([&] { return !message.isEmpty(); }, 60000));
    ASSERT_EQ(Statuses(), "6") << message.toStdString();
    for (const QString &text : {message, QString(FileBytes(Mailbox.filePath("text")))})
        EXPECT_TRUE(text.contains("не все изображения") && text.contains("№ 1/2")) << text.toStdString();
    const QTemporaryDir package;
    RunProgram("python3", {"-m", "zipfile", "-e", Mailbox.filePath("Images.zip"), package.path()});
    EXPECT_EQ(ReadPackageImages(package.filePath("Images.cds")).size(), 1U);

    Queue->Push(Letter(6), Account());
    ExpectStatuses("63");
}

TEST_F(EMailQueue, TheAccountBelongsToTheLetter)
{
    QString message;
    WhenTold([&](QWidget &dialog) {
        message = dialog.findChild<QLabel *>("Message")->text();
        Click(dialog, "OK");
    });
    // Each push brings its own account. The wrong password stops only the first letter, which
    // gives 4, while the second still signs in and gives 3.
    Queue->Push(Letter(5), Account("wrong"));
    Queue->Push(Letter(6), Account());
    ExpectStatuses("43");
    EXPECT_TRUE(message.startsWith("Ошибка отправки письма пациенту \"Пациент 5\"."))
        << message.toStdString();
    // The message is shown on the screen and must not give away the password.
    EXPECT_FALSE(message.contains("wrong"));
}

TEST_F(EMailQueue, ALetterStoppedWhileItIsPreparedReachesNobody)
{
    EXPECT_TRUE(Queue->SendTerminate()) << "nothing to stop";
    Change("insert into DISK_IMG values ('3', '/no/such/volume.fdb', 3, null, null)");
    // Both studies now also name volume 3, whose file does not exist, so preparing the letter runs
    // into an error.
    Change("update PROTOCOL set NUMBERDISKISOBR = '1;3'");
    // The error dialog holds up the preparation. While it is open, SendTerminate asks whether to
    // stop, and the answer to that has to be set up before the call; only then is the error
    // closed.
    WhenAsked([&](QWidget &error) { // of the missing volume
        WhenAsked([](QWidget &question) { Click(question, "Yes"); });
        EXPECT_TRUE(Queue->SendTerminate());
        Click(error, "OK");
    });
    Queue->Push(Letter(5), Account());
    ExpectStatuses("5");
    // The server writes this file when it gets a letter, so its absence means that none came.
    EXPECT_FALSE(QFile::exists(Mailbox.filePath("headers")));
}

TEST_F(EMailQueue, AStudyThatLacksImagesReachesNobody)
{
    Change("insert into DISK_IMG values ('3', '/no/such/volume.fdb', 3, null, null)");
    Change("update PROTOCOL set NUMBERDISKISOBR = '1;3'");
    // Two dialogs in turn: the second answer is set up before the first dialog closes. Status 4
    // marks a failure, unlike the 5 of a letter that the user stopped.
    WhenAsked([](QWidget &missingVolume) {
        WhenAsked([](QWidget &notSent) { Click(notSent, "OK"); });
        Click(missingVolume, "OK");
    });
    Queue->Push(Letter(5), Account());
    ExpectStatuses("4");
    EXPECT_FALSE(QFile::exists(Mailbox.filePath("headers")));
}

TEST_F(EMailQueue, AStudyWithoutImagesIsItsProtocolAlone)
{
    TSendEmailData letter = Letter(5);
    // With no volume named there is nothing to look for: this counts as a sent letter without an
    // archive, not as missing images.
    Change("update PROTOCOL set NUMBERDISKISOBR = null");
    Queue->Push(letter, Account());
    ExpectStatuses("3");
    EXPECT_TRUE(QFile::exists(Mailbox.filePath("protocol.pdf")));
    EXPECT_FALSE(QFile::exists(Mailbox.filePath("Images.zip")));
}
