#pragma once

#include "platform/files/byte_stream.h"

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>

#include <netinet/in.h>
#include <poll.h>

// Size of the blocks in which streams and files are sent and received.
enum TQWBlockSizeFlags : std::uint8_t {
    bsfZero,
    bsfRealSmall,
    bsfSmall,
    bsfNormal,
    bsfBigger,
    bsfBiggest,
    bsfHUGE // 1 MiB
};

struct TNewConnect {
    int Port = 0;
    bool UseNAGLE = true;
    bool UseUDP = false;
    bool UseBlocking = true;
    std::string ipAddress; // or a host name
};

struct TNewListen {
    int Port = 0; // 0: the system chooses, LocalPort tells
    int WinsockQueue = 100;
    bool UseNAGLE = true;
    bool UseUDP = false;
    bool UseBlocking = true;
    bool ConnectionLess = false;
};

enum TQWDataDirection : std::uint8_t { ddAboutToWrite, ddAfterRead };
// Fills "out" when the data shall be replaced; false refuses it.
using TQWFilterCallBack = std::function<bool(TQWDataDirection, TByteSpan in, TByteBuffer &out)>;

// One TCP or UDP socket. Its operations wait inside the system, never in a loop.
// Failures don't raise: they end the operation and leave a code in
// LastCommandStatus, for which GetErrorDesc has the text. A socket belongs to one
// thread; only Interrupt may be called from others.
class TQWSock {
public:
    TQWSock() = default;
    virtual ~TQWSock();
    TQWSock(const TQWSock &) = delete;
    TQWSock &operator=(const TQWSock &) = delete;

    [[nodiscard]] bool Connect(const TNewConnect &parameters);
    [[nodiscard]] bool Listen(const TNewListen &parameters);
    // Takes over a connection that arrives within the time (-1: no limit) into the
    // given socket, or a new one when there is none. False leaves newSock as it was.
    [[nodiscard]] bool Accept(std::unique_ptr<TQWSock> &newSock, int timeout = 0);

    void CloseGracefully(); // what was written still arrives
    void Disconnect() { CloseGracefully(); }
    void CloseNow();
    // From any thread, for good: ends the call that the owner is waiting in and every later one.
    void Interrupt();
    bool Interrupted() const { return FInterrupted; }

    // Bytes written: fewer than given when the connection failed or the peer stopped reading.
    int Write(const void *buffer, int count);
    int Write(std::string_view text) { return Write(text.data(), static_cast<int>(text.size())); }
    int Write(char c) { return Write(&c, 1); }
    std::int64_t Write(std::span<const TByteSpan> parts); // as if they were one block
    int WriteLn(std::string_view text);
    int WriteResultCode(int code, std::string_view text);
    int WriteInteger(std::int32_t value); // big endian, as all numbers here
    [[nodiscard]] bool WriteWithSize(std::string_view text);

    // What has arrived, as soon as there is something. 0: the peer has closed, -1: failure
    // or time-out (in ms, -1 for none).
    int Read(void *buffer, int count) { return Read(buffer, count, FBlocking ? FReceiveTimeout : 0); }
    int Read(void *buffer, int count, int timeout);
    std::int32_t ReadInteger(); // -1 when it doesn't come whole
    char GetChar();
    std::uint8_t GetByte() { return static_cast<std::uint8_t>(GetChar()); }
    std::string ReadStr(int maxLength); // negative: what is waiting
    std::string ReadString(int maxLength, int timeout);
    std::string ReadLn(int timeout); // without its end, which may be CR, LF or both
    std::string ReadToAnyDelimiter(int timeout, std::string_view delimiter); // with the delimiter
    std::string ReadCRLF(int timeout) { return ReadToAnyDelimiter(timeout, "\r\n"); }
    std::string ReadNull(int timeout) { return ReadToAnyDelimiter(timeout, {"\0", 1}); }
    std::string ReadSpace(int timeout) { return ReadToAnyDelimiter(timeout, " "); }
    std::string ReadWithSize();
    std::string PeekString();
    char PeekChar();

