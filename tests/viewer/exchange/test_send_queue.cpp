/*
 * Sends made-up studies through the send queue window to DICOM servers running on this machine,
 * and compares the rows that the user sees with what the servers got. Jobs come either as image
 * files or as studies to be read from a host's databases. Shown turns the rows into a text and
 * ExpectShown waits for it, since sending goes on in the background. TStubbornServer holds back or
 * refuses its answers on demand, so a test can act in the middle of a transfer.
 */
#include "archive/saving_databases.h"
#include "database/client_dataset.h"
#include "foundation/controls/grid/db_grid.h"
#include "network/scripted_peer.h"
#include "network/server/dicom_server.h"
#include "network/store_scp.h"
#include "support/dialog_answers.h"
#include "support/programs.h"
#include "support/study_images.h"
#include "support/test_host.h"
#include "viewer/exchange/queues/send_queue_window.h"
#include "viewer/module/data_module.h"

#include <QLabel>
#include <QTest>

namespace {

class SendQueue : public StudyImages {
protected:
    // The first field is the name that error messages show to the user. The port comes from the
    // running server, which is why each test starts its server before it fills the queue.
    static TSendServer To(int port) { return {"Архив", "127.0.0.1", "STORESCP", port}; }

    // Slices, and a photo among them.
    static TPatImages Files(int patient, int count)
    {
        // Image i of a patient is slice 10 * patient + i, so patient 1 has 10 to 19 and patient 2
        // starts at 20. Up to ten images per patient stay distinct. The files lie in the job's
        // folder, which lives as long as a copy of the list holds it.
        TPatImages images{QString("Пациент %1").arg(patient), NewJobFolder(), {}};
        for (int i = 0; i < count; ++i) {
            const auto slice = MakeSlice(10 * patient + i);
            if (i == 1)
                slice->Attributes().AddVariant(0x0008, 0x0016, "1.2.840.10008.5.1.4.1.1.7");
            images.ImageList += images.Folder->filePath(QString::number(i));
            slice->SaveToFile(images.ImageList.back());
        }
        return images;
    }

    TkivClientDataSet &Rows() const { return *Queue.findChild<ThxDBGrid *>()->DataSet(); }
    // "state sent/count" of each row.
    QString Shown() const
    {
        QStringList rows;
        Rows().WithEachRecord([&] {
            rows +=
                QString("%1 %2/%3")
                    .arg(Rows().FieldByName("Status").AsString(), Rows().FieldByName("ImageSend").AsString(),
                         Rows().FieldByName("ImageCount").AsString());
        });
        return rows.join(", ");
    }
    // Passes as soon as the text matches once. A state that soon changes must therefore be held by
    // the server, as Waits does, or it could be missed.
    void ExpectShown(const QString &rows) const
    {
        EXPECT_TRUE(QTest::qWaitFor([&] { return Shown() == rows; }, 20000)) << Shown().toStdString();
    }
    // A caption that no button has clicks nothing and reports nothing. The mistake shows later,
    // when the rows are not as expected.
    void Press(const QString &caption) const
    {
        for (QPushButton *button : Queue.findChildren<QPushButton *>())
            if (button->text() == caption)
                button->click();
    }

