/*
 * Builds a modal dialog with two number edits and a check box, and on OK hands their values to the
 * panel's SelectImagesAfterN.
 */
#include "viewer/windows/select_images.h"

#include "foundation/controls/numeric_edits.h"
#include "foundation/dialog_layout.h"
#include "viewer/panels/panel_image.h"

#include <QCheckBox>
#include <QDialog>
#include <QDialogButtonBox>
#include <QGridLayout>
#include <QLabel>
#include <QPointer>

void AskAndSelectImages(TPanelImage &panel)
{
    const QPointer chosen(&panel); // can go meanwhile
    QDialog dialog;
    AttachToActiveWindow(dialog);
    dialog.setWindowTitle("Выделение изображений");
    auto *const layout = new QGridLayout(&dialog);
    // Declared after the dialog, so destroyed before it; in the other order the dialog would
    // delete these children, which are not on the heap.
    TEditInteger skipEdit, maxCountEdit;
    for (const auto &[caption, edit, value] :
         {std::tuple("Количество пропускаемых изображений", &skipEdit, 1),
          {"Максимальное количество изображений", &maxCountEdit, 0}}) {
        edit->MaxValue = 2'000'000'000;
        edit->SetValue(value);
        // Read once for both widgets: after the label is placed, rowCount() would already name the
        // next row.
        const int row = layout->rowCount();
        layout->addWidget(new QLabel(caption), row, 0);
        layout->addWidget(edit, row, 1);
    }
    QCheckBox fromCurrentBox("Выделять от текущего изображения");
    layout->addWidget(&fromCurrentBox, layout->rowCount(), 0, 1, 2);
    layout->addWidget(NewOkCancelButtons(dialog), layout->rowCount(), 0, 1, 2);
    layout->setSizeConstraint(QLayout::SetFixedSize);
    // exec() runs an event loop in which the panel may be destroyed; the QPointer is null then,
    // and the reference must not be used.
    if (dialog.exec() == QDialog::Accepted && chosen)
        panel.SelectImagesAfterN(skipEdit.Value(), maxCountEdit.Value(), fromCurrentBox.isChecked());
}
