#include "viewer/frame/buttons/slice_thickness_box.h"

#include "foundation/application.h"
#include "platform/text/locale_text.h"

#include <QLineEdit>
#include <QWheelEvent>

TSliceThicknessBox::TSliceThicknessBox(QWidget *parent) : QComboBox(parent)
{
    setEditable(true);
    setInsertPolicy(NoInsert);
    setFocusPolicy(Qt::ClickFocus);
    setMaxVisibleItems(20);
    setMinimumContentsLength(9); // else the first letter of its longest item is cut off
    setToolTip("Толщина среза MPR, мм");
    SetSliceThickness(1);
    ConnectHandler(this, &QComboBox::activated, this, &TSliceThicknessBox::Changed);
    ConnectHandler(lineEdit(), &QLineEdit::editingFinished, this, &TSliceThicknessBox::Changed);
}

// The box itself leaves no room for the margins and the cursor of its edit.
QSize TSliceThicknessBox::sizeHint() const
{
    return QComboBox::sizeHint() + QSize(12, 0);
}

void TSliceThicknessBox::SetSliceThickness(double sourceValue)
{
    clear();
    addItem("исходная");
    for (const double value : {0.1, 0.15, 0.2, 0.3, 0.5, 0.7, 1.0, 1.5, 2.0, 3.0, 5.0, 7.0, 10.0})
        if (value >= 1 || sourceValue <= value)
            addItem(FloatToStr(value));
    setCurrentIndex(0);
    FTaken = currentText();
}

std::optional<double> TSliceThicknessBox::GetSliceThickness()
{
    if (currentText() == itemText(0))
        return {};
    const auto value = StrToFloat(currentText().trimmed());
    if (value && *value > 0)
        return value;
    setCurrentIndex(0);
    setEditText(itemText(0)); // the index may have been 0 all along
    return {};
}

void TSliceThicknessBox::ShowValue(double value)
{
    setCurrentIndex(-1);
    setEditText(FloatToStr(value, 4));
    FTaken = currentText();
}

void TSliceThicknessBox::Changed()
{
    if (currentText() == FTaken)
        return;
    GetSliceThickness(); // puts the text in order
    FTaken = currentText();
    if (OnChange)
        OnChange();
}

void TSliceThicknessBox::wheelEvent(QWheelEvent *event)
{
    event->ignore();
}
