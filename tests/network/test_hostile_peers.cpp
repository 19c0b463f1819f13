/*
 * Lets clients send broken, unexpected, late or unfinished data to a server that runs in the same
 * process, and checks how it answers and what that costs in memory and processor time. The fixture
 * restarts the server with short time-outs, so that a stalled peer is dropped soon, and with one
 * trusted calling title. The tests open plain sockets, negotiate an association where they need
 * one, and then either write raw bytes or send commands. An echo at the end of several tests shows
 * that the server still serves others.
 */
#include "dicom_server_test.h"

#include "network/association/sop_classes.h"
#include "support/memory.h"

#include <array>
#include <ctime>

namespace {

constexpr int SecondaryCapture = 0x101B;
// Contexts get odd identifiers in the order they are added, so the three services of Request
// become 1, 3 and 5.
constexpr std::uint8_t EchoContext = 1, PrivateContext = 5;

// Peers that don't keep to the rules, and one that does after each of them.
class HostilePeers : public TDicomServerTest {
protected:
    HostilePeers()
    {
        Restart([&] {
            Server.RequestTimeout = std::chrono::milliseconds(200);
            Server.MessageTimeout = std::chrono::milliseconds(200);
            Server.TrustedCallingTitles = {"FRIEND"};
        });
    }

    // Opens just the TCP connection; what goes over it is up to the caller. A failure is reported,
    // but the socket is returned all the same.
    std::unique_ptr<TQWSock> Connect() const
    {
        auto socket = std::make_unique<TQWSock>();
        EXPECT_TRUE(socket->Connect({.Port = Server.LocalPort(), .ipAddress = "127.0.0.1"}));
        return socket;
    }

    static std::unique_ptr<TRequest> Request(const std::string &title = "STRANGER")
    {
        auto request = std::make_unique<TRequest>();
        request->CallingTitle = title;
        request->MaxPduSize = 0x7FFFFFFF;
        for (const int service : {Verification, SecondaryCapture, PrivateServices})
            request->addPresentationContext(service, std::array{int{tsImplicitLittle}});
        return request;
    }

    // The types of the PDUs that come until the server closes the connection.
    static std::string Answers(TQWSock &socket)
    {
        // Each PDU adds one digit: an acknowledge (type 2) followed by an abort (type 7) gives
        // "27".
        std::string types;
        TDicomQWSocketStream stream(socket);
        stream.SetReceiveTimeout(10000);
        try {
            for (;;) {
                types += static_cast<char>('0' + stream.ReadInt8());
                // A reserved byte stands between the type and the 32-bit length; the body is
                // skipped unread.
                stream.ReadInt8();
                stream.ReadSkipBytes(static_cast<std::size_t>(stream.ReadInt32()));
            }
        } catch (const std::exception &) {
            // The loop has no other way out than an exception. A time-out after 10 seconds would
            // throw as well, so the socket is asked whether the connection is really gone.
            EXPECT_FALSE(socket.ValidSocket()) << "still open after " << types;
        }
        return types;
    }
};

std::string Bytes(std::initializer_list<int> bytes)
{
    return {bytes.begin(), bytes.end()};
}

} // namespace

TEST_F(HostilePeers, RawBytesEndTheConnectionAndNothingElse)
{
    // As a length this announces 2,147,483,647 bytes, of which block then delivers 100,000.
    const std::string huge = Bytes({0x7F, 0xFF, 0xFF, 0xFF});
    const std::string block(100000, 'x');
    // "7" is an abort alone, "27" an accepted association and then an abort. In the huge command
    // the item length is 0x7FFFFFFB, exactly 4 less than that of the PDU, so the two agree and the
    // size itself is what is tested. Of the two bytes after an item length the first is the
    // context; in the second, bit 0 marks a command and bit 1 the last fragment.
    const struct {
        const char *Name;
        bool Associated;
        std::string Sent, Answers;
    } cases[] = {
        {"nothing", false, "", "7"},
        {"half a request", false, Bytes({1, 0, 0, 0}), "7"},
        {"a huge request", false, Bytes({1, 0}) + huge + block, "7"},
        {"data without an association", false, Bytes({4, 0, 0, 0, 0, 6, 0, 0, 0, 2, 1, 3}), "7"},
        {"a file without an association", false, Bytes({0x44, 0, 0, 0, 0, 1}) + huge + block, "7"},
        {"an acknowledge that nobody asked for", false, Bytes({2, 0, 0, 0, 0, 0}), "7"},
        {"web browser", false, "GET / HTTP/1.0\r\n\r\n", "7"},
        {"an item longer than its PDU", true, Bytes({4, 0, 0, 0, 0, 8}) + huge + block, "27"},
        {"a huge command", true, Bytes({4, 0}) + huge + huge.substr(0, 3) + Bytes({0xFB, 1, 1}) + block,
         "27"},
        {"a cut-off data set", true, Bytes({4, 0}) + huge + huge.substr(0, 3) + Bytes({0xFB, 3, 0}) + block,
         "27"},
        {"a data set without a command", true, Bytes({4, 0, 0, 0, 0, 8, 0, 0, 0, 4, 3, 2, 1, 2}), "27"},
        {"an unknown PDU", true, Bytes({9, 0, 0, 0, 0, 0}), "27"},
        {"a file", true, Bytes({0x44, 0, 0, 0, 0, 1}) + huge + block, "27"},
    };
    const bool measured = ResetPeakMemory();
    const std::int64_t before = PeakMemory();
    for (const auto &c : cases) {
        SCOPED_TRACE(c.Name);
        const auto socket = Connect();
        if (c.Associated) {
            // The raw bytes below go past this stream, so the request has to be on its way before
            // them.
            TDicomQWSocketStream stream(*socket);
            WriteAssociateRequest(stream, *Request());
        }
        socket->Write(c.Sent);
        EXPECT_EQ(Answers(*socket), c.Answers);
    }
    // Far below the 2 GB announced: memory may grow with what arrives, not with what a length
    // promises. Where the peak could not be reset, nothing is compared.
    EXPECT_TRUE(!measured || PeakMemory() - before < 20'000'000) << PeakMemory() - before;
    Echo();
}

