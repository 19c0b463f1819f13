/*
 * Tests TQWSock over real connections on this machine, from the texts for error numbers to
 * datagrams. TConnectedSockets supplies two joined ends, Near and Far; other cases set up their
 * own listeners. Several run a blocking call in a second thread and interrupt it from the first,
 * since an interruption has to end a wait at once and for good. For the wait on a name server, the
 * program's own getaddrinfo stands before the system's and holds one host name back until it is
 * released.
 */
#include "connected_sockets.h"

#include "network/socket/socket_errors.h"

#include <QTemporaryDir>

#include <array>
#include <atomic>
#include <ctime>
#include <future>
#include <thread>
#include <vector>

#include <dlfcn.h>
#include <netdb.h>

namespace {

// Holds back the lookup of silent.name.server until it is set; a test that starts such a lookup
// must set it, or the lookup never ends.
std::atomic<bool> NameServerAnswers = false;

// The second term shifts the values from one run of 256 to the next: byte 0 is 0, byte 256 is 1.
// Lost or swapped blocks therefore show up.
std::vector<std::uint8_t> Pattern(std::size_t size)
{
    std::vector<std::uint8_t> bytes(size);
    for (std::size_t i = 0; i < size; ++i)
        bytes[i] = static_cast<std::uint8_t>(i * 31 + i / 251);
    return bytes;
}

std::int64_t ProcessorMilliseconds()
{
    // std::clock counts the processor time of the whole process, so time spent waiting adds
    // nothing.
    return std::clock() / (CLOCKS_PER_SEC / 1000);
}

} // namespace

// In place of the system's own, which asks a name server that is out of reach for long.
extern "C" int getaddrinfo(const char *name, const char *service, const addrinfo *hints, addrinfo **found)
{
    // The name may be null, as in lookups for a local address to listen on.
    if (name && std::string_view(name) == "silent.name.server") {
        // Blocks while the value is still false and returns at once if it has already been set.
        NameServerAnswers.wait(false);
        return EAI_AGAIN;
    }
    // RTLD_NEXT finds the definition that comes after this one. Calling getaddrinfo by name would
    // only come back here.
    static const auto system = reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
    return system(name, service, hints, found);
}

TEST(Socket, ErrorTexts)
{
    // 10061 is the Winsock number for a refused connection; it has a text here too.
    EXPECT_EQ(GetErrorDesc(10061), "Connection refused");
    EXPECT_EQ(GetErrorDesc(12345), "Unknown Socket Error (12,345)");
    EXPECT_EQ(SocketStatusOf(EWOULDBLOCK), wsWouldBlock);
}

TEST(Socket, ConnectTellsWhyItFailed)
{
    TQWSock socket;
    // Names ending in .invalid are reserved and never resolve.
    EXPECT_FALSE(socket.Connect({.Port = 104, .ipAddress = "no-such-host.invalid"}));
    EXPECT_EQ(GetErrorDesc(socket.LastCommandStatus()), "Bad address");
    EXPECT_FALSE(socket.Connect({.Port = 104, .ipAddress = ""}));
    // Cut to 16 bits, this number would become port 104.
    EXPECT_FALSE(socket.Connect({.Port = 65536 + 104, .ipAddress = "127.0.0.1"}));

    TQWSock closed;
    ASSERT_TRUE(closed.Listen({.ConnectionLess = true})); // keeps the port, takes no connections
    // An address with leading zeros is understood: the error is a refusal by the port, not "Bad
    // address".
    EXPECT_FALSE(socket.Connect({.Port = closed.LocalPort(), .ipAddress = "127.000.000.001"}));
    EXPECT_EQ(GetErrorDesc(socket.LastCommandStatus()), "Connection refused");
    EXPECT_FALSE(socket.ValidSocket());
}

TEST(Socket, PartsArriveAsOneBlockPastAFullBuffer)
{
    TConnectedSockets pair;
    const auto sent = Pattern(20'000'000);
    // The writer needs its own thread: 20,000,000 bytes fill the buffers, and Write then waits
    // until the other end reads.
    std::thread writer([&] {
        std::vector<TByteSpan> parts;
        // Makes 2856 parts of 7001 bytes and a last one of 5144.
        for (std::size_t at = 0; at < sent.size(); at += 7001)
            parts.push_back(TByteSpan(sent).subspan(at, std::min<std::size_t>(7001, sent.size() - at)));
        EXPECT_EQ(pair.Near.Write(parts), static_cast<std::int64_t>(sent.size()));
        // SaveTo has no length to go by; the closed connection tells it that the data is complete.
        pair.Near.CloseGracefully();
    });
    TMemoryStream received;
    pair.Far->SetOutputBufferSize(bsfHUGE);
    EXPECT_TRUE(pair.Far->SaveTo(received, 20000));
    writer.join();
    EXPECT_TRUE(received.Bytes() == sent);
    EXPECT_FALSE(pair.Far->Connected());
}

