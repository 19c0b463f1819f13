/*
 * Writes elements to a stream and works out beforehand how long they will be. Write sends the
 * header from writeVRHeader, which announces the length GetDataLen computes, then the value from
 * writeVRData, and goes back to correct the header when the value came out at another length.
 * GetDataLen, HeaderLength and the writing methods must therefore agree on padding, UN and
 * delimiters. Sequences recurse through WriteSequence, which corrects an item's length in the same
 * way.
 */
#include "dicom/element.h"
#include "dicom/element_list.h"
#include "dicom/encoding/dicom_stream.h"
#include "dicom/encoding/value_text.h"
#include "dicom/encoding/wire_format.h"
#include "dicom/pixel_data.h"
#include "imaging/frame.h"
#include "platform/errors.h"

namespace {

// The largest even number that fits a 16-bit length field.
constexpr std::uint64_t MaxShortLength = 0xFFFE;

constexpr std::uint64_t Even(std::uint64_t length)
{
    return length + (length & 1);
}

template <class TWire, class TValue>
void WriteNumbers(TDicomStream &stream, const std::vector<TValue> &values)
{
    std::vector<TWire> wire(values.size());
    for (std::size_t i = 0; i < values.size(); ++i)
        wire[i] = stream.Ordered(static_cast<TWire>(values[i]));
    stream.Stream().Write(wire.data(), wire.size() * sizeof(TWire));
}

void WriteTags(TDicomStream &stream, const std::vector<std::int32_t> &values)
{
    for (const std::int32_t tag : values)
        stream.WriteTag(static_cast<std::uint32_t>(tag));
}

template <class TBuffers>
std::uint64_t FragmentsLength(const TBuffers &buffers)
{
    std::uint64_t length = ItemHeaderLength; // the delimiter
    // Buffers of 5 and 8 bytes give 8 + (8 + 6) + (8 + 8) = 38.
    for (const auto &buffer : buffers)
        length += ItemHeaderLength + Even(buffer->Size());
    return length;
}

} // namespace

bool TDicomAttribute::IsEncapsulated(int syntax) const
{
    // Images depend on the syntax, while other byte streams count as fragments in any syntax once
    // they hold more than one buffer.
    return FDataType == ddtImage ? !Frames().empty() && !IsNativeSyntax(syntax)
                                 : FDataType == ddtOBStream && GetCount() > 1;
}

// A value too long for the 16-bit length of its VR goes out as UN (PS3.5 6.2.2).
bool TDicomAttribute::IsSentAsUN(int syntax, std::uint64_t length) const
{
    return length > MaxShortLength && !HasLongHeader(FVRCode) && !FWireVR[0]
           && !HasImplicitVR(syntax, FGroup);
}

int TDicomAttribute::HeaderLength(int syntax, std::uint64_t length) const
{
    // Letters kept in FWireVR go out with a long header whatever the length. A text of 70000 bytes
    // in a VR with a short header also gets the long one, because it is sent as UN; in implicit
    // syntaxes the header stays short.
    const bool isLong = HasLongHeader(FVRCode) || FWireVR[0] || length > MaxShortLength;
    return isLong && !HasImplicitVR(syntax, FGroup) ? LongHeaderLength : ShortHeaderLength;
}

int TDicomAttribute::GetHeaderLen(int syntax) const
{
    // For VRs with a long header the size does not depend on the length, so 0 saves computing it,
    // which for a sequence would walk through its items.
    return HeaderLength(syntax, HasLongHeader(FVRCode) ? 0 : GetDataLen(syntax));
}

std::uint64_t TDicomAttribute::GetLen(int syntax) const
{
    const std::uint64_t length = GetDataLen(syntax);
    return HeaderLength(syntax, length) + length;
}

