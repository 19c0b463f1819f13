/*
 * Takes a row from browsing to editing or inserting and back, and keeps the log of changes. Until
 * Post, typed values live apart: in FEditValues for an edited row, in FNewRecord for a new one,
 * which is in FView but not yet in FRecords. Post and Delete call StoreRow before they alter the
 * rows, so a refusal by the database comes first. MergeChangeLog forgets the logged changes,
 * CancelUpdates undoes them.
 */
#include "database/client_dataset.h"

#include "database/database_error.h"
#include "database/update_writer.h"

#include <algorithm>

void TkivClientDataSet::Append()
{
    StartInsert(true);
}

void TkivClientDataSet::Insert()
{
    StartInsert(false);
}

void TkivClientDataSet::StartInsert(bool atEnd)
{
    CheckWritable();
    CheckBrowseMode();
    Raise(BeforeInsert);
    Raise(BeforeScroll);
    // Read after the events, whose handlers may move the cursor. The end is that of the range:
    // with a range from 2 to 5 the row goes in at 5 and FRangeEnd becomes 6.
    const int index = atEnd ? FRangeEnd : FIndex;
    FNewRecord = NewRecord(TRecordValues(FFields.size()));
    FView.insert(FView.begin() + index, FNewRecord.get());
    ++FRangeEnd;
    SetCursor(index);
    FState = dsInsert;
    try {
        Raise(OnNewRecord);
    } catch (...) {
        DropNewRecord();
        Notify(TDataSetChange::Records);
        throw;
    }
    // Values set by OnNewRecord do not count as a change, so CheckBrowseMode still drops a row
    // that nobody touched.
    FModified = false;
    Notify(TDataSetChange::Records);
    Raise(AfterInsert);
    Raise(AfterScroll);
}

void TkivClientDataSet::DropNewRecord()
{
    FState = dsBrowse;
    // The view holds a plain pointer, so the row leaves it before it is freed.
    RemoveFromView(FIndex);
    FNewRecord.reset();
}

void TkivClientDataSet::Edit()
{
    if (Editing())
        return;
    CheckWritable();
    if (IsEmpty()) {
        Append();
        return;
    }
    Raise(BeforeEdit);
    // Values stays as it was: Cancel just throws the copy away, and Post can compare the two.
    FEditValues = Current()->Values;
    FState = dsEdit;
    FModified = false;
    Notify(TDataSetChange::Record);
    Raise(AfterEdit);
}

void TkivClientDataSet::CheckBrowseMode()
{
    if (!Editing())
        return;
    if (FModified)
        Post();
    else
        Cancel();
}

void TkivClientDataSet::Post()
{
    if (!Editing())
        return;
    // Its handler may still fill fields, so the check for required ones comes after it.
    Raise(BeforePost);
    CheckRequired();
    if (FState == dsInsert) {
        StoreRow([this](TUpdateWriter &writer) { writer.Insert(FNewRecord->Values); });
        PostInserted();
    } else {
        if (IsRowChanged())
            StoreRow([this](TUpdateWriter &writer) { writer.Update(Current()->Values, FEditValues, true); });
        PostEdited();
    }
    Notify(TDataSetChange::Records);
    Raise(AfterPost);
}

// An ftAutoInc field may still be empty here, since PostInserted numbers it later.
void TkivClientDataSet::CheckRequired() const
{
    for (const auto &field : FFields) {
        const bool isForUser =
            field->Def().Kind == fkData && !field->ReadOnly && field->DataType() != ftAutoInc;
        if (isForUser && field->Def().Required() && field->IsNull())
            RaiseDatabaseError("Поле \"%1\" должно быть заполнено.", field->Title());
    }
}

void TkivClientDataSet::PostInserted()
{
    auto place = FRecords.end();
    // Without an order the view follows FRecords, so a row inserted between A and B must stand
    // before B there too, or the next rebuild would move it. Otherwise it goes to the end.
    if (FOrderFields.empty() && FIndex + 1 < static_cast<int>(FView.size())) {
        const TRecord *next = FView[static_cast<std::size_t>(FIndex) + 1];
        place = std::find_if(FRecords.begin(), FRecords.end(),
                             [next](const TRecordPtr &record) { return record.get() == next; });
    }
    TRecord *record = FNewRecord.get();
    for (const auto &field : FFields) {
        QVariant &value = record->Values[static_cast<std::size_t>(field->Index())];
        // From 0 the first number given is 1, and the counter then stands at 2. A value already
        // set is kept.
        if (field->DataType() == ftAutoInc && !value.isValid()) {
            FAutoIncValue = std::max(FAutoIncValue, 1U);
            value = qlonglong{FAutoIncValue++};
        }
    }
    FRecords.insert(place, std::move(FNewRecord));
    if (LogChanges) {
        record->Change = TChange::Inserted;
        FChanges.push_back(record);
    }
    FState = dsBrowse;
    PlaceRecord(FIndex);
}

bool TkivClientDataSet::IsRowChanged() const
{
    const TRecordValues &values = Current()->Values;
    return std::any_of(FFields.begin(), FFields.end(), [&](const auto &field) {
        const auto i = static_cast<std::size_t>(field->Index());
        return field->Def().Kind == fkData && CompareFieldValues(values[i], FEditValues[i]) != 0;
    });
}

void TkivClientDataSet::PostEdited()
{
    TRecord *record = Current();
    // Only the first logged change saves Original: 10 posted as 20 and then as 30 leaves Original
    // 10 and Values 30, a single update. An Inserted row keeps its mark and is written with its
    // last values.
    if (LogChanges && IsRowChanged() && record->Change == TChange::None) {
        record->Change = TChange::Modified;
        record->Original = std::move(record->Values);
        FChanges.push_back(record);
    }
    record->Values = std::move(FEditValues);
    FState = dsBrowse;
    PlaceRecord(FIndex);
}

