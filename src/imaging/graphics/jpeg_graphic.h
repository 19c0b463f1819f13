#pragma once

#include "imaging/graphics/dib_graphic.h"

// Grey (8 bits) or colour. Raises for a damaged file, or one that is cut off.
QImage ReadJpegFile(TByteSpan file);

class TJpegGraphic : public TDibGraphic {
public:
    bool CanLoadFromStream(TByteStream &stream) const override;
    void SaveToStream(TByteStream &stream) override; // grey and true colour only

    int SaveQuality = 80; // 1 to 100
    bool SaveProgressive = false, OptimizedHuffmanCodes = false;

protected:
    std::unique_ptr<TDibGraphic> NewOfSameClass() const override { return std::make_unique<TJpegGraphic>(); }
    void SingleLoadFromStream(TByteStream &stream, int imageToLoad) override;
    const char *ClassName() const override { return "TJpegGraphic"; }
};
