/*
 * Tests the association layer and the client on top of it. TAssociated does the handshake between
 * two sides in one thread and leaves them ready to exchange messages; Number, Value and DataPdu
 * build PDUs byte by byte where a test needs unusual or damaged ones. For the client, TFamilyPeer
 * accepts one connection in a thread of its own and passes the type of each PDU to a function of
 * the test, until that raises or the client goes.
 */
#include "connected_sockets.h"

#include "dicom/pictures.h"
#include "network/association/association.h"
#include "network/association/file_pdu.h"
#include "network/association/sop_classes.h"
#include "network/client/client.h"
#include "support/errors.h"
#include "support/memory.h"

#include <QFile>

#include <array>
#include <thread>

namespace {

constexpr int SecondaryCapture = 0x101B;
// DICOM numbers contexts with odd ids. These follow the order in which TAssociated offers its
// classes and have to change with it.
constexpr std::uint8_t EchoContext = 1, StoreContext = 3, FindContext = 5;

std::unique_ptr<TAcknowledge> AcceptAll(const TRequest &request)
{
    auto acknowledge = std::make_unique<TAcknowledge>();
    // The answer repeats the ids of the request, since the requester matches contexts by id and
    // not by position.
    for (int i = 0; i < request.getPresentationContexts(); ++i)
        acknowledge->addPresentationContext(request.getPresentationContextID(i), pcAccepted,
                                            tsExplicitLittle);
    return acknowledge;
}

// Two associated sides in one thread; what they send must fit into the sockets' buffers.
struct TAssociated {
    // Each size is what that side is willing to receive, so it limits what the other one sends.
    explicit TAssociated(std::uint32_t requesterSize = DefaultMaxPduSize,
                         std::uint32_t acceptorSize = DefaultMaxPduSize)
    {
        auto request = std::make_unique<TRequest>();
        request->MaxPduSize = requesterSize;
        for (const int sopClass : {Verification, SecondaryCapture, StudyRootFind})
            request->addPresentationContext(sopClass, std::array{int{tsExplicitLittle}});
        // The sides take turns, so that each read finds its PDU already sent and a single thread
        // does not block.
        Requester.sendAssociateRequest(std::move(request));
        auto acknowledge = AcceptAll(Acceptor.receiveAssociateRequest(Acceptor.ReadPduType()));
        acknowledge->MaxPduSize = acceptorSize;
        Acceptor.sendAssociateResponse(std::move(acknowledge));
        EXPECT_NE(Requester.receiveAssociateResponse(Requester.ReadPduType()), nullptr);
    }

    static void Receive(TAssociation &association)
    {
        // A message may take several PDUs; ReceiveDataPdu returns true with the one that completes
        // it.
        while (!association.ReceiveDataPdu(association.ReadPduType()))
            ;
    }

    // Stays ahead of the associations, which are built on its two sockets.
    TConnectedSockets Pair;
    TAssociation Requester{Pair.Near}, Acceptor{*Pair.Far};
};

class Association : public testing::Test, protected TAssociated {};

std::string Number(std::uint32_t value)
{
    std::string text;
    // The most significant byte comes first, as in the lengths of PDUs: 258 becomes 0, 0, 1, 2.
    for (int shift = 24; shift >= 0; shift -= 8)
        text += static_cast<char>(value >> shift);
    return text;
}

std::string Value(std::uint8_t context, int control, const std::string &data)
{
    // The length also counts the context and control bytes, so 9 bytes of data give 11. In the
    // control byte, 1 marks a command and 2 the last fragment: 3 ends a command, 2 ends a data
    // set.
    return Number(static_cast<std::uint32_t>(data.size() + 2)) + static_cast<char>(context)
           + static_cast<char>(control) + data;
}

std::string DataPdu(const std::string &values)
{
    // The length 2 is needed, as the string would otherwise end before its zero byte.
    return std::string("\4\0", 2) + Number(static_cast<std::uint32_t>(values.size())) + values;
}

std::string Encoded(TDicomAttributes &attributes, int syntax)
{
    TMemoryStream stream;
    attributes.Write(stream, syntax);
    return {stream.Bytes().begin(), stream.Bytes().end()};
}

} // namespace

