#include "image_model/image/stored_pixels.h"

#include "dicom/dataset.h"
#include "imaging/frame.h"
#include "platform/files/temp_folder.h"
#include "platform/text/byte_text.h"

TStoredPixels::TStoredPixels(const TDicomAttributes &source)
    : FUID(TrimControlChars(source.GetString(0x0008, 0x0018))),
      FElement(nullptr),
      FFilm(TempFolder() + "/storedXXXXXX.raw")
{
    const TDicomAttribute &pixels = *source.GetItem(0x7FE0, 0x0010);
    FElement.Assign(pixels);
    std::unique_ptr<TFileStream> film;
    if (pixels.Frames().size() > 1) {
        FFilm.open();
        film = std::make_unique<TFileStream>(FFilm.fileName(), TFileMode::Create);
    }
    for (const auto &frame : pixels.Frames()) {
        TByteBuffer holder;
        const TByteSpan bytes = frame->StoredBytes(holder);
        FFrames.push_back({frame->TransferSyntax(), std::ssize(bytes)});
        if (film)
            film->Write(bytes.data(), bytes.size());
        else
            FStill = holder.Empty() ? TByteBuffer::CopyOf(bytes) : std::move(holder);
    }
    if (film)
        film->Flush();
}

void TStoredPixels::AddTo(TDicomDataset &object) const
{
    TDicomAttribute &pixels = object.Attributes().Add(0x7FE0, 0x0010);
    pixels.Assign(FElement);
    const QString film = FFilm.fileName();
    if (!film.isEmpty()) // with a position of its own: others may be reading the file
        object.SetStreamAndFileName(std::make_unique<TFileStream>(film, TFileMode::OpenRead), {}, false);
    for (const auto &[syntax, length] : FFrames)
        pixels.AddFrame(film.isEmpty()
                            ? std::make_unique<TDicomImageData>(syntax, TByteBuffer::CopyOf(FStill.Span()))
                            : std::make_unique<TDicomImageData>(syntax, length, *object.ImageStream()));
}
