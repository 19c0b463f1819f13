/*
 * Owns a heap block through a unique_ptr and lends it out as a pointer or a span, valid only while
 * the block lives. It can be moved but not copied by accident; CopyOf does that in the open.
 */
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <memory>
#include <span>

using TByteSpan = std::span<const std::uint8_t>;

// A fixed block of bytes that is not cleared on allocation: pixel frames are
// large and are overwritten at once.
class TByteBuffer {
public:
    TByteBuffer() = default;
    explicit TByteBuffer(std::size_t size)
        : FData(size ? std::make_unique_for_overwrite<std::uint8_t[]>(size) : nullptr), FSize(size)
    {
    }

    static TByteBuffer Zeroed(std::size_t size)
    {
        TByteBuffer buffer(size);
        // At size 0 Data() is null, which memset must not be given even for no bytes.
        if (size)
            std::memset(buffer.Data(), 0, size);
        return buffer;
    }
    static TByteBuffer CopyOf(TByteSpan bytes)
    {
        TByteBuffer buffer(bytes.size());
        if (!bytes.empty())
            std::memcpy(buffer.Data(), bytes.data(), bytes.size());
        return buffer;
    }

    std::uint8_t *Data() { return FData.get(); }
    const std::uint8_t *Data() const { return FData.get(); }
    std::size_t Size() const { return FSize; }
    bool Empty() const { return FSize == 0; }
    // Can only shrink: 100 cut to 200 stays 100. The block itself stays allocated.
    void Truncate(std::size_t size) { FSize = std::min(FSize, size); }
    std::span<std::uint8_t> Span() { return {FData.get(), FSize}; }
    TByteSpan Span() const { return {FData.get(), FSize}; }

private:
    std::unique_ptr<std::uint8_t[]> FData;
    std::size_t FSize = 0;
};
