#include "foundation/save_dialog.h"

#include "foundation/message_dialog.h"
#include "foundation/work_progress.h"
#include "platform/files/byte_stream.h"

#include <QLineEdit>

#include <algorithm>

namespace {

// The dialog takes quotes for marks between several names, and would save one of the parts.
constexpr QChar Quote = u'"', InsteadOfQuote(0xF022);

// Expects one pattern in a filter: "JPEG (*.jpg)" gives "jpg".
QString SuffixOf(const QString &filter)
{
    return filter.section("*.", 1).section(')', 0, 0);
}

} // namespace

TSaveDialog::TSaveDialog(QWidget *parent, const QString &caption, const QString &folder,
                         const QStringList &filters)
    : QFileDialog(parent, caption, folder)
{
    setAcceptMode(AcceptSave);
    setOption(DontConfirmOverwrite);
    setNameFilters(filters);
    setDefaultSuffix(SuffixOf(filters.front())); // without any, a lone quote would be the folder
}

QString TSaveDialog::Ask()
{
    if (exec() != Accepted)
        return {};
    const QString name = FFileName.isEmpty() ? selectedFiles().value(0) : FFileName;
    QString suffix = QFileInfo(name).suffix().toLower();
    // Only for the comparison; a name ending in ".jpeg" is returned as typed. "Снимок 1.5 см" has
    // the suffix "5 см", which no filter has, so ".jpg" or the like is added.
    suffix = suffix == "jpeg" ? "jpg" : suffix == "tiff" ? "tif" : suffix;
    const QStringList filters = nameFilters();
    return std::ranges::find(filters, suffix, SuffixOf) != filters.end()
               ? name
               : name + '.' + SuffixOf(selectedNameFilter());
}

void TSaveDialog::accept()
{
    auto *const edit = findChild<QLineEdit *>("fileNameEdit");
    if (!edit) // the desktop's own dialog
        return QFileDialog::accept();
    setDefaultSuffix(SuffixOf(selectedNameFilter()));
    const QString typed = edit->text();
    edit->setText(QString(typed).replace(Quote, InsteadOfQuote));
    FFileName = selectedFiles().value(0).replace(InsteadOfQuote, Quote);
    QFileDialog::accept();
    if (isVisible()) // it went into a folder, or said what is wrong
        edit->setText(QString(edit->text()).replace(InsteadOfQuote, Quote));
}

bool MayReplaceFile(const QString &fileName)
{
    const QFileInfo file(fileName);
    // Escape and the close box count as a refusal, since only mrYes lets the file go.
    return !file.exists()
           || ShowMessageDlg(
                  QStringLiteral("Файл \"%1\" существует на диске.\r\nЗаменить?").arg(file.fileName()),
                  mtConfirmation, {mbYes, mbCancel})
                  == mrYes;
}

void SaveSmallFile(const QString &fileName, TByteSpan bytes)
{
    TWorkProgress progress("Сохранение", 1);
    progress.StepOrCancel(fileName);
    progress.Run([&] { WriteWholeFile(fileName, bytes); });
}
