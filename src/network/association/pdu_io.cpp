/*
 * Turns the association PDUs into bytes and back. On the way out TItemWriter gathers a whole body
 * in memory, since its length is sent before it, and SendPdu adds the header and flushes. On the
 * way in the caller has already taken the type byte; ReadBody fetches the rest in one piece and
 * TItemReader walks it item by item. Presentation contexts and user info hold items of their own,
 * and the helpers for both directions follow that nesting.
 */
#include "network/association/pdu.h"

#include "network/association/io_stream.h"
#include "platform/byte_buffer.h"
#include "platform/text/byte_text.h"

#include <stdexcept>

namespace {

// Types 0x30 and 0x40 occur inside a presentation context and those from 0x51 on inside the user
// info; the others stand directly in the PDU.
enum : int {
    itApplicationContext = 0x10,
    itPresentationContext = 0x20,
    itPresentationContextResponse = 0x21,
    itAbstractSyntax = 0x30,
    itTransferSyntax = 0x40,
    itUserInfo = 0x50,
    itMaximumLength = 0x51,
    itImplementationClassUID = 0x52,
    itAsynchronousOperationsWindow = 0x53,
    itScuScpRole = 0x54,
    itImplementationVersionName = 0x55,
};

constexpr std::size_t TitleLength = 16;
constexpr std::size_t ReservedLength = 32;
constexpr int ProtocolVersion = 1;
// 128 contexts with dozens of syntaxes each stay below it.
constexpr std::uint32_t MaxAssociatePdu = 1 << 18;

// Builds a PDU body with numbers high byte first. Nothing reaches a stream until SendPdu takes
// Bytes().
class TItemWriter {
public:
    void Int8(int value) { FBytes.push_back(static_cast<char>(value)); }
    void Int16(int value)
    {
        Int8(value >> 8);
        Int8(value);
    }
    void Int32(std::uint32_t value)
    {
        Int16(static_cast<int>(value >> 16));
        Int16(static_cast<int>(value));
    }
    void Text(std::string_view text) { FBytes += text; }
    void Zeros(std::size_t count) { FBytes.append(count, '\0'); }
    void Title(const std::string &title)
    {
        // The field is exactly 16 bytes wide. A title of 7 characters gets 9 blanks; a longer one
        // would push the following fields out of place.
        if (title.size() > TitleLength)
            throw std::runtime_error("Название AE длиннее 16 символов: " + title);
        Text(title);
        FBytes.append(TitleLength - title.size(), ' ');
    }

    // The item's length is known when its content has been written.
    template <class TContent>
    void Item(int type, TContent content)
    {
        Int8(type);
        Int8(0);
        // An index, not a pointer, as the string may move while content() appends. Nested items
        // patch their own lengths before the outer one is computed.
        const std::size_t start = FBytes.size();
        Int16(0);
        content();
        // The two length bytes don't count. For a 17-character UID in an empty writer start is 2
        // and the end 21, and 21 - 2 - 2 gives 17.
        const std::size_t length = FBytes.size() - start - 2;
        // The length field has 16 bits; beyond 65535 it would wrap, and the peer would lose its
        // place.
        if (length > 0xFFFF)
            throw std::runtime_error("Запрос на соединение слишком длинный");
        FBytes[start] = static_cast<char>(length >> 8);
        FBytes[start + 1] = static_cast<char>(length);
    }
    void TextItem(int type, std::string_view text)
    {
        Item(type, [&] { Text(text); });
    }

