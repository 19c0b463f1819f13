#include "viewer/measuring/kino_sum.h"

#include "image_model/image/isobr.h"
#include "platform/rounding.h"

#include <algorithm>
#include <cstring>

namespace {

// Stored values, or the parts of colours.
class TSamples {
public:
    explicit TSamples(TIsobr &image)
        : FImage(image),
          FIsWord(image.IsGrey16()),
          FIsUnsigned(image.DicomHeaderData().PixelRepresentation),
          FRowSize(static_cast<std::size_t>(image.Width())
                   * static_cast<std::size_t>(FIsWord ? 1 : image.BitCount() / 8)),
          FSums(FRowSize * static_cast<std::size_t>(image.Height()))
    {
    }

    void AddFrame()
    {
        ForEach([this](const std::uint8_t *sample, std::int64_t &sum) { sum += Read(sample); });
    }
    // The densities are summed: an intercept counts once for each frame.
    void WriteSums(int frameCount)
    {
        const double slope = FImage.DicomHeaderData().RescaleSlope;
        const double excess = FIsWord && slope > 0 ? (frameCount - 1) * FImage.RescaleIntercept() / slope : 0;
        const std::int64_t lowest = FIsWord && !FIsUnsigned ? -32768 : 0;
        const std::int64_t highest = !FIsWord ? 255 : FIsUnsigned ? 65535 : 32767;
        ForEach([&](std::uint8_t *sample, std::int64_t sum) {
            const auto value = std::clamp(sum + RoundTo<std::int64_t>(excess), lowest, highest);
            std::memcpy(sample, &value, FIsWord ? 2 : 1);
        });
    }

private:
    int Read(const std::uint8_t *sample) const
    {
        if (!FIsWord)
            return *sample;
        std::uint16_t word = 0;
        std::memcpy(&word, sample, sizeof word);
        return FIsUnsigned ? word : static_cast<std::int16_t>(word);
    }
    template <class TVisit>
    void ForEach(const TVisit &visit)
    {
        auto sum = FSums.begin();
        for (int y = 0; y < FImage.Height(); ++y) {
            std::uint8_t *sample = FImage.GetLines(0, y);
            for (std::size_t i = 0; sample && i < FRowSize; ++i, sample += FIsWord ? 2 : 1)
                visit(sample, *sum++);
        }
    }

    TIsobr &FImage;
    const bool FIsWord, FIsUnsigned;
    const std::size_t FRowSize;
    std::vector<std::int64_t> FSums;
};

} // namespace

void SumKinoFrames(TIsobr &image, int firstFrame, int lastFrame)
{
    const TImgRef pixels(image);
    TSamples samples(image);
    for (int frame = firstFrame; frame <= lastFrame; ++frame) {
        image.MoveImageFrameFromKino(frame);
        samples.AddFrame();
    }
    image.Lock();
    samples.WriteSums(lastFrame - firstFrame + 1);
    image.UnLock();
    image.PixelsChanged();
    image.SetModified(true);
    image.SetSummaKadrKino(true);
}
