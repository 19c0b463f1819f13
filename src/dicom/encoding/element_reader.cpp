/*
 * Reads elements from a DICOM stream into typed values, recursing through sequences. For an
 * element, readVRHeader settles the tag, VR and length and leaves the stream at the value, then
 * readVRData reads it as fragments, a sequence or plain values. ReadSequence calls ReadItem, which
 * runs the same pair on the elements inside. Both return false for an element the caller should
 * drop. The loops go by the stream position, so an early exit must leave it at a usable place.
 */
#include "dicom/element.h"
#include "dicom/element_list.h"
#include "dicom/encoding/dicom_stream.h"
#include "dicom/encoding/value_text.h"
#include "dicom/encoding/wire_format.h"
#include "dicom/pixel_data.h"
#include "imaging/frame.h"
#include "platform/errors.h"
#include "platform/text/byte_text.h"

#include <algorithm>
#include <cstring>

namespace {

// The bytes of one value; short ones need no allocation.
class TValueBytes {
public:
    TValueBytes(TDicomStream &stream, std::uint32_t length) : FSize(length)
    {
        if (length <= sizeof FShort)
            stream.ReadExactly(FShort, length);
        else
            FLong = stream.ReadBuffer(length);
    }
    const char *Data() const { return FLong.Empty() ? FShort : reinterpret_cast<const char *>(FLong.Data()); }
    std::string_view Text() const { return {Data(), FSize}; }

private:
    char FShort[256];
    TByteBuffer FLong;
    std::size_t FSize;
};

// TWire gives the size in the stream and TValue the sign: the bytes FF FF read as uint16_t become
// 65535 in an int32_t and -1 in an int16_t. Bytes behind the last whole number are ignored.
template <class TWire, class TValue>
std::vector<TValue> Numbers(const TDicomStream &stream, std::string_view bytes)
{
    std::vector<TValue> values(bytes.size() / sizeof(TWire));
    for (std::size_t i = 0; i < values.size(); ++i) {
        TWire wire;
        std::memcpy(&wire, bytes.data() + i * sizeof wire, sizeof wire);
        values[i] = static_cast<TValue>(stream.Ordered(wire));
    }
    return values;
}

// A tag is two 16-bit numbers, each in the stream's byte order, so it cannot be read as one 32-bit
// number: little endian 28 00 10 00 gives 0x00280010.
std::vector<std::int32_t> Tags(const TDicomStream &stream, std::string_view bytes)
{
    const auto halves = Numbers<std::uint16_t, std::uint32_t>(stream, bytes);
    std::vector<std::int32_t> tags(halves.size() / 2);
    for (std::size_t i = 0; i < tags.size(); ++i)
        tags[i] = static_cast<std::int32_t>(halves[2 * i] << 16 | halves[2 * i + 1]);
    return tags;
}

// A separator that stands first or right behind another one belongs to the next value.
template <class TConvert>
auto SplitValues(std::string_view text, char separator, TConvert convert)
{
    // Empty text still gives one value, convert(""). With '-' as separator, "19950312-" gives
    // "19950312" and an empty second part, and "A--B" gives "A" and "-B".
    std::vector<decltype(convert(text))> values;
    values.reserve(std::ranges::count(text, separator) + 1);
    std::size_t start = 0;
    for (std::size_t i = text.find(separator); i != std::string_view::npos; i = text.find(separator, i + 1)) {
        if (i == 0 || text[i - 1] == separator)
            continue;
        values.push_back(convert(text.substr(start, i - start)));
        start = i + 1;
    }
    values.push_back(convert(text.substr(start)));
    return values;
}

// One date, the two ends of a range, or dates without anything between them.
std::vector<TDateTime> Dates(std::string_view text)
{
    constexpr std::size_t dateLength = 8;
    const std::string_view trimmed = TrimControlChars(text);
    const auto date = [](std::string_view value) { return DicomStrToDate(value).value_or(0); };
    if (trimmed.empty())
        return {};
    if (trimmed.size() % dateLength != 0) {
        if (const auto single = DicomStrToDate(trimmed)) // "1995-03-12" is no range
            return {*single};
        auto values = SplitValues(trimmed, '-', date);
        if (values.size() > 1 && trimmed.ends_with('-'))
            values.back() = NowDateTime(); // a range without an end reaches to today
        return values;
    }
    std::vector<TDateTime> values;
    for (std::size_t i = 0; i < trimmed.size(); i += dateLength)
        values.push_back(date(trimmed.substr(i, dateLength)));
    return values;
}

std::unique_ptr<TDicomAttributes> ReadItem(TDicomStream &stream)
{
    auto item = std::make_unique<TDicomAttributes>();
    const std::int64_t length = stream.ReadInt32();
    // An undefined length is the largest 32-bit number, so the minimum normally turns it into the
    // rest of the stream, and the delimiter ends the item.
    const std::int64_t end = stream.Position() + std::min(length, stream.BytesLeft());
    while (stream.Position() < end) {
        const std::int64_t start = stream.Position();
        auto element = std::make_unique<TDicomAttribute>(item.get());
        std::uint32_t valueLength = 0;
        const bool wanted = element->readVRHeader(stream, valueLength);
        if (element->Group() == ItemGroup) {
            if (element->Tag() != ItemDelimiterTag)
                stream.SetPosition(start); // the delimiter is missing; the sequence goes on here
            break;
        }
        // A header that runs over the item's end, or one that SkipRest cut off, is dropped and the
        // stream put back to that end.
        if (stream.Position() > end) {
            stream.SetPosition(end);
            break;
        }
        if (wanted && element->readVRData(stream, valueLength) && element->Element() != 0)
            item->Add(std::move(element));
    }
    return item;
}

// The VR of an element that comes without one.
std::uint8_t ImpliedVR(const TDDictEntry &entry, std::uint32_t tag, const TDicomStream &stream)
{
    const std::uint32_t element = tag & 0xFFFF;
    if (element == 0)
        return vrUL;
    if (entry.VR == vrUS_SS && stream.SignedPixels)
        return vrSS;
    // Private creators have an odd group and elements 10 to FF, such as (0009,0010); LO is used
    // only where the dictionary knows no VR.
    const bool isPrivateCreator = (tag >> 16) % 2 != 0 && element >= 0x10 && element <= 0xFF;
    return entry.VR == vrUnknown && isPrivateCreator ? std::uint8_t{vrLO} : entry.VR;
}

// A header that the end of the data cuts off.
bool SkipRest(TDicomStream &stream)
{
    // Standing at the end of the data stops the loops in ReadItem and ReadSequence.
    stream.SetPosition(stream.Position() + stream.BytesLeft());
    return false;
}

[[noreturn]] void RaiseWithTag(const char *prefix, const TDicomAttribute &element)
{
    RaiseAgain<EDataError>(prefix, ", when read" + element.TagText());
}

} // namespace

