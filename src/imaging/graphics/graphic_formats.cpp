/*
 * Maps the extensions of file names to the picture classes of the raster formats.
 * DibGraphicFormats hands out the table, and NewDibGraphic searches it and creates an empty
 * object, which the caller then loads.
 */
#include "imaging/graphics/graphic_formats.h"

#include "imaging/graphics/pcx_graphic.h"
#include "imaging/graphics/ppm_graphic.h"
#include "imaging/graphics/tga_graphic.h"

#include <QFileInfo>

namespace {

// Each instance is a plain function, so the table can hold its address.
template <class TGraphic>
std::unique_ptr<TDibGraphic> New()
{
    return std::make_unique<TGraphic>();
}

constexpr TDibGraphicFormat Formats[] = {
    {"PPM", "Portable Pixelmap", New<TPpmGraphic>},   {"PGM", "Portable Greymap", New<TPpmGraphic>},
    {"PBM", "Portable Bitmap", New<TPpmGraphic>},     {"PCX", "ZSoft PC Paintbrush", New<TPcxGraphic>},
    {"PCC", "ZSoft PC Paintbrush", New<TPcxGraphic>}, {"DCX", "DCX file", New<TDcxGraphic>},
    {"TGA", "Truevision Targa", New<TTgaGraphic>},    {"VST", "Truevision Vista", New<TTgaGraphic>},
    {"AFI", "Truevision Targa", New<TTgaGraphic>},
};

} // namespace

std::span<const TDibGraphicFormat> DibGraphicFormats()
{
    return Formats;
}

std::unique_ptr<TDibGraphic> NewDibGraphic(const QString &fileName)
{
    // Only the part behind the last dot counts: "scan.old.tga" gives "TGA".
    const QString extension = QFileInfo(fileName).suffix().toUpper();
    for (const TDibGraphicFormat &format : Formats)
        if (extension == format.Extension)
            return format.New();
    return nullptr;
}
