/*
 * Turns an open dataset into nested sequences. LoadDataset first writes one definition item per
 * field, then walks the rows, drops those the filter rejects and stores the others as one item
 * each. Such a row item holds a RowValues sequence with an item per field, filled by
 * AddFieldValue. KindOf links both halves: its code stands in the definition and also picks the
 * element that carries the value.
 */
#include "database/client_dataset.h"
#include "dicom/element_list.h"
#include "platform/text/byte_text.h"
#include "platform/text/code_page.h"

#include <algorithm>
#include <limits>
#include <stdexcept>

// Rows of a database query inside a data set, in the private group 2813: peers of
// the same family exchange query results so.

namespace {

// Also the limit when the caller asks for none.
constexpr int MaxRows = 10000;

enum : std::uint16_t {
    Group = 0x2813,
    FieldDefinitions = 0x0100,
    FieldName = 0x0101,
    KindCode = 0x0102,
    FieldSize = 0x0103,
    FieldNumber = 0x0104,
    FieldRequired = 0x0105,
    Rows = 0x0110,
    RowValues = 0x0111,
    IntegerValue = 0x0120,
    FloatValue = 0x0121,
    TextValue = 0x0123,
    BinaryValue = 0x0124,
    DateTimeValue = 0x0125,
    DateValue = 0x0126,
    TimeValue = 0x0127,
};

// The numbers are sent as KindCode, from Text = 1 to Memo = 9, so a kind inserted in the middle
// would shift the codes that receivers read.
enum class TKind { Text = 1, Integer, Boolean, Float, Date, Time, DateTime, Binary, Memo };

TKind KindOf(TFieldType type)
{
    switch (type) {
    case ftString:
    case ftFixedChar:
    case ftWideString:
        return TKind::Text;
    case ftShortint:
    case ftByte:
    case ftSmallint:
    case ftWord:
    case ftInteger:
    case ftLongWord:
    case ftAutoInc:
    case ftLargeint:
        return TKind::Integer;
    case ftBoolean:
        return TKind::Boolean;
    case ftFloat:
    case ftCurrency:
    case ftBCD:
    case ftFMTBcd:
        return TKind::Float;
    case ftDate:
        return TKind::Date;
    case ftTime:
        return TKind::Time;
    case ftDateTime:
        return TKind::DateTime;
    case ftMemo:
    case ftFmtMemo:
        return TKind::Memo;
    case ftBlob:
    case ftObject:
        return TKind::Binary;
    }
    // Reached by types that have no case above; they are sent as raw bytes.
    return TKind::Binary;
}

int IntegerOf(const TField &field)
{
    const std::int64_t value = field.AsInt64();
    // The value is sent as an int, so a larger number is refused instead of cut: 3000000000 lies
    // above 2147483647 and throws. LoadDataset does not catch this, and rows added before it stay
    // in the list.
    if (value < std::numeric_limits<int>::min() || value > std::numeric_limits<int>::max())
        throw std::range_error("Field " + field.Name().toStdString() + ": " + std::to_string(value)
                               + " is too large to be sent");
    return static_cast<int>(value);
}

// Views the bytes without copying them, so the array must outlive the view.
std::string_view TextOf(const QByteArray &bytes)
{
    return {bytes.data(), static_cast<std::size_t>(bytes.size())};
}

void AddFieldValue(TDicomAttributes &item, const TField &field)
{
    item.AddVariant(Group, FieldName, ToAnsi(field.Name()));
    switch (KindOf(field.DataType())) {
    // Text and Memo share an element, as Integer and Boolean do; KindCode in the definition tells
    // them apart.
    case TKind::Text:
    case TKind::Memo:
        item.AddVariant(Group, TextValue, TextOf(field.AsBytes()));
        break;
    case TKind::Integer:
        item.AddVariant(Group, IntegerValue, IntegerOf(field));
        break;
    case TKind::Boolean:
        item.AddVariant(Group, IntegerValue, field.AsBoolean() ? 1 : 0);
        break;
    case TKind::Float:
        item.Add(Group, FloatValue).SetAsFloat(0, field.AsFloat());
        break;
    case TKind::Date:
        item.Add(Group, DateValue).SetAsDatetime(0, field.AsDateTime());
        break;
    case TKind::Time:
        item.Add(Group, TimeValue).SetAsDatetime(0, field.AsDateTime());
        break;
    case TKind::DateTime:
        item.Add(Group, DateTimeValue).SetAsDatetime(0, field.AsDateTime());
        break;
    case TKind::Binary: {
        const QByteArray bytes = field.AsBytes();
        item.Add(Group, BinaryValue)
            .AddOBData(TByteBuffer::CopyOf({reinterpret_cast<const std::uint8_t *>(bytes.data()),
                                            static_cast<std::size_t>(bytes.size())}));
    }
    }
}

void AddFieldDefinition(TDicomAttributes &item, const TField &field)
{
    item.AddVariant(Group, FieldName, ToAnsi(field.Name()));
    item.AddVariant(Group, KindCode, std::to_string(static_cast<int>(KindOf(field.DataType()))));
    item.AddVariant(Group, FieldSize, std::to_string(field.Size()));
    item.AddVariant(Group, FieldNumber, std::to_string(field.Index()));
    // Written only when set: a definition without this element means the field may be left out.
    if (field.Def().Required())
        item.AddVariant(Group, FieldRequired, "1");
}

// Every complete item of the filter must be found in its field; a filter without
// any complete item passes nothing.
bool RowMatchesFilter(const TkivClientDataSet &dataset, const TDicomAttribute *filter)
{
    // No filter, or one without items, passes each row, unlike a filter whose items are all
    // incomplete.
    if (!filter || filter->GetCount() == 0)
        return true;
    bool tested = false;
    for (int i = 0; const TDicomAttributes *item = filter->GetAttributes(i); ++i) {
        const std::string name(TrimControlChars(item->GetString(Group, FieldName)));
        const std::string pattern(TrimControlChars(item->GetString(Group, TextValue)));
        if (name.empty() || pattern.empty())
            continue;
        tested = true;
        // A field the dataset lacks rejects nothing, yet its item counts as tested. Otherwise the
        // pattern may stand anywhere in the text: "12" is found in "3124".
        const TField *field = dataset.FindField(FromAnsi(name));
        if (field && !field->AsString().contains(FromAnsi(pattern)))
            return false;
    }
    return tested;
}

} // namespace

