#include "viewer/reference/reference_grid.h"

#include "foundation/application.h"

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
        FTable.Cancel();
    }
    SetDataSet(nullptr);
}

void TReferenceGrid::resizeEvent(QResizeEvent *event)
{
    ThxDBGrid::resizeEvent(event);
    if (FitsColumns)
        FitGridColumns(*this);
}