TEST_F(Association, EchoIsAnsweredWithAStatus)
{
    ASSERT_TRUE(Requester.SendDataPduBySOP(Verification, *createEchoRequest(7, Verification),
                                           static_cast<TDicomAttributes *>(nullptr)));
    Receive(Acceptor);
    Acceptor.SendStatus(0);
    Receive(Requester);
    const TDicomAttributes &answer = *Requester.ReceiveCommand();
    // The echo request is 0x0030, and a response adds 0x8000 to it.
    EXPECT_EQ(getCommandField(answer), 0x8030);
    EXPECT_EQ(answer.getInteger(0x0000, ceMessageIDBeingRespondedTo), 7);
    EXPECT_NE(answer.GetItem(0x0000, ceStatus), nullptr);
    EXPECT_FALSE(hasDataSet(answer));
}

TEST_F(Association, LargeImagesArriveDecodedOrAsFiles)
{
    TDicomDataset sent;
    MakePicture(sent, {"grey", "MONOCHROME2", 1, 16, 12}, 3000);
    const auto store = [&] {
        // The picture is too large for the sockets' buffers, so sending blocks until this thread
        // reads; hence a thread for the sender.
        std::thread sender([&] {
            EXPECT_TRUE(Requester.SendDataPduBySOP(
                SecondaryCapture, *createStoreRequest(1, SecondaryCapture, 0, "1.2.3.4", "", ""),
                &sent.Attributes()));
        });
        Receive(Acceptor);
        sender.join();
    };
    store();
    TDicomDataset received(std::move(Acceptor.ReceiveDatasets().at(0)));
    EXPECT_TRUE(StoredFrames(received) == StoredFrames(sent));

    // Drops the first message, so that the second is received into an empty association.
    Acceptor.Clear();
    QString fileName;
    // With this handler set the image goes to a file, and the handler learns the file's name,
    // where the data begins and in which syntax.
    Acceptor.OnAssociationNewDicomImage = [&](const QString &name, std::int64_t position, int syntax) {
        fileName = name;
        TFileStream file(name, TFileMode::OpenRead);
        received.LoadFromStreamPDU(file, position, syntax);
        // The frames are compared after the stream is gone, so they are fetched while it is still
        // open.
        received.LoadFramesToMemory();
    };
    store();
    EXPECT_TRUE(StoredFrames(received) == StoredFrames(sent));
    // Also proves that a file was written, since removing a missing one fails.
    EXPECT_TRUE(QFile::remove(fileName));
    EXPECT_EQ(getAffectedSOPInstanceUID(*Acceptor.PrepareResponseCommand()), "1.2.3.4");
}

TEST_F(Association, CommandAndDataSetMayShareAPdu)
{
    const auto command = createFindRequest(1, StudyRootFind, 0);
    TDicomAttributes identifier;
    identifier.AddVariant(0x0008, 0x0052, "STUDY");
    // Commands are encoded in implicit little endian, whatever syntax the context has.
    const std::string commandBytes = Encoded(*command, tsImplicitLittle);
    // In this syntax a tag and a length take 8 bytes, so the cut after 9 falls inside the value of
    // the first element. The pieces of the command have to be joined before they are read.
    Pair.Near.Write(DataPdu(Value(FindContext, 1, commandBytes.substr(0, 9))
                            + Value(FindContext, 3, commandBytes.substr(9))
                            + Value(FindContext, 2, Encoded(identifier, tsExplicitLittle))));
    EXPECT_TRUE(Acceptor.ReceiveDataPdu(Acceptor.ReadPduType()));
    EXPECT_EQ(getCommandField(*Acceptor.ReceiveCommand()), cfFindRequest);
    EXPECT_EQ(Acceptor.GetReceiveDataset(0).GetString(0x0008, 0x0052), "STUDY");
}

TEST_F(Association, AFinalAnswerWithADataSetIsComplete)
{
    const auto answer = [&](int status) {
        TDicomAttributes failed;
        failed.AddVariant(0x0008, 0x0058, "1.2.3");
        EXPECT_TRUE(Acceptor.SendDataPdu(FindContext, *createGetResponse(1, 0, true, status), &failed));
        // The command and the data set come in separate PDUs. The result of the first read is
        // passed over; the second one tells whether the exchange is complete.
        Requester.ReceiveDataPdu(Requester.ReadPduType());
        return Requester.ReceiveDataPdu(Requester.ReadPduType());
    };
    // 0xFF00 is pending, so more answers follow; 0xB000 is a warning and final, even though a data
    // set comes with it.
    EXPECT_FALSE(answer(0xFF00));
    EXPECT_TRUE(answer(0xB000));
}