    const std::string &Bytes() const { return FBytes; }

private:
    std::string FBytes;
};

void SendPdu(TDicomIOStream &stream, int type, const TItemWriter &body)
{
    stream.WriteInt8(type);
    stream.WriteInt8(0);
    stream.WriteInt32(static_cast<std::int64_t>(body.Bytes().size()));
    stream.WriteString(body.Bytes());
    // Without the flush the PDU could stay in the output buffer while the caller waits for an
    // answer.
    stream.FreshData();
}

// Reject, abort and release share this four-byte body. A reject with result 1, source 2 and reason
// 1 leaves as 03 00 00 00 00 04 00 01 02 01.
void SendShortPdu(TDicomIOStream &stream, int type, int result, int source, int reason)
{
    TItemWriter body;
    for (const int value : {0, result, source, reason})
        body.Int8(value);
    SendPdu(stream, type, body);
}

// Request and acknowledge start alike: 68 fixed bytes (2 + 2 + 16 + 16 + 32), then the application
// context item.
void WriteHeader(TItemWriter &out, const TAssociateParameters &parameters)
{
    out.Int16(ProtocolVersion);
    out.Int16(0);
    out.Title(parameters.CalledTitle);
    out.Title(parameters.CallingTitle);
    out.Zeros(ReservedLength);
    out.TextItem(itApplicationContext, DicomApplicationContext);
}

void WriteRoles(TItemWriter &out, const TAssociateParameters &parameters)
{
    for (int i = 0; i < parameters.getRoles(); ++i) {
        const TUIDEntry &syntax = parameters.getAbstractSyntaxForRole(i);
        const int scu = parameters.getScuRole(syntax), scp = parameters.getScpRole(syntax);
        // A role of -1 was not negotiated and would go out as the byte 255.
        if (scu < 0 || scp < 0)
            continue;
        out.Item(itScuScpRole, [&] {
            // The UID has a length of its own here because the two role bytes follow it: 25
            // characters make 29 bytes of content.
            out.Int16(static_cast<int>(syntax.Value.size()));
            out.Text(syntax.Value);
            out.Int8(scu);
            out.Int8(scp);
        });
    }
}

void WriteUserInfo(TItemWriter &out, const TAssociateParameters &parameters)
{
    out.Item(itUserInfo, [&] {
        out.Item(itMaximumLength, [&] { out.Int32(parameters.MaxPduSize); });
        out.TextItem(itImplementationClassUID, parameters.ImplementationClassUID);
        out.TextItem(itImplementationVersionName, parameters.ImplementationVersionName);
        WriteRoles(out, parameters);
        // Leaving the item out means one operation each way, so only other values are sent.
        if (parameters.MaxOperationsInvoked != 1 || parameters.MaxOperationsPerformed != 1)
            out.Item(itAsynchronousOperationsWindow, [&] {
                out.Int16(parameters.MaxOperationsInvoked);
                out.Int16(parameters.MaxOperationsPerformed);
            });
    });
}

// The content of a PDU or an item; reading beyond its end raises.
class TItemReader {
public:
    explicit TItemReader(TByteSpan bytes) : FBytes(bytes) {}

    std::size_t Size() const { return FBytes.size(); }
    bool AtEnd() const { return FBytes.empty(); }
    // The bounds check for the whole reader, since the other methods get their bytes through here.
    // The span is not a copy: the body must outlive the reader and its items.
    TByteSpan Take(std::size_t count)
    {
        if (count > FBytes.size())
            throw std::runtime_error("Сообщение об установлении соединения повреждено");
        const TByteSpan taken = FBytes.first(count);
        FBytes = FBytes.subspan(count);
        return taken;
    }
    int Int8() { return Take(1)[0]; }
    int Int16()
    {
        // Read in a statement of its own, because the operands of | may be evaluated in either
        // order, which could swap the bytes.
        const int high = Int8();
        return high << 8 | Int8();
    }
    std::uint32_t Int32()
    {
        const auto high = static_cast<std::uint32_t>(Int16());
        return high << 16 | static_cast<std::uint32_t>(Int16());
    }
    // Titles are padded with blanks, and some peers pad UIDs to an even length.
    std::string Text(std::size_t count)
    {
        const TByteSpan bytes = Take(count);
        return std::string(TrimControlChars({reinterpret_cast<const char *>(bytes.data()), bytes.size()}));
    }
    std::string Text() { return Text(FBytes.size()); }

