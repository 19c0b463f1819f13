/*
 * Builds the line below the images out of two progress bars, three fields for the pixel and a
 * strip painted with the current palette. The bars start hidden and are public, so whoever runs a
 * load shows and advances them. Pixel texts stay until ShowPixel replaces them or ClearPixel
 * empties them, while the strip repaints itself when its palette type changes.
 */
#include "viewer/frame/status_line.h"

#include "image_model/image/palettes.h"
#include "platform/rounding.h"

#include <QHBoxLayout>
#include <QLabel>
#include <QPainter>
#include <QProgressBar>

namespace {

// Narrow windows shorten the strips; they must not widen a window.
void SetStripSize(QWidget &strip)
{
    strip.setFixedHeight(strip.fontMetrics().height());
    strip.setMinimumWidth(20);
    // The limit grows with the font: a font 16 pixels high allows strips up to 224 wide.
    strip.setMaximumWidth(14 * strip.fontMetrics().height());
    strip.setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
}

} // namespace

class TStatusLine::TPaletteStrip : public QWidget {
public:
    explicit TPaletteStrip(QWidget *parent) : QWidget(parent) { SetStripSize(*this); }

    void SetPalette(TPaletteType palette)
    {
        // A repeated type costs no repaint. The strip starts as tpCustom, so it is grey before the
        // first call.
        if (palette == FPalette)
            return;
        FPalette = palette;
        update();
    }

protected:
    void paintEvent(QPaintEvent *) override
    {
        QPainter canvas(this);
        if (FPalette == tpCustom) {
            canvas.fillRect(rect(), QColor(200, 200, 200));
            return;
        }
        const TRGBPalette colors = MakeTypePalette(FPalette);
        for (int x = 0; x < width(); ++x) {
            // Spreads the 256 colours over the width so that both ends are reached: in a strip 52
            // pixels wide, x = 1 takes colour 5 and x = 51 takes colour 255.
            const TRGBQuad &color = colors[static_cast<std::size_t>(RoundEven(x * 255.0 / (width() - 1)))];
            canvas.fillRect(x, 0, 1, height(), QColor(color.Red, color.Green, color.Blue));
        }
    }

private:
    TPaletteType FPalette = tpCustom;
};

namespace {

QProgressBar *NewProgressBar(QWidget *parent, const QString &format)
{
    auto *bar = new QProgressBar(parent);
    SetStripSize(*bar);
    bar->setFormat(format);
    bar->hide();
    return bar;
}

QLabel *NewField(QWidget *parent, const char *widest)
{
    auto *field = new QLabel(parent);
    field->setFrameStyle(QFrame::Panel | QFrame::Sunken);
    field->setAlignment(Qt::AlignCenter);
    field->setMinimumWidth(field->fontMetrics().horizontalAdvance(widest) + 8);
    // Empty labels are lower, and the images above must not move when they fill.
    field->setFixedHeight(field->fontMetrics().height() + 2 * field->frameWidth());
    return field;
}

} // namespace

TStatusLine::TStatusLine(QWidget *parent)
    : QWidget(parent),
      StudyProgress(NewProgressBar(this, "Исследование %v из %m")),
      ImageProgress(NewProgressBar(this, "Изображение %v из %m")),
      FX(NewField(this, "00000")),
      FY(NewField(this, "00000")),
      FValue(NewField(this, "000:000:000")),
      FPalette(new TPaletteStrip(this))
{
    auto *layout = new QHBoxLayout(this);
    layout->setContentsMargins(8, 2, 20, 2);
    layout->setSpacing(10);
    layout->addWidget(StudyProgress, 1);
    layout->addWidget(ImageProgress, 1);
    // Takes up the free room while the bars are hidden, which keeps the pixel fields to the right.
    layout->addStretch(1);
    for (const auto &[caption, field] : {std::pair("X", FX), std::pair("Y", FY), std::pair("P", FValue)}) {
        auto *pair = new QHBoxLayout;
        pair->setSpacing(4);
        pair->addWidget(new QLabel(caption, this));
        pair->addWidget(field);
        layout->addLayout(pair);
    }
    layout->addSpacing(10);
    layout->addWidget(FPalette, 1);
}

// The pixel must lie inside the image, as it is read without a check here; the frame tests this
// before it calls.
void TStatusLine::ShowPixel(TIsobr &image, TPoint pixel)
{
    const int value = image.GetPixels(pixel.X, pixel.Y);
    FX->setText(QString::number(pixel.X));
    FY->setText(QString::number(pixel.Y));
    // Up to 16 bits the value is one number. Above that it holds three bytes, shown from the
    // highest down: 0x0A141E gives 10:20:30.
    FValue->setText(image.BitCount() <= 16
                        ? QString::number(value)
                        : QString::asprintf("%d:%d:%d", value >> 16 & 0xFF, value >> 8 & 0xFF, value & 0xFF));
}

void TStatusLine::ClearPixel()
{
    for (QLabel *field : {FX, FY, FValue})
        field->clear();
}

void TStatusLine::ShowPalette(TPaletteType palette)
{
    FPalette->SetPalette(palette);
}