TEST(Socket, APeerThatStopsReadingEndsTheWriteWithoutUsingTheProcessor)
{
    TConnectedSockets pair;
    pair.Near.SetSendTimeout(300);
    const auto bytes = Pattern(30'000'000);
    // Taken after the pattern is built, so that only the write is measured.
    const std::int64_t before = ProcessorMilliseconds();
    EXPECT_LT(pair.Near.Write(bytes.data(), static_cast<int>(bytes.size())), 30'000'000);
    // The write waits for about 300 ms; a loop that keeps asking the socket would use most of that
    // as processor time.
    EXPECT_LT(ProcessorMilliseconds() - before, 150);
    EXPECT_EQ(pair.Near.LastCommandStatus(), wsTimedOut);
    // Part of the block may have gone out, so nothing sensible could follow on this connection.
    EXPECT_FALSE(pair.Near.Connected());
}

TEST(Socket, InterruptEndsWaitingForGood)
{
    TConnectedSockets pair;
    TQWSock listener;
    ASSERT_TRUE(listener.Listen({}));
    std::unique_ptr<TQWSock> none;
    std::thread reader([&] {
        char c;
        // Waits without limit. An interruption gives 0, while a timeout gives -1.
        EXPECT_EQ(pair.Near.Read(&c, 1, -1), 0);
    });
    std::thread acceptor([&] { EXPECT_FALSE(listener.Accept(none, -1)); });
    // Gives both threads time to start waiting. If one is late, its call still ends, because an
    // interruption lasts.
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    pair.Near.Interrupt();
    listener.Interrupt();
    reader.join();
    acceptor.join();
    EXPECT_FALSE(none);
    TQWSock other;
    ASSERT_TRUE(other.Listen({}));
    // A listener is ready at that port, so only the earlier interruption can make this fail.
    EXPECT_FALSE(pair.Near.Connect({.Port = other.LocalPort(), .ipAddress = "127.0.0.1"}));
}

TEST(Socket, InterruptEndsConnecting)
{
    TQWSock full;
    ASSERT_TRUE(full.Listen({.WinsockQueue = 0}));
    std::array<TQWSock, 4> clients; // the queue has room for the first
    std::thread connecting([&] {
        for (TQWSock &client : clients)
            (void)client.Connect({.Port = full.LocalPort(), .ipAddress = "127.0.0.1"});
    });
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    // Clients that have not begun are interrupted too, and their Connect then fails when its turn
    // comes.
    for (TQWSock &client : clients)
        client.Interrupt();
    connecting.join();
    EXPECT_EQ(clients.back().LastCommandStatus(), wsInterrupted);
    EXPECT_FALSE(clients.back().ValidSocket());
}

