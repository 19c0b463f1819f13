/*
 * Binds a grid to a reference dataset, stores unfinished edits when it is destroyed and fits its
 * columns at each resize. Fitting starts from the wanted widths, not from the last result, and
 * then moves spare room to columns whose titles would be cut.
 */
#include "viewer/reference/reference_grid.h"

#include "foundation/application.h"

#include <cstdlib>

TReferenceGrid::TReferenceGrid(QWidget *parent, TkivClientDataSet &table, std::vector<TGridColumn> columns)
    : ThxDBGrid(parent), FTable(table)
{
    SortEnabled = false;
    for (const TGridColumn &column : columns)
        table.FieldByName(column.FieldName).DisplayLabel = column.Title;
    SetDataSet(&table);
    SetColumns(std::move(columns));
}

TReferenceGrid::~TReferenceGrid()
{
    try {
        CommitEditor();
        FTable.CheckBrowseMode();
    } catch (...) {
        ReportCurrentException();
        // An exception must not leave a destructor, so a failed save is reported and the edit is
        // given up.
        FTable.Cancel();
    }
    // The grid lets go of the dataset here, before the member OwnTable may destroy it.
    SetDataSet(nullptr);
}

void TReferenceGrid::resizeEvent(QResizeEvent *event)
{
    ThxDBGrid::resizeEvent(event);
    if (FitsColumns)
        FitColumns();
}

void TReferenceGrid::FitColumns()
{
    constexpr int margins = 12;
    TakeWantedWidths();
    FitGridColumns(*this);
    std::vector<TGridColumn> columns = Columns();
    const auto spare = [this](const TGridColumn &column) {
        // Negative when the title does not fit; hidden columns neither need nor give room.
        return column.Visible ? column.Width - fontMetrics().horizontalAdvance(column.Title) - margins : 0;
    };
    int missing = 0, room = 0;
    for (const TGridColumn &column : columns)
        (spare(column) < 0 ? missing : room) += std::abs(spare(column));
    if (missing > 0 && missing <= room) {
        // Each wide column gives in proportion to its spare room, rounded up so that the sum
        // suffices. With spares of -20, 30 and 50, missing is 20 and room 80: the first gains 20,
        // the others lose 8 and 13. As missing is at most room, none gives more than its spare.
        for (TGridColumn &column : columns)
            column.Width -= spare(column) < 0 ? spare(column) : (spare(column) * missing + room - 1) / room;
        SetColumns(std::move(columns));
        AlignGridTitles(*this);
    }
    for (const TGridColumn &column : Columns())
        FWidths[column.FieldName].Fitted = column.Width;
}

// Not those that an earlier size has left: each would distort them more. Once the user has changed
// one, he wants them as they are.
void TReferenceGrid::TakeWantedWidths()
{
    std::vector<TGridColumn> columns = Columns();
    // On the first call the fitted widths are still 0, so the widths given to the constructor are
    // taken as the wanted ones.
    const bool isAsFitted = std::ranges::all_of(columns, [this](const TGridColumn &column) {
        return column.Width == FWidths[column.FieldName].Fitted;
    });
    if (!isAsFitted) {
        for (const TGridColumn &column : columns)
            FWidths[column.FieldName].Wanted = column.Width;
        return;
    }
    for (TGridColumn &column : columns)
        column.Width = FWidths[column.FieldName].Wanted;
    SetColumns(std::move(columns));
}
