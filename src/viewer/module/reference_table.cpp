#include "viewer/module/reference_table.h"

#include "database/ib_utils.h"
#include "foundation/controls/grid/db_grid.h"

#include <QApplication>

#include <algorithm>

namespace {

int SelectNumber(TIBDatabase &database, const QString &select, bool readOnly)
{
    TIBTransaction transaction(database);
    SetTransactionParams(transaction.Params, readOnly);
    transaction.StartTransaction();
    int number = 0;
    {
        TIBSQL query(database, transaction, select);
        query.ExecQuery();
        number = query.Fields(0).AsInteger();
    }
    transaction.Commit();
    return number;
}

// The table hears of a cell only when the user leaves it.
bool IsCellTyped(const TkivClientDataSet &table)
{
    const QWidget *const editor = QApplication::focusWidget();
    for (const QWidget *widget = editor; widget; widget = widget->parentWidget())
        if (const auto *const grid = dynamic_cast<const ThxDBGrid *>(widget))
            return grid != editor && grid->DataSet() == &table;
    return false;
}

} // namespace

int GeneratePrimaryKeyValue(TIBDatabase &database, const QString &generator)
{
    return SelectNumber(database, "select gen_id(" + generator + ", 1) from RDB$DATABASE", false);
}

TReferenceTable::TReferenceTable(TIBDatabase *hostDatabase, const QString &tableName,
                                 std::vector<TFieldDef> fields, const QString &generator)
    : Table(tableName), FDatabase(hostDatabase), FTableName(tableName), FGenerator(generator)
{
    Table.Database = hostDatabase;
    Table.SetFieldDefs(std::move(fields));
    Table.SetIndexFieldNames("ID");
    if (hostDatabase)
        Table.WriteThrough(tableName, "ID");
    Table.OnNewRecord = [this] {
        Table.FieldByName("ID").SetValue(NewID());
        if (OnNewRow)
            OnNewRow();
    };
    Table.BeforePost = [this] { GiveFreeID(); };
    Table.BeforeCancel = [this] {
        if (Table.State() == dsInsert && Table.FieldByName("ID").AsInteger() == FNextID - 1)
            --FNextID;
    };
}

void TReferenceTable::ReadAnew()
{
    if (!FDatabase || !Table.Active())
        return;
    FIsOutdated = true;
    try {
        DataSet();
    } catch (const std::exception &) { // whoever needs it next tries again, and is told
    }
    FIsOutdated = true;
}

TkivClientDataSet &TReferenceTable::DataSet()
{
    if (FIsOutdated && Table.State() == dsBrowse && !IsCellTyped(Table)) {
        Table.Reload();
        FIsOutdated = false;
    }
    if (Table.Active())
        return Table;
    if (FDatabase) {
        QStringList names;
        for (int i = 0; i < Table.FieldCount(); ++i)
            names.append(Table.Fields(i).Name());
        Table.Open("SELECT " + names.join(',') + " FROM " + FTableName);
    } else {
        Table.CreateDataSet();
    }
    FNextID = 1;
    Table.WithEachRecord([this] { FNextID = std::max(FNextID, Table.FieldByName("ID").AsInteger() + 1); });
    return Table;
}

int TReferenceTable::NewID()
{
    return FDatabase && !FGenerator.isEmpty() ? GeneratePrimaryKeyValue(*FDatabase, FGenerator) : FNextID++;
}

// Another workstation may have taken the number since the table was read.
void TReferenceTable::GiveFreeID()
{
    if (!FDatabase || !FGenerator.isEmpty() || Table.State() != dsInsert)
        return;
    const int lastID = SelectNumber(*FDatabase, "select coalesce(max(ID), 0) from " + FTableName, true);
    TField &id = Table.FieldByName("ID");
    if (id.AsInteger() > lastID)
        return;
    id.SetValue(lastID + 1);
    FNextID = lastID + 2;
}

TReferenceItems TReferenceTable::Items(const char *textField)
{
    TReferenceItems items;
    const TkivClientDataSet &table = DataSet();
    Table.WithEachRecord([&] {
        items.push_back({table.FieldByName("ID").AsInteger(), table.FieldByName(textField).AsString()});
    });
    std::ranges::stable_sort(items, {}, &TReferenceItem::ID);
    return items;
}

bool TReferenceTable::WithRow(int id, const std::function<void()> &function)
{
    const TField &rowID = DataSet().FieldByName("ID");
    bool isFound = false;
    Table.WithEachRecord([&] {
        if (isFound || rowID.IsNull() || rowID.AsInteger() != id)
            return;
        isFound = true;
        function();
    });
    return isFound;
}
