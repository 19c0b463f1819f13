/*
 * Takes the pixel data of a DICOM object aside, together with the elements that describe it, and
 * can put both into another dataset later. The constructor copies everything, a single frame into
 * memory and several into a temporary file, so the source is not needed afterwards. AddTo only
 * reads these copies and can be repeated for several datasets. Two separate checks tell whether an
 * object's pixel data is complete enough to be written in a given syntax, and whether its packed
 * frames may carry texts.
 */
#include "image_model/image/stored_pixels.h"

#include "dicom/dataset.h"
#include "imaging/frame.h"
#include "platform/files/temp_folder.h"
#include "platform/text/byte_text.h"
#include "platform/work_steps.h"

#include <algorithm>

namespace {

// Of group 0028: colour model, frames, size, bits, palette, loss.
constexpr std::uint16_t DescribingElements[] = {0x0002, 0x0004, 0x0006, 0x0008, 0x0010, 0x0011, 0x0100,
                                                0x0101, 0x0102, 0x0103, 0x1101, 0x1102, 0x1103, 0x1199,
                                                0x1201, 0x1202, 0x1203, 0x1221, 0x1222, 0x1223, 0x2110};

// A comment, or an application's segment other than the two that tell the colour model. No marker
// stands among the packed samples.
bool IsMarkerOfTexts(std::uint8_t first, std::uint8_t second)
{
    return first == 0xFF && (second == 0xFE || (second > 0xE0 && second <= 0xEF && second != 0xEE));
}

} // namespace

TStoredPixels::TStoredPixels(const TDicomAttributes &source)
    : FUID(TrimControlChars(source.GetString(0x0008, 0x0018))),
      FElement(nullptr),
      FFilm(TempFolder() + "/storedXXXXXX.raw")
{
    // The source must have pixel data, as the element is dereferenced without a check.
    const TDicomAttribute &pixels = *source.GetItem(0x7FE0, 0x0010);
    FElement.Assign(pixels);
    // An element that the source lacks is not recorded, and AddTo then leaves it out of the target
    // as well.
    for (const std::uint16_t element : DescribingElements)
        if (const TDicomAttribute *item = source.GetItem(0x0028, element))
            FDescription.emplace_back(std::make_unique<TDicomAttribute>(nullptr))->Assign(*item);
    std::unique_ptr<TFileStream> film;
    // The temporary file has no name until it is opened. AddTo relies on this: an empty name means
    // that the single frame is in FStill.
    if (pixels.Frames().size() > 1) {
        FFilm.open();
        film = std::make_unique<TFileStream>(FFilm.fileName(), TFileMode::Create);
    }
    // Frames are written end to end and only their lengths are noted. For a single frame, a filled
    // holder owns the bytes and can be moved; an empty one means that they lie elsewhere and must
    // be copied.
    for (const auto &frame : pixels.Frames()) {
        TByteBuffer holder;
        const TByteSpan bytes = frame->StoredBytes(holder);
        FFrames.push_back({frame->TransferSyntax(), std::ssize(bytes)});
        if (film)
            film->Write(bytes.data(), bytes.size());
        else
            FStill = holder.Empty() ? TByteBuffer::CopyOf(bytes) : std::move(holder);
    }
    // AddTo opens the file through streams of its own, so nothing may remain in the buffer of this
    // one.
    if (film)
        film->Flush();
}

void TStoredPixels::AddTo(TDicomDataset &object) const
{
    // The header can be another by now: that in a package's properties is the original's.
    for (const std::uint16_t element : DescribingElements)
        object.Attributes().Remove(0x0028, element);
    for (const auto &item : FDescription)
        object.Attributes().Add(0x0028, item->Element()).Assign(*item);
    TDicomAttribute &pixels = object.Attributes().Add(0x7FE0, 0x0010);
    pixels.Assign(FElement);
    const QString film = FFilm.fileName();
    if (!film.isEmpty()) // with a position of its own: others may be reading the file
        object.SetStreamAndFileName(std::make_unique<TFileStream>(film, TFileMode::OpenRead), {}, false);
    // Film frames are handed over as lengths on one stream, without offsets, so they must be added
    // in the order in which the constructor wrote them.
    for (const auto &[syntax, length] : FFrames)
        pixels.AddFrame(film.isEmpty()
                            ? std::make_unique<TDicomImageData>(syntax, TByteBuffer::CopyOf(FStill.Span()))
                            : std::make_unique<TDicomImageData>(syntax, length, *object.ImageStream()));
}

// The object must have pixel data. A missing or zero frame count is taken as one frame.
bool ArePixelsFitFor(const TDicomDataset &object, int syntax)
{
    const TDicomAttributes &data = object.Attributes();
    const auto number = [&data](std::uint16_t element) { return data.getInteger(0x0028, element); };
    const auto &frames = data.GetItem(0x7FE0, 0x0010)->Frames();
    if (std::ssize(frames) < std::max(number(0x0008), 1))
        return false;
    const int stored = object.StoredSyntax();
    if (!IsNativeSyntax(stored)) // unpacking leaves 8 bits of a colour
        return syntax == stored || number(0x0002) == 1 || number(0x0100) <= 8;
    // A _422 colour model shares its colour samples between two pixels, which makes 2 samples a
    // pixel on average instead of 3.
    const int samples = data.GetString(0x0028, 0x0004).ends_with("_422") ? 2 : number(0x0002);
    // Doubles, because the product can exceed an int. A grey picture of 512 by 512 with 16 bits
    // needs 4194304 bits, so its last frame must have at least 524288 bytes.
    const double bits = double{1} * number(0x0010) * number(0x0011) * samples * number(0x0100);
    return 8 * static_cast<double>(frames.back()->Len()) >= bits;
}

bool MayFramesHoldTexts(const TDicomDataset &object)
{
    const int syntax = object.StoredSyntax();
    if (IsNativeSyntax(syntax) || syntax == tsRLE)
        return false;
    if (syntax == tsJpeg2000 || syntax == tsJpeg2000Lossless) // nearly every encoder writes a comment
        return true;
    const auto &frames = object.Attributes().GetItem(0x7FE0, 0x0010)->Frames();
    // The search stops at the first frame with such a marker. The frame must be taken by
    // reference, since its address gives the index for the progress. Overlapping pairs of bytes
    // are tested, so a marker at an odd offset is found too.
    return std::ranges::any_of(frames, [&frames](const auto &frame) {
        TellWorkDone(&frame - frames.data(), std::ssize(frames));
        TByteBuffer holder;
        const TByteSpan bytes = frame->StoredBytes(holder);
        return std::ranges::adjacent_find(bytes, IsMarkerOfTexts) != bytes.end();
    });
}
