/*
 * Drives the progress window in both of its uses: Step, called by work on the main thread, and
 * Run, which keeps handling events while the work goes on in another thread. The tests look at
 * which window is modal and on top, and at how a stop reaches the work: Step returns false, Run
 * raises ECancelled. Timers and WhenAsked play the user while a call blocks.
 */
#include "foundation/work_progress.h"

#include "foundation/message_dialog.h"
#include "platform/errors.h"
#include "platform/main_thread.h"
#include "platform/work_steps.h"
#include "support/dialog_answers.h"

#include <QThread>

#include <gtest/gtest.h>

namespace {

// Null also when the progress window exists but another modal window lies over it.
QWidget *ShownProgress()
{
    return dynamic_cast<QProgressDialog *>(QApplication::activeModalWidget());
}

} // namespace

TEST(WorkProgress, NeverCoversAQuestion)
{
    TWorkProgress progress("Импорт", 2);
    ASSERT_TRUE(progress.Step("a"));
    const QWidget *top = nullptr;
    // Fires inside ShowModal, late enough for the progress window to have come up. The question is
    // searched among all windows because, were it covered, the active one would be the wrong one
    // and the test would hang.
    QTimer::singleShot(800, qApp, [&top] {
        top = QApplication::activeModalWidget();
        for (QWidget *const window : QApplication::topLevelWidgets())
            if (auto *const question = dynamic_cast<TMessageForm *>(window))
                question->done(mrYes);
    });
    const auto question = CreateMessageDlgForm("Продолжить?", mtError, {mbYes, mbCancel});
    EXPECT_EQ(question->ShowModal(), mrYes);
    EXPECT_EQ(top, question.get());

    question->setModal(true);
    // Returns at once, so the work goes on under an open modal window. Progress must stay away
    // until it is hidden and show itself at the next step.
    question->show(); // as a notice that waits for nobody
    EXPECT_TRUE(progress.Step("b"));
    EXPECT_EQ(QApplication::activeModalWidget(), question.get());
    question->hide();
    EXPECT_TRUE(progress.Step("c"));
    ASSERT_TRUE(ShownProgress());
    ShownProgress()->findChild<QPushButton *>()->click();
    EXPECT_FALSE(progress.Step("d"));
}

TEST(WorkProgress, ShowsItselfOverTheDialogThatStartedTheWork)
{
    QDialog dialog;
    dialog.setModal(true);
    dialog.show();
    TWorkProgress progress("Импорт", 1000);
    EXPECT_TRUE(progress.Step("a"));
    EXPECT_FALSE(ShownProgress()) << "short work";
    // The first step shows nothing; once 60 ms have passed, the second one does.
    QThread::msleep(60);
    EXPECT_TRUE(progress.Step("b"));
    EXPECT_TRUE(ShownProgress());
}

TEST(WorkProgress, LivesUntilStoppedWorkHasNoticed)
{
    std::atomic<bool> noticed = false;
    WhenAsked([&noticed](QWidget &progress) {
        ClickStop(progress);
        // The work is still blocked at this time, so the window must stay although Stop was
        // clicked. Setting the flag lets the work end, and Run then raises although the work
        // itself returned normally.
        QTimer::singleShot(100, qApp, [&noticed] {
            EXPECT_TRUE(ShownProgress());
            noticed = true;
            noticed.notify_all();
        });
    });
    TWorkProgress progress("Импорт", 1);
    EXPECT_THROW(progress.Run([&noticed] { noticed.wait(false); }), ECancelled);
    EXPECT_FALSE(ShownProgress());
}

TEST(WorkProgress, ServesWorkThatNeedsTheMainThread)
{
    // Starts as true, so that a call that never ran would fail the test.
    bool isShown = true;
    // Run has to serve the inner call while it waits, or both threads would wait for each other.
    TWorkProgress("Импорт", 1).Run([&isShown] {
        RunOnMainThread([&isShown] { isShown = ShownProgress() != nullptr; });
    });
    EXPECT_FALSE(isShown) << "as soon as it is asked";
}

TEST(WorkProgress, StopsWhenTheProgramEnds)
{
    bool stopped = false;
    QTimer::singleShot(0, qApp, [&stopped] {
        // The event loop is already told to end when the work starts.
        QCoreApplication::exit();
        TWorkProgress progress("Импорт", 1);
        progress.Step("a");
        try {
            progress.Run([] {
                // At most 20 seconds, so the test ends even if nothing stops the work.
                // TellWorkDone is the place in this loop where a stop can reach it.
                for (int i = 0; i < 2000; ++i) {
                    QThread::msleep(10);
                    TellWorkDone(0);
                }
            });
        } catch (const ECancelled &) {
            stopped = true;
        }
    });
    QCoreApplication::exec();
    EXPECT_TRUE(stopped);
}