// Reads a header of 8 bytes, or 12 for the VRs with a long one. True means that the stream stands
// at a value of the given length; false means that there is no value to read, because it is an
// item tag, was cut off, or was skipped.
bool TDicomAttribute::readVRHeader(TDicomStream &stream, std::uint32_t &length)
{
    length = 0;
    if (stream.BytesLeft() < ShortHeaderLength)
        return SkipRest(stream);
    std::uint8_t head[ShortHeaderLength];
    stream.ReadExactly(head, sizeof head);
    const auto number16 = [&](int at) {
        return stream.Ordered(static_cast<std::uint16_t>(head[at] | head[at + 1] << 8));
    };
    const auto number32 = [&](int at) {
        std::uint32_t value;
        std::memcpy(&value, head + at, sizeof value);
        return stream.Ordered(value);
    };

    FGroup = number16(0);
    FElement = number16(2);
    FDict = &DicomDictionary().GetItemByGroupElement(Tag());
    if (FGroup == ItemGroup)
        return false; // items and delimiters have a length, but no value of their own

    std::uint8_t vr = ImpliedVR(*FDict, Tag(), stream);
    // Some programs leave the letters out of the meta information too.
    const bool lacksVR = FGroup == 0x0002 && head[5] < 'A';
    // Without letters, head[5] is the second byte of a little endian 32-bit length: 26 is 1A 00 00
    // 00, so it is below 'A', as it is for lengths under 16640.
    if (lacksVR || HasImplicitVR(stream.TransferSyntax, FGroup)) {
        length = number32(4);
    } else {
        const std::string_view letters(reinterpret_cast<const char *>(head + 4), sizeof FWireVR);
        const std::uint8_t sent = VRCodeOfName(letters);
        length = number16(6);
        if (HasLongHeader(sent)) {
            if (stream.BytesLeft() < LongHeaderLength - ShortHeaderLength)
                return SkipRest(stream);
            length = stream.ReadInt32();
        }
        // Two capital letters that are not a known VR are kept in FWireVR, so that the writer can
        // send them again; the value itself is read by the dictionary's VR.
        if (sent != vrUnknown)
            vr = sent;
        else if (std::ranges::all_of(letters, [](char c) { return c >= 'A' && c <= 'Z'; }))
            std::ranges::copy(letters, FWireVR);
    }
    SetVR(IsPixelData() && !HasLongHeader(vr) ? std::uint8_t{vrOW} : vr);
    const int size = VRValueSize(FVRCode);
    // A length that is no multiple of the value size, such as 3 for 2-byte numbers, cannot be
    // split into values, so the whole value is skipped.
    if (size == 0 || length == UndefinedLength || length % size == 0)
        return true;
    stream.skipBytes(length);
    return false;
}