    // From the stream's position to the range (a position) or its end.
    [[nodiscard]] bool SendFrom(TByteStream &stream, std::int64_t range = -1);
    [[nodiscard]] bool SendFromStreamWithSize(TByteStream &stream); // all of it, behind its 32-bit size
    [[nodiscard]] bool TransmitFileWithSize(const QString &fileName);
    // Until the peer closes or the time is over.
    [[nodiscard]] bool SaveTo(TByteStream &stream, int timeout);
    [[nodiscard]] bool SaveToStreamWithSize(TByteStream &stream);

    bool Connected();
    bool ValidSocket() const { return FHandle >= 0; }
    bool Readable();
    bool Writable();
    int CountWaiting();
    bool DroppedConnection(); // the peer has closed and nothing is left to read
    bool WaitForData(int timeout);
    bool WaitReadable(int timeout) const { return ValidSocket() && Wait(POLLIN, timeout); } // -1: for ever

    void SetNagle(bool turnOn);
    void SetBlocking(bool turnOn) { FBlocking = turnOn; } // false: reads never wait
    bool Blocking() const { return FBlocking; }
    void SetReceiveTimeout(int milliseconds) { FReceiveTimeout = milliseconds; }
    int SendTimeout() const { return FSendTimeout; }
    void SetSendTimeout(int milliseconds) { FSendTimeout = milliseconds; } // without any progress
    void SetOutputBufferSize(TQWBlockSizeFlags value) { FBlockSizeFlags = value; }
    TQWBlockSizeFlags OutputBufferSize() const { return FBlockSizeFlags; }
    int ActualBlockSize() const;

    int LocalPort() const;
    std::string LocalIPAddress() const;
    const std::string &PeerIPAddress() const { return FPeerIPAddress; }
    int PeerPort() const { return FPeerPort; }
    void SockClientSetGlobal(const std::string &address, int port);
    int LastCommandStatus() const { return FLastStatus; }
    bool LastReadTimeout() const { return FLastReadTimeout; }
    bool IsUDPMode() const { return FUDPMode; }
    bool IsKeepAliveMode() const { return FKeepAliveMode; }

    void RestartCharactersPerSecondTimer();
    int CharactersPerSecondWritten() const { return PerSecond(FBytesWritten); }
    int CharactersPerSecondReceived() const { return PerSecond(FBytesRead); }
    int FilterRead(TByteSpan in, TByteBuffer &out); // the size of what the filter gave

    std::string BindTo;           // local address for Listen; all of them when it is too short to be one
    int TooManyCharacters = 2048; // the longest line or sized text that is read
    TQWFilterCallBack OnFilter;

protected:
    void TakeOver(TQWSock &other); // its connection

private:
    bool Open(bool udp, bool nagle);
    bool Adopt(int handle);
    void Close(int how);
    bool ConnectWithinLimit();
    bool Wait(short events, int timeout) const;
    bool Fail(int systemError);
    void AcknowledgeNow();
    bool IsHarmless() const;
    std::int64_t Send(std::span<const TByteSpan> parts);
    std::int64_t SendDatagram(TByteSpan bytes);
    std::string Peek(int count);
    template <class TFindEnd>
    bool ReadUntil(std::string &text, int timeout, TFindEnd findEnd);
    int PerSecond(std::uint64_t bytes) const;

    std::atomic<int> FHandle = -1;
    std::mutex FHandleLock; // the number may mean another connection once it is closed
    std::atomic<bool> FInterrupted = false;
    sockaddr_in FAddress{};
    std::string FPeerIPAddress;
    int FPeerPort = 0;
    int FLastStatus = 0;
    int FReceiveTimeout = 50000, FSendTimeout = 50000;
    TQWBlockSizeFlags FBlockSizeFlags = bsfNormal;
    bool FBlocking = true, FUDPMode = false, FKeepAliveMode = false, FLastReadTimeout = false;
    std::uint64_t FBytesWritten = 0, FBytesRead = 0;
    std::chrono::steady_clock::time_point FRateStart = std::chrono::steady_clock::now();
};

// A socket that knows its peer.
class TQWSockClient : public TQWSock {
public:
    [[nodiscard]] bool DoConnect();
    [[nodiscard]] bool BeginListen();
    [[nodiscard]] bool DoListen(); // goes over to a connection that waits at the listening socket

    std::string Host = "127.0.0.1";
    int Port = 0;
    bool EnabledNagle = true, EnabledUDP = false, EnabledBlocking = true;
};