TEST_F(HostilePeers, PrivateServicesAreForTrustedPeersOnTheirOwnContext)
{
    const struct {
        const char *Title;
        std::uint8_t Context;
        bool Reached;
    } cases[] = {{"STRANGER", EchoContext, false},
                 {"STRANGER", PrivateContext, false},
                 {"FRIEND", EchoContext, false},
                 {"FRIEND", PrivateContext, true}};
    // Title and context both have to be right, so one of the four combinations gets an answer and
    // the others an abort.
    for (const auto &[title, context, reached] : cases) {
        SCOPED_TRACE(std::string(title) + std::to_string(context));
        const auto socket = Connect();
        TAssociation association(*socket);
        association.SetReceiveTimeout(10000);
        association.sendAssociateRequest(Request(title));
        ASSERT_TRUE(association.receiveAssociateResponse(association.ReadPduType()));
        const auto command = createPrivateRequest(1, PrivateServices, 0);
        // Says that no data set follows, to match the null one sent; otherwise the server would
        // wait for it.
        command->AddVariant(0x0000, ceDataSetType, NoDataSet);
        EXPECT_TRUE(association.SendDataPdu(context, *command, static_cast<TDicomAttributes *>(nullptr)));
        EXPECT_EQ(association.ReadPduType(), reached ? pduData : pduAbort);
    }
}

TEST_F(HostilePeers, CancellationsThatComeLateAreHarmless)
{
    const auto socket = Connect();
    TAssociation association(*socket);
    association.SetReceiveTimeout(10000);
    association.sendAssociateRequest(Request());
    ASSERT_TRUE(association.receiveAssociateResponse(association.ReadPduType()));
    const auto cancel = createCancelRequest(1);
    // A new cancel command has no data set type of its own, and hasDataSet throws for such a
    // command.
    cancel->AddVariant(0x0000, ceDataSetType, NoDataSet);
    const auto echo = createEchoRequest(2, Verification);
    for (TDicomAttributes *command : {cancel.get(), echo.get()})
        EXPECT_TRUE(association.SendDataPdu(EchoContext, *command, static_cast<TDicomAttributes *>(nullptr)));
    EXPECT_TRUE(association.ReceiveDataPdu(association.ReadPduType()));
    // The cancel names message 1, which was not sent here. It gets no answer, so the first
    // response must belong to echo 2.
    EXPECT_EQ(association.ReceiveCommand()->getInteger(0x0000, ceMessageIDBeingRespondedTo), 2);
}

TEST_F(HostilePeers, WaitingCostsNoTime)
{
    // With 60 seconds the peers below are still being waited for while the processor time is
    // measured.
    Restart([&] { Server.RequestTimeout = Server.MessageTimeout = std::chrono::seconds(60); });
    const auto silent = Connect(), stalled = Connect();
    {
        TDicomQWSocketStream stream(*stalled);
        WriteAssociateRequest(stream, *Request());
    }
    // The PDU announces 65,536 bytes and its item 65,532. After context and flags 65,530 should
    // follow, but 1,000 come, so the server is left waiting in the middle of an item.
    stalled->Write(Bytes({4, 0, 0, 1, 0, 0, 0, 0, 0xFF, 0xFC, 3, 0}) + std::string(1000, 'x'));
    const auto idle = Connection();
    EXPECT_TRUE(idle->C_Echo());
    const std::clock_t before = std::clock(); // of all threads
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    // At most 50 ms of processor time in 300 ms of waiting; one thread that polls without a pause
    // would use up nearly all of them.
    EXPECT_LT(std::clock() - before, CLOCKS_PER_SEC / 20);
    EXPECT_TRUE(idle->C_Echo()); // it may rest for longer than others may stall
}

TEST_F(HostilePeers, MoreConnectionsThanFilesAreUsuallyAllowed)
{
    // Both ends of a connection are in this process, so 1,100 peers take about 2,200 descriptors,
    // more than the usual soft limit of 1,024 on Linux.
    constexpr int peers = 1100;
    Restart([&] {
        Server.RequestTimeout = std::chrono::seconds(60);
        Server.SocketQueueSize = peers;
    });
    // Holds the sockets open, so that the echo comes while the others are still connected.
    std::vector<std::unique_ptr<TQWSock>> silent;
    for (int i = 0; i < peers; ++i)
        silent.push_back(Connect());
    Echo();
}
