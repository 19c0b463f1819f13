/*
 * Keeps FView, the list of visible records, filtered, sorted and narrowed to a range, and searches
 * it. RebuildView fills it from FRecords, and UpdateRange then sets the half-open bounds
 * FRangeBegin and FRangeEnd within it. The range and FindKey use binary search and so rely on
 * FView being sorted by FOrderFields, while Locate scans and works with any fields. Whatever
 * changes the order or the view has to update the bounds before it places the cursor.
 */
#include "database/client_dataset.h"

#include "database/database_error.h"

#include <algorithm>

// Each name is taken as ascending, and blank parts are dropped: " A ;;B" gives A and B.
TSortFields TkivClientDataSet::ParseFieldNames(const QString &names)
{
    TSortFields order;
    for (const QString &name : names.split(";", Qt::SkipEmptyParts)) {
        if (!name.trimmed().isEmpty())
            order.push_back({name.trimmed(), true});
    }
    return order;
}

// Directions are not written, so parsing the result again turns descending fields into ascending
// ones.
QString TkivClientDataSet::IndexFieldNames() const
{
    QStringList names;
    for (const TSortField &field : FOrder)
        names.append(field.Name);
    return names.join(";");
}

std::vector<TkivClientDataSet::TOrderField> TkivClientDataSet::ResolveOrder(const TSortFields &order) const
{
    std::vector<TOrderField> fields;
    for (const TSortField &field : order)
        fields.push_back({FieldByName(field.Name).Index(), field.Order});
    return fields;
}

void TkivClientDataSet::SetOrder(TSortFields order)
{
    // Without open rows only the names are kept; no columns are resolved here.
    if (!Active()) {
        FOrder = std::move(order);
        return;
    }
    CheckBrowseMode();
    FOrderFields = ResolveOrder(order);
    FOrder = std::move(order);
    // The range keys hold values for the columns of the old order and mean nothing in the new one.
    FHasRange = false;
    RebuildView(Current());
    Notify(TDataSetChange::Records);
}

void TkivClientDataSet::Sort(const TSortFields &fieldsToSort)
{
    SetOrder(fieldsToSort);
    if (!fieldsToSort.empty() && OnSorting)
        OnSorting();
}

// Zero means equal in the order fields only; with no order, any two records are equal.
int TkivClientDataSet::CompareRecords(const TRecord &a, const TRecord &b) const
{
    for (const TOrderField field : FOrderFields) {
        const auto i = static_cast<std::size_t>(field.Index);
        if (const int result = CompareFieldValues(a.Values[i], b.Values[i]))
            return field.Ascending ? result : -result;
    }
    return 0;
}

// Compares only as many fields as the key has values, so key {5} on an order of A and B matches
// each record whose A is 5. The key may not be longer than fields.
int TkivClientDataSet::CompareKey(const TRecord &record, const std::vector<TOrderField> &fields,
                                  const QVariantList &key)
{
    for (qsizetype i = 0; i < key.size(); ++i) {
        const TOrderField field = fields[static_cast<std::size_t>(i)];
        if (const int result =
                CompareFieldValues(record.Values[static_cast<std::size_t>(field.Index)], key[i]))
            return field.Ascending ? result : -result;
    }
    return 0;
}

// Brings the values to the stored form of their fields, so that they compare with record values.
QVariantList TkivClientDataSet::ToKey(const std::vector<TOrderField> &fields,
                                      const QVariantList &values) const
{
    QVariantList key;
    for (qsizetype i = 0; i < values.size(); ++i)
        key.append(ToStored(Fields(fields[static_cast<std::size_t>(i)].Index).Def(), values[i]));
    return key;
}

QVariantList TkivClientDataSet::ToOrderKey(const QVariantList &values) const
{
    // A key may cover just the leading order fields, but a table without an order accepts none.
    if (values.isEmpty() || values.size() > static_cast<qsizetype>(FOrderFields.size()))
        RaiseDatabaseError("Ключ не соответствует порядку таблицы \"%1\".", FName);
    return ToKey(FOrderFields, values);
}

bool TkivClientDataSet::Passes(TRecord *record)
{
    if (!FFiltered || !OnFilterRecord)
        return true;
    // The probe has to outlive the call: the handler gets no argument and can reach the record
    // only through the data set.
    const TProbe probe(*this, record, 0);
    return OnFilterRecord();
}

// The cursor returns to current if it is still within the range, otherwise to the start of the
// range; a null current therefore means the start.
void TkivClientDataSet::RebuildView(const TRecord *current)
{
    FView.clear();
    FView.reserve(FRecords.size());
    for (const TRecordPtr &record : FRecords) {
        if (record->Change != TChange::Deleted && Passes(record.get()))
            FView.push_back(record.get());
    }
    if (!FOrderFields.empty()) {
        // Stable, so records with equal keys keep their order in FRecords.
        std::stable_sort(FView.begin(), FView.end(),
                         [this](const TRecord *a, const TRecord *b) { return CompareRecords(*a, *b) < 0; });
    }
    UpdateRange();
    const auto begin = FView.begin() + FRangeBegin, end = FView.begin() + FRangeEnd;
    const auto it = std::find(begin, end, current);
    SetCursor(it == end ? FRangeBegin : static_cast<int>(it - FView.begin()));
}