bool TDicomAttribute::readVRData(TDicomStream &stream, std::uint32_t length)
{
    // The content of UN is implicit little endian in every syntax (PS3.5 6.2.2).
    const bool sentAsUN = std::string_view(FWireVR, sizeof FWireVR) == "UN";
    // With the letters gone, the writer goes by the VR from the dictionary.
    if (sentAsUN)
        std::ranges::fill(FWireVR, '\0');
    if (length == 0)
        return true;
    // Under UN an undefined length means a sequence, even where the dictionary says OB or OW;
    // pixel data alone is still taken as fragments.
    const bool fragments =
        IsPixelData() || (!sentAsUN && (FVRCode == vrOB || FVRCode == vrOW_OB || FVRCode == vrOW));
    const TSyntaxScope scope(stream, sentAsUN && !IsPixelData() ? tsImplicitLittle : stream.TransferSyntax);

    if (length == UndefinedLength && fragments) {
        try {
            ReadFragmentItems(*this, stream);
        } catch (const std::exception &) {
            RaiseWithTag("ReadSQofOB_OW:", *this);
        }
        return GetCount() > 0 || IsCutOff;
    }
    if (length == UndefinedLength) {
        std::ranges::fill(FWireVR, '\0');
        SetVR(vrSQ);
    }
    // No tag is added here: an inner value that fails has already put its own into the message.
    if (FDataType == ddtAttributes) {
        ReadSequence(stream, length);
        return true;
    }
    try {
        ReadValues(stream, length);
    } catch (const std::exception &) {
        RaiseWithTag("Read Data Error:", *this);
    }
    return true;
}

void TDicomAttribute::ReadValues(TDicomStream &stream, std::uint32_t length)
{
    if (FDataType == ddtOBStream || FDataType == ddtImage) {
        ReadOBData(*this, stream, length);
        return;
    }
    const TValueBytes value(stream, length);
    const std::string_view bytes = value.Text();
    switch (FVRCode) {
    case vrUL:
    case vrSL:
        FValues = Numbers<std::uint32_t, std::int32_t>(stream, bytes);
        break;
    case vrUS:
    case vrUS_SS:
        FValues = Numbers<std::uint16_t, std::int32_t>(stream, bytes);
        break;
    case vrAT:
        FValues = Tags(stream, bytes);
        break;
    case vrSS:
        FValues = Numbers<std::uint16_t, std::int16_t>(stream, bytes);
        break;
    case vrFL:
        FValues = Numbers<float, float>(stream, bytes);
        break;
    case vrFD:
        FValues = Numbers<double, double>(stream, bytes);
        break;
    default:
        ReadText(bytes);
    }
    // ImpliedVR consults this flag for later elements that may be US or SS, so it has to be set as
    // soon as the value is read.
    if (Tag() == 0x00280103)
        stream.SignedPixels = GetAsInteger() != 0;
}

void TDicomAttribute::ReadText(std::string_view bytes)
{
    const std::string_view text = bytes.substr(0, bytes.find('\0'));
    switch (FVRCode) {
    case vrDA:
        FValues = Dates(text);
        break;
    case vrTM:
        FValues = SplitValues(text, '\\', [](auto value) { return DicomStrToTime(value).value_or(0); });
        break;
    case vrDT:
        FValues = SplitValues(text, '\\', [](auto value) { return DicomStrToDateTime(value).value_or(0); });
        break;
    case vrIS:
        FValues = SplitValues(text, '\\', [](auto value) { return DicomStrToInt(value).value_or(0); });
        break;
    case vrDS:
        FValues = SplitValues(text, '\\', [](auto value) { return DicomStrToFloat(value); });
        break;
    default:
        if (FVRCode == vrST || FVRCode == vrLT || FVRCode == vrUT) // a backslash in these is one
            FValues = std::vector{std::string(text)};
        else
            FValues = SplitValues(text, '\\', [](auto value) { return std::string(value); });
        if (bytes.size() - text.size() <= 1) // padding; more zeros may be binary data of another maker
            return;
    }
    // Dates, times and numbers in text form keep their bytes, and DicomText returns these first,
    // so an untouched "1.50" is not written back as "1.5".
    FSource = bytes;
}

void TDicomAttribute::ReadSequence(TDicomStream &stream, std::uint32_t length)
{
    const TNestedScope nested(stream);
    // A length beyond the end of the data is handled like an undefined one: the items run until a
    // delimiter, a foreign tag or the end.
    const bool defined = length != UndefinedLength && length <= stream.BytesLeft();
    const std::int64_t end = stream.Position() + (defined ? length : stream.BytesLeft());
    bool hasContent = false;
    // With a known length, a tag other than ItemTag is passed over, and the search goes on four
    // bytes at a time until fewer than 8 remain.
    while (end - stream.Position() >= ItemHeaderLength) {
        const std::uint32_t tag = stream.ReadTag();
        if (tag == ItemTag) {
            // This is |= and not ||, since || would stop reading items once one had content.
            hasContent |= AddItem(ReadItem(stream)).GetCount() > 0;
        } else if (!defined) {
            if (tag == SequenceDelimiterTag)
                stream.skipBytes(4);
            else
                stream.SetPosition(stream.Position() - 4); // the delimiter is missing
            break;
        }
    }
    if (defined && stream.Position() < end)
        stream.SetPosition(end);
    if (!hasContent)
        Clear(); // an empty item stands for an empty sequence
}
