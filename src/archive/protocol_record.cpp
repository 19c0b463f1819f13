/*
 * Keeps the identity and the dates of a local image database in a small binary file, and tells
 * whether that database belongs to a given study. The fields have no tags in the file, so loading
 * and saving must go through them in the same order and with the same types. A newer field can
 * only follow the last one, as HostRow does, and be read if bytes are left for it.
 */
#include "archive/protocol_record.h"

#include "platform/files/record_fields.h"

#include <QCryptographicHash>
#include <QFile>
#include <QStringList>
#include <QtEndian>

#include <string_view>

namespace {

// Both have 16 characters, and the loader reads that many before it knows which form it has.
constexpr std::string_view Signature = "HXIMGLDB20190903", OlderSignature = "HXIMGLDB20160916";
// The older form lacks the 4 bytes of DatabaseID. HostRow is not counted, so 29 bytes are enough
// and 37 include it.
constexpr std::int64_t Size = 29, OlderSize = 25; // of what follows the signature

} // namespace

std::uint64_t HostRowOf(const TLoadImageProtocolData &data)
{
    // The line breaks keep neighbours apart: 1 and 23 would otherwise join to the same text as 12
    // and 3. With 17 digits different times stay different, while the default 6 would turn both
    // 45000.26 and 45000.31 into 45000.3. The results are stored in files, so a change of order or
    // format makes existing records fail IsOf.
    const QStringList parts{data.DatabaseName,
                            data.PatientName,
                            QString::number(data.PatientDateOfBirth),
                            data.StudyUID,
                            QString::number(data.DateTimeIssl, 'g', 17),
                            QString::number(data.NumberKartImg),
                            QString::number(data.NumberIsslImg)};
    const QByteArray hash = QCryptographicHash::hash(parts.join('\n').toUtf8(), QCryptographicHash::Sha1);
    return qFromLittleEndian<std::uint64_t>(hash.constData());
}

bool TldbProtocolRecord::IsOf(const TProtocolLoadDB_ID &protocol, std::uint64_t hostRow) const
{
    // A HostRow of 0 is no wildcard: it matches only a caller who passes 0.
    return Protocol.DatabaseID == protocol.DatabaseID && Protocol.CardID == protocol.CardID
           && Protocol.ProtocolID == protocol.ProtocolID && Protocol.ProtocolType == protocol.ProtocolType
           && HostRow == hostRow;
}

bool TldbProtocolRecord::LoadFromFile(const QString &fileName)
{
    if (!QFile::exists(fileName))
        return false;
    TFileStream file(fileName, TFileMode::OpenRead);
    char bytes[Signature.size()] = {};
    file.Read(bytes, sizeof bytes);
    const std::string_view signature(bytes, sizeof bytes);
    const bool isOlder = signature == OlderSignature; // which does not tell the database
    // Checked before the first field is assigned, so a false result leaves the object as it was.
    if ((!isOlder && signature != Signature) || file.BytesLeft() < (isOlder ? OlderSize : Size))
        return false;
    Protocol.DatabaseID = isOlder ? -1 : ReadValue<decltype(Protocol.DatabaseID)>(file);
    Protocol.CardID = ReadValue<decltype(Protocol.CardID)>(file);
    Protocol.ProtocolID = ReadValue<decltype(Protocol.ProtocolID)>(file);
    Protocol.ProtocolType = ReadValue<decltype(Protocol.ProtocolType)>(file);
    Updated = ReadValue<decltype(Updated)>(file);
    LastUse = ReadValue<decltype(LastUse)>(file);
    HostRow = file.BytesLeft() >= std::int64_t{sizeof HostRow} ? ReadValue<decltype(HostRow)>(file) : 0;
    return true;
}

// In place: see TldbImageDataList::SaveToIndexFile.
void TldbProtocolRecord::SaveToFile(const QString &fileName) const
{
    TFileStream file(fileName, TFileMode::Create);
    file.Write(Signature.data(), Signature.size());
    WriteValue<decltype(Protocol.DatabaseID)>(file, Protocol.DatabaseID);
    WriteValue<decltype(Protocol.CardID)>(file, Protocol.CardID);
    WriteValue<decltype(Protocol.ProtocolID)>(file, Protocol.ProtocolID);
    WriteValue<decltype(Protocol.ProtocolType)>(file, Protocol.ProtocolType);
    WriteValue<decltype(Updated)>(file, Updated);
    WriteValue<decltype(LastUse)>(file, LastUse);
    WriteValue<decltype(HostRow)>(file, HostRow); // programs of older versions pass over it
    file.Flush();
}
