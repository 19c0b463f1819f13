/*
 * Moves the grid's current row and column in answer to keys, mouse, wheel and scroll bar. The
 * dataset holds the row: the handlers move it, and ShowCurrentRow sets the view's current cell
 * from its RecNo. The chosen rows are a separate set, FSelectedRows, keyed by bookmark and changed
 * after the dataset has moved. Grid rows count from 0 and records from 1, hence the + 1 and - 1.
 * CommitEditor comes before each move, while the record being left is still current.
 */
#include "foundation/controls/grid/db_grid.h"

#include <QHeaderView>
#include <QKeyEvent>
#include <QScrollBar>

#include <algorithm>
#include <cstdlib>

void ThxDBGrid::ShowCurrentRow()
{
    if (!Active() || FDataSet->IsEmpty()) {
        selectionModel()->clearCurrentIndex();
        return;
    }
    // Starts at column 0 when none is selected and passes over hidden ones; the last column ends
    // the search even if hidden.
    int column = std::max(0, SelectedColumn());
    while (column + 1 < model()->columnCount() && isColumnHidden(column))
        ++column;
    const QModelIndex cell = model()->index(FDataSet->RecNo() - 1, column);
    // NoUpdate leaves Qt's own selection alone, as the chosen rows are kept in FSelectedRows.
    selectionModel()->setCurrentIndex(cell, QItemSelectionModel::NoUpdate);
    scrollTo(cell);
}

void ThxDBGrid::SelectColumn(int column)
{
    const QModelIndex cell = model()->index(std::max(0, currentIndex().row()), column);
    selectionModel()->setCurrentIndex(cell, QItemSelectionModel::NoUpdate);
    viewport()->update();
}

int ThxDBGrid::VisibleRowCount() const
{
    // At least 2, so that a page, taken as this minus 1, still moves by a row. A height of 205
    // with rows of 20 gives 10 and a page of 9.
    return std::max(2, viewport()->height() / verticalHeader()->defaultSectionSize());
}

std::vector<ThxDBGrid::TBookmark> ThxDBGrid::SelectedRows() const
{
    std::vector<TBookmark> rows;
    // Goes by record, so the result is in dataset order and bookmarks without a record drop out.
    for (int i = 1; Active() && !FSelectedRows.empty() && i <= FDataSet->RecordCount(); ++i) {
        FDataSet->WithRecord(i, [&] {
            if (FSelectedRows.contains(FDataSet->Bookmark()))
                rows.push_back(FDataSet->Bookmark());
        });
    }
    return rows;
}

std::vector<ThxDBGrid::TBookmark> ThxDBGrid::RowsAsSelected() const
{
    std::vector<TBookmark> rows = SelectedRows();
    // The mapped number grows with each row added, so this gives the order of choosing. at() finds
    // every key, since SelectedRows returns only those in the map.
    std::ranges::sort(rows, {}, [this](TBookmark row) { return FSelectedRows.at(row); });
    return rows;
}

void ThxDBGrid::AddToSelection(TBookmark row)
{
    // emplace leaves a row that is already there with its old number, so a duplicate keeps its
    // first place.
    FSelectedRows.emplace(row, ++FLastSelected);
}

void ThxDBGrid::SetSelectedRows(const std::vector<TBookmark> &rows)
{
    FSelectedRows.clear();
    std::ranges::for_each(rows, [this](TBookmark row) { AddToSelection(row); });
    viewport()->update();
    verticalHeader()->viewport()->update();
}

void ThxDBGrid::SelectRange(int fromRow, int toRow)
{
    FSelectedRows.clear();
    // The ends may come in either order: 8 and 5 give 5, 6, 7, 8, added top down. The anchor may
    // lie beyond the last record once rows are gone, hence the limit.
    const int last = std::min(std::max(fromRow, toRow), FDataSet->RecordCount() - 1);
    for (int row = std::min(fromRow, toRow); row <= last; ++row)
        FDataSet->WithRecord(row + 1, [&] { AddToSelection(FDataSet->Bookmark()); });
}

