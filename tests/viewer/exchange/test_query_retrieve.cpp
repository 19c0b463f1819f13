/*
 * Drives a DICOM query window as a user would and checks what it finds, fetches and opens. The
 * partners are a real dcmqrscp process, a peer scripted here that misbehaves on request, and a
 * socket that stays silent. Tests fill in fields and press buttons by caption, then read the
 * outcome from the current row of the grid, message dialogs, study folders on disk and opened
 * viewers. The window works through the Qt event loop, so tests wait in loops that process events,
 * and a test that itself sends images to the window does so on a second thread. The plain tests at
 * the end check folder names, folder cleanup and the query's bytes without a window.
 */
#include "foundation/controls/grid/db_grid.h"
#include "foundation/message_dialog.h"
#include "network/scripted_peer.h"
#include "network/store_scp.h"
#include "platform/files/data_stream.h"
#include "platform/files/folders.h"
#include "platform/files/process_folder.h"
#include "support/dialog_answers.h"
#include "support/test_host.h"
#include "viewer/exchange/query/query_retrieve_window.h"
#include "viewer/exchange/query/study_query.h"
#include "viewer/exchange/queues/process_window.h"
#include "viewer/exchange/queues/send_queue_window.h"
#include "viewer/exchange_window.h"
#include "viewer/print/film/dicom_print_data.h"

#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>
#include <QSpinBox>

#include <array>
#include <future>

using namespace std::chrono_literals;

namespace {

// An archive with studies of three patients, and the window that asks it. Patient 1 has three
// images. Those of patient 3 are stored packed, as the archive prefers, the others plain.
class QueryRetrieve : public ExchangeWindow {
protected:
    QueryRetrieve()
    {
        // Written before the module and the window exist, so that they start with these values.
        // LocalPort is also the port that the archive's host table gives for VIEWER, so a C-MOVE
        // to that title arrives at this window. Tests that choose no server use the default one,
        // "move".
        QFile settings(Package.filePath("dicomqr.ini"));
        settings.open(QIODevice::WriteOnly);
        settings.write("[DicomSRVLocal]\nServerAETitle=VIEWER\nRemoteServerNameDef=move\nServerPort="
                       + QByteArray::number(LocalPort) + '\n');
        settings.close();
        // Pairs of patient and image number: patient 1 gets images 1 to 3, patients 2 and 3 get
        // one each. Each image has a connection of its own because the transfer syntax is
        // negotiated when an association opens, so it must be set before the first C_STORAGE.
        for (const auto &[patient, number] : {std::pair{1, 1}, {1, 2}, {1, 3}, {2, 1}, {3, 1}}) {
            const auto archive = ConnectionTo(FArchive.Port());
            archive->CalledTitle = "ARCHIVE";
            if (patient != 3)
                archive->ResetSynTax();
            else
                archive->SetTransferSyntax(std::array{int{tsJpegLosslessSV1}});
            EXPECT_TRUE(archive->C_STORAGE(MakeFile("sent.dcm", patient, number)));
            EXPECT_EQ(archive->GetState(), 0);
        }
        // The third value is the caption that Choose looks for. The first two rows are the same
        // archive on the same port and differ in the last value, 1 for retrieval by C-GET and 0 by
        // C-MOVE. The chained arg calls put the first port into both %1 and the second into %2.
        Host = std::make_shared<TTestHost>(QString(R"(
            insert into DICOM_SERVERS values (1, 'ARCHIVE', 'get', 'localhost', %1, 1);
            insert into DICOM_SERVERS values (2, 'ARCHIVE', 'move', 'localhost', %1, 0);
            insert into DICOM_SERVERS values (3, 'SILENT', 'silent', 'localhost', %2, 0);)")
                                               .arg(FArchive.Port())
                                               .arg(FSilent.LocalPort()));
        Module.emplace(Host);
        Reopen();
    }
    // The window is built on the module, so it has to go first.
    ~QueryRetrieve() override
    {
        Query.reset();
        Module.reset();
    }

    // The old window is destroyed before the new one is made, because the settings give both the
    // same server port. The check box is looked up by type alone: another QCheckBox in the window
    // could change which one is cleared here.
    void Reopen()
    {
        Query.reset();
        Query = std::make_unique<TfrmAnalisIsobrQueryRetrieve>(*Module);
        Query->show();
        QCoreApplication::processEvents();
        Query->findChild<QCheckBox *>()->setChecked(false);
    }

    // Clicks each button whose caption starts with the text, so a short prefix may hit several. A
    // caption that matches nothing, or a disabled button, passes without an error; the caller has
    // to check the effect.
    void Press(const QString &caption) const
    {
        for (QPushButton *button : Query->findChildren<QPushButton *>())
            if (button->text().startsWith(caption))
                button->click();
    }
    // Selects the entry in whichever combo box has exactly this text. If none has it, findText
    // gives -1 and the former server stays chosen.
    void Choose(const QString &server) const
    {
        for (QComboBox *box : Query->findChildren<QComboBox *>())
            if (const int index = box->findText(server); index >= 0)
                box->setCurrentIndex(index);
    }
    // Returns when the query is over, which shows in the grid's parent being enabled again. The
    // assertion leaves this method alone: after a timeout the calling test still goes on, with
    // whatever the list then holds.
    void Ask(const QString &name) const
    {
        Query->findChild<QLineEdit *>("PatientFIO")->setText(name);
        Press("Запрос");
        auto *const controls = Query->findChild<ThxDBGrid *>()->parentWidget();
        ASSERT_TRUE(QTest::qWaitFor([&] { return controls->isEnabled(); }, 20000));
    }
    TkivClientDataSet &Studies() const { return *Query->findChild<ThxDBGrid *>()->DataSet(); }
    // Reads the current record, so the result depends on which row is current. WithRecord and
    // WithEachRecord move that row for the length of their callback.
    QString Text(const char *field) const { return Studies().FieldByName(field).DisplayText(); }
    // Processes events while it polls, which lets the window's work go on. A status that comes and
    // goes between two polls is missed, so wait for states that last.
    bool WaitFor(const QString &status) const
    {
        return QTest::qWaitFor([&] { return Text("Status") == status; }, 20000);
    }
    // The text of the next message.
    static void ExpectMessage(QString &text)
    {
        // Has to be called before the action that brings up the dialog. The string is held by
        // reference and filled later, so it must live until then; tests see that the message has
        // come by the string no longer being empty.
        WhenTold([&text](QWidget &dialog) {
            text = static_cast<TMessageForm &>(dialog).Message->text();
            Click(dialog, "OK");
        });
    }
    // Qt promises no order for topLevelWidgets, so back() names a definite viewer just when a
    // single one is open. That is why tests delete theirs before they open the next.
    static std::vector<TfrmAnalisIsobr *> Viewers()
    {
        std::vector<TfrmAnalisIsobr *> viewers;
        for (QWidget *widget : QApplication::topLevelWidgets())
            if (auto *viewer = dynamic_cast<TfrmAnalisIsobr *>(widget))
                viewers.push_back(viewer);
        return viewers;
    }
    QStringList Folders() const
    {
        return QDir(OwnStudyImagesFolder()).entryList(QDir::Dirs | QDir::NoDotAndDotDot);
    }
    // Removes image 2 of patient 1 behind the archive's back: its index still lists three images,
    // so a retrieval sends two and fails on one. The files are recognised by the UID inside them,
    // as the archive picks their names itself.
    void LoseAnImageOfPatient1() const
    {
        for (const QFileInfo &file :
             QDir(FFolder.path()).entryInfoList({"OT*", "SC*", "*.dcm"}, QDir::Files)) {
            TDicomDataset image;
            image.LoadFromFile(file.filePath(), false);
            if (image.ImageUID() == "1.2.3.1.1.2")
                QFile::remove(file.filePath());
        }
    }

