#pragma once

#include <string>
#include <string_view>

// True for digits and dots alone: an address, not a name to resolve.
bool IsDottedNumber(std::string_view text);
// Addresses without leading zeros, which a resolver would take for octal: "010.0.0.05"
// gives "10.0.0.5"; an empty part becomes "0". Names come back unchanged.
std::string NormalizeDottedNumber(std::string_view text);
