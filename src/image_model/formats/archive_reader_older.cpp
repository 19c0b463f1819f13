/*
 * Reads the records whose header word lies outside the current range. For still pictures a table
 * tells which optional parts a word has, and ReadOlder takes them in one fixed order: window
 * state, scales with DICOM text and measurements, look-up table, picture. Two film words have an
 * order of their own in ReadOlderKino. Parts that a layout lacks keep the reader's defaults, and a
 * window width of 0 has the window computed from the pixels before FinishImage fills the image.
 */
#include "image_model/formats/archive_reader.h"

#include "dicom/dataset.h"
#include "image_model/formats/bitmap_header.h"
#include "image_model/formats/unpacker.h"
#include "image_model/image/palettes.h"
#include "platform/files/record_fields.h"

#include <algorithm>

// The layouts before the current one, each told by its header word.

namespace {

enum TDisplayState : std::uint8_t { dsNone, dsRangeAndWindow, dsWhole };
enum TPacking : std::uint8_t { pkLZW, pkRaw, pkZlib, pkJpeg };
enum TLists : std::uint8_t { lsNone, lsWithoutAngles, lsAll }; // behind scales and DICOM header

// Nothing in a record says which parts it has, so a wrong entry for a word makes all later parts
// be read from the wrong place.
struct TOlderLayout {
    std::uint16_t Word;
    TDisplayState State;
    TLists Lists;
    bool WithLut;
    TPacking Packing;
    bool InPlanes; // 16-bit grey pixels
};
// Word 19785, for example, has the whole TIsobrData, scales, DICOM text, measurements with angles
// and a table of 256 bytes, then an LZW-packed picture whose 16-bit grey pixels are in planes.
constexpr TOlderLayout OlderLayouts[] = {
    {19778, dsNone, lsNone, false, pkLZW, false},
    {19779, dsNone, lsNone, false, pkLZW, false},
    {19780, dsRangeAndWindow, lsNone, false, pkLZW, false},
    {19781, dsWhole, lsNone, false, pkLZW, false},
    {19782, dsWhole, lsWithoutAngles, false, pkLZW, false},
    {19783, dsWhole, lsWithoutAngles, false, pkLZW, true},
    {19784, dsWhole, lsAll, false, pkLZW, true},
    {19785, dsWhole, lsAll, true, pkLZW, true},
    {19786, dsWhole, lsAll, true, pkRaw, false},
    {19787, dsWhole, lsAll, true, pkZlib, true},
    {19831, dsNone, lsNone, false, pkJpeg, false},
    {19832, dsNone, lsNone, false, pkJpeg, false},
    {19833, dsRangeAndWindow, lsNone, false, pkJpeg, false},
    {19840, dsWhole, lsNone, false, pkJpeg, false},
    {19841, dsRangeAndWindow, lsNone, false, pkJpeg, false},
    {19842, dsWhole, lsWithoutAngles, false, pkJpeg, false},
    {19843, dsWhole, lsAll, false, pkJpeg, false},
};
constexpr std::uint16_t KinoAVIWord = 19857, KinoWord = 19858;

// Pictures of the lung scanner were drawn through a curve of their own.
constexpr std::uint16_t LastWordOfLungScanner = 19784;
constexpr int LungScannerGamma = -3, LungScannerCurve = 3;

std::unique_ptr<TUnpacker> MakeUnpacker(TPacking packing, TByteStream &stream)
{
    switch (packing) {
    case pkLZW:
        return std::make_unique<TLZWUnpacker>(stream);
    case pkZlib:
        return std::make_unique<TZlibUnpacker>(stream);
    // Stands for pkRaw: ReadOlder sends pkJpeg to ReadJpeg and does not ask for an unpacker then.
    default:
        return std::make_unique<TRawUnpacker>(stream);
    }
}

} // namespace

