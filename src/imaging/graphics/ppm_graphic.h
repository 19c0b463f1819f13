#pragma once

#include "imaging/graphics/dib_graphic.h"

enum TPpmMode : std::uint8_t { pmAscii, pmBinary };

// Netpbm files: bitmaps (PBM), greys (PGM) and colours (PPM), as text or binary.
class TPpmGraphic : public TDibGraphic {
public:
    bool CanLoadFromStream(TByteStream &stream) const override;
    void SaveToStream(TByteStream &stream) override;

    TPpmMode Mode = pmAscii; // for writing; reading sets it

protected:
    std::unique_ptr<TDibGraphic> NewOfSameClass() const override { return std::make_unique<TPpmGraphic>(); }
    void SingleLoadFromStream(TByteStream &stream, int imageToLoad) override;
    const char *ClassName() const override { return "TPpmGraphic"; }
};
