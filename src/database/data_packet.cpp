/*
 * Decodes a stored client table into a TDataPacket, handing XML input to a separate reader. The
 * binary form is read strictly forward: header, field descriptions, packet properties, records.
 * That order matters, because the fields say how record values are laid out and the change log
 * among the properties says which earlier record a value may be taken from. One table ties stored
 * codes and XML names to field types for both directions of lookup. Lengths are checked against
 * what the stream still holds, and damaged input raises an error rather than giving a partial
 * packet.
 */
#include "database/data_packet.h"

#include "database/data_packet_format.h"
#include "database/database_error.h"
#include "platform/errors.h"
#include "platform/files/byte_stream.h"
#include "platform/text/code_page.h"

#include <algorithm>
#include <array>

namespace {

// In each group of one code and size the type without a sub-type, or with any
// unknown one, comes first.
constexpr std::array kStoredTypes = {
    TStoredType{ftString, kText, 1, "", "string"},
    TStoredType{ftFixedChar, kText, 1, "FixedChar", "string"},
    TStoredType{ftWideString, kWideText, 2, "", "string.uni"},
    TStoredType{ftShortint, kInteger, 1, "", "i1"},
    TStoredType{ftSmallint, kInteger, 2, "", "i2"},
    TStoredType{ftInteger, kInteger, 4, "", "i4"},
    TStoredType{ftAutoInc, kInteger, 4, "Autoinc", "i4"},
    TStoredType{ftLargeint, kInteger, 8, "", "i8"},
    TStoredType{ftByte, kUnsigned, 1, "", "ui1"},
    TStoredType{ftWord, kUnsigned, 2, "", "ui2"},
    TStoredType{ftLongWord, kUnsigned, 4, "", "ui4"},
    TStoredType{ftBoolean, kBoolean, 2, "", "boolean"},
    TStoredType{ftFloat, kFloat, 8, "", "r8"},
    TStoredType{ftCurrency, kFloat, 8, "Money", "r8"},
    TStoredType{ftDate, kDate, 4, "", "date"},
    TStoredType{ftTime, kTime, 4, "", "time"},
    TStoredType{ftDateTime, kDateTime, 8, "", "dateTime"},
    TStoredType{ftBlob, kBytes, 4, "Binary", "bin.hex"},
    TStoredType{ftMemo, kBytes, 4, "Text", "bin.hex"},
    TStoredType{ftFmtMemo, kBytes, 4, "Formatted", "bin.hex"},
};

// An exact sub-type wins, otherwise the first matching entry: an eight-byte kFloat with "Money"
// gives ftCurrency, with an unknown sub-type ftFloat. Null means that no entry matched; other
// results point into the static table.
template <class TMatch>
const TStoredType *FindBySubType(const std::string &subType, TMatch matches)
{
    const TStoredType *first = nullptr;
    for (const TStoredType &type : kStoredTypes) {
        if (!matches(type))
            continue;
        if (subType == type.SubType)
            return &type;
        if (!first)
            first = &type;
    }
    return first;
}

QString TypeName(std::uint16_t code)
{
    static constexpr std::array kNames = {
        "unknown",      "integer",   "unsigned", "boolean",        "float",  "decimal", "date",
        "time",         "date-time", "text",     "wide text",      "bytes",  "ADT",     "array",
        "nested table", "reference", "unknown",  "SQL time stamp", "decimal"};
    // Only the low six bits choose the name, so 0x42 gives "unsigned".
    const std::size_t index = code & 0x3F;
    return index < kNames.size() ? kNames[index] : "unknown";
}

// Reads ahead in blocks and never past what the stream said it holds.
class TPacketReader {
public:
    explicit TPacketReader(TByteStream &stream) : FStream(stream), FLeft(stream.BytesLeft()) {}

    std::int64_t Left() const { return FLeft; }

