/*
 * Moves DICOM messages over a negotiated association. For sending, the data set is encoded first,
 * then command and data set are cut into fragments that fit the peer's PDU limit. For receiving,
 * fragments gather in FCommandPart and FDataPart until their last one arrives; ProcessCommand and
 * ProcessData then decode them. A command has to be complete before its data set, since it tells
 * what the data set is for. Answers are built from the command received last and go out on the
 * context it came with.
 */
#include "network/association/association.h"

#include "dicom/kit_messages.h"
#include "dicom/pixel_data.h"
#include "network/association/file_pdu.h"
#include "network/association/status.h"
#include "network/association/transfer_errors.h"

#include <QtEndian>

#include <algorithm>
#include <array>
#include <stdexcept>

namespace {

// Message control header (PS3.8 E.2).
enum : int { mhDataSet = 0, mhCommand = 1, mhLast = 2 };

// The type byte, a reserved byte and the four bytes of the length.
constexpr std::size_t PduHeaderLength = 6;
constexpr std::size_t FragmentHeaderLength = 6; // length, context ID and control header
constexpr std::uint32_t SmallestPduSize = 128;
constexpr std::uint32_t LargestPduSize = 1 << 20;
constexpr std::size_t SendBlockSize = 256 * 1024;
constexpr std::int64_t MaxCommandSize = 64 * 1024;

using TFragmentHeader = std::array<std::uint8_t, PduHeaderLength + FragmentHeaderLength>;

TFragmentHeader FragmentHeader(std::uint8_t id, int control, std::size_t size)
{
    TFragmentHeader header{pduData};
    // Each length leaves out the bytes up to its own end. A fragment of 100 bytes gives 106 for
    // the PDU and 102 for the item, which still counts the context ID and control bytes.
    qToBigEndian(static_cast<std::uint32_t>(size + FragmentHeaderLength), &header[2]);
    qToBigEndian(static_cast<std::uint32_t>(size + 2), &header[6]);
    header[10] = id;
    header[11] = static_cast<std::uint8_t>(control);
    return header;
}

// A message in blocks: where it lies when that is in memory, else read into the buffer.
class TMessageBlocks {
public:
    TMessageBlocks(TByteStream &message, std::size_t blockSize, TByteBuffer &buffer)
        : FMessage(message),
          FBlockSize(blockSize),
          FBuffer(buffer),
          FLeft(static_cast<std::size_t>(message.BytesLeft()))
    {
        const auto *spool = dynamic_cast<const TPDUStream *>(&message);
        // Takes what follows the current position, so a stream that was just written has to be set
        // back first.
        if (spool && !spool->IsFile())
            FMemory = spool->Memory().last(FLeft);
        else if (buffer.Size() < blockSize)
            buffer = TByteBuffer(blockSize);
    }

    bool AtEnd() const { return FLeft == 0; }
    // The block is valid until the next call, which may read into the same buffer.
    TByteSpan Next()
    {
        const std::size_t size = std::min(FLeft, FBlockSize);
        FLeft -= size;
        // FLeft is already reduced here. For 10 bytes in blocks of 4, the second call leaves 2,
        // and last(6).first(4) starts at byte 4.
        if (!FMemory.empty())
            return FMemory.last(FLeft + size).first(size);
        FMessage.ReadExactly(FBuffer.Data(), size);
        return {FBuffer.Data(), size};
    }

private:
    TByteStream &FMessage;
    const std::size_t FBlockSize;
    TByteBuffer &FBuffer;
    std::size_t FLeft;
    TByteSpan FMemory;
};

TByteStream &Encode(TDatasetSource &dataset, int syntax)
{
    // Pixels that are already stored in this lossy syntax lose nothing more and may pass.
    if (IsLossySyntax(syntax) && !dataset.IsStoredIn(syntax))
        throw TObjectError("Сервер принимает такие изображения только со сжатием с потерями: "
                           + DicomUIDRegistry().getUIDEntryByIndex(syntax).Name);
    try {
        return dataset.Encode(syntax);
    } catch (const std::exception &error) {
        // One type for whatever goes wrong while encoding lets callers tell it from a failed
        // transmission, which ends in ErrorMsg.
        throw TObjectError(error.what());
    }
}

// Runs a step of receiving so that the log shows where it failed.
template <class TStep>
auto Step(const char *name, TStep step)
{
    try {
        return step();
    } catch (const std::exception &error) {
        throw std::runtime_error(std::string(name) + error.what());
    }
}

std::unique_ptr<TDicomAttributes> ReadDataset(const char *step, TPDUStream &spool, int syntax,
                                              bool keepInStream)
{
    try {
        auto dataset = std::make_unique<TDicomAttributes>();
        dataset->ReadDataPDUData(0, spool, syntax, keepInStream);
        if (TDicomAttribute *pixels = dataset->GetItem(0x7FE0, 0x0010))
            MergeFragments(*pixels);
        return dataset;
    } catch (const std::exception &error) {
        // The separate type marks a data set that arrived but could not be decoded.
        throw TDamagedDatasetError(std::string(step) + error.what());
    }
}

} // namespace

