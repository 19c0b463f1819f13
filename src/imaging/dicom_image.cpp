/*
 * Presents the pixel data of a set of DICOM attributes as an image. The constructor refuses data
 * without rows, columns or frames, then reads the bit layout, scaling, window and spacing into
 * fields and applies overlays, drawn objects and presentation state. Later calls reach a frame
 * through GetImagedata, which chooses between the stored frames, private copies of them and the
 * selected frames. An embedded film is opened separately, on first use.
 */
#include "imaging/dicom_image.h"

#include "dicom/functional_groups.h"
#include "imaging/film/embedded_film.h"
#include "platform/text/byte_text.h"

#include <algorithm>
#include <stdexcept>

namespace {

// Runs in the constructor's initializer list, so a failure here means that no image object comes
// into being.
TDicomAttribute &PixelDataOf(const TDicomAttributes &attributes)
{
    if (!attributes.GetItem(0x0028, 0x0010))
        throw std::runtime_error("Rows Attribute not found");
    if (!attributes.GetItem(0x0028, 0x0011))
        throw std::runtime_error("Columns Attribute not found");
    TDicomAttribute *pixels = attributes.GetItem(0x7FE0, 0x0010);
    if (!pixels || pixels->Frames().empty())
        throw std::runtime_error("none pixel data");
    return *pixels;
}

int IntegerOr(const TDicomAttributes &attributes, std::uint16_t element, int otherwise)
{
    // An element that is present but empty counts as missing.
    const TDicomAttribute *item = attributes.GetItem(0x0028, element);
    return item && item->GetCount() > 0 ? item->GetAsInteger() : otherwise;
}

} // namespace

int StoredPlanarConfiguration(const TDicomAttributes &attributes)
{
    const std::string text = attributes.GetString(0x0008, 0x0070);
    const std::string_view maker = TrimControlChars(text);
    const TDicomAttribute *stated = attributes.GetItem(0x0028, 0x0006);
    // The standard knows 0 and 1; 2 is an extra code given by manufacturer. For one maker it
    // overrides even a stated value, for the other it applies just when none is stated.
    if (maker == "Brelux" || (!stated && maker == "Zelvic"))
        return 2;
    return stated ? stated->GetAsInteger() : 0;
}

TDicomImage::TDicomImage(TDicomAttributes &attributes)
    : FAttributes(attributes), FPixelData(PixelDataOf(attributes)), FBufferLength(attributes.BufferLength())
{
    ReadPixelAttributes();
    ReadWindow();
    ReadPixelSpacing();
    UnpackOverlays();
    FollowDrawObjects();
    ApplyPresentationSate();
}

TDicomImage::~TDicomImage() = default;

