/*
 * Keeps a table in memory with a cursor, an edit state and events. FRecords owns the records,
 * FView points to those on show, and the cursor FIndex moves between FRangeBegin and FRangeEnd,
 * which is exclusive. Field values are read through ShownValues, which picks the probed record,
 * the edit buffer or the current record. Moves end in ScrollTo, and observers hear of changes
 * through Notify, which holds them back while controls are disabled.
 */
#include "database/client_dataset.h"

#include "database/data_packet.h"
#include "database/database_error.h"

#include <QScopedValueRollback>

#include <algorithm>

TkivClientDataSet::TkivClientDataSet(QString name) : FName(std::move(name)) {}

TkivClientDataSet::~TkivClientDataSet()
{
    // The list is emptied first, so that an observer that signs off during the call does not
    // disturb the loop.
    for (IDataSetObserver *observer : std::exchange(FObservers, {}))
        observer->DataSetGone();
}

TField &TkivClientDataSet::AddField(TFieldDef def)
{
    if (Active())
        RaiseDatabaseError("Таблица \"%1\" открыта: поля добавить нельзя.", FName);
    if (FindField(def.Name))
        RaiseDatabaseError("Поле \"%1\" уже есть в таблице.", def.Name);
    // Close keeps fields that were added here and drops them otherwise.
    FHasOwnFields = true;
    // The index is also the field's place in the values of a record, which is why fields can't be
    // added to an open table.
    FFields.push_back(std::make_unique<TField>(*this, std::move(def), FieldCount()));
    return *FFields.back();
}

void TkivClientDataSet::SetFieldDefs(std::vector<TFieldDef> defs)
{
    for (TFieldDef &def : defs)
        AddField(std::move(def));
}

TField *TkivClientDataSet::FindField(QAnyStringView name) const
{
    for (const auto &field : FFields) {
        if (QAnyStringView::compare(field->Name(), name, Qt::CaseInsensitive) == 0)
            return field.get();
    }
    return nullptr;
}

TField &TkivClientDataSet::FieldByName(QAnyStringView name) const
{
    if (TField *field = FindField(name))
        return *field;
    RaiseDatabaseError("В таблице нет поля \"%1\".", name.toString());
}

void TkivClientDataSet::CreateDataSet()
{
    if (!FHasOwnFields)
        RaiseDatabaseError("У таблицы \"%1\" нет описания полей.", FName);
    Close();
    OpenWith({});
}

void TkivClientDataSet::OpenWith(std::vector<TRecordPtr> records)
{
    // Comes before anything changes: if the order can't be resolved, the table stays closed.
    FOrderFields = ResolveOrder(FOrder);
    Raise(BeforeOpen);
    FRecords = std::move(records);
    // Set before the notices, so that observers and handlers find the table open.
    FState = dsBrowse;
    RebuildView(nullptr);
    Notify(TDataSetChange::Layout);
    Raise(AfterOpen);
    Raise(AfterScroll);
}

TkivClientDataSet::TRecordPtr TkivClientDataSet::NewRecord(TRecordValues values)
{
    auto record = std::make_unique<TRecord>();
    record->Values = std::move(values);
    // Close does not reset the counter, so an old bookmark does not match a record made after
    // reopening. Bookmark() returns 0 for no record.
    record->Bookmark = ++FLastBookmark;
    return record;
}

void TkivClientDataSet::Close()
{
    if (!Active())
        return;
    Raise(BeforeClose);
    ClearRecords();
    FAutoIncValue = 0;
    FFileProperties.clear();
    FState = dsInactive;
    if (!FHasOwnFields)
        FFields.clear();
    Notify(TDataSetChange::Layout);
    Raise(AfterClose);
}

void TkivClientDataSet::EmptyDataSet()
{
    CheckActive();
    ClearRecords();
    // A record being edited or inserted is dropped without being stored.
    FState = dsBrowse;
    Notify(TDataSetChange::Records);
}

void TkivClientDataSet::ClearRecords()
{
    // Emptied before FRecords, which owns what it points to.
    FView.clear();
    FChanges.clear();
    FRecords.clear();
    FNewRecord.reset();
    FEditValues.clear();
    FHasRange = false;
    // Must precede SetCursor, which clamps to the range.
    UpdateRange();
    SetCursor(0);
}

