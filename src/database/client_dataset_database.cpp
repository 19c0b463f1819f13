/*
 * Carries rows between a dataset in memory and a database or a remote link. Opening runs a select,
 * turns its columns into field definitions and its rows into records; ApplyUpdatesKIV sends the
 * logged changes back through a TUpdateWriter. In write-through mode StoreRow sends a post or
 * delete at once, while StoreTogether sets FWriter so that the posts within it share one
 * transaction. TOwnTransaction ends a transaction only where it also started it. Reload runs the
 * select remembered by the last Open again.
 */
#include "database/client_dataset.h"

#include "database/database_error.h"
#include "database/ib_utils.h"
#include "database/link_remote_db.h"
#include "database/update_writer.h"
#include "platform/files/byte_stream.h"

#include <QScopedValueRollback>

#include <ibase.h>

#include <algorithm>
#include <iterator>
#include <optional>

namespace {

constexpr int kMostBCDPlaces = 4; // more need the larger decimal

// Scale is negative for decimals: a 64-bit column of scale -2 has 2 places and becomes ftBCD, one
// of scale -6 becomes ftFMTBcd. SQL_SHORT stays ftBCD whatever its places.
TFieldType DecimalType(const TIBField &column, TFieldType whole)
{
    if (column.Scale() == 0)
        return whole;
    return -column.Scale() <= kMostBCDPlaces || column.SQLType() == SQL_SHORT ? ftBCD : ftFMTBcd;
}

// The type of the dataset's column for one of a query; none for what has no counterpart.
std::optional<TFieldType> FieldTypeOf(const TIBField &column)
{
    switch (column.SQLType()) {
    case SQL_TEXT:
    case SQL_VARYING:
        return ftWideString;
    case SQL_DOUBLE:
    case SQL_FLOAT:
        return ftFloat;
    case SQL_SHORT:
        return DecimalType(column, ftSmallint);
    case SQL_LONG:
        return DecimalType(column, ftInteger);
    case SQL_INT64:
        return DecimalType(column, ftLargeint);
    case SQL_TIMESTAMP:
        return ftDateTime;
    case SQL_TYPE_TIME:
        return ftTime;
    case SQL_TYPE_DATE:
        return ftDate;
    case SQL_BLOB:
        return column.SQLSubtype() == isc_blob_text ? ftMemo : ftBlob;
    case SQL_BOOLEAN:
    case kOldBooleanType:
        return ftBoolean;
    default:
        return {};
    }
}

// Size takes the length of a text but the decimal places of the two decimal types, so a scale of
// -2 gives 2.
TFieldDef FieldDefOf(const TIBField &column, TFieldType type)
{
    TFieldDef def{column.Name(), type};
    if (IsTextField(type))
        def.Size = column.Length();
    else if (type == ftBCD || type == ftFMTBcd)
        def.Size = -column.Scale();
    if (column.IsRequired())
        def.Attributes = faRequired;
    return def;
}

// A row holds only the ID of a blob; the content is read here through the query's own transaction,
// which must therefore still be active.
QVariant ValueOf(const TIBSQL &query, const TIBField &column, bool trimsPadding)
{
    // SQL_TEXT is the fixed-length type, padded with blanks by the database. Blanks at the end of
    // a SQL_VARYING value are data and stay.
    if (column.SQLType() == SQL_TEXT && !column.IsNull() && trimsPadding)
        return WithoutTrailingBlanks(column.AsString());
    if (column.SQLType() != SQL_BLOB || column.IsNull())
        return column.Value();
    const int charset = column.SQLSubtype() == isc_blob_text ? column.Scale() : csNone;
    return ReadBlobToBytes(query.Database(), query.Transaction(), column.AsBlobID(), charset);
}

// Starts a transaction that is not active and then also ends it: with Commit, or by
// a rollback when something fails before.
class TOwnTransaction {
public:
    // FStartedHere is settled before the start; afterwards Active() could no longer tell whose
    // transaction it is.
    explicit TOwnTransaction(TIBTransaction &transaction)
        : FTransaction(transaction), FStartedHere(!transaction.Active())
    {
        if (FStartedHere)
            FTransaction.StartTransaction();
    }
    ~TOwnTransaction()
    {
        try {
            if (FStartedHere && FTransaction.Active())
                FTransaction.Rollback();
        } catch (const std::exception &) { // the failure that led here says more
        }
    }
    void Commit()
    {
        if (FStartedHere)
            FTransaction.Commit();
    }

private:
    TIBTransaction &FTransaction;
    const bool FStartedHere;
};

TIBDatabase &Required(TIBDatabase *database, const QString &name)
{
    if (!database)
        RaiseDatabaseError("У таблицы \"%1\" нет базы данных.", name);
    return *database;
}

} // namespace

