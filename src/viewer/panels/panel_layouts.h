#pragma once

#include <cstdint>
#include <vector>

class TByteStream;

// Layouts of the viewing area, as the settings keep them. A value that is damaged or of
// another kind loads as the default layout.

struct TPanelConfigItem {
    int RowCount = 1, ColCount = 1; // images in the panel
    bool operator==(const TPanelConfigItem &) const = default;
};

struct TPanelsConfig {
    int RowCount = 1, ColCount = 1; // panels
    std::vector<TPanelConfigItem> PanelsConfig{
        TPanelConfigItem()}; // may be more or fewer than there are panels

    void LoadFromStream(TByteStream &stream);
    void SaveToStream(TByteStream &stream) const;
    bool operator==(const TPanelsConfig &) const = default;
};

struct TPanelMPRConfigItem {
    static constexpr std::uint8_t EmptyCell = 255;
    std::uint8_t PanelTypes = EmptyCell; // the plane: axial, sagittal, coronary
    int RowsRange = 0, ColsRange = 0;    // cells that it spans
    bool operator==(const TPanelMPRConfigItem &) const = default;
};

struct TPanelsMPRConfig {
    std::uint8_t MPRViewMode = 0; // the preset that the layout comes from
    std::vector<double> RowHeights{0.5, 0.5}, ColWidths{2.0 / 3, 1.0 / 3}; // shares of the whole
    std::vector<std::vector<TPanelMPRConfigItem>> PanelMPRConfigItem{{{0, 2, 1}, {2, 1, 1}}, {{}, {1, 1, 1}}};

    static constexpr int PresetCount = 6;
    static const TPanelsMPRConfig &Preset(int mode);

    void LoadFromStream(TByteStream &stream);
    void SaveToStream(TByteStream &stream) const;
    bool operator==(const TPanelsMPRConfig &) const = default;
};