void TDicomImage::ReadPixelAttributes()
{
    FHeight = FAttributes.getInteger(0x0028, 0x0010);
    FWidth = FAttributes.getInteger(0x0028, 0x0011);
    FSamplesPerPixel = IntegerOr(FAttributes, 0x0002, 1);
    FPhotometricInterpretation = TrimControlChars(FAttributes.GetString(0x0028, 0x0004));
    if (FPhotometricInterpretation.empty())
        FPhotometricInterpretation = "MONOCHROME2";
    if (IsPalette())
        FPalette = TPaletteLookup(FAttributes);
    FPlanarConfiguration = StoredPlanarConfiguration(FAttributes);
    // The flag is inverted against the element: true means unsigned samples.
    FPixelRepresentation = FAttributes.getInteger(0x0028, 0x0103) == 0;
    FBits = FStoredBits = IntegerOr(FAttributes, 0x0100, 8);
    FUseBits = std::max(FAttributes.getInteger(0x0028, 0x0101), 0);
    // Signed grey bytes are handled as 16-bit samples with at most 8 used bits, while FStoredBits
    // still says 8.
    if (FStoredBits == 8 && !FPixelRepresentation && !IsColour()) { // bytes have no sign
        FBits = 16;
        FUseBits = FUseBits > 0 ? std::min(FUseBits, 8) : 8;
    }
    FHighBit = IntegerOr(FAttributes, 0x0102, FUseBits - 1);
    // A high bit outside the cell or below the used bits is replaced. With 12 bits used of 16, a
    // stated 15 stays, while 16 or 9 becomes 11.
    if (FUseBits <= 0 || FHighBit < FUseBits || FHighBit >= FStoredBits)
        FHighBit = FUseBits - 1;
    // The padding value is read just when a range limit accompanies it.
    if (FAttributes.GetItem(0x0028, 0x0121)) {
        const auto read = [this](std::uint16_t element) {
            const int value = FAttributes.getInteger(0x0028, element);
            // Brings the 16 bits to the samples' own sign: 0xF830 is 63536 for unsigned and -2000
            // for signed samples.
            return FPixelRepresentation ? value & 0xFFFF : static_cast<std::int16_t>(value);
        };
        FPixelPaddingValue = read(0x0120);
        FPixelPaddingLimit = read(0x0121);
    }

    const TRescale rescale = ReadRescale(FAttributes);
    FRescaleSlope = rescale.Slope;
    FRescaleIntercept = rescale.Intercept;
    const TDicomAttribute *aspect = FAttributes.GetItem(0x0028, 0x0034);
    // Both values must be positive, which also rules out a division by zero. 4 and 3 give 1.333;
    // an optional third value other than 0 turns on FMPRMode.
    if (aspect && aspect->GetCount() >= 2 && aspect->GetAsInteger(0) > 0 && aspect->GetAsInteger(1) > 0) {
        FAspectRatio = double{1} * aspect->GetAsInteger(0) / aspect->GetAsInteger(1);
        FMPRMode = aspect->GetCount() > 2 && aspect->GetAsInteger(2) != 0;
    }
    // The stated number is not relied upon: if it says 10 and ImageArrayCount() is 4, the result
    // is 4. std::clamp needs that upper bound to be at least 1.
    FFrameCount = std::clamp(FAttributes.getInteger(0x0028, 0x0008), 1, ImageArrayCount());
}

void TDicomImage::ReadWindow()
{
    const TStoredWindow window = ReadWindowToShow(FAttributes);
    FWindowCenter = window.Center;
    FWindowWidth = window.Width;
}

void TDicomImage::ReadPixelSpacing()
{
    if (const TDicomAttribute *spacing = FindPixelSpacing(FAttributes)) {
        // Spacing comes in millimetres and is kept in centimetres: 0.5 becomes 0.05. The first
        // value is the distance between rows, hence Y.
        FPixelSpacingY = spacing->GetAsFloat(0) / 10;
        FPixelSpacingX = spacing->GetAsFloat(1) / 10;
    }
}

TStructPlane3D TDicomImage::planeForImage() const
{
    const auto vector = [](const TDicomAttribute &element, int from) {
        return TStructMatrix3D{element.GetAsFloat(from), element.GetAsFloat(from + 1),
                               element.GetAsFloat(from + 2)};
    };
    // Position and orientation are filled in independently; one with the wrong number of values
    // leaves its part of the plane at the defaults.
    TStructPlane3D plane;
    const TDicomAttribute *position = FAttributes.GetItem(0x0020, 0x0032);
    if (position && position->GetCount() == 3)
        plane.Position = vector(*position, 0);
    const TDicomAttribute *orientation = FAttributes.GetItem(0x0020, 0x0037);
    if (orientation && orientation->GetCount() == 6) {
        plane.XNormalVector = vector(*orientation, 0);
        plane.YNormalVector = vector(*orientation, 3);
        plane.NormalVector = Vec3Cross(plane.XNormalVector, plane.YNormalVector);
    }
    return plane;
}