TEST(AssociationLimits, EachSideKeepsToTheOthersPduSize)
{
    // The requester takes at most 4096 bytes; the acceptor's 0 means that it sets no limit.
    TAssociated sides(4096, 0);
    TDicomAttributes match;
    match.AddVariant(0x0008, 0x0052, std::string(10000, 'x'));
    const auto lengths = [&](TAssociation &from, TAssociation &to) {
        EXPECT_TRUE(from.SendDataPdu(FindContext, *createFindResponse(1, 0, true, 0xFF00), &match));
        std::vector<int> result;
        for (bool last = false; !last;) {
            EXPECT_EQ(to.Stream().ReadInt16(), 0x0400);
            result.push_back(to.Stream().ReadInt32());
            // Passes over the value's length and context to reach the control byte; the 2 there
            // marks the end of the data set. These 6 bytes count in the PDU's length, so they are
            // taken off before the rest is skipped.
            to.Stream().ReadSkipBytes(5);
            last = to.Stream().ReadInt8() == 2;
            to.Stream().ReadSkipBytes(static_cast<std::size_t>(result.back()) - 6);
        }
        return result;
    };
    const auto toRequester = lengths(sides.Acceptor, sides.Requester);
    // One PDU holds the command. The data set has 10008 bytes with its element header, and 4096 -
    // 6 = 4090 fit into a PDU, which makes three more.
    ASSERT_EQ(toRequester.size(), 4u);
    EXPECT_EQ(toRequester[1], 4096);
    EXPECT_EQ(lengths(sides.Requester, sides.Acceptor).size(), 2u); // no limit: the usual one
}

TEST(AssociationLimits, UselessPduSizesAreRefused)
{
    // Six bytes hold just the header of a value, 4 for its length and one each for context and
    // control, which leaves no room for data.
    TAssociated sides(DefaultMaxPduSize, 6);
    EXPECT_FALSE(sides.Requester.SendDataPdu(EchoContext, *createEchoRequest(1, Verification),
                                             static_cast<TDicomAttributes *>(nullptr)));
    EXPECT_EQ(sides.Requester.ErrorMsg, "Сервер принимает только слишком короткие блоки данных, байт: 6");
}

TEST(AssociationLimits, DamagedPdusRaiseAndTakeNoMemory)
{
    const std::string huge = Number(0x7FFFFFFF);
    const std::string command =
        Value(StoreContext, 3,
              Encoded(*createStoreRequest(1, SecondaryCapture, 0, "1.2", "", ""), tsImplicitLittle));
    // The first three values do not fit their PDU. The next two agree with it but promise about
    // two gigabytes: such a command is refused for its length, while such a data set is awaited
    // until the time runs out. The last one holds an element that announces 0x7FFFFFF0 bytes and
    // brings one.
    const struct {
        std::string Pdu;
        const char *Failure;
    } cases[] = {
        {DataPdu("\1\2\3"), "длиннее своего блока"},
        {DataPdu(Number(1) + "\1\3"), "длиннее своего блока"},
        {DataPdu(huge + "\1\3" + std::string(100, ' ')), "длиннее своего блока"},
        {std::string("\4\0", 2) + huge + Number(0x7FFFFFFF - 4) + "\1\3" + std::string(100000, ' '),
         "слишком длинная команда"},
        {std::string("\4\0", 2) + huge + Number(0x7FFFFFFF - 4) + "\1\2" + std::string(100000, ' '),
         "time out"},
        {DataPdu(command + command), "два сообщения"},
        {DataPdu(Value(StoreContext, 2, "data")), "without a command"},
        {DataPdu(command + Value(99, 2, "data")), "not present in Acknowledge"},
        {DataPdu(command
                 + Value(StoreContext, 2, std::string("\x08\0\x05\0OB\0\0\xF0\xFF\xFF\x7F", 12) + "x")),
         "ReadDataPDUData 2:"},
    };
    const bool measured = ResetPeakMemory();
    const std::int64_t before = PeakMemory();
    for (const auto &[pdu, failure] : cases) {
        // Each case gets a new pair, since a failure leaves unread bytes behind.
        TAssociated sides;
        // Short, because the case with the endless data set has to wait it out.
        sides.Acceptor.SetReceiveTimeout(50);
        sides.Pair.Near.Write(pdu);
        const std::string text =
            ErrorOf([&] { sides.Acceptor.ReceiveDataPdu(sides.Acceptor.ReadPduType()); });
        EXPECT_NE(text.find(failure), std::string::npos) << failure << ": " << text;
    }
    // One peak is taken over all cases: buffers have to grow with what arrives, not with the
    // length announced. Where the peak cannot be reset, this check is passed over.
    EXPECT_TRUE(!measured || PeakMemory() - before < 20'000'000) << PeakMemory() - before;
}