    // Comes before Queue, which is built with it and must be destroyed before it.
    const TdtmAnalisIMG Module;
    TfrmSendDICOMServerControl Queue{Module, TfrmSendDICOMServerControl::DICOM};
};

// Of a host whose databases hold one patient's studies 7, 8 and 9.
class HostSendQueue : public SendQueue {
protected:
    // Registers the volume and the properties database in the host. Tests build their own module
    // on this host, as the base class's Module and Queue know nothing of it.
    HostSendQueue()
    {
        Host->Database.RunSQL(QString("insert into DISK_IMG values ('1', '%1', 1, 1, null);"
                                      "insert into ARM_CONFIG values ('%2', 'ImageDatabaseProp', '%3');")
                                  .arg(Volume.FileName(), ImageModuleSection, Properties.FileName()));
    }
    // The numbers say to which of the studies each image belongs.
    void Store(const std::vector<int> &studies) const
    {
        // For example {7, 7, 8} puts slices 1 and 2 into study 7 and slice 3 into study 8. The
        // number runs on across the studies. The name in the images is in Latin letters, unlike
        // the one in the host's tables, so a test can tell which of the two was sent.
        TDatabaseRIS database(Host->Database.File.FileName());
        TdtbSaveImagesFB volumes(database);
        for (int number = 0; const int study : studies) {
            const auto slice = MakeSlice(++number);
            slice->Attributes().AddVariant(0x0010, 0x0010, "SHCHUKIN");
            TMemoryStream record;
            MakeImage(MakeStudy(5), *slice)->SaveImageToArhiveStream(record);
            volumes.SaveImageToDatabase(QString("1.5.%1").arg(study), {1, number, false, 45000, ""}, record);
        }
    }

    const std::shared_ptr<TTestHost> Host = std::make_shared<TTestHost>(R"(
        insert into KART values (5, 'Щукин', 'Пётр', '', '1950-01-02', 'м', '');
        insert into PROTOCOL (ID, NUMBERKART, NUMBERISSL, NUMBERDISKISOBR) values (1, 5, 7, '1');
        insert into PROTOCOL (ID, NUMBERKART, NUMBERISSL, NUMBERDISKISOBR) values (2, 5, 8, '1');
        insert into PROTOCOL (ID, NUMBERKART, NUMBERISSL, NUMBERDISKISOBR) values (3, 5, 9, '1');
    )");
    const TOpenDatabase Volume{VolumeTables(1)}, Properties{ImagePropertiesTables};
};

// Answers as it is told to, when it is told to.
class TStubbornServer {
public:
    // Port 0 lets the system pick a free one, to be read with LocalPort after the start.
    TStubbornServer()
    {
        Server.ServerPort = 0;
        Server.BindTo = "127.0.0.1";
        Server.OnDicomImage = [this](TDicomClientThread &thread, const std::string &,
                                     std::unique_ptr<TDicomDataset>) {
            // Counted before the wait, so a test can see that an image has come while its answer
            // is still held. Status is read after the wait and may be changed until then.
            ++Received;
            while (Waits)
                QThread::msleep(1);
            thread.Association().SendStatus(Status);
        };
        Server.Start();
    }
    // A held handler would loop for as long as Waits is set, so it is cleared before the stop. The
    // stop cannot be left to Server's own destructor: the atomics are declared after it and are
    // destroyed first, while handlers still use them.
    ~TStubbornServer()
    {
        Waits = false;
        Server.Stop();
    }

    TDicomServerCore Server;
    std::atomic<int> Status = 0, Received = 0;
    std::atomic<bool> Waits = false;
};

} // namespace

TEST_F(SendQueue, AnArchiveGetsImagesAsTheyArePackedIfItCan)
{
    const TPatImages study = Files(1, 1);
    // Packs the file in place as JPEG-LS without loss. The first archive prefers that syntax and
    // must get the image as it is. The second prefers unpacked data and must get explicit little
    // endian, so the queue has to unpack it.
    RunProgram("dcmcjpls", {study.ImageList[0], study.ImageList[0]});
    for (const auto &[option, syntax] :
         {std::pair{"+xt", "1.2.840.10008.1.2.4.80"}, {"+x=", "1.2.840.10008.1.2.1"}}) {
        const TStoreScp archive({option});
        Queue.ADDInDICOMSendQueue(To(archive.Port()), {study});
        // The second round adds a row below the first, so only the end of the text is compared.
        ASSERT_TRUE(QTest::qWaitFor([&] { return Shown().endsWith("передано 1/1"); }, 20000));
        EXPECT_EQ(archive.Received()->InfoAttributes().GetString(0x0002, 0x0010), syntax);
    }
}

