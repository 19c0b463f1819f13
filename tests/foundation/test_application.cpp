/*
 * Checks that exceptions thrown in event handlers end up in an error dialog instead of escaping
 * into Qt. A widget that fails on purpose gets events, the application object catches and queues
 * the errors, and ErrorsShown then runs the event loop, collects the message texts and closes the
 * dialogs.
 */
#include "support/dialog_answers.h"

#include "foundation/application.h"

#include <QCloseEvent>
#include <QLabel>

#include <gtest/gtest.h>

#include <stdexcept>

namespace {

class TFailingWidget : public QWidget {
public:
    void Fail() { throw std::runtime_error("Ошибка команды"); }

protected:
    void closeEvent(QCloseEvent *) override { throw std::runtime_error("Ошибка закрытия"); }
    void paintEvent(QPaintEvent *) override { throw std::runtime_error("Ошибка рисования"); }
    // Throws an int, which is no std::exception and has no text, so the dialog falls back to a
    // general message.
    void timerEvent(QTimerEvent *) override { throw 1; }
};

// The texts of the error dialogs that appear from what is in the event queue.
QStringList ErrorsShown()
{
    QStringList texts;
    // An open dialog runs its own event loop, so processEvents would not return by itself. The
    // timer also ticks in that loop, reads the message and presses OK.
    QTimer closer;
    QObject::connect(&closer, &QTimer::timeout, [&] {
        if (QWidget *dialog = QApplication::activeModalWidget()) {
            EXPECT_EQ(dialog->windowTitle(), QString("Ошибка"));
            texts += dialog->findChild<QLabel *>("Message")->text();
            Click(*dialog, "OK");
        }
    });
    closer.start(1);
    for (int i = 0; i < 3; ++i) // a posted handler fails in the first round, its report comes in the next
        QApplication::processEvents();
    return texts;
}

} // namespace

TEST(Application, ExceptionsOfEventHandlersReachTheErrorDialog)
{
    TFailingWidget widget;
    QCloseEvent closing; // Qt makes no copies of it, which an exception would leave behind
    QApplication::sendEvent(&widget, &closing);
    EXPECT_EQ(ErrorsShown(), QStringList{"Ошибка закрытия"});

    QTimerEvent timer(1);
    QApplication::sendEvent(&widget, &timer);
    EXPECT_EQ(ErrorsShown(), QStringList{"Неизвестная ошибка."});

    // A queued call throws later, from the event loop, and not here.
    QMetaObject::invokeMethod(
        &widget, [&widget] { widget.Fail(); }, Qt::QueuedConnection);
    EXPECT_EQ(ErrorsShown(), QStringList{"Ошибка команды"});
}

TEST(Application, AFailingPaintEventShowsOneDialog)
{
    TFailingWidget widget;
    widget.show();
    // Each of these repaints can throw, yet a single dialog may appear; one for every paint would
    // bury the user.
    for (int i = 0; i < 5; ++i) {
        widget.repaint();
        QApplication::sendPostedEvents(nullptr, QEvent::UpdateRequest);
    }
    EXPECT_EQ(ErrorsShown(), QStringList{"Ошибка рисования"});
}

TEST(Application, ConnectedHandlersReportAndLetTheSenderGoOn)
{
    QPushButton button;
    TFailingWidget widget;
    int calls = 0;
    bool checked = false;
    // The failing handler is connected first, so the counts below show that the later ones still
    // run.
    ConnectHandler(&button, &QPushButton::clicked, &widget, &TFailingWidget::Fail);
    ConnectHandler(&button, &QPushButton::clicked, &widget, [&] { ++calls; });
    ConnectHandler(&button, &QPushButton::clicked, &widget, [&](bool state) { checked = state; });
    button.setCheckable(true);
    button.click();
    // Checked before ErrorsShown, so the other handlers must have run within the click itself.
    EXPECT_EQ(calls, 1);
    EXPECT_TRUE(checked);
    EXPECT_EQ(ErrorsShown(), QStringList{"Ошибка команды"});
}
