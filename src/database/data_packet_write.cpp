/*
 * Writes a dataset packet to a stream in the binary form. WriteDataPacket first builds the column
 * descriptions and dataset properties in memory, because the fixed header that goes out ahead of
 * them stores their length. The same pass yields a TStoredColumn for each field, and the records
 * are written by these, so descriptions and values agree on code, length prefix and width. A
 * record is a status byte, the null flags and then the values that are not null. TPacketWriter
 * gathers small pieces on the way, so Flush has to end the work with each writer.
 */
#include "database/data_packet.h"

#include "database/data_packet_format.h"
#include "database/database_error.h"
#include "platform/files/byte_stream.h"
#include "platform/text/code_page.h"

#include <algorithm>
#include <type_traits>

namespace {

// Collects small pieces; the stream sees large ones.
class TPacketWriter {
public:
    explicit TPacketWriter(TByteStream &stream) : FStream(stream) {}

    // Keeps the order of the bytes: a piece of 64 KiB or more first pushes out what is buffered,
    // then goes to the stream without a copy. Smaller ones gather until the buffer reaches that
    // size.
    void Write(const void *data, std::size_t count)
    {
        if (count >= kBlock) {
            Flush();
            FStream.Write(data, count);
            return;
        }
        FBuffer.append(static_cast<const char *>(data), count);
        if (FBuffer.size() >= kBlock)
            Flush();
    }

    // type_identity_t stops T from being deduced, so each call has to name the stored type, and
    // the number of bytes written never depends on the type of the argument.
    template <class T>
    void Put(std::type_identity_t<T> value)
    {
        Write(&value, sizeof value);
    }

    // Size is the width of the prefix itself, and length counts bytes, for wide text too.
    void PutLength(int size, std::size_t length)
    {
        if (size == 1)
            Put<std::uint8_t>(static_cast<std::uint8_t>(length));
        else if (size == 2)
            Put<std::uint16_t>(static_cast<std::uint16_t>(length));
        else
            Put<std::uint32_t>(static_cast<std::uint32_t>(length));
    }

    void PutName(const std::string &name)
    {
        // One byte holds the length of a name, so 255 bytes is the limit. A longer name raises,
        // since a cut one could no longer be found.
        if (name.size() > kLongestShortText)
            RaiseDatabaseError("Слишком длинное имя \"%1\".", FromAnsi(name));
        PutLength(1, name.size());
        Write(name.data(), name.size());
    }

    // An array has a four-byte count of elements before its data, a varying value its length in
    // Size bytes, and a plain value nothing, as Size is its length. A change log of two entries
    // has 24 bytes of data and Size 4, so its count is 6.
    void PutProperty(const TDataPacketProperty &property)
    {
        PutName(property.Name);
        Put<std::uint16_t>(property.Size);
        Put<std::uint16_t>(property.Type);
        if (property.Type & kArray)
            Put<std::uint32_t>(static_cast<std::uint32_t>(property.Data.size() / property.Size));
        else if (property.Type & kVarying)
            PutLength(property.Size, property.Data.size());
        Write(property.Data.data(), property.Data.size());
    }