    // Writes the archive's configuration and returns its command line. The three values are filled
    // in by one arg call, so a percent sign in the folder's path is not taken for a placeholder.
    // The file is flushed and closed when it goes out of scope, before the program can be started
    // with it.
    QStringList Arguments(int port) const
    {
        const QString name = FFolder.filePath("dcmqrscp.cfg");
        QFile file(name);
        file.open(QIODevice::WriteOnly);
        file.write(QString("NetworkTCPPort = %1\nMaxPDUSize = 16384\nMaxAssociations = 16\n"
                           "HostTable BEGIN\nviewer = (VIEWER, localhost, %2)\nHostTable END\n"
                           "VendorTable BEGIN\nVendorTable END\n"
                           "AETable BEGIN\nARCHIVE %3 RW (200, 1024mb) ANY\nAETable END\n")
                       .arg(QString::number(port), QString::number(LocalPort), FFolder.path())
                       .toUtf8());
        return {"-c", name, "+xs"}; // prefers packed images
    }

    // The order of these members matters. LocalPort needs the bound socket, and FArchive calls
    // Arguments, which reads LocalPort and FFolder, so all of them must be declared before it. The
    // two bool members exist so that Listen runs at the right point of the initialisation.
    TQWSock FReserved; // bound but not listening: the window's server can take its port
    const bool FIsReserved = FReserved.Listen({.ConnectionLess = true});
    const int LocalPort = FReserved.LocalPort();
    const QTemporaryDir FFolder;
    TPeerProgram FArchive{"dcmqrscp", [this](int port) { return Arguments(port); }};
    TQWSock FSilent; // takes connections and says nothing
    const bool FIsListening = FSilent.Listen({});
    std::shared_ptr<TTestHost> Host;
    // Optional so that a derived fixture can build it again on another host.
    std::optional<TdtmAnalisIMG> Module;
    std::unique_ptr<TfrmAnalisIsobrQueryRetrieve> Query;
};

} // namespace

TEST_F(QueryRetrieve, FindsStudiesByNamesAsTheyAreShownAndOpensThem)
{
    // Both ways of retrieval must give the same result. Each pass asks anew and deletes its viewer
    // at the end, so the second starts from the same state as the first.
    for (const char *protocol : {"get", "move"}) {
        SCOPED_TRACE(protocol);
        Choose(protocol);
        Ask("Щукин Пётр 1");
        ASSERT_EQ(Studies().RecordCount(), 1);
        EXPECT_EQ(Text("PatientFIO"), "Щукин Пётр 1");
        EXPECT_EQ(Text("StudyDateTime"), "01.01.2020 12:00");
        Press("Получение");
        ASSERT_TRUE(WaitFor("загружены")) << Text("Status").toStdString();

        const std::size_t before = Viewers().size();
        Press("Изображения");
        ASSERT_EQ(Viewers().size(), before + 1);
        // The viewer has to be put into Window before Frame and Notice are used, as they report on
        // that one.
        Window = Viewers().back();
        EXPECT_EQ(Frame().Images().Count(), 3);
        EXPECT_EQ(Notice(), "");
        ExpectEachUnderItsPatient();
        Press("Изображения");
        EXPECT_EQ(Viewers().size(), before + 1) << "it is open already";
        delete Window;
    }
    // The bare surname matches all three patients. The study fetched in the loop had a folder
    // until now; this query must have removed it.
    Ask("Щукин");
    EXPECT_EQ(Studies().RecordCount(), 3);
    EXPECT_TRUE(Folders().isEmpty()) << "a query deletes what the last one brought";
}

TEST_F(QueryRetrieve, TheFocusStaysWhereTheQueryWasTyped)
{
    auto *const name = Query->findChild<QLineEdit *>("PatientFIO");
    name->setFocus();
    // Ask comes back after the controls have been enabled again, so the focus is checked once the
    // whole query is over, not while it runs.
    Ask("Щукин");
    EXPECT_EQ(Query->focusWidget(), name);
}