void TkivClientDataSet::First()
{
    CheckActive();
    CheckBrowseMode();
    ScrollTo(FRangeBegin, true, IsEmpty());
}

void TkivClientDataSet::Last()
{
    CheckActive();
    CheckBrowseMode();
    // In an empty range this index lies before the beginning; SetCursor brings it back.
    ScrollTo(FRangeEnd - 1, IsEmpty(), true);
}

int TkivClientDataSet::MoveBy(int distance)
{
    CheckActive();
    CheckBrowseMode();
    if (IsEmpty() || distance == 0)
        return 0;
    // Computed in 64 bits, as a large distance would overflow an int. With a range of 0 to 10 and
    // FIndex 7, MoveBy(5) wants 12, stops at 9, returns 2 and sets FEof.
    const std::int64_t wanted = std::int64_t{FIndex} + distance;
    const auto target = static_cast<int>(std::clamp<std::int64_t>(wanted, FRangeBegin, FRangeEnd - 1));
    const int moved = target - FIndex;
    if (moved != 0) {
        ScrollTo(target, wanted < target, target < wanted);
    } else {
        // At the edge nothing scrolls and no event is raised, but the flag must change, or a loop
        // that runs until the end would not stop.
        FBof = distance < 0;
        FEof = distance > 0;
    }
    return moved;
}

int TkivClientDataSet::RecNo() const
{
    if (FProbed)
        return FProbedRecNo;
    // Counts from 1 within the range: FIndex 7 in a range from 5 is record 3. IndexOfRecNo is the
    // inverse.
    return IsEmpty() ? 0 : FIndex - FRangeBegin + 1;
}

int TkivClientDataSet::IndexOfRecNo(int recNo) const
{
    if (recNo < 1 || recNo > RecordCount())
        RaiseDatabaseError("В таблице нет записи № %1.", QString::number(recNo));
    return FRangeBegin + recNo - 1;
}

void TkivClientDataSet::SetRecNo(int recNo)
{
    CheckActive();
    CheckBrowseMode();
    ScrollTo(IndexOfRecNo(recNo));
}

void TkivClientDataSet::WithRecord(int recNo, const std::function<void()> &function)
{
    // Fields read this record during the call while the cursor stays where it is, without scroll
    // events.
    const TProbe probe(*this, FView[static_cast<std::size_t>(IndexOfRecNo(recNo))], recNo);
    function();
}

void TkivClientDataSet::WithEachRecord(const std::function<void()> &function)
{
    CheckActive();
    // In dsEdit ShownValues would give the edit buffer for the current record; here its stored
    // values are wanted. The state comes back even when the function throws.
    const QScopedValueRollback notEditing(FState, dsBrowse);
    // Goes through all records, not just those in FView. The function must not add or remove any,
    // as that would break the loop.
    for (const TRecordPtr &record : FRecords) {
        if (record->Change == TChange::Deleted)
            continue;
        // The number is 0, since such a record may have no place in the view.
        const TProbe probe(*this, record.get(), 0);
        function();
    }
}

TkivClientDataSet::TBookmark TkivClientDataSet::Bookmark() const
{
    const TRecord *record = FProbed ? FProbed : Current();
    return record ? record->Bookmark : 0;
}

bool TkivClientDataSet::GotoBookmark(TBookmark bookmark)
{
    CheckActive();
    CheckBrowseMode();
    // A record outside the range is not found, and the cursor then stays.
    for (int i = FRangeBegin; i < FRangeEnd; ++i) {
        if (FView[static_cast<std::size_t>(i)]->Bookmark == bookmark) {
            ScrollTo(i);
            return true;
        }
    }
    return false;
}

void TkivClientDataSet::SetCursor(int index)
{
    // The inner max keeps the upper bound from falling below the lower one in an empty range,
    // which std::clamp does not allow.
    FIndex = std::clamp(index, FRangeBegin, std::max(FRangeBegin, FRangeEnd - 1));
    FBof = FEof = IsEmpty();
}

