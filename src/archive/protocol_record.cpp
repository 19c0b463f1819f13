#include "archive/protocol_record.h"

#include "platform/files/record_fields.h"

#include <QFile>

#include <string_view>

namespace {

constexpr std::string_view Signature = "HXIMGLDB20190903", OlderSignature = "HXIMGLDB20160916";
constexpr std::int64_t Size = 29, OlderSize = 25; // of what follows the signature

} // namespace

bool TldbProtocolRecord::LoadFromFile(const QString &fileName)
{
    if (!QFile::exists(fileName))
        return false;
    TFileStream file(fileName, TFileMode::OpenRead);
    char bytes[Signature.size()] = {};
    file.Read(bytes, sizeof bytes);
    const std::string_view signature(bytes, sizeof bytes);
    OlderForm = signature == OlderSignature;
    if ((!OlderForm && signature != Signature) || file.BytesLeft() < (OlderForm ? OlderSize : Size))
        return false;
    if (!OlderForm)
        Protocol.DatabaseID = ReadValue<decltype(Protocol.DatabaseID)>(file);
    Protocol.CardID = ReadValue<decltype(Protocol.CardID)>(file);
    Protocol.ProtocolID = ReadValue<decltype(Protocol.ProtocolID)>(file);
    Protocol.ProtocolType = ReadValue<decltype(Protocol.ProtocolType)>(file);
    Updated = ReadValue<decltype(Updated)>(file);
    LastUse = ReadValue<decltype(LastUse)>(file);
    return true;
}

// In place: see TldbImageDataList::SaveToIndexFile.
void TldbProtocolRecord::SaveToFile(const QString &fileName) const
{
    TFileStream file(fileName, TFileMode::Create);
    const std::string_view signature = OlderForm ? OlderSignature : Signature;
    file.Write(signature.data(), signature.size());
    if (!OlderForm)
        WriteValue<decltype(Protocol.DatabaseID)>(file, Protocol.DatabaseID);
    WriteValue<decltype(Protocol.CardID)>(file, Protocol.CardID);
    WriteValue<decltype(Protocol.ProtocolID)>(file, Protocol.ProtocolID);
    WriteValue<decltype(Protocol.ProtocolType)>(file, Protocol.ProtocolType);
    WriteValue<decltype(Updated)>(file, Updated);
    WriteValue<decltype(LastUse)>(file, LastUse);
    file.Flush();
}
