/*
 * Serves the view from the dataset without storing any values: only the row count is kept, and it
 * changes between the begin and end calls that Qt's models require. data reads a cell through
 * WithCell, while setData writes to the dataset's current record.
 */
#include "foundation/controls/grid/grid_model.h"

#include "database/client_dataset.h"
#include "foundation/application.h"
#include "foundation/controls/grid/db_grid.h"

TGridModel::TGridModel(ThxDBGrid &grid) : QAbstractTableModel(&grid), FGrid(grid) {}

void TGridModel::ReadRowCount()
{
    const int count = FGrid.Active() ? FGrid.DataSet()->RecordCount() : 0;
    // Rows come and go at the end, wherever the record was: from 10 to 12 adds rows 10 and 11. An
    // equal count sends no signal.
    if (count > FRowCount) {
        beginInsertRows({}, FRowCount, count - 1);
        FRowCount = count;
        endInsertRows();
    } else if (count < FRowCount) {
        beginRemoveRows({}, count, FRowCount - 1);
        FRowCount = count;
        endRemoveRows();
    }
}

void TGridModel::ReadColumns()
{
    beginResetModel();
    FRowCount = FGrid.Active() ? FGrid.DataSet()->RecordCount() : 0;
    endResetModel();
}

int TGridModel::columnCount(const QModelIndex &parent) const
{
    return parent.isValid() ? 0 : static_cast<int>(FGrid.Columns().size());
}

QVariant TGridModel::data(const QModelIndex &index, int role) const
{
    if (role != Qt::DisplayRole && role != Qt::EditRole)
        return {};
    QString text;
    FGrid.WithCell(index.row(), index.column(), [&](const TField &field) { text = field.DisplayText(); });
    return text;
}

bool TGridModel::setData(const QModelIndex &index, const QVariant &value, int role)
{
    TField *field = FGrid.ColumnField(index.column());
    // Text that hasn't changed returns here, so merely closing an editor doesn't put the dataset
    // into edit state.
    if (role != Qt::EditRole || !field || value == data(index, Qt::EditRole))
        return false;
    try { // the view calls this from its signals
        if (!FGrid.BeginEdit())
            return false;
        // The index gives only the column; its row must be the current record.
        field->SetText(value.toString());
        return true;
    } catch (...) {
        ReportCurrentException();
        return false;
    }
}

Qt::ItemFlags TGridModel::flags(const QModelIndex &) const
{
    return Qt::ItemIsEnabled | Qt::ItemIsSelectable | Qt::ItemIsEditable; // the grid decides when
}