    // The destructor does not do this, so bytes still buffered when a writer goes away never reach
    // the stream.
    void Flush()
    {
        FStream.Write(FBuffer.data(), FBuffer.size());
        FBuffer.clear();
    }

private:
    static constexpr std::size_t kBlock = 1 << 16;
    TByteStream &FStream;
    std::string FBuffer;
};

template <class T>
std::string BytesOf(const T &value)
{
    return {reinterpret_cast<const char *>(&value), sizeof value};
}

// Worked out once per column and used for its description and for its values in each record. Width
// stays 0 for columns that are not text.
struct TStoredColumn {
    std::uint16_t Code, Size;
    int Width; // of a text, in bytes
};

TStoredColumn StoredColumn(const TFieldDef &def)
{
    const TStoredType *type = FindStoredType(def.Type);
    if (!type)
        RaiseDatabaseError("Поле \"%1\" нельзя сохранить в файле.", def.Name);
    TStoredColumn column{type->Code, type->Size, 0};
    if (IsTextField(def.Type)) {
        const int unit = type->Code == kWideText ? 2 : 1;
        // Size counts characters and Width counts bytes: wide text of size 100 gets 200. Without a
        // size the column gets the largest width that a two-byte length can tell, 65535 bytes, or
        // 65534 for wide text so that no character is halved.
        column.Width =
            def.Size > 0 ? std::min(def.Size, kLongestText / unit) * unit : kLongestText / unit * unit;
        if (column.Width > kLongestShortText)
            column.Size = kLongTextPrefix;
    }
    return column;
}

void PutField(TPacketWriter &writer, const TFieldDef &def, const TStoredColumn &column)
{
    writer.PutName(ToAnsi(def.Name));
    writer.Put<std::uint16_t>(column.Size);
    writer.Put<std::uint16_t>(column.Code);
    writer.Put<std::uint16_t>(def.Attributes);
    const std::string subType = FindStoredType(def.Type)->SubType;
    // This count has to match the two conditions below, or a reader would lose its place in the
    // fields that follow.
    writer.Put<std::uint16_t>(static_cast<std::uint16_t>((column.Width > 0) + !subType.empty()));
    if (column.Width > 0)
        writer.PutProperty({"WIDTH", 2, kUnsigned, BytesOf(static_cast<std::uint16_t>(column.Width))});
    // The closing zero byte belongs to the data and is counted in its length.
    if (!subType.empty())
        writer.PutProperty({"SUBTYPE", 2, kText, subType + '\0'});
}

// The next number and the change log have members of their own in the packet and become properties
// only here. They are added to a copy, so the caller's packet stays as it was.
void PutProperties(TPacketWriter &writer, const TDataPacket &packet)
{
    auto properties = packet.Properties;
    if (packet.AutoIncValue > 0)
        properties.push_back({"AUTOINCVALUE", 4, kInteger, BytesOf(packet.AutoIncValue)});
    if (!packet.ChangeLog.empty()) {
        TDataPacketProperty log{"CHANGE_LOG", 4, kUnsigned | kArray, {}};
        for (const TDataPacketChange &change : packet.ChangeLog)
            log.Data += BytesOf(change.Record) + BytesOf(change.Original) + BytesOf(change.Status);
        properties.push_back(std::move(log));
    }
    writer.Put<std::uint16_t>(static_cast<std::uint16_t>(properties.size()));
    for (const TDataPacketProperty &property : properties)
        writer.PutProperty(property);
}

void PutText(TPacketWriter &writer, const TStoredColumn &column, const QString &value)
{
    if (column.Code == kWideText) {
        // The cut is made in characters but the prefix counts bytes: with Width 20, a value of 15
        // characters is cut to 10 and gets the length 20.
        const qsizetype length = std::min<qsizetype>(value.size(), column.Width / 2);
        writer.PutLength(column.Size, static_cast<std::size_t>(length) * 2);
        writer.Write(value.constData(), static_cast<std::size_t>(length) * 2);
        return;
    }
    const std::string text = ToAnsi(QStringView(value).left(column.Width));
    writer.PutLength(column.Size, text.size());
    writer.Write(text.data(), text.size());
}

void PutValue(TPacketWriter &writer, const TStoredColumn &column, const QVariant &value)
{
    switch (column.Code) {
    case kText:
    case kWideText:
        PutText(writer, column, value.toString());
        break;
    case kBytes: {
        const QByteArray bytes = value.toByteArray();
        writer.PutLength(column.Size, static_cast<std::size_t>(bytes.size()));
        writer.Write(bytes.constData(), static_cast<std::size_t>(bytes.size()));
        break;
    }
    case kFloat:
        writer.Put<double>(value.toDouble());
        break;
    case kDate:
        // TDateTime counts from 1899-12-30 as day 0, the file from year 1. So 1900-01-01, which is
        // 2, is stored as 693596.
        writer.Put<std::int32_t>(static_cast<std::int32_t>(value.toDouble() + kFirstDay));
        break;
    case kTime:
        writer.Put<std::int32_t>(static_cast<std::int32_t>(DateTimeToMs(value.toDouble())));
        break;
    case kDateTime:
        // Milliseconds from the same starting point as kDate. They run to about 6e13 for day 0,
        // too many for 32 bits, but a double still holds such whole numbers exactly.
        writer.Put<double>(static_cast<double>(DateTimeToMs(value.toDouble()) + kFirstDay * kMsPerDay));
        break;
    default: { // the low bytes of a little-endian integer are the shorter integer
        const qlonglong number = value.toLongLong();
        writer.Write(&number, column.Size);
    }
    }
}

// Needs a value, null or not, for each column. The flags take two bits per column with the first
// column lowest: if the second and fifth of five columns are null, the two bytes are 0x04 and
// 0x01.
void PutRecord(TPacketWriter &writer, const std::vector<TStoredColumn> &columns,
               const TDataPacketRecord &record)
{
    writer.Put<std::uint8_t>(record.Status);
    for (std::size_t i = 0; i < columns.size(); i += kFieldsPerNullByte) {
        unsigned nulls = 0;
        for (std::size_t j = i; j < std::min(i + kFieldsPerNullByte, columns.size()); ++j)
            nulls |= (record.Values[j].isValid() ? kValueFollows : kNull) << (j - i) * 2;
        writer.Put<std::uint8_t>(static_cast<std::uint8_t>(nulls));
    }
    for (std::size_t i = 0; i < columns.size(); ++i) {
        // A null leaves no bytes here, so the flags alone tell a reader which values follow.
        if (record.Values[i].isValid())
            PutValue(writer, columns[i], record.Values[i]);
    }
}

} // namespace

void WriteDataPacket(TByteStream &stream, const TDataPacket &packet)
{
    std::vector<TStoredColumn> columns;
    TMemoryStream head;
    TPacketWriter headWriter(head);
    for (const TFieldDef &def : packet.Fields) {
        columns.push_back(StoredColumn(def));
        PutField(headWriter, def, columns.back());
    }
    PutProperties(headWriter, packet);
    headWriter.Flush();

    TPacketWriter writer(stream);
    writer.Write(kSignature.data(), kSignature.size());
    writer.Put<std::uint32_t>(kVersion);
    writer.Put<std::uint32_t>(kHeaderSize);
    writer.Put<std::uint16_t>(static_cast<std::uint16_t>(columns.size()));
    writer.Put<std::uint32_t>(static_cast<std::uint32_t>(packet.Records.size()));
    writer.Put<std::uint32_t>(kHeaderMark);
    // The fixed values take 4 + 4 + 4 + 2 + 4 + 4 + 2 = 24 bytes, which is kHeaderSize. With the
    // descriptions added, this is the distance from the signature to the first record.
    writer.Put<std::uint16_t>(static_cast<std::uint16_t>(kHeaderSize + head.Size()));
    writer.Write(head.Bytes().data(), head.Bytes().size());
    for (const TDataPacketRecord &record : packet.Records)
        PutRecord(writer, columns, record);
    writer.Flush();
}
