/*
 * Checks the bytes of association PDUs and what is read back from them, the contents of DIMSE
 * commands, the texts of statuses, and the exchange of file PDUs over sockets. Written sends what
 * a writer produces through a pair of connected sockets and returns the bytes. The readers are
 * given the PDU type as an argument, so WithoutType removes that byte first. Item, RequestPdu and
 * Parse build requests by hand, for forms that other programs send and for damaged ones.
 */
#include "network/association/dimse.h"
#include "network/association/file_pdu.h"
#include "network/association/pdu.h"
#include "network/association/sop_classes.h"
#include "network/association/status.h"

#include "connected_sockets.h"

#include "dicom/transfer_syntax.h"
#include "support/errors.h"

#include <thread>

namespace {

constexpr int CTImage = 0x1017;

std::string Hex(std::string_view bytes)
{
    return QByteArray::fromRawData(bytes.data(), static_cast<qsizetype>(bytes.size())).toHex().toStdString();
}

// What a writer puts on the wire.
template <class TWrite>
std::string Written(TWrite write)
{
    // Writing and reading happen one after the other in this thread, so what is written has to fit
    // into the socket buffers.
    TConnectedSockets pair;
    TDicomQWSocketStream stream(pair.Near);
    write(stream);
    // First the rest of the buffered data, then the close: the far end collects bytes until the
    // connection ends.
    stream.FreshData();
    pair.Near.CloseGracefully();
    TMemoryStream received;
    EXPECT_TRUE(pair.Far->SaveTo(received, 5000));
    return {received.Bytes().begin(), received.Bytes().end()};
}

// Expects at least the type byte; on an empty string substr throws.
TDicomMemoryStream WithoutType(const std::string &pdu)
{
    return TDicomMemoryStream(std::string_view(pdu).substr(1));
}

// Type, a zero byte, the length in two bytes with the high one first, then the content: Item(0x57,
// "12345") starts with 57 00 00 05. Content above 65,535 bytes would lose the upper part of its
// length.
std::string Item(int type, const std::string &content)
{
    const auto size = static_cast<int>(content.size());
    return std::string{static_cast<char>(type), 0, static_cast<char>(size >> 8), static_cast<char>(size)}
           + content;
}

// Lays out a whole request: protocol version 1, both titles padded to 16 characters, 32 reserved
// bytes, the application context and then the given items. The upper two bytes of the length are
// fixed at zero, so the body has to stay below 65,536 bytes.
std::string RequestPdu(const std::string &items)
{
    // The size is given because the literal begins with a zero byte and would otherwise count as
    // empty.
    std::string body("\0\1\0\0", 4);
    body += "PACS            WS1             " + std::string(32, '\0');
    body += Item(0x10, DicomApplicationContext) + items;
    const auto size = static_cast<int>(body.size());
    return std::string{1, 0, 0, 0, static_cast<char>(size >> 8), static_cast<char>(size)} + body;
}

// Throws whatever the reader throws, which RefusesDamagedRequests relies on.
std::unique_ptr<TRequest> Parse(const std::string &items)
{
    auto stream = WithoutType(RequestPdu(items));
    return ReadAssociateRequest(stream, pduAssociateRequest);
}

} // namespace

TEST(Pdu, ShortPdusAndTheirTexts)
{
    // The reason, 7, is the second argument but the last byte on the wire.
    const TDicomReject reject(1, 7, 1);
    EXPECT_EQ(Hex(Written([&](auto &stream) { WriteAssociateReject(stream, reject); })),
              "03000000000400010107");
    EXPECT_EQ(reject.GetText(), "[reject, result: REJECTED_PERMANENT, source: DICOM_UL_SERVICE_USER, reason: "
                                "CALLED_AETITILE_NOT_RECOGNIZED]");
    const TDicomAbort abort(2, 2);
    const std::string written = Written([&](auto &stream) { WriteAbort(stream, abort); });
    EXPECT_EQ(Hex(written), "07000000000400000202");
    auto stream = WithoutType(written);
    EXPECT_EQ(ReadAbort(stream, pduAbort)->GetText(),
              "[abort, source: DICOM_UL_SERVICE_PROVIDER, reason: UNEXPECTED_PDU]");
}

