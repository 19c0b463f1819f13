#pragma once

#include "dicom/dictionary/hash_list.h"
#include "dicom/transfer_syntax.h"

#include <string>
#include <string_view>
#include <vector>

enum TUIDType : int {
    uidSOPClass = 1,
    uidWellknownSOPInstance = 2,
    uidTransferSyntax = 3,
    uidMetaSOPClass = 4,
    uidApplicationContextName = 5,
};

struct TUIDEntry {
    int Constant = 0;
    std::string Value, Name, ShortName;
    int UIDType = uidSOPClass;

    bool equals(const TUIDEntry &other) const { return Constant == other.Constant; }
    const std::string &AsString() const { return Value; }
    std::string AsLongString() const; // value:short name:name
};

// Every UID the system knows, with the constant that stands for it. Built on
// first use, read-only afterwards, shared by all threads.
class TUID {
public:
    explicit TUID(std::vector<TUIDEntry> entries); // raises for a UID that comes twice
    TUID(const TUID &) = delete;
    TUID &operator=(const TUID &) = delete;

    // These two raise for what is not registered.
    const TUIDEntry &getUIDEntryByIndex(int constant) const;
    const TUIDEntry &getUIDEntryByValue(std::string_view uid) const;
    // Null for what is not registered.
    const TUIDEntry *FindByIndex(int constant) const;
    const TUIDEntry *FindByValue(std::string_view uid) const;
    const std::string &AsString(int constant) const { return getUIDEntryByIndex(constant).Value; }
    int Count() const { return static_cast<int>(FList.size()); }

private:
    std::vector<TUIDEntry> FList; // by constant
    THashList FValueList;
};

const TUID &DicomUIDRegistry();