TEST_F(SendQueue, SendsEveryPatientWhole)
{
    const TStoreScp server;
    QString folder;
    {
        // The list ends with this block. After that the queue alone keeps the folders, and their
        // removal shows that it lets go of them once the images are sent.
        const TPatImagesList patients{Files(1, 3), Files(2, 2)};
        folder = patients[0].Folder->path();
        Queue.ADDInDICOMSendQueue(To(server.Port()), patients);
    }
    ExpectShown("передано 3/3, передано 2/2");
    EXPECT_EQ(server.Files().size(), 5);
    EXPECT_TRUE(QTest::qWaitFor([&] { return !QFile::exists(folder); }));
}

TEST_F(SendQueue, WhatAServerRefusesIsNotShownAsSent)
{
    TStubbornServer server;
    // A700 is a failure, so neither image counts. The answer then switches the server to B000, a
    // warning, with which the image is stored, and the next patient must count as sent.
    server.Status = 0xA700;
    Queue.ADDInDICOMSendQueue(To(server.Server.LocalPort()), {Files(1, 2)});
    QString message;
    WhenTold([&](QWidget &dialog) {
        message = dialog.findChild<QLabel *>("Message")->text();
        server.Status = 0xB000; // stored with a warning
        Click(dialog, "No");
    });
    ExpectShown("ошибка 0/2");
    EXPECT_TRUE(QTest::qWaitFor([&] { return !message.isEmpty(); }));
    EXPECT_TRUE(message.contains("Архив") && message.contains("A700")) << message.toStdString();
    Queue.ADDInDICOMSendQueue(To(server.Server.LocalPort()), {Files(2, 2)});
    ExpectShown("ошибка 0/2, передано 2/2");
}

TEST_F(SendQueue, OnlyWhatTheServerConfirmsCountsAndNothingHoldsUpTheRest)
{
    std::atomic<int> received = 0;
    const TScriptedPeer peer([&](TAssociation &association, const TDicomAttributes &request) {
        const int id = getMessageID(request);
        const auto stored = [&](int status) { return createStoreResponse(id, 0, "1.2", status); };
        // The answers to the first six images: refused, no status, another message's number, an
        // echo response, a request in place of a response, and at last a proper success.
        const TCommandSet wrong[] = {stored(0x0111),
                                     stored(0),
                                     createStoreResponse(id + 1, 0, "1.2", 0),
                                     createEchoResponse(id, 0),
                                     createEchoRequest(id, 0x1001),
                                     stored(0)};
        wrong[1]->Remove(0x0000, ceStatus);
        wrong[3]->AddVariant(0x0000, ceStatus, 0);
        // The count runs over all associations, as images 6 and 7 end theirs with an abort and a
        // release request. Images 8 and 9 get the last answer of the table again. That leaves 5, 8
        // and 9 confirmed: 3 of 10, and 7 not sent.
        switch (const int index = received++) {
        case 6:
            association.sendAbort(0, 0);
            throw std::runtime_error("aborted");
        case 7:
            association.sendReleaseRequest();
            return;
        default:
            TScriptedPeer::Answer(association, wrong[std::min(index, 5)]);
        }
    });
    QString message;
    WhenTold([&](QWidget &dialog) {
        message = dialog.findChild<QLabel *>("Message")->text();
        Click(dialog, "No");
    });
    Queue.ADDInDICOMSendQueue(To(peer.LocalPort()), {Files(1, 10)});
    ExpectShown("ошибка 3/10");
    EXPECT_TRUE(QTest::qWaitFor([&] { return !message.isEmpty(); }));
    EXPECT_TRUE(message.contains("0111") && message.contains("Не передано изображений: 7."))
        << message.toStdString();
    // Each image was offered once: none was skipped after a broken association and none was sent
    // again.
    EXPECT_EQ(received, 10);
}

