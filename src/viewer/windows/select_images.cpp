#include "viewer/windows/select_images.h"

#include "foundation/controls/numeric_edits.h"
#include "foundation/dialog_layout.h"

#include <QCheckBox>
#include <QDialog>
#include <QDialogButtonBox>
#include <QGridLayout>
#include <QLabel>

bool SelectImagesDialog(QWidget *opener, int &skip, int &maxCount, bool &fromCurrent)
{
    QDialog dialog(opener);
    dialog.setWindowTitle("Выделение изображений");
    auto *const layout = new QGridLayout(&dialog);
    TEditInteger skipEdit, maxCountEdit;
    for (const auto &[caption, edit, value] :
         {std::tuple("Количество пропускаемых изображений", &skipEdit, skip),
          {"Максимальное количество изображений", &maxCountEdit, maxCount}}) {
        edit->MaxValue = 2'000'000'000;
        edit->SetValue(value);
        const int row = layout->rowCount();
        layout->addWidget(new QLabel(caption), row, 0);
        layout->addWidget(edit, row, 1);
    }
    QCheckBox fromCurrentBox("Выделять от текущего изображения");
    fromCurrentBox.setChecked(fromCurrent);
    layout->addWidget(&fromCurrentBox, layout->rowCount(), 0, 1, 2);
    layout->addWidget(NewOkCancelButtons(dialog), layout->rowCount(), 0, 1, 2);
    layout->setSizeConstraint(QLayout::SetFixedSize);
    if (dialog.exec() != QDialog::Accepted)
        return false;
    skip = skipEdit.Value();
    maxCount = maxCountEdit.Value();
    fromCurrent = fromCurrentBox.isChecked();
    return true;
}
