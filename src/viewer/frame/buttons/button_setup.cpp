/*
 * Shows a modal list of the buttons with a tick for each, working on a copy of the choices that
 * goes back to the panel only after OK.
 */
#include "viewer/frame/buttons/button_setup.h"

#include "foundation/dialog_layout.h"

#include <QDialog>
#include <QListWidget>
#include <QPushButton>
#include <QVBoxLayout>

bool SetUpButtons(TfrmAnalisImgButtons &buttons)
{
    QDialog dialog;
    dialog.setWindowTitle("Настройка кнопок");
    AttachToActiveWindow(dialog);
    const TDialogUnits units(dialog);

    std::vector<TfrmAnalisImgButtons::TChoice> choices = buttons.Choices();
    auto *const list = new QListWidget(&dialog);
    list->setObjectName("clbButtons");
    for (std::size_t i = 0; i < choices.size(); ++i) {
        auto *const item = new QListWidgetItem(choices[i].Hint, list);
        // Sorting moves the rows, so each item carries the index of its choice. Without it the
        // ticks would land on other buttons.
        item->setData(Qt::UserRole, static_cast<int>(i));
        item->setCheckState(choices[i].Shown ? Qt::Checked : Qt::Unchecked);
    }
    list->sortItems();

    auto *const layout = new QVBoxLayout(&dialog);
    layout->addWidget(list);
    auto *const bar = new QHBoxLayout;
    bar->addStretch();
    QPushButton *const ok = AddDialogButton(dialog, "OK", QStyle::SP_DialogApplyButton),
                       *const cancel = AddDialogButton(dialog, "Отмена", QStyle::SP_DialogCancelButton);
    ok->setDefault(true);
    QObject::connect(ok, &QPushButton::clicked, &dialog, &QDialog::accept);
    QObject::connect(cancel, &QPushButton::clicked, &dialog, &QDialog::reject);
    bar->addWidget(ok);
    bar->addWidget(cancel);
    layout->addLayout(bar);
    dialog.resize(units.Horz(280), units.Vert(300));
    CentreOnActiveScreen(dialog);

    // Returns before the ticks are read, so cancelling leaves the panel untouched.
    if (dialog.exec() != QDialog::Accepted)
        return false;
    for (int row = 0; row < list->count(); ++row)
        choices[static_cast<std::size_t>(list->item(row)->data(Qt::UserRole).toInt())].Shown =
            list->item(row)->checkState() == Qt::Checked;
    // The copy still has the panel's order and length, which SetChoices relies on to match by
    // position.
    buttons.SetChoices(choices);
    return true;
}
