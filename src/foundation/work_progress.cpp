#include "foundation/work_progress.h"

#include "foundation/dialog_layout.h"
#include "platform/errors.h"

#include <QLabel>

namespace {

constexpr int WidthInLetters = 70;
constexpr int ShownAfter = 700; // milliseconds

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

bool TWorkProgress::Step(const QString &subject)
{
    const QFontMetrics font = FDialog.fontMetrics();
    FDialog.setLabelText(font.elidedText(subject, Qt::ElideMiddle, FDialog.width() - 4 * font.height()));
    FDialog.setValue(FDone++); // lets the window live
    return !FDialog.wasCanceled();
}

void TWorkProgress::StepOrCancel(const QString &subject)
{
    if (!Step(subject))
        throw ECancelled("");
}
