#pragma once

#include "platform/geometry2d.h"

#include <QFont>
#include <QPen>

class QPainter;
class TDicomBitmap16;
struct TOverlayFont;

// Finished pictures, film pictures of 16 bits, and paper. What is written on them differs a
// little between the three.
enum TDrawTargetKind : std::uint8_t { dtBitmap32, dtBitmap16, dtCanvas };

// A picture on which texts and draw objects are drawn.
class TDrawTarget {
public:
    TDrawTarget(TDrawTargetKind kind, int width, int height) : Kind(kind), Width(width), Height(height) {}
    virtual ~TDrawTarget() = default;

    virtual void SetFont(const QFont &font) = 0;
    virtual int TextWidth(const QString &text) const = 0;
    virtual int TextHeight() const = 0;
    virtual void Text(int x, int y, const QString &text, const QColor &color) = 0; // top left corner
    void Line(TPoint from, TPoint to, const QPen &pen); // the ends may lie anywhere
    virtual QPainter *Canvas() { return nullptr; }      // null when there is none

    const TDrawTargetKind Kind;
    const int Width, Height;

private:
    virtual void DrawLine(TPoint from, TPoint to, const QPen &pen) = 0;
};

class TPainterTarget : public TDrawTarget {
public:
    TPainterTarget(QPainter &canvas, int width, int height, TDrawTargetKind kind = dtCanvas);
    void SetFont(const QFont &font) override;
    int TextWidth(const QString &text) const override;
    int TextHeight() const override;
    void Text(int x, int y, const QString &text, const QColor &color) override;
    QPainter *Canvas() override { return &FCanvas; }

private:
    void DrawLine(TPoint from, TPoint to, const QPen &pen) override;
    QPainter &FCanvas;
};

// Has neither colours nor wide lines.
class TBitmap16Target : public TDrawTarget {
public:
    explicit TBitmap16Target(TDicomBitmap16 &bitmap);
    void SetFont(const QFont &font) override;
    int TextWidth(const QString &text) const override;
    int TextHeight() const override;
    void Text(int x, int y, const QString &text, const QColor &color) override;

private:
    void DrawLine(TPoint from, TPoint to, const QPen &pen) override;
    TDicomBitmap16 &FBitmap;
};

// Points are those of a screen with 96 dots per inch, whatever the picture's resolution is.
QFont OverlayFontOfSize(const TOverlayFont &font, int points);

// A picture stretched into a rectangle of device pixels, each pixel as it is.
void StretchDrawBitmapDIB(QPainter &canvas, const TRect &rect, const QImage &bitmap);
