/*
 * Reads the XML form of a client dataset into a packet, in one pass driven by the parser's tokens.
 * FIELD elements set up the columns and ROW elements are converted by them, so the fields have to
 * come before the rows. A row carries its values as attributes, and the attribute names are kept
 * beside the fields in the same order to look them up. Broken XML, unknown column types and
 * unreadable dates or times raise.
 */
#include "database/data_packet.h"

#include "database/database_error.h"
#include "platform/date_time.h"
#include "platform/errors.h"
#include "platform/files/byte_stream.h"
#include "platform/text/code_page.h"

#include <QXmlStreamReader>

#include <algorithm>
#include <array>

namespace {

// Fed in blocks, so that the text of a large file never lies in memory whole.
class TXmlPacketReader {
public:
    explicit TXmlPacketReader(TByteStream &stream) : FStream(stream) {}

    TDataPacket Read()
    {
        // The parser starts empty and reports a premature end each time its data run out, which
        // here is the call for another block. Only when the stream has no more does the loop stop,
        // and the error then stands for the check below.
        while (!FXml.atEnd()) {
            const auto token = FXml.readNext();
            // This token comes before any element, so the flag is settled before Text needs it.
            // Without a declaration the encoding is empty and the flag stays false.
            if (token == QXmlStreamReader::StartDocument)
                FIsUnicode = FXml.documentEncoding().compare(u"utf-8", Qt::CaseInsensitive) == 0;
            else if (token == QXmlStreamReader::StartElement)
                ReadElement();
            else if (FXml.error() == QXmlStreamReader::PrematureEndOfDocumentError && !Feed())
                break;
        }
        if (FXml.hasError())
            RaiseDamagedPacket(FXml.errorString());
        // The packet is moved out, so a reader serves for one Read.
        return std::move(FPacket);
    }

private:
    bool Feed()
    {
        std::array<char, 1 << 16> block;
        const std::size_t size = FStream.Read(block.data(), block.size());
        FXml.addData(QByteArray(block.data(), static_cast<qsizetype>(size)));
        return size > 0;
    }

    void ReadElement()
    {
        const auto name = FXml.name();
        // Only the first element has to be the root. Later ones are told apart by name at whatever
        // depth they stand, and unknown names are passed over.
        if (!FHasRoot && name != u"DATAPACKET")
            RaiseDatabaseError<EDataError>("Файл не является клиентской таблицей.");
        FHasRoot = true;
        if (name == u"FIELD")
            ReadField();
        else if (name == u"PARAMS")
            ReadParameters();
        else if (name == u"ROW")
            ReadRow();
    }

    void ReadField()
    {
        const auto attributes = FXml.attributes();
        const auto isSet = [&](const char *name) {
            return attributes.value(QLatin1String(name)).compare(u"true", Qt::CaseInsensitive) == 0;
        };
        const QString typeName = attributes.value("fieldtype").toString();
        const TStoredType *type =
            FindStoredType(typeName, attributes.value("SUBTYPE").toString().toStdString());
        if (!type)
            RaiseDatabaseError("Поля типа \"%1\" не поддерживаются.", typeName);
        TFieldDef def{Text(attributes.value("attrname")), type->Type};
        // WIDTH counts bytes and Size characters: 200 gives 100 for ftWideString and 200 for other
        // texts. A missing WIDTH gives 0, which ToFieldValue takes as no limit.
        if (IsTextField(def.Type))
            def.Size = attributes.value("WIDTH").toInt() / (def.Type == ftWideString ? 2 : 1);
        def.Attributes =
            static_cast<std::uint16_t>((isSet("hidden") ? faHidden : 0) | (isSet("readonly") ? faReadOnly : 0)
                                       | (isSet("required") ? faRequired : 0));
        // The name is kept as it stands in the XML, because rows use it in that form, while
        // def.Name went through Text. Both lists grow together, so one index serves both.
        FAttributeNames.append(attributes.value("attrname").toString());
        FPacket.Fields.push_back(std::move(def));
    }

