#include "network/socket/socket.h"

#include "network/socket/deadline.h"

#include <QFile>

#include <algorithm>
#include <limits>
#include <stdexcept>

bool TQWSock::SendFrom(TByteStream &stream, std::int64_t range)
{
    if (FBlockSizeFlags == bsfZero)
        throw std::runtime_error("SOCKET Buffer is NULL,Please add more memory");
    const std::int64_t end = range < 0 ? stream.Size() : std::min(range, stream.Size());
    TByteBuffer block(static_cast<std::size_t>(ActualBlockSize()));
    FLastStatus = 0;
    while (stream.Position() < end && ValidSocket() && FLastStatus == 0) {
        const auto wanted =
            std::min<std::int64_t>(end - stream.Position(), static_cast<std::int64_t>(block.Size()));
        const std::size_t count = stream.Read(block.Data(), static_cast<std::size_t>(wanted));
        if (count == 0)
            return false; // the stream has shrunk
        Write(block.Data(), static_cast<int>(count));
    }
    return ValidSocket() && FLastStatus == 0;
}

bool TQWSock::SendFromStreamWithSize(TByteStream &stream)
{
    const std::int64_t size = stream.Size();
    if (size <= 0 || size > std::numeric_limits<std::int32_t>::max())
        return false;
    if (WriteInteger(static_cast<std::int32_t>(size)) != sizeof(std::int32_t))
        return false;
    stream.SetPosition(0);
    return SendFrom(stream, size);
}

bool TQWSock::TransmitFileWithSize(const QString &fileName)
{
    if (!QFile::exists(fileName))
        return false;
    TFileStream file(fileName, TFileMode::OpenRead);
    return SendFromStreamWithSize(file);
}

bool TQWSock::SaveTo(TByteStream &stream, int timeout)
{
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::milliseconds(timeout);
    TByteBuffer block(static_cast<std::size_t>(std::max(ActualBlockSize(), 1)));
    const std::int64_t before = stream.Size();
    bool open = ValidSocket();
    while (open) {
        const int left = MillisecondsUntil(deadline);
        if (left == 0)
            break;
        const int got = Read(block.Data(), static_cast<int>(block.Size()), left);
        open = got > 0;
        if (open)
            stream.Write(block.Data(), static_cast<std::size_t>(got));
    }
    return IsHarmless() && stream.Size() > before;
}

bool TQWSock::SaveToStreamWithSize(TByteStream &stream)
{
    stream.SetSize(0);
    stream.SetPosition(0);
    TByteBuffer block(static_cast<std::size_t>(std::max(ActualBlockSize(), 1)));
    std::int64_t left = std::max(ReadInteger(), 0);
    while (left > 0 && Connected()) {
        const auto wanted = std::min<std::int64_t>(left, static_cast<std::int64_t>(block.Size()));
        const int got = Read(block.Data(), static_cast<int>(wanted), FReceiveTimeout);
        if (got > 0)
            stream.Write(block.Data(), static_cast<std::size_t>(got));
        left -= std::max(got, 0);
    }
    return ValidSocket() && IsHarmless() && left == 0 && stream.Size() > 0;
}
