/*
 * Adds up a range of cine frames sample by sample and shows the sum as a picture. SumKinoFrames
 * feeds each frame to TSampleSums::Add, which keeps 64-bit totals and tells whether they still fit
 * the film's sample size. Picture is taken only if the whole range fits; otherwise an exception
 * names the longest range that does.
 */
#include "viewer/measuring/kino_sum.h"

#include "image_model/image/isobr.h"
#include "platform/rounding.h"

#include <cstring>
#include <limits>
#include <stdexcept>

namespace {

// Of stored values, or of the parts of colours: bytes or 16-bit words.
class TSampleSums {
public:
    explicit TSampleSums(const TIsobr &film)
        : FIsWord(film.IsGrey16()),
          FIsSigned(FIsWord && !film.DicomHeaderData().PixelRepresentation),
          FRowSize(static_cast<std::size_t>(film.WidthByte())),
          FRowSamples(static_cast<std::size_t>(film.Width()) * (FIsWord ? 1 : film.BitCount() / 8)),
          FSums(FRowSamples * static_cast<std::size_t>(film.Height()))
    {
        // The densities are summed: an intercept counts once for each frame.
        const double slope = film.DicomHeaderData().RescaleSlope;
        if (FIsWord && slope > 0)
            FInterceptOfFrame = film.RescaleIntercept() / slope;
    }

    bool Add(TByteSpan frame) // false: the sum is too large for a picture
    {
        // The picture keeps the film's intercept, which covers one frame, so the others are added
        // here. With slope 1 and intercept -1024, three samples of 1000 give 3000 - 2048 = 952,
        // which reads as -72, three times the density -24.
        FIntercept = RoundTo<std::int64_t>(FInterceptOfFrame * FFrameCount++);
        std::int64_t lowest = std::numeric_limits<std::int64_t>::max(), highest = -lowest;
        for (std::size_t i = 0; i < FSums.size(); ++i) {
            FSums[i] += Read(frame.data() + PlaceOf(i));
            lowest = std::min(lowest, FSums[i]);
            highest = std::max(highest, FSums[i]);
        }
        // The limit is 255 for bytes, 32767 for signed words and 65535 for unsigned ones. A sum
        // that misses it stays accumulated, as a negative intercept can bring later sums back into
        // range.
        const int limit = !FIsWord ? 0xFF : FIsSigned ? 0x7FFF : 0xFFFF;
        return lowest + FIntercept >= (FIsSigned ? -limit - 1 : 0) && highest + FIntercept <= limit;
    }
    TByteBuffer Picture() const
    {
        // Zeroed because rows can be longer than their samples, and the padding is never written.
        TByteBuffer bits = TByteBuffer::Zeroed(FRowSize * (FSums.size() / FRowSamples));
        for (std::size_t i = 0; i < FSums.size(); ++i) {
            const std::int64_t value = FSums[i] + FIntercept;
            // Copies the low bytes of the 64-bit value, which relies on little-endian order and on
            // the last Add having returned true.
            std::memcpy(bits.Data() + PlaceOf(i), &value, FIsWord ? 2 : 1);
        }
        return bits;
    }

private:
    std::size_t PlaceOf(std::size_t sample) const
    {
        // With 9 one-byte samples in rows of 12 bytes, sample 10 is the second of row 1 and lies
        // at byte 13.
        return sample / FRowSamples * FRowSize + sample % FRowSamples * (FIsWord ? 2 : 1);
    }
    int Read(const std::uint8_t *sample) const
    {
        if (!FIsWord)
            return *sample;
        std::uint16_t word = 0;
        std::memcpy(&word, sample, sizeof word);
        return FIsSigned ? static_cast<std::int16_t>(word) : word;
    }

    // The order matters: members are initialised as declared, and later ones are computed from
    // FIsWord and FRowSamples.
    const bool FIsWord, FIsSigned;
    const std::size_t FRowSize, FRowSamples;
    std::vector<std::int64_t> FSums;
    double FInterceptOfFrame = 0;
    std::int64_t FIntercept = 0; // what the frames after the first one add
    int FFrameCount = 0;
};

} // namespace

void SumKinoFrames(TIsobr &image, int firstFrame, int lastFrame)
{
    const TImgRef pixels(image);
    TSampleSums sums(image);
    int frame = firstFrame, lastFitting = firstFrame;
    image.ForEachKinoFrame(
        [&](TByteSpan bits) {
            if (sums.Add(bits))
                lastFitting = frame;
            ++frame;
        },
        firstFrame, lastFrame);
    // Only the sum of the whole range has to fit. If frames 0 to 9 are asked for and the last
    // fitting total is at frame 6, the message offers 1-7, and no sum is shown.
    if (lastFitting != lastFrame)
        throw std::runtime_error(
            QStringLiteral("Сумма кадров %1-%2 не помещается в изображение. Наибольший диапазон: %1-%3.")
                .arg(firstFrame + 1)
                .arg(lastFrame + 1)
                .arg(lastFitting + 1)
                .toStdString());
    image.ShowKinoSum(sums.Picture());
}