TEST(Pdu, RequestSurvivesTheWire)
{
    TRequest request;
    request.CalledTitle = "PACS";
    request.CallingTitle = "WS1";
    request.MaxPduSize = 1 << 20;
    request.MaxOperationsInvoked = 2;
    const int syntaxes[] = {tsExplicitLittle, tsJpegBaseline};
    // Identifiers are odd and fit into one byte: these 127 contexts take 1 to 253, the next one
    // gets 255, and after that there is none left.
    for (int i = 0; i < 127; ++i)
        request.addPresentationContext(Verification, syntaxes);
    EXPECT_EQ(request.addPresentationContext(CTImage, syntaxes), 255);
    EXPECT_THROW(request.addPresentationContext(CTImage, syntaxes), std::runtime_error);
    request.setScuScpRoleSelection(CTImage, 0, 1);

    const std::string written = Written([&](auto &stream) { WriteAssociateRequest(stream, request); });
    // The titles begin after type (1), reserved byte (1), length (4), version (2) and two more
    // reserved bytes, 10 in all.
    EXPECT_EQ(written.substr(10, 32), "PACS            WS1             ");
    auto stream = WithoutType(written);
    const auto read = ReadAssociateRequest(stream, pduAssociateRequest);
    EXPECT_EQ(read->GetText(), request.GetText());
    // Indexes count from 0: the second syntax of the 128th context, the one for CTImage.
    EXPECT_EQ(read->getTransferSyntax(127, 1).Constant, tsJpegBaseline);
    EXPECT_EQ(read->getScuRole(CTImage), 0);
    EXPECT_EQ(read->getScpRole(CTImage), 1);
    // -1 means that no role was negotiated for the class, unlike 0, which is a role declined.
    EXPECT_EQ(read->getScpRole(Verification), -1);

    // 17 characters, one more than the field holds; it has to be refused, not cut.
    request.CalledTitle = "SEVENTEEN_LETTERS";
    TDicomMemoryStream unused("");
    EXPECT_THROW(WriteAssociateRequest(unused, request), std::runtime_error);
}

TEST(Pdu, AcknowledgeSurvivesTheWire)
{
    TAcknowledge acknowledge;
    // Zero means no limit in DICOM, so it must not be replaced by a default.
    acknowledge.MaxPduSize = 0;
    acknowledge.addPresentationContext(1, pcAccepted, tsRLE);
    acknowledge.addPresentationContext(3, pcAbstractSyntaxNotSupported, tsExplicitLittle);
    auto stream = WithoutType(Written([&](auto &out) { WriteAssociateAcknowledge(out, acknowledge); }));
    const auto read = ReadAssociateAcknowledge(stream, pduAssociateAcknowledge);
    EXPECT_EQ(read->MaxPduSize, 0u);
    EXPECT_EQ(read->getTransferSyntax(read->indexOf(1)).Constant, tsRLE);
    EXPECT_EQ(read->getResult(read->indexOf(3)), pcAbstractSyntaxNotSupported);
    // The syntax of a refused context carries no meaning: explicit was given above, and implicit
    // is read back.
    EXPECT_EQ(read->getTransferSyntax(read->indexOf(3)).Constant, tsImplicitLittle);
}