TEST_F(QueryRetrieve, KeysAskFromTheQuerysFieldsAloneAndCloseNothing)
{
    // The retrieved status serves as a marker: a query started by mistake would refill the list
    // and the status would be gone.
    Ask("Щукин");
    Press("Получение");
    ASSERT_TRUE(WaitFor("загружены"));
    // The key goes to the window, not to the widget, so that Qt delivers it as it does a real one,
    // by way of focus, shortcuts and default buttons. Key_Enter is the key of the numeric pad and
    // carries its modifier.
    const auto press = [this](QWidget &place, Qt::Key key) {
        place.setFocus();
        QTest::keyClick(Query->windowHandle(), key,
                        key == Qt::Key_Enter ? Qt::KeypadModifier : Qt::NoModifier);
        EXPECT_TRUE(Query->isVisible());
    };
    // Places where the keys must do nothing to the list: the grid, a field that is not part of the
    // query, a spin box, and the buttons other than the one that asks.
    std::vector<QWidget *> others{Query->findChild<ThxDBGrid *>(), Query->findChild<QLineEdit *>("AETitle"),
                                  Query->findChild<QSpinBox *>()};
    for (QPushButton *button : Query->findChildren<QPushButton *>())
        if (!button->text().startsWith("Запрос"))
            others.push_back(button);
    for (QWidget *place : others)
        for (const Qt::Key key : {Qt::Key_Return, Qt::Key_Enter, Qt::Key_Escape}) {
            press(*place, key);
            EXPECT_EQ(Text("Status"), "загружены") << place->metaObject()->className() << key;
        }
    auto *const name = Query->findChild<QLineEdit *>("PatientFIO");
    press(*name, Qt::Key_Escape);
    EXPECT_EQ(Text("Status"), "загружены");
    // The two keys ask for different names so that each has a visible effect: the list goes from
    // three records to one with Return, and back to three with Enter.
    for (const Qt::Key key : {Qt::Key_Return, Qt::Key_Enter}) {
        name->setText(key == Qt::Key_Return ? "Щукин Пётр 2" : "Щукин");
        press(*name, key);
        EXPECT_TRUE(QTest::qWaitFor(
            [&] { return Studies().RecordCount() == (key == Qt::Key_Return ? 1 : 3); }, 20000));
    }
}

TEST_F(QueryRetrieve, ASortedListStaysSorted)
{
    // Sorted before the query, so the order has to survive the refilling of the list. With false
    // the names run downwards, which gives patients 3, 2, 1.
    Studies().Sort({{"PatientFIO", false}});
    Ask("Щукин");
    QStringList patients;
    for (int row = 1; row <= Studies().RecordCount(); ++row)
        Studies().WithRecord(row, [&] { patients += Text("PatientID"); });
    EXPECT_EQ(patients.join(' '), "3 2 1");
    EXPECT_EQ(Text("PatientID"), "3") << "the first row is the current one";
}

TEST_F(QueryRetrieve, TheFilmsAndTheQueueCanBeUsedWhileItIsModal)
{
    // Through the window: what is sent straight to a widget is never blocked.
    const auto takesClicks = [](QWidget &window) {
        // A child of the window that lives on the stack: it takes itself out of the window when
        // the lambda returns, so nothing is left behind for the next check.
        QPushButton button(&window);
        bool isClicked = false;
        QObject::connect(&button, &QPushButton::clicked, [&isClicked] { isClicked = true; });
        button.show();
        QTest::mouseClick(window.windowHandle(), Qt::LeftButton, {}, button.geometry().center());
        return isClicked;
    };
    // Both windows are obtained once, ahead of the loop, and are kept through every query window.
    // In the second pass they are already open when a new modal one appears.
    TDICOMPrintData &films = TDICOMPrintData::Instance(*Module, {});
    QWidget &queue = GetDICOMSendQueueWindow(*Module);
    for (const char *state : {"new", "left open beside an earlier query window"}) {
        SCOPED_TRACE(state);
        Reopen();
        // Qt applies a change of modality when a window is shown, so the window that Reopen has
        // already shown must be hidden first.
        Query->hide();
        Query->setModal(true);
        Query->show();
        films.ShowDICOMPrintForm();
        EXPECT_TRUE(takesClicks(films.Form()));
        BringToFront(queue);
        EXPECT_TRUE(takesClicks(queue));
    }
    // The two windows must not depend on the query window: when it is destroyed they stay visible
    // and still take clicks.
    Query.reset();
    EXPECT_TRUE(films.Form().isVisible() && takesClicks(films.Form()));
    EXPECT_TRUE(queue.isVisible() && takesClicks(queue));
}

TEST_F(QueryRetrieve, TakesPackedImages)
{
    // With C-GET the images come over the association that the window itself has opened, so it
    // must have offered a transfer syntax in which the archive can send this one.
    Choose("get");
    Ask("Щукин Пётр 3");
    Press("Получение");
    EXPECT_TRUE(WaitFor("загружены")) << Text("Status").toStdString();
}

TEST_F(QueryRetrieve, SaysThatAnImageIsMissing)
{
    LoseAnImageOfPatient1();
    for (const char *protocol : {"get", "move"}) {
        SCOPED_TRACE(protocol);
        Choose(protocol);
        Ask("Щукин Пётр 1");
        QString message;
        // Armed anew in each pass and before the button is pressed, since one call catches one
        // message.
        ExpectMessage(message);
        Press("Получение");
        ASSERT_TRUE(WaitFor("ошибка")) << Text("Status").toStdString();
        // Waited for separately because the status may change before the dialog is up.
        ASSERT_TRUE(QTest::qWaitFor([&] { return !message.isEmpty(); }));
        EXPECT_TRUE(message.contains("Не передано изображений: 1.")) << message.toStdString();
        Press("Изображения");
        Window = Viewers().back();
        // Two of the three images have come and can still be viewed. The notice then names the
        // patient, whereas for a whole study it is empty.
        EXPECT_EQ(Frame().Images().Count(), 2);
        EXPECT_TRUE(Notice().contains("Щукин Пётр 1")) << Notice().toStdString();
        delete Window;
    }
}

