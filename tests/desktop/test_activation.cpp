/*
 * Checks on a real desktop which window is active after others are opened, raised or closed. One
 * test hands the activation to a plain edit and back to the viewer. The longest opens two stored
 * studies from the modal query window by true clicks, while a timer answers the message that the
 * first of them brings up. Between them a small test guards what such clicks rest on.
 */
#include "desktop/real_input.h"
#include "foundation/controls/grid/db_grid.h"
#include "foundation/message_dialog.h"
#include "network/socket/socket.h"
#include "viewer/exchange/query/query_retrieve_window.h"
#include "viewer/exchange/query/study_folders.h"
#include "viewer/exchange_window.h"

#include <QLineEdit>
#include <QPushButton>
#include <QTimer>

namespace {

class Activation : public ExchangeWindow {};

} // namespace

TEST_F(Activation, KeysReachTheWindowThatWasActivatedLast)
{
    Open(3);
    WaitForImages();
    ASSERT_TRUE(QTest::qWaitForWindowActive(Window));
    QLineEdit other;
    other.show();
    other.activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&other));
    EXPECT_FALSE(Window->isActiveWindow());

    Window->activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(Window));
    EXPECT_TRUE(Window->isAncestorOf(QApplication::focusWidget()));
}

TEST_F(Activation, APixelOfAWindowIsOneOfTheScreen)
{
    Open(3);
    // The tests give positions in Qt's coordinates and xdotool takes them as pixels of the screen.
    // With a ratio of 2, a click meant for x = 100 would land at half the way.
    EXPECT_EQ(Window->devicePixelRatio(), 1);
}

TEST_F(Activation, RetrievedStudiesOpenInFrontOfTheQueryWindow)
{
    const QString folder = OwnStudyImagesFolder();
    const auto addImage = [&](const QString &study, int number) {
        const QString name = QString("%1/%2/%3.dcm").arg(folder, study, QString::number(number));
        QFile::rename(MakeFile("image.dcm", 1, number), name);
        return name;
    };
    const QString withMessage = "1.2.3.1.1", withProgress = "1.2.3.1.2";
    for (const QString &study : {withMessage, withProgress})
        QDir().mkpath(folder + '/' + study);
    // The only image of the first study is left with 400 bytes, and the one message counted below
    // belongs to this study. The second has 200 whole images, which take a while to load.
    QFile::resize(addImage(withMessage, 1), 400);
    for (int i = 1; i <= 200; ++i)
        addImage(withProgress, i);

    TQWSock reserved; // bound but not listening: the window's server can take its port
    ASSERT_TRUE(reserved.Listen({.ConnectionLess = true}));
    SaveQuerySettings({reserved.LocalPort(), "VIEWER", {}});
    TfrmAnalisIsobrQueryRetrieve query(DataModule);
    query.setModal(true);
    query.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&query));
    TkivClientDataSet &studies = *query.findChild<ThxDBGrid *>()->DataSet();
    int messages = 0;
    QTimer reader;
    reader.callOnTimeout([&messages] {
        auto *const message = dynamic_cast<TMessageForm *>(QApplication::activeModalWidget());
        // A message that is shown but not active is neither counted nor accepted, so one that
        // opens behind another window doesn't pass for a good one.
        if (!message || !message->isActiveWindow())
            return;
        ++messages;
        message->accept();
    });
    reader.start(100);
    for (const QString &study : {withMessage, withProgress}) {
        SCOPED_TRACE(study.toStdString());
        studies.EmptyDataSet();
        studies.TakeStoredRecord(0, {{"Folder", study}});
        for (const QPushButton *button : query.findChildren<QPushButton *>())
            if (button->text() == "Изображения")
                RealInput::Click(*button);
        for (QWidget *widget : QApplication::topLevelWidgets())
            if (auto *viewer = dynamic_cast<TfrmAnalisIsobr *>(widget))
                Window = viewer;
        ASSERT_TRUE(Window);
        EXPECT_TRUE(RealInput::WaitFor([this] { return Window->isActiveWindow(); }));
        // Still 1 after the second study, as that one must load without a message.
        EXPECT_EQ(messages, 1);
        delete Window;
        // The next click needs the query window in front again, so the viewer is deleted and the
        // activation awaited first.
        ASSERT_TRUE(QTest::qWaitForWindowActive(&query));
    }
}
