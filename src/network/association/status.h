#pragma once

#include <string>

enum TStatusType : int { stUnknown, stSuccess, stPending, stCancel, stWarning, stFailure };

struct TStatusEntry {
    int Code;
    const char *Message;

    TStatusType getType() const;
    std::string getMessage() const { return Message; }
    std::string toString() const; // "0000 [Success]"
};

// What the status of a DIMSE answer means.
class TStatus {
public:
    static constexpr bool isPending(int status) { return status == 0xFF00 || status == 0xFF01; }
    // Never fails: a status without an entry gives code 0 and the text "?".
    static const TStatusEntry &getStatusEntry(int status);
    // Some SOP classes (registry constants) have meanings of their own.
    static const TStatusEntry &getStatusEntry(int sopClass, int status);
    static std::string toString(int status);
};
