/*
 * Ties a table view to a dataset that it observes: DataSetChanged turns each notice into new
 * columns, a new row count or a new current row. FColumns holds the columns in the order shown;
 * what the user does to the header is written back into it, and ShowColumns brings it onto the
 * view. A click on a title works out a list of sort fields, with which SetSortFields sorts the
 * dataset itself. Cell contents are reached through WithCell, which visits the record of a row for
 * the length of one call.
 */
#include "foundation/controls/grid/db_grid.h"

#include "foundation/application.h"
#include "foundation/controls/grid/grid_model.h"
#include "foundation/controls/grid/grid_parts.h"
#include "foundation/controls/grid/select_grid_columns.h"

#include <QApplication>
#include <QScopedValueRollback>
#include <QScrollBar>
#include <QToolButton>

#include <algorithm>

ThxDBGrid::ThxDBGrid(QWidget *parent)
    : QTableView(parent), FModel(new TGridModel(*this)), FTitleButton(new QToolButton(this))
{
    setItemDelegate(new TGridCells(*this));
    setHorizontalHeader(new TGridTitles(*this));
    setVerticalHeader(new TGridIndicator(*this));
    setModel(FModel);
    // The view's own selection stays off; the selected rows are kept as bookmarks in
    // FSelectedRows.
    setSelectionMode(NoSelection);
    setCornerButtonEnabled(false);
    // StartEditor passes one of these two triggers to edit(), which opens an editor just for
    // triggers that are enabled here.
    setEditTriggers(EditKeyPressed | AnyKeyPressed);
    setHorizontalScrollMode(ScrollPerPixel);
    setWordWrap(false);
    FTitleButton->setArrowType(Qt::DownArrow);
    FTitleButton->setFocusPolicy(Qt::NoFocus);
    FTitleButton->hide();

    ConnectHandler(FTitleButton, &QToolButton::clicked, this, &ThxDBGrid::SelectColumns);
    ConnectHandler(horizontalHeader(), &QHeaderView::sectionClicked, this, [this](int column) {
        TitleClick(column, QApplication::keyboardModifiers() & (Qt::ShiftModifier | Qt::ControlModifier));
    });
    ConnectHandler(horizontalHeader(), &QHeaderView::sectionResized, this,
                   [this](int column, int, int width) {
                       // Widths that ShowColumns sets itself are not the user's, and the 0
                       // reported for a column being hidden must not replace the width it gets
                       // back when shown.
                       if (!FShowingColumns && width > 0)
                           FColumns[static_cast<std::size_t>(column)].Width = width;
                   });
    ConnectHandler(
        horizontalHeader(), &QHeaderView::sectionMoved, this,
        [this] {
            // Logical indexes still follow the old FColumns. With A, B, C and C dragged to the
            // front, the visual places hold 2, 0, 1, which gives C, A, B.
            std::vector<TGridColumn> columns;
            for (int i = 0; i < horizontalHeader()->count(); ++i)
                columns.push_back(FColumns[static_cast<std::size_t>(horizontalHeader()->logicalIndex(i))]);
            SetColumns(std::move(columns));
        },
        Qt::QueuedConnection); // the header is still busy with the move
    ConnectHandler(verticalScrollBar(), &QScrollBar::actionTriggered, this, &ThxDBGrid::ScrollBarMoved);
    ConnectHandler(horizontalScrollBar(), &QScrollBar::actionTriggered, this, [this] {
        if (OnAfterScroll)
            OnAfterScroll();
    });
}

ThxDBGrid::~ThxDBGrid()
{
    // The dataset may outlive the grid and would go on notifying a destroyed object.
    if (FDataSet)
        FDataSet->RemoveObserver(this);
}

void ThxDBGrid::SetDataSet(TkivClientDataSet *dataSet)
{
    if (FDataSet)
        FDataSet->RemoveObserver(this);
    FDataSet = dataSet;
    // The sort fields belong to the old dataset. The Layout notice below then rebuilds the grid,
    // for a null dataset too.
    FSortFields.clear();
    if (FDataSet)
        FDataSet->AddObserver(this);
    DataSetChanged(TDataSetChange::Layout);
}

