#pragma once

#include <cstdint>
#include <vector>

// How host and viewer name a protocol, the host's record of an examination. Part of the contract in
// host_interfaces.h.

enum TProtocolType : std::uint8_t { ptProtUnknown, ptDiagnost, ptOperacya };

// The protocols whose images one window shows.
struct TImagesProtocolID {
    int DatabaseID = -1; // -1: the host's own; for another GetRISDatabaseNameByID names the connection
    int PatientCardID = 0, ProtocolID = 0;
    TProtocolType ProtocolType = ptProtUnknown;
    bool operator==(const TImagesProtocolID &) const = default;
};
using TImagesProtocolIDList = std::vector<TImagesProtocolID>;