std::function<void(const QString &)> TkivClientDataSet::ShowError;

void TkivClientDataSet::Open(const QString &sqlSelect, const QVariantMap &params, TIBTransaction *transaction,
                             bool appendData)
{
    if (!appendData)
        Close();
    // Remembered when appending too: a later Reload then brings the rows of this select alone.
    FSelect = sqlSelect;
    FSelectParams = params;
    if (LinkRemoteDB) {
        OpenFromLink(sqlSelect, params);
        return;
    }
    // Needed even when the caller brings a transaction: FetchRows uses Database without a check of
    // its own.
    TIBTransaction ownTransaction(Required(Database, FName));
    SetTransactionParams(ownTransaction.Params, true);
    {
        // Both guards end with this block, also when FetchRows raises, so First already runs with
        // events and controls back on.
        const TControlsDisabler frozen(*this);
        const QScopedValueRollback events(FEventEnabled, false);
        FetchRows(transaction ? *transaction : ownTransaction, sqlSelect, params);
    }
    First(); // what follows the cursor hears of the new rows
}

// With ShowError set a failure does not raise and Open returns normally. Unless it was appending,
// the dataset is closed then, which the caller can see from Active().
void TkivClientDataSet::OpenFromLink(const QString &sqlSelect, const QVariantMap &params)
{
    TMemoryStream stream;
    QString errorText;
    if (LinkRemoteDB->OpenDataSet(stream, sqlSelect, params, errorText)) {
        stream.SetPosition(0);
        LoadFromStream(stream);
        return;
    }
    const QString text = QString("Ошибка чтения данных в таблицу \"%1\".\n%2").arg(FName, errorText);
    if (!ShowError)
        throw std::runtime_error(text.toStdString());
    ShowError(text);
}

// Collects the rows in a local list and touches the dataset only after the commit, so a select
// that fails halfway changes nothing here.
void TkivClientDataSet::FetchRows(TIBTransaction &transaction, const QString &sqlSelect,
                                  const QVariantMap &params)
{
    TOwnTransaction own(transaction);
    TIBSQL query(*Database, transaction, sqlSelect);
    query.SetParams(params);
    query.ExecQuery();

    std::vector<TFieldDef> source;
    std::vector<const TIBField *> fetched;
    for (int i = 0; i < query.FieldCount(); ++i) {
        if (const auto type = FieldTypeOf(query.Fields(i))) {
            source.push_back(FieldDefOf(query.Fields(i), *type));
            fetched.push_back(&query.Fields(i));
        }
    }
    // An empty list means that the dataset takes over the query's columns, and the values go in as
    // fetched.
    const std::vector<int> columns = FHasOwnFields || Active() ? ColumnsOf(source, true) : std::vector<int>();
    std::vector<TRecordPtr> records;
    for (; !query.Eof(); query.Next()) {
        TRecordValues values;
        values.reserve(fetched.size());
        for (const TIBField *column : fetched)
            values.push_back(ValueOf(query, *column, !DisableStringTrim));
        records.push_back(NewRecord(ToColumns(std::move(values), columns)));
    }
    own.Commit();

    if (!Active()) {
        TakeFields(source);
        OpenWith(std::move(records));
        return;
    }
    // A row being inserted is in the view alone and would be lost in the rebuild, so editing ends
    // first. The added rows skip FChanges and count as loaded.
    CheckBrowseMode();
    std::move(records.begin(), records.end(), std::back_inserter(FRecords));
    RebuildView(nullptr);
    Notify(TDataSetChange::Records);
}