void ThxDBGrid::DataSetChanged(TDataSetChange change)
{
    try {
        // Relies on the order of the enumerators: for kinds up to Records the editor closes
        // without a commit, since its row may no longer be the same one.
        if (change <= TDataSetChange::Records && FEditor)
            closeEditor(FEditor, QAbstractItemDelegate::RevertModelCache);
        if (change == TDataSetChange::Layout) {
            FSelectedRows.clear();
            if (!FOwnColumns)
                TakeColumnsOfDataSet();
            // The model is read after FColumns has been settled, and the widths are set after the
            // model has its columns.
            FModel->ReadColumns();
            ShowColumns();
        } else if (change == TDataSetChange::Records) {
            FModel->ReadRowCount();
        }
        ShowCurrentRow();
        viewport()->update();
        verticalHeader()->viewport()->update();
        if (change == TDataSetChange::Cursor && OnScrollData)
            OnScrollData();
    } catch (...) {
        // Errors are reported here and do not pass through the dataset that is sending the notice.
        ReportCurrentException();
    }
}

void ThxDBGrid::TakeColumnsOfDataSet()
{
    FColumns.clear();
    // A missing or closed dataset ends the loop at once and leaves no columns.
    for (int i = 0; Active() && i < FDataSet->FieldCount(); ++i) {
        const TFieldDef &def = FDataSet->Fields(i).Def();
        if (!(def.Attributes & faHidden))
            FColumns.emplace_back().FieldName = def.Name;
    }
}

void ThxDBGrid::SetColumns(std::vector<TGridColumn> columns)
{
    // Has to come first: the open editor belongs to a column index that may mean another field
    // afterwards.
    CommitEditor();
    // The order counts and different lengths are unequal. When just widths, titles or visibility
    // differ, the model is not read again.
    const bool sameFields =
        std::equal(columns.begin(), columns.end(), FColumns.begin(), FColumns.end(),
                   [](const auto &a, const auto &b) { return a.FieldName == b.FieldName; });
    FColumns = std::move(columns);
    // From now on a Layout notice leaves the columns alone, even if the dataset has other fields.
    FOwnColumns = true;
    if (!sameFields)
        FModel->ReadColumns();
    ShowColumns();
    ShowCurrentRow();
}

void ThxDBGrid::ShowColumns()
{
    // Keeps sectionResized from writing back the widths set below, and is reset on an exception
    // too.
    const QScopedValueRollback showing(FShowingColumns, true);
    verticalHeader()->setDefaultSectionSize(fontMetrics().height() + 6);
    for (int i = 0; i < static_cast<int>(FColumns.size()); ++i) {
        TGridColumn &column = FColumns[static_cast<std::size_t>(i)];
        // The computed width is stored, so it is worked out once and later calls keep it.
        if (column.Width <= 0 && FDataSet) // whose fields say how long the texts are
            column.Width = DefaultWidth(column);
        setColumnWidth(i, column.Width);
        setColumnHidden(i, !column.Visible);
    }
    horizontalHeader()->viewport()->update();
}

int ThxDBGrid::DefaultWidth(const TGridColumn &column) const
{
    constexpr int minChars = 8, maxChars = 40, margins = 12;
    // The index comes from the address, so the argument must be an element of FColumns itself,
    // never a copy.
    const auto index = static_cast<int>(&column - FColumns.data());
    const TField *field = ColumnField(index);
    // A size of 100 counts as 40 characters, a size of 3 or a missing field as 8. With characters
    // 7 pixels wide, 40 give 40 * 7 + 12 = 292, unless the title needs more.
    const int chars = std::clamp(field ? field->Size() : 0, minChars, maxChars);
    return std::max(chars * fontMetrics().averageCharWidth(),
                    fontMetrics().horizontalAdvance(ColumnTitle(index)))
           + margins;
}

QString ThxDBGrid::ColumnTitle(int column) const
{
    const TGridColumn &shown = FColumns[static_cast<std::size_t>(column)];
    // The column's own title wins, then the label of the field, then the bare field name.
    if (!shown.Title.isEmpty())
        return shown.Title;
    const TField *field = ColumnField(column);
    return field && !field->DisplayLabel.isEmpty() ? field->DisplayLabel : shown.FieldName;
}

TField *ThxDBGrid::ColumnField(int column) const
{
    // Column -1, which SelectedColumn gives without a current cell, is allowed and finds no field.
    const bool exists = FDataSet && column >= 0 && column < static_cast<int>(FColumns.size());
    return exists ? FDataSet->FindField(FColumns[static_cast<std::size_t>(column)].FieldName) : nullptr;
}