namespace {

// A peer of the own family: accepts everything and answers as the test says.
class TFamilyPeer {
public:
    // The function gets a PDU whose type has been read and has to read the rest itself. What it
    // captures by reference has to outlive the peer, as it runs in the peer's thread.
    explicit TFamilyPeer(std::function<void(TAssociation &, int type)> answer)
    {
        // Listening begins before the thread starts, so the port is known and a client can connect
        // even before Accept is reached.
        EXPECT_TRUE(FListener.Listen({}));
        Port = FListener.LocalPort();
        FThread = std::thread([this, answer] {
            std::unique_ptr<TQWSock> socket;
            // Gives up after five seconds, so that the destructor's join returns even if no client
            // comes.
            if (!FListener.Accept(socket, 5000))
                return;
            TAssociation association(*socket);
            try {
                association.sendAssociateResponse(
                    AcceptAll(association.receiveAssociateRequest(association.ReadPduType())));
                for (;;)
                    answer(association, association.ReadPduType());
            } catch (const std::exception &) {
                // the client has gone
            }
        });
    }
    // Waits until the session is over. Tests therefore declare the connection after the peer: it
    // is destroyed first, which ends the session.
    ~TFamilyPeer() { FThread.join(); }

    int Port;

private:
    TQWSock FListener;
    std::thread FThread;
};

} // namespace

TEST(FamilyServices, FilesGoThereAndBack)
{
    std::string stored;
    TFamilyPeer peer([&](TAssociation &association, int type) {
        if (type == pduReleaseRequest)
            throw std::runtime_error("released");
        // Just a part of the message has come; the peer's loop reads the next PDU.
        if (!association.ReceiveDataPdu(type))
            return;
        const TDicomAttributes &request = association.GetReceiveDataset(0);
        TDicomAttributes answer;
        if (request.GetString(0x2809, 0x0001) == "SFILE") {
            const TByteSpan bytes = request.GetItem(0x2809, 0x1001)->GetOBData(0)->Span();
            // The first file is accepted with 1 and the next one refused with 0 and a message,
            // which makes the second SetFileStream of this test raise.
            const bool first = stored.empty();
            stored.assign(bytes.begin(), bytes.end());
            answer.AddVariant(0x2809, 0x1004, first ? 1 : 0);
            answer.AddVariant(0x2809, 0x1003, "disk full");
        } else {
            answer.Add(0x2809, 0x1001)
                .AddOBData(TByteBuffer::CopyOf(
                    {reinterpret_cast<const std::uint8_t *>(stored.data()), stored.size()}));
        }
        const auto command = association.PrepareResponseCommand();
        command->AddVariant(0x0000, ceStatus, 0);
        EXPECT_TRUE(association.ResponseDataPdu(*command, &answer));
        association.Clear();
    });
    TBrlDicomConnection connection;
    connection.Port = peer.Port;
    connection.CanRetryConnected = false;
    // An even number of bytes, since DICOM pads odd values and the content would no longer compare
    // equal.
    TMemoryStream content({'a', 'b', 'c', 'd'});
    connection.SetFileStream("name", content);
    const auto file = connection.GetFile("name");
    ASSERT_TRUE(file);
    EXPECT_EQ(BytesOf(file->GetItem(0x2809, 0x1001)->GetOBData(0)->Span()), content.Bytes());
    EXPECT_THROW(connection.SetFileStream("name", content), std::runtime_error);
}

