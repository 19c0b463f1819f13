/*
 * Moves client table rows between a stored packet and the records in memory, together with their
 * change state. Loading reads the whole packet, folds each chain of stored states into one record
 * and only then closes the data set and installs the rows. Saving walks the records the other way
 * and numbers them from 1 for the change log. Fields are matched by name, so a file may list them
 * in another order than the data set. OpenFromFile goes through a temporary data set and takes
 * over just the visible rows.
 */
#include "database/client_dataset.h"

#include "database/data_packet.h"
#include "database/database_error.h"
#include "platform/files/byte_stream.h"

#include <QDir>
#include <QFileInfo>
#include <QScopedValueRollback>

#include <algorithm>
#include <unordered_map>

namespace {

// What a chain of stored records (an original, then its later states) says of one row.
struct TStoredRow {
    // Indexes from 0 into packet.Records, while the change log counts from 1. They are equal for a
    // row with a single stored state.
    std::size_t First, Last;
    std::uint32_t LogPosition; // 0 when the change log does not name it
};

// Follows the log's links from each record that has no original to its latest state. With three
// records and one entry of Record 3 and Original 1 the rows are {0, 2, 1} and {1, 1, 0}.
std::vector<TStoredRow> StoredRows(const TDataPacket &packet)
{
    const std::size_t count = packet.Records.size();
    std::vector<std::uint32_t> next(count + 1), position(count + 1);
    std::vector<bool> hasOriginal(count + 1);
    for (std::size_t i = 0; i < packet.ChangeLog.size(); ++i) {
        const TDataPacketChange &change = packet.ChangeLog[i];
        if (change.Record == 0 || change.Record > count || change.Original > count)
            RaiseDamagedPacket("неверный журнал изменений");
        position[change.Record] = static_cast<std::uint32_t>(i + 1);
        if (change.Original > 0) {
            next[change.Original] = change.Record;
            hasOriginal[change.Record] = true;
        }
    }
    std::vector<TStoredRow> rows;
    std::size_t seen = 0;
    for (std::size_t number = 1; number <= count; ++number) {
        if (hasOriginal[number])
            continue;
        std::size_t last = number;
        // The bound on seen ends a chain that runs in a circle.
        for (++seen; next[last] > 0 && seen <= count; ++seen)
            last = next[last];
        rows.push_back({number - 1, last - 1, position[last]});
    }
    // In a sound log each record is visited once. Two originals sharing one successor raise the
    // count, two successors of one original lower it.
    if (seen != count)
        RaiseDamagedPacket("неверный журнал изменений");
    return rows;
}

} // namespace

void TkivClientDataSet::LoadFromFile(const QString &fileName)
{
    TFileStream file(fileName, TFileMode::OpenRead);
    LoadFromStream(file);
}

void TkivClientDataSet::LoadFromStream(TByteStream &stream)
{
    // Reading, the chain check and the matching of fields come before Close, so a failure there
    // leaves the present rows open.
    TDataPacket packet = ReadDataPacket(stream);
    const std::vector<TStoredRow> rows = StoredRows(packet);
    const std::vector<int> columns = FHasOwnFields ? ColumnsOf(packet.Fields, true) : std::vector<int>();
    std::vector<TRecordPtr> records;
    std::vector<std::pair<std::uint32_t, TRecord *>> changes;
    for (const TStoredRow &row : rows) {
        TDataPacketRecord &first = packet.Records[row.First], &last = packet.Records[row.Last];
        const bool isLogged = row.LogPosition > 0;
        const bool isInserted = first.Status & rsInserted, isDeleted = last.Status & rsDeleted;
        const bool isHidden = last.Status & (rsOriginal | rsDeleted | rsUnused);
        // A hidden last state is kept only as the logged deletion of a row that did not begin as
        // an insertion. A row inserted and then deleted leaves no record.
        if (isHidden && (!isLogged || !isDeleted || isInserted))
            continue;
        const TChange change = !isLogged    ? TChange::None
                               : isDeleted  ? TChange::Deleted
                               : isInserted ? TChange::Inserted
                                            : TChange::Modified;
        TRecordValues original;
        // Copied, not moved: first and last can be the same record, whose values are moved out
        // just below.
        if (change == TChange::Modified)
            original = ToColumns(first.Values, columns);
        // A deleted row gets the values of its first state, a row with any other change those of
        // its last.
        TRecordPtr record = NewRecord(ToColumns(std::move(isDeleted ? first.Values : last.Values), columns));
        record->Change = change;
        record->Original = std::move(original);
        if (isLogged)
            changes.emplace_back(row.LogPosition, record.get());
        records.push_back(std::move(record));
    }
    // Rows come in storage order, but FChanges must follow the log, which SaveToStream writes back
    // in that order.
    std::sort(changes.begin(), changes.end());

    Close();
    TakeFields(packet.Fields);
    OpenWith(std::move(records));
    for (const auto &[position, record] : changes)
        FChanges.push_back(record);
    FAutoIncValue = packet.AutoIncValue;
    FFileProperties = std::move(packet.Properties);
}

void TkivClientDataSet::SaveToFile(const QString &fileName)
{
    TFileStream file(fileName, TFileMode::Replace);
    SaveToStream(file);
    // Reached only when SaveToStream has not raised.
    file.Commit();
}