TEST(Pdu, ReadsWhatOthersSend)
{
    const std::string ct = Item(0x30, "1.2.840.10008.5.1.4.1.1.2");
    // Holds what a strict reader might stumble over: an identifier above 127, an empty transfer
    // syntax, items of unknown type at both levels, and a UID padded with a zero byte.
    const auto request =
        Parse(Item(0x20, std::string("\x81\0\0\0", 4) + ct + Item(0x40, "")) + Item(0x77, "unknown")
              + Item(0x20, std::string("\x83\0\0\0", 4) + Item(0x30, std::string("1.2.999.1\0", 10))
                               + Item(0x40, "1.2.999.2"))
              + Item(0x50, Item(0x57, "12345") + Item(0x51, std::string("\xFF\xFF\xFF\xFF", 4))));
    EXPECT_EQ(request->getPresentationContextID(0), 0x81);
    EXPECT_EQ(request->getTransferSyntax(0, 0).Constant, tsImplicitLittle);
    EXPECT_EQ(request->getAbstractSyntax(1).Value, "1.2.999.1");
    EXPECT_EQ(request->getAbstractSyntax(1).Constant, 0);
    // All 32 bits set has to stay a large unsigned number and not turn into -1.
    EXPECT_EQ(request->MaxPduSize, 0xFFFFFFFF);
}

TEST(Pdu, RefusesDamagedRequests)
{
    // In turn: an inner item that claims 256 bytes and has 3, a context too short for its four
    // leading bytes, an item of type 53 with 6 bytes instead of 4, a length of 65,535 with nothing
    // behind it, and a type byte alone.
    const std::string damaged[] = {
        Item(0x20,
             std::string("\1\0\0\0", 4) + std::string("\x30\0\x01\0", 4) + "1.2"), // item beyond its parent
        Item(0x20, "\1"),
        Item(0x50, Item(0x53, "123456")),
        std::string("\x50\0\xFF\xFF", 4),
        "\x20",
    };
    for (const std::string &items : damaged)
        EXPECT_THROW(Parse(items), std::runtime_error) << Hex(items);
    // The length announces 2 GB and the data end right there; the reader has to fail.
    TDicomMemoryStream endless(std::string_view("\0\x7F\xFF\xFF\xFF", 5));
    EXPECT_THROW(ReadAssociateRequest(endless, pduAssociateRequest), std::runtime_error);
}

TEST(Dimse, CommandsHoldWhatTheirKindNeeds)
{
    // Lists the element numbers in hexadecimal in the order they are stored, so a missing, extra
    // or misplaced element shows up.
    const auto tags = [](const TCommandSet &command) {
        std::string text;
        for (int i = 0; i < command->GetCount(); ++i)
            text += QString::number(command->GetItemByIndex(i)->Element(), 16).toStdString() + " ";
        return text;
    };
    EXPECT_EQ(tags(createStoreRequest(1, CTImage, 0, "1.2", "", "")), "2 100 110 700 800 1000 ");
    // The last two arguments add 1030 and 1031; left empty, as above, they leave no elements
    // behind.
    EXPECT_EQ(tags(createStoreRequest(1, CTImage, 0, "1.2", "AE", "7")), "2 100 110 700 800 1000 1030 1031 ");
    // Of the counters, the one that was set is written (1020); the others are left out and not
    // sent as zero.
    EXPECT_EQ(tags(createMoveResponse(1, 0, false, 0, {.Remaining = 5})), "100 120 800 900 1020 ");
    EXPECT_EQ(tags(createNCreateResponse(1, 0, "", false, 0)), "100 120 800 900 ");
    EXPECT_EQ(getCommandField(*createPrivateResponse(1, 0, true, 0)), 0x7C38);
    EXPECT_EQ(getCommandField(*createNActionResponse(1, 0, "", true, 0, 1)), 0x8130);
    EXPECT_FALSE(hasDataSet(*createNGetRequest(1, CTImage, "1.2")));
    // A cancel has no element that tells whether a data set follows, so the question cannot be
    // answered.
    EXPECT_THROW(hasDataSet(*createCancelRequest(1)), std::runtime_error);
    EXPECT_THROW(createEchoRequest(1, 99999), std::exception);
    EXPECT_EQ(getRequestedSOPClass(*createNSetRequest(1, CTImage, "1.2")), CTImage);
}

