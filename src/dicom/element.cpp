/*
 * Holds the values of one data element and converts them on the way in and out. SetVR turns the VR
 * into a data type, and Clear then puts the matching kind of vector into FValues. That pairing
 * must hold at all times, because Values<T>() doesn't check which vector is there; methods
 * therefore test FDataType first. Value setters go through AllocValues to make room, and drop
 * FSource so that the old text isn't written back. Sequence items, byte buffers and frames are
 * owned through pointers and have their own ways in.
 */
#include "dicom/element.h"

#include "dicom/element_list.h"
#include "dicom/encoding/value_text.h"
#include "dicom/pixel_data.h"
#include "imaging/frame.h"
#include "platform/rounding.h"

#include <QFile>

#include <cstdio>
#include <stdexcept>

namespace {

TDicomDataType DataTypeOf(std::uint8_t vr, bool isPixelData)
{
    // The tag outweighs the VR: pixel data holds frames whether it came as OB or OW.
    if (isPixelData)
        return ddtImage;
    switch (vr) {
    case vrUnknown:
    case vrOB:
    case vrOW_OB:
    case vrOW:
        return ddtOBStream;
    case vrUL:
    case vrUS:
    case vrAT:
    case vrIS:
    case vrSL:
    case vrUS_SS:
        return ddtInteger;
    case vrSQ:
        return ddtAttributes;
    case vrDA:
    case vrDT:
        return ddtDatetime;
    case vrTM:
        return ddtTime;
    case vrDS:
    case vrFD:
        return ddtDouble;
    case vrSS:
        return ddtShortInt;
    case vrFL:
        return ddtSingle;
    default:
        return ddtString;
    }
}

// Icons are small, and nobody makes them anew: unlike the object's own frames they are copied.
void AssignItem(TDicomAttributes &target, const TDicomAttributes &source)
{
    // Must come first, since it creates the pixel element that the stored pixels go into.
    // Assigning an element leaves its frames empty.
    target.Assign(source);
    if (const TDicomAttribute *pixels = source.GetItem(0x7FE0, 0x0010))
        AssignStoredPixels(*target.GetItem(0x7FE0, 0x0010), *pixels);
}

} // namespace

// Until a reader sets the VR, the type is ddtString and FValues holds its first alternative, a
// vector of strings, so the two agree from the start.
TDicomAttribute::TDicomAttribute(TDicomAttributes *owner) : FParent(owner), FDict(&UnknownDictEntry()) {}

TDicomAttribute::TDicomAttribute(TDicomAttributes *owner, std::uint16_t group, std::uint16_t element)
    : FParent(owner),
      FDict(&DicomDictionary().GetItemByGroupAndElement(group, element)),
      FGroup(group),
      FElement(element)
{
    // Element 0000 is the length of its group and thus UL, even in groups that the dictionary
    // doesn't know. The tag must be set by now, as SetVR asks whether this is pixel data.
    SetVR(element == 0 ? std::uint8_t{vrUL} : FDict->VR);
}

TDicomAttribute::~TDicomAttribute() = default;

void TDicomAttribute::SetVR(std::uint8_t code)
{
    FVRCode = code;
    // Before Clear, which chooses the vector by this type.
    FDataType = DataTypeOf(code, IsPixelData());
    Clear();
}

int TDicomAttribute::GetCount() const
{
    return static_cast<int>(std::visit([](const auto &values) { return values.size(); }, FValues));
}

void TDicomAttribute::Clear()
{
    // Emptied values have no source text; a stale one would be written back in their place.
    FSource.clear();
    switch (FDataType) {
    case ddtString:
        FValues.emplace<std::vector<std::string>>();
        break;
    case ddtInteger:
        FValues.emplace<std::vector<std::int32_t>>();
        break;
    case ddtSingle:
        FValues.emplace<std::vector<float>>();
        break;
    case ddtShortInt:
        FValues.emplace<std::vector<std::int16_t>>();
        break;
    // Dates and times are doubles too, so only FDataType tells them from decimals.
    case ddtDouble:
    case ddtDatetime:
    case ddtTime:
        FValues.emplace<std::vector<double>>();
        break;
    case ddtAttributes:
        FValues.emplace<TItems>();
        break;
    case ddtOBStream:
        FValues.emplace<TBuffers>();
        break;
    case ddtImage:
        FValues.emplace<TFrames>();
        break;
    }
}