// After the dataset has moved to the row.
void ThxDBGrid::SelectRow(int row, Qt::KeyboardModifiers modifiers)
{
    const TBookmark bookmark = FDataSet->Bookmark();
    // The anchor stays during Shift, so the range turns around it: from anchor 5, Shift at 8 takes
    // 5 to 8, then Shift at 3 takes 3 to 5.
    if (modifiers & Qt::ShiftModifier) {
        SelectRange(FAnchorRow, row);
    } else {
        FAnchorRow = row;
        if (!(modifiers & Qt::ControlModifier))
            FSelectedRows.clear();
        // Without Control the set is empty by now and the row is added alone; with Control a
        // chosen row is taken out instead.
        if (FSelectedRows.erase(bookmark) == 0)
            AddToSelection(bookmark);
    }
    viewport()->update();
    verticalHeader()->viewport()->update();
}

void ThxDBGrid::MoveRow(int distance, bool extendSelection)
{
    CommitEditor();
    const bool canAppend = !ReadOnly && !FDataSet->ReadOnly && !MultiSelect;
    const bool isNew = FDataSet->State() == dsInsert && !FDataSet->Modified();
    // Going down from an untouched new record at the end would only ask for another one.
    if (isNew && distance > 0 && FDataSet->RecNo() == FDataSet->RecordCount())
        return;
    // Appends when a step of one row down moved nothing, as on the last row; a longer jump
    // doesn't.
    if (FDataSet->MoveBy(distance) == 0 && distance == 1 && canAppend)
        FDataSet->Append();
    if (!MultiSelect || FDataSet->IsEmpty())
        return;
    const int row = FDataSet->RecNo() - 1;
    if (extendSelection)
        SelectRange(FAnchorRow, row);
    else
        SelectRow(row, {});
}

void ThxDBGrid::MoveColumn(int direction)
{
    int column = SelectedColumn() + direction;
    // With column 2 hidden, a step right from 1 gives 3. Past either edge the selected column
    // stays.
    while (column >= 0 && column < model()->columnCount() && isColumnHidden(column))
        column += direction;
    if (column >= 0 && column < model()->columnCount())
        SelectColumn(column);
}

bool ThxDBGrid::HandleMoveKey(const QKeyEvent &event)
{
    const bool control = event.modifiers() & Qt::ControlModifier;
    const bool shift = event.modifiers() & Qt::ShiftModifier;
    // all exceeds the rows left in either direction, so it asks for the first or last record from
    // anywhere.
    const int page = VisibleRowCount() - 1, all = FDataSet->RecordCount();
    switch (event.key()) {
    case Qt::Key_Up:
        MoveRow(-1, shift);
        return true;
    case Qt::Key_Down:
        MoveRow(1, shift);
        return true;
    case Qt::Key_PageUp:
        MoveRow(control ? -all : -page, shift);
        return true;
    case Qt::Key_PageDown:
        MoveRow(control ? all : page, shift);
        return true;
    case Qt::Key_Home:
    case Qt::Key_End: {
        const int direction = event.key() == Qt::Key_Home ? -1 : 1;
        if (control || RowSelect)
            MoveRow(direction * all, shift);
        else
            SelectColumn(direction < 0 ? 0 : model()->columnCount() - 1);
        return true;
    }
    case Qt::Key_Left:
    case Qt::Key_Right:
        if (RowSelect)
            return false;
        MoveColumn(event.key() == Qt::Key_Left ? -1 : 1);
        return true;
    case Qt::Key_Tab:
    case Qt::Key_Backtab:
        if (Tabs)
            MoveColumn(event.key() == Qt::Key_Backtab ? -1 : 1);
        return Tabs;
    default:
        return false;
    }
}

void ThxDBGrid::keyPressEvent(QKeyEvent *event)
{
    // Active() is asked first because HandleMoveKey uses the dataset at once. Qt offers a key that
    // neither handler takes to the parent widget.
    event->setAccepted(Active() && (HandleMoveKey(*event) || HandleEditKey(*event)));
}

