/*
 * Turns the changeable properties of an image into a versioned binary record and back: marker,
 * window, scale, header, measurements, lookup table and processing steps. Three methods choose
 * which parts go into a record, and WriteImageProperties writes them. SetImageProperties reads one
 * through ReadImageProperties, which parses the whole record before it touches the image and
 * finally replays the steps on the pixels. A record that cannot be read is kept in
 * FUnreadProperties, so that saving does not silently replace it.
 */
#include "image_model/formats/dicom_text_record.h"
#include "image_model/formats/measurements.h"
#include "image_model/study/study_item.h"
#include "platform/files/data_stream.h"
#include "platform/files/record_fields.h"
#include "platform/text/string_fields.h"

#include <algorithm>
#include <optional>
#include <stdexcept>
#include <string_view>
#include <utility>

// What the user can change of an image without touching its pixels, as a record that
// databases and study packages keep beside the image.

namespace {

constexpr std::string_view Signature = "kivImgProp";
// ReadImageProperties accepts 1 up to this number. A change of layout needs a new number and a
// branch there, or older records will be misread.
constexpr std::uint16_t CurrentVersion = 6;

TLUTData ReadLut(TByteStream &stream, std::int32_t size)
{
    // A negative size from a damaged record counts as 0; converted to 64 unsigned bits, -1 would
    // ask for an enormous buffer.
    const TByteBuffer bytes = stream.ReadBuffer(static_cast<std::uint64_t>(std::max(size, 0)));
    return {bytes.Data(), bytes.Data() + bytes.Size()};
}

[[noreturn]] void RaiseUnknownFormat()
{
    throw std::runtime_error("Неизвестный формат свойств изображения.");
}

// 17 bytes a step: what was done, and with which rectangle or filter.
void WriteSteps(TByteStream &stream, const TImageProcessProcedures &steps)
{
    WriteValue<std::int32_t>(stream, static_cast<std::int32_t>(steps.size()));
    for (const TImageProcessItem &step : steps) {
        WriteValue<TImageProcessProc>(stream, step.Proc);
        // A filter has no rectangle, so its number travels as the left edge. That keeps all steps
        // the same length; ReadSteps takes it out again.
        WriteValue<TRect>(stream, step.Proc == ipFilter ? TRect{step.FilterID, 0, 0, 0} : step.Fragment);
    }
}

TImageProcessProcedures ReadSteps(TByteStream &stream)
{
    TImageProcessProcedures steps;
    for (auto count = ReadValue<std::int32_t>(stream); count > 0; --count) {
        TImageProcessItem &step = steps.emplace_back();
        step.Proc = ReadValue<TImageProcessProc>(stream);
        step.Fragment = ReadValue<TRect>(stream);
        // The kinds are checked against the last one known here, so that an unknown step makes the
        // record unreadable instead of being replayed.
        if (step.Proc > ipMirrorY)
            RaiseUnknownFormat();
        if (step.Proc == ipFilter)
            step.FilterID = std::exchange(step.Fragment, {}).Left;
    }
    return steps;
}

// Who reads them turns the stored pixels by these steps, so the record tells how those lie.
void ToStoredPixels(TIsobrData &data, const TImageProcessProcedures &steps)
{
    // Each quarter turn flips the flag: one turn sets it, a second clears it. As a flip undoes
    // itself, the same call serves writing and reading.
    for (const TImageProcessItem &step : steps)
        if (step.Proc == ipRotate90Right || step.Proc == ipRotate90Left)
            data.ImageOptions ^= ioTurned;
}

// Older records count right turns, which follow a mirroring.
TImageProcessProcedures ReadOlderSteps(TByteStream &stream)
{
    const auto turns = ReadValue<std::uint8_t>(stream), mirrored = ReadValue<std::uint8_t>(stream);
    // Three turns and a mirroring become ipMirrorX followed by three ipRotate90Right.
    TImageProcessProcedures steps(turns, {.Proc = ipRotate90Right});
    if (mirrored)
        steps.insert(steps.begin(), {.Proc = ipMirrorX});
    return steps;
}

} // namespace

std::string TIsobr::ImageProperties()
{
    const std::scoped_lock lock(FLock);
    // An unread record goes back unchanged as long as the image is. After a change neither choice
    // is right: the old record would lack the change, and a new one would lose what could not be
    // read.
    if (FUnreadProperties.empty())
        return WriteImageProperties({});
    if (FModified)
        throw std::runtime_error("Сохранённые свойства изображения не удалось прочитать. "
                                 "Чтобы не потерять их, изменения не сохранены.");
    return FUnreadProperties;
}

// The file beside it has the same header, and there it says what is meant to leave the house.
std::string TIsobr::ImagePropertiesSaveCD(bool isAnonymous)
{
    const std::scoped_lock lock(FLock);
    // The steps stay out because a package holds pixels that already went through them; replayed
    // there, they would be applied twice.
    return WriteImageProperties({.Header = !isAnonymous, .Steps = false});
}

std::string TIsobr::GetImagePropertiesLocalDB()
{
    const std::scoped_lock lock(FLock);
    return FUnreadProperties.empty() ? WriteImageProperties({.Header = false, .Lut = false, .Steps = false})
                                     : FUnreadProperties;
}

