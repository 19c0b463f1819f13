#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// A VR is stored everywhere as this code; explicit "UN" reads as vrUnknown.
enum TVRCode : std::uint8_t {
    vrUnknown,
    vrUL,
    vrUI,
    vrUS,
    vrAE,
    vrAT,
    vrLO,
    vrSH,
    vrOB,
    vrCS,
    vrSQ,
    vrDA,
    vrTM,
    vrST,
    vrPN,
    vrIS,
    vrDS,
    vrAS,
    vrLT,
    vrSL,
    vrFD,
    vrUS_SS,
    vrOW_OB,
    vrSS,
    vrOW,
    vrNone,
    vrFL,
    vrUT,
    vrDT,
    vrCount
};

std::string_view VRName(std::uint8_t code);
std::uint8_t VRCodeOfName(std::string_view name); // vrUnknown for a name outside the table
int VRValueSize(std::uint8_t code);               // 0 when the values have no fixed size

class TDDictEntry {
public:
    constexpr TDDictEntry(std::uint16_t group, std::uint16_t element, std::uint8_t vr,
                          std::string_view description, std::string_view vm, int id)
        : Tag(std::uint32_t{group} << 16 | element), ID(id), VR(vr), Description(description), VM(vm)
    {
    }
    std::uint16_t getGroup() const { return static_cast<std::uint16_t>(Tag >> 16); }
    std::uint16_t getElement() const { return static_cast<std::uint16_t>(Tag); }
    std::string_view getVR() const { return VRName(VR); }
    std::string Text() const; // "7FE0:0010(PixelData)"

    std::uint32_t Tag;
    int ID;
    std::uint8_t VR;
    std::string_view Description, VM; // static text
};

// The data dictionary: a constant table, shared by all threads. Unknown tags and
// IDs give the shared entries below, never null.
class TDDictArray {
public:
    const TDDictEntry &GetItemByGroupElement(std::uint32_t tag) const;
    const TDDictEntry &GetItemByGroupAndElement(std::uint16_t group, std::uint16_t element) const
    {
        return GetItemByGroupElement(std::uint32_t{group} << 16 | element);
    }
    const TDDictEntry &GetItemByContant(int id) const;
    const TDDictEntry &GetItem(int position) const; // in tag order
    int Count() const;
};

const TDDictArray &DicomDictionary();
const TDDictEntry &UnknownDictEntry();
const TDDictEntry &GroupLengthDictEntry(); // element 0000 of a group without an entry of its own