TEST_F(QueryRetrieve, TheHostCanCloseTheViewerWhileItIsFilled)
{
    LoseAnImageOfPatient1();
    Choose("get");
    Ask("Щукин Пётр 1");
    QString message;
    ExpectMessage(message);
    Press("Получение");
    ASSERT_TRUE(QTest::qWaitFor([&] { return !message.isEmpty(); }, 20000));
    const QString folder = OwnStudyImagesFolder() + "/1.2.3.1.1/";
    const QStringList images = QDir(folder).entryList({"*.dcm"});
    ASSERT_EQ(images.size(), 2);
    // Cuts one of the two images short so that the viewer stumbles over it while it is being
    // filled. The error dialog that follows holds the filling at a point where the host can step
    // in.
    QFile::resize(folder + images[0], 400);
    bool isAsked = false;
    WhenTold([&isAsked](QWidget &error) {
        isAsked = true;
        // The click is put off by 100 ms so that the host's request to close is handled while the
        // dialog is still open. The dialog is the timer's context: if it is destroyed earlier, the
        // click is dropped.
        QTimer::singleShot(100, &error, [&error] { Click(error, "OK"); });
        BroadcastToForms(WM_MODULE_NOTIFY, meCloseProtocol, TProtocolID{5, 7});
    });
    Press("Изображения");
    EXPECT_TRUE(isAsked);
    // Polled, since the viewer need not be gone at the moment when the button's click returns.
    EXPECT_TRUE(QTest::qWaitFor([] { return Viewers().empty(); }));
}

TEST_F(QueryRetrieve, SaysWhyAnArchiveRefuses)
{
    Ask("Щукин Пётр 2");
    // Changed after the query, so there is a study to fetch. The archive's host table knows VIEWER
    // alone, so it cannot tell where to send images for STRANGER and answers the C-MOVE with
    // status A801, move destination unknown.
    Query->findChild<QLineEdit *>("AETitle")->setText("STRANGER");
    QString message;
    ExpectMessage(message);
    Press("Получение");
    ASSERT_TRUE(WaitFor("ошибка"));
    ASSERT_TRUE(QTest::qWaitFor([&] { return !message.isEmpty(); }));
    EXPECT_TRUE(message.startsWith("Ошибка C_MOVE: Ошибка запроса C_MOVE \"a801\"."))
        << message.toStdString();
}

TEST_F(QueryRetrieve, ClosesWhileAnArchiveIsSilent)
{
    // The default archive supplies the row; the silent server is chosen afterwards, so that the
    // retrieval is what hangs.
    Ask("Щукин Пётр 2");
    Choose("silent");
    Press("Получение");
    EXPECT_TRUE(WaitFor("запрос"));
    QString message;
    ExpectMessage(message);
    Press("Изображения");
    // Compared without waiting: the dialog is handled inside the click, so the text is there when
    // Press returns.
    EXPECT_EQ(message, "Загрузка изображений не завершена. Подождите.");
    // A query to the silent server is now started as well. Reopen then destroys the window in that
    // state, and the new window must be able to take the port and ask the default archive.
    Press("Запрос");
    Reopen();
    Ask("Щукин Пётр 2");
    EXPECT_EQ(Studies().RecordCount(), 1);
}

TEST_F(QueryRetrieve, TakesImagesThatArriveByThemselves)
{
    Ask("Щукин Пётр 2");
    const auto sender = ConnectionTo(LocalPort);
    // On a thread of its own: the window has its say before the answer.
    const auto send = [&](TDicomAttributes &image) {
        // C_STORAGE blocks until the window has answered, and the window needs this thread's event
        // loop to do so. A future made by std::async waits for its thread when destroyed, so the
        // captured references stay valid.
        const auto sent = std::async(std::launch::async, [&] { return sender->C_STORAGE(image); });
        EXPECT_TRUE(QTest::qWaitFor([&] { return sent.wait_for(0s) == std::future_status::ready; }, 20000));
        return sender->GetState();
    };
    TDicomDataset image;
    image.LoadFromFile(MakeFile("pushed.dcm", 2), false);
    EXPECT_EQ(send(image.Attributes()), 0);
    // As long as the sender's association is open more images may follow, so the study counts as
    // arriving. Disconnect is what turns it into a loaded one.
    EXPECT_TRUE(WaitFor("идет загрузка"));
    Ask("Щукин Пётр 2");
    EXPECT_EQ(Text("Status"), "идет загрузка");
    EXPECT_EQ(Folders(), QStringList("1.2.3.2.2")) << "a query deleted what was arriving";
    sender->Disconnect();
    EXPECT_TRUE(WaitFor("загружены"));

    // An instance UID that would lead out of the study's folder if it were used in a file name.
    // The window must refuse the image with status A700 and tell the user. The connection opens a
    // new association by itself after the Disconnect above.
    image.Attributes().AddVariant(0x0008, 0x0018, "../../evil");
    QString message;
    ExpectMessage(message);
    EXPECT_EQ(send(image.Attributes()), 0xA700);
    sender->Disconnect();
    EXPECT_TRUE(WaitFor("ошибка"));
    ASSERT_TRUE(QTest::qWaitFor([&] { return !message.isEmpty(); }));
    EXPECT_TRUE(message.startsWith("Ошибка импорта изображения.")) << message.toStdString();
}

TEST_F(QueryRetrieve, SaysWhatIsWrongInRussian)
{
    constexpr int secondaryCapture = 0x101B;
    QString message;
    ExpectMessage(message);
    const auto sent = std::async(std::launch::async, [this] {
        const auto sender = ConnectionTo(LocalPort);
        sender->addPresentationContext(secondaryCapture);
        sender->OpenAssociation();
        // A store command that declares it has no data set, and none is sent. The message is
        // complete as far as the protocol goes, but there is no image in it.
        const auto store = createStoreRequest(1, secondaryCapture, 0, "1.2.3", {}, {});
        store->AddVariant(0x0000, ceDataSetType, NoDataSet);
        EXPECT_TRUE(sender->SendNextCommand(sender->Association().getPresentationContext(secondaryCapture),
                                            *store, nullptr));
    });
    EXPECT_TRUE(QTest::qWaitFor([&] { return !message.isEmpty(); }, 20000));
    EXPECT_TRUE(message.contains("без изображения")) << message.toStdString();
}