// The order of the writes is the format, and ReadImageProperties must follow it field by field.
std::string TIsobr::WriteImageProperties(const TPropertyParts &parts)
{
    TStringStreamKIV stream;
    stream.Write(Signature.data(), Signature.size());
    WriteValue<std::uint16_t>(stream, CurrentVersion);
    // An empty string holds the place of a field that the reader skips.
    StreamWriteAnsiStr(stream, {});
    StreamWriteStrAnsi(stream, FIsobrDataID.Marker);
    TIsobrData data = DataWithoutSum();
    // The centre is kept without the intercept: 40 with an intercept of -1024 is written as 1064,
    // and the reader adds -1024 to get 40 again. Negating in 64 bits keeps the smallest 32-bit
    // intercept from overflowing.
    data.WCenter = AddLevels(data.WCenter, -std::int64_t{data.RescaleIntercept});
    CompactImageProcessing();
    // With no steps the orientation flag stays as it is, and the record ends with a count of 0.
    const TImageProcessProcedures steps = parts.Steps ? FImageProcessing : TImageProcessProcedures();
    ToStoredPixels(data, steps);
    WriteValue<TIsobrData>(stream, data);
    WriteValue<double>(stream, FScaleX);
    WriteValue<double>(stream, FScaleY);
    const bool withHeader = FDICOMHeaderChanged && parts.Header;
    WriteValue<std::uint8_t>(stream, withHeader);
    if (withHeader)
        StreamWriteAnsiStr(stream, parts.Steps ? GetDicomDatasetText() : TextOf(*CopyHeader()));
    SaveMeasurements(stream, *this);
    SaveOverlays(stream, *this);
    MeasuringToolList().SaveToStream(stream);
    // Beside a package's files nothing else has the table that came from a database.
    const bool withLut = parts.Lut && (FLUTTableChanged || FLut != HeaderLut());
    WriteValue<std::uint8_t>(stream, withLut);
    if (withLut) {
        WriteValue<std::int32_t>(stream, static_cast<std::int32_t>(FLut.size()));
        stream.Write(FLut.data(), FLut.size());
    }
    WriteSteps(stream, steps);
    return stream.DataString();
}

// Does not report a bad record but keeps it for ImageProperties. Up to 12 bytes, the length of
// signature and version, there is nothing to read and the call is ignored.
void TIsobr::SetImageProperties(std::string_view properties)
{
    constexpr std::size_t shortest = Signature.size() + sizeof CurrentVersion;
    if (properties.size() <= shortest)
        return;
    const std::scoped_lock lock(FLock);
    // Put back on success and failure alike, as applying a stored record is not a change by the
    // user.
    const bool modified = FModified;
    try {
        TDataReadStream stream(properties.data(), properties.size());
        ReadImageProperties(stream);
        FUnreadProperties.clear();
    } catch (const std::exception &) {
        FUnreadProperties = properties;
    }
    FModified = modified;
}

// All is read before anything changes: measurements of a turned picture must not end up on
// the picture before its turn.
void TIsobr::ReadImageProperties(TByteStream &stream)
{
    char signature[Signature.size()];
    stream.ReadExactly(signature, sizeof signature);
    const auto version = ReadValue<std::uint16_t>(stream);
    if (std::string_view(signature, sizeof signature) != Signature || version < 1 || version > CurrentVersion)
        RaiseUnknownFormat();
    StreamReadAnsiStr(stream);
    const QString marker = StreamReadStrAnsi(stream);
    auto data = ReadValue<TIsobrData>(stream);
    data.WCenter = AddLevels(data.WCenter, data.RescaleIntercept);
    const auto scaleX = ReadValue<double>(stream), scaleY = ReadValue<double>(stream);
    std::unique_ptr<TDicomDataset> header;
    if (ReadValue<std::uint8_t>(stream))
        header = ParseDicomDatasetText(StreamReadAnsiStr(stream));

    TLoadedMeasurements measurements(*this);
    measurements.LoadMeasurements(stream);
    std::optional<TLUTData> lut;
    // The table moved between versions: up to 3 it stands here with a fixed 256 bytes, version 4
    // has none, and from 5 on it follows the tools with its own length. The version is tested
    // first, so that newer records do not lose a byte to the flag.
    if (version <= 3 && ReadValue<std::uint8_t>(stream))
        lut = ReadLut(stream, 256);
    TImageProcessProcedures steps;
    // Version 1 knows no steps at all.
    if (version >= 2 && version <= 4)
        steps = ReadOlderSteps(stream);
    if (version >= 3)
        measurements.LoadOverlays(stream);
    if (version >= 6)
        measurements.LoadTools(stream);
    if (version >= 5) {
        if (ReadValue<std::uint8_t>(stream))
            lut = ReadLut(stream, ReadValue<std::int32_t>(stream));
        steps = ReadSteps(stream);
    }

    // The record has been parsed to its end, and only now does the image begin to change.
    FIsobrDataID.Marker = marker;
    if (header) {
        // Which object it is say the pixels: in packages they are the changed ones.
        if (FDicomDataSet && !FDicomDataSet->ImageUID().empty())
            WriteIdentity(header->Attributes(), ReadIdentity(FDicomDataSet->Attributes()));
        // Done before scale, window and table are set, so that the record's own values have the
        // last word over those of the header.
        TakeDicomHeader(std::move(header));
        FDICOMHeaderChanged = true;
    }
    // A zero on either axis means no scale at all: 0 and 0.2 give 1 and 1.
    const bool calibrated = scaleX != 0 && scaleY != 0;
    FScaleX = calibrated ? scaleX : 1;
    FScaleY = calibrated ? scaleY : 1;
    ++FScaleChanges;
    // Compared while FIsobrData still has the old palette, hence before it is replaced.
    if (PaletteOf(data) != PaletteOf(FIsobrData))
        SetPaletteIsobr(PaletteOf(data));
    ToStoredPixels(data, steps); // and the other way round
    FIsobrData = data;
    // A record without a table leaves the present one in place.
    if (lut)
        SetLut(std::move(*lut));
    measurements.MoveToImage();
    SetImageProcessing(std::move(steps));
    // Until here the pixels lie as stored, which is what the orientation flag was set back to.
    ReplayImageProcessing();
}