    // Empties the buffer first, then either reads a large rest straight into the target or refills
    // the buffer for a small one. With 10 bytes buffered and 100 left, a request for 14 copies 10,
    // refills with 90, copies 4 more and leaves 86.
    void Read(void *target, std::size_t count)
    {
        CheckLeft(count);
        auto *out = static_cast<char *>(target);
        const std::size_t buffered = std::min(count, FEnd - FBegin);
        std::copy_n(FBuffer.data() + FBegin, buffered, out);
        FBegin += buffered;
        out += buffered;
        std::size_t rest = count - buffered;
        if (rest >= FBuffer.size()) {
            // By now the buffer is used up, so going round it keeps the bytes in order.
            FStream.ReadExactly(out, rest);
        } else if (rest > 0) {
            FBegin = 0;
            // FLeft still includes the bytes just copied from the buffer, hence the subtraction;
            // the result is what the stream itself still holds.
            FEnd = std::min(FBuffer.size(), static_cast<std::size_t>(FLeft) - buffered);
            FStream.ReadExactly(FBuffer.data(), FEnd);
            std::copy_n(FBuffer.data(), rest, out);
            FBegin = rest;
        }
        FLeft -= static_cast<std::int64_t>(count);
    }

    // Takes the bytes as they lie, so T must be a plain value whose byte order in the file is the
    // machine's own.
    template <class T>
    T Get()
    {
        T value;
        Read(&value, sizeof value);
        return value;
    }

    // Here size is the width of the length prefix in bytes, not the length.
    std::uint32_t GetLength(int size)
    {
        switch (size) {
        case 1:
            return Get<std::uint8_t>();
        case 2:
            return Get<std::uint16_t>();
        case 4:
            return Get<std::uint32_t>();
        default:
            RaiseDamagedPacket("недопустимая длина значения");
        }
    }

    // Space is taken only for what is there.
    std::string GetString(std::uint64_t length)
    {
        CheckLeft(length);
        std::string text(length, '\0');
        Read(text.data(), length);
        return text;
    }

    QByteArray GetBytes(std::uint32_t length)
    {
        // Checked before the allocation, so that a wrong length raises instead of claiming memory.
        CheckLeft(length);
        QByteArray bytes(static_cast<qsizetype>(length), Qt::Uninitialized);
        Read(bytes.data(), length);
        return bytes;
    }

private:
    // Called before FLeft is lowered, which keeps FLeft from going negative and the cast valid.
    void CheckLeft(std::uint64_t count) const
    {
        if (count > static_cast<std::uint64_t>(FLeft))
            RaiseDamagedPacket("данные обрываются");
    }

