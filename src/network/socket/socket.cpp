#include "network/socket/socket.h"

#include "network/socket/deadline.h"
#include "network/socket/host_address.h"
#include "network/socket/socket_errors.h"

#include <algorithm>
#include <cerrno>
#include <vector>

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/uio.h>
#include <unistd.h>

namespace {

constexpr int ConnectTimeout = 20000;
constexpr int PauseWithoutHandles = 100;
constexpr std::size_t MaxPartsPerCall = 1024;
constexpr std::size_t ShortestAddress = 7; // "1.1.1.1"

using TClock = std::chrono::steady_clock;

std::string AddressText(const in_addr &address)
{
    char text[INET_ADDRSTRLEN] = "";
    inet_ntop(AF_INET, &address, text, sizeof text);
    return text;
}

bool FillAddress(sockaddr_in &address, int port)
{
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<std::uint16_t>(port));
    return port >= 0 && port <= 0xFFFF;
}

void SetOption(int handle, int level, int option, int value)
{
    setsockopt(handle, level, option, &value, sizeof value);
}

sockaddr_in LocalAddress(int handle)
{
    sockaddr_in address{};
    socklen_t length = sizeof address;
    if (handle >= 0)
        getsockname(handle, reinterpret_cast<sockaddr *>(&address), &length);
    return address;
}

} // namespace

TQWSock::~TQWSock()
{
    CloseNow();
}

bool TQWSock::Connect(const TNewConnect &parameters)
{
    CloseNow();
    RestartCharactersPerSecondTimer();
    FLastStatus = 0;
    FBlocking = parameters.UseBlocking;
    FAddress = {};
    const auto address = ResolveHost(parameters.ipAddress, FInterrupted);
    if (!address)
        return Fail(FInterrupted ? EINTR : EFAULT);
    FAddress.sin_addr = *address;
    if (!FillAddress(FAddress, parameters.Port))
        return Fail(EADDRNOTAVAIL);
    if (!Open(parameters.UseUDP, parameters.UseNAGLE))
        return false;
    SockClientSetGlobal(AddressText(FAddress.sin_addr), parameters.Port);
    if (!FUDPMode && !ConnectWithinLimit()) {
        const int status = FLastStatus;
        CloseNow();
        FLastStatus = status;
        return false;
    }
    return true;
}

bool TQWSock::Open(bool udp, bool nagle)
{
    FUDPMode = udp;
    const int kind = (udp ? SOCK_DGRAM : SOCK_STREAM) | SOCK_NONBLOCK | SOCK_CLOEXEC;
    const int handle = ::socket(AF_INET, kind, 0);
    if (handle < 0)
        return Fail(errno);
    if (!Adopt(handle))
        return false;
    if (!udp && !nagle)
        SetNagle(false);
    return true;
}

bool TQWSock::Adopt(int handle)
{
    {
        const std::lock_guard lock(FHandleLock);
        if (FInterrupted) {
            ::close(handle);
            return Fail(EINTR);
        }
        FHandle = handle;
    }
    const int on = 1;
    FKeepAliveMode = !FUDPMode && setsockopt(handle, SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on) == 0;
    return true;
}

bool TQWSock::ConnectWithinLimit()
{
    const bool connected =
        ::connect(FHandle, reinterpret_cast<const sockaddr *>(&FAddress), sizeof FAddress) == 0;
    if (!connected && errno != EINPROGRESS)
        return Fail(errno);
    // An interruption before the attempt began would not end it.
    const bool answered = connected || (!FInterrupted && Wait(POLLOUT, ConnectTimeout));
    if (FInterrupted)
        return Fail(EINTR);
    if (!answered)
        return Fail(ETIMEDOUT);
    int error = 0;
    socklen_t length = sizeof error;
    getsockopt(FHandle, SOL_SOCKET, SO_ERROR, &error, &length);
    return error == 0 || Fail(error);
}

