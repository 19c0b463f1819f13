/*
 * Sends and receives a command followed by bulk data. write() sends a count and the encoded
 * command, then the streams and files one by one, waiting for the peer's 32-bit answer after each.
 * On the other side readCommand() must run first, then readData() for the contents.
 */
#include "network/association/file_pdu.h"

#include "network/association/pdu.h"

namespace {

constexpr std::int64_t MaxCommandSize = 16 << 20;

} // namespace

void TAssociateFilePdu::Add(std::unique_ptr<TByteStream> stream)
{
    // The plain pointer is taken first, because after the move stream is null.
    FList.push_back(stream.get());
    FOwned.push_back(std::move(stream));
}

void TAssociateFilePdu::Clear()
{
    FList.clear();
    FOwned.clear();
}

TByteStream *TAssociateFilePdu::GetStream(int index) const
{
    return index >= 0 && index < Count() ? FList[static_cast<std::size_t>(index)] : nullptr;
}

void TAssociateFilePdu::write(TDicomIOStream &stream)
{
    stream.WriteInt8(pduFile);
    stream.WriteInt8(0);
    stream.WriteInt32(Count() + 1);
    if (Command) {
        TMemoryStream encoded;
        Command->Write(encoded, tsExplicitLittle);
        stream.WriteStream(encoded);
    }
    // With no stream or file to follow, this is what sends the gathered header.
    stream.FreshData();
    for (TByteStream *data : FList) {
        stream.WriteStream(*data);
        if (stream.ReadInt32() == 0)
            return;
    }
    for (const QString &fileName : FileNameList) {
        stream.WriteFile(fileName);
        if (stream.ReadInt32() == 0)
            return;
    }
}

void TAssociateFilePdu::readCommand(TDicomIOStream &stream)
{
    Command.reset();
    stream.ReadInt8();
    FReceiveCount = stream.ReadInt32();
    if (FReceiveCount <= 0)
        return;
    TMemoryStream encoded;
    stream.ReadStream(encoded, MaxCommandSize);
    Command = std::make_unique<TDicomAttributes>();
    Command->ReadDataPDUData(0, encoded, tsExplicitLittle, false);
}
