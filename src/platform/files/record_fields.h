#pragma once

#include "platform/files/byte_stream.h"

#include <bit>
#include <type_traits>

// Numbers and plain structures in the system's own records, which are little-endian
// and have no gaps.
static_assert(std::endian::native == std::endian::little);

template <class T>
T ReadValue(TByteStream &stream)
{
    static_assert(std::is_trivially_copyable_v<T>);
    T value;
    stream.ReadExactly(&value, sizeof value);
    return value;
}

template <class T>
void WriteValue(TByteStream &stream, const std::type_identity_t<T> &value)
{
    static_assert(std::is_trivially_copyable_v<T>);
    stream.Write(&value, sizeof value);
}