bool TQWSock::Listen(const TNewListen &parameters)
{
    CloseNow();
    FLastStatus = 0;
    FBlocking = parameters.UseBlocking;
    SockClientSetGlobal({}, 0);
    FAddress = {};
    if (BindTo.size() >= ShortestAddress) {
        const auto address = ResolveHost(BindTo, FInterrupted);
        if (!address)
            return Fail(EADDRNOTAVAIL);
        FAddress.sin_addr = *address;
    }
    if (!FillAddress(FAddress, parameters.Port))
        return Fail(EADDRNOTAVAIL);
    if (!Open(parameters.UseUDP, parameters.UseNAGLE))
        return false;
    // Without it the port is refused for a minute after a server with open connections has ended.
    SetOption(FHandle, SOL_SOCKET, SO_REUSEADDR, 1);
    if (::bind(FHandle, reinterpret_cast<const sockaddr *>(&FAddress), sizeof FAddress) != 0
        || (!parameters.ConnectionLess && ::listen(FHandle, parameters.WinsockQueue) != 0)) {
        Fail(errno);
        Close(SHUT_RDWR);
        return false;
    }
    return !FInterrupted || Fail(EINTR);
}

bool TQWSock::Accept(std::unique_ptr<TQWSock> &newSock, int timeout)
{
    if (!ValidSocket() || !Wait(POLLIN, timeout))
        return false;
    if (FUDPMode)
        return true;
    sockaddr_in peer{};
    socklen_t length = sizeof peer;
    const int handle =
        ::accept4(FHandle, reinterpret_cast<sockaddr *>(&peer), &length, SOCK_NONBLOCK | SOCK_CLOEXEC);
    if (handle < 0) {
        const int error = errno;
        if (error == EMFILE || error == ENFILE) // the connection keeps waiting: callers would spin
            ::poll(nullptr, 0, PauseWithoutHandles);
        return Fail(error);
    }
    auto made = newSock ? nullptr : std::make_unique<TQWSock>();
    TQWSock &target = newSock ? *newSock : *made;
    target.CloseNow();
    target.FLastStatus = 0;
    target.FUDPMode = false;
    if (!target.Adopt(handle))
        return false;
    target.FAddress = peer;
    target.SockClientSetGlobal(AddressText(peer.sin_addr), ntohs(peer.sin_port));
    target.RestartCharactersPerSecondTimer();
    if (made)
        newSock = std::move(made);
    FLastStatus = 0;
    return true;
}

void TQWSock::TakeOver(TQWSock &other)
{
    CloseNow();
    FAddress = other.FAddress;
    FUDPMode = other.FUDPMode;
    SockClientSetGlobal(other.FPeerIPAddress, other.FPeerPort);
    int handle;
    {
        const std::lock_guard lock(other.FHandleLock);
        handle = other.FHandle.exchange(-1);
    }
    if (handle >= 0)
        Adopt(handle);
}

void TQWSock::Close(int how)
{
    const std::lock_guard lock(FHandleLock);
    const int handle = FHandle.exchange(-1);
    if (handle < 0)
        return;
    ::shutdown(handle, how);
    ::close(handle);
}

void TQWSock::CloseGracefully()
{
    Close(SHUT_WR);
}

void TQWSock::CloseNow()
{
    Close(SHUT_RDWR);
}

void TQWSock::Interrupt()
{
    const std::lock_guard lock(FHandleLock);
    FInterrupted = true;
    if (FHandle >= 0)
        ::shutdown(FHandle, SHUT_RDWR);
}

// Negative: without limit. True also when the connection has failed: the next call tells how.
bool TQWSock::Wait(short events, int timeout) const
{
    const auto deadline = TClock::now() + std::chrono::milliseconds(timeout);
    pollfd entry{FHandle, events, 0};
    for (int left = timeout;;) {
        const int ready = ::poll(&entry, 1, left);
        if (ready >= 0 || errno != EINTR)
            return ready > 0;
        if (timeout > 0)
            left = MillisecondsUntil(deadline);
    }
}

bool TQWSock::Fail(int systemError)
{
    FLastStatus = SocketStatusOf(systemError);
    return false;
}

