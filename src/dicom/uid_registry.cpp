/*
 * Looks up registered UIDs by constant, through a binary search of the sorted list, or by text,
 * through a hash that points into that same list.
 */
#include "dicom/uid_registry.h"

#include <algorithm>
#include <stdexcept>

TUID::TUID(std::vector<TUIDEntry> entries)
    : FList(std::move(entries)), FValueList(static_cast<int>(FList.size()))
{
    // Sorting comes before hashing: the hash keeps addresses of list elements, and a later sort
    // would put other entries behind them.
    std::ranges::sort(FList, {}, &TUIDEntry::Constant);
    for (const TUIDEntry &entry : FList)
        FValueList.Add(entry.Value, &entry);
}

const TUIDEntry *TUID::FindByIndex(int constant) const
{
    const auto found = std::ranges::lower_bound(FList, constant, {}, &TUIDEntry::Constant);
    // For an unregistered constant the search stops at the next larger one or the end, hence both
    // checks.
    return found != FList.end() && found->Constant == constant ? &*found : nullptr;
}

const TUIDEntry *TUID::FindByValue(std::string_view uid) const
{
    return static_cast<const TUIDEntry *>(FValueList.GetData(uid));
}

const TUIDEntry &TUID::getUIDEntryByIndex(int constant) const
{
    if (const TUIDEntry *entry = FindByIndex(constant))
        return *entry;
    throw std::runtime_error("UID not found");
}

const TUIDEntry &TUID::getUIDEntryByValue(std::string_view uid) const
{
    if (const TUIDEntry *entry = FindByValue(uid))
        return *entry;
    throw std::runtime_error("Unknown UID: '" + std::string(uid) + "'");
}

std::string TUIDEntry::AsLongString() const
{
    return Value + ":" + ShortName + ":" + Name;
}