std::uint64_t TDicomAttribute::GetDataLen(int syntax) const
{
    const auto count = static_cast<std::uint64_t>(GetCount());
    if (FDataType == ddtAttributes) {
        // WriteSequence writes an empty sequence as one empty item, so it counts 8 bytes and not
        // 0.
        std::uint64_t length = count == 0 ? ItemHeaderLength : 0;
        for (const auto &item : Values<std::unique_ptr<TDicomAttributes>>())
            length += ItemHeaderLength + item->GetDatalen(syntax);
        return length;
    }
    if (count == 0)
        return 0;
    if (FDataType == ddtOBStream) {
        const auto &buffers = Values<std::unique_ptr<TOBStream>>();
        return count == 1 ? Even(buffers[0]->Size()) : FragmentsLength(buffers);
    }
    if (FDataType == ddtImage) {
        std::uint64_t length = 0;
        for (const auto &frame : Frames())
            length += IsEncapsulated(syntax) ? ItemHeaderLength + 4 + Even(frame->Len()) : frame->Len();
        // One frame of 1001 bytes gives 8 + 4 + 1002 + 16 = 1030 when encapsulated. Frames may be
        // encoded anew while they are written, so for pixels this is only a forecast.
        return IsEncapsulated(syntax) ? length + 2 * ItemHeaderLength : Even(length);
    }
    if (const int size = VRValueSize(FVRCode))
        return count * size;
    return Even(FSource.empty() ? DicomText().size() : FSource.size());
}

std::string TDicomAttribute::DicomText() const
{
    // Whoever changes a value has to clear FSource, or the old bytes go out again.
    if (!FSource.empty())
        return FSource;
    const int count = GetCount();
    std::string text;
    for (int i = 0; i < count; ++i) {
        // Dates are joined by a dash because the reader takes two of them as the ends of a range.
        if (i > 0)
            text += FVRCode == vrDA ? '-' : '\\';
        switch (FVRCode) {
        case vrDA:
            text += DicomDateToStr(GetAsDatetime(i));
            break;
        case vrTM:
            text += DicomTimeToStr(GetAsDatetime(i));
            break;
        case vrDT:
            text += DicomDateTimeToStr(GetAsDatetime(i));
            break;
        case vrIS:
            text += std::to_string(GetAsInteger(i));
            break;
        case vrDS:
            text += DicomFloatToStr(GetAsFloat(i));
            break;
        default:
            text += Values<std::string>()[i];
        }
    }
    return text;
}

std::uint32_t TDicomAttribute::writeVRHeader(TDicomStream &stream) const
{
    // An empty sequence keeps a definite length even with UseUndefineLength, since WriteSequence
    // then writes no delimiter.
    const bool open = IsEncapsulated(stream.TransferSyntax)
                      || (FDataType == ddtAttributes && stream.UseUndefineLength && GetCount() > 0);
    const std::uint32_t length = open ? UndefinedLength : CheckedLength(GetDataLen(stream.TransferSyntax));
    rewriteVRHeader(stream, length);
    return length;
}

void TDicomAttribute::rewriteVRHeader(TDicomStream &stream, std::uint32_t length) const
{
    stream.WriteInt16(FGroup);
    stream.WriteInt16(FElement);
    if (HasImplicitVR(stream.TransferSyntax, FGroup)) {
        stream.WriteInt32(length);
        return;
    }
    std::string_view letters = VR().substr(0, 2);
    // The order matters: kept letters win over the rest, and UN over OB.
    if (FWireVR[0])
        letters = {FWireVR, sizeof FWireVR};
    else if (FVRCode == vrUnknown || IsSentAsUN(stream.TransferSyntax, length))
        letters = "UN";
    else if (IsEncapsulated(stream.TransferSyntax))
        letters = "OB";
    stream.WriteString(letters);
    if (HeaderLength(stream.TransferSyntax, length) == LongHeaderLength) {
        stream.WriteInt16(0);
        stream.WriteInt32(length);
    } else {
        // The cast loses nothing, as HeaderLength picks this branch only for lengths up to 0xFFFE.
        stream.WriteInt16(static_cast<std::uint16_t>(length));
    }
}