void ThxDBGrid::mousePressEvent(QMouseEvent *event)
{
    const QModelIndex cell = indexAt(event->position().toPoint());
    // Each press disarms the cell of the one before, so only two left presses in a row on one cell
    // make a pair.
    const QModelIndex armed = std::exchange(FArmedCell, {});
    CommitEditor();
    if (!cell.isValid() || !Active())
        return;
    const bool isLeft = event->button() == Qt::LeftButton;
    TBookmark bookmark = 0; // posting the row that is left may move the others
    FDataSet->WithRecord(cell.row() + 1, [&] { bookmark = FDataSet->Bookmark(); });
    if (!isLeft && FSelectedRows.contains(bookmark))
        return; // a context menu is for all of them
    SelectColumn(cell.column());
    // In browse state the row number still holds. A press on the record being edited doesn't move
    // the dataset.
    if (FDataSet->State() != dsBrowse && bookmark != FDataSet->Bookmark())
        FDataSet->GotoBookmark(bookmark);
    else if (cell.row() + 1 != FDataSet->RecNo())
        FDataSet->SetRecNo(cell.row() + 1);
    if (MultiSelect)
        SelectRow(FDataSet->RecNo() - 1, isLeft ? event->modifiers() : Qt::NoModifier);
    if (!isLeft)
        return;
    const bool hasButton = FColumns[static_cast<std::size_t>(cell.column())].HasButton;
    // A press on the button leaves the cell unarmed, so its release won't open the editor.
    if (hasButton && OnEditButtonClick
        && CellButtonRect(visualRect(cell)).contains(event->position().toPoint()))
        OnEditButtonClick(cell.column());
    else
        FArmedCell = cell;
    FSecondPress = armed == cell;
}

void ThxDBGrid::mouseReleaseEvent(QMouseEvent *event)
{
    const QModelIndex cell = indexAt(event->position().toPoint());
    if (event->button() != Qt::LeftButton || !FSecondPress || cell != FArmedCell || event->modifiers())
        return;
    TBooleanStrings strings;
    if (IsBooleanField(ColumnField(cell.column()), strings))
        ToggleBooleanField(cell.column());
    else
        StartEditor();
}

void ThxDBGrid::mouseDoubleClickEvent(QMouseEvent *event)
{
    // Qt sends this in place of the second press, so it has to count as one.
    mousePressEvent(event);
    if (OnDblClick && event->button() == Qt::LeftButton && indexAt(event->position().toPoint()).isValid())
        OnDblClick();
}

void ThxDBGrid::wheelEvent(QWheelEvent *event)
{
    constexpr int notch = 120;
    FWheelDelta += event->angleDelta().y();
    // Fine wheels send parts of a notch: three deltas of 50 make 150, which is one notch with 30
    // kept for the next event.
    const int notches = FWheelDelta / notch;
    FWheelDelta -= notches * notch;
    event->accept();
    if (notches == 0 || !Active())
        return;
    setFocus(Qt::MouseFocusReason);
    const bool control = event->modifiers() & Qt::ControlModifier,
               shift = event->modifiers() & Qt::ShiftModifier;
    const bool byPage = control && (notches < 0 || !shift);
    const int step = byPage ? VisibleRowCount() - 1 : shift ? 2 : 1;
    CommitEditor();
    FDataSet->MoveBy(-notches * step);
}

void ThxDBGrid::ScrollBarMoved(int action)
{
    if (!Active() || FDataSet->IsEmpty())
        return;
    QScrollBar &bar = *verticalScrollBar();
    const int page = VisibleRowCount() - 1;
    const auto moveBy = [&](int distance) {
        // Qt has already set the slider to the proposed place; putting it back keeps the view from
        // scrolling by itself.
        bar.setSliderPosition(bar.value()); // the view follows the current row
        FDataSet->MoveBy(distance);
    };
    CommitEditor();
    switch (action) {
    case QAbstractSlider::SliderSingleStepAdd:
        moveBy(1);
        break;
    case QAbstractSlider::SliderSingleStepSub:
        moveBy(-1);
        break;
    case QAbstractSlider::SliderPageStepAdd:
        moveBy(page);
        break;
    case QAbstractSlider::SliderPageStepSub:
        moveBy(-page);
        break;
    default: { // the thumb's place among all rows
        const int position = bar.sliderPosition();
        bar.setValue(position);
        const std::int64_t last = FDataSet->RecordCount() - 1;
        // With 1001 records, a maximum of 990 and the thumb at 495, 1000 * 495 / 990 gives 500, so
        // record 501. The product is taken in 64 bits, as it can exceed an int.
        FDataSet->SetRecNo(1 + static_cast<int>(bar.maximum() > 0 ? last * position / bar.maximum() : 0));
        break;
    }
    }
    if (OnAfterScroll)
        OnAfterScroll();
}