// For sorted keys 10, 20, 20, 30 a range from 20 to 20 gives bounds 1 and 3. From 30 to 10 the
// upper bound would be 1, and max lifts it to 3, which makes the range empty.
void TkivClientDataSet::UpdateRange()
{
    FRangeBegin = FHasRange ? FirstNotBelow(FRangeFrom) : 0;
    FRangeEnd = FHasRange ? std::max(FRangeBegin, FirstAbove(FRangeTo)) : static_cast<int>(FView.size());
}

int TkivClientDataSet::FirstNotBelow(const QVariantList &key) const
{
    const auto it = std::partition_point(FView.begin(), FView.end(), [&](const TRecord *record) {
        return CompareKey(*record, FOrderFields, key) < 0;
    });
    return static_cast<int>(it - FView.begin());
}

int TkivClientDataSet::FirstAbove(const QVariantList &key) const
{
    const auto it = std::partition_point(FView.begin(), FView.end(), [&](const TRecord *record) {
        return CompareKey(*record, FOrderFields, key) <= 0;
    });
    return static_cast<int>(it - FView.begin());
}

// Restores the order after one record has changed; the others must still be sorted. If the second
// of 10, 20, 30 becomes 40, it is taken out and put back at index 2. A record the filter refuses
// is only removed, and index then names the row that followed it.
void TkivClientDataSet::PlaceRecord(int index)
{
    TRecord *record = FView[static_cast<std::size_t>(index)];
    const auto at = FView.begin() + index;
    const bool inPlace = (at == FView.begin() || CompareRecords(**(at - 1), *record) <= 0)
                         && (at + 1 == FView.end() || CompareRecords(*record, **(at + 1)) <= 0);
    const bool passes = Passes(record);
    if (!inPlace || !passes)
        FView.erase(at);
    if (!inPlace && passes) {
        const auto place =
            std::upper_bound(FView.begin(), FView.end(), record, [this](const TRecord *a, const TRecord *b) {
                return CompareRecords(*a, *b) < 0;
            });
        index = static_cast<int>(FView.insert(place, record) - FView.begin());
    }
    UpdateRange();
    SetCursor(index);
}

void TkivClientDataSet::SetRange(const QVariantList &from, const QVariantList &to)
{
    CheckActive();
    CheckBrowseMode();
    // Both keys are converted before a range field is set, so a bad key leaves the old range
    // whole.
    QVariantList first = ToOrderKey(from);
    FRangeTo = ToOrderKey(to);
    FRangeFrom = std::move(first);
    FHasRange = true;
    UpdateRange();
    Notify(TDataSetChange::Records);
    ScrollTo(FRangeBegin, true, IsEmpty());
}

void TkivClientDataSet::CancelRange()
{
    if (!FHasRange)
        return;
    CheckBrowseMode();
    FHasRange = false;
    UpdateRange();
    // FIndex counts from the start of FView, not of the range, so the same row stays current under
    // wider bounds.
    SetCursor(FIndex);
    Notify(TDataSetChange::Records);
}

void TkivClientDataSet::SetFiltered(bool value)
{
    if (!Active()) {
        FFiltered = value;
        return;
    }
    CheckBrowseMode();
    FFiltered = value;
    // Even an unchanged value runs the filter again, and a range stays in force with new bounds.
    RebuildView(nullptr);
    Notify(TDataSetChange::Records);
    ScrollTo(FRangeBegin, true, IsEmpty());
}

bool TkivClientDataSet::FindKey(const QVariantList &key)
{
    CheckActive();
    CheckBrowseMode();
    const QVariantList wanted = ToOrderKey(key);
    // A short key can first match ahead of the range. With a range from (5, 3), key {5} may find
    // (5, 1), and max moves on to the first row inside.
    const int index = std::max(FirstNotBelow(wanted), FRangeBegin);
    if (index >= FRangeEnd || CompareKey(*FView[static_cast<std::size_t>(index)], FOrderFields, wanted) != 0)
        return false;
    ScrollTo(index);
    return true;
}

// Takes the first match in view order within the range. The cursor stays put when nothing matches.
bool TkivClientDataSet::Locate(const QString &fieldNames, const QVariantList &values)
{
    CheckActive();
    CheckBrowseMode();
    const auto fields = ResolveOrder(ParseFieldNames(fieldNames));
    if (static_cast<qsizetype>(fields.size()) != values.size())
        RaiseDatabaseError("Ключ не соответствует полям \"%1\".", fieldNames);
    const QVariantList wanted = ToKey(fields, values);
    const auto end = FView.begin() + FRangeEnd;
    const auto it = std::find_if(FView.begin() + FRangeBegin, end, [&](const TRecord *record) {
        return CompareKey(*record, fields, wanted) == 0;
    });
    if (it == end)
        return false;
    ScrollTo(static_cast<int>(it - FView.begin()));
    return true;
}
