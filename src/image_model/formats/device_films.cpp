/*
 * Reads frame streams of two formats. A loader reads the header and makes a picture of that size,
 * then hands ReadDeviceFrames a function that turns the bytes of one frame into pixels in the
 * image's buffer. With several frames each unpacked one is copied on to a film file, and at the
 * end the first is brought back into the buffer.
 */
#include "image_model/image/isobr.h"

#include "image_model/formats/unpacker.h"
#include "platform/files/byte_stream.h"
#include "platform/files/record_fields.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <stdexcept>

// Frame streams of X-ray cameras: one frame is a picture, several are a film.

namespace {

constexpr const char *ReadError = "Ошибка чтения изображения.\r\n";

// Two pixels lie in three bytes; both take their low half from the middle one's.
void UnpackPixels12(TByteSpan packed, TIsobr &image)
{
    // Bytes AB CD 12 hold two pixels: the first is ABD, from all of AB and the low half of CD, the
    // second 12D, from the same half and all of 12. The first moves on by one byte, the second by
    // two. The turn runs on from row to row, since with an odd width a row begins in the middle of
    // a triple.
    const std::uint8_t *byte = packed.data();
    bool isOdd = false;
    for (int y = 0; y < image.Height(); ++y) {
        auto *target = reinterpret_cast<std::uint16_t *>(image.GetLines(0, y));
        for (int x = 0; x < image.Width(); ++x, isOdd = !isOdd) {
            target[x] = static_cast<std::uint16_t>(isOdd ? (byte[0] & 15) + (byte[1] << 4)
                                                         : byte[0] << 4 | (byte[1] & 15));
            byte += isOdd ? 2 : 1;
        }
    }
}

} // namespace

void TIsobr::ReadDeviceFrames(TByteStream &stream, int count, double rate, std::int64_t frameSize,
                              const std::function<void(TByteSpan)> &take)
{
    // The size is checked before memory is taken for a frame, so a header with absurd numbers
    // fails here.
    if (frameSize <= 0 || stream.BytesLeft() < frameSize)
        RaiseDamagedImage();
    // Three packed pixels count as 4 bytes, and the third reads bytes 3 and 4. The extra byte is
    // zero, and so is the low half it gives.
    constexpr std::size_t behindLast = 1; // the last of an odd number of packed pixels looks there
    TByteBuffer frame = TByteBuffer::Zeroed(static_cast<std::size_t>(frameSize) + behindLast);
    TFileStream *const film = count > 1 ? &CreateKinoFile() : nullptr;
    if (film)
        FKinoFrameRate = std::isfinite(rate) && rate > 0 ? rate : 0;
    // The first frame is read whatever the count says, even if that is 0 or negative.
    do {
        stream.ReadExactly(frame.Data(), static_cast<std::size_t>(frameSize));
        take(frame.Span());
        if (film)
            film->Write(FDIB.Bits.Data(), FDIB.Bits.Size());
        // Counts frames really read, so a film that was cut short ends with fewer than its header
        // names.
        ++FKinoFrameCount;
    } while (FKinoFrameCount < count && stream.BytesLeft() >= frameSize);
    CalculateMinMax();
    if (film) {
        // The buffer still holds the last frame. What was written must reach the file before frame
        // 0 is fetched from it.
        film->Flush();
        MoveImageFrameFromKino(0);
    }
}

void TIsobr::LoadFromStreamAPLR(TByteStream &stream)
{
    ReadOrFree(ReadError, [&] {
        struct {
            std::int32_t BitsPerPixel, Width, Height, Unused, FrameCount;
            std::uint32_t FrameRate;
        } header;
        // Six fields of four bytes each leave no gaps, so the structure can be filled straight
        // from the stream.
        stream.ReadExactly(&header, sizeof header);
        if (header.BitsPerPixel != 12 && header.BitsPerPixel != 16)
            throw std::runtime_error("Формат не поддерживается: BitsPerPixel="
                                     + std::to_string(header.BitsPerPixel));
        CreateDevicePicture(header.Width, header.Height);
        if (header.BitsPerPixel == 16)
            ReadDeviceFrames(stream, header.FrameCount, header.FrameRate, SizeIsobr(), [&](TByteSpan frame) {
                // The length is that of the picture, as the span is one byte longer than the
                // frame.
                std::memcpy(FDIB.Bits.Data(), frame.data(), FDIB.Bits.Size());
            });
        else
            ReadDeviceFrames(stream, header.FrameCount, header.FrameRate,
                             std::int64_t{header.Width} * header.Height * 12 / 8,
                             [&](TByteSpan frame) { UnpackPixels12(frame, *this); });
    });
}

void TIsobr::LoadFromStreamGigEVision(TByteStream &stream)
{
    constexpr int knownMark = 1, knownPixels = 3;
    // Asked before ReadOrFree, so a stream with another mark leaves the image as it was.
    if (ReadValue<std::uint16_t>(stream) != knownMark)
        return;
    ReadOrFree(ReadError, [&] {
        const auto width = ReadValue<std::int32_t>(stream), height = ReadValue<std::int32_t>(stream);
        if (ReadValue<std::uint8_t>(stream) != knownPixels)
            throw std::runtime_error("Формат не поддерживается.");
        const auto windowWidth = ReadValue<std::int32_t>(stream),
                   windowCenter = ReadValue<std::int32_t>(stream),
                   frameCount = ReadValue<std::int32_t>(stream);
        const auto rate = ReadValue<float>(stream);
        CreateDevicePicture(width, height);
        ReadDeviceFrames(stream, frameCount, rate, std::int64_t{width} * height * 2, [&](TByteSpan frame) {
            // A fresh view for each frame, so that the rows begin again at its first byte and at
            // the top of the picture.
            TViewStream rows(frame);
            ReadRowsFromTop(rows);
        });
        // Set after the frames, so that nothing worked out while reading them replaces the window
        // of the file.
        FIsobrData.WWidth = windowWidth;
        FIsobrData.WCenter = windowCenter;
    });
}
