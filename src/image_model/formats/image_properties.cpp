#include "image_model/image/isobr.h"
#include "measure/measuring_tools/measuring_tool_list.h"
#include "platform/data_stream.h"
#include "platform/record_fields.h"
#include "platform/rounding.h"
#include "platform/string_fields.h"

#include <algorithm>
#include <stdexcept>
#include <string_view>

// What the user can change of an image without touching its pixels, as a record that
// databases and study packages keep beside the image.

namespace {

constexpr std::string_view Signature = "kivImgProp";
constexpr std::uint16_t CurrentVersion = 6;

// Distance lines, angles, labels, regions.
constexpr int MeasurementLists = 4;

template <class TCount>
void ReadEmptyList(TByteStream &stream)
{
    if (ReadValue<TCount>(stream) > 0)
        throw std::runtime_error("Неизвестный формат измерений изображения.");
}

TLUTData ReadLut(TByteStream &stream, std::int32_t size)
{
    const TByteBuffer bytes = stream.ReadBuffer(static_cast<std::uint64_t>(std::max(size, 0)));
    return {bytes.Data(), bytes.Data() + bytes.Size()};
}

} // namespace

std::string TIsobr::ImageProperties(bool forLocalDB)
{
    const std::scoped_lock lock(FLock);
    TStringStreamKIV stream;
    stream.Write(Signature.data(), Signature.size());
    WriteValue<std::uint16_t>(stream, CurrentVersion);
    StreamWriteAnsiStr(stream, {});
    StreamWriteStrAnsi(stream, FIsobrDataID.Marker);
    TIsobrData data = FIsobrData;
    data.WCenter -= data.RescaleIntercept;
    WriteValue<TIsobrData>(stream, data);
    WriteValue<double>(stream, FScaleX);
    WriteValue<double>(stream, FScaleY);
    const bool withHeader = FDICOMHeaderChanged && !forLocalDB;
    WriteValue<std::uint8_t>(stream, withHeader);
    if (withHeader)
        StreamWriteAnsiStr(stream, GetDicomDatasetText());
    for (int i = 0; i < MeasurementLists; ++i)
        WriteValue<std::int32_t>(stream, 0);
    WriteValue<std::uint16_t>(stream, 0); // overlays
    MeasuringToolList().SaveToStream(stream);
    const bool withLut = FLUTTableChanged && !forLocalDB;
    WriteValue<std::uint8_t>(stream, withLut);
    if (withLut) {
        WriteValue<std::int32_t>(stream, static_cast<std::int32_t>(FLut.size()));
        stream.Write(FLut.data(), FLut.size());
    }
    WriteValue<std::int32_t>(stream, 0); // turns and other changes to the pixels
    return stream.DataString();
}

void TIsobr::SetImageProperties(std::string_view properties)
{
    constexpr std::size_t shortest = Signature.size() + sizeof CurrentVersion;
    if (properties.size() <= shortest)
        return;
    const std::scoped_lock lock(FLock);
    const bool modified = FModified;
    try {
        TDataReadStream stream(properties.data(), properties.size());
        ReadImageProperties(stream);
    } catch (const std::exception &) {
        // The image stands without what could not be read.
    }
    FModified = modified;
}

void TIsobr::ReadImageProperties(TByteStream &stream)
{
    char signature[Signature.size()];
    stream.ReadExactly(signature, sizeof signature);
    const auto version = ReadValue<std::uint16_t>(stream);
    if (std::string_view(signature, sizeof signature) != Signature || version < 1 || version > CurrentVersion)
        return;
    StreamReadAnsiStr(stream);
    FIsobrDataID.Marker = StreamReadStrAnsi(stream);
    const auto data = ReadValue<TIsobrData>(stream);
    const auto scaleX = ReadValue<double>(stream), scaleY = ReadValue<double>(stream);
    if (ReadValue<std::uint8_t>(stream)) {
        SetDicomDatasetText(StreamReadAnsiStr(stream));
        FDICOMHeaderChanged = true;
    }
    // After the header, which brings a window and scales of its own.
    const bool calibrated = scaleX != 0 && scaleY != 0;
    FScaleX = calibrated ? scaleX : 1;
    FScaleY = calibrated ? scaleY : 1;
    ++FScaleChanges;
    if (PaletteOf(data) != PaletteOf(FIsobrData))
        SetPaletteIsobr(PaletteOf(data));
    FIsobrData = data;
    FIsobrData.WCenter = TruncTo(static_cast<double>(data.WCenter) + data.RescaleIntercept);
    ReadImageChanges(stream, version);
}

void TIsobr::ReadImageChanges(TByteStream &stream, int version)
{
    for (int i = 0; i < MeasurementLists; ++i)
        ReadEmptyList<std::int32_t>(stream);
    if (version <= 3 && ReadValue<std::uint8_t>(stream))
        SetLut(ReadLut(stream, 256));
    if (version >= 2 && version <= 4)
        ReadValue<std::uint16_t>(stream); // turns and mirroring
    if (version >= 3)
        ReadEmptyList<std::uint16_t>(stream); // overlays
    if (version >= 6) {
        MeasuringToolList().Clear();
        MeasuringToolList().LoadFromStream(stream);
    }
    if (version >= 5 && ReadValue<std::uint8_t>(stream))
        SetLut(ReadLut(stream, ReadValue<std::int32_t>(stream)));
}
