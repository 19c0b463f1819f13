#pragma once

#include "network/socket/socket.h"
#include "platform/files/byte_stream.h"

#include <limits>
#include <string>
#include <string_view>
#include <vector>

// The byte stream below the PDUs. Numbers are big endian. Failures raise.
class TDicomIOStream {
public:
    virtual ~TDicomIOStream() = default;

    // How long one read may wait, in ms; 0 or less: for ever.
    virtual void SetReceiveTimeout(int value) { FReceiveTimeout = value; }
    virtual std::size_t ReadBuffer(void *buffer, std::size_t count) = 0;
    // Some of the next bytes, at least one, without a copy; valid until the next read.
    virtual TByteSpan ReadBlock(std::size_t maxCount) = 0;
    // What is written leaves with FreshData, or when much has gathered.
    virtual void WriteBuffer(const void *buffer, std::size_t count) = 0;
    virtual void WriteParts(std::span<const TByteSpan> parts); // large ones are not copied
    virtual void FreshData() {}
    virtual void DropBuffers() {} // for a new connection below
    // Whole streams and files behind their 32-bit length; empty ones are not sent at all.
    virtual void WriteStream(TByteStream &) {}
    virtual void WriteFile(const QString &) {}
    virtual bool ReadStream(TByteStream &, std::int64_t /*maxSize*/ = MaxBlob) { return false; }

    void WriteInt8(int value) { WriteNumber(value, 1); }
    void WriteInt16(int value) { WriteNumber(value, 2); }
    void WriteInt32(std::int64_t value) { WriteNumber(value, 4); }
    void WriteString(std::string_view text) { WriteBuffer(text.data(), text.size()); }
    void WriteSkipBytes(std::size_t count);
    int ReadInt8() { return static_cast<int>(ReadNumber(1)); }
    int ReadInt16() { return static_cast<int>(ReadNumber(2)); }
    std::int32_t ReadInt32() { return static_cast<std::int32_t>(ReadNumber(4)); }
    char16_t ReadChar(); // the one little endian number
    std::string ReadString(std::size_t count);
    void ReadSkipBytes(std::size_t count);

    static constexpr std::int64_t MaxBlob = std::numeric_limits<std::int32_t>::max();

protected:
    int FReceiveTimeout = 60000;

private:
    void WriteNumber(std::int64_t value, int size);
    std::uint32_t ReadNumber(int size);
    void ReadWhole(void *buffer, std::size_t count);
};

// Over a connected socket of the caller's. What the peer sent behind the bytes that
// were asked for waits in this object: nobody else may read from the socket.
class TDicomQWSocketStream : public TDicomIOStream {
public:
    explicit TDicomQWSocketStream(TQWSock &socket) : FSocket(socket) {}

    std::size_t ReadBuffer(void *buffer, std::size_t count) override;
    TByteSpan ReadBlock(std::size_t maxCount) override;
    void WriteBuffer(const void *buffer, std::size_t count) override;
    void WriteParts(std::span<const TByteSpan> parts) override;
    void FreshData() override;
    void DropBuffers() override;
    void WriteStream(TByteStream &stream) override;
    void WriteFile(const QString &fileName) override;
    bool ReadStream(TByteStream &stream, std::int64_t maxSize = MaxBlob) override;

private:
    std::size_t Receive(std::uint8_t *buffer, std::size_t count, std::chrono::steady_clock::time_point start);
    void Fill(std::chrono::steady_clock::time_point start);
    std::string PeerText(const char *format) const;

    TQWSock &FSocket;
    TByteBuffer FInput;
    std::size_t FInputStart = 0, FInputEnd = 0;
    std::vector<std::uint8_t> FOutput;
};

// Reads from a byte stream and drops what is written.
class TDicomMemoryStream : public TDicomIOStream {
public:
    explicit TDicomMemoryStream(std::string_view data);
    explicit TDicomMemoryStream(TByteStream &stream) : FStm(&stream) {}

    std::size_t ReadBuffer(void *buffer, std::size_t count) override { return FStm->Read(buffer, count); }
    TByteSpan ReadBlock(std::size_t maxCount) override;
    void WriteBuffer(const void *, std::size_t) override {}
    TByteStream &Stm() const { return *FStm; }
    void AddString(std::string_view data) { FStm->Write(data.data(), data.size()); }
    void ResetPosition() { FStm->SetPosition(0); }

private:
    std::unique_ptr<TByteStream> FOwnStream;
    TByteStream *FStm;
    TByteBuffer FBlock;
};
