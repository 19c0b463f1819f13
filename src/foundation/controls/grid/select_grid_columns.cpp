/*
 * Lets the user tick which of the grid's columns are shown. The form lists the columns in the
 * grid's order, so list row i stands for column i, and ShowSelectColumns reads the ticks back by
 * that number once the form has closed. The grid changes only if the form ends with mrOk, which
 * the button, Return, Enter and a right click give.
 */
#include "foundation/controls/grid/select_grid_columns.h"

#include "foundation/application.h"
#include "foundation/controls/grid/db_grid.h"
#include "foundation/controls/popup_form.h"
#include "foundation/dialog_layout.h"
#include "foundation/window_placement.h"

#include <QHeaderView>
#include <QKeyEvent>
#include <QListWidget>
#include <QPushButton>
#include <QVBoxLayout>

#include <algorithm>

namespace {

class TfrmSelectDBGridColumns : public ThxPopupForm {
public:
    TfrmSelectDBGridColumns(const QFont &font, const ThxDBGrid &grid);
    bool IsChecked(int column) const { return FList.item(column)->checkState() == Qt::Checked; }

private:
    bool HandleEvent(const QEvent &event);

    QListWidget FList;
};

TfrmSelectDBGridColumns::TfrmSelectDBGridColumns(const QFont &font, const ThxDBGrid &grid)
{
    constexpr int width = 226, border = 2, panelHeight = 37, buttonWidth = 75;
    setFont(font);
    // The list is a member with a parent: it is destroyed before the form's base class and leaves
    // the parent then, so it isn't deleted twice.
    FList.setParent(this);
    FList.setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    const int count = static_cast<int>(grid.Columns().size());
    for (int i = 0; i < count; ++i) {
        auto *item = new QListWidgetItem(grid.ColumnTitle(i), &FList);
        item->setFlags(Qt::ItemIsEnabled | Qt::ItemIsSelectable | Qt::ItemIsUserCheckable);
        item->setCheckState(grid.Columns()[static_cast<std::size_t>(i)].Visible ? Qt::Checked
                                                                                : Qt::Unchecked);
    }
    FList.setCurrentRow(0);
    FList.setFocus();

    auto *button = AddDialogButton(*this, "OK", QStyle::SP_DialogOkButton);
    // The focus stays in the list, so the keys keep moving and ticking there after a click.
    button->setFocusPolicy(Qt::NoFocus);
    button->setMinimumWidth(buttonWidth);
    ConnectHandler(button, &QPushButton::clicked, this, [this] { Finish(mrOk); });
    auto *layout = new QVBoxLayout(this);
    layout->setContentsMargins(border, border, border, border);
    layout->addWidget(&FList);
    layout->addWidget(button, 0, Qt::AlignHCenter);

    // Room for one row more than there are columns, within 5 and 30: 2 columns give 5 rows, 10
    // give 11, and from 29 on it is 30 and the list scrolls.
    const int rows = count < 4 ? 5 : std::min(count + 1, 30);
    // An empty list reports -1 as its row height.
    const int rowHeight = std::max(FList.sizeHintForRow(0), 1);
    const int buttonPanel = std::max(panelHeight, button->sizeHint().height() + 2 * layout->spacing());
    const QSize size(width, rows * rowHeight + buttonPanel + 2 * border);
    // Just below the grid's titles, unless KeepPosInWorkArea moves it.
    const QPoint below = grid.mapToGlobal(QPoint(0, grid.horizontalHeader()->geometry().bottom() + 1));
    setGeometry({KeepPosInWorkArea(below, size), size});
    OnProcessMessage = [this](const QEvent &event) { return HandleEvent(event); };
}

bool TfrmSelectDBGridColumns::HandleEvent(const QEvent &event)
{
    if (event.type() == QEvent::KeyPress) {
        const int key = static_cast<const QKeyEvent &>(event).key();
        // Other keys go on to the list, among them Space, which changes a tick.
        if (key != Qt::Key_Return && key != Qt::Key_Enter)
            return false;
    } else if (event.type() != QEvent::MouseButtonRelease
               || static_cast<const QMouseEvent &>(event).button() != Qt::RightButton) {
        return false;
    }
    Finish(mrOk);
    return true;
}

} // namespace

bool ShowSelectColumns(const QFont &font, ThxDBGrid &grid)
{
    TfrmSelectDBGridColumns form(font, grid);
    if (form.ShowModal() != mrOk)
        return false;
    // Only Visible is changed on the copy, so order, widths and the rest stay.
    std::vector<TGridColumn> columns = grid.Columns();
    for (std::size_t i = 0; i < columns.size(); ++i)
        columns[i].Visible = form.IsChecked(static_cast<int>(i));
    grid.SetColumns(std::move(columns));
    return true;
}