TEST_F(QueryRetrieve, TakesAnImageWhoseIconWasLeftPacked)
{
    // As an archive sends it that has unpacked the image alone.
    class TWithPackedIcon : public TDatasetSource {
    public:
        explicit TWithPackedIcon(const QString &fileName) { FImage.LoadFromFile(fileName, false); }
        TByteStream &Encode(int syntax) override
        {
            // Twenty plain bytes hold the place of the packed icon and are found again after the
            // data set is written. Together with their 4-byte length field that makes 24 bytes,
            // exactly as many as the packed ones, so lengths written for enclosing items stay
            // right.
            const std::string plain(20, 'i');
            const auto packed = QByteArray::fromHex("ffffffff feff00e004000000 ffd8ffd9 feffdde000000000");
            TDicomAttributes &icon = FImage.Attributes().Add(0x0088, 0x0200).AddItem();
            const std::vector<std::uint8_t> pixels(plain.begin(), plain.end());
            icon.Add(0x7FE0, 0x0010)
                .AddFrame(std::make_unique<TDicomImageData>(syntax, TByteBuffer::CopyOf(pixels)));
            TStringStreamKIV whole;
            FImage.Attributes().Write(whole, syntax);
            std::string bytes = whole.DataString();
            bytes.replace(bytes.find(plain) - 4, 4 + plain.size(), packed.toStdString()); // with its length
            FData.Write(bytes.data(), bytes.size());
            // The sender reads from the returned stream, so it must stand at its start. The stream
            // is a member because the reference outlives this call.
            FData.SetPosition(0);
            return FData;
        }
        // Accepts each syntax, so the sender can take whichever one was negotiated and pass it to
        // Encode.
        bool IsStoredIn(int) const override { return true; }
        TSOPIdentity Identity() const override { return SOPIdentityOf(FImage.Attributes()); }

    private:
        TDicomDataset FImage;
        TPDUStream FData;
    } sent(MakeFile("pushed.dcm", 2));

    Ask("Щукин Пётр 2");
    const auto sending = std::async(std::launch::async, [&] {
        const auto sender = ConnectionTo(LocalPort);
        EXPECT_TRUE(sender->C_STORAGE(sent));
        EXPECT_EQ(sender->GetState(), 0);
    });
    ASSERT_TRUE(WaitFor("загружены"));
    // Loading the stored file shows that the image itself is still readable beside the odd icon.
    TIsobr image;
    image.LoadFromFileDicom(OwnStudyImagesFolder() + '/' + StudyImageFile("1.2.3.2.2", "1.2.3.2.1.1"));
    EXPECT_EQ(image.Width(), 16);
}

TEST_F(QueryRetrieve, ADamagedImageSpoilsNoOtherStudy)
{
    Ask("Щукин");
    ASSERT_EQ(Studies().RecordCount(), 3);
    // One association carries a good image of patient 3, then a damaged and a good one of patient
    // 2. The good one that follows must not hide the error, and patient 3 must not inherit it.
    const auto sent = std::async(std::launch::async, [this] {
        const auto sender = ConnectionTo(LocalPort);
        EXPECT_TRUE(sender->C_STORAGE(MakeFile("whole.dcm", 3)));
        TCutOffImage damaged(MakeFile("damaged.dcm", 2, 2));
        EXPECT_TRUE(sender->C_STORAGE(damaged));
        EXPECT_NE(sender->GetState(), 0);
        EXPECT_TRUE(sender->C_STORAGE(MakeFile("other.dcm", 2)));
    });
    const auto statuses = [this] {
        QStringList texts;
        // Sorted afterwards, so the order of rows does not matter. Patient 1 was sent nothing and
        // has an empty status, hence the "1 " with nothing before the comma in the expected text.
        Studies().WithEachRecord([&] { texts += Text("PatientID") + ' ' + Text("Status"); });
        texts.sort();
        return texts.join(", ");
    };
    EXPECT_TRUE(QTest::qWaitFor([&] { return statuses() == "1 , 2 ошибка, 3 загружены"; }, 20000))
        << statuses().toStdString();
}

TEST_F(QueryRetrieve, OpensWhatCameWithTwoIDsOfAPatient)
{
    Ask("Щукин Пётр 2");
    const auto sent = std::async(std::launch::async, [this] {
        const auto sender = ConnectionTo(LocalPort);
        int number = 0;
        // Two images of the same study, the second under another patient ID. Opening the study
        // must name both IDs in a message and still show both images in one viewer.
        for (const char *patientID : {"2", "2-OLD"}) {
            TDicomDataset image;
            image.LoadFromFile(MakeFile("pushed.dcm", 2, ++number), false);
            image.Attributes().AddVariant(0x0010, 0x0020, patientID);
            EXPECT_TRUE(sender->C_STORAGE(image.Attributes()));
        }
    });
    ASSERT_TRUE(WaitFor("загружены"));
    QString message;
    ExpectMessage(message);
    Press("Изображения");
    EXPECT_TRUE(message.contains("\"2\"") && message.contains("\"2-OLD\"")) << message.toStdString();
    Window = Viewers().back();
    EXPECT_EQ(Frame().Images().Count(), 2);
    delete Window;
}

namespace {

// What a scripted archive does with the two images of its only study.
struct TMisdeeds {
    std::string PatientID = "NEW"; // in the images; the archive lists "NEW"
    // Written over the identifiers of the second image. The defaults equal what the made file
    // already has, so they change nothing.
    std::string SecondUID = "1.2.3.9.1.2", SecondStudy = "1.2.3.9";
    bool HasLostSecond = false;
    bool BreaksOff = false;           // in the middle of the second image
    bool HasOwnAssociations = false;  // for each image
    // All zero unless a test sets them. An archive that reports success without counting is still
    // believed if nothing else is wrong.
    TSuboperations Counts{};          // that it reports with its success
    bool SearchesByAccession = false; // when a C-GET has one: an empty one finds a stranger's study
};

// Puts a scripted peer in place of the real archive. A test stores a TMisdeeds, Serve and its
// helpers read it while they answer the window, and the window's status and messages show how it
// judged the outcome. The server captions are the same as in the base, so Choose works unchanged.
class ScriptedArchive : public QueryRetrieve {
protected:
    ScriptedArchive()
    {
        Host = std::make_shared<TTestHost>(QString(R"(
            insert into DICOM_SERVERS values (1, 'SCRIPT', 'get', 'localhost', %1, 1);
            insert into DICOM_SERVERS values (2, 'SCRIPT', 'move', 'localhost', %1, 0);)")
                                               .arg(FPeer.LocalPort()));
        // The base has already opened a window on its own module. It must be gone before emplace
        // destroys that module.
        Query.reset();
        Module.emplace(Host);
        Reopen();
        // Reads and closes every message.
        QObject::connect(&FReader, &QTimer::timeout, [this] {
            // The timer also fires inside the event loop of a modal dialog, so messages are closed
            // while a click is still waiting for them. Tests of this fixture therefore look into
            // Messages and have no need of ExpectMessage.
            if (auto *const form = dynamic_cast<TMessageForm *>(QApplication::activeModalWidget())) {
                Messages += form->Message->text();
                Click(*form, "OK");
            }
        });
        FReader.start(1);
    }
    // The members of this class, the peer among them, are destroyed before the base destructor
    // runs. The window still talks to the peer, so it must be closed here.
    ~ScriptedArchive() override { Query.reset(); }