std::size_t TAssociation::FragmentSize() const
{
    // The other side's limit. An acceptor's answer may repeat it differently.
    std::uint32_t size = FIsAcceptor ? FRequest->MaxPduSize : FAcknowledge->MaxPduSize;
    if (size == 0)
        size = DefaultMaxPduSize;
    if (size < SmallestPduSize)
        throw std::runtime_error("Сервер принимает только слишком короткие блоки данных, байт: "
                                 + std::to_string(size));
    // The limit counts what follows the PDU header, so the 6 bytes of item header are taken off.
    // The largest fragment is 1048576 - 6 = 1048570 bytes.
    return std::min(size, LargestPduSize) - FragmentHeaderLength;
}

void TAssociation::SendMessage(std::uint8_t id, int kind, TByteStream &message)
{
    const std::size_t fragmentSize = FragmentSize();
    // A whole number of fragments, so that only the end of the message can leave a short one.
    // Fragments of 16378 bytes give 16 * 16378 = 262048; one larger than SendBlockSize makes a
    // block of its own.
    const std::size_t blockSize = std::max<std::size_t>(1, SendBlockSize / fragmentSize) * fragmentSize;
    TMessageBlocks blocks(message, blockSize, FBlock);
    std::vector<TFragmentHeader> headers;
    std::vector<TByteSpan> parts;
    // Both loops test at the end: an empty message still sends one fragment, whose header carries
    // the last mark.
    do {
        TByteSpan block = blocks.Next();
        headers.clear();
        // A block has at most this many fragments. If push_back had to move the headers, the spans
        // already in parts would point to freed memory.
        headers.reserve(blockSize / fragmentSize); // the parts point into it
        parts.clear();
        do {
            const TByteSpan fragment = block.first(std::min(block.size(), fragmentSize));
            block = block.subspan(fragment.size());
            // The last mark needs both conditions, as a block can be used up while the message
            // goes on.
            const bool last = block.empty() && blocks.AtEnd();
            headers.push_back(FragmentHeader(id, last ? kind | mhLast : kind, fragment.size()));
            parts.push_back(headers.back());
            parts.push_back(fragment);
        } while (!block.empty());
        // Has to finish before the next round, which reuses the headers and possibly the block's
        // buffer.
        FStream->WriteParts(parts);
    } while (!blocks.AtEnd());
}

bool TAssociation::SendDataPdu(std::uint8_t id, TDicomAttributes &command, TDatasetSource *dataset)
{
    TByteStream *encoded = nullptr;
    if (dataset) {
        const int syntax = getAcceptedTransferSyntax(id).Constant;
        if (syntax == 0) {
            ErrorMsg = "Не найден TransferSyntax в PresentationContext";
            return false;
        }
        // Encoding comes before the first byte is sent: an error here leaves the stream untouched
        // and reaches the caller as an exception.
        encoded = &Encode(*dataset, syntax);
    }
    // The group length must not count itself, so an old one is removed before the rest is
    // measured. Commands use implicit little endian whatever syntax the context has.
    command.Remove(0x0000, ceGroupLength);
    command.AddVariant(0x0000, ceGroupLength, static_cast<int>(command.GetDatalen(tsImplicitLittle)));
    TPDUStream commandStream;
    command.Write(commandStream, tsImplicitLittle);
    commandStream.SetPosition(0);
    try {
        SendMessage(id, mhCommand, commandStream);
        if (encoded)
            SendMessage(id, mhDataSet, *encoded);
        FStream->FreshData();
    } catch (const std::exception &error) {
        // Part of the message may have left by now; false does not mean that the peer received
        // nothing.
        ErrorMsg = error.what();
        return false;
    }
    return true;
}

