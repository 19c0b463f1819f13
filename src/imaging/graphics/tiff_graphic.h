/*
 * Declares the TIFF picture, which adds compression, strips, text tags and several pages to the
 * DIB base. Loading fills the compression, strip height and tag fields from the page read, and
 * saving writes them out again, so a loaded picture keeps them unless they are changed in between.
 * The pixel work passes through a TTiffFile that the loading and saving methods create for one
 * call.
 */
#pragma once

#include "imaging/graphics/dib_graphic.h"

#include <array>
#include <string>

class TTiffFile;

// The values index the name table and the table of library constants used for saving; a change of
// order has to be made there too.
enum TTiffCompression : std::uint8_t {
    tcNone,
    tcPackbits,
    tcGroup3_1d,
    tcGroup3_2d,
    tcGroup4,
    tcZLib,
    tcJPEG
};

// Read and Write act separately. Loading empties Value when Read is off or the file lacks the tag.
struct TCustomTiffTag {
    bool Read = false, Write = false;
    std::string Value;
};

class TTiffGraphic : public TDibGraphic {
public:
    // The words of deep grey pages, of which the picture shows the high bytes. Rows top-down,
    // not padded.
    using TPages16 = std::vector<std::vector<std::uint16_t>>;

    TTiffGraphic();
    void NewImage(int width, int height, TImageFormat format, const TGraphicPalette &palette = {},
                  int xDotsPerInch = 0, int yDotsPerInch = 0) override;

    bool CanLoadFromStream(TByteStream &stream) const override;
    int GetImageCount(TByteStream &stream) const override;
    void LoadFromStreamEx(TByteStream &stream, TPages16 &pages);
    void SaveToStream(TByteStream &stream) override;
    // Adds the picture as a further page of the TIFF that begins at position 0, or starts one in
    // an empty stream.
    void AppendToStream(TByteStream &stream) override;

    TTiffCompression Compression() const { return FCompression; }
    void SetCompression(TTiffCompression value); // raises when the picture cannot have it
    int RowsPerStrip() const { return FRowsPerStrip; }
    void SetRowsPerStrip(int value);
    // Index 0 to 19 stands for tags 40000 to 40019; others raise std::out_of_range.
    TCustomTiffTag &CustomTiffTag(int index) { return FCustomTags.at(static_cast<std::size_t>(index)); }
    std::string &AnnotationTag() { return FCustomTags.front().Value; }

    // An empty text is left out when saving, except that software and date then get a default.
    std::string DocumentNameTag, ImageDescriptionTag, ScannerMakeTag, ScannerModelTag, PageNameTag,
        SoftwareTag, DateTimeTag, ArtistTag, HostComputerTag;
    int JpegQuality = 0; // 1 to 100; 0: the library's own

protected:
    std::unique_ptr<TDibGraphic> NewOfSameClass() const override;
    // Pages count from 1.
    void SingleLoadFromStream(TByteStream &stream, int imageToLoad) override;
    const char *ClassName() const override { return "TTiffGraphic"; }

private:
    struct TPage;
    // The pointer to member lets one loop reach the text fields of whichever picture is being
    // loaded or saved.
    struct TTextTag {
        std::uint32_t Tag;
        std::string TTiffGraphic::*Text;
    };
    static const std::array<TTextTag, 9> TextTags;

    void ReadTags(TTiffFile &file);
    void ReadRows(TTiffFile &file, const TPage &page);
    void ReadWords(TTiffFile &file);
    void ReadRGBA(TTiffFile &file);
    void WritePage(TTiffFile &file) const;
    void WriteDescription(TTiffFile &file) const;
    void WriteFormat(TTiffFile &file) const;
    void WriteRows(TTiffFile &file) const;
    bool IsFax() const;

    TTiffCompression FCompression = tcGroup4;
    int FRowsPerStrip;
    // The constructor asserts that the length equals TTiffFile::UserTagCount.
    std::array<TCustomTiffTag, 20> FCustomTags;
    TPages16 *FPages16 = nullptr; // while they are wanted
};
