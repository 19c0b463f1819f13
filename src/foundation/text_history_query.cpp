/*
 * Asks for a text in an editable list of earlier ones, which are kept in a settings file under the
 * keys Item0, Item1 and so on. The list is read once before the dialog opens, and the same list
 * then decides whether the text is new and which number it gets.
 */
#include "foundation/text_history_query.h"

#include "foundation/dialog_layout.h"
#include "foundation/settings_file.h"
#include "platform/files/paths.h"

#include <QComboBox>
#include <QDialog>
#include <QDialogButtonBox>
#include <QGridLayout>
#include <QLabel>

#include <algorithm>

namespace {

// The keys run from Item0 to Item20. A full list takes no new text and drops no old one.
constexpr int MostTexts = 21;
const QString Section = QStringLiteral("MarkText");

QString HistoryFile()
{
    return DataFolder() + "/QwPacs.ini";
}

QString KeyOf(int index)
{
    return "Item" + QString::number(index);
}

QStringList ReadHistory()
{
    QStringList texts;
    TIniFileKIV file(HistoryFile());
    // The size is also the next index, so the first gap in the numbers ends the list. Existence is
    // checked first because reading a missing key would add it.
    while (texts.size() < MostTexts && file.ValueExists(Section, KeyOf(static_cast<int>(texts.size())))) {
        // A text may hold what begins a comment elsewhere.
        const QString text =
            file.ReadStringWithComment(Section, KeyOf(static_cast<int>(texts.size())), QString());
        // An empty item ends the list too, and the next new text takes its key.
        if (text.isEmpty())
            break;
        texts << text;
    }
    return texts;
}

void AddToHistory(const QString &text, const QStringList &history)
{
    if (text.trimmed().isEmpty() || history.size() >= MostTexts
        || history.contains(text, Qt::CaseInsensitive))
        return;
    // The temporary object is destroyed at the end of this statement, and that saves the file.
    TIniFileKIV(HistoryFile()).WriteString(Section, KeyOf(static_cast<int>(history.size())), text);
}

} // namespace

QString InputQueryText(const QString &caption, const QString &prompt, const QString &defaultText)
{
    QDialog dialog;
    AttachToActiveWindow(dialog);
    dialog.setWindowTitle(caption);
    // Closing this dialog must not end the program when no other window is open.
    dialog.setAttribute(Qt::WA_QuitOnClose, false);
    auto *label = new QLabel(&dialog);
    // Otherwise a prompt that looks like markup would be shown as rich text.
    label->setTextFormat(Qt::PlainText);
    label->setText(prompt);
    auto *box = new QComboBox(&dialog);
    const QStringList history = ReadHistory();
    box->setEditable(true);
    box->setInsertPolicy(QComboBox::NoInsert);
    box->setCompleter(nullptr); // it would change the letters that were typed
    // Filling an empty list selects its first item and puts it in the edit field, so the default
    // text has to be set afterwards.
    box->addItems(history);
    box->setEditText(defaultText);
    box->setMinimumWidth(TDialogUnits(dialog).Horz(180));

    auto *layout = new QGridLayout(&dialog);
    layout->addWidget(label, 0, 0);
    layout->addWidget(box, 0, 1);
    layout->addWidget(NewOkCancelButtons(dialog), 1, 0, 1, 2);
    dialog.setMinimumWidth(MinimumCaptionedWidth(dialog));
    dialog.adjustSize();
    CentreOnActiveScreen(dialog);
    box->setFocus();
    const bool isConfirmed = dialog.exec() == QDialog::Accepted;
    AddToHistory(box->currentText(), history);
    return isConfirmed ? box->currentText() : defaultText;
}