    // The misdeeds are set before the button is pressed, because the peer reads them as requests
    // arrive. The awaited status should differ from the one the row already shows, or the wait may
    // end before anything has happened; the tests alternate error and success.
    void Retrieve(const TMisdeeds &misdeeds, const QString &status)
    {
        Misdeeds = misdeeds;
        Press("Получение");
        // Both states may last for a moment only.
        EXPECT_TRUE(QTest::qWaitFor([&] { return Text("Status") == status; }, 20000))
            << Text("Status").toStdString() << Messages.join('\n').toStdString();
    }

    TMisdeeds Misdeeds;
    std::string StudyUID = "1.2.3.9";
    QStringList Messages;

private:
    // Answers one request. A find gets one study and then a final response, a get has the images
    // sent over the same association, and anything else is treated as a move, with the images sent
    // to the window's own server. The counts in the last response come from the script, not from
    // what was really sent.
    void Serve(TAssociation &association, const TDicomAttributes &request)
    {
        const int id = getMessageID(request);
        if (getCommandField(request) == cfFindRequest) {
            TDicomAttributes study;
            study.AddVariant(0x0008, 0x0052, "STUDY");
            study.AddVariant(0x0010, 0x0020, "NEW");
            study.AddVariant(0x0020, 0x000D, StudyUID);
            TScriptedPeer::Answer(association, createFindResponse(id, 0, true, StatusPending), &study);
            TScriptedPeer::Answer(association, createFindResponse(id, 0, false, 0));
        } else if (getCommandField(request) == cfGetRequest) {
            // Plays an archive that takes an empty accession number for a search key: if the C-GET
            // contains that element at all, the second image comes from a different study.
            if (Misdeeds.SearchesByAccession && association.ReceiveDatasets().at(0)->GetItem(0x0008, 0x0050))
                Misdeeds.SecondStudy = "1.2.3.10";
            for (const int number : {1, 2}) {
                if (number == 2 && Misdeeds.HasLostSecond)
                    break;
                const auto image = Image(number);
                const auto store = createStoreRequest(number, SecondaryCapture, 0, image->ImageUID(), {}, {});
                if (!association.SendDataPduBySOP(SecondaryCapture, *store, &image->Attributes()))
                    throw std::runtime_error(association.ErrorMsg);
                // Reads until the window's answer to the store is complete, since the next image
                // must not be sent before that. Its status is not looked at, so a refusal by the
                // window does not alter the counts reported below.
                while (!association.ReceiveDataPdu(association.ReadPduType()))
                    ;
            }
            TScriptedPeer::Answer(association, createGetResponse(id, 0, false, 0, Misdeeds.Counts));
        } else {
            Move();
            TScriptedPeer::Answer(association, createMoveResponse(id, 0, false, 0, Misdeeds.Counts));
        }
    }
    // Sends the images as the suboperations of a C-MOVE. Disconnecting after the first makes the
    // second travel in a new association, as from an archive that opens one for each image.
    void Move() const
    {
        const auto connection = ConnectionTo(LocalPort);
        EXPECT_TRUE(connection->C_STORAGE(Image(1)->Attributes()));
        if (Misdeeds.HasOwnAssociations)
            connection->Disconnect();
        if (Misdeeds.HasLostSecond)
            return;
        if (!Misdeeds.BreaksOff) {
            EXPECT_TRUE(connection->C_STORAGE(Image(2)->Attributes()));
            return;
        }
        // No C_STORAGE follows that would open the association, so it is opened by hand. The cast
        // yields null if the answer is anything but an acceptance.
        if (Misdeeds.HasOwnAssociations) {
            EXPECT_TRUE(dynamic_cast<const TAcknowledge *>(&connection->OpenAssociation()));
        }
        // The command announces a data set, but none follows and the association is aborted. The
        // window is left with a second image that has begun and never ends.
        const auto store = createStoreRequest(7, SecondaryCapture, 0, "1.2.3.9.1.2", {}, {});
        TDicomAttributes *const nothing = nullptr;
        EXPECT_TRUE(connection->Association().SendDataPduBySOP(SecondaryCapture, *store, nothing));
        connection->Association().sendAbort(0, 0);
    }
    // Loads the file afresh on each call and then overwrites the identifiers, so the misdeeds of
    // one retrieval leave no trace in the next.
    std::unique_ptr<TDicomDataset> Image(int number) const
    {
        auto image = std::make_unique<TDicomDataset>();
        image->LoadFromFile(FFiles.filePath(QString::number(number)), true);
        image->Attributes().AddVariant(0x0010, 0x0020, Misdeeds.PatientID);
        if (number == 2) {
            image->Attributes().AddVariant(0x0008, 0x0018, Misdeeds.SecondUID);
            image->Attributes().AddVariant(0x0020, 0x000D, Misdeeds.SecondStudy);
        }
        return image;
    }
    QString MakeFiles() const
    {
        for (const int number : {1, 2})
            QFile::copy(MakeFile("made.dcm", 9, number), FFiles.filePath(QString::number(number)));
        return FFiles.path();
    }