    // CHANGE_LOG is a flat list in threes: "4 1 8" says that record 4 replaces record 1 with the
    // status rsModified. Missing attributes give an empty log and the number 0, which stands for
    // not stored.
    void ReadParameters()
    {
        const auto attributes = FXml.attributes();
        FPacket.AutoIncValue = attributes.value("AUTOINCVALUE").toUInt();
        const auto numbers = attributes.value("CHANGE_LOG").split(u' ', Qt::SkipEmptyParts);
        if (numbers.size() % 3)
            RaiseDamagedPacket("неверное свойство CHANGE_LOG");
        for (qsizetype i = 0; i < numbers.size(); i += 3)
            FPacket.ChangeLog.push_back(
                {numbers[i].toUInt(), numbers[i + 1].toUInt(), numbers[i + 2].toUInt()});
    }

    // A missing attribute is a null, while an empty one is converted by the column's type. A row
    // without RowState counts as unmodified.
    void ReadRow()
    {
        const auto attributes = FXml.attributes();
        TDataPacketRecord record;
        record.Status = static_cast<std::uint8_t>(attributes.value("RowState").toUInt());
        for (std::size_t i = 0; i < FPacket.Fields.size(); ++i) {
            const QString &name = FAttributeNames[static_cast<qsizetype>(i)];
            record.Values.push_back(attributes.hasAttribute(name)
                                        ? Value(FPacket.Fields[i], attributes.value(name))
                                        : QVariant());
        }
        FPacket.Records.push_back(std::move(record));
    }

    // Files without a declared encoding write the bytes of code page 1251 as if
    // they were character numbers.
    QString Text(QStringView text) const
    {
        // One character from 0x100 on shows that the text was not written as single bytes, and it
        // is then kept whole. Otherwise U+00C0, for example, is taken as the byte 0xC0, the
        // Cyrillic "А".
        const bool isBytes =
            !FIsUnicode && std::all_of(text.begin(), text.end(), [](QChar c) { return c.unicode() < 0x100; });
        return isBytes ? FromAnsi(text.toLatin1().toStdString()) : text.toString();
    }

    // Base64, dates and floating numbers skip Text. Memo columns take the default branch, and
    // ToFieldValue makes bytes of their text.
    QVariant Value(const TFieldDef &def, QStringView text) const
    {
        switch (def.Type) {
        case ftBlob:
            return QByteArray::fromBase64(text.toLatin1());
        case ftDate:
        case ftTime:
        case ftDateTime:
            return Moment(def, text);
        case ftFloat:
        case ftCurrency:
            return ToFieldValue(def, text.toString());
        default:
            return ToFieldValue(def, Text(text));
        }
    }

    // "20190903", "06:30:00000" (the seconds with their thousandths), or both with a "T" between.
    static QVariant Moment(const TFieldDef &def, QStringView text)
    {
        // Without a "T" both parts hold the whole text, and the column type decides which of them
        // is parsed.
        const qsizetype mark = text.indexOf(u'T');
        const QString date = (mark >= 0 ? text.left(mark) : text).toString();
        const QString time = (mark >= 0 ? text.mid(mark + 1) : text).toString();
        // Day 0 of TDateTime, so that a time alone comes out as a bare fraction of a day: 06:00:00
        // gives 0.25.
        QDateTime moment(QDate(1899, 12, 30), QTime(0, 0), Qt::UTC);
        if (def.Type != ftTime)
            moment.setDate(QDate::fromString(date, "yyyyMMdd"));
        if (def.Type == ftTime || mark >= 0) {
            // The form with thousandths has 11 characters and no point before them; the plain one
            // has 8.
            const QTime parsed = QTime::fromString(time, time.size() > 8 ? "hh:mm:sszzz" : "hh:mm:ss");
            if (!parsed.isValid())
                RaiseDamagedPacket("неверное время");
            moment.setTime(parsed);
        }
        if (!moment.isValid())
            RaiseDamagedPacket("неверная дата");
        return FromQDateTime(moment);
    }

    TByteStream &FStream;
    QXmlStreamReader FXml;
    bool FIsUnicode = false, FHasRoot = false;
    QStringList FAttributeNames;
    TDataPacket FPacket;
};

} // namespace

TDataPacket ReadXmlDataPacket(TByteStream &stream)
{
    return TXmlPacketReader(stream).Read();
}