    struct TItem;
    TItem Item();

private:
    TByteSpan FBytes;
};

// Defined outside the class because it holds a TItemReader by value, which needs the complete
// type.
struct TItemReader::TItem {
    int Type;
    TItemReader Content;
};

// Cuts out one item and moves past it, whether or not the caller looks into the content; this is
// how unknown items are skipped. The content ends at its own length even when the body goes on.
TItemReader::TItem TItemReader::Item()
{
    const int type = Int8();
    Int8();
    const int length = Int16();
    return {type, TItemReader(Take(static_cast<std::size_t>(length)))};
}

void CheckType(int type, int expected, const char *name)
{
    if (type != expected)
        throw std::runtime_error(std::string("PDU-type field of ") + name + " PDU not "
                                 + std::to_string(expected));
}

// Takes the whole body off the stream before it is parsed, so unread items don't get in the way of
// the next PDU.
TByteBuffer ReadBody(TDicomIOStream &stream)
{
    stream.ReadInt8();
    // Unsigned, so that a length from 0x80000000 up fails the limit instead of looking negative.
    // The check must come before the buffer is allocated.
    const auto length = static_cast<std::uint32_t>(stream.ReadInt32());
    if (length > MaxAssociatePdu)
        throw std::runtime_error("Сообщение об установлении соединения слишком длинное, байт: "
                                 + std::to_string(length));
    TByteBuffer body(length);
    if (stream.ReadBuffer(body.Data(), length) != length)
        throw std::runtime_error("Stream read error");
    return body;
}

// The reader is passed by reference, so the caller goes on with the item behind the header.
void ReadHeader(TItemReader &in, TAssociateParameters &parameters)
{
    in.Int16(); // every version must be answered like the first
    in.Int16();
    parameters.CalledTitle = in.Text(TitleLength);
    parameters.CallingTitle = in.Text(TitleLength);
    in.Take(ReservedLength);
    auto item = in.Item();
    if (item.Type != itApplicationContext)
        throw std::runtime_error("itemtype field of received Application Context Item  not 16");
    parameters.ApplicationContextUID = item.Content.Text();
}

// Fields whose item is missing keep the values they had. When an item comes twice, the later one
// wins.
void ReadUserInfo(TItemReader in, TAssociateParameters &parameters)
{
    while (!in.AtEnd()) {
        auto [type, content] = in.Item();
        switch (type) {
        case itMaximumLength:
            parameters.MaxPduSize = content.Int32();
            break;
        case itImplementationClassUID:
            parameters.ImplementationClassUID = content.Text();
            break;
        case itImplementationVersionName:
            parameters.ImplementationVersionName = content.Text();
            break;
        case itAsynchronousOperationsWindow:
            if (content.Size() != 4)
                throw std::runtime_error("length of AsynchronousOperationsWindowSubItem should be 4");
            parameters.MaxOperationsInvoked = content.Int16();
            parameters.MaxOperationsPerformed = content.Int16();
            break;
        case itScuScpRole: {
            const TUIDEntry syntax = UIDEntryOf(content.Text(static_cast<std::size_t>(content.Int16())));
            // Read apart, as the order in which arguments are evaluated is not fixed and the two
            // roles could be swapped.
            const int scu = content.Int8();
            parameters.setScuScpRoleSelection(syntax, scu, content.Int8());
            break;
        }
        }
    }
}

// An empty name stands for the default syntax.
TUIDEntry TransferSyntaxOf(TItemReader in)
{
    const std::string uid = in.Text();
    return uid.empty() ? DicomUIDRegistry().getUIDEntryByIndex(tsImplicitLittle) : UIDEntryOf(uid);
}

// The abstract syntax must come first and only transfer syntaxes after it; another type raises
// here, unlike at the PDU level. A 129th context raises in TRequest.
void ReadPresentationContext(TItemReader in, TRequest &request)
{
    const auto id = static_cast<std::uint8_t>(in.Int8());
    in.Take(3);
    auto [type, abstractSyntax] = in.Item();
    if (type != itAbstractSyntax)
        throw std::runtime_error("wrong itemtype of abstract syntax");
    std::vector<TUIDEntry> transferSyntaxes;
    while (!in.AtEnd()) {
        auto [syntaxType, syntax] = in.Item();
        if (syntaxType != itTransferSyntax)
            throw std::runtime_error("itemtype field of received Transfer Syntax Item not 64");
        transferSyntaxes.push_back(TransferSyntaxOf(syntax));
    }
    request.addPresentationContext(id, UIDEntryOf(abstractSyntax.Text()), std::move(transferSyntaxes));
}

void ReadPresentationContextResponse(TItemReader in, TAcknowledge &acknowledge)
{
    const auto id = static_cast<std::uint8_t>(in.Int8());
    in.Int8();
    const int result = in.Int8();
    in.Int8();
    // Kept for a refused context, whose transfer syntax means nothing and is not parsed. An
    // accepted one without an item gets an entry without a value.
    TUIDEntry syntax = DicomUIDRegistry().getUIDEntryByIndex(tsImplicitLittle);
    if (result == pcAccepted)
        syntax = in.AtEnd() ? TUIDEntry() : TransferSyntaxOf(in.Item().Content);
    acknowledge.addPresentationContext(id, result, std::move(syntax));
}

struct TShortPdu {
    int Result, Source, Reason;
};

TShortPdu ReadShortPdu(TDicomIOStream &stream)
{
    const TByteBuffer body = ReadBody(stream);
    TItemReader in(body.Span());
    in.Int8();
    // The initializers run one after the other, and so do those in braces below, so the bytes are
    // taken in wire order.
    const int result = in.Int8(), source = in.Int8();
    return {result, source, in.Int8()};
}

} // namespace

