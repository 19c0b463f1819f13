#pragma once

#include "platform/files/byte_stream.h"

#include <string>

enum class TSeekOrigin { Beginning, Current, End };

// Both streams below keep their position inside the data: a seek beyond either
// end stops there. Seeking from the end counts backwards: Seek(10, End) is
// ten bytes before it.

// Parses a block that the caller owns and keeps alive, without a copy.
class TDataReadStream : public TViewStream {
public:
    TDataReadStream(const void *data, std::size_t size)
        : TViewStream({static_cast<const std::uint8_t *>(data), size})
    {
    }

    const std::uint8_t *Data() const { return Bytes().data(); }
    std::int64_t Seek(std::int64_t offset, TSeekOrigin origin);
    void SetPosition(std::int64_t position) override { Seek(position, TSeekOrigin::Beginning); }
    void Write(const void *buffer, std::size_t count) override;
    void SetSize(std::int64_t size) override;
};

// Builds a record in an 8-bit string, whose length is the capacity and may be
// larger than the stream's size. Reserve what the record will need, write it,
// then take DataString.
class TStringStreamKIV : public TByteStream {
public:
    explicit TStringStreamKIV(std::string data = {});

    std::size_t Read(void *buffer, std::size_t count) override;
    void Write(const void *buffer, std::size_t count) override;
    std::int64_t Seek(std::int64_t offset, TSeekOrigin origin);
    std::int64_t Position() const override { return FPosition; }
    void SetPosition(std::int64_t position) override { Seek(position, TSeekOrigin::Beginning); }
    std::int64_t Size() const override { return FDataSize; }
    void SetSize(std::int64_t size) override;

    std::int64_t Capacity() const { return static_cast<std::int64_t>(FDataString.size()); }
    // Rounded up to 8192 bytes, except that the present size trims to exactly that.
    void SetCapacity(std::int64_t capacity);

    const std::string &DataString(); // trims the capacity to the size
    void SetDataString(std::string data);

private:
    std::string FDataString;
    std::int64_t FDataSize = 0;
    std::int64_t FPosition = 0;
};