bool TAssociation::SendDataPdu(std::uint8_t id, TDicomAttributes &command, TDicomAttributes *dataset)
{
    // The cast picks the other overload; a plain nullptr would fit both.
    if (!dataset)
        return SendDataPdu(id, command, static_cast<TDatasetSource *>(nullptr));
    TAttributesSource source(*dataset);
    return SendDataPdu(id, command, &source);
}

bool TAssociation::SendDataPduBySOP(int sopClass, TDicomAttributes &command, TDatasetSource *dataset)
{
    std::uint8_t id = 0;
    try {
        id = ContextFor(sopClass, dataset);
    } catch (const std::exception &error) {
        ErrorMsg = error.what();
        return false;
    }
    // Outside the try block, so an encoding error still raises TObjectError, while a missing
    // context only sets ErrorMsg.
    return SendDataPdu(id, command, dataset);
}

bool TAssociation::SendDataPduBySOP(int sopClass, TDicomAttributes &command, TDicomAttributes *dataset)
{
    if (!dataset)
        return SendDataPduBySOP(sopClass, command, static_cast<TDatasetSource *>(nullptr));
    TAttributesSource source(*dataset);
    return SendDataPduBySOP(sopClass, command, &source);
}

bool TAssociation::ResponseDataPdu(TDicomAttributes &command, TDicomAttributes *dataset)
{
    return SendDataPdu(FPresentationContextId, command, dataset);
}

bool TAssociation::SendFilePduRequestEx(TAssociateFilePdu &pdu)
{
    try {
        pdu.write(*FStream);
    } catch (const std::exception &error) {
        ErrorMsg = error.what();
        return false;
    }
    return true;
}

bool TAssociation::ReceiveDataPdu(int type)
{
    try {
        Step(">>FDataPdu.Read:", [&] { ReadFragments(type); });
        bool done = false;
        // One PDU can complete both parts, and the command has to be decoded first. The exchange
        // leaves an empty part for the next message.
        if (FCommandPart.Complete)
            done = ProcessCommand(std::exchange(FCommandPart, {}));
        if (FDataPart.Complete) {
            // The data set waits in FLostPart while it is decoded. If that raises,
            // HeaderOfLostDataset can still read it; after success it is emptied.
            FLostPart = std::exchange(FDataPart, {});
            done = ProcessData(FLostPart);
            FLostPart = {};
        }
        return done;
    } catch (...) {
        // A failure before decoding, such as a broken connection, leaves an incomplete data set,
        // which is kept for HeaderOfLostDataset. One that is already there is not overwritten.
        if (!FLostPart.Spool)
            FLostPart = std::move(FDataPart);
        FCommandPart = {};
        FDataPart = {};
        throw;
    }
}

void TAssociation::ReadFragments(int type)
{
    if (type != pduData)
        throw std::runtime_error("first byte of PDATA-PDU not 0x04 but " + std::to_string(type));
    FStream->ReadInt8();
    // The length is unsigned on the wire; without the cast, values from 2 GB up would turn
    // negative and the loop would not run.
    std::int64_t left = static_cast<std::uint32_t>(FStream->ReadInt32());
    while (left > 0)
        ReadFragment(left);
}