TEST(FamilyServices, StudiesComeAsFilePdus)
{
    TDicomDataset picture;
    MakePicture(picture, {"grey"}, 1);
    TFamilyPeer peer([&](TAssociation &association, int type) {
        if (type != pduFile)
            throw std::runtime_error("released");
        TAssociateFilePdu request;
        request.readCommand(association.Stream());
        TAssociateFilePdu answer;
        answer.Command = std::make_unique<TDicomAttributes>();
        // Each pass adds an item to the command and a whole picture as a stream, so the answer
        // carries two files in one PDU.
        for (int i = 0; i < 2; ++i) {
            answer.Command->Add(0x2813, 0x0111).AddItem().AddVariant(0x0008, 0x0018, "1.2");
            auto stream = std::make_unique<TMemoryStream>();
            picture.SaveToStream(*stream);
            answer.Add(std::move(stream));
        }
        EXPECT_TRUE(association.SendFilePduRequestEx(answer));
    });
    TBrlDicomConnection connection;
    connection.Port = peer.Port;
    connection.CanRetryConnected = false;
    std::vector<std::unique_ptr<TDicomDataset>> datasets;
    EXPECT_TRUE(connection.M_GET("1.2.3", datasets));
    ASSERT_EQ(datasets.size(), 2u);
    // The second picture is compared, as it comes out right only if the end of the first was
    // found.
    EXPECT_EQ(StoredFrames(*datasets[1]), StoredFrames(picture));
}

TEST(FamilyServices, AnImageGoesThereWithItsHeader)
{
    TDicomDataset picture;
    MakePicture(picture, {"grey"}, 1);
    auto file = std::make_unique<TMemoryStream>();
    picture.SaveToStream(*file);
    // Taken before the stream passes to the picture, to compare with what the peer receives.
    const auto bytes = file->Bytes();
    picture.SetStreamAndFileName(std::move(file), {}, false);
    std::string name;
    TMemoryStream received;
    {
        // The inner block ends with the peer's join, so its thread has finished with name and
        // received before they are checked.
        TFamilyPeer peer([&](TAssociation &association, int type) {
            if (type != pduFile)
                throw std::runtime_error("released");
            TAssociateFilePdu pdu;
            pdu.readCommand(association.Stream());
            const TDicomAttributes &header = *pdu.Command->GetItem(0x2813, 0x0110)->GetAttributes(0);
            name = header.GetString(0x0010, 0x0010);
            pdu.readData(association.Stream(), received);
            association.Stream().WriteInt32(0);
            TAssociateFilePdu answer;
            answer.Command = std::make_unique<TDicomAttributes>();
            // The same element as in the answer to a stored file, where 1 tells of success.
            answer.Command->AddVariant(0x2809, 0x1004, 1);
            answer.write(association.Stream());
        });
        TBrlDicomConnection connection;
        connection.Port = peer.Port;
        connection.CanRetryConnected = false;
        EXPECT_TRUE(connection.M_STORAGE(picture, true));
    }
    EXPECT_EQ(name, picture.PatientName());
    EXPECT_EQ(received.Bytes(), bytes);
}

TEST(RetryHosts, OtherHostsAreTriedBeforeTheUserIsAsked)
{
    TQWSock nobody;
    ASSERT_TRUE(nobody.Listen({.ConnectionLess = true})); // keeps the port, takes no connections
    const std::string dead = "127.0.0.1:" + std::to_string(nobody.LocalPort());
    TFamilyPeer peer([](TAssociation &association, int type) {
        if (association.ReceiveDataPdu(type))
            association.SendStatus(0);
    });
    // Another name for the same machine, so that Host shows in the end which of the two entries
    // was taken.
    const std::string alive = "localhost:" + std::to_string(peer.Port);

    TBrlDicomConnection connection;
    connection.Port = std::stoi(dead.substr(10));
    std::vector<std::string> asked;
    // Called from within C_Echo once the known host has failed. The host it returns is tried next
    // and, as the checks below show, joins RetryHostList and becomes Host.
    connection.OnSelectHost = [&](const std::string &message, const std::vector<std::string> &hosts) {
        EXPECT_EQ(message,
                  "Can not connect to server (" + dead + ")!Please check you network\r\nretry again now?");
        asked = hosts;
        return std::optional(alive);
    };
    EXPECT_TRUE(connection.C_Echo());
    EXPECT_EQ(asked, std::vector{dead});
    EXPECT_EQ(connection.RetryHostList, (std::vector{dead, alive}));
    EXPECT_EQ(connection.Host, "localhost");
}