int TQWSock::Write(const void *buffer, int count)
{
    const TByteSpan bytes{static_cast<const std::uint8_t *>(buffer),
                          static_cast<std::size_t>(std::max(count, 0))};
    return static_cast<int>(Write({&bytes, 1}));
}

std::int64_t TQWSock::Write(std::span<const TByteSpan> parts)
{
    if (!ValidSocket())
        return 0;
    if (!OnFilter && !FUDPMode)
        return Send(parts);
    std::int64_t written = 0;
    for (const TByteSpan part : parts) {
        TByteBuffer replaced;
        if (OnFilter && !OnFilter(ddAboutToWrite, part, replaced)) {
            FLastStatus = wsFilterRefused;
            break;
        }
        const TByteSpan bytes = replaced.Empty() ? part : TByteSpan(replaced.Span());
        written += FUDPMode ? SendDatagram(bytes) : Send({&bytes, 1});
    }
    return written;
}

std::int64_t TQWSock::Send(std::span<const TByteSpan> parts)
{
    FLastStatus = 0;
    std::vector<iovec> rest;
    rest.reserve(parts.size());
    for (const TByteSpan part : parts)
        if (!part.empty())
            rest.push_back({const_cast<std::uint8_t *>(part.data()), part.size()});
    std::int64_t written = 0;
    for (std::size_t first = 0; first < rest.size();) {
        msghdr message{};
        message.msg_iov = rest.data() + first;
        message.msg_iovlen = std::min(rest.size() - first, MaxPartsPerCall);
        const ssize_t sent = ::sendmsg(FHandle, &message, MSG_NOSIGNAL | MSG_DONTWAIT);
        const int error = errno;
        if (sent < 0 && error == EINTR)
            continue;
        if (sent < 0 && error == EAGAIN && Wait(POLLOUT, FSendTimeout))
            continue;
        if (sent < 0) { // half a message cannot be taken up again
            CloseNow();
            Fail(error == EAGAIN ? ETIMEDOUT : error == ETIMEDOUT ? ECONNRESET : error);
            break;
        }
        written += sent;
        auto left = static_cast<std::size_t>(sent);
        for (; first < rest.size() && left >= rest[first].iov_len; ++first)
            left -= rest[first].iov_len;
        if (left > 0) {
            rest[first].iov_base = static_cast<std::uint8_t *>(rest[first].iov_base) + left;
            rest[first].iov_len -= left;
        }
    }
    FBytesWritten += static_cast<std::uint64_t>(written);
    return written;
}

std::int64_t TQWSock::SendDatagram(TByteSpan bytes)
{
    const ssize_t sent = ::sendto(FHandle, bytes.data(), bytes.size(), MSG_NOSIGNAL,
                                  reinterpret_cast<const sockaddr *>(&FAddress), sizeof FAddress);
    FLastStatus = sent < 0 ? SocketStatusOf(errno) : 0;
    FBytesWritten += static_cast<std::uint64_t>(std::max<ssize_t>(sent, 0));
    return sent;
}

// Many peers send an answer in two pieces and hold the second back until the first is
// acknowledged, which the system puts off for 40 ms.
void TQWSock::AcknowledgeNow()
{
    if (!FUDPMode)
        SetOption(FHandle, IPPROTO_TCP, TCP_QUICKACK, 1);
}

int TQWSock::Read(void *buffer, int count, int timeout)
{
    FLastReadTimeout = false;
    FLastStatus = 0;
    if (!ValidSocket() || count <= 0)
        return 0;
    sockaddr_in peer{};
    socklen_t length = sizeof peer;
    ssize_t got;
    while ((got = ::recvfrom(FHandle, buffer, static_cast<std::size_t>(count), MSG_DONTWAIT,
                             FUDPMode ? reinterpret_cast<sockaddr *>(&peer) : nullptr,
                             FUDPMode ? &length : nullptr))
           < 0) {
        const int error = errno;
        if (error == EAGAIN && timeout != 0)
            AcknowledgeNow();
        const bool ended = FUDPMode && FInterrupted; // only streams report their end by themselves
        if (error == EINTR || (error == EAGAIN && Wait(POLLIN, timeout) && !ended))
            continue;
        FLastReadTimeout = true;
        if (error == EAGAIN) {
            FLastStatus = timeout != 0 ? wsTimedOut : wsWouldBlock;
            return -1;
        }
        CloseNow();
        Fail(error == ETIMEDOUT ? ECONNRESET : error); // not a wait that may be repeated: the peer is gone
        return -1;
    }
    if (FUDPMode) {
        FAddress = peer;
        SockClientSetGlobal(AddressText(peer.sin_addr), ntohs(peer.sin_port));
    } else if (got == 0) {
        FLastReadTimeout = true;
        CloseGracefully();
    }
    FBytesRead += static_cast<std::uint64_t>(got);
    return static_cast<int>(got);
}

