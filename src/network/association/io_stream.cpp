/*
 * Carries numbers, raw bytes and whole blobs for the PDU code, over a socket or a memory stream.
 * The number and string helpers of the base class go through the virtual ReadBuffer and
 * WriteBuffer. On a socket, FInputStart to FInputEnd marks the part of FInput that is still
 * unread, and small output gathers in FOutput. Whoever waits for an answer must call FreshData
 * first, because reading does not send what has gathered.
 */
#include "network/association/io_stream.h"

#include "dicom/kit_messages.h"
#include "network/association/transfer_errors.h"
#include "network/socket/deadline.h"

#include <QFileInfo>

#include <algorithm>
#include <numeric>
#include <stdexcept>

namespace {

constexpr std::size_t InputSize = 256 * 1024;
constexpr std::size_t OutputSize = 64 * 1024;

using TClock = std::chrono::steady_clock;

} // namespace

void TDicomIOStream::WriteParts(std::span<const TByteSpan> parts)
{
    for (const TByteSpan part : parts)
        WriteBuffer(part.data(), part.size());
}

// Fills the bytes from the last to the first, so 258 in two bytes becomes 1, 2. Bits above the
// given size are dropped; size is at most 4.
void TDicomIOStream::WriteNumber(std::int64_t value, int size)
{
    std::uint8_t bytes[4];
    for (int i = size - 1; i >= 0; --i, value >>= 8)
        bytes[i] = static_cast<std::uint8_t>(value);
    WriteBuffer(bytes, static_cast<std::size_t>(size));
}

void TDicomIOStream::WriteSkipBytes(std::size_t count)
{
    const std::string zeros(count, '\0');
    WriteString(zeros);
}

void TDicomIOStream::ReadWhole(void *buffer, std::size_t count)
{
    if (ReadBuffer(buffer, count) != count)
        throw std::runtime_error("Stream read error");
}

std::uint32_t TDicomIOStream::ReadNumber(int size)
{
    std::uint8_t bytes[4];
    ReadWhole(bytes, static_cast<std::size_t>(size));
    return std::accumulate(bytes, bytes + size, std::uint32_t{0},
                           [](std::uint32_t value, std::uint8_t byte) { return value << 8 | byte; });
}

// ReadInt16 takes the first byte as the high one, so the two are swapped back: bytes 41 00 arrive
// as 0x4100 and give 0x0041.
char16_t TDicomIOStream::ReadChar()
{
    const int value = ReadInt16();
    return static_cast<char16_t>((value & 0xFF) << 8 | value >> 8);
}

std::string TDicomIOStream::ReadString(std::size_t count)
{
    std::string text(count, '\0');
    ReadWhole(text.data(), count);
    return text;
}

void TDicomIOStream::ReadSkipBytes(std::size_t count)
{
    while (count > 0)
        count -= ReadBlock(count).size();
}

std::size_t TDicomQWSocketStream::ReadBuffer(void *buffer, std::size_t count)
{
    // One start time for the whole call, so the pieces share a single timeout instead of getting a
    // new one each.
    const auto start = TClock::now();
    auto *target = static_cast<std::uint8_t *>(buffer);
    for (std::size_t left = count; left > 0;) {
        // Big remainders go straight into the caller's buffer, but only once FInput is used up, or
        // bytes would come out of order.
        if (FInputStart == FInputEnd && left >= InputSize) {
            const std::size_t got = Receive(target, left, start);
            target += got;
            left -= got;
            continue;
        }
        if (FInputStart == FInputEnd)
            Fill(start);
        const std::size_t n = std::min(left, FInputEnd - FInputStart);
        target = std::copy_n(FInput.Data() + FInputStart, n, target);
        FInputStart += n;
        left -= n;
    }
    return count;
}

TByteSpan TDicomQWSocketStream::ReadBlock(std::size_t maxCount)
{
    if (FInputStart == FInputEnd)
        Fill(TClock::now());
    const std::size_t n = std::min(maxCount, FInputEnd - FInputStart);
    const TByteSpan block(FInput.Data() + FInputStart, n);
    FInputStart += n;
    return block;
}

void TDicomQWSocketStream::Fill(TClock::time_point start)
{
    if (FInput.Empty())
        FInput = TByteBuffer(InputSize);
    // Emptied before the wait, so that a failing Receive leaves no old bytes to be read again.
    FInputStart = FInputEnd = 0;
    FInputEnd = Receive(FInput.Data(), FInput.Size(), start);
}