    static constexpr int SecondaryCapture = 0x101B;
    // FMade has no other use than to have both files in place, named 1 and 2, after the folder
    // exists and before the peer can be asked for them.
    const QTemporaryDir FFiles;
    const QString FMade = MakeFiles();
    QTimer FReader;
    const TScriptedPeer FPeer{
        [this](TAssociation &association, const TDicomAttributes &request) { Serve(association, request); }};
};

} // namespace

TEST_F(ScriptedArchive, OnlyAWholeStudyIsCalledLoaded)
{
    // Each case leaves a reason to doubt the study although the archive reports success or just
    // breaks off. Two images are sent unless the case breaks off: one remaining, one failed or
    // three completed contradicts that. With one completed and none failed, the refused second
    // image is known to the window alone.
    const struct {
        const char *Name, *Protocol;
        TMisdeeds Misdeeds;
    } cases[] = {
        {"an image that we refuse", "move", {.SecondUID = "../../evil"}},
        {"an image that we refuse", "get", {.SecondUID = "../../evil"}},
        {"an image that we refuse and nobody counts",
         "get",
         {.SecondUID = "../../evil", .Counts = {.Completed = 1}}},
        {"an image of another study", "get", {.SecondStudy = "1.2.3.10", .Counts = {.Completed = 2}}},
        {"success with a rest", "move", {.Counts = {.Remaining = 1, .Completed = 2}}},
        {"success with a rest", "get", {.Counts = {.Remaining = 1, .Completed = 2}}},
        {"breaks off in mid-image", "move", {.BreaksOff = true}},
        {"breaks off in an association of its own", "move", {.BreaksOff = true, .HasOwnAssociations = true}},
        {"success with a failure", "move", {.Counts = {.Completed = 2, .Failed = 1}}},
        {"success with a failure", "get", {.Counts = {.Completed = 2, .Failed = 1}}},
        {"more than have come", "move", {.Counts = {.Completed = 3}}},
        {"more than have come", "get", {.Counts = {.Completed = 3}}},
    };
    Ask("");
    ASSERT_EQ(Studies().RecordCount(), 1);
    for (const auto &[name, protocol, misdeeds] : cases) {
        SCOPED_TRACE(std::string(name) + ", " + protocol);
        Choose(protocol);
        Messages.clear();
        Retrieve(misdeeds, "ошибка");
        EXPECT_TRUE(QTest::qWaitFor([&] { return !Messages.isEmpty(); }));
        // A proper retrieval after each failure shows that an error does not stick to the study.
        // It also takes the row off the error status, so the next case cannot pass on the old one.
        Retrieve({}, "загружены"); // what can still come does
    }
}

TEST_F(ScriptedArchive, AStudyThatCannotBeAskedForIsNotPassedOverSilently)
{
    // Not a UID of digits and dots. The user must get a message, and the status stays empty
    // because no retrieval was begun.
    StudyUID = "ANON-1";
    Choose("get");
    Ask({});
    Press("Получение");
    EXPECT_TRUE(QTest::qWaitFor([&] { return !Messages.isEmpty(); }));
    EXPECT_EQ(Text("Status"), "");
}

TEST_F(ScriptedArchive, AStudyIsNotAskedForByAnEmptyAccessionNumber)
{
    Choose("get");
    Ask({});
    Retrieve({.SearchesByAccession = true}, "загружены");
}

TEST_F(ScriptedArchive, WhatTheArchiveHasRemovedGoes)
{
    for (const char *protocol : {"get", "move"}) {
        SCOPED_TRACE(protocol);
        Choose(protocol);
        Ask("");
        const auto files = [] { return ListFiles(OwnStudyImagesFolder() + "/1.2.3.9.NEW", "*.dcm").size(); };
        Retrieve({}, "загружены");
        EXPECT_EQ(files(), 2);
        // The archive sends one image and admits one failure. Nothing proves that the second was
        // removed, so both earlier files are kept.
        Retrieve({.HasLostSecond = true, .Counts = {.Completed = 1, .Failed = 1}}, "ошибка");
        EXPECT_EQ(files(), 2) << "it may still be there";
        // Now one image comes with success and no failure, which means that the archive has no
        // more. The file of the second must go, leaving one of two.
        Retrieve({.HasLostSecond = true}, "загружены");
        EXPECT_EQ(files(), 1);
    }
}

TEST_F(ScriptedArchive, ImagesOfAMergedPatientCanBeOpened)
{
    for (const char *protocol : {"get", "move"}) {
        SCOPED_TRACE(protocol);
        Choose(protocol);
        Ask("");
        Messages.clear();
        // The archive lists the study under NEW while its images still say OLD. The folder follows
        // the ID in the images, the user is told of both, and the study can be opened all the
        // same.
        Retrieve({.PatientID = "OLD"}, "загружены");
        ASSERT_TRUE(QTest::qWaitFor([&] { return !Messages.isEmpty(); }));
        EXPECT_TRUE(Messages[0].contains("\"NEW\"") && Messages[0].contains("\"OLD\""))
            << Messages[0].toStdString();
        EXPECT_EQ(Folders(), QStringList("1.2.3.9.OLD"));
        Press("Изображения");
        Window = Viewers().back();
        EXPECT_EQ(Frame().Images().Count(), 2);
        delete Window;
    }
}

TEST_F(QueryRetrieve, GetsStudiesOfSeveralCodingsWhole)
{
    const auto archive = ConnectionTo(FArchive.Port());
    archive->CalledTitle = "ARCHIVE";
    // Adds a fourth image, packed, to three plain ones of the same study. A presentation context
    // settles on one transfer syntax, so a single context cannot carry both kinds over the
    // association of a C-GET.
    archive->SetTransferSyntax(std::array{int{tsJpegLosslessSV1}});
    ASSERT_TRUE(archive->C_STORAGE(MakeFile("packed.dcm", 1, 4)));
    archive->Disconnect();
    Choose("get");
    Ask("Щукин Пётр 1");
    Press("Получение");
    EXPECT_TRUE(WaitFor("загружены")) << Text("Status").toStdString();
    EXPECT_EQ(ListFiles(OwnStudyImagesFolder() + "/1.2.3.1.1", "*.dcm").size(), 4);
}

