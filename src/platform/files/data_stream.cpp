/*
 * Two streams over bytes in memory whose seeks stop at the ends of the data: one reads a caller's
 * block and raises on any change, the other reads and writes a string that it owns. Both work out
 * a seek in SeekPosition. In the writable stream the string's length is the capacity, and 0 <=
 * FPosition <= FDataSize <= capacity holds between calls. What lies past FDataSize is spare room,
 * to be written or cleared before it counts as data.
 */
#include "platform/files/data_stream.h"

#include <algorithm>
#include <stdexcept>

namespace {

constexpr std::int64_t kCapacityStep = 8192;

std::int64_t SeekPosition(std::int64_t position, std::int64_t size, std::int64_t offset, TSeekOrigin origin)
{
    // Offsets beyond the size reach an end anyway; clamped, the sums cannot overflow.
    offset = std::clamp(offset, -size, size);
    switch (origin) {
    case TSeekOrigin::Beginning:
        position = offset;
        break;
    case TSeekOrigin::Current:
        position += offset;
        break;
    case TSeekOrigin::End:
        // With size 100, an offset of 10 gives 90; an offset of -10 gives 110, which the clamp
        // below brings back to 100.
        position = size - offset;
        break;
    }
    return std::clamp<std::int64_t>(position, 0, size);
}

[[noreturn]] void RaiseReadOnly()
{
    throw std::runtime_error("Поток TDataReadStream не может быть редактируемым.");
}

} // namespace

std::int64_t TDataReadStream::Seek(std::int64_t offset, TSeekOrigin origin)
{
    // The base class is named on purpose: this class's own SetPosition calls Seek, so the two
    // would call each other without end.
    TViewStream::SetPosition(SeekPosition(Position(), Size(), offset, origin));
    return Position();
}

void TDataReadStream::Write(const void *, std::size_t)
{
    RaiseReadOnly();
}

void TDataReadStream::SetSize(std::int64_t)
{
    RaiseReadOnly();
}

TStringStreamKIV::TStringStreamKIV(std::string data)
{
    SetDataString(std::move(data));
}

std::size_t TStringStreamKIV::Read(void *buffer, std::size_t count)
{
    // FPosition is at most FDataSize, so the difference cannot go below zero and turn into a huge
    // unsigned count.
    const std::size_t n = std::min(count, static_cast<std::size_t>(FDataSize - FPosition));
    std::copy_n(FDataString.data() + FPosition, n, static_cast<char *>(buffer));
    FPosition += static_cast<std::int64_t>(n);
    return n;
}

void TStringStreamKIV::Write(const void *buffer, std::size_t count)
{
    const std::int64_t end = FPosition + static_cast<std::int64_t>(count);
    if (end > FDataSize) {
        // With size and capacity 100 and position 90, writing 20 bytes gives end 110 and a
        // capacity of 8192. FDataSize must change after this call: if it were already 110,
        // SetCapacity would trim to exactly 110, and each small write would resize again.
        if (end > Capacity())
            SetCapacity(end);
        FDataSize = end;
    }
    std::copy_n(static_cast<const char *>(buffer), count, FDataString.data() + FPosition);
    FPosition = end;
}

std::int64_t TStringStreamKIV::Seek(std::int64_t offset, TSeekOrigin origin)
{
    FPosition = SeekPosition(FPosition, FDataSize, offset, origin);
    return FPosition;
}

void TStringStreamKIV::SetSize(std::int64_t size)
{
    size = std::max<std::int64_t>(size, 0);
    const std::int64_t oldSize = FDataSize;
    SetCapacity(size);
    if (size > oldSize) // what an earlier, longer record left there
        std::fill(FDataString.begin() + oldSize, FDataString.begin() + size, '\0');
    FDataSize = size;
    FPosition = std::min(FPosition, size);
}

void TStringStreamKIV::SetCapacity(std::int64_t capacity)
{
    capacity = std::max<std::int64_t>(capacity, 0);
    // With size 100, asking for 100 gives 100, 101 gives 8192 and 8193 gives 16384. Asking for 0
    // stays 0 and drops the data.
    if (capacity != FDataSize)
        capacity = (capacity + kCapacityStep - 1) / kCapacityStep * kCapacityStep;
    FDataString.resize(static_cast<std::size_t>(capacity));
    FDataSize = std::min(FDataSize, capacity);
    FPosition = std::min(FPosition, capacity);
}

const std::string &TStringStreamKIV::DataString()
{
    FDataString.resize(static_cast<std::size_t>(FDataSize));
    return FDataString;
}

void TStringStreamKIV::SetDataString(std::string data)
{
    FDataString = std::move(data);
    FDataSize = Capacity();
    FPosition = 0;
}