    TByteStream &FStream;
    // Bytes not yet given to the caller, those waiting in the buffer included.
    std::int64_t FLeft;
    std::array<char, 1 << 16> FBuffer;
    std::size_t FBegin = 0, FEnd = 0;
};

// Size has three uses: the width of one element of an array, the width of the length prefix of a
// varying value, or else the length itself. An array of six elements of size 4 takes 24 bytes; a
// varying value of size 2 has a two-byte length before its data.
TDataPacketProperty ReadProperty(TPacketReader &reader)
{
    TDataPacketProperty property;
    property.Name = reader.GetString(reader.Get<std::uint8_t>());
    property.Size = reader.Get<std::uint16_t>();
    property.Type = reader.Get<std::uint16_t>();
    // Kept in 64 bits, since a 16-bit size times a 32-bit count can exceed 32 bits.
    std::uint64_t length = property.Size;
    if (property.Type & kArray)
        length *= reader.Get<std::uint32_t>();
    else if (property.Type & kVarying)
        length = reader.GetLength(property.Size);
    property.Data = reader.GetString(length);
    return property;
}

// Reads the number at index as if Data were an array of T, and raises if Data ends before it.
template <class T>
T NumberOf(const TDataPacketProperty &property, std::size_t index = 0)
{
    T number{};
    if ((index + 1) * sizeof number > property.Data.size())
        RaiseDamagedPacket("неверное свойство " + QString::fromStdString(property.Name));
    // Copied bytewise because Data need not be aligned for T.
    std::copy_n(property.Data.data() + index * sizeof number, sizeof number,
                reinterpret_cast<char *>(&number));
    return number;
}

// The code and size as stored. Values are decoded by these and not by the field type, which does
// not tell how long a text's length prefix is.
struct TStoredField {
    std::uint16_t Code, Size;
};

// Adds the definition to the packet and returns the storage form for ReadRecord; both lists must
// stay in the same order.
TStoredField ReadField(TPacketReader &reader, TDataPacket &packet)
{
    TFieldDef def;
    def.Name = FromAnsi(reader.GetString(reader.Get<std::uint8_t>()));
    const auto size = reader.Get<std::uint16_t>();
    const auto code = reader.Get<std::uint16_t>();
    def.Attributes = reader.Get<std::uint16_t>();
    std::string subType;
    int width = 0;
    for (int left = reader.Get<std::uint16_t>(); left > 0; --left) {
        // Each property has to be read even when its name is not used, or the next one would start
        // at the wrong byte.
        const TDataPacketProperty property = ReadProperty(reader);
        if (property.Name == "WIDTH")
            width = NumberOf<std::uint16_t>(property);
        else if (property.Name == "SUBTYPE")
            subType = property.Data.substr(0, property.Data.find('\0'));
    }
    const TStoredType *type = FindStoredType(code, size, subType);
    if (!type)
        RaiseDatabaseError("Поля типа \"%1\" не поддерживаются.", TypeName(code));
    def.Type = type->Type;
    // Wide text gives its width in bytes, two per character: 40 becomes a size of 20.
    if (IsTextField(def.Type))
        def.Size = code == kWideText ? width / 2 : width;
    packet.Fields.push_back(std::move(def));
    return {code, size};
}

void ReadProperties(TPacketReader &reader, TDataPacket &packet)
{
    for (int left = reader.Get<std::uint16_t>(); left > 0; --left) {
        TDataPacketProperty property = ReadProperty(reader);
        if (property.Name == "CHANGE_LOG") {
            const std::size_t numbers = property.Data.size() / sizeof(std::uint32_t);
            // Three numbers make one entry, so 24 bytes give two entries. With 20 bytes the second
            // entry lacks its third number and NumberOf raises.
            for (std::size_t i = 0; i < numbers; i += 3) {
                packet.ChangeLog.push_back({NumberOf<std::uint32_t>(property, i),
                                            NumberOf<std::uint32_t>(property, i + 1),
                                            NumberOf<std::uint32_t>(property, i + 2)});
            }
        } else if (property.Name == "AUTOINCVALUE") {
            packet.AutoIncValue = NumberOf<std::uint32_t>(property);
        } else {
            // Unknown properties are kept, so that saving the data set can write them back.
            packet.Properties.push_back(std::move(property));
        }
    }
}

// Widens each size to qlonglong, so the byte 0xFF becomes -1 when signed and 255 when not. The
// type table admits only sizes 1, 2, 4 and 8, and 8 only for kInteger, so the default case is the
// signed eight-byte one.
QVariant ReadInteger(TPacketReader &reader, TStoredField field)
{
    const bool isSigned = field.Code == kInteger;
    switch (field.Size) {
    case 1:
        return isSigned ? qlonglong{reader.Get<std::int8_t>()} : qlonglong{reader.Get<std::uint8_t>()};
    case 2:
        return isSigned ? qlonglong{reader.Get<std::int16_t>()} : qlonglong{reader.Get<std::uint16_t>()};
    case 4:
        return isSigned ? qlonglong{reader.Get<std::int32_t>()} : qlonglong{reader.Get<std::uint32_t>()};
    default:
        return qlonglong{reader.Get<std::int64_t>()};
    }
}

QString ReadWideText(TPacketReader &reader)
{
    const auto bytes = reader.Get<std::uint16_t>();
    // The length counts bytes, and a QString character takes two, so an odd length cannot be
    // right.
    if (bytes % 2)
        RaiseDamagedPacket("неверная длина текста");
    QString text(bytes / 2, Qt::Uninitialized);
    reader.Read(text.data(), bytes);
    return text;
}

QVariant ReadValue(TPacketReader &reader, TStoredField field)
{
    switch (field.Code) {
    case kText:
        // The field size is the width of the length prefix here, which lets short and long texts
        // share one path.
        return FromAnsi(reader.GetString(reader.GetLength(field.Size)));
    case kWideText:
        return ReadWideText(reader);
    case kBytes:
        return reader.GetBytes(reader.GetLength(field.Size));
    case kBoolean:
        // Any nonzero word becomes 1.
        return qlonglong{reader.Get<std::uint16_t>() != 0};
    case kFloat:
        return reader.Get<double>();
    case kDate:
        // Dates become a count of days from a shifted zero, held as a double like the other date
        // values.
        return static_cast<double>(reader.Get<std::int32_t>() - kFirstDay);
    case kTime:
        return DateTimeFromMs(reader.Get<std::int32_t>());
    case kDateTime: {
        const double ms = reader.Get<double>();
        // Written as a negation so that NaN fails too. The upper limit also keeps the cast to a
        // 64-bit integer in range.
        if (!(ms >= 0 && ms < 1e15))
            RaiseDamagedPacket("неверная дата");
        return DateTimeFromMs(static_cast<std::int64_t>(ms) - kFirstDay * kMsPerDay);
    }
    default:
        return ReadInteger(reader, field);
    }
}

// original: where values marked as unchanged come from.
TDataPacketRecord ReadRecord(TPacketReader &reader, const std::vector<TStoredField> &fields,
                             const TDataPacketRecord *original)
{
    TDataPacketRecord record;
    record.Status = reader.Get<std::uint8_t>();
    // The flags of all fields come before the first value, in a number of bytes rounded up to hold
    // the last group.
    const std::string nulls = reader.GetString((fields.size() + kFieldsPerNullByte - 1) / kFieldsPerNullByte);
    record.Values.reserve(fields.size());
    for (std::size_t i = 0; i < fields.size(); ++i) {
        // Each field has two bits, the first field of a byte in the lowest ones; the third one is
        // found by a shift of 4.
        switch (nulls[i / kFieldsPerNullByte] >> i % kFieldsPerNullByte * 2 & 3) {
        case kValueFollows:
            record.Values.push_back(ReadValue(reader, fields[i]));
            break;
        case kNull:
            record.Values.emplace_back();
            break;
        case kAsOriginal:
            if (!original)
                RaiseDamagedPacket("у измененной записи нет исходной");
            // The original was read with the same fields, so index i exists in it.
            record.Values.push_back(original->Values[i]);
            break;
        default:
            RaiseDamagedPacket("неверный признак значения");
        }
    }
    return record;
}

void ReadRecords(TPacketReader &reader, TDataPacket &packet, const std::vector<TStoredField> &fields,
                 std::uint32_t count)
{
    // A record takes at least its status byte and flag bytes. Checking count against this comes
    // before the vectors are sized by it.
    const std::size_t shortest = 1 + (fields.size() + kFieldsPerNullByte - 1) / kFieldsPerNullByte;
    if (count * std::uint64_t{shortest} > static_cast<std::uint64_t>(reader.Left()))
        RaiseDamagedPacket("данные обрываются");
    std::vector<std::uint32_t> originals(count + std::size_t{1});
    for (const TDataPacketChange &change : packet.ChangeLog) {
        // Only a link to an earlier record is used, since its values must have been read already.
        // Others stay 0, and a value marked kAsOriginal in such a record raises. The test also
        // rules out Record 0, as no unsigned number is below it.
        if (change.Record <= count && change.Original < change.Record)
            originals[change.Record] = change.Original;
    }
    packet.Records.reserve(count);
    for (std::uint32_t number = 1; number <= count; ++number) {
        const std::uint32_t original = originals[number];
        // Numbers count from 1, so a record with original 2 gets Records[1].
        packet.Records.push_back(
            ReadRecord(reader, fields, original ? &packet.Records[original - 1] : nullptr));
    }
}

// Looks at the first four bytes and puts the position back, so that either reader begins at the
// start. Input shorter than that leaves zeros in the array.
bool IsXml(TByteStream &stream)
{
    const std::int64_t start = stream.Position();
    std::array<char, 4> bytes{};
    stream.Read(bytes.data(), bytes.size());
    stream.SetPosition(start);
    const std::string_view text(bytes.data(), bytes.size());
    // XML may open with a UTF-8 byte order mark ahead of its first tag.
    return text.starts_with('<') || text == "\xEF\xBB\xBF<";
}

} // namespace