void TkivClientDataSet::ApplyUpdatesKIV(const QString &tableName, const QString &keyFieldNames,
                                        TIBTransaction *transaction)
{
    ApplyUpdatesKIV(tableName, keyFieldNames, {}, transaction);
}

void TkivClientDataSet::ApplyUpdatesKIV(const QString &tableName, const QString &keyFieldNames,
                                        const QString &hiddenFieldNames, TIBTransaction *transaction)
{
    Post();
    if (ChangeCount() == 0)
        return;
    if (LinkRemoteDB) {
        TMemoryStream delta;
        SaveToStream(delta);
        delta.SetPosition(0);
        QString errorText;
        if (!LinkRemoteDB->ApplyUpdates(delta, tableName, keyFieldNames, errorText))
            throw std::runtime_error(errorText.toStdString());
    } else {
        TIBTransaction ownTransaction(Required(Database, FName));
        SetTransactionParams(ownTransaction.Params, false);
        WriteChanges(transaction ? *transaction : ownTransaction, tableName, keyFieldNames, hiddenFieldNames);
    }
    // Not reached when writing raises: the log is then still complete and the call can be
    // repeated.
    MergeChangeLog();
}

// All definitions are passed in field order, so an index means the same place there and in a row's
// values. With the fields ID, NAME and LINE the key "ID;LINE" becomes 0 and 2.
TUpdateWriter TkivClientDataSet::MakeWriter(TIBTransaction &transaction, const QString &tableName,
                                            const QString &keyFieldNames,
                                            const QString &hiddenFieldNames) const
{
    std::vector<TFieldDef> defs;
    for (const auto &field : FFields)
        defs.push_back(field->Def());
    const auto indexesOf = [this](const QString &names) {
        TUpdateWriter::TFieldIndexes indexes;
        for (const TOrderField field : ResolveOrder(ParseFieldNames(names)))
            indexes.push_back(static_cast<std::size_t>(field.Index));
        return indexes;
    };
    return {transaction, std::move(defs), tableName, indexesOf(keyFieldNames), indexesOf(hiddenFieldNames)};
}

void TkivClientDataSet::WriteChanges(TIBTransaction &transaction, const QString &tableName,
                                     const QString &keyFieldNames, const QString &hiddenFieldNames)
{
    TOwnTransaction own(transaction);
    {
        TUpdateWriter writer = MakeWriter(transaction, tableName, keyFieldNames, hiddenFieldNames);
        // The order of the log matters for keys that are used again: if row 5 was deleted and a
        // new row 5 posted later, the delete runs first. A deleted row has its original values in
        // Values, put back by DropRecord.
        for (const TRecord *record : FChanges) {
            if (record->Change == TChange::Inserted)
                writer.Insert(record->Values);
            else if (record->Change == TChange::Modified)
                writer.Update(record->Original, record->Values);
            else
                writer.Delete(record->Values);
        }
    }
    own.Commit();
}

// A table name that is not empty switches the mode on. The key also lets Reload find the current
// row again.
void TkivClientDataSet::WriteThrough(const QString &tableName, const QString &keyFieldNames)
{
    FStoredTable = tableName;
    FStoredKey = keyFieldNames;
    LogChanges = false;
}