void TDicomAttribute::Assign(const TDicomAttribute &source)
{
    // SetVR below would otherwise drop the very values to be copied.
    if (&source == this)
        return;
    // The tag comes before SetVR, which needs it to recognise pixel data. The parent stays that of
    // the target.
    FGroup = source.FGroup;
    FElement = source.FElement;
    FDict = source.FDict;
    std::copy_n(source.FWireVR, std::size(FWireVR), FWireVR);
    SetVR(source.FVRCode);
    switch (FDataType) {
    case ddtImage:
        break;
    case ddtAttributes:
        // Items are copied in depth, so the two elements share none.
        for (const auto &item : source.Values<std::unique_ptr<TDicomAttributes>>())
            AssignItem(AddItem(), *item);
        break;
    case ddtOBStream:
        for (const auto &buffer : source.Values<std::unique_ptr<TOBStream>>())
            AddOBData(TByteBuffer::CopyOf(buffer->Span()));
        break;
    default:
        std::visit(
            [&](const auto &values) {
                // The visitor is compiled for each alternative, and vectors of unique pointers
                // can't be copied. Those types are handled in the cases above.
                if constexpr (std::is_copy_constructible_v<std::decay_t<decltype(values[0])>>)
                    FValues = values;
            },
            source.FValues);
        // The copy is then written with the same text as the original.
        FSource = source.FSource;
    }
}

bool TDicomAttribute::HasValue(int index) const
{
    // With two values, index 2 is merely missing, but -1 raises. With no values, -1 counts as
    // missing too.
    const int count = GetCount();
    if (index < 0 && count > 0)
        throw std::out_of_range("List index out of bounds (" + std::to_string(index) + ")");
    return index >= 0 && index < count;
}

int TDicomAttribute::GetAsInteger(int index) const
{
    if (!HasValue(index))
        return 0;
    switch (FDataType) {
    case ddtString:
        // Text that is no number reads as 0.
        return DicomStrToInt(Values<std::string>()[index]).value_or(0);
    case ddtInteger:
        return Values<std::int32_t>()[index];
    case ddtShortInt:
        return Values<std::int16_t>()[index];
    case ddtSingle:
        return TruncTo(Values<float>()[index]);
    case ddtDouble:
        return TruncTo(Values<double>()[index]);
    default:
        return 0;
    }
}

double TDicomAttribute::GetAsFloat(int index) const
{
    if (!HasValue(index))
        return 0;
    switch (FDataType) {
    case ddtString:
        return DicomStrToFloat(Values<std::string>()[index]);
    case ddtSingle:
        return Values<float>()[index];
    case ddtDouble:
        return Values<double>()[index];
    default:
        // Integers of 16 and 32 bits fit a double exactly. Types without a number come back as 0.
        return GetAsInteger(index);
    }
}

TDateTime TDicomAttribute::GetAsDatetime(int index) const
{
    // Decimals are stored as doubles as well, so the type is tested lest one pass for a date.
    return HasValue(index) && (FDataType == ddtDatetime || FDataType == ddtTime) ? Values<double>()[index]
                                                                                 : 0;
}

bool TDicomAttribute::AllocValues(int index)
{
    // Relies on the order of TDicomDataType: sequences, buffers and images come last. A new type
    // with plain values belongs before them.
    if (FDataType >= ddtAttributes)
        throw std::runtime_error("AnsiString can not assign to the tag");
    // Reached with a negative index on an empty element; the setters then do nothing. If there are
    // values, HasValue has already raised.
    if (!HasValue(index) && index < 0)
        return false;
    const auto enlarge = [&](auto &values) {
        // Gaps are filled with empty texts or zeros: setting index 3 of an element with one value
        // makes four, of which 1 and 2 are blank.
        if (index >= static_cast<int>(values.size()))
            values.resize(index + 1);
    };
    std::visit(enlarge, FValues);
    return true;
}

void TDicomAttribute::SetAsInteger(int index, int value)
{
    if (!AllocValues(index))
        return;
    switch (FDataType) {
    case ddtString:
        Values<std::string>()[index] = std::to_string(value);
        break;
    case ddtInteger:
        Values<std::int32_t>()[index] = value;
        break;
    case ddtShortInt:
        Values<std::int16_t>()[index] = static_cast<std::int16_t>(value);
        break;
    case ddtSingle:
    case ddtDouble:
        // Does the storing for both widths; its own AllocValues finds the room already made.
        SetAsFloat(index, value);
        break;
    default:
        char tag[16];
        std::snprintf(tag, sizeof tag, "%04X:%04X", FGroup, FElement);
        throw std::runtime_error(std::string("Integer can not assign to the tag==>") + tag);
    }
    // The source text no longer matches the values, and keeping it would save the old ones.
    FSource.clear();
}

void TDicomAttribute::SetAsFloat(int index, double value)
{
    if (!AllocValues(index))
        return;
    switch (FDataType) {
    case ddtString:
        Values<std::string>()[index] = DicomFloatToStr(value);
        break;
    case ddtInteger:
        Values<std::int32_t>()[index] = TruncTo(value);
        break;
    case ddtShortInt:
        Values<std::int16_t>()[index] = TruncTo<std::int16_t>(value);
        break;
    case ddtSingle:
        Values<float>()[index] = static_cast<float>(value);
        break;
    case ddtDouble:
        Values<double>()[index] = value;
        break;
    default:
        throw std::runtime_error("Float can not assign to the tag");
    }
    FSource.clear();
}

