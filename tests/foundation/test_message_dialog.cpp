/*
 * Tests message boxes, the input query and questions asked by worker threads. WhenAsked is given
 * the answer before the blocking call, or before the wait that lets a worker's question appear,
 * and plays the user once the dialog is open. For worker threads the main thread has to keep
 * showing dialogs while it waits, and a dialog may have to end because its thread is being
 * stopped.
 */
#include "support/dialog_answers.h"

#include "foundation/input_query.h"
#include "foundation/message_dialog.h"
#include "foundation/thread_message_dialog.h"

#include <QClipboard>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QTest>

#include <gtest/gtest.h>

namespace {

// Goes directly to the dialog, not to the focused child, so it is the dialog's own key handling
// that is tested.
void Press(QWidget &widget, int key, Qt::KeyboardModifiers modifiers = Qt::NoModifier)
{
    QKeyEvent event(QEvent::KeyPress, key, modifiers);
    QApplication::sendEvent(&widget, &event);
}

// Asks one question from the worker thread. The answer is atomic because the main thread reads it,
// and -1 stands for no answer yet.
class TAskingThread : public ThxThreadMessageDlg {
public:
    std::atomic<int> Answer = -1;

private:
    void Execute() override { Answer = hxMessageDlg("Продолжить?", mtError, {mbYes, mbCancel}); }
};

} // namespace

TEST(MessageDialog, ResultsOfButtonsKeysAndCloseBox)
{
    // The close box gives mrCancel even without a Cancel button. Escape picks Cancel if there is
    // one, else No, else a lone OK. Return takes Yes in the plain case, or the button named by
    // WithDefault.
    const struct {
        TMsgDlgButtons Buttons;
        std::function<void(QWidget &)> Answer;
        int Expected;
    } cases[] = {
        {{mbYes, mbNo}, [](QWidget &d) { Click(d, "No"); }, mrNo},
        {{mbYesToAll, mbNoToAll}, [](QWidget &d) { Click(d, "YesToAll"); }, mrYesToAll},
        {{mbYes, mbNo}, [](QWidget &d) { d.close(); }, mrCancel},
        {{mbYes, mbNo}, [](QWidget &d) { Press(d, Qt::Key_Escape); }, mrNo},
        {{mbCancel, mbNo, mbYes}, [](QWidget &d) { Press(d, Qt::Key_Escape); }, mrCancel},
        {{mbOK}, [](QWidget &d) { Press(d, Qt::Key_Escape); }, mrOk},
        {{mbYes, mbNo, mbCancel}, [](QWidget &d) { Press(d, Qt::Key_Return); }, mrYes},
        {TMsgDlgButtons{mbYes, mbNo}.WithDefault(mbNo), [](QWidget &d) { Press(d, Qt::Key_Return); }, mrNo},
        {{mbAbort, mbRetry},
         [](QWidget &d) {
             // Neither Abort nor Retry answers to Escape, so the dialog must still be open for
             // Return, which gives Retry.
             Press(d, Qt::Key_Escape);
             Press(d, Qt::Key_Return);
         },
         mrRetry},
        {{},
         [](QWidget &d) {
             // Without buttons both keys do nothing, and closing is the way out.
             Press(d, Qt::Key_Escape);
             Press(d, Qt::Key_Return);
             d.close();
         },
         mrCancel},
    };
    for (const auto &c : cases) {
        WhenAsked(c.Answer);
        // The pointer difference prints the index of the failing case.
        EXPECT_EQ(ShowMessageDlg("?", mtConfirmation, c.Buttons), c.Expected) << &c - cases;
    }
}

TEST(MessageDialog, CopiesItsTextsWithExactlyCtrlC)
{
    QGuiApplication::clipboard()->setText("old");
    const auto form = CreateMessageDlgForm("Удалить\r\"A&B\"?", mtConfirmation, {mbNo, mbYes});
    // An extra Shift makes it another shortcut, so the clipboard keeps its text. The group switch
    // flag below merely reflects the keyboard layout and must not get in the way.
    Press(*form, Qt::Key_C, Qt::ControlModifier | Qt::ShiftModifier);
    EXPECT_EQ(QGuiApplication::clipboard()->text(), QString("old"));
    Press(*form, Qt::Key_C, Qt::ControlModifier | Qt::GroupSwitchModifier);
    // The copy holds title, message and buttons between dividers. The lone CR comes out as CRLF,
    // the ampersand stays, and the buttons follow the dialog's order, Yes before No, not the order
    // they were passed in.
    const QString divider = QString(27, '-') + "\r\n";
    EXPECT_EQ(QGuiApplication::clipboard()->text(), divider + "Запрос\r\n" + divider
                                                        + "Удалить\r\n\"A&B\"?\r\n" + divider
                                                        + "Да   Нет   \r\n" + divider);
}

