/*
 * A list that closes its popup form itself, with different controls for one choice and for
 * several. With a single choice the current row follows the mouse, and a left click or Enter
 * confirms. With several, left clicks and Space toggle rows through Select, which also records
 * their order in FChosen, and Enter or the right button confirms.
 */
#include "foundation/controls/select_list_box.h"

#include "foundation/controls/popup_form.h"

#include <QPainter>

ThxSelListBox::ThxSelListBox(ThxPopupForm &form, bool multiSelect)
    : QListWidget(&form), FParentForm(form), FMultiSelect(multiSelect)
{
    setSelectionMode(multiSelect ? MultiSelection : SingleSelection);
    setMouseTracking(true);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setFrameShape(QFrame::Box);
}

bool ThxSelListBox::Selected(int row) const
{
    return row >= 0 && row < count() && item(row)->isSelected();
}

void ThxSelListBox::Select(int row, bool value)
{
    // Ignoring a row that already has the wanted state keeps each row in FChosen at most once.
    if (row < 0 || row >= count() || Selected(row) == value)
        return;
    if (!FMultiSelect) {
        setCurrentRow(value ? row : -1);
        return;
    }
    setCurrentRow(row);
    item(row)->setSelected(value);
    // A row chosen again goes to the end: choosing 4 and 1, then dropping and choosing 4 again,
    // gives 1, 4.
    if (value)
        FChosen.push_back(row);
    else
        std::erase(FChosen, row);
}

QItemSelectionModel::SelectionFlags ThxSelListBox::selectionCommand(const QModelIndex &index,
                                                                    const QEvent *event) const
{
    // Keeps the list's own handling of keys and mouse from changing a multiple selection, which
    // would bypass FChosen.
    return FMultiSelect ? QItemSelectionModel::NoUpdate : QListWidget::selectionCommand(index, event);
}

void ThxSelListBox::paintEvent(QPaintEvent *event)
{
    QListWidget::paintEvent(event);
    if (!FMultiSelect || !currentIndex().isValid())
        return;
    QPainter canvas(viewport()); // the style marks the item of the keys too faintly
    canvas.setPen(palette().color(QPalette::Text));
    // An outline of one pixel extends past the rectangle's right and bottom, hence the reduction
    // by 1.
    canvas.drawRect(visualRect(currentIndex()).adjusted(0, 0, -1, -1));
}

void ThxSelListBox::keyPressEvent(QKeyEvent *event)
{
    switch (event->key()) {
    case Qt::Key_Return:
    case Qt::Key_Enter:
        FParentForm.Finish(mrOk);
        break;
    case Qt::Key_Escape:
        FParentForm.Finish(mrCancel);
        break;
    case Qt::Key_Space:
        if (FMultiSelect) {
            Select(currentRow(), !Selected(currentRow()));
            break;
        }
        [[fallthrough]];
    default:
        QListWidget::keyPressEvent(event);
    }
}

void ThxSelListBox::mouseMoveEvent(QMouseEvent *event)
{
    if (const int row = RowAt(*event); !FMultiSelect && row >= 0)
        setCurrentRow(row);
}

void ThxSelListBox::mousePressEvent(QMouseEvent *event)
{
    // A press outside the rows needs no check here, as Select ignores a row out of range.
    if (const int row = RowAt(*event); FMultiSelect && event->button() == Qt::LeftButton)
        Select(row, !Selected(row));
}

void ThxSelListBox::mouseReleaseEvent(QMouseEvent *event)
{
    const int row = RowAt(*event);
    if (event->button() != (FMultiSelect ? Qt::RightButton : Qt::LeftButton))
        return;
    // With several choices, the right button on a row takes that row if nothing was chosen yet;
    // otherwise it confirms the choice as it stands.
    if (!FMultiSelect || FChosen.empty())
        Select(row, true);
    FParentForm.Finish(mrOk);
}

void ThxSelListBox::mouseDoubleClickEvent(QMouseEvent *event)
{
    mousePressEvent(event); // two quick clicks are two
}
