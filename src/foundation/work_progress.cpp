/*
 * Reports long work of the main thread in a dialog and turns its cancel button into ECancelled or
 * a false result. Steps, waits and Run go through ShowDone or Show, which process events; that is
 * when a press of the button is noticed. Run puts the work on another thread and shares atomic
 * flags with it, and it returns only when that thread has ended. TWaitProgress opens the same
 * dialog once the pauses reported to its watch add up to a long wait.
 */
#include "foundation/work_progress.h"

#include "foundation/dialog_layout.h"
#include "platform/errors.h"
#include "platform/files/disk_sync.h"
#include "platform/files/folders.h"
#include "platform/main_thread.h"
#include "platform/quit_signals.h"
#include "platform/thread_base.h"
#include "platform/work_steps.h"

#include <QApplication>
#include <QLabel>
#include <QScopeGuard>

#include <algorithm>
#include <future>
#include <limits>

namespace {

const QString WritingToDisk = "Запись на диск…", Stopping = "Прерывание…";
constexpr int WidthInLetters = 70;
// Shorter work doesn't flash a window, which would take the keys that the user presses meanwhile.
constexpr std::chrono::milliseconds LongWork{300}, Judged{50};
constexpr std::chrono::milliseconds ShowInterval{30}; // the longest time without input, or nearly

} // namespace

TWorkProgress::TWorkProgress(const QString &title, int count)
    : FDialog({}, "Прервать", 0, count * PartsOfStep, nullptr,
              Qt::Dialog | Qt::CustomizeWindowHint | Qt::WindowTitleHint),
      FModalBefore(QApplication::activeModalWidget())
{
    FStarted.start();
    AttachToActiveWindow(FDialog);
    FDialog.setWindowTitle(title);
    FDialog.setWindowModality(Qt::ApplicationModal);
    // Its own timer would show it while a question waits, which it then blocks.
    FDialog.setMinimumDuration(std::numeric_limits<int>::max());
    // At its maximum the dialog would otherwise reset itself, though work may still follow.
    FDialog.setAutoReset(false);
    auto *const subject = new QLabel;
    subject->setTextFormat(Qt::PlainText);
    FDialog.setLabel(subject);
    FDialog.setFixedWidth(FDialog.fontMetrics().averageCharWidth() * WidthInLetters);
}

void TWorkProgress::SetSubject(const QString &subject)
{
    const QFontMetrics font = FDialog.fontMetrics();
    // Long subjects lose their middle and keep both ends; four font heights are left for the
    // margins.
    FDialog.setLabelText(font.elidedText(subject, Qt::ElideMiddle, FDialog.width() - 4 * font.height()));
}

bool TWorkProgress::IsLong() const
{
    const std::chrono::milliseconds elapsed(FStarted.elapsed());
    const int done = FDialog.value();
    // Projects the total time from the part done: 60 ms for 50 of 300 parts gives 60 * 300 / 50 =
    // 360 ms, which is long. The test for done > 0 also prevents a division by zero.
    return elapsed >= LongWork
           || (done > 0 && elapsed >= Judged && elapsed * FDialog.maximum() / done >= LongWork);
}

// Lets the window live. No events before it is there to keep the user from starting something else.
void TWorkProgress::Show()
{
    // A modal widget other than the one at the start is a question of the work, or this dialog
    // itself, already shown. Neither calls for show, but events are processed all the same.
    const QWidget *const modal = QApplication::activeModalWidget();
    if (!modal || modal == FModalBefore)
        FDialog.show();
    QCoreApplication::processEvents();
    if (FMayStop && EventLoopEnds())
        FDialog.cancel();
}

// Not so often that the work would wait for it.
void TWorkProgress::ShowDone(double partOfStep)
{
    // The interval limits only a visible dialog; while it is hidden, each call may find that the
    // work has become long.
    if (Stopped() || (FDialog.isVisible() && !FShown.hasExpired(ShowInterval.count())))
        return;
    // FBegun includes the step under way, so half of the third step gives (2 + 0.5) * 100 = 250.
    // The max keeps work before the first step from counting below zero.
    FDialog.setValue(static_cast<int>((std::max(FBegun - 1, 0) + partOfStep) * PartsOfStep));
    if (FDialog.isVisible() || IsLong())
        Show();
    FShown.start();
}

bool TWorkProgress::Step(const QString &subject)
{
    SetSubject(subject);
    ++FBegun;
    ShowDone(0);
    return !Stopped();
}