bool TQWSock::IsHarmless() const
{
    return FLastStatus == 0 || FLastStatus == wsWouldBlock || FLastStatus == wsTimedOut;
}

bool TQWSock::Connected()
{
    if (!ValidSocket())
        return false;
    return IsHarmless() || FLastStatus == wsNotASocket || CountWaiting() > 0;
}

bool TQWSock::Readable()
{
    FLastStatus = 0;
    return ValidSocket() && Wait(POLLIN, 0);
}

bool TQWSock::Writable()
{
    FLastStatus = 0;
    return ValidSocket() && Wait(POLLOUT, 0);
}

int TQWSock::CountWaiting()
{
    int count = 0;
    if (!ValidSocket() || ::ioctl(FHandle, FIONREAD, &count) != 0)
        return 0;
    return count;
}

bool TQWSock::DroppedConnection()
{
    if (!Readable() || CountWaiting() > 0)
        return false;
    CloseNow();
    return true;
}

bool TQWSock::WaitForData(int timeout)
{
    return ValidSocket() && Wait(POLLIN, timeout) && !DroppedConnection();
}

void TQWSock::SetNagle(bool turnOn)
{
    if (ValidSocket())
        SetOption(FHandle, IPPROTO_TCP, TCP_NODELAY, turnOn ? 0 : 1);
}

int TQWSock::ActualBlockSize() const
{
    static constexpr int sizes[] = {0, 128, 256, 512, 2048, 4096, 1 << 20};
    return sizes[FBlockSizeFlags];
}

int TQWSock::LocalPort() const
{
    return ntohs(LocalAddress(FHandle).sin_port);
}

std::string TQWSock::LocalIPAddress() const
{
    return ValidSocket() ? AddressText(LocalAddress(FHandle).sin_addr) : std::string();
}

void TQWSock::SockClientSetGlobal(const std::string &address, int port)
{
    FPeerIPAddress = address;
    FPeerPort = port;
}

void TQWSock::RestartCharactersPerSecondTimer()
{
    FRateStart = TClock::now();
    FBytesWritten = FBytesRead = 0;
}

int TQWSock::PerSecond(std::uint64_t bytes) const
{
    const auto seconds = std::chrono::duration_cast<std::chrono::seconds>(TClock::now() - FRateStart).count();
    return static_cast<int>(bytes / static_cast<std::uint64_t>(std::max<std::int64_t>(seconds, 1)));
}

int TQWSock::FilterRead(TByteSpan in, TByteBuffer &out)
{
    if (in.empty() || !OnFilter)
        return 0;
    if (!OnFilter(ddAfterRead, in, out))
        FLastStatus = wsFilterRefused;
    return static_cast<int>(out.Size());
}

bool TQWSockClient::DoConnect()
{
    return Connect({Port, EnabledNagle, EnabledUDP, EnabledBlocking, Host});
}

bool TQWSockClient::BeginListen()
{
    constexpr int backlog = 100;
    return Listen({Port, backlog, EnabledNagle, EnabledUDP, EnabledBlocking, EnabledUDP});
}

bool TQWSockClient::DoListen()
{
    std::unique_ptr<TQWSock> accepted;
    if (!Accept(accepted) || !accepted)
        return false;
    TakeOver(*accepted);
    return true;
}