void TDicomAttributes::LoadDataset(TkivClientDataSet &dataset, int from, int fetchCount,
                                   const TDicomAttribute *filter)
{
    const TControlsDisabler disabler(dataset);
    TDicomAttribute &definitions = Add(Group, FieldDefinitions);
    for (int i = 0; i < dataset.FieldCount(); ++i)
        AddFieldDefinition(definitions.AddItem(), dataset.Fields(i));

    // A negative start begins at the cursor's present row. The offset counts rows before
    // filtering.
    if (from >= 0) {
        dataset.First();
        dataset.MoveBy(from);
    }
    // A fetchCount of 0 gives 10000, 50 gives 50, and 20000 gives 10000.
    const int limit = fetchCount <= 0 ? MaxRows : std::min(fetchCount, MaxRows);
    // Added before the loop, so a result without matching rows still has the element.
    TDicomAttribute &rows = Add(Group, Rows);
    for (; !dataset.Eof(); dataset.Next()) {
        if (!RowMatchesFilter(dataset, filter))
            continue;
        TDicomAttribute &values = rows.AddItem().Add(Group, RowValues);
        for (int i = 0; i < dataset.FieldCount(); ++i)
            AddFieldValue(values.AddItem(), dataset.Fields(i));
        // Counts rows that passed the filter, along with items the element held before this call.
        // Returning here leaves the cursor on the last row sent.
        if (rows.GetCount() == limit)
            return;
    }
}
