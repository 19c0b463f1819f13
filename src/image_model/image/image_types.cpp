/*
 * Reads, writes, compares and names the records that identify images and studies. Each save method
 * writes its fields in the order in which the matching load method reads them, so the two must
 * change together. An image's identity starts with its version, which decides the fields that
 * follow, and it is nested in the larger retrieve record. The same version also governs equality
 * and the printed form.
 */
#include "image_model/image/image_types.h"

#include "platform/files/record_fields.h"
#include "platform/text/string_fields.h"

#include <algorithm>

// Stored whole, as it lies in memory.
static_assert(sizeof(TIsobrData) == 36);

namespace {

constexpr unsigned OldNumberMark = 0x80000; // tells the two packings apart

// Records that end early are read without an error: what they lack is 0 or empty.
template <class T>
T ReadField(TByteStream &stream)
{
    // Zeroed first, so that a read which finds no bytes leaves 0.
    T value{};
    stream.Read(&value, sizeof value);
    return value;
}

QString ReadText(TByteStream &stream)
{
    const std::int64_t length = ReadField<std::int32_t>(stream);
    // The length counts UTF-16 units and is held to what the stream can still give, so a damaged
    // length can't cause a huge allocation: 100 with 10 bytes left becomes 5. A negative one gives
    // an empty text.
    const std::int64_t units = std::min(length, stream.BytesLeft() / 2);
    if (units <= 0)
        return {};
    QString text(units, QChar());
    stream.Read(text.data(), static_cast<std::size_t>(units) * sizeof(QChar));
    return text;
}

QChar ReadChar(TByteStream &stream)
{
    return QChar(ReadField<char16_t>(stream));
}

// The study's type takes one byte in its own record, and four, aligned, in an image's.
template <class TStoredType>
void ReadStudyID(TByteStream &stream, TProtocolLoadDB_ID &id)
{
    id.DatabaseID = ReadField<std::int32_t>(stream);
    id.CardID = ReadField<std::int32_t>(stream);
    id.ProtocolID = ReadField<std::int32_t>(stream);
    // Of the four-byte form only the lowest byte is the type; the mask discards whatever the other
    // three hold.
    id.ProtocolType = static_cast<TProtocolType>(ReadField<TStoredType>(stream) & 0xFF);
    id.IndexNumber = ReadField<std::int32_t>(stream);
}

template <class TStoredType>
void WriteStudyID(TByteStream &stream, const TProtocolLoadDB_ID &id)
{
    WriteValue<std::int32_t>(stream, id.DatabaseID);
    WriteValue<std::int32_t>(stream, id.CardID);
    WriteValue<std::int32_t>(stream, id.ProtocolID);
    // The stored width must be the one ReadStudyID is given for the same record, or all later
    // fields shift.
    WriteValue<TStoredType>(stream, id.ProtocolType);
    WriteValue<std::int32_t>(stream, id.IndexNumber);
}

TIsobrDBID MakeVersion0(bool kino, int numberKart, int numberIssl, int numberIsobr, int dbNumber)
{
    // DBVersion keeps its default 0, which marks this kind of identity.
    TIsobrDBID id;
    id.DBNumber = dbNumber;
    id.Kino = kino;
    id.NumberKart = numberKart;
    id.NumberIssl = numberIssl;
    id.NumberIsobr = numberIsobr;
    return id;
}

TIsobrDBID MakeWithKey(int version, int key, int dbNumber)
{
    TIsobrDBID id;
    id.DBNumber = dbNumber;
    id.DBVersion = version;
    id.ID = key;
    return id;
}

bool HasKey(int version)
{
    // Equality, printing and streaming all ask here whether ID is the field in use, so a new
    // version with a key has to be admitted here.
    return version == 1 || version == 2;
}

} // namespace

TIsobrDBID TIsobrDBID::CreateIDIsobrVer0(int numberKart, int numberIssl, int numberIsobr, int dbNumber)
{
    return MakeVersion0(false, numberKart, numberIssl, numberIsobr, dbNumber);
}

TIsobrDBID TIsobrDBID::CreateIDIsobrKinoVer0(int numberKart, int numberIssl, int numberKino, int dbNumber)
{
    // A film's number shares NumberIsobr with single images; Kino alone keeps film 5 and image 5
    // of one study apart.
    return MakeVersion0(true, numberKart, numberIssl, numberKino, dbNumber);
}

