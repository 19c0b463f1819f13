/*
 * Stores a data set's elements in a vector and finds them by binary search on the tag. Adding
 * appends and at most marks the order as broken; the next lookup restores it, so a run of
 * additions costs one sort. Getters give 0 or an empty string for a missing element, while the
 * AddVariant calls find or create the element and set its first value. The last part loads the
 * four selection flags from group 2809.
 */
#include "dicom/element_list.h"

#include "dicom/encoding/dicom_stream.h"

#include <algorithm>

// Takes ownership of a value that must not be null. It does not look for the tag first, so a
// duplicate is stored beside the older element.
TDicomAttribute &TDicomAttributes::Add(std::unique_ptr<TDicomAttribute> value)
{
    // Files come sorted: only what arrives out of order makes the next lookup sort.
    if (!FList.empty() && FList.back()->Tag() > value->Tag())
        FChanged = true;
    value->SetParent(this);
    return *FList.emplace_back(std::move(value));
}

TDicomAttribute &TDicomAttributes::Add(std::uint16_t group, std::uint16_t element)
{
    if (TDicomAttribute *existing = GetItem(group, element))
        return *existing;
    return Add(std::make_unique<TDicomAttribute>(this, group, element));
}

void TDicomAttributes::Remove(std::uint16_t group, std::uint16_t element)
{
    Extract(group, element);
}

std::unique_ptr<TDicomAttribute> TDicomAttributes::Extract(std::uint16_t group, std::uint16_t element)
{
    // The two halves form the sort key: 7FE0 and 0010 give 7FE00010.
    const int index = Find(std::uint32_t{group} << 16 | element);
    if (index < 0)
        return nullptr;
    auto result = std::move(FList[index]);
    // Erasing leaves the rest in order, so FChanged can stay as it is.
    FList.erase(FList.begin() + index);
    return result;
}

void TDicomAttributes::Sort() const
{
    // Stable, so equal tags keep their order of arrival and Find meets the first one added. Only
    // the pointers move: references to the elements stay valid.
    if (FChanged)
        std::ranges::stable_sort(FList, {}, &TDicomAttribute::Tag);
    FChanged = false;
}

int TDicomAttributes::Find(std::uint32_t tag) const
{
    Sort();
    const auto found = std::ranges::lower_bound(FList, tag, {}, &TDicomAttribute::Tag);
    // lower_bound also stops at the next higher tag, so the tag must still be compared.
    return found != FList.end() && (*found)->Tag() == tag ? static_cast<int>(found - FList.begin()) : -1;
}

TDicomAttribute *TDicomAttributes::GetItem(std::uint16_t group, std::uint16_t element) const
{
    const int index = Find(std::uint32_t{group} << 16 | element);
    return index < 0 ? nullptr : FList[index].get();
}

TDicomAttribute *TDicomAttributes::GetItemByContant(int id) const
{
    const TDDictEntry &entry = DicomDictionary().GetItemByContant(id);
    return GetItem(entry.getGroup(), entry.getElement());
}

int TDicomAttributes::getInteger(std::uint16_t group, std::uint16_t element) const
{
    const TDicomAttribute *item = GetItem(group, element);
    return item ? item->GetAsInteger() : 0;
}

int TDicomAttributes::getInteger(int id) const
{
    const TDicomAttribute *item = GetItemByContant(id);
    return item ? item->GetAsInteger() : 0;
}

double TDicomAttributes::GetFloat(std::uint16_t group, std::uint16_t element, int index) const
{
    const TDicomAttribute *item = GetItem(group, element);
    return item ? item->GetAsFloat(index) : 0;
}

namespace {

std::string JoinedValues(const TDicomAttribute *item)
{
    std::string result = item && item->GetCount() > 0 ? item->GetAsStrings() : std::string();
    // Cuts trailing blanks and control bytes, zero bytes included. Without the cast, bytes from
    // 0x80 up would be negative where char is signed and be cut as well.
    while (!result.empty() && static_cast<unsigned char>(result.back()) <= ' ')
        result.pop_back();
    return result;
}

} // namespace

std::string TDicomAttributes::GetString(std::uint16_t group, std::uint16_t element) const
{
    return JoinedValues(GetItem(group, element));
}

std::string TDicomAttributes::GetString(int id) const
{
    return JoinedValues(GetItemByContant(id));
}

TDicomAttribute &TDicomAttributes::AddByID(int id)
{
    const TDDictEntry &entry = DicomDictionary().GetItemByContant(id);
    return Add(entry.getGroup(), entry.getElement());
}

void TDicomAttributes::AddVariant(std::uint16_t group, std::uint16_t element, int value)
{
    Add(group, element).SetAsInteger(0, value);
}

void TDicomAttributes::AddVariant(std::uint16_t group, std::uint16_t element, std::string_view value)
{
    Add(group, element).SetAsString(0, value);
}

void TDicomAttributes::AddVariant(int id, int value)
{
    AddByID(id).SetAsInteger(0, value);
}

void TDicomAttributes::AddVariant(int id, std::string_view value)
{
    AddByID(id).SetAsString(0, value);
}

void TDicomAttributes::Assign(const TDicomAttributes &source)
{
    // Adds to what the list already holds; where both have a tag, lookups go on finding the older
    // element.
    for (int i = 0, count = source.GetCount(); i < count; ++i)
        Add(std::make_unique<TDicomAttribute>(this)).Assign(*source.GetItemByIndex(i));
}

void TDicomAttributes::ListAttrinute(std::string_view indent, std::vector<std::string> &lines) const
{
    const std::string start(indent);
    for (const auto &element : FList) {
        lines.push_back(start + element->GetText());
        // A null from GetAttributes ends the loop, so elements without items add just their own
        // line.
        for (int i = 0; TDicomAttributes *item = element->GetAttributes(i); ++i) {
            lines.push_back(start + "-----------" + std::to_string(i) + "------------");
            item->ListAttrinute(start + ">>", lines);
        }
    }
}

void TDicomAttributes::SetMultiSelected(int n, bool value)
{
    FMultiSelected[n - 1] = value;
    // The flag is stored first, so the handler can read the new state; it is called even if
    // nothing changed.
    if (OnSelectChange)
        OnSelectChange(*this, n);
}

namespace {

// The position matters: entry i belongs to flag i + 1, so 001D holds flag 2.
constexpr std::uint16_t SelectionElements[] = {0x001B, 0x001D, 0x001E, 0x001F}; // of group 2809

} // namespace

// A missing element reads as 0 and clears its flag. OnSelectChange is not called.
void TDicomAttributes::DoAfterLoad()
{
    for (int i = 0; i < 4; ++i)
        FMultiSelected[i] = getInteger(0x2809, SelectionElements[i]) != 0;
}

void TDicomAttributes::DoAfterLoad(const TDicomAttributes &source)
{
    // Elements that the source lacks are written here as 0.
    for (const std::uint16_t element : SelectionElements)
        AddVariant(0x2809, element, source.getInteger(0x2809, element));
    DoAfterLoad();
}