void TkivClientDataSet::ScrollTo(int index, bool bof, bool eof)
{
    Raise(BeforeScroll);
    SetCursor(index);
    // SetCursor has just reset both flags to IsEmpty(), so the wanted ones are added after it.
    FBof = FBof || bof;
    FEof = FEof || eof;
    Notify(TDataSetChange::Cursor);
    Raise(AfterScroll);
}

const TRecordValues *TkivClientDataSet::ShownValues() const
{
    const TRecord *record = FProbed ? FProbed : Current();
    if (!record)
        return nullptr;
    return FState == dsEdit && record == Current() ? &FEditValues : &record->Values;
}

QVariant TkivClientDataSet::FieldValue(const TField &field) const
{
    if (field.Def().Kind == fkCalculated)
        return CalculatedValue(field.Index());
    const TRecordValues *values = ShownValues();
    return values ? (*values)[static_cast<std::size_t>(field.Index())] : QVariant();
}

QVariant TkivClientDataSet::CalculatedValue(int index) const
{
    // Each read from outside runs OnCalcFields anew, for all calculated fields at once. Reads by
    // the handler itself get what it has set so far, without calling it again.
    if (!FCalculating) {
        if (!OnCalcFields || !FEventEnabled || !ShownValues())
            return {};
        const QScopedValueRollback calculating(FCalculating, true);
        FCalculated.assign(FFields.size(), {});
        OnCalcFields();
    }
    return FCalculated[static_cast<std::size_t>(index)];
}

void TkivClientDataSet::SetFieldValue(TField &field, const QVariant &value)
{
    const auto index = static_cast<std::size_t>(field.Index());
    // Calculated fields take values only from OnCalcFields, and then without edit mode or notices.
    if (field.Def().Kind == fkCalculated && FCalculating) {
        FCalculated[index] = ToStored(field.Def(), value);
        return;
    }
    if (!Editing())
        RaiseDatabaseError("Таблица \"%1\" не в режиме редактирования.", FName);
    if (field.ReadOnly || field.Def().Kind == fkCalculated)
        RaiseDatabaseError("Поле \"%1\" нельзя изменить.", field.Name());
    TFieldDef titled = field.Def(); // for what is said of a wrong value
    titled.Name = field.Title();
    TRecordValues &values = FState == dsEdit ? FEditValues : FNewRecord->Values;
    // A wrong value raises here, before the record counts as modified.
    values[index] = ToStored(titled, value);
    FModified = true;
    Notify(TDataSetChange::Record);
    if (field.OnChange)
        field.OnChange();
}

QVariant TkivClientDataSet::ToStored(const TFieldDef &def, const QVariant &value) const
{
    const QVariant stored = ToFieldValue(def, value);
    // Null is left alone, or toString() would turn it into an empty text.
    const bool isTrimmed = !DisableStringTrim && IsTextField(def.Type) && stored.isValid();
    return isTrimmed ? WithoutTrailingBlanks(stored.toString()) : stored;
}

void TkivClientDataSet::CheckActive() const
{
    if (!Active())
        RaiseDatabaseError("Таблица \"%1\" закрыта.", FName);
}

void TkivClientDataSet::CheckWritable() const
{
    CheckActive();
    if (ReadOnly)
        RaiseDatabaseError("Таблицу \"%1\" нельзя изменить.", FName);
}

void TkivClientDataSet::EnableControls()
{
    // Calls nest: after two disablings the second enabling sends the notice, if one was missed.
    if (--FControlsDisabled > 0 || !FMissedChange)
        return;
    const TDataSetChange change = *FMissedChange;
    FMissedChange.reset();
    Notify(change);
}

void TkivClientDataSet::Notify(TDataSetChange change)
{
    if (FControlsDisabled > 0) {
        // Missed changes merge into one, the smallest value, so the order within TDataSetChange
        // decides which stands for all.
        FMissedChange = std::min(change, FMissedChange.value_or(change));
        return;
    }
    if (FObservers.empty())
        return;
    // A copy, because an observer may sign on or off while it is being told.
    const auto observers = FObservers;
    for (IDataSetObserver *observer : observers)
        observer->DataSetChanged(change);
}

void TkivClientDataSet::Raise(const TDataSetEvent &event)
{
    if (!FEventEnabled || !event)
        return;
    const TDataSetEvent handler = event; // it may replace itself
    handler();
}
