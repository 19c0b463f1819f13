/*
 * Declares a graphic that holds one PCX picture and, derived from it, one for files with several,
 * which answers anew how to recognise, count, load, save and append.
 */
#pragma once

#include "imaging/graphics/dib_graphic.h"

class TPcxGraphic : public TDibGraphic {
public:
    bool CanLoadFromStream(TByteStream &stream) const override;
    void SaveToStream(TByteStream &stream) override; // leaves the stream behind the resolution

protected:
    std::unique_ptr<TDibGraphic> NewOfSameClass() const override { return std::make_unique<TPcxGraphic>(); }
    void SingleLoadFromStream(TByteStream &stream, int imageToLoad) override;
    const char *ClassName() const override { return "TPcxGraphic"; }
    // Takes bytes instead of a stream and is protected, so a derived class can hand over a part of
    // a larger file. The span must end where the picture's file ends, because the palette is
    // looked for there.
    void LoadPage(TByteSpan file);
};

// Several PCX files behind a table of their places.
class TDcxGraphic : public TPcxGraphic {
public:
    bool CanLoadFromStream(TByteStream &stream) const override;
    int GetImageCount(TByteStream &stream) const override;
    void SaveToStream(TByteStream &stream) override;
    void AppendToStream(TByteStream &stream) override;

protected:
    std::unique_ptr<TDibGraphic> NewOfSameClass() const override { return std::make_unique<TDcxGraphic>(); }
    void SingleLoadFromStream(TByteStream &stream, int imageToLoad) override;
    const char *ClassName() const override { return "TDcxGraphic"; }
};