TEST(Dimse, StatusTexts)
{
    // The same code can mean different things for different classes: C123 is "Cannot understand"
    // in general, but "Unable to process" for a find. Codes are matched by range, so A9FF gets the
    // text for A9xx; a code without an entry gives "?".
    const struct {
        int SOPClass, Status;
        const char *Text;
    } cases[] = {
        {0, 0xC123, "Failure: Cannot understand"},
        {StudyRootFind, 0xC123, "Failure: Unable to process"},
        {0, 0xA9FF, "Failure: Data Set does not match SOP Class"},
        {StudyRootFind, 0xA9FF, "Failure: Identifier does not match SOP Class"},
        {0, 0xB001, "?"},
        {4150, 0xB604, "Warning: Annotation Box not supported, image printed without annotation"},
        {4160, 0xC000, "Failure: Cannot understand"},
        {0, 0x0000, "Success"},
    };
    for (const auto &[sopClass, status, text] : cases)
        EXPECT_EQ(TStatus::getStatusEntry(sopClass, status).getMessage(), text) << status;
    EXPECT_EQ(TStatus::toString(0xFF00), "status #FF00");
    EXPECT_EQ(TStatus::getStatusEntry(0xFE00).getType(), stCancel);
    EXPECT_EQ(TStatus::getStatusEntry(0xA700).getType(), stFailure);
}

TEST(FilePdu, TheReceiverDecidesHowMuchIsSent)
{
    for (const int answer : {0, 1}) {
        TConnectedSockets pair;
        // Has its own thread because the writing side waits for answers that the loop below sends.
        std::thread sender([&] {
            TDicomQWSocketStream stream(pair.Near);
            TMemoryStream data({1, 2, 3});
            TAssociateFilePdu pdu;
            pdu.Command = createFindRequest(1, CTImage, 0);
            pdu.Add(data);
            pdu.Add(data);
            pdu.write(stream);
            pair.Near.CloseGracefully();
        });
        TDicomQWSocketStream stream(*pair.Far);
        EXPECT_EQ(stream.ReadInt8(), pduFile);
        TAssociateFilePdu pdu;
        pdu.readCommand(stream);
        // The command and the two data sets, 1 + 2.
        EXPECT_EQ(pdu.ReceiveCount(), 3);
        EXPECT_EQ(getCommandField(*pdu.Command), cfFindRequest);
        TMemoryStream received;
        int count = 0;
        // The sender closes when it is done, so the next read throws and ends the loop. Answer 0
        // stops it after the first data set (count 1); answer 1 asks for the second as well (count
        // 2).
        try {
            for (;; ++count) {
                pdu.readData(stream, received);
                EXPECT_EQ(received.Size(), 3);
                stream.WriteInt32(answer);
                stream.FreshData();
            }
        } catch (const std::exception &) {
        }
        sender.join();
        EXPECT_EQ(count, answer + 1);
    }
}

TEST(IOStream, TimeOutsLostConnectionsAndRefusedBlobs)
{
    TConnectedSockets pair;
    TDicomQWSocketStream stream(pair.Near);
    stream.SetReceiveTimeout(50);
    // Three bytes of the four that ReadInt32 needs, so it has to give up after 50 ms.
    pair.Far->Write("123");
    // Compares the first 21 characters, exactly the length of "Receive data time out", and leaves
    // out details that follow.
    const auto failure = [](const auto &action) { return ErrorOf(action).substr(0, 21); };
    EXPECT_EQ(failure([&] { stream.ReadInt32(); }), "Receive data time out");
    // A blob starts with its length. That -1 is read whole shows that the three bytes of the
    // failed read are not taken again.
    pair.Far->WriteInteger(-1);
    TMemoryStream blob;
    EXPECT_NE(ErrorOf([&] { stream.ReadStream(blob); }).find("слишком большой блок данных, байт: -1"),
              std::string::npos);
    pair.Far->CloseGracefully();
    EXPECT_EQ(failure([&] { stream.ReadInt32(); }), "connect error: 0 ( se");
}
