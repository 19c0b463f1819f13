/*
 * Builds a modal dialog on the stack with a prompt, one edit line and two buttons, runs it, and
 * hands the typed text back through the reference argument. The layout goes from top to bottom:
 * each part is placed by the measured height of the one above, and the dialog's fixed height
 * follows from the button row. The widgets are children of the dialog, so they go away with it
 * when the function returns.
 */
#include "foundation/input_query.h"

#include "foundation/dialog_layout.h"

#include <QDialog>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>

#include <algorithm>

namespace {

constexpr int kMaxTyped = 255;

QLabel *AddPrompt(QDialog &dialog, const QString &prompt, int maxWidth)
{
    auto *label = new QLabel(&dialog);
    label->setTextFormat(Qt::PlainText);
    label->setWordWrap(true);
    label->setText(WithPlainLineBreaks(prompt));
    // Wrapping and text must be set before this, since the height depends on both.
    label->resize(maxWidth, label->heightForWidth(maxWidth));
    return label;
}

QLineEdit *AddEdit(QDialog &dialog, const QString &value)
{
    auto *edit = new QLineEdit(&dialog);
    // Set before the text, which would otherwise be cut to the old limit. A value of 300
    // characters raises the limit to 300, one of 10 leaves it at 255.
    edit->setMaxLength(
        std::max(kMaxTyped, static_cast<int>(value.size()))); // a longer start value stays whole
    edit->setText(value);
    edit->selectAll();
    return edit;
}

} // namespace

bool ShowInputQuery(const QString &caption, const QString &prompt, QString &value)
{
    QDialog dialog(nullptr,
                   Qt::Dialog | Qt::CustomizeWindowHint | Qt::WindowTitleHint | Qt::WindowCloseButtonHint);
    // Closing this dialog must not end the program when no other window is visible.
    dialog.setAttribute(Qt::WA_QuitOnClose, false);
    AttachToActiveWindow(dialog);
    dialog.setWindowTitle(caption);
    const TDialogUnits units(dialog);
    const int left = units.Horz(8), width = units.Horz(164);

    QLabel *label = AddPrompt(dialog, prompt, width);
    label->move(left, units.Vert(8));
    QLineEdit *edit = AddEdit(dialog, value);
    edit->setGeometry(left, label->y() + label->height() + 5, width, edit->sizeHint().height());

    QPushButton *ok = AddDialogButton(dialog, QStringLiteral("OK"), QStyle::SP_DialogApplyButton);
    QPushButton *cancel = AddDialogButton(dialog, QStringLiteral("Отмена"), QStyle::SP_DialogCancelButton);
    ok->setDefault(true);
    QObject::connect(ok, &QPushButton::clicked, &dialog, &QDialog::accept);
    QObject::connect(cancel, &QPushButton::clicked, &dialog, &QDialog::reject);
    const int buttonTop = edit->y() + edit->height() + 15;
    ok->setGeometry(units.Horz(38), buttonTop, units.Horz(50), units.ButtonHeight());
    cancel->setGeometry(units.Horz(92), buttonTop, units.Horz(50), units.ButtonHeight());

    dialog.setFixedSize(units.Horz(180), buttonTop + units.ButtonHeight() + 13);
    CentreOnActiveScreen(dialog);
    // Cancel, Escape and the close box all end here, with value untouched.
    if (dialog.exec() != QDialog::Accepted)
        return false;
    value = edit->text();
    return true;
}