void TkivClientDataSet::SaveToStream(TByteStream &stream)
{
    CheckActive();
    CheckBrowseMode();
    TDataPacket packet;
    packet.AutoIncValue = FAutoIncValue;
    packet.Properties = FFileProperties;
    // Value index of each packet column; the skipped fields leave gaps, so the two numberings can
    // differ.
    std::vector<std::size_t> stored;
    for (const auto &field : FFields) {
        if (field->Def().Kind == fkCalculated || field->DataType() == ftObject)
            continue;
        packet.Fields.push_back(field->Def());
        stored.push_back(static_cast<std::size_t>(field->Index()));
    }
    // Returns the new record's number counted from 1, as the change log needs it.
    const auto add = [&](std::uint8_t status, const TRecordValues &values) {
        TDataPacketRecord &record = packet.Records.emplace_back();
        record.Status = status;
        record.Values.reserve(stored.size());
        for (const std::size_t i : stored)
            record.Values.push_back(values[i]);
        return static_cast<std::uint32_t>(packet.Records.size());
    };
    packet.Records.reserve(FRecords.size());
    std::unordered_map<const TRecord *, TDataPacketChange> changes;
    for (const TRecordPtr &record : FRecords) {
        if (record->Change == TChange::None) {
            add(rsUnmodified, record->Values);
            continue;
        }
        TDataPacketChange &change = changes[record.get()];
        change.Status = record->Change == TChange::Inserted  ? rsInserted
                        : record->Change == TChange::Deleted ? rsDeleted
                                                             : rsModified;
        // The original goes first because ReadRecords links a record only to one with a lower
        // number. A modified row after one unmodified row becomes records 2 and 3, logged with
        // Original 2 and Record 3.
        if (record->Change == TChange::Modified)
            change.Original = add(rsOriginal, record->Original);
        change.Record = add(static_cast<std::uint8_t>(change.Status), record->Values);
    }
    // FChanges may hold only changed records of FRecords; for another one the lookup would add an
    // empty entry.
    for (const TRecord *record : FChanges)
        packet.ChangeLog.push_back(changes[record]);
    WriteDataPacket(stream, packet);
}

// Own fields ID, NAME and SUM over source fields name and id give {1, 0, -1}. With complete set, a
// missing fkData field raises instead of giving -1.
std::vector<int> TkivClientDataSet::ColumnsOf(const std::vector<TFieldDef> &source, bool complete) const
{
    std::vector<int> columns;
    for (const auto &field : FFields) {
        const auto it = std::find_if(source.begin(), source.end(), [&](const TFieldDef &def) {
            return def.Name.compare(field->Name(), Qt::CaseInsensitive) == 0;
        });
        if (it == source.end() && complete && field->Def().Kind == fkData)
            RaiseDatabaseError("В данных нет поля \"%1\".", field->Name());
        columns.push_back(it == source.end() ? -1 : static_cast<int>(it - source.begin()));
    }
    return columns;
}

void TkivClientDataSet::TakeFields(const std::vector<TFieldDef> &source)
{
    if (FHasOwnFields)
        return;
    FFields.clear();
    for (const TFieldDef &def : source)
        FFields.push_back(std::make_unique<TField>(*this, def, FieldCount()));
}

// An empty column list means the values already have the right layout. Otherwise a field with
// column -1 keeps a default value and the rest are converted to the own definition.
TRecordValues TkivClientDataSet::ToColumns(TRecordValues values, const std::vector<int> &columns) const
{
    if (columns.empty())
        return values;
    TRecordValues result(FFields.size());
    for (std::size_t i = 0; i < columns.size(); ++i) {
        if (columns[i] >= 0)
            result[i] = ToFieldValue(FFields[i]->Def(), values[static_cast<std::size_t>(columns[i])]);
    }
    return result;
}

void TkivClientDataSet::OpenFromFile()
{
    if (!FHasOwnFields)
        RaiseDatabaseError("У таблицы \"%1\" нет описания полей.", FName);
    TkivClientDataSet file;
    file.LoadFromFile(FileName);
    std::vector<TFieldDef> source;
    for (const auto &field : file.FFields)
        source.push_back(field->Def());
    const std::vector<int> columns = ColumnsOf(source, false);
    std::vector<TRecordPtr> records;
    // FView holds no deleted rows, and only values are passed on, so the file's change log is not
    // carried over.
    for (TRecord *record : file.FView)
        records.push_back(NewRecord(ToColumns(std::move(record->Values), columns)));
    Close();
    {
        const TControlsDisabler frozen(*this);
        // The rollback ends with this block, so First() runs with the earlier event setting.
        const QScopedValueRollback events(FEventEnabled, false);
        OpenWith(std::move(records));
    }
    First(); // what follows the cursor hears of the new rows
}

void TkivClientDataSet::OpenLexemDataSet(TkivClientDataSet &dataSet)
{
    if (dataSet.Active())
        return;
    const QFileInfo file(dataSet.FileName);
    if (file.exists()) {
        dataSet.OpenFromFile();
        return;
    }
    // Makes only the last directory of the path; its parent has to exist.
    QDir().mkdir(file.absolutePath());
    dataSet.CreateDataSet();
}