int ThxDBGrid::SpaceForColumns() const
{
    // The scroll bar is deducted whether it is visible or not, so the result does not jump when it
    // appears.
    const int bar = style()->pixelMetric(QStyle::PM_ScrollBarExtent, nullptr, this);
    const int indicator = verticalHeader()->isHidden() ? 0 : verticalHeader()->sizeHint().width();
    return width() - bar - 2 * frameWidth() - indicator;
}

void ThxDBGrid::SetTitleArrow(bool value)
{
    FTitleButton->setVisible(value);
}

void ThxDBGrid::updateGeometries()
{
    QTableView::updateGeometries();
    const QRect titles = horizontalHeader()->geometry(), indicator = verticalHeader()->geometry();
    // The button fills the corner where the two headers meet, and has to be raised above them as
    // their sibling.
    FTitleButton->setGeometry(indicator.left(), titles.top(), indicator.width(), titles.height());
    FTitleButton->raise();
}

void ThxDBGrid::SelectColumns()
{
    if (FColumns.empty())
        return;
    if (OnSelectColumns)
        OnSelectColumns();
    else
        ShowSelectColumns(font(), *this);
}

const TSortFields &ThxDBGrid::SortFields() const
{
    static const TSortFields none;
    const bool isItsOrder = FDataSet && FDataSet->Order() == FSortFields; // others may have sorted it since
    return isItsOrder ? FSortFields : none;
}

void ThxDBGrid::SetSortFields(const TSortFields &fields)
{
    if (!Active()) {
        FSortFields.clear();
        return;
    }
    CommitEditor();
    FDataSet->CheckBrowseMode();
    QApplication::setOverrideCursor(Qt::WaitCursor);
    // A shared_ptr calls its deleter even for a null pointer, so the cursor is restored on every
    // way out, exceptions included.
    const std::shared_ptr<void> cursor(nullptr, [](void *) { QApplication::restoreOverrideCursor(); });
    const TControlsDisabler frozen(*FDataSet);

    TSortFields sortable;
    for (const TSortField &sort : fields) {
        const TField &field = FDataSet->FieldByName(sort.Name);
        // Such a field is left out with a beep, while the others still sort.
        if (IsBlobField(field.DataType()) || field.Def().Kind == fkCalculated)
            QApplication::beep();
        else
            sortable.push_back({field.Name(), sort.Order});
    }
    FDataSet->Sort(sortable);
    // Stored after Sort has succeeded; SortFields compares it with the dataset's order to tell
    // whether this sorting still holds.
    FSortFields = std::move(sortable);
    FSelectedRows.clear();
    horizontalHeader()->viewport()->update();
}

void ThxDBGrid::TitleClick(int column, bool extend)
{
    const TField *field = ColumnField(column);
    if (!SortEnabled || !Active() || !field)
        return;
    const auto isField = [&](const TSortField &sort) {
        return sort.Name.compare(field->Name(), Qt::CaseInsensitive) == 0;
    };
    // Empty when the dataset has since been sorted by others, so the click starts afresh.
    TSortFields fields = SortFields();
    const auto old = std::find_if(fields.begin(), fields.end(), isField);
    const bool sorted = old != fields.end();
    const bool ascending = sorted && old->Order;
    // Repeated clicks go from ascending to descending to unsorted. A plain click replaces the
    // whole list: !sorted is true for a new field and false for an ascending one. With extend,
    // just this field changes and the others keep their places.
    if (!extend)
        fields = sorted && !ascending ? TSortFields{} : TSortFields{{field->Name(), !sorted}};
    else if (ascending)
        old->Order = false;
    else if (sorted)
        fields.erase(old);
    else
        fields.push_back({field->Name(), true});
    SetSortFields(fields);
}

void ThxDBGrid::WithCell(int row, int column, const std::function<void(const TField &)> &function) const
{
    const TField *field = ColumnField(column);
    if (!field || !Active() || row < 0 || row >= FDataSet->RecordCount()) // the view may lag behind
        return;
    // Rows count from 0 and records from 1, so row 0 is record 1.
    FDataSet->WithRecord(row + 1, [&] { function(*field); });
}
