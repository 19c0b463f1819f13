#pragma once

#include "database/client_dataset.h"
#include "foundation/controls/grid/grid_columns.h"

#include <QTableView>

#include <map>

class QToolButton;
class TGridModel;

// What a cell is drawn with. A handler may change it.
struct TCellLook {
    QFont Font;
    QColor Color; // of the text
    QColor Background;
};

struct TGridDrawStateEx {
    bool Highlight = false;
    bool ActiveRow = false;     // the dataset's current record
    bool MultiSelected = false; // highlighted on another row
};

// The stored texts of a text or number column that is shown as a check box.
struct TBooleanStrings {
    QString True, False;
    bool ClearIfFalse = false; // unchecking empties the field
};

// The table of every list window. It shows a dataset in the dataset's own order, and
// its current row is the dataset's: a click on a title sorts the dataset itself.
// Without a dataset, or when that has gone, it is empty.
class ThxDBGrid : public QTableView, private IDataSetObserver {
public:
    explicit ThxDBGrid(QWidget *parent = nullptr);
    ~ThxDBGrid() override;

    TkivClientDataSet *DataSet() const { return FDataSet; }
    void SetDataSet(TkivClientDataSet *dataSet);
    bool Active() const { return FDataSet && FDataSet->Active(); }

    // In the order shown, hidden ones included. Without any set the dataset's fields.
    const std::vector<TGridColumn> &Columns() const { return FColumns; }
    void SetColumns(std::vector<TGridColumn> columns);
    QString ColumnTitle(int column) const;
    TField *ColumnField(int column) const; // null when the dataset has none of that name
    int SelectedColumn() const { return currentIndex().column(); }
    void SelectColumn(int column);
    int SpaceForColumns() const;
    void SelectColumns(); // the button in the corner

    const TSortFields &SortFields() const;
    void SetSortFields(const TSortFields &fields);
    void TitleClick(int column, bool extend);

    using TBookmark = TkivClientDataSet::TBookmark;
    std::vector<TBookmark> SelectedRows() const;   // of a multi-select grid, in the order shown
    std::vector<TBookmark> RowsAsSelected() const; // the same in the order of their selection
    void SetSelectedRows(const std::vector<TBookmark> &rows);

    // Set before the grid is shown.
    bool ReadOnly = false;
    bool RowSelect = false; // the current row is highlighted, not its cell
    bool MultiSelect = false;
    bool AlwaysShowSelection = false; // without the focus too
    bool SortEnabled = true;
    bool ConfirmDelete = true;
    bool CancelOnExit = true; // drops a new row that nobody changed
    bool Tabs = false;        // the Tab key moves between cells
    QChar LevelDelimiterChar = '|';
    void SetTitleArrow(bool value); // the button of the column chooser

    std::function<void(const TField &, TCellLook &, const TGridDrawStateEx &)> OnGetCellParams;
    std::function<void(const TField &, QString &text)> OnGetCellText;
    std::function<bool(const TField &, TBooleanStrings &)> OnCheckIfBooleanField;
    std::function<bool(QPainter &, const QRect &, const TField &)> OnDrawBooleanField;
    std::function<void()> OnScrollData;  // the dataset moved
    std::function<void()> OnAfterScroll; // a scroll bar was used
    std::function<void()> OnSelectColumns;
    std::function<void(int column)> OnEditButtonClick;
    std::function<void()> OnDblClick; // on a row

    // For the parts of the grid.
    // Does nothing when there is no such row or field.
    void WithCell(int row, int column, const std::function<void(const TField &)> &function) const;
    bool BeginEdit(); // false when nothing may be changed
    void PaintCell(QPainter &canvas, const QRect &rect, int row, int column) const;
    void PaintIndicator(QPainter &canvas, const QRect &rect, int row) const;
    QWidget *CreateEditor(QWidget *parent, int column);

protected:
    void keyPressEvent(QKeyEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseMoveEvent(QMouseEvent *) override {} // a drag selects nothing
    void mouseReleaseEvent(QMouseEvent *event) override;
    void mouseDoubleClickEvent(QMouseEvent *event) override;
    void wheelEvent(QWheelEvent *event) override;
    void focusInEvent(QFocusEvent *event) override;
    void focusOutEvent(QFocusEvent *event) override;
    void closeEditor(QWidget *editor, QAbstractItemDelegate::EndEditHint hint) override;
    void updateGeometries() override;
    void CommitEditor(); // what is being typed goes into the row

private:
    void DataSetChanged(TDataSetChange change) override;
    void DataSetGone() override { SetDataSet(nullptr); }
    void ShowColumns();
    void TakeColumnsOfDataSet();
    int DefaultWidth(const TGridColumn &column) const;
    void ShowCurrentRow();
    void ScrollBarMoved(int action);

    bool CanModify(int column) const;
    bool IsBooleanField(const TField *field, TBooleanStrings &strings) const;
    void ToggleBooleanField(int column);
    bool IsHighlighted(int row, int column) const;
    QRect CellButtonRect(const QRect &cell) const;
    void PaintBoolean(QPainter &canvas, const QRect &rect, const TField &field,
                      const TBooleanStrings &strings) const;

    void StartEditor(QKeyEvent *typed = nullptr);
    bool HandleMoveKey(const QKeyEvent &event);
    bool HandleEditKey(QKeyEvent &event);
    void MoveRow(int distance, bool extendSelection);
    void MoveColumn(int direction);
    void DeleteRow();
    void SelectRow(int row, Qt::KeyboardModifiers modifiers);
    void AddToSelection(TBookmark row);
    void SelectRange(int fromRow, int toRow);
    int VisibleRowCount() const;

    TkivClientDataSet *FDataSet = nullptr;
    TGridModel *FModel;
    QToolButton *FTitleButton;
    std::vector<TGridColumn> FColumns;
    bool FOwnColumns = false;
    bool FShowingColumns = false;
    TSortFields FSortFields;

    std::map<TBookmark, int> FSelectedRows; // and which of them came first
    int FLastSelected = 0;
    int FAnchorRow = 0; // where a selection by Shift begins
    QWidget *FEditor = nullptr;
    QModelIndex FArmedCell;    // of the last left press
    bool FSecondPress = false; // on the same cell: toggles or edits
    int FWheelDelta = 0;
};