TEST_F(SendQueue, AClassThatTheServerLacksHoldsUpNoOther)
{
    const TStoreScp server;
    TPatImages images = Files(1, 4);
    // Overwrites files 0 and 2 in place, so images that can be sent stand behind ones that cannot.
    // Images 1 and 3 must still arrive, which makes 2 of 4.
    for (const int index : {0, 2}) {
        const auto odd = MakeSlice(20 + index);
        // One that servers know but this one does not take, and one that nobody knows.
        odd->Attributes().AddVariant(0x0008, 0x0016, index == 0 ? "1.2.840.10008.5.1.4.1.2.2.1" : "1.2.3");
        odd->SaveToFile(images.ImageList[index]);
    }
    WhenAsked([&](QWidget &dialog) { Click(dialog, "No"); });
    Queue.ADDInDICOMSendQueue(To(server.Port()), {images});
    ExpectShown("ошибка 2/4");
    EXPECT_EQ(server.Files().size(), 2);
}

TEST_F(SendQueue, AfterAnErrorTheUserCanCancelTheRest)
{
    TStubbornServer server;
    server.Status = 0xA700;
    Queue.ADDInDICOMSendQueue(To(server.Server.LocalPort()), {Files(1, 1), Files(2, 1), Files(3, 1)});
    // Yes cancels what waits at that moment. The patient added afterwards is sent as usual, so the
    // server sees 2 images: the first patient's and the fourth's.
    WhenAsked([&](QWidget &dialog) { Click(dialog, "Yes"); });
    ExpectShown("ошибка 0/1, прервано 0/1, прервано 0/1");
    server.Status = 0;
    Queue.ADDInDICOMSendQueue(To(server.Server.LocalPort()), {Files(4, 1)});
    ExpectShown("ошибка 0/1, прервано 0/1, прервано 0/1, передано 1/1");
    EXPECT_EQ(server.Received, 2);
}

TEST_F(SendQueue, ClearingStopsTheStudyThatTheUserMeant)
{
    TStubbornServer server;
    server.Waits = true;
    Queue.ADDInDICOMSendQueue(To(server.Server.LocalPort()), {Files(1, 3), Files(2, 3), Files(3, 1)});
    Rows().First();
    ExpectShown("идет передача 0/3, ожидание 0/3, ожидание 0/1");
    ASSERT_TRUE(QTest::qWaitFor([&] { return server.Received == 1; }));
    // The first study ends while its question is open: the answer must not hit the second.
    WhenAsked([&](QWidget &dialog) {
        server.Waits = false;
        EXPECT_TRUE(QTest::qWaitFor([&] { return server.Received >= 3; }));
        ExpectShown("передано 3/3, передано 3/3, передано 1/1");
        Click(dialog, "Yes");
    });
    // The question is about the first study, which was running when the button was pressed. All
    // three studies finish before Yes is clicked, so the answer has nothing left to stop and no
    // row may go.
    Press("Очистить");
    ExpectShown("передано 3/3, передано 3/3, передано 1/1");

    server.Waits = true;
    server.Received = 0;
    Press("Очистить все");
    ExpectShown("");
    Queue.ADDInDICOMSendQueue(To(server.Server.LocalPort()), {Files(4, 3), Files(5, 1)});
    ASSERT_TRUE(QTest::qWaitFor([&] { return server.Received == 1; }));
    WhenAsked([&](QWidget &dialog) { Click(dialog, "Yes"); });
    Rows().First();
    Press("Очистить");
    // The server is let go only after the study has been cleared. Its first slice was already
    // there, slices 2 and 3 must not follow, and the second study goes out: 2 images in all.
    server.Waits = false;
    ExpectShown("передано 1/1");
    EXPECT_EQ(server.Received, 2) << "one slice of the first study, and the second study";
}

TEST_F(SendQueue, ClosesInTheMiddleOfAFile)
{
    TStubbornServer server;
    server.Waits = true;
    auto *const queue = new TfrmSendDICOMServerControl(Module, TfrmSendDICOMServerControl::DICOM);
    queue->ADDInDICOMSendQueue(To(server.Server.LocalPort()), {Files(1, 3)});
    ASSERT_TRUE(QTest::qWaitFor([&] { return server.Received == 1; }));
    // The server still holds its answer here, as Waits is cleared only by its destructor. Deleting
    // the queue must end the transfer without that answer.
    delete queue; // the server has not answered
    EXPECT_EQ(server.Received, 1);
}