void TAssociation::ReadFragment(std::int64_t &pduLeft)
{
    // An item needs 6 bytes for its header. With fewer left the length becomes 0 and the check
    // below raises.
    const std::int64_t length = pduLeft >= 6 ? static_cast<std::uint32_t>(FStream->ReadInt32()) : 0;
    // Checked before any content is read: with 106 bytes left, a length of 102 leaves 0, while 200
    // gives -98 and raises.
    pduLeft -= 4 + length;
    if (length < 2 || pduLeft < 0)
        throw std::runtime_error("Получены повреждённые данные: значение длиннее своего блока");
    const auto id = static_cast<std::uint8_t>(FStream->ReadInt8());
    const int control = FStream->ReadInt8();
    TPart &part = control & mhCommand ? FCommandPart : FDataPart;
    // Parts are emptied once the whole PDU has been read, so another fragment for a complete part
    // belongs to a second message.
    if (part.Complete)
        throw std::runtime_error("Получены повреждённые данные: два сообщения в одном блоке");
    if (!part.Spool)
        part.Spool = std::make_unique<TPDUStream>();
    part.ContextID = id;
    for (std::int64_t left = length - 2; left > 0;) {
        const TByteSpan block = FStream->ReadBlock(static_cast<std::size_t>(left));
        part.Spool->Write(block.data(), block.size());
        left -= static_cast<std::int64_t>(block.size());
        // Tested after each block, so a command that is too long is stopped before it has been
        // read in full. Data sets have no such limit here.
        if (control & mhCommand && part.Spool->Size() > MaxCommandSize)
            throw std::runtime_error("Получена слишком длинная команда");
    }
    part.Complete = control & mhLast;
}

bool TAssociation::ProcessCommand(TPart part)
{
    FPresentationContextId = part.ContextID;
    FReceiveCommand = std::make_unique<TDicomAttributes>();
    Step("ReadDataPDUData 3:",
         [&] { FReceiveCommand->ReadDataPDUCommand(0, *part.Spool, tsImplicitLittle); });
    // Without a data set the message is complete; otherwise ProcessData has to finish it.
    return !hasDataSet(*FReceiveCommand);
}

std::unique_ptr<TDicomAttributes> TAssociation::HeaderOfLostDataset()
{
    auto header = std::make_unique<TDicomAttributes>();
    // A data set that failed to decode comes before one that is still arriving. With neither, the
    // header returned is empty but not null.
    if (const TPart &part = FLostPart.Spool ? FLostPart : FDataPart; part.Spool)
        try {
            // The syntax is looked up inside the try block as well, so a context that was not
            // accepted also ends in an empty header.
            header->ReadDataPDUData(0, *part.Spool, getAcceptedTransferSyntax(part.ContextID).Constant, true);
        } catch (const std::exception &) {
            // the elements before the damage are there
        }
    header->RemoveImage();
    return header;
}

bool TAssociation::ProcessData(TPart &part)
{
    if (!IsConnected())
        throw std::runtime_error(MsgReconnecting);
    if (!FReceiveCommand)
        throw std::runtime_error("ReadDataPDUData 0:a data set without a command");
    FPresentationContextId = part.ContextID;
    const int syntax = getAcceptedTransferSyntax(part.ContextID).Constant;
    // Called once the data set has arrived in full, so a command without one does not trigger it.
    if (OnNewCommand)
        OnNewCommand(*this, *FReceiveCommand, part.Spool->Position());
    const int field = getCommandField(*FReceiveCommand);
    // The image goes to the handler as a file and is not added to FReceiveDatasets.
    if (OnAssociationNewDicomImage && field == cfStoreRequest) {
        HandOverImage(part, syntax);
        return true;
    }
    auto dataset = ReadDataset("ReadDataPDUData 2:", *part.Spool, syntax, part.Spool->IsFile());
    // Comes before KeepStream, which moves the spool away and leaves part.Spool null.
    if (OnNewData)
        OnNewData(*this, *dataset, part.Spool->Position());
    // The pixel data was left in the file, so the data set has to own the stream for as long as it
    // lives.
    if (part.Spool->IsFile())
        dataset->KeepStream(std::move(part.Spool));
    FReceiveDatasets.push_back(std::move(dataset));
    // A request is complete with its data set. An answer is complete when its status is no longer
    // pending, so a C-FIND collects its matches over several calls.
    return field <= cfLastRequest || !TStatus::isPending(FReceiveCommand->getInteger(0x0000, ceStatus));
}

