#include "platform/window_hub.h"
#include "support/disc_writer.h"
#include "viewer/viewer_window.h"

#include <QAction>
#include <QMenu>
#include <QTimer>

namespace {

enum TMeanwhile { mwClosed, mwQuit, mwShownAgain };

// What the user is at gets in the way of a host that goes on by itself.
class Closing : public ViewerWindow, public testing::WithParamInterface<TMeanwhile> {
protected:
    void OpenIfGone()
    {
        if (Window)
            return;
        Open(2, raImageViewer, Protocols);
        WaitForImages();
    }
    QList<QAction *> Commands() const
    {
        QList<QAction *> commands = Window->findChildren<QAction *>();
        erase_if(commands, [](const QAction *action) { return action->isSeparator() || action->menu(); });
        return commands;
    }
    void Interfere()
    {
        Frame().ImageListChanged();
        if (GetParam() == mwQuit)
            QCoreApplication::quit();
        else
            Window->close();
        IsShownAgain =
            GetParam() == mwShownAgain && BroadcastToForms(WM_MODULE_NOTIFY, meShowProtocols, Protocols) != 0;
        EXPECT_TRUE(Window) << "its command goes on";
    }
    // Whether the user was asked something, which was cancelled.
    bool Execute(QAction &command)
    {
        bool interfered = false;
        QTimer host;
        QObject::connect(&host, &QTimer::timeout, [&] {
            if (QWidget *const menu = qobject_cast<QMenu *>(QApplication::activePopupWidget()))
                menu->close(); // nobody waits for it
            QWidget *const modal = QApplication::activeModalWidget();
            if (interfered && modal)
                modal->close(); // the command has more to say
            else if (modal || QApplication::activePopupWidget()) {
                interfered = true;
                Interfere();
            }
        });
        host.start(0);
        QTimer::singleShot(0, &command, [&] {
            command.trigger();
            QCoreApplication::processEvents();
            QCoreApplication::processEvents(); // errors are told from the event loop
            if (!interfered || GetParam() != mwQuit)
                QCoreApplication::exit();
        });
        QCoreApplication::exec();
        return interfered;
    }

    const TImagesProtocolIDList Protocols = {{0, 1, 1, ptDiagnost}};
    bool IsShownAgain = false; // as the host was answered
};

} // namespace

TEST_P(Closing, WaitsForTheCommandThatItCancels)
{
    const TDiscWriter writer; // one of the commands starts it
    int asking = 0;
    OpenIfGone();
    const auto count = Commands().size();
    for (qsizetype i = 0; i < count; ++i) {
        OpenIfGone();
        WaitForImages(); // some load them anew
        QAction &command = *Commands()[i];
        const std::string name = command.text().toStdString();
        if (!Execute(command))
            continue;
        ++asking;
        EXPECT_NE(QTest::qWaitFor([&] { return !Window; }, IsShownAgain ? 20 : 5000), IsShownAgain) << name;
    }
    EXPECT_GT(asking, 12);
}

INSTANTIATE_TEST_SUITE_P(Meanwhile, Closing, testing::Values(mwClosed, mwQuit, mwShownAgain));