TIsobrDBID TIsobrDBID::CreateIDIsobrVer1(int id, int dbNumber)
{
    return MakeWithKey(1, id, dbNumber);
}

TIsobrDBID TIsobrDBID::CreateIDIsobrVer2(int id, int dbNumber)
{
    return MakeWithKey(2, id, dbNumber);
}

bool TIsobrDBID::operator==(const TIsobrDBID &other) const
{
    if (DBNumber != other.DBNumber || DBVersion != other.DBVersion)
        return false;
    // Just the fields that belong to the version are compared, so a leftover ID doesn't matter in
    // version 0.
    if (DBVersion == 0)
        return Kino == other.Kino && NumberKart == other.NumberKart && NumberIssl == other.NumberIssl
               && NumberIsobr == other.NumberIsobr;
    // An identity of any other version equals nothing, not even itself.
    return HasKey(DBVersion) && ID == other.ID;
}

QString ProtocolIDToStr(TProtocolType type, int card, int study)
{
    return QString::asprintf("%d.%d.%d", type, card, study);
}

TSeriesImageNumber SplitNumberIsobrOLD(int packed)
{
    // Unsigned, so that the shifts below bring in zeros even when the top bit is set.
    const auto number = static_cast<unsigned>(packed);
    const bool marked = number & OldNumberMark;
    // With the mark, the series lies above bit 19 and the image in the 19 bits below it: 0x380007
    // is series 3, image 7. Without it, the top byte holds the series less 1 and the rest the
    // image: 0x02000005 is series 3, image 5.
    return {static_cast<int>(marked ? number >> 20 : (number >> 24) + 1),
            static_cast<int>(number & (marked ? OldNumberMark - 1 : 0xFFFFFF))};
}

int PackNumberIsobrOLD(const TSeriesImageNumber &numbers)
{
    // The marked packing is the only one written. Series up to 4095 and images up to 524287 come
    // back unchanged from SplitNumberIsobrOLD; higher bits are lost.
    return static_cast<int>(static_cast<unsigned>(numbers.Serii) << 20 | OldNumberMark
                            | (static_cast<unsigned>(numbers.Isobr) & (OldNumberMark - 1)));
}

QString TIsobrDBID::GetIDStr() const
{
    // Kino prints as 0 or 1: image 5 of study 3, card 20, database 1 is "1.20.3.0.5". Versions
    // other than 0, 1 and 2 have no text.
    if (DBVersion == 0)
        return QString::asprintf("%d.%d.%d.%d.%d", DBNumber, NumberKart, NumberIssl, Kino, NumberIsobr);
    return HasKey(DBVersion) ? QString::asprintf("%d.%d", DBNumber, ID) : QString();
}

void TIsobrDBID::LoadFromStream(TByteStream &stream)
{
    *this = {};
    // The version comes first because it decides what follows. Fields that it doesn't store keep
    // the defaults set by the reset above, and for an unknown version nothing after DBNumber is
    // read.
    DBVersion = ReadValue<std::int32_t>(stream);
    DBNumber = ReadValue<std::int32_t>(stream);
    if (DBVersion == 0) {
        Kino = ReadValue<std::uint8_t>(stream) != 0;
        NumberKart = ReadValue<std::int32_t>(stream);
        NumberIssl = ReadValue<std::int32_t>(stream);
        NumberIsobr = ReadValue<std::int32_t>(stream);
    } else if (HasKey(DBVersion)) {
        ID = ReadValue<std::int32_t>(stream);
    }
}

void TIsobrDBID::SaveToStream(TByteStream &stream) const
{
    WriteValue<std::int32_t>(stream, DBVersion);
    WriteValue<std::int32_t>(stream, DBNumber);
    if (DBVersion == 0) {
        WriteValue<std::uint8_t>(stream, Kino);
        WriteValue<std::int32_t>(stream, NumberKart);
        WriteValue<std::int32_t>(stream, NumberIssl);
        WriteValue<std::int32_t>(stream, NumberIsobr);
    } else if (HasKey(DBVersion)) {
        WriteValue<std::int32_t>(stream, ID);
    }
}