TEST_F(HostSendQueue, SendsWhatAHostsDatabasesHoldOfAStudyOrNothing)
{
    Store({7, 7, 8});
    // Study 8 now lies on volume 1, which holds its slice, and on volume 3, which cannot be
    // opened. A study that cannot be read in full is not sent at all, so its one readable slice
    // stays here.
    Host->Database.RunSQL("insert into DISK_IMG values ('3', '/no/such/volume.fdb', 3, null, null);"
                          "update PROTOCOL set NUMBERDISKISOBR = '1;3' where NUMBERISSL = 8;");
    const TStoreScp server;
    const TdtmAnalisIMG module(Host);
    TfrmSendDICOMServerControl queue(module, TfrmSendDICOMServerControl::DICOM);
    TkivClientDataSet &rows = *queue.findChild<ThxDBGrid *>()->DataSet();
    const auto statuses = [&] {
        QString text;
        rows.WithEachRecord([&] { text += rows.FieldByName("Status").AsString() + ' '; });
        return text;
    };
    QStringList messages;
    // Arms itself again after the first message, as two are expected: one for study 8 and one for
    // study 9, which has no images. It is a std::function so that the lambda can refer to itself.
    const std::function<void(QWidget &)> answer = [&](QWidget &dialog) {
        messages += dialog.findChild<QLabel *>("Message")->text();
        Click(dialog, "OK");
        if (messages.size() < 2)
            WhenTold(answer);
    };
    WhenTold(answer);
    // The two studies that fail come first, to show that study 7 is sent after them. Its two
    // slices are the 2 files that the server gets.
    queue.ADDInDICOMSendQueue(To(server.Port()), TProtocolListForSendDicom{{"Щукин", 5, 8, ptDiagnost},
                                                                           {"Щукин", 5, 9, ptDiagnost},
                                                                           {"Щукин", 5, 7, ptDiagnost}});
    EXPECT_TRUE(QTest::qWaitFor([&] { return statuses() == "ошибка ошибка передано "; }, 30000))
        << statuses().toStdString() << messages.join('\n').toStdString();
    EXPECT_EQ(server.Files().size(), 2);
    ASSERT_EQ(messages.size(), 2);
    EXPECT_TRUE(messages[0].contains("/no/such/volume.fdb")) << messages[0].toStdString();
}

TEST_F(HostSendQueue, AStudyLeavesUnderTheNameThatItsRowShows)
{
    // The flag is global. The guard is declared first and so runs last, after the queue is gone.
    const auto shown = qScopeGuard([] { PatientAnonymization = false; });
    Store({7, 8, 9});
    const TStoreScp server;
    const TdtmAnalisIMG module(Host);
    TfrmSendDICOMServerControl queue(module, TfrmSendDICOMServerControl::DICOM);
    for (const int study : {7, 8, 9}) {
        // The flag is on for study 8 alone, and is turned on again once the last study is queued.
        // A queue that read it at sending time instead of adding time could send 7 or 9 without
        // the name that their rows show.
        PatientAnonymization = study == 8;
        queue.ADDInDICOMSendQueue(To(server.Port()),
                                  TProtocolListForSendDicom{{"Щукин", 5, study, ptDiagnost}});
    }
    PatientAnonymization = true;
    ASSERT_TRUE(QTest::qWaitFor([&] { return server.Files().size() == 3; }, 30000));
    TkivClientDataSet &rows = *queue.findChild<ThxDBGrid *>()->DataSet();
    QStringList names;
    rows.WithEachRecord([&] { names += rows.FieldByName("FIO").AsString(); });
    EXPECT_EQ(names.join(", "), "Щукин, Анонимный, Щукин");
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(server.Received(i)->Attributes().GetString(0x0010, 0x0010),
                  i == 1 ? "ANONYMOUS" : "SHCHUKIN")
            << i;
}
