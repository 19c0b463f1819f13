#pragma once

#include "platform/colors.h"

#include <QFont>
#include <QString>

#include <cstdint>
#include <vector>

// A grey picture of up to 16 significant bits, for printers that take more than 8.
// Drawing outside of it is ignored.
class TDicomBitmap16 {
public:
    int Width() const { return FWidth; }
    int Height() const { return FHeight; }
    void SetSize(int width, int height); // clears the pixels unless the size stays

    const QFont &Font() const { return FFont; }
    void SetFont(const QFont &font) { FFont = font; }
    TColor PenColor() const { return FPenColor; }
    void SetPenColor(TColor color) { FPenColor = color; }
    int DataBits() const { return FDataBits; }
    void SetDataBits(int bits); // 9 to 16, others are ignored
    int MaxRange() const { return FMaxRange; }

    std::uint16_t *GetData() { return FData.data(); }
    std::uint16_t *GetScanLine(int index) { return GetPixelPtr(0, index); }
    std::uint16_t *GetPixelPtr(int x, int y)
    {
        return FData.data() + static_cast<std::ptrdiff_t>(y) * FWidth + x;
    }
    std::uint16_t GetPixelS(int x, int y) const; // 0 outside
    void SetPixelS(int x, int y, std::uint16_t value);

    // Draws with the brightest value, whatever value is given. The end point of a horizontal
    // or vertical line is drawn only with last set.
    void LineS(int x1, int y1, int x2, int y2, std::uint16_t value, bool last);

    // Text contrasts with what lies below it; it has no colour of its own.
    void TextOut(int x, int y, const QString &text);
    void RenderText(int x, int y, const QString &text, int aaLevel, TColor color);
    int TextWidth(const QString &text) const;
    int TextHeight(const QString &text) const;

private:
    bool Contains(int x, int y) const { return x >= 0 && x < FWidth && y >= 0 && y < FHeight; }
    void DrawSlantedLine(int x1, int y1, int x2, int y2);

    std::vector<std::uint16_t> FData;
    int FWidth = 0, FHeight = 0;
    QFont FFont;
    TColor FPenColor;
    int FDataBits = 12;
    int FMaxRange = 4095;
};