void TAssociation::HandOverImage(TPart &part, int syntax)
{
    // Cleared first: if reading fails, the UID of the previous image must not end up in the answer
    // to this one.
    FHandedOver.clear();
    // The temporary data set is gone at the end of this statement, before the file it reads from
    // is released.
    FHandedOver = SOPIdentityOf(*ReadDataset("ReadDataPDUData 22:", *part.Spool, syntax, true)).InstanceUID;
    OnAssociationNewDicomImage(part.Spool->ReleaseFile(), 0, syntax);
}

// What the answer to a C-STORE names: the stored data set rather than what was announced.
std::string TAssociation::StoredInstanceUID() const
{
    std::string uid;
    if (OnAssociationNewDicomImage)
        uid = FHandedOver;
    else if (!FReceiveDatasets.empty())
        uid = SOPIdentityOf(*FReceiveDatasets.front()).InstanceUID;
    // An empty UID, as when no data set was kept, falls back to the one in the command.
    return !uid.empty() ? uid : getAffectedSOPInstanceUID(*FReceiveCommand);
}

TCommandSet TAssociation::PrepareResponseCommand() const
{
    TCommandSet response = FReceiveCommand ? ResponseTo(*FReceiveCommand) : nullptr;
    if (!response)
        return nullptr;
    // As the peer has written it: an answer needs no class that we know.
    std::string sopClass = FReceiveCommand->GetString(0x0000, ceAffectedSOPClassUID);
    // Some N- requests name their class as requested rather than affected; the answer carries
    // either as the affected one.
    if (sopClass.empty())
        sopClass = FReceiveCommand->GetString(0x0000, ceRequestedSOPClassUID);
    if (!sopClass.empty())
        response->AddVariant(0x0000, ceAffectedSOPClassUID, sopClass);
    return response;
}

TCommandSet TAssociation::ResponseTo(const TDicomAttributes &request) const
{
    const int id = getMessageID(request);
    const std::string affectedInstance = getAffectedSOPInstanceUID(request);
    const std::string requestedInstance = getRequestedSOPInstanceUID(request);
    // A pending status is a placeholder that SendStatus follows with the real one. Event reports
    // and creations name the affected instance, the other N- services the requested one. A command
    // field without a case, such as that of an answer, gives null.
    switch (getCommandField(request)) {
    case cfStoreRequest:
        return createStoreResponse(id, 0, StoredInstanceUID(), 0);
    case cfGetRequest:
        return createGetResponse(id, 0, true, StatusPending);
    case cfFindRequest:
        return createFindResponse(id, 0, true, StatusPending);
    case cfMoveRequest:
        return createMoveResponse(id, 0, true, StatusPending);
    case cfEchoRequest:
        return createEchoResponse(id, 0);
    case cfPrivateRequest:
        return createPrivateResponse(id, 0, true, StatusPending);
    case cfNEventReportRequest:
        return createNEventReportResponse(id, 0, affectedInstance, true, StatusPending,
                                          request.getInteger(0x0000, ceEventTypeID));
    case cfNGetRequest:
        return createNGetResponse(id, 0, requestedInstance, true, StatusPending);
    case cfNSetRequest:
        return createNSetResponse(id, 0, requestedInstance, true, StatusPending);
    case cfNActionRequest:
        return createNActionResponse(id, 0, requestedInstance, true, StatusPending,
                                     request.getInteger(0x0000, ceActionTypeID));
    case cfNCreateRequest:
        return createNCreateResponse(id, 0, affectedInstance, true, StatusPending);
    case cfNDeleteRequest:
        return createNDeleteResponse(id, 0, requestedInstance, StatusPending);
    }
    return nullptr;
}

void TAssociation::SendStatus(int status)
{
    const TCommandSet response = PrepareResponseCommand();
    // A message that has no answer is passed over silently.
    if (!response)
        return;
    response->AddVariant(0x0000, ceStatus, status);
    // Must agree with the null data set passed below, or the peer would wait for one that does not
    // come.
    response->AddVariant(0x0000, ceDataSetType, NoDataSet);
    if (!ResponseDataPdu(*response, nullptr))
        throw std::runtime_error(ErrorMsg);
}