void TDicomAttribute::SetAsDatetime(int index, TDateTime value)
{
    if (!AllocValues(index))
        return;
    if (FDataType != ddtDatetime && FDataType != ddtTime)
        throw std::runtime_error("Datetime can not assign to the tag");
    Values<double>()[index] = value;
    FSource.clear();
}

TDicomAttributes *TDicomAttribute::GetAttributes(int index) const
{
    // The type test must come before HasValue and Values, as buffers and frames also have a count.
    return FDataType == ddtAttributes && HasValue(index)
               ? Values<std::unique_ptr<TDicomAttributes>>()[index].get()
               : nullptr;
}

TDicomAttributes &TDicomAttribute::AddItem()
{
    return AddItem(std::make_unique<TDicomAttributes>());
}

TDicomAttributes &TDicomAttribute::AddItem(std::unique_ptr<TDicomAttributes> item)
{
    // Both AddItem forms end in InsertItem, so the check for a sequence is made in one place.
    return InsertItem(GetCount(), std::move(item));
}

TDicomAttributes &TDicomAttribute::InsertItem(int index, std::unique_ptr<TDicomAttributes> item)
{
    if (FDataType != ddtAttributes)
        throw std::logic_error("Element is not a sequence");
    // The index may be from 0 to the count, which appends. Items keep their addresses, as only the
    // pointers to them move.
    auto &items = Values<std::unique_ptr<TDicomAttributes>>();
    return **items.insert(items.begin() + index, std::move(item));
}

TOBStream *TDicomAttribute::GetOBData(int index) const
{
    return FDataType == ddtOBStream && HasValue(index) ? Values<std::unique_ptr<TOBStream>>()[index].get()
                                                       : nullptr;
}

std::size_t TDicomAttribute::WordSize() const
{
    // The two letters have no terminating zero, hence the explicit length. They are tested before
    // the code, because these VRs have no code of their own.
    const std::string_view sent(FWireVR, sizeof FWireVR);
    if (sent == "OF" || sent == "OL")
        return 4;
    if (sent == "OD" || sent == "OV" || sent == "SV" || sent == "UV")
        return 8;
    // Bytes and unknown data count as single bytes, which have no byte order.
    return FVRCode == vrOW || FVRCode == vrOW_OB ? 2 : 1;
}

TOBStream &TDicomAttribute::AddOBData(TByteBuffer bytes)
{
    if (FDataType != ddtOBStream)
        throw std::runtime_error("Element is not OB type");
    // The reference survives later additions, because the vector holds pointers and not the
    // buffers.
    return *Values<std::unique_ptr<TOBStream>>().emplace_back(std::make_unique<TOBStream>(std::move(bytes)));
}

void TDicomAttribute::LoadFromStream(TByteStream &stream)
{
    if (FDataType != ddtOBStream)
        throw std::runtime_error("Element is not OB type");
    // Takes the whole stream, wherever it stood. The bytes become a further buffer after those
    // already there.
    stream.SetPosition(0);
    AddOBData(stream.ReadBuffer(static_cast<std::uint64_t>(stream.Size())));
}

void TDicomAttribute::LoadFromFile(const QString &fileName)
{
    // Tested before the file, so the wrong kind of element raises even when the file is missing. A
    // missing file by itself leaves the element unchanged.
    if (FDataType != ddtOBStream)
        throw std::runtime_error("Element is not ob type");
    if (!QFile::exists(fileName))
        return;
    TFileStream file(fileName, TFileMode::OpenRead);
    LoadFromStream(file);
}

void TDicomAttribute::SaveToStream(TByteStream &stream) const
{
    // Only the first buffer is written; without one the stream is left alone.
    if (const TOBStream *data = GetOBData(0))
        stream.Write(data->Memory(), data->Size());
}

void TDicomAttribute::SaveToFile(const QString &fileName) const
{
    // Tested before opening, so that no file is created when there is nothing to save.
    if (!GetOBData(0))
        return;
    TFileStream file(fileName, TFileMode::Create);
    SaveToStream(file);
    file.Flush();
}

TDicomAttribute::TFrames &TDicomAttribute::Frames()
{
    if (FDataType != ddtImage)
        throw std::logic_error("Element is not pixel data");
    return Values<std::unique_ptr<TDicomImageData>>();
}

const TDicomAttribute::TFrames &TDicomAttribute::Frames() const
{
    // One empty list serves all other elements, so readers can loop over the frames without asking
    // for the type.
    static const TFrames none;
    return FDataType == ddtImage ? Values<std::unique_ptr<TDicomImageData>>() : none;
}

void TDicomAttribute::AddFrame(std::unique_ptr<TDicomImageData> frame)
{
    // Takes over the frame. Frames() raises first if this isn't pixel data.
    Frames().push_back(std::move(frame));
}