TEST_F(QueryRetrieve, OneMessageCountsTheImagesThatNobodyCouldTake)
{
    constexpr int count = 30;
    TDicomDataset image;
    image.LoadFromFile(MakeFile("pushed.dcm", 2), true);
    image.Attributes().AddVariant(0x0020, 0x000D, "../evil");
    // Thirty associations with one refused image each. The future is declared after the image and
    // so is destroyed first, which keeps the image alive until the thread has ended.
    const auto sent = std::async(std::launch::async, [&] {
        for (int i = 0; i < count; ++i) {
            const auto sender = ConnectionTo(LocalPort);
            EXPECT_TRUE(sender->C_STORAGE(image.Attributes()));
            EXPECT_EQ(sender->GetState(), 0xA700);
        }
    });
    const auto messages = [] {
        QStringList texts;
        for (const QWidget *widget : QApplication::topLevelWidgets())
            if (const auto *form = dynamic_cast<const TMessageForm *>(widget); form && form->isVisible())
                texts += form->Message->text();
        return texts.join("; ");
    };
    // The open dialog is brought up to date as refusals come in: the import error stands there
    // once and the total at the end grows to 30.
    const QString counted = QString("Всего не записано изображений: %1.").arg(count);
    EXPECT_TRUE(QTest::qWaitFor([&] { return messages().endsWith(counted); }, 20000))
        << messages().toStdString();
    EXPECT_EQ(messages().count("Ошибка импорта изображения."), 1);
    Click(*QApplication::activeModalWidget(), "OK");
    // No further dialog may be waiting behind the closed one.
    EXPECT_EQ(messages(), "");
}

TEST(StudyFolders, NamesAreMadeOfWhatIsSafe)
{
    // The name is the UID, a dot and the patient ID without characters that are not allowed:
    // AB-12/3 becomes AB123. If nothing is left of the ID, 0 stands for it, so the Cyrillic name
    // and the empty ID give the same folder. A UID with other characters, an empty one or one over
    // the DICOM limit of 64 characters gives an empty name.
    const struct {
        QString UID, PatientID, Name;
    } cases[] = {{"1.2.3", "AB-12/3", "1.2.3.AB123"},
                 {"1.2.3", "Иванов", "1.2.3.0"},
                 {"1.2.3", "..\\é_1", "1.2.3.é_1"},
                 {"1.2.3", "", "1.2.3.0"},
                 {"../1", "1", ""},
                 {"", "1", ""},
                 {QString(65, '1'), "1", ""}};
    for (const auto &[uid, patientID, name] : cases)
        EXPECT_EQ(StudyFolderName(uid, patientID), name);
}

TEST(StudyFolders, ASettingNeverNamesTheProgramsOwnFolders)
{
    const QTemporaryDir root;
    const QString program = root.filePath("program");
    QDir().mkpath(program);
    // Makes the temporary folder count as the program's. It is unset at the end so that later
    // tests do not see it.
    qputenv(kProgramFolderVariable, program.toUtf8());
    // Settings are relative to the program's folder, even with a leading backslash. An empty one,
    // or one that leads to that folder itself or to its parent, falls back to DicomQRImg, since
    // study folders are deleted there; a named folder beside the program is accepted.
    for (const auto &[setting, folder] : {std::pair{"", "program/DicomQRImg"},
                                          {"\\", "program/DicomQRImg"},
                                          {"..\\", "program/DicomQRImg"},
                                          {"..\\Images", "Images"},
                                          {"\\Here", "program/Here"}}) {
        QFile file(program + "/dicomqr.ini");
        file.open(QIODevice::WriteOnly | QIODevice::Truncate);
        file.write(QByteArray("[DicomSRVLocal]\nPathFilesImages=") + setting + '\n');
        file.close();
        EXPECT_EQ(StudyImagesFolder(), root.filePath(folder)) << setting;
    }
    qunsetenv(kProgramFolderVariable);
}

TEST(StudyFolders, AnotherProgramDeletesOnlyWhatADeadOneHasLeft)
{
    const QTemporaryDir program;
    qputenv(kProgramFolderVariable, program.path().toUtf8());
    // Two process folders under the same root: the one this process holds, and one whose name
    // belongs to no running program.
    const QString own = OwnStudyImagesFolder(), dead = StudyImagesFolder() + "/image_viewer-dead/1.2.3.1";
    for (const QString &folder : {own + "/1.2.3.1", dead})
        QDir().mkpath(folder);
    {
        // Stands for a second program that starts meanwhile. It must get a path of its own, clear
        // away the dead folder and leave ours alone; the scope ends it, after which our path must
        // still be the same.
        const TProcessFolder other(StudyImagesFolder());
        EXPECT_NE(other.Path(), own);
        EXPECT_TRUE(QFile::exists(own + "/1.2.3.1"));
        EXPECT_FALSE(QFile::exists(dead));
    }
    EXPECT_EQ(OwnStudyImagesFolder(), own);
    qunsetenv(kProgramFolderVariable);
}

TEST(StudyQuery, AsksInUnicodeForARangeOfDays)
{
    const auto query = BuildStudyQuery(
        {std::pair{EncodeDate(2020, 1, 2), EncodeDate(2020, 3, 4)}, " Щукин  Пётр", "", "7", {"CT", "MR"}});
    // The query is written out and searched as raw bytes, which checks what goes over the wire.
    // The literals are UTF-8, and ISO_IR 192 is the DICOM name for that encoding.
    TMemoryStream stream;
    query->Write(stream, tsImplicitLittle);
    stream.SetPosition(0);
    const TByteBuffer bytes = stream.ReadBuffer(static_cast<std::uint64_t>(stream.Size()));
    const std::string sent(reinterpret_cast<const char *>(bytes.Data()), bytes.Size());
    // The outer space of the typed name is dropped, the gap between the words becomes "?", which
    // matches any one separator, and "*" allows for more at the end. The modalities are joined by
    // a backslash, the DICOM separator of multiple values.
    for (const char *text : {"ISO_IR 192", "20200102-20200304", "Щукин?Пётр*", "7*", "CT\\MR"})
        EXPECT_NE(sent.find(text), std::string::npos) << text;
}