void TkivClientDataSet::Cancel()
{
    if (!Editing())
        return;
    const bool inserting = FState == dsInsert;
    Raise(BeforeCancel);
    if (inserting) {
        Raise(BeforeScroll);
        DropNewRecord();
    }
    FEditValues.clear();
    FState = dsBrowse;
    Notify(inserting ? TDataSetChange::Records : TDataSetChange::Record);
    Raise(AfterCancel);
    if (inserting)
        Raise(AfterScroll);
}

void TkivClientDataSet::Delete()
{
    CheckWritable();
    if (FState == dsInsert) {
        Cancel();
        return;
    }
    if (IsEmpty())
        RaiseDatabaseError("В таблице \"%1\" нет записей.", FName);
    Raise(BeforeDelete);
    StoreRow([this](TUpdateWriter &writer) { writer.Delete(Current()->Values); });
    Raise(BeforeScroll);
    FState = dsBrowse;
    FEditValues.clear();
    // Fetched before RemoveFromView, which makes another row the current one.
    TRecord *record = Current();
    RemoveFromView(FIndex);
    DropRecord(record);
    Notify(TDataSetChange::Records);
    Raise(AfterDelete);
    Raise(AfterScroll);
}

void TkivClientDataSet::RemoveFromView(int index)
{
    FView.erase(FView.begin() + index);
    --FRangeEnd;
    SetCursor(index);
}

// An inserted row vanishes without a trace, as does an unchanged one when nothing is logged; the
// pointer is dead afterwards. Others stay in FRecords, marked Deleted, at the end of the log. A
// row changed from 10 to 20 is logged with 10.
void TkivClientDataSet::DropRecord(TRecord *record)
{
    const TChange before = record->Change;
    if (before != TChange::None)
        std::erase(FChanges, record);
    if (before == TChange::Inserted || (before == TChange::None && !LogChanges)) {
        std::erase_if(FRecords, [record](const TRecordPtr &item) { return item.get() == record; });
        return;
    }
    // A database knows the row by its original values.
    if (before == TChange::Modified)
        record->Values = std::move(record->Original);
    record->Change = TChange::Deleted;
    FChanges.push_back(record);
}

void TkivClientDataSet::MergeChangeLog()
{
    CheckActive();
    CheckBrowseMode();
    // Delete has already taken these rows out of the view, so it needs no rebuild.
    std::erase_if(FRecords, [](const TRecordPtr &record) { return record->Change == TChange::Deleted; });
    for (const TRecordPtr &record : FRecords) {
        record->Change = TChange::None;
        record->Original.clear();
    }
    FChanges.clear();
}

void TkivClientDataSet::CancelUpdates()
{
    CheckActive();
    Cancel();
    const TRecord *current = Current();
    // A deleted row got its original values back in DropRecord; without its mark it returns at its
    // old place in FRecords. Inserted rows keep theirs for the erase below.
    for (TRecord *record : FChanges) {
        if (record->Change == TChange::Modified)
            record->Values = std::move(record->Original);
        if (record->Change != TChange::Inserted)
            record->Change = TChange::None;
    }
    FChanges.clear();
    std::erase_if(FRecords, [](const TRecordPtr &record) { return record->Change == TChange::Inserted; });
    RebuildView(current);
    Notify(TDataSetChange::Records);
}

TkivClientDataSet::TRecord *TkivClientDataSet::FindRecord(TBookmark bookmark) const
{
    const auto found = std::ranges::find(FRecords, bookmark, &TRecord::Bookmark);
    return found == FRecords.end() ? nullptr : found->get();
}

void TkivClientDataSet::TakeStoredRecord(TBookmark bookmark, const QVariantMap &values)
{
    CheckActive();
    TRecord *record = FindRecord(bookmark);
    // Works on a copy, so an unknown field name raises before the row is touched. Fields not named
    // keep their values.
    TRecordValues stored = record ? record->Values : TRecordValues(FFields.size());
    for (auto value = values.begin(); value != values.end(); ++value) {
        const TField &field = FieldByName(value.key());
        stored[static_cast<std::size_t>(field.Index())] = ToStored(field.Def(), value.value());
    }
    if (record)
        record->Values = std::move(stored);
    else
        FRecords.push_back(NewRecord(std::move(stored)));
    StoredRecordsChanged();
}

void TkivClientDataSet::DropStoredRecord(TBookmark bookmark)
{
    CheckActive();
    TRecord *record = FindRecord(bookmark);
    if (!record)
        return;
    if (record == Current())
        Cancel();
    std::erase(FChanges, record);
    // The row is freed only after the rebuild, when the view no longer points to it.
    record->Change = TChange::Deleted;
    StoredRecordsChanged();
    std::erase_if(FRecords, [record](const TRecordPtr &item) { return item.get() == record; });
}

void TkivClientDataSet::StoredRecordsChanged()
{
    const int index = FIndex;
    const TRecord *current = Current();
    RebuildView(current);
    if (Current() != current) // it is gone: the next one takes its place
        SetCursor(index);
    if (FState == dsInsert) { // the new row is in the view alone
        // The rebuild starts from FRecords, so the new row is put back near its old place: index 4
        // with a range now from 0 to 3 gives 3.
        const int place = std::clamp(index, FRangeBegin, FRangeEnd);
        FView.insert(FView.begin() + place, FNewRecord.get());
        ++FRangeEnd;
        SetCursor(place);
    }
    Notify(TDataSetChange::Records);
}
