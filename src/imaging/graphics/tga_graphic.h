/*
 * Plugs Targa pictures into the shared DIB loading and saving, so that a stream can be tested, one
 * image loaded and a picture of the same class created.
 */
#pragma once

#include "imaging/graphics/dib_graphic.h"

// Truevision Targa.
class TTgaGraphic : public TDibGraphic {
public:
    bool CanLoadFromStream(TByteStream &stream) const override;
    void SaveToStream(TByteStream &stream) override; // 8 bits and true colour only

protected:
    std::unique_ptr<TDibGraphic> NewOfSameClass() const override { return std::make_unique<TTgaGraphic>(); }
    void SingleLoadFromStream(TByteStream &stream, int imageToLoad) override;
    const char *ClassName() const override { return "TTgaGraphic"; }
};
