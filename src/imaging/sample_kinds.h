/*
 * Views the raw bytes of a grey frame as typed samples, so that one generic function can serve all
 * sample kinds.
 */
#pragma once

#include "platform/byte_buffer.h"

#include <cstdint>

// The samples of a decoded grey frame.
enum TSampleKind : std::uint8_t { skU8, skU16, skS16, skU32, skS32, skFloat };

template <class T>
std::span<const T> SamplesOf(TByteSpan bytes)
{
    // Nothing is copied, so the bytes must outlive the span. A remainder is left out: 7 bytes give
    // three 16-bit samples.
    return {reinterpret_cast<const T *>(bytes.data()), bytes.size() / sizeof(T)};
}

// Calls the function with the samples in their own type.
template <class TFunction>
decltype(auto) WithSamples(TSampleKind kind, TByteSpan bytes, TFunction &&function)
{
    switch (kind) {
    case skU16:
        return function(SamplesOf<std::uint16_t>(bytes));
    case skS16:
        return function(SamplesOf<std::int16_t>(bytes));
    case skU32:
        return function(SamplesOf<std::uint32_t>(bytes));
    case skS32:
        return function(SamplesOf<std::int32_t>(bytes));
    case skFloat:
        return function(SamplesOf<float>(bytes));
    // Takes skU8 as well.
    default:
        return function(SamplesOf<std::uint8_t>(bytes));
    }
}
