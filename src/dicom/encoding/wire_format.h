#pragma once

#include "dicom/dictionary/dictionary.h"
#include "dicom/transfer_syntax.h"

#include <algorithm>
#include <cstdint>
#include <span>
#include <stdexcept>
#include <string_view>
#include <type_traits>

// How element headers look in a stream (PS3.5 7.1, 7.5).

inline constexpr std::uint32_t UndefinedLength = 0xFFFFFFFF;
inline constexpr std::uint16_t ItemGroup = 0xFFFE;
inline constexpr std::uint32_t ItemTag = 0xFFFEE000;
inline constexpr std::uint32_t ItemDelimiterTag = 0xFFFEE00D;
inline constexpr std::uint32_t SequenceDelimiterTag = 0xFFFEE0DD;
inline constexpr int ShortHeaderLength = 8, LongHeaderLength = 12;
inline constexpr int ItemHeaderLength = 8;

// What a file begins with (PS3.10 7.1).
inline constexpr int PreambleLength = 128;
inline constexpr std::string_view FileMagic = "DICM";

// File meta information is explicit in every file.
constexpr bool HasImplicitVR(int syntax, std::uint16_t group)
{
    return syntax == tsImplicitLittle && group != 0x0002;
}

// Explicit headers of these VRs have a 32-bit length.
constexpr bool HasLongHeader(std::uint8_t vr)
{
    return vr == vrUnknown || vr == vrOB || vr == vrSQ || vr == vrOW_OB || vr == vrOW || vr == vrUT;
}

// Turns every value of so many bytes round.
inline void SwapBytes(std::span<std::uint8_t> bytes, std::size_t valueSize = 2)
{
    const auto swap = [bytes](auto size) { // a size known to the compiler is ten times as fast
        for (std::size_t i = 0; i + size <= bytes.size(); i += size)
            std::reverse(bytes.data() + i, bytes.data() + i + size);
    };
    if (valueSize == 2)
        swap(std::integral_constant<std::size_t, 2>());
    else if (valueSize == 4)
        swap(std::integral_constant<std::size_t, 4>());
    else if (valueSize > 1)
        swap(valueSize);
}

inline std::uint32_t CheckedLength(std::uint64_t length)
{
    if (length >= UndefinedLength)
        throw std::runtime_error("Element is too long for a DICOM file");
    return static_cast<std::uint32_t>(length);
}