// Null means that the type has no stored form in the table.
const TStoredType *FindStoredType(TFieldType type)
{
    const auto it = std::find_if(kStoredTypes.begin(), kStoredTypes.end(),
                                 [type](const TStoredType &stored) { return stored.Type == type; });
    return it == kStoredTypes.end() ? nullptr : &*it;
}

// Text is listed with a one-byte length prefix, so the long prefix has to be let through
// separately.
const TStoredType *FindStoredType(std::uint16_t code, std::uint16_t size, const std::string &subType)
{
    return FindBySubType(subType, [=](const TStoredType &type) {
        return type.Code == code && (type.Size == size || (code == kText && size == kLongTextPrefix));
    });
}

// Names such as "i4", "r8" and "bin.hex" stand for several types, which only the sub-type tells
// apart.
const TStoredType *FindStoredType(const QString &xmlName, const std::string &subType)
{
    return FindBySubType(subType, [&](const TStoredType &type) { return xmlName == type.XmlName; });
}

void RaiseDamagedPacket(const QString &reason)
{
    RaiseDatabaseError<EDataError>("Файл клиентской таблицы поврежден: %1.", reason);
}

TDataPacket ReadDataPacket(TByteStream &stream)
{
    if (IsXml(stream))
        return ReadXmlDataPacket(stream);
    TPacketReader reader(stream);
    // The length is tested first, so a very short stream gets this message and not the one about
    // data breaking off.
    if (reader.Left() < kHeaderSize || reader.Get<std::array<std::uint8_t, 4>>() != kSignature)
        RaiseDatabaseError<EDataError>("Файл не является клиентской таблицей.");
    const auto version = reader.Get<std::uint32_t>();
    if (version < kVersion || version > kNewestVersion || reader.Get<std::uint32_t>() != kHeaderSize)
        RaiseDatabaseError<EDataError>("Неизвестная версия файла клиентской таблицы.");
    const auto fieldCount = reader.Get<std::uint16_t>();
    const auto recordCount = reader.Get<std::uint32_t>();
    // Read only to step over it.
    reader.Get<std::uint32_t>();
    const auto recordsStart = reader.Get<std::uint16_t>();

    TDataPacket packet;
    // Counts the header in again, so size minus Left() is the offset reached. Records that start
    // at byte 70000 are announced as 4464, which is why the check below compares only the low 16
    // bits.
    const std::int64_t size = reader.Left() + kHeaderSize;
    std::vector<TStoredField> fields;
    for (int i = 0; i < fieldCount; ++i)
        fields.push_back(ReadField(reader, packet));
    // Must come before the records, because ReadRecords needs the change log found here.
    ReadProperties(reader, packet);
    // A long change log makes the place of the records wrap around its 16 bits.
    if (fields.empty() || static_cast<std::uint16_t>(size - reader.Left()) != recordsStart)
        RaiseDamagedPacket("неверный заголовок");
    ReadRecords(reader, packet, fields, recordCount);
    // The record count must use up the stream exactly; bytes left over mean that the count or a
    // length was wrong.
    if (reader.Left() != 0)
        RaiseDamagedPacket("лишние данные в конце");
    return packet;
}
