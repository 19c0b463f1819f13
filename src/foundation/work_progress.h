#pragma once

#include "platform/retry_pause.h"

#include <QElapsedTimer>
#include <QPointer>
#include <QProgressDialog>

#include <atomic>
#include <functional>
#include <optional>

class TThreadBase;

// Long work of the main thread: what it is at, how far it has come, and a button that stops it.
// It shows itself only when the work takes its time, and never over a question that the work asks.
class TWorkProgress {
public:
    TWorkProgress(const QString &title, int count);

    bool Step(const QString &subject);         // false once the user has stopped it
    void StepOrCancel(const QString &subject); // raises ECancelled then
    void WaitOrCancel(const QString &subject); // shows itself at once, without a step
    // Does the work of a step, or a part of it, on another thread, so that the window lives. Raises
    // what the work raises, and ECancelled once the user has stopped it.
    void Run(const std::function<void()> &work);
    void MustEnd();                    // from here it cannot be stopped
    void WaitFor(TThreadBase &thread); // which was told to end
    void RunToEnd(const std::function<void()> &work);
    // SyncFolder as the end of a batch of files.
    void SyncOrCancel(const QString &folder);
    void Hide() { FDialog.reset(); }
    void AddSteps(int count) { FDialog.setMaximum(FDialog.maximum() + count * PartsOfStep); }

private:
    static constexpr int PartsOfStep = 100;

    void SetSubject(const QString &subject);
    bool Stopped() const { return FMayStop && FDialog.wasCanceled(); }
    bool IsLong() const;
    void Show();
    void ShowDone(double partOfStep);
    void WaitUntilStopped(const std::atomic<bool> &ended);

    QProgressDialog FDialog;
    const QPointer<QWidget> FModalBefore; // the work was started there
    QElapsedTimer FStarted;
    QElapsedTimer FShown; // when the window last had its turn
    int FBegun = 0;       // steps
    bool FMayStop = true;
};

// Work that must not stop halfway: putting things back, which can take as long as changing them did.
void RunStepsToEnd(const QString &title, const QString &subject, int count,
                   const std::function<void(int)> &step);

// While it lives, the main thread stays no frozen window when others hold its work up: it says so,
// and the user can stop the wait, which raises ECancelled.
class TWaitProgress {
public:
    explicit TWaitProgress(const QString &title, const QString &reason = "Исследование занято.");

private:
    void OnPause(std::chrono::milliseconds pause);

    const QString FTitle, FReason;
    std::chrono::milliseconds FWaited{0};
    std::optional<TWorkProgress> FProgress; // while there is a wait to be seen
    const TPauseWatch FWatch;
};
