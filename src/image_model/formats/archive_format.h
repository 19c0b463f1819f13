#pragma once

#include <cstdint>
#include <numeric>
#include <string_view>
#include <vector>

// What begins every image record of the archive.
enum TArchivePackKind : std::uint8_t { apkRaw, apkZlib, apkJpeg, apkKino, apkAVI };
enum TArchiveKinoPack : std::uint8_t { akpRaw = 0, akpLZW = 1, akpJpeg = 3, akpZlib = 5 };

#pragma pack(push, 1)
struct TArchiveHeader {
    std::uint16_t Word = 0; // tells the layout
    std::int32_t ImageSize = 0;
    TArchivePackKind PackKind = apkRaw;
    TArchiveKinoPack KinoPack = akpRaw;
    std::uint16_t Reserved1 = 0;
    std::int32_t Reserved2 = 0;
};
#pragma pack(pop)
static_assert(sizeof(TArchiveHeader) == 14);

// Since the first of these words the layout has only grown.
constexpr std::uint16_t FirstCurrentWord = 19872, WordWithOverlays = 19873, WordWithTools = 19875,
                        CurrentWord = 19875;

// Records without a picture begin with this and a version digit.
constexpr std::string_view NoPictureMark = "DSRE";
constexpr int ArchiveLutSize = 256;

// What records have where an image has no look-up table of its own: then that of its header counts.
// Where the user has switched off that one, too, a level differs. Nobody sees it, and older versions
// take the table for the user's.
inline std::vector<std::uint8_t> StraightArchiveLut(bool isHeaderLutOff = false)
{
    std::vector<std::uint8_t> lut(ArchiveLutSize);
    std::iota(lut.begin(), lut.end(), std::uint8_t{0});
    if (isHeaderLutOff)
        lut[1] = 0;
    return lut;
}
