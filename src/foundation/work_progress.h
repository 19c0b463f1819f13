#pragma once

#include <QProgressDialog>

// Long work of the main thread: what it is at, how far it has come, and a button that stops it.
// It shows itself only when the work takes its time.
class TWorkProgress {
public:
    TWorkProgress(const QString &title, int count);

    bool Step(const QString &subject);         // false once the user has stopped it
    void StepOrCancel(const QString &subject); // raises ECancelled then
    void Hide() { FDialog.reset(); }
    void AddSteps(int count) { FDialog.setMaximum(FDialog.maximum() + count); }

private:
    QProgressDialog FDialog;
    int FDone = 0;
};
