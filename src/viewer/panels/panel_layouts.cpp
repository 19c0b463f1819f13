/*
 * Reads and writes the two layout structs as binary records: an eight-byte signature, then counts
 * and values in a fixed order. Both LoadFromStream methods go through LoadOrDefault, which turns
 * an exception during reading into a default layout, so a half-read one is never assigned. The
 * writers do no checking. A change to the order or width of a field has to be made in reader and
 * writer alike.
 */
#include "viewer/panels/panel_layouts.h"

#include "platform/files/record_fields.h"

#include <algorithm>
#include <stdexcept>
#include <string_view>

namespace {

// Each has exactly eight characters: the writer puts out the whole text, and CheckSignature reads
// back eight bytes.
constexpr std::string_view PanelsSignature = "PNLCFG01", MPRSignature = "MPRCFG01";
constexpr int MaxCount = 100; // of rows or columns

// The exception ends in LoadOrDefault, so callers of LoadFromStream don't see this message.
void Check(bool condition)
{
    if (!condition)
        throw std::runtime_error("Сохранённое расположение панелей повреждено.");
}

void CheckSignature(TByteStream &stream, std::string_view signature)
{
    char bytes[8];
    stream.ReadExactly(bytes, sizeof bytes);
    Check(std::string_view(bytes, sizeof bytes) == signature);
}

void WriteSignature(TByteStream &stream, std::string_view signature)
{
    stream.Write(signature.data(), signature.size());
}

int ReadCount(TByteStream &stream)
{
    const int count = ReadValue<std::int32_t>(stream);
    Check(count >= 1 && count <= MaxCount);
    return count;
}

// A list length, checked against what the stream still holds.
int ReadLength(TByteStream &stream, int itemSize)
{
    const int length = ReadValue<std::int32_t>(stream);
    // Multiplied in 64 bits so that a huge length can't overflow. With items of 8 bytes and 20
    // bytes left, a length of 2 passes and 3 fails, before the caller allocates anything for it.
    Check(length >= 0 && std::int64_t{length} * itemSize <= stream.BytesLeft());
    return length;
}

std::vector<double> ReadShares(TByteStream &stream)
{
    std::vector<double> shares(static_cast<std::size_t>(ReadLength(stream, sizeof(double))));
    for (double &share : shares) {
        share = ReadValue<double>(stream);
        // NaN fails here as well, because both comparisons with it are false.
        Check(share > 0 && share <= 1);
    }
    return shares;
}

void WriteShares(TByteStream &stream, const std::vector<double> &shares)
{
    WriteValue<std::int32_t>(stream, static_cast<int>(shares.size()));
    for (const double share : shares)
        WriteValue<double>(stream, share);
}

TPanelsConfig ReadPanels(TByteStream &stream)
{
    CheckSignature(stream, PanelsSignature);
    TPanelsConfig config;
    config.RowCount = ReadCount(stream);
    config.ColCount = ReadCount(stream);
    // An item takes 8 bytes, two 32-bit counts. The length isn't compared with RowCount *
    // ColCount, since the two may differ.
    config.PanelsConfig.resize(static_cast<std::size_t>(ReadLength(stream, 8)));
    for (TPanelConfigItem &item : config.PanelsConfig) {
        item.RowCount = ReadCount(stream);
        item.ColCount = ReadCount(stream);
    }
    return config;
}

TPanelsMPRConfig ReadMPR(TByteStream &stream)
{
    CheckSignature(stream, MPRSignature);
    TPanelsMPRConfig config;
    config.MPRViewMode = ReadValue<std::uint8_t>(stream);
    config.RowHeights = ReadShares(stream);
    config.ColWidths = ReadShares(stream);
    const int rows = static_cast<int>(config.RowHeights.size());
    const int cols = static_cast<int>(config.ColWidths.size());
    // A row takes at least the 4 bytes of its own length, whatever it holds.
    Check(ReadLength(stream, 4) == rows);
    // Replaces the cells that a new config starts with. Otherwise the cells read below would be
    // appended behind the default ones.
    config.PanelMPRConfigItem.assign(config.RowHeights.size(), {});
    for (int row = 0; row < rows; ++row) {
        // 9 bytes a cell: one for the plane and four for each of the two ranges.
        Check(ReadLength(stream, 9) == cols);
        for (int col = 0; col < cols; ++col) {
            TPanelMPRConfigItem item;
            item.PanelTypes = ReadValue<std::uint8_t>(stream);
            item.RowsRange = ReadValue<std::int32_t>(stream);
            item.ColsRange = ReadValue<std::int32_t>(stream);
            // A cell may not span past the grid: in a layout of 2 rows, one in row 1 can have a
            // RowsRange of 1 at most. Zero is allowed, as empty cells have it.
            Check(item.RowsRange >= 0 && item.RowsRange <= rows - row && item.ColsRange >= 0
                  && item.ColsRange <= cols - col);
            config.PanelMPRConfigItem[static_cast<std::size_t>(row)].push_back(item);
        }
    }
    return config;
}

// T follows from the reader that is passed in. After a failure the stream stays where reading
// stopped, so nothing that follows in it can be relied on.
template <class T>
T LoadOrDefault(TByteStream &stream, T (*read)(TByteStream &))
{
    try {
        return read(stream);
    } catch (const std::exception &) {
        return {};
    }
}

} // namespace

