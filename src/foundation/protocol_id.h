#pragma once

#include <cstdint>
#include <vector>

// How host and viewer name a protocol, the host's record of an examination. Part of the contract in
// host_interfaces.h.

enum TProtocolType : std::uint8_t { ptProtUnknown, ptDiagnost, ptOperacya };

// Numbers of another database mean other patients there; GetRISDatabaseNameByID names its connection.
inline constexpr int HostDatabaseID = -1;

// The protocols whose images one window shows.
struct TImagesProtocolID {
    int DatabaseID = HostDatabaseID;
    int PatientCardID = 0, ProtocolID = 0;
    TProtocolType ProtocolType = ptProtUnknown;
    bool operator==(const TImagesProtocolID &) const = default;
};
using TImagesProtocolIDList = std::vector<TImagesProtocolID>;
