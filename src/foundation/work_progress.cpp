#include "foundation/work_progress.h"

#include "foundation/dialog_layout.h"
#include "platform/errors.h"

#include <QApplication>
#include <QLabel>

#include <algorithm>
#include <limits>

namespace {

constexpr int WidthInLetters = 70;
constexpr qint64 LongWork = 700, Judged = 50; // milliseconds
constexpr std::chrono::milliseconds WaitShownAfter{300};

} // namespace

TWorkProgress::TWorkProgress(const QString &title, int count)
    : FDialog({}, "Прервать", 0, count, nullptr, Qt::Dialog | Qt::CustomizeWindowHint | Qt::WindowTitleHint),
      FModalBefore(QApplication::activeModalWidget())
{
    FStarted.start();
    AttachToActiveWindow(FDialog);
    FDialog.setWindowTitle(title);
    FDialog.setWindowModality(Qt::ApplicationModal);
    // Its own timer would show it while a question waits, which it then blocks.
    FDialog.setMinimumDuration(std::numeric_limits<int>::max());
    FDialog.setAutoReset(false);
    auto *const subject = new QLabel;
    subject->setTextFormat(Qt::PlainText);
    FDialog.setLabel(subject);
    FDialog.setFixedWidth(FDialog.fontMetrics().averageCharWidth() * WidthInLetters);
}

void TWorkProgress::SetSubject(const QString &subject)
{
    const QFontMetrics font = FDialog.fontMetrics();
    FDialog.setLabelText(font.elidedText(subject, Qt::ElideMiddle, FDialog.width() - 4 * font.height()));
}

bool TWorkProgress::IsLong() const
{
    const qint64 elapsed = FStarted.elapsed();
    const qint64 expected = elapsed * FDialog.maximum() / std::max(FDone, 1);
    return elapsed >= LongWork || (elapsed >= Judged && expected >= LongWork);
}

// Lets the window live. No events before it is there to keep the user from starting something else.
void TWorkProgress::Show()
{
    const QWidget *const modal = QApplication::activeModalWidget();
    if (!modal || modal == FModalBefore)
        FDialog.show();
    QCoreApplication::processEvents();
}

bool TWorkProgress::Step(const QString &subject)
{
    SetSubject(subject);
    FDialog.setValue(FDone);
    if (FDialog.isVisible() || IsLong())
        Show();
    ++FDone;
    return !FDialog.wasCanceled();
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
    if (FDialog.wasCanceled())
        throw ECancelled("");
}

TWaitProgress::TWaitProgress(const QString &title)
    : FTitle(title), FWatch([this](std::chrono::milliseconds pause) { OnPause(pause); })
{
}

// No events before the dialog is there to keep the user from starting something else.
void TWaitProgress::OnPause(std::chrono::milliseconds pause)
{
    FWaited += pause;
    if (FWaited < WaitShownAfter)
        return;
    if (!FProgress)
        FProgress.emplace(FTitle, 0);
    try {
        FProgress->WaitOrCancel("Исследование занято. Ожидание...");
    } catch (const ECancelled &) {
        FProgress.reset();
        FWaited = {};
        throw;
    }
}