void TPanelsConfig::LoadFromStream(TByteStream &stream)
{
    *this = LoadOrDefault(stream, &ReadPanels);
}

void TPanelsConfig::SaveToStream(TByteStream &stream) const
{
    WriteSignature(stream, PanelsSignature);
    WriteValue<std::int32_t>(stream, RowCount);
    WriteValue<std::int32_t>(stream, ColCount);
    WriteValue<std::int32_t>(stream, static_cast<int>(PanelsConfig.size()));
    for (const TPanelConfigItem &item : PanelsConfig) {
        WriteValue<std::int32_t>(stream, item.RowCount);
        WriteValue<std::int32_t>(stream, item.ColCount);
    }
}

// The presets are built once, at the first call, and shared by reference. The mode indexes the
// array directly, so it must lie between 0 and PresetCount - 1. An empty cell stands where a
// neighbour's span covers the place: in preset 0 the axial plane spans both rows of the left
// column, so the first cell of the second row is empty. Preset 0 has the same values as a default
// TPanelsMPRConfig.
const TPanelsMPRConfig &TPanelsMPRConfig::Preset(int mode)
{
    constexpr double third = 1.0 / 3, twoThirds = 2.0 / 3;
    constexpr std::uint8_t axial = 0, sagittal = 1, coronary = 2;
    static const TPanelsMPRConfig presets[PresetCount] = {
        {0, {0.5, 0.5}, {twoThirds, third}, {{{axial, 2, 1}, {coronary, 1, 1}}, {{}, {sagittal, 1, 1}}}},
        {1, {0.5, 0.5}, {third, twoThirds}, {{{coronary, 1, 1}, {axial, 2, 1}}, {{sagittal, 1, 1}, {}}}},
        {2, {twoThirds, third}, {0.5, 0.5}, {{{axial, 1, 2}, {}}, {{coronary, 1, 1}, {sagittal, 1, 1}}}},
        {3, {third, twoThirds}, {0.5, 0.5}, {{{coronary, 1, 1}, {sagittal, 1, 1}}, {{axial, 1, 2}, {}}}},
        {4, {1}, {third, third, third}, {{{axial, 1, 1}, {coronary, 1, 1}, {sagittal, 1, 1}}}},
        {5, {third, third, third}, {1}, {{{axial, 1, 1}}, {{coronary, 1, 1}}, {{sagittal, 1, 1}}}}};
    return presets[mode];
}

void TPanelsMPRConfig::LoadFromStream(TByteStream &stream)
{
    *this = LoadOrDefault(stream, &ReadMPR);
}

// Each row carries its own length, which ReadMPR compares with the number of column widths. A
// layout whose rows differ from that is written, but loads as the default.
void TPanelsMPRConfig::SaveToStream(TByteStream &stream) const
{
    WriteSignature(stream, MPRSignature);
    WriteValue<std::uint8_t>(stream, MPRViewMode);
    WriteShares(stream, RowHeights);
    WriteShares(stream, ColWidths);
    WriteValue<std::int32_t>(stream, static_cast<int>(PanelMPRConfigItem.size()));
    for (const auto &row : PanelMPRConfigItem) {
        WriteValue<std::int32_t>(stream, static_cast<int>(row.size()));
        for (const auto &item : row) {
            WriteValue<std::uint8_t>(stream, item.PanelTypes);
            WriteValue<std::int32_t>(stream, item.RowsRange);
            WriteValue<std::int32_t>(stream, item.ColsRange);
        }
    }
}
