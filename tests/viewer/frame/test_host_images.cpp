/*
 * Runs viewer windows against a host database with two patients and checks which images are
 * loaded, in what order and with what notice. A window is given protocols, loads in the background
 * and is read only after loading has ended and pending events have been handled. Further tests
 * check which patient is reported to the host and whether an image held elsewhere survives a full
 * reload.
 */
#include "viewer/host_studies.h"

#include "support/dialog_answers.h"

namespace {

// Both patients have study number 7, so only the card number, 5 or 6, tells their studies apart.
constexpr char Rows[] = R"(
    insert into KART (NUMBERKART, FAM, IM, OTCH) values (5, 'Иванова', 'Анна', '');
    insert into KART (NUMBERKART, FAM, IM, OTCH) values (6, 'Петров', 'Илья', '');
    insert into PROTOCOL (ID, NUMBERKART, NUMBERISSL, NUMBERDISKISOBR) values (1, 5, 7, '1');
    insert into PROTOCOL (ID, NUMBERKART, NUMBERISSL, NUMBERDISKISOBR) values (2, 6, 7, '1');)";

class HostImages : public HostStudies {
protected:
    HostImages() : HostStudies(Rows, {{5, 1}, {5, 2}, {6, 3}}) {}

    // The patients and image numbers that a window shows.
    QString Shown(const TImagesProtocolIDList &protocols)
    {
        TfrmAnalisIsobr window(*DataModule, raSmotr, protocols);
        // The window lives on the stack, so Qt must not delete it when it is closed.
        window.setAttribute(Qt::WA_DeleteOnClose, false);
        window.show();
        EXPECT_TRUE(QTest::qWaitFor([&] { return !window.Frame().IsLoading(); }, 30000));
        QCoreApplication::processEvents();
        // Fetched while the window still exists, for tests that look at the notice after Shown has
        // returned.
        Notice = NoticeOf(window.Frame());
        QString shown;
        for (const IIsobr &image : window.Frame().Images().Images())
            shown += QString("%1 %2;")
                         .arg(image->Protocol()->ProtocolData().PatientName)
                         .arg(image->DataID().NumberIsobr);
        return shown;
    }

    QString Notice;
};

} // namespace

TEST_F(HostImages, WindowShowsWhatTheHostLists)
{
    EXPECT_EQ(Shown({}), "");
    // Both passes make the same call and differ only in the label, so a second opening has to show
    // what the first did.
    for (const char *from : {"volume", "disk"})
        EXPECT_EQ(Shown({{-1, 5, 7, ptDiagnost}}), "Иванова Анна 1;Иванова Анна 2;") << from;
    // Images come in the order of the protocols asked for, not in that of the card numbers.
    EXPECT_EQ(Shown({{-1, 6, 7, ptDiagnost}, {-1, 5, 7, ptDiagnost}}),
              "Петров Илья 3;Иванова Анна 1;Иванова Анна 2;");
}

TEST_F(HostImages, WindowGoesOnSayingThatAVolumeIsMissing)
{
    // The study now names two volumes, and the path of the second does not exist. Images of the
    // first must still appear.
    Host->Database.RunSQL("insert into DISK_IMG values ('2', '/no/such/volume.fdb', 2, null, null);"
                          "update PROTOCOL set NUMBERDISKISOBR = '1;2' where NUMBERKART = 5;");
    WhenAsked([](QWidget &error) { Click(error, "OK"); });
    EXPECT_EQ(Shown({{-1, 5, 7, ptDiagnost}}), "Иванова Анна 1;Иванова Анна 2;");
    EXPECT_TRUE(Notice.contains("Иванова Анна: часть изображений недоступна")) << Notice.toStdString();
}

TEST_F(HostImages, ProtocolIsThatOfTheImageInFront)
{
    TfrmAnalisIsobr window(*DataModule, raSmotr, {{-1, 5, 7, ptDiagnost}, {-1, 6, 7, ptDiagnost}});
    window.setAttribute(Qt::WA_DeleteOnClose, false);
    window.show();
    ASSERT_TRUE(QTest::qWaitFor([&] { return !window.Frame().IsLoading(); }, 30000));
    QCoreApplication::processEvents();
    QAction &protocol = window.Frame().Actions()[actProtocol];
    EXPECT_TRUE(protocol.isVisible());
    protocol.trigger();
    // Moves on to the series of the other patient, so the same command now reports card 6.
    window.Frame().Actions()[actSerijaNext].trigger();
    protocol.trigger();
    const QStringList told{"protocol Иванова Анна 5 7", "protocol Петров Илья 6 7"};
    EXPECT_EQ(Host->Told, told);

    // With another database number the same card and study could mean somebody else, so the
    // command must end in an error and add nothing to Told.
    window.Frame().ImagesPanel().ActiveImage()->IsobrView()->Protocol()->ProtocolData().DatabaseID = 2;
    WhenAsked([](QWidget &error) { Click(error, "OK"); });
    protocol.trigger();
    EXPECT_EQ(Host->Told, told) << "the host knows somebody else by these numbers";
}

// As a sheet of the film printer does.
TEST_F(HostImages, AFullLoadBringsAStudyOfWhichAnotherWindowHoldsAnImage)
{
    TfrmAnalisIsobr window(*DataModule, raSmotr, {{-1, 5, 7, ptDiagnost}});
    window.setAttribute(Qt::WA_DeleteOnClose, false);
    window.show();
    const auto wait = [&window] {
        // A failed ASSERT leaves only this lambda, and the test itself goes on.
        ASSERT_TRUE(QTest::qWaitFor([&] { return !window.Frame().IsLoading(); }, 30000));
        QCoreApplication::processEvents();
    };
    wait();
    // Holding this pointer keeps the image object alive across the reload, as a second window
    // would.
    const IIsobr held = window.Frame().Images().Items(0);
    window.Frame().ReloadImages(true);
    wait();
    EXPECT_EQ(window.Frame().Images().Count(), 2);
    EXPECT_EQ(NoticeOf(window.Frame()), "");
    // The pixels are asked for through the old object, which must still provide them after the
    // list was loaded anew.
    const TImgRef pixels(*held);
    EXPECT_TRUE(held->BitsPtr());
}
