/*
 * Answers lookups in the data dictionary and translates between VR codes and names. The tables are
 * computed by the compiler from the sorted Entries, so nothing is built at start-up and nothing
 * changes later. A tag goes through the hash table Slots to a position in Entries. An ID gives
 * that position by subtraction, or through PositionsOfFixedIDs when it is a low one. Lookups that
 * fail end at one of two shared entries, so callers can use the result without a null test.
 */
#include "dicom/dictionary/dictionary.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <iterator>

namespace {

constexpr TDDictEntry Entries[] = {
#include "dicom/dictionary/dictionary_table.inc"
};
constexpr int EntryCount = std::size(Entries);
// Positions are handed out in tag order by GetItem, so a row put in the wrong place stops the
// build.
static_assert(std::ranges::is_sorted(Entries, {}, &TDDictEntry::Tag));

// Its tag is FFFF:FFFF, not the one asked for, so callers must keep the tag they looked up.
constexpr TDDictEntry UnknownEntry{0xFFFF, 0xFFFF, vrUnknown, "Unknow Item", "1", 0};
constexpr TDDictEntry GroupLengthEntry{0xFFFF, 0x0000, vrUL, "Group Length Item", "1", 0};

// A hash table: every element that is read gets looked up, and a binary search took
// a fifth of the time.
constexpr int SlotBits = 14;
// Can't be mistaken for a position, as the table has fewer than 8192 entries.
constexpr std::uint16_t EmptySlot = 0xFFFF;
constexpr std::uint32_t FirstSlot(std::uint32_t tag)
{
    // The product wraps at 32 bits and its top 14 bits are the slot, 0 to 16383. Neighbouring tags
    // land far apart: tag 1 starts at slot 10125, tag 2 at 3867.
    return tag * 0x9E3779B1u >> (32 - SlotBits);
}
constexpr std::uint32_t NextSlot(std::uint32_t slot)
{
    return (slot + 1) % (1u << SlotBits);
}

constexpr auto Slots = [] {
    // At least half the slots stay empty. This keeps the probing short and guarantees the empty
    // slot at which a failed search stops.
    static_assert(EntryCount < (1 << SlotBits) / 2);
    std::array<std::uint16_t, 1 << SlotBits> slots{};
    slots.fill(EmptySlot);
    for (int i = 0; i < EntryCount; ++i) {
        std::uint32_t slot = FirstSlot(Entries[i].Tag);
        while (slots[slot] != EmptySlot)
            slot = NextSlot(slot);
        slots[slot] = static_cast<std::uint16_t>(i);
    }
    return slots;
}();

// IDs from here on are the position in the table; those below were given by hand.
constexpr int FirstPositionID = 2000;
constexpr auto PositionsOfFixedIDs = [] {
    // IDs that no entry has keep position 0, which is why GetItemByContant compares the ID again.
    std::array<std::uint16_t, FirstPositionID> positions{};
    for (int i = 0; i < EntryCount; ++i)
        if (Entries[i].ID < FirstPositionID)
            positions[Entries[i].ID] = static_cast<std::uint16_t>(i);
    return positions;
}();

// Indexed by TVRCode, so the order must be that of the enum.
constexpr std::string_view VRNames[vrCount] = {
    "UNKNOWN", "UL", "UI", "US", "AE", "AT", "LO",    "SH",    "OB", "CS", "SQ",   "DA", "TM", "ST", "PN",
    "IS",      "DS", "AS", "LT", "SL", "FD", "US_SS", "OW_OB", "SS", "OW", "NONE", "FL", "UT", "DT"};

constexpr bool IsCapital(char c)
{
    return c >= 'A' && c <= 'Z';
}
constexpr int LettersIndex(std::string_view name)
{
    // "AA" gives 0, "UL" gives 20 * 26 + 11 = 531 and "ZZ" gives 675. Other characters would index
    // outside the table, so callers test them first.
    return (name[0] - 'A') * 26 + name[1] - 'A';
}

// Two capital letters, as every element header of an explicit syntax has them, straight to the code.
constexpr auto CodesOfLetters = [] {
    // Pairs that are no known VR stay 0, which is vrUnknown.
    std::array<std::uint8_t, 26 * 26> codes{};
    for (std::uint8_t code = 0; code < vrCount; ++code)
        if (VRNames[code].size() == 2)
            codes[LettersIndex(VRNames[code])] = code;
    return codes;
}();

} // namespace

std::string_view VRName(std::uint8_t code)
{
    return VRNames[code < vrCount ? code : 0];
}

std::uint8_t VRCodeOfName(std::string_view name)
{
    if (name.size() == 2 && IsCapital(name[0]) && IsCapital(name[1]))
        return CodesOfLetters[LettersIndex(name)];
    if (name == "??") // written by some devices for a code string
        return vrCS;
    // Finds the names that aren't two letters, such as "US_SS". Lower-case names match nothing.
    for (std::uint8_t code = 0; code < vrCount; ++code)
        if (VRNames[code] == name)
            return code;
    return vrUnknown;
}

int VRValueSize(std::uint8_t code)
{
    switch (code) {
    case vrUL:
    case vrAT:
    case vrSL:
    case vrFL:
        return 4;
    case vrUS:
    case vrUS_SS:
    case vrSS:
        return 2;
    case vrFD:
        return 8;
    default:
        return 0;
    }
}

std::string TDDictEntry::Text() const
{
    // Nine characters and the terminating zero.
    char tag[10];
    std::snprintf(tag, sizeof tag, "%04X:%04X", getGroup(), getElement());
    return std::string(tag).append("(").append(Description).append(")");
}

const TDDictEntry &TDDictArray::GetItemByGroupElement(std::uint32_t tag) const
{
    // Follows the same path as the filling of Slots, so an empty slot proves that the tag is
    // absent.
    for (std::uint32_t slot = FirstSlot(tag); Slots[slot] != EmptySlot; slot = NextSlot(slot))
        if (Entries[Slots[slot]].Tag == tag)
            return Entries[Slots[slot]];
    return (tag & 0xFFFF) == 0 ? GroupLengthEntry : UnknownEntry;
}

const TDDictEntry &TDDictArray::GetItemByContant(int id) const
{
    if (id < 0 || id >= FirstPositionID + EntryCount)
        return UnknownEntry;
    const TDDictEntry &entry = Entries[id < FirstPositionID ? PositionsOfFixedIDs[id] : id - FirstPositionID];
    // For ID 2005 this looks at position 5. If the entry there has an ID given by hand, the IDs
    // differ and the answer is unknown.
    return entry.ID == id ? entry : UnknownEntry;
}

const TDDictEntry &TDDictArray::GetItem(int position) const
{
    // The position must be from 0 to Count() - 1; it is not checked.
    return Entries[position];
}

int TDDictArray::Count() const
{
    return EntryCount;
}

const TDDictArray &DicomDictionary()
{
    static constexpr TDDictArray dictionary;
    return dictionary;
}

const TDDictEntry &UnknownDictEntry()
{
    return UnknownEntry;
}

const TDDictEntry &GroupLengthDictEntry()
{
    return GroupLengthEntry;
}