// Post and Delete call this before they change the rows in memory, so an exception finds them
// untouched. Inside StoreTogether the shared writer is used, and the outer call handles a failure.
void TkivClientDataSet::StoreRow(const std::function<void(TUpdateWriter &)> &write)
{
    if (FStoredTable.isEmpty())
        return;
    if (FWriter) {
        write(*FWriter);
        return;
    }
    try {
        TIBTransaction transaction(Required(Database, FName));
        SetTransactionParams(transaction.Params, false);
        TOwnTransaction own(transaction);
        {
            TUpdateWriter writer = MakeWriter(transaction, FStoredTable, FStoredKey);
            write(writer);
        }
        own.Commit();
    } catch (const TRecordChangedError &) {
        // The try block has ended its transaction by now, and Reload reads in a new one. Other
        // errors skip this and so keep what the user typed.
        Reload();
        throw;
    }
}

void TkivClientDataSet::StoreTogether(const std::function<void()> &changes)
{
    // A nested call joins the outer group, which alone commits.
    if (FStoredTable.isEmpty() || FWriter) {
        changes();
        return;
    }
    // An edit begun earlier is stored in a transaction of its own and stays stored if the group
    // fails.
    CheckBrowseMode();
    try {
        TIBTransaction transaction(Required(Database, FName));
        SetTransactionParams(transaction.Params, false);
        TOwnTransaction own(transaction);
        {
            TUpdateWriter writer = MakeWriter(transaction, FStoredTable, FStoredKey);
            const QScopedValueRollback storing(FWriter, &writer);
            changes();
            // Posts an edit that the function left open, while the writer is still there to take
            // it.
            CheckBrowseMode();
        }
        own.Commit();
    } catch (...) {
        // Rows posted in the group already count in memory while the table has lost them by the
        // rollback, so here any error needs a reload.
        Reload();
        throw;
    }
}

// Shares the transaction of the group and is undone with it. Without WriteThrough there is no
// writer even inside StoreTogether, so this raises.
void TkivClientDataSet::StoreAlso(const QString &sql, const QVariantList &params)
{
    if (!FWriter)
        RaiseDatabaseError("Изменения таблицы \"%1\" не записываются вместе.", FName);
    FWriter->Execute(sql, params);
}

// A second dataset with the same columns runs the select, and its rows are taken over only once
// that has succeeded. Unposted edits and logged changes are dropped.
void TkivClientDataSet::Reload()
{
    CheckActive();
    TkivClientDataSet fresh(FName);
    for (const auto &field : FFields)
        fresh.AddField(field->Def());
    fresh.Database = Database;
    fresh.DisableStringTrim = DisableStringTrim;
    fresh.Open(FSelect, FSelectParams);

    const int index = FIndex;
    // Copied before the clearing below, as the current row may be FNewRecord. For a row in edit
    // these are the old values.
    const TRecordValues before = IsEmpty() ? TRecordValues() : Current()->Values;
    const auto keys = ResolveOrder(ParseFieldNames(FStoredKey));
    const auto isCurrent = [&](const TRecordPtr &record) {
        // Without keys all_of would accept the first row, hence the check. With the key ID and a
        // current ID of 7 the cursor goes to the new row 7, wherever it stands; if there is none,
        // it returns to its old index.
        return !keys.empty() && !before.empty() && std::ranges::all_of(keys, [&](const TOrderField &key) {
            const auto i = static_cast<std::size_t>(key.Index);
            return CompareFieldValues(record->Values[i], before[i]) == 0;
        });
    };
    FNewRecord.reset();
    FEditValues.clear();
    FChanges.clear();
    FState = dsBrowse;
    FRecords = std::move(fresh.FRecords);
    fresh.FView.clear();
    // The other dataset counted bookmarks by itself; numbers from this counter keep an old
    // bookmark from naming a different row.
    for (const TRecordPtr &record : FRecords)
        record->Bookmark = ++FLastBookmark;
    const auto current = std::ranges::find_if(FRecords, isCurrent);
    RebuildView(current == FRecords.end() ? nullptr : current->get());
    if (current == FRecords.end())
        SetCursor(index);
    Notify(TDataSetChange::Records);
    Raise(AfterScroll);
}