void TProtocolLoadDB_ID::LoadFromStream(TByteStream &stream)
{
    // One byte for the type here, against four in TRetrieveImageData, so the two layouts can't be
    // read for each other.
    ReadStudyID<std::uint8_t>(stream, *this);
}

void TProtocolLoadDB_ID::SaveToStream(TByteStream &stream) const
{
    WriteStudyID<std::uint8_t>(stream, *this);
}

void TRetrieveImageData::LoadFromStream(TByteStream &stream)
{
    ReadStudyID<std::uint32_t>(stream, ProtocolStudyID);
    // This part's length depends on its version, so the fields after it have no fixed offset.
    ImageDBID.LoadFromStream(stream);
    NumberSerii = ReadField<std::int32_t>(stream);
    NumberIsobr = ReadField<std::int32_t>(stream);
    Kino = ReadField<std::uint8_t>(stream) != 0;
    ImageDateTime = ReadField<double>(stream);
    Marker = StreamReadAnsiStr(stream);
    ImageProps = StreamReadAnsiStr(stream);
}

void TRetrieveImageData::SaveToStream(TByteStream &stream) const
{
    WriteStudyID<std::uint32_t>(stream, ProtocolStudyID);
    ImageDBID.SaveToStream(stream);
    WriteValue<std::int32_t>(stream, NumberSerii);
    WriteValue<std::int32_t>(stream, NumberIsobr);
    WriteValue<std::uint8_t>(stream, Kino);
    WriteValue<double>(stream, ImageDateTime);
    StreamWriteAnsiStr(stream, Marker);
    StreamWriteAnsiStr(stream, ImageProps);
}

void TLoadImageProtocolData::LoadFromStream(TByteStream &stream)
{
    NumberKartImg = ReadField<std::int32_t>(stream);
    NumberIsslImg = ReadField<std::int32_t>(stream);
    // The names are appended below, so those of an earlier load must go first. DatabaseName and
    // UnknownVolumes are left as they were.
    ImageDBFilesList.clear();
    const int files = ReadField<std::int32_t>(stream);
    // The end of the stream also stops the loop, so a damaged count can't add endless empty names;
    // a negative count adds none.
    for (int i = 0; i < files && stream.BytesLeft() > 0; ++i)
        ImageDBFilesList.push_back(ReadText(stream));
    DateTimeImgUpdate = ReadField<double>(stream);
    StudyUID = ReadText(stream);
    StudyType = ReadField<std::uint8_t>(stream);
    StudyTypeName = ReadText(stream);
    StudyOtdelID = ReadField<std::int32_t>(stream);
    DateTimeIssl = ReadField<double>(stream);
    Vrath = ReadText(stream);
    ArhNumber = ReadText(stream);
    PatientName = ReadText(stream);
    PatientDateOfBirth = ReadField<double>(stream);
    PatientSex = ReadChar(stream);
    PatientHomeAddress = ReadText(stream);
}

void TLoadImageProtocolData::SaveToStream(TByteStream &stream) const
{
    WriteValue<std::int32_t>(stream, NumberKartImg);
    WriteValue<std::int32_t>(stream, NumberIsslImg);
    // The count precedes the names, since the reader has no other sign of where the list ends.
    WriteValue<std::int32_t>(stream, static_cast<std::int32_t>(ImageDBFilesList.size()));
    for (const QString &file : ImageDBFilesList)
        StreamWriteUnicodeStr(stream, file);
    WriteValue<double>(stream, DateTimeImgUpdate);
    StreamWriteUnicodeStr(stream, StudyUID);
    // The type is stored in one byte, which is enough for the host's codes of 0 to 12.
    WriteValue<std::uint8_t>(stream, static_cast<std::uint8_t>(StudyType));
    StreamWriteUnicodeStr(stream, StudyTypeName);
    WriteValue<std::int32_t>(stream, StudyOtdelID);
    WriteValue<double>(stream, DateTimeIssl);
    StreamWriteUnicodeStr(stream, Vrath);
    StreamWriteUnicodeStr(stream, ArhNumber);
    StreamWriteUnicodeStr(stream, PatientName);
    WriteValue<double>(stream, PatientDateOfBirth);
    // One bare UTF-16 unit without a length, as ReadChar expects.
    WriteValue<char16_t>(stream, PatientSex.unicode());
    StreamWriteUnicodeStr(stream, PatientHomeAddress);
}
