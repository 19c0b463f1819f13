#include "foundation/work_progress.h"

#include "foundation/dialog_layout.h"
#include "platform/errors.h"

#include <QCoreApplication>
#include <QLabel>

namespace {

constexpr int WidthInLetters = 70;
constexpr int ShownAfter = 700; // milliseconds
constexpr std::chrono::milliseconds WaitShownAfter{300};

} // namespace

TWorkProgress::TWorkProgress(const QString &title, int count)
    : FDialog({}, "Прервать", 0, count, nullptr, Qt::Dialog | Qt::CustomizeWindowHint | Qt::WindowTitleHint)
{
    AttachToActiveWindow(FDialog);
    FDialog.setWindowTitle(title);
    FDialog.setWindowModality(Qt::ApplicationModal);
    FDialog.setMinimumDuration(ShownAfter);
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

bool TWorkProgress::Step(const QString &subject)
{
    SetSubject(subject);
    FDialog.setValue(FDone++); // lets the window live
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
    FDialog.show();
    QCoreApplication::processEvents();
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
