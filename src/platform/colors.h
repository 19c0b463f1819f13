#pragma once

#include <QColor>

#include <cstdint>

// Two byte orders meet in stored settings and drawing code; each has a type of
// its own, so that they are never mixed silently.
struct TColor { // 0x00BBGGRR
    std::uint32_t Value = 0;
    bool operator==(const TColor &) const = default;
};

struct TRgb { // 0x00RRGGBB
    std::uint32_t Value = 0;
    bool operator==(const TRgb &) const = default;
};

inline TRgb ToRgb(TColor c)
{
    return {(c.Value & 0xFF) << 16 | (c.Value & 0xFF00) | (c.Value >> 16 & 0xFF)};
}

inline TColor ToColor(TRgb c)
{
    return {ToRgb(TColor{c.Value}).Value};
}

inline QColor ToQColor(TColor c)
{
    return QColor::fromRgb(ToRgb(c).Value);
}

inline QColor ToQColor(TRgb c)
{
    return QColor::fromRgb(c.Value);
}

inline TColor ToColor(const QColor &c)
{
    return ToColor(TRgb{c.rgb() & 0xFFFFFF});
}
