#include "network/socket/socket.h"

#include "network/socket/deadline.h"

#include <algorithm>

#include <sys/socket.h>

namespace {

constexpr int PeekSize = 250;
constexpr int MaxWaitingRead = 32768;

using TClock = std::chrono::steady_clock;

} // namespace

int TQWSock::WriteLn(std::string_view text)
{
    if (!OnFilter)
        return Write(std::string(text) + "\r\n");
    constexpr std::uint8_t lineEnd[] = {'\r', '\n'}; // past the filter
    const int written = Write(text);
    const TByteSpan part = lineEnd;
    return written + static_cast<int>(Send({&part, 1}));
}

int TQWSock::WriteResultCode(int code, std::string_view text)
{
    return WriteLn(std::to_string(code) + " " + std::string(text));
}

int TQWSock::WriteInteger(std::int32_t value)
{
    const std::uint32_t wire = htonl(static_cast<std::uint32_t>(value));
    return Write(&wire, sizeof wire);
}

bool TQWSock::WriteWithSize(std::string_view text)
{
    if (text.empty())
        return false;
    const std::uint32_t size = htonl(static_cast<std::uint32_t>(text.size()));
    std::string block(reinterpret_cast<const char *>(&size), sizeof size);
    block += text;
    return Write(block) == static_cast<int>(block.size());
}

std::int32_t TQWSock::ReadInteger()
{
    std::uint32_t wire;
    return Read(&wire, sizeof wire) == sizeof wire ? static_cast<std::int32_t>(ntohl(wire)) : -1;
}

char TQWSock::GetChar()
{
    char c = 0;
    if (Read(&c, 1) < 0 && IsHarmless())
        FLastReadTimeout = false;
    return c;
}

std::string TQWSock::ReadStr(int maxLength)
{
    const bool waitForAll = maxLength > 0;
    std::string text(static_cast<std::size_t>(waitForAll      ? maxLength
                                              : maxLength < 0 ? MaxWaitingRead
                                                              : 0),
                     '\0');
    std::size_t size = 0;
    while (size < text.size() && Connected()) {
        const int got = Read(text.data() + size, static_cast<int>(text.size() - size), FReceiveTimeout);
        size += static_cast<std::size_t>(std::max(got, 0));
        if (!waitForAll && (got <= 0 || CountWaiting() == 0))
            break;
    }
    text.resize(IsHarmless() ? size : 0);
    return text;
}

std::string TQWSock::ReadString(int maxLength, int timeout)
{
    if (maxLength <= 0 || maxLength > PeekSize)
        return ReadStr(maxLength);
    const auto deadline = TClock::now() + std::chrono::milliseconds(timeout);
    std::string text;
    while (static_cast<int>(text.size()) < maxLength && WaitForData(MillisecondsUntil(deadline))) {
        char buffer[PeekSize];
        const int got = Read(buffer, maxLength - static_cast<int>(text.size()));
        text.append(buffer, static_cast<std::size_t>(std::max(got, 0)));
    }
    FLastReadTimeout = static_cast<int>(text.size()) < maxLength;
    return FLastReadTimeout ? std::string() : text;
}

// Collects what arrives until findEnd, given the text and the size that it had before,
// answers where it shall end; what stands behind is left to be read.
template <class TFindEnd>
bool TQWSock::ReadUntil(std::string &text, int timeout, TFindEnd findEnd)
{
    const auto deadline = TClock::now() + std::chrono::milliseconds(timeout);
    const auto limit = static_cast<std::size_t>(TooManyCharacters);
    while (text.size() < limit && WaitForData(MillisecondsUntil(deadline))) {
        const std::size_t before = text.size();
        text += Peek(static_cast<int>(std::min<std::size_t>(PeekSize, limit - before)));
        const std::size_t end = findEnd(text, before);
        const bool found = end != std::string::npos;
        if (found)
            text.resize(end);
        char taken[PeekSize];
        if (text.size() > before)
            Read(taken, static_cast<int>(text.size() - before));
        if (found)
            return true;
    }
    FLastReadTimeout = text.size() < limit && ValidSocket();
    return false;
}

std::string TQWSock::ReadLn(int timeout)
{
    FLastReadTimeout = false;
    std::string line;
    const auto findEnd = [](const std::string &text, std::size_t from) {
        const std::size_t at = text.find_first_of("\r\n", from);
        return at == std::string::npos ? at : at + 1;
    };
    if (!ReadUntil(line, timeout, findEnd))
        return {};
    const char end = line.back(), other = end == '\r' ? '\n' : '\r';
    line.pop_back();
    if (CountWaiting() > 0 && PeekChar() == other)
        GetChar();
    return line;
}

std::string TQWSock::ReadToAnyDelimiter(int timeout, std::string_view delimiter)
{
    FLastReadTimeout = false;
    std::string text;
    ReadUntil(text, timeout, [delimiter](const std::string &all, std::size_t from) {
        const std::size_t at = all.find(delimiter, from - std::min(from, delimiter.size()));
        return at == std::string::npos ? at : at + delimiter.size();
    });
    return text;
}

std::string TQWSock::ReadWithSize()
{
    const std::string size = ReadStr(sizeof(std::uint32_t));
    if (size.size() != sizeof(std::uint32_t))
        return {};
    std::uint32_t wire;
    std::copy_n(size.data(), size.size(), reinterpret_cast<char *>(&wire));
    const auto length = static_cast<std::int32_t>(ntohl(wire));
    return length > 0 && length <= TooManyCharacters ? ReadStr(length) : std::string();
}

std::string TQWSock::Peek(int count)
{
    std::string text(static_cast<std::size_t>(count), '\0');
    const ssize_t got =
        ValidSocket() ? ::recv(FHandle, text.data(), text.size(), MSG_PEEK | MSG_DONTWAIT) : 0;
    text.resize(static_cast<std::size_t>(std::max<ssize_t>(got, 0)));
    return text;
}

std::string TQWSock::PeekString()
{
    return Peek(PeekSize);
}

char TQWSock::PeekChar()
{
    if (DroppedConnection())
        return 0;
    const std::string next = Peek(1);
    return next.empty() ? '\0' : next[0];
}