void WriteAssociateRequest(TDicomIOStream &stream, const TRequest &request)
{
    TItemWriter out;
    WriteHeader(out, request);
    for (int i = 0; i < request.getPresentationContexts(); ++i)
        out.Item(itPresentationContext, [&] {
            out.Int8(request.getPresentationContextID(i));
            out.Zeros(3);
            out.TextItem(itAbstractSyntax, request.getAbstractSyntax(i).Value);
            for (int n = 0; n < request.getTransferSyntaxes(i); ++n)
                out.TextItem(itTransferSyntax, request.getTransferSyntax(i, n).Value);
        });
    WriteUserInfo(out, request);
    SendPdu(stream, pduAssociateRequest, out);
}

void WriteAssociateAcknowledge(TDicomIOStream &stream, const TAcknowledge &acknowledge)
{
    TItemWriter out;
    WriteHeader(out, acknowledge);
    for (int i = 0; i < acknowledge.getPresentationContexts(); ++i)
        out.Item(itPresentationContextResponse, [&] {
            out.Int8(acknowledge.getPresentationContextID(i));
            out.Int8(0);
            out.Int8(acknowledge.getResult(i));
            out.Int8(0);
            // Mirrors the reader: an entry without a value stands for an item that was not there.
            if (!acknowledge.getTransferSyntax(i).Value.empty())
                out.TextItem(itTransferSyntax, acknowledge.getTransferSyntax(i).Value);
        });
    WriteUserInfo(out, acknowledge);
    SendPdu(stream, pduAssociateAcknowledge, out);
}

void WriteAssociateReject(TDicomIOStream &stream, const TDicomReject &reject)
{
    SendShortPdu(stream, pduAssociateReject, reject.Result, reject.Source, reject.Reason);
}

void WriteAbort(TDicomIOStream &stream, const TDicomAbort &abort)
{
    SendShortPdu(stream, pduAbort, 0, abort.Source, abort.Reason);
}

// The type alone tells a request (5) from a response (6); the four body bytes are zero.
void WriteRelease(TDicomIOStream &stream, int type)
{
    SendShortPdu(stream, type, 0, 0, 0);
}

std::unique_ptr<TRequest> ReadAssociateRequest(TDicomIOStream &stream, int type)
{
    CheckType(type, pduAssociateRequest, "Associate Request");
    // Must outlive the readers below, which point into it. The strings are copied into the
    // request, so the body may go at the end.
    const TByteBuffer body = ReadBody(stream);
    TItemReader in(body.Span());
    auto request = std::make_unique<TRequest>();
    ReadHeader(in, *request);
    while (!in.AtEnd()) {
        auto [itemType, content] = in.Item();
        if (itemType == itPresentationContext)
            ReadPresentationContext(content, *request);
        else if (itemType == itUserInfo)
            ReadUserInfo(content, *request);
    }
    return request;
}

// The same walk as for a request, but contexts come as 0x21 items with a result; a 0x20 item would
// be passed over.
std::unique_ptr<TAcknowledge> ReadAssociateAcknowledge(TDicomIOStream &stream, int type)
{
    CheckType(type, pduAssociateAcknowledge, "Associate Acknowledge");
    const TByteBuffer body = ReadBody(stream);
    TItemReader in(body.Span());
    auto acknowledge = std::make_unique<TAcknowledge>();
    ReadHeader(in, *acknowledge);
    while (!in.AtEnd()) {
        auto [itemType, content] = in.Item();
        if (itemType == itPresentationContextResponse)
            ReadPresentationContextResponse(content, *acknowledge);
        else if (itemType == itUserInfo)
            ReadUserInfo(content, *acknowledge);
    }
    return acknowledge;
}

std::unique_ptr<TDicomReject> ReadAssociateReject(TDicomIOStream &stream, int type)
{
    CheckType(type, pduAssociateReject, "Associate Reject");
    const TShortPdu pdu = ReadShortPdu(stream);
    // The constructor wants source, reason, result, which is not the order on the wire.
    return std::make_unique<TDicomReject>(pdu.Source, pdu.Reason, pdu.Result);
}

std::unique_ptr<TDicomAbort> ReadAbort(TDicomIOStream &stream, int type)
{
    CheckType(type, pduAbort, "Abort");
    const TShortPdu pdu = ReadShortPdu(stream);
    return std::make_unique<TDicomAbort>(pdu.Source, pdu.Reason);
}

void ReadRelease(TDicomIOStream &stream)
{
    // The contents are not used, but the bytes must leave the stream, or the next type byte would
    // be read from them.
    ReadShortPdu(stream);
}
