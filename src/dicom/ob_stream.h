#pragma once

#include "platform/files/byte_stream.h"

// The bytes of one OB, OW or UN value.
class TOBStream {
public:
    TOBStream() = default;
    explicit TOBStream(TByteBuffer bytes) : FBytes(std::move(bytes)) {}

    std::uint8_t *Memory() { return FBytes.Data(); }
    const std::uint8_t *Memory() const { return FBytes.Data(); }
    std::size_t Size() const { return FBytes.Size(); }
    TByteSpan Span() const { return FBytes.Span(); }

private:
    TByteBuffer FBytes;
};
