/*
 * Makes the synthetic pictures on which the codec tests run, together with their names for test
 * reports. The same arguments give the same pixels each time, as the noise comes from a generator
 * with a fixed seed.
 */
#pragma once

#include "imaging/codecs/frame_layout.h"
#include "platform/byte_buffer.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <random>
#include <string>
#include <vector>

struct TPicture {
    std::string Name;
    TFrameLayout Layout;
    int BitsStored = 8;
    bool Signed = false;
    std::vector<std::uint8_t> Pixels;
};

// A slope with a little noise, as scanners make them; it reaches both ends of the range.
inline TPicture MakePicture(const std::string &name, TFrameLayout layout, int bitsStored,
                            bool isSigned = false)
{
    TPicture picture{name, layout, bitsStored, isSigned, {}};
    std::minstd_rand random(42);
    const int low = isSigned ? -(1 << (bitsStored - 1)) : 0;
    const int range = (1 << bitsStored) - 1;
    // The largest value of column + y, 106 for 67 by 41, so the slope reaches the full range at
    // the last pixel. A picture of one pixel would divide by zero.
    const int lines = layout.Width + layout.Height - 2;
    for (int y = 0; y < layout.Height; ++y) {
        for (int x = 0; x < layout.Width * layout.SamplesPerPixel; ++x) {
            const int column = x / layout.SamplesPerPixel, sample = x % layout.SamplesPerPixel;
            const int slope = static_cast<int>(std::int64_t{range} * (column + y) / lines);
            // Noise of 0, 1 or 2 ends up as 0, 0 or 1 added below. It is off near both ends, so no
            // value leaves the range.
            const int noise = static_cast<int>(random() % 3) * (slope > 2 && slope < range - 2);
            const int value = low + (sample == 1 ? range - slope : slope + noise - (noise > 0));
            picture.Pixels.push_back(static_cast<std::uint8_t>(value));
            // The low byte goes first and signed values fill the whole word: -2048 becomes 00 F8.
            if (layout.BitsAllocated > 8)
                picture.Pixels.push_back(static_cast<std::uint8_t>(value >> 8));
        }
    }
    return picture;
}

inline std::vector<std::uint8_t> Bytes(TByteSpan span)
{
    return {span.begin(), span.end()};
}

// For parametrised tests: their names, and no pixel dumps in messages.
inline std::string PictureName(const testing::TestParamInfo<TPicture> &picture)
{
    return picture.param.Name;
}
inline void PrintTo(const TPicture &picture, std::ostream *out)
{
    *out << picture.Name;
}