void TIsobr::TArchiveReader::ReadOlder()
{
    if (FHeader.Word == KinoAVIWord || FHeader.Word == KinoWord) {
        ReadOlderKino();
        return;
    }
    const auto layout = std::ranges::find(OlderLayouts, FHeader.Word, &TOlderLayout::Word);
    // The caller gets no exception for an unknown word, one above the current range included.
    if (layout == std::end(OlderLayouts))
        return; // not an image: it stays empty
    // The upper limit is stored before the lower one. Fields of FData that are not read here keep
    // their defaults.
    if (layout->State == dsRangeAndWindow) {
        FData.Pmax = ReadValue<std::int32_t>(FStream);
        FData.Pmin = ReadValue<std::int32_t>(FStream);
        FData.WWidth = ReadValue<std::int32_t>(FStream);
        FData.WCenter = ReadValue<std::int32_t>(FStream);
    } else if (layout->State == dsWhole) {
        FData = ReadValue<TIsobrData>(FStream);
    }
    if (layout->Lists != lsNone) {
        ReadScales();
        ReadDicomText();
        // Reading the header alone ends just below, so the measurements may stay unread in the
        // stream.
        if (!FHeaderOnly)
            FMeasurements.LoadMeasurements(FStream, layout->Lists == lsAll);
    }
    if (FHeaderOnly) {
        FinishImage();
        return;
    }
    if (layout->WithLut)
        ReadLut();
    if (layout->Packing == pkJpeg)
        ReadJpeg();
    else
        ReadPicture(*MakeUnpacker(layout->Packing, FStream), layout->InPlanes);
    // ReadPicture returns quietly when the image refuses the bitmap header. Then the window and
    // DICOM header read so far are dropped with the reader.
    if (FImage.Empty())
        return;
    // No layout up to this word has a table in its record, so FLut is still empty when the curve
    // goes into it.
    if (FHeader.Word <= LastWordOfLungScanner && !FDicomHeader && FData.GammaCorr == LungScannerGamma) {
        FImage.SetPaletteIsobr({});
        FLut = MakeGammaModeLUT(LungScannerCurve);
    }
    // Only possible now, since the range is computed from the pixels.
    if (FData.WWidth == 0)
        ComputeWindow();
    FinishImage();
}

void TIsobr::TArchiveReader::ReadPicture(TUnpacker &unpacker, bool inPlanes)
{
    // In these layouts the bitmap header and colours are packed together with the pixels, so all
    // three must come through the same unpacker.
    char bytes[TBitmapHeader::Length];
    unpacker.ReadExactly(bytes, sizeof bytes);
    TBitmapHeader bitmap;
    bitmap.LoadFromBytes(bytes);
    if (!FImage.TakeBitmapHeader(bitmap))
        return;
    ReadColors(unpacker);
    ReadPixels(unpacker, inPlanes && FImage.IsGrey16());
    // The first layouts have the spacing here. 1 is written where it is not known.
    const auto scaleOf = [](std::int32_t pelsPerMeter) {
        // Turns pixels per metre into millimetres per pixel: 2000 gives 0.5. Anything up to 1
        // gives a scale of 1.
        return pelsPerMeter > 1 ? 1000.0 / pelsPerMeter : 1;
    };
    // These words have no scales elsewhere in the record, so nothing that ReadScales found is
    // overwritten.
    if (FHeader.Word <= 19781) {
        FScaleX = scaleOf(bitmap.XPelsPerMeter);
        FScaleY = scaleOf(bitmap.YPelsPerMeter);
    }
}

void TIsobr::TArchiveReader::ReadOlderKino()
{
    FData = ReadValue<TIsobrData>(FStream);
    ReadScales();
    if (FHeader.Word == KinoWord)
        ReadDicomText();
    if (FHeaderOnly) {
        FinishImage();
        return;
    }
    FMeasurements.LoadMeasurements(FStream, false);
    TBitmapHeader bitmap;
    bitmap.LoadFromStream(FStream);
    if (!FImage.TakeBitmapHeader(bitmap))
        return;
    // Unlike in ReadPicture, header and colours lie unpacked before the film, and only the frames
    // may be packed.
    TRawUnpacker raw(FStream);
    ReadColors(raw);
    FImage.FIsKino = true;
    // An AVI record of this layout has no film fields; the film follows the colours at once.
    if (FHeader.Word == KinoAVIWord) {
        ReadAVI();
    } else {
        FImage.ReadKinoFields(FStream);
        // The packing is a 32-bit number behind the film fields here, not a byte of the header: 3
        // means JPEG and 5 zlib. ReadFrames takes values that it does not know for raw frames.
        ReadFrames(static_cast<TArchiveKinoPack>(ReadValue<std::int32_t>(FStream)));
    }
    if (FData.WWidth == 0)
        ComputeWindow();
    FinishImage();
}