void TDicomAttribute::writeVRData(TDicomStream &stream)
{
    if (FDataType == ddtAttributes) {
        WriteSequence(stream);
        return;
    }
    if (GetCount() == 0) {
        // Only the object's own pixels in a compressed syntax are refused; an icon inside a
        // sequence or a native syntax may go without data.
        if (IsPixelData() && stream.Depth == 0 && !IsNativeSyntax(stream.TransferSyntax))
            throw EDataError("В файле нет данных изображения: возможно, он обрывается.");
        return;
    }
    if (FDataType == ddtImage || IsEncapsulated(stream.TransferSyntax)) {
        WriteFragments(*this, stream);
        return;
    }
    if (FDataType == ddtOBStream) {
        WriteOBValue(*this, stream, 0, false);
        return;
    }
    // UN content is little endian, so a value that turns into UN must leave big endian order; the
    // header before it has already been written in the stream's own syntax.
    const bool asUN =
        stream.BigEndian() && IsSentAsUN(stream.TransferSyntax, GetDataLen(stream.TransferSyntax));
    const TSyntaxScope scope(stream, asUN ? tsExplicitLittle : stream.TransferSyntax);
    switch (FVRCode) {
    case vrUL:
    case vrSL:
        WriteNumbers<std::uint32_t>(stream, Values<std::int32_t>());
        break;
    case vrUS:
    case vrUS_SS:
        WriteNumbers<std::uint16_t>(stream, Values<std::int32_t>());
        break;
    case vrSS:
        WriteNumbers<std::uint16_t>(stream, Values<std::int16_t>());
        break;
    case vrAT:
        WriteTags(stream, Values<std::int32_t>());
        break;
    case vrFL:
        WriteNumbers<float>(stream, Values<float>());
        break;
    case vrFD:
        WriteNumbers<double>(stream, Values<double>());
        break;
    default:
        std::string text = DicomText();
        // Brings the text to the even length that GetDataLen announced; a UI is padded with a
        // zero, other texts with a blank.
        if (text.size() % 2 != 0)
            text += FVRCode == vrUI ? '\0' : ' ';
        stream.WriteString(text);
    }
}

void TDicomAttribute::WriteSequence(TDicomStream &stream)
{
    if (GetCount() == 0) {
        stream.WriteItemHeader(ItemTag, 0);
        return;
    }
    const TNestedScope nested(stream);
    for (const auto &item : Values<std::unique_ptr<TDicomAttributes>>()) {
        // Taken before the item is written, because writing can change the size of its pixels.
        const std::uint64_t expected = item->GetDatalen(stream.TransferSyntax);
        const std::int64_t start = stream.Position();
        stream.WriteItemHeader(ItemTag, stream.UseUndefineLength ? UndefinedLength : CheckedLength(expected));
        item->Write(stream);
        const std::int64_t end = stream.Position();
        const auto written = static_cast<std::uint64_t>(end - start - ItemHeaderLength);
        if (stream.UseUndefineLength) {
            stream.WriteItemHeader(ItemDelimiterTag, 0);
        } else if (written != expected) { // pixels in an item were encoded anew
            stream.SetPosition(start);
            stream.WriteItemHeader(ItemTag, CheckedLength(written));
            stream.SetPosition(end);
        }
    }
    if (stream.UseUndefineLength)
        stream.WriteItemHeader(SequenceDelimiterTag, 0);
}

void TDicomAttribute::Write(TDicomStream &stream)
{
    const std::int64_t start = stream.Position();
    const std::uint32_t announced = writeVRHeader(stream);
    const std::int64_t valueStart = stream.Position();
    writeVRData(stream);
    const std::int64_t end = stream.Position();
    const std::int64_t written = end - valueStart;
    if (announced == UndefinedLength || written == announced || IsPixelData())
        return; // the pixel writer sees to its own header
    // The new header has to take as many bytes as the first, because the value already follows it.
    stream.SetPosition(start);
    rewriteVRHeader(stream, CheckedLength(written));
    stream.SetPosition(end);
}
