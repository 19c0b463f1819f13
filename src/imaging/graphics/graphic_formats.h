#pragma once

#include "imaging/graphics/dib_graphic.h"

#include <span>

struct TDibGraphicFormat {
    const char *Extension; // upper case, without its dot
    const char *Description;
    std::unique_ptr<TDibGraphic> (*New)();
};

// Picks the class of a picture file by its name. TIFF and JPEG files have more to ask for
// than a picture; their readers are used directly.
std::span<const TDibGraphicFormat> DibGraphicFormats();
std::unique_ptr<TDibGraphic> NewDibGraphic(const QString &fileName); // null for other files