TDicomImageData *TDicomImage::GetImagedata(int index) const
{
    const auto at = [](const TDicomAttribute::TFrames &frames, int i) {
        return i >= 0 && i < static_cast<int>(frames.size()) ? frames[static_cast<std::size_t>(i)].get()
                                                             : nullptr;
    };
    // The private copies take precedence, and the selection is then ignored.
    if (FUseImageBuffer)
        return at(FImageArrayBuffer, index);
    const auto &frames = FPixelData.Frames();
    if (frames.size() < 2 || !OnlyViewMultiSelected2)
        return at(frames, index);
    for (const auto &frame : frames) {
        // The index counts selected frames, as it goes down just for those. With frames 2 and 5
        // selected, index 1 gives frame 5.
        if (frame->Selected && index-- == 0)
            return frame.get();
    }
    // An index outside the selection yields the first frame, unlike the other paths, which return
    // null.
    return frames.front().get();
}

int TDicomImage::GetFrameCount() const
{
    const auto &frames = FPixelData.Frames();
    if (frames.size() < 2 || !OnlyViewMultiSelected2)
        return FFrameCount;
    // Can be 0 when nothing is selected.
    return static_cast<int>(
        std::count_if(frames.begin(), frames.end(), [](const auto &frame) { return frame->Selected; }));
}

void TDicomImage::SetDSAMode(bool value)
{
    if (value == FDSAMode)
        return;
    Modify = true;
    // The mode stays off with fewer than two frames, yet Modify is set by then. That check also
    // guarantees that frame 1 exists for the switch below.
    FDSAMode = value && GetFrameCount() > 1;
    if (FDSAMode && FCurrentFrame == 0)
        SetCurrentFrame(1);
}

void TDicomImage::SetMergeMode(bool value)
{
    Modify = true;
    // A request to turn merging on has no effect without MergeDataset.
    FMergeMode = value && MergeDataset;
}

void TDicomImage::SetMergeFactor(int value)
{
    // Values out of range are ignored, not clamped.
    if (value >= 1 && value <= 100)
        Change(FMergeFactor, value);
}

void TDicomImage::SetUseImageBuffer(bool value)
{
    if (value == FUseImageBuffer)
        return;
    // The copies are completed before any field changes, so a failure leaves the old state.
    // Switching off swaps in the empty list, and frame pointers taken from the old buffer become
    // invalid.
    TDicomAttribute::TFrames copies;
    if (value) {
        for (const auto &frame : FPixelData.Frames())
            copies.push_back(std::make_unique<TDicomImageData>(*frame));
    }
    FImageArrayBuffer = std::move(copies);
    FUseImageBuffer = value;
}

void TDicomImage::LoadFramesToMemory()
{
    // With CanNotCacheData set, even the return to frame 0 is skipped; ResetFramesToStream does
    // the same.
    if (CanNotCacheData)
        return;
    for (const auto &frame : FPixelData.Frames())
        frame->Data();
    SetCurrentFrame(0);
}

void TDicomImage::ResetFramesToStream()
{
    if (CanNotCacheData)
        return;
    for (const auto &frame : FPixelData.Frames())
        frame->ResetToStream();
    SetCurrentFrame(0);
}

int TDicomImage::CineFrameCount()
{
    const TDicomAttribute *film = FAttributes.GetItem(0x2809, 0x0024);
    const TOBStream *file = film ? film->GetOBData(0) : nullptr;
    if (!file || file->Size() == 0)
        return 0;
    try {
        // The film is opened once and kept. If opening throws, the pointer stays null and the next
        // call tries again.
        if (!FAVIStream)
            FAVIStream = std::make_unique<TEmbeddedFilm>(file->Span());
    } catch (const std::exception &) {
        return 0; // the picture is there without its film
    }
    return FAVIStream->FrameCount();
}

QImage TDicomImage::GetBitmapFromCine(int index)
{
    // CineFrameCount must come first: it opens the film, and a count above 0 means that FAVIStream
    // is set.
    return CineFrameCount() > 0 ? FAVIStream->GetFrame(index) : QImage();
}

int TDicomImage::MinValue() const
{
    // The current index may have no frame, which gives 0 here and in MaxValue.
    const TDicomImageData *frame = GetImagedata(FCurrentFrame);
    return frame ? frame->MinValue() : 0;
}

int TDicomImage::MaxValue() const
{
    const TDicomImageData *frame = GetImagedata(FCurrentFrame);
    return frame ? frame->MaxValue() : 0;
}
