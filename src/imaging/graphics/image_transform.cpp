/*
 * Runs changes on whole pictures, in place or into a second picture. In the base class Apply goes
 * through ApplyOnDest and copies the result back, while ApplyOnDest itself raises. The negative
 * works the other way round: Apply does the work, and ApplyOnDest calls it on a copy.
 */
#include "imaging/graphics/image_transform.h"

#include "dicom/kit_messages.h"
#include "imaging/graphics/graphic_error.h"

#include <cstring>

void TImageTransform::Apply(TDibGraphic &graphic) const
{
    TDibGraphic changed;
    ApplyOnDest(graphic, changed);
    graphic.Assign(changed);
}

void TImageTransform::ApplyOnDest(const TDibGraphic &, TDibGraphic &) const
{
    throw EPeloraError(
        QString::asprintf(MsgMethodNotImplemented, "\"ApplyOnDest\"", "TImageTransform").toStdString());
}

void TNegativeTransform::Apply(TDibGraphic &graphic) const
{
    TProgress progress(OnProgress);
    if (graphic.ImageFormat() == ifColor16 || graphic.ImageFormat() == ifColor256) {
        TGraphicPalette palette = graphic.Palette();
        // The indexes stay and their colours turn: 0x0000AA becomes 0xFFFF55.
        for (TRgb &color : palette)
            color.Value ^= 0xFFFFFF;
        // NewImage zeroes the pixels, so they are kept here and copied back.
        TDibGraphic old;
        old.Assign(graphic);
        graphic.NewImage(old.Width(), old.Height(), old.ImageFormat(), palette, old.XDotsPerInch(),
                         old.YDotsPerInch());
        for (int y = 0; y < old.Height(); ++y)
            std::memcpy(graphic.GetScanLine(y), old.GetScanLine(y), old.ScanLineSize());
    } else if (graphic.ImageFormat() != ifGray4096) {
        for (int y = 0; y < graphic.Height(); ++y) {
            std::uint8_t *line = graphic.GetScanLine(y);
            // In the grey formats this turns the index: at 4 bits 3 becomes 12, which in the
            // built-in palette is level 204 for 51.
            for (std::size_t i = 0; i < graphic.ScanLineSize(); ++i)
                line[i] = static_cast<std::uint8_t>(~line[i]);
            progress.Row(y, graphic.Height());
        }
    }
    progress.End();
}

void TNegativeTransform::ApplyOnDest(const TDibGraphic &source, TDibGraphic &dest) const
{
    dest.Assign(source);
    Apply(dest);
}