TEST(MessageDialog, EveryTextFitsWholeAndIsNeverTakenForMarkup)
{
    // Covers a tiny text, markup characters, long wrapped text, a long run without blanks to break
    // at, and 500 lines, more than a screen would normally hold.
    const QString texts[] = {"a", "<b>Иванов</b> &amp; Co", QString("слово ").repeated(300),
                             "/" + QString("папка").repeated(200) + " конец",
                             QString("строка\r\n").repeated(500)};
    const QSize screen = QGuiApplication::primaryScreen()->availableSize();
    for (const QString &text : texts) {
        const auto form = CreateMessageDlgForm(text, mtError, {mbOK});
        form->ensurePolished();
        EXPECT_LE(form->width(), screen.width());
        EXPECT_LE(form->height(), screen.height());
        // The height the text needs at the label's width must not exceed the label's height, or
        // lines would be cut off.
        EXPECT_LE(form->Message->heightForWidth(form->Message->width()), form->Message->height())
            << text.left(20).toStdString();
        EXPECT_EQ(form->Message->textFormat(), Qt::PlainText);
        // Line ends are brought to CRLF first, as the copied text uses them.
        EXPECT_TRUE(form->BuildCopyText().contains(QString(text).remove("\r").replace("\n", "\r\n")));
    }
}

TEST(InputQuery, ReplacesTheValueOnlyWhenConfirmed)
{
    // 300 characters show that confirming without an edit returns a long value uncut.
    const QString start(300, 'x');
    QString value = start;
    WhenAsked([](QWidget &dialog) { Press(dialog, Qt::Key_Escape); });
    EXPECT_FALSE(ShowInputQuery("Ввод данных", "Длина", value));
    WhenAsked([](QWidget &dialog) { Press(dialog, Qt::Key_Return); });
    EXPECT_TRUE(ShowInputQuery("Ввод данных", "Длина", value));
    EXPECT_EQ(value, start);
    WhenAsked([](QWidget &dialog) {
        dialog.findChild<QLineEdit *>()->setText("12");
        Press(dialog, Qt::Key_Return);
    });
    EXPECT_TRUE(ShowInputQuery("Ввод данных", "Длина", value));
    EXPECT_EQ(value, QString("12"));
}

TEST(ThreadMessageDialog, AnswerArrivesWhileTheMainThreadWaitsForTheWorker)
{
    const auto thread = std::make_shared<TAskingThread>();
    thread->Start();
    // Set after the start without harm: the question needs the main thread, which is free to show
    // it once WaitFor runs.
    WhenAsked([](QWidget &dialog) { Click(dialog, "Yes"); });
    thread->WaitFor();
    EXPECT_EQ(thread->Answer, mrYes);
}

TEST(ThreadMessageDialog, OthersAskAndEndWhileAQuestionIsOpen)
{
    const auto first = std::make_shared<TAskingThread>(), second = std::make_shared<TAskingThread>();
    first->Start();
    WhenAsked([&](QWidget &open) {
        QTimer poll;
        QObject::connect(&poll, &QTimer::timeout, &open, [&] {
            // Looks for a dialog other than the first one. That is the second thread's question,
            // opened on top, and it is answered with Yes.
            if (QWidget *const later = QApplication::activeModalWidget(); later != &open)
                Click(*later, "Yes");
        });
        poll.start(1);
        second->Start();
        // Keeps handling events while the first question stays open, so the second thread can ask,
        // get its answer and end.
        EXPECT_TRUE(QTest::qWaitFor([&] { return second->Answer == mrYes; }));
        Click(open, "Cancel");
    });
    first->WaitFor();
    EXPECT_EQ(first->Answer, mrCancel);
}

TEST(ThreadMessageDialog, AnOwnerThatClosesUnderTheQuestionEndsIt)
{
    auto thread = std::make_shared<TAskingThread>();
    thread->Start();
    int answer = -1;
    QEventLoop loop;
    WhenAsked([&](QWidget &) {
        // Stopping and waiting from inside the open question must not hang: the worker gets
        // mrCancel as its answer and can finish.
        thread->Terminate();
        thread->WaitFor();
        answer = thread->Answer;
        thread = nullptr; // the question's own call still has to return
        loop.quit();
    });
    // A plain event loop shows the question here, because WaitFor is called from inside the
    // answer.
    loop.exec();
    EXPECT_EQ(answer, mrCancel);
    EXPECT_EQ(QApplication::activeModalWidget(), nullptr);
}