void TWorkProgress::StepOrCancel(const QString &subject)
{
    if (!Step(subject))
        throw ECancelled("");
}

void TWorkProgress::WaitOrCancel(const QString &subject)
{
    SetSubject(subject);
    Show();
    if (Stopped())
        throw ECancelled("");
}

// Not all work notices at once that it is to stop.
void TWorkProgress::WaitUntilStopped(const std::atomic<bool> &ended)
{
    QElapsedTimer waited;
    waited.start();
    // Work that ends within the first 30 ms gets no new text. After that the button goes, as the
    // stop has already been asked for.
    ServeMainThreadUntil([&ended] { return ended.load(); },
                         [&] {
                             if (!waited.hasExpired(ShowInterval.count()))
                                 return;
                             FDialog.setCancelButton(nullptr);
                             SetSubject(Stopping);
                             Show();
                         });
    FDialog.hide();
}

void TWorkProgress::Run(const std::function<void()> &work)
{
    // These outlive the future declared below, whose destructor waits for the thread, so the
    // thread can use them even when an exception leaves this method.
    std::atomic<double> done = 0;
    std::atomic<bool> stopped = false, atDisk = false, ended = false;
    const auto stopHere = [&] {
        if (stopped)
            throw ECancelled("");
    };
    std::future<void> result = std::async(std::launch::async, [&] {
        // Declared first and so run last, after the watches are gone. It also runs when the work
        // throws, without which the main thread would wait forever.
        const auto end = qScopeGuard([&ended] {
            ended = true;
            WakeMainThread();
        });
        const TWorkWatch steps([&](double part) {
            done = part;
            stopHere();
        });
        const TPauseWatch pauses([&](std::chrono::milliseconds) { stopHere(); });
        const TDiskWatch disk([&] {
            atDisk = true;
            stopHere();
        });
        work();
    });
    ServeMainThreadUntil([&] { return ended || Stopped(); },
                         [&] {
                             if (atDisk)
                                 SetSubject(WritingToDisk);
                             ShowDone(done);
                         });
    // The worker reads this copy, as the dialog itself may only be used on the main thread.
    stopped = Stopped();
    if (stopped)
        WaitUntilStopped(ended);
    // Rethrows what the work raised. The check after it covers work that finished without noticing
    // the stop.
    result.get();
    stopHere();
}

void TWorkProgress::MustEnd()
{
    // Stopped is false from now on, even if the button was pressed before.
    FMayStop = false;
    FDialog.setCancelButton(nullptr);
}

void TWorkProgress::RunToEnd(const std::function<void()> &work)
{
    MustEnd();
    Run(work);
}

void TWorkProgress::WaitFor(TThreadBase &thread)
{
    MustEnd();
    SetSubject(Stopping);
    thread.WaitFor([this] { ShowDone(0); });
}

void TWorkProgress::SyncOrCancel(const QString &folder)
{
    SetSubject(WritingToDisk);
    Run([&folder] {
        TellWorkDone(1);
        SyncFolder(folder);
    });
}

void RunStepsToEnd(const QString &title, const QString &subject, int count,
                   const std::function<void(int)> &step)
{
    TWorkProgress progress(title, count);
    // Comes before the first step, so that Step cannot return false and its result needs no check.
    progress.MustEnd();
    for (int i = 0; i < count; ++i) {
        progress.Step(subject);
        step(i);
    }
}

TWaitProgress::TWaitProgress(const QString &title, const QString &reason)
    : FTitle(title), FReason(reason), FWatch([this](std::chrono::milliseconds pause) { OnPause(pause); })
{
}

// No events before the dialog is there to keep the user from starting something else.
void TWaitProgress::OnPause(std::chrono::milliseconds pause)
{
    // Pauses add up over calls: with 50 ms each, the sixth one reaches 300 ms and opens the
    // dialog.
    FWaited += pause;
    if (FWaited < LongWork)
        return;
    // A count of 0 makes the range empty, which Qt shows as a busy bar without a percentage.
    if (!FProgress)
        FProgress.emplace(FTitle, 0);
    try {
        FProgress->WaitOrCancel(FReason + " Ожидание...");
    } catch (const ECancelled &) {
        // A wait after a cancelled one starts with a fresh dialog and a full delay again.
        FProgress.reset();
        FWaited = {};
        throw;
    }
}
