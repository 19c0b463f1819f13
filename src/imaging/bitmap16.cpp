/*
 * Draws lines and text into a buffer of 16-bit grey values that lie row after row without padding.
 * Lines take the brightest value of the current bit depth, while text is first rendered by Qt in
 * black and white and then stamped onto the buffer. Drawing tests each pixel with Contains;
 * GetPixelPtr makes no such test and relies on its caller.
 */
#include "imaging/bitmap16.h"

#include <QFontMetrics>
#include <QImage>
#include <QPainter>

#include <algorithm>
#include <cstdlib>
#include <stdexcept>
#include <utility>

namespace {

// Smooth edges would not be the pure white that marks a text's pixels.
QFont WithHardEdges(QFont font)
{
    font.setStyleStrategy(QFont::NoAntialias);
    return font;
}

// Distances between coordinates within it multiply without overflow.
constexpr int Farthest = 1 << 29;

} // namespace

void TDicomBitmap16::SetSize(int width, int height)
{
    if (width == FWidth && height == FHeight)
        return;
    if (width < 0 || height < 0)
        throw std::invalid_argument("A bitmap cannot have a negative size");
    // The product is formed in size_t, as 50000 by 50000 would overflow an int. The new sizes are
    // recorded only once the buffer has been made.
    FData.assign(static_cast<std::size_t>(width) * static_cast<std::size_t>(height), 0);
    FWidth = width;
    FHeight = height;
}

void TDicomBitmap16::SetDataBits(int bits)
{
    if (bits < 9 || bits > 16)
        return;
    FDataBits = bits;
    // 12 bits give 4095 and 16 bits 65535. Pixels already drawn keep their values.
    FMaxRange = (1 << bits) - 1;
}

std::uint16_t TDicomBitmap16::GetPixelS(int x, int y) const
{
    return Contains(x, y) ? FData[static_cast<std::size_t>(y) * FWidth + x] : 0;
}

void TDicomBitmap16::SetPixelS(int x, int y, std::uint16_t value)
{
    if (Contains(x, y))
        *GetPixelPtr(x, y) = value;
}

void TDicomBitmap16::LineS(int x1, int y1, int x2, int y2, std::uint16_t, bool last)
{
    const auto value = static_cast<std::uint16_t>(FMaxRange);
    // A slanted line includes both its ends, whatever last says.
    if (x1 != x2 && y1 != y2) {
        DrawSlantedLine(x1, y1, x2, y2);
        return;
    }
    const bool vertical = x1 == x2;
    const int from = vertical ? y1 : x1, to = vertical ? y2 : x2;
    // The range holds the start but not the end in either direction: 2 to 5 draws 2, 3, 4, and 5
    // to 2 draws 3, 4, 5. A line of no length draws nothing here, so only last gives it a pixel.
    const int first = std::max(to < from ? to + 1 : from, 0);
    const int end = std::min(to < from ? from + 1 : to, vertical ? FHeight : FWidth);
    for (int i = first; i < end; ++i)
        SetPixelS(vertical ? x1 : i, vertical ? i : y1, value);
    if (last)
        SetPixelS(x2, y2, value);
}

void TDicomBitmap16::DrawSlantedLine(int x1, int y1, int x2, int y2)
{
    // Distances are then at most 2^30, so the doubled product below stays within 2^61.
    for (int *coordinate : {&x1, &y1, &x2, &y2})
        *coordinate = std::clamp(*coordinate, -Farthest, Farthest);
    const bool steep = std::abs(y2 - y1) > std::abs(x2 - x1);
    // From here on x is the longer axis, so one pixel per step leaves no gaps. SetPixelS gets the
    // coordinates swapped back.
    if (steep) {
        std::swap(x1, y1);
        std::swap(x2, y2);
    }
    // Going from left to right in any case makes a line hit the same pixels whichever end was
    // given first.
    if (x1 > x2) {
        std::swap(x1, x2);
        std::swap(y1, y2);
    }
    const std::int64_t length = x2 - x1, rise = std::abs(y2 - y1);
    const int first = std::max(x1, 0), end = std::min(x2, (steep ? FHeight : FWidth) - 1);
    for (int x = first; x <= end; ++x) {
        // One step aside whenever the distance gathered exceeds half the length.
        const std::int64_t gathered = 2 * (std::int64_t{x} - x1) * rise;
        // Rounds to the nearest row, with an exact half staying on the nearer one. From (0,0) to
        // (4,2) the rows are 0, 0, 1, 1, 2.
        const std::int64_t steps = (gathered + length - 1) / (2 * length);
        const auto y = static_cast<int>(y1 < y2 ? y1 + steps : y1 - steps);
        SetPixelS(steep ? y : x, steep ? x : y, static_cast<std::uint16_t>(FMaxRange));
    }
}

void TDicomBitmap16::TextOut(int x, int y, const QString &text)
{
    RenderText(x, y, text, 0, FPenColor);
}

void TDicomBitmap16::RenderText(int x, int y, const QString &text, int, TColor)
{
    QImage image(TextWidth(text), TextHeight(text), QImage::Format_RGB32);
    // An empty text has no width, which gives a null image that cannot be painted on.
    if (image.isNull())
        return;
    image.fill(Qt::black);
    QPainter painter(&image);
    painter.setFont(WithHardEdges(FFont));
    painter.setPen(Qt::white);
    // Qt places text by its baseline, so the ascent brings its top to row 0.
    painter.drawText(0, painter.fontMetrics().ascent(), text);
    painter.end();

    for (int row = 0; row < image.height(); ++row) {
        const auto *pixels = reinterpret_cast<const QRgb *>(image.constScanLine(row));
        for (int i = 0; i < image.width(); ++i) {
            if (qBlue(pixels[i]) == 255 && Contains(x + i, y + row)) {
                std::uint16_t &pixel = *GetPixelPtr(x + i, y + row);
                // Bright pixels turn black and the others brightest: at 12 bits 2047 becomes 4095
                // and 2048 becomes 0.
                pixel = static_cast<std::uint16_t>(pixel > FMaxRange / 2 ? 0 : FMaxRange);
            }
        }
    }
}

int TDicomBitmap16::TextWidth(const QString &text) const
{
    // Measured with the font that RenderText draws with, since its image is sized from this.
    return QFontMetrics(WithHardEdges(FFont)).horizontalAdvance(text);
}

int TDicomBitmap16::TextHeight(const QString &) const
{
    return QFontMetrics(WithHardEdges(FFont)).height();
}