std::size_t TDicomQWSocketStream::Receive(std::uint8_t *buffer, std::size_t count, TClock::time_point start)
{
    // The wait is counted from start, not from now; a timeout of 0 or less is passed on as -1.
    const int timeout =
        FReceiveTimeout > 0 ? MillisecondsUntil(start + std::chrono::milliseconds(FReceiveTimeout)) : -1;
    const auto limit = static_cast<std::size_t>(std::numeric_limits<int>::max());
    const int got = FSocket.Read(buffer, static_cast<int>(std::min(count, limit)), timeout);
    if (got > 0)
        return static_cast<std::size_t>(got);
    throw TTransferError(
        PeerText(FSocket.ValidSocket() ? "Receive data time out: %d ( server %s : %d ) !" : MsgConnectError));
}

std::string TDicomQWSocketStream::PeerText(const char *format) const
{
    return QString::asprintf(format, FSocket.LastCommandStatus(), FSocket.PeerIPAddress().c_str(),
                             FSocket.PeerPort())
        .toStdString();
}

void TDicomQWSocketStream::WriteBuffer(const void *buffer, std::size_t count)
{
    const TByteSpan part{static_cast<const std::uint8_t *>(buffer), count};
    WriteParts({&part, 1});
}

void TDicomQWSocketStream::WriteParts(std::span<const TByteSpan> parts)
{
    std::size_t size = FOutput.size();
    for (const TByteSpan part : parts)
        size += part.size();
    // 60000 gathered bytes and 5000 new ones make 65000 and stay; 6000 new ones would pass 65536,
    // and everything goes out in one write.
    if (size <= OutputSize) {
        for (const TByteSpan part : parts)
            FOutput.insert(FOutput.end(), part.begin(), part.end());
        return;
    }
    // The gathered bytes are older and go first. The span points into FOutput, which may therefore
    // be cleared only after the write.
    std::vector<TByteSpan> all{FOutput};
    all.insert(all.end(), parts.begin(), parts.end());
    const std::int64_t written = FSocket.Write(all);
    FOutput.clear();
    if (written != static_cast<std::int64_t>(size))
        throw TTransferError(PeerText(MsgConnectError));
}

void TDicomQWSocketStream::FreshData()
{
    if (FOutput.empty())
        return;
    const int size = static_cast<int>(FOutput.size());
    const int written = FSocket.Write(FOutput.data(), size);
    FOutput.clear();
    if (written != size)
        throw TTransferError(PeerText(MsgConnectError));
}

void TDicomQWSocketStream::DropBuffers()
{
    FInputStart = FInputEnd = 0;
    FOutput.clear();
}

void TDicomQWSocketStream::WriteStream(TByteStream &stream)
{
    // The blob bypasses FOutput, so what was written before it must leave first.
    FreshData();
    if (!FSocket.SendFromStreamWithSize(stream) && stream.Size() > 0)
        throw TTransferError("SendFromStreamWithSize - Socket disconnected!");
}

void TDicomQWSocketStream::WriteFile(const QString &fileName)
{
    FreshData();
    if (!FSocket.TransmitFileWithSize(fileName) && QFileInfo(fileName).size() > 0)
        throw TTransferError("TransmitFileWithSize - Socket disconnected!");
}

bool TDicomQWSocketStream::ReadStream(TByteStream &stream, std::int64_t maxSize)
{
    stream.SetSize(0);
    stream.SetPosition(0);
    std::int64_t left = ReadInt32();
    // The length is signed, so one of 2 GB or more reads as negative and is refused as well.
    if (left < 0 || left > maxSize)
        throw TTransferError("Сервер прислал слишком большой блок данных, байт: " + std::to_string(left));
    while (left > 0) {
        const TByteSpan block = ReadBlock(static_cast<std::size_t>(left));
        stream.Write(block.data(), block.size());
        left -= static_cast<std::int64_t>(block.size());
    }
    return true;
}

// Copies the data, so the view may end right after. FOwnStream is declared before FStm and is
// ready when FStm takes its pointer.
TDicomMemoryStream::TDicomMemoryStream(std::string_view data)
    : FOwnStream(std::make_unique<TMemoryStream>(std::vector<std::uint8_t>(data.begin(), data.end()))),
      FStm(FOwnStream.get())
{
}

TByteSpan TDicomMemoryStream::ReadBlock(std::size_t maxCount)
{
    if (FBlock.Empty())
        FBlock = TByteBuffer(OutputSize);
    // At most 64 KB per call; ReadSkipBytes loops for the rest. The end of the stream raises,
    // since an empty block would keep that loop running.
    const std::size_t got = FStm->Read(FBlock.Data(), std::min(maxCount, FBlock.Size()));
    if (got == 0)
        throw std::runtime_error("Stream read error");
    return TByteSpan(FBlock.Data(), got);
}
