#pragma once

#include <ibase.h>

// The status that every function of the client library fills.
class TIBStatus {
public:
    operator ISC_STATUS *() { return FVector; }
    bool Failed() const { return FVector[0] == 1 && FVector[1] != 0; }
    ISC_STATUS ErrorCode() const { return FVector[1]; }
    void Check() const // raises what the status tells
    {
        if (Failed())
            Raise();
    }

private:
    [[noreturn]] void Raise() const;

    ISC_STATUS_ARRAY FVector = {};
};