TEST(Socket, InterruptEndsLookingForAHost)
{
    TQWSock socket;
    auto connected = std::async(
        std::launch::async, [&] { return socket.Connect({.Port = 104, .ipAddress = "silent.name.server"}); });
    EXPECT_EQ(connected.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
    socket.Interrupt();
    // Connect must return while the lookup is still blocked, so it cannot be waiting for
    // getaddrinfo itself.
    EXPECT_EQ(connected.wait_for(std::chrono::seconds(10)), std::future_status::ready);
    // Lets the blocked lookup finish. The value must be set before the notification, or the waiter
    // would go back to sleep.
    NameServerAnswers = true;
    NameServerAnswers.notify_all();
    EXPECT_FALSE(connected.get());
    EXPECT_EQ(socket.LastCommandStatus(), wsInterrupted);
}

TEST(Socket, ReadsTimeOutAndSeeThePeerClose)
{
    TConnectedSockets pair;
    char c;
    EXPECT_EQ(pair.Near.Read(&c, 1, 20), -1);
    EXPECT_EQ(pair.Near.LastCommandStatus(), wsTimedOut);
    // A read that timed out loses nothing, so the connection stays, unlike after a write that
    // timed out.
    EXPECT_TRUE(pair.Near.Connected());
    pair.Far->Write("last");
    pair.Far->CloseGracefully();
    // What was sent before the close can still be read; only then does the end show.
    EXPECT_EQ(pair.Near.ReadStr(4), "last");
    EXPECT_FALSE(pair.Near.WaitForData(5000));
    EXPECT_FALSE(pair.Near.Connected());
}

TEST(Socket, LinesAndDelimitedTexts)
{
    TConnectedSockets pair;
    // Three letters and the two bytes of the line end.
    EXPECT_EQ(pair.Far->WriteLn("ABC"), 5);
    pair.Far->Write("one\ntwo\r\n\rkey value\0rest");
    // The length is given because a plain literal would end at its first zero byte.
    pair.Far->Write({"\0tail", 5});
    EXPECT_EQ(pair.Near.ReadLn(1000), "ABC");
    EXPECT_EQ(pair.Near.ReadLn(1000), "one");
    // "one" ended with LF and this line ends with CR LF. The single CR after it makes the empty
    // line that follows.
    EXPECT_EQ(pair.Near.ReadLn(1000), "two");
    EXPECT_EQ(pair.Near.ReadLn(1000), "");
    // ReadSpace and ReadNull keep the character that ended them; ReadLn drops it.
    EXPECT_EQ(pair.Near.ReadSpace(1000), "key ");
    EXPECT_EQ(pair.Near.ReadNull(1000), std::string("value\0", 6));
    // "tail" has no line end. The empty result looks like an empty line, and only LastReadTimeout
    // tells them apart.
    EXPECT_EQ(pair.Near.ReadLn(20), "");
    EXPECT_TRUE(pair.Near.LastReadTimeout());
}

TEST(Socket, SizedTextsStreamsAndFiles)
{
    TConnectedSockets pair;
    EXPECT_TRUE(pair.Far->WriteWithSize("text"));
    EXPECT_EQ(pair.Near.ReadWithSize(), "text");
    pair.Far->WriteInteger(0x01020304);
    // The highest byte goes first, whatever the order on this machine.
    EXPECT_EQ(pair.Near.ReadStr(4), "\1\2\3\4");

    TMemoryStream empty;
    // An empty stream is refused and must leave nothing behind, or the sized read below would
    // start in the wrong place.
    EXPECT_FALSE(pair.Far->SendFromStreamWithSize(empty));
    TMemoryStream stream(Pattern(3000)), received;
    EXPECT_TRUE(pair.Far->SendFromStreamWithSize(stream));
    EXPECT_TRUE(pair.Near.SaveToStreamWithSize(received));
    EXPECT_EQ(received.Bytes(), stream.Bytes());

    const QTemporaryDir folder;
    const QString name = folder.filePath("file");
    EXPECT_FALSE(pair.Far->TransmitFileWithSize(name));
    {
        TFileStream file(name, TFileMode::Create);
        file.Write(stream.Bytes().data(), stream.Bytes().size());
    }
    EXPECT_TRUE(pair.Far->TransmitFileWithSize(name));
    // The stream is used a second time, and its old content must be replaced: 3000 bytes are
    // expected, not 6000.
    EXPECT_TRUE(pair.Near.SaveToStreamWithSize(received));
    EXPECT_EQ(received.Bytes(), stream.Bytes());
}

TEST(Socket, FilterChangesOrRefusesWhatIsWritten)
{
    TConnectedSockets pair;
    pair.Far->OnFilter = [](TQWDataDirection, TByteSpan in, TByteBuffer &out) {
        out = TByteBuffer::CopyOf(in);
        // Flipping this bit changes the case of a letter: 'A' is 0x41 and becomes 0x61, 'a'.
        for (std::uint8_t &byte : out.Span())
            byte ^= 0x20;
        return in[0] != 'X';
    };
    // The filter's output is what travels; its false answer for "XYZ" below stops the write with 0
    // bytes.
    EXPECT_EQ(pair.Far->Write("ABC"), 3);
    EXPECT_EQ(pair.Near.ReadStr(3), "abc");
    EXPECT_EQ(pair.Far->Write("XYZ"), 0);
    EXPECT_EQ(pair.Far->LastCommandStatus(), wsFilterRefused);
}

TEST(Socket, DatagramsCarryTheirSender)
{
    TQWSock receiver, sender;
    receiver.BindTo = "127.0.0.1";
    ASSERT_TRUE(receiver.Listen({.UseUDP = true, .ConnectionLess = true}));
    // With UDP this only fixes where to send; no connection is made that the receiver would have
    // to accept.
    ASSERT_TRUE(sender.Connect({.Port = receiver.LocalPort(), .UseUDP = true, .ipAddress = "127.0.0.1"}));
    EXPECT_EQ(sender.Write("ping"), 4);
    char buffer[16];
    EXPECT_EQ(receiver.Read(buffer, sizeof buffer, 5000), 4);
    // The receiver learns the sender's address from the datagram, so these are asked only after
    // Read.
    EXPECT_EQ(receiver.PeerIPAddress(), "127.0.0.1");
    EXPECT_EQ(receiver.PeerPort(), sender.LocalPort());
}
