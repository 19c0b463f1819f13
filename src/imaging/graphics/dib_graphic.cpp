/*
 * Holds a raster picture in memory and gives the classes of the file formats their pixel access,
 * conversion and paging. NewImage sets size, format, palette and a zeroed buffer together, and
 * both Assign methods build on it. Pixels are reached through GetScanLine, as palette indexes up
 * to 8 bits and as B, G, R bytes at 24. LoadFromStream relies on the virtual GetImageCount and
 * SingleLoadFromStream, which a format overrides; with several pages it keeps each as a frame and
 * copies the current one into this picture.
 */
#include "imaging/graphics/dib_graphic.h"

#include "dicom/kit_messages.h"
#include "imaging/graphics/graphic_error.h"
#include "platform/rounding.h"

#include <QImage>

#include <cstring>
#include <limits>

namespace {

constexpr int ScreenDotsPerInch = 96;
constexpr double InchesPerMeter = 39.370078740157480317;

int PelsPerMeter(int dotsPerInch)
{
    // 0 or less counts as 96 dots, which gives 3780 a metre; DotsPerInch brings that back to 96.
    return RoundTo((dotsPerInch > 0 ? dotsPerInch : ScreenDotsPerInch) * InchesPerMeter);
}

int DotsPerInch(int pelsPerMeter)
{
    return RoundTo(pelsPerMeter / InchesPerMeter);
}

// Pixels of 1, 4 and 8 bits; the leftmost has the highest bits.
int ShiftOf(int x, int bits)
{
    const int perByte = 8 / bits;
    // At 4 bits x = 0 gives 4 and x = 1 gives 0; at 1 bit x = 10 is the third pixel of its byte
    // and gives 5.
    return (perByte - 1 - x % perByte) * bits;
}

template <class... TArguments>
[[noreturn]] void Raise(const char *text, TArguments... arguments)
{
    throw EPeloraError(QString::asprintf(text, arguments...).toStdString());
}

} // namespace

void TDibGraphic::NewImage(int width, int height, TImageFormat format, const TGraphicPalette &palette,
                           int xDotsPerInch, int yDotsPerInch)
{
    const int bits = BitsPerPixel(format);
    // Rounds up to whole groups of 32 bits: 5 pixels of 24 bits are 120 bits, so 4 groups or 16
    // bytes.
    const std::int64_t line = (std::int64_t{width} * bits + 31) / 32 * 4;
    // Keeps the size of the whole buffer within 31 bits. The test of height has to come before the
    // division by it.
    if (width <= 0 || height <= 0 || line > std::numeric_limits<std::int32_t>::max() / height)
        Raise("%s: %d x %d", MsgInvalidBitmap, width, height);
    TByteBuffer pixels = TByteBuffer::Zeroed(static_cast<std::size_t>(line * height));
    TGraphicPalette colors = palette.empty() || bits > 8 ? BuiltInPalette(format) : palette;
    if (bits <= 8)
        colors.resize(std::min<std::size_t>(colors.size(), std::size_t{1} << bits));

    // The checks and the allocation stand above, so when they raise, the old picture is left as it
    // was.
    FWidth = width;
    FHeight = height;
    FImageFormat = format;
    FPalette = std::move(colors);
    // The converter refers to FPalette and remembers indexes that belong to the old colours.
    FConverter.reset();
    FScanLineSize = static_cast<std::size_t>(line);
    FBits = std::move(pixels);
    SetXDotsPerInch(xDotsPerInch);
    SetYDotsPerInch(yDotsPerInch);
}

// Leaves FFrames alone: SetCurrentFrame assigns from one of them, and Assign clears this picture
// first.
void TDibGraphic::Clear()
{
    FWidth = FHeight = FXPelsPerMeter = FYPelsPerMeter = 0;
    FScanLineSize = 0;
    FPalette.clear();
    FConverter.reset();
    FBits = {};
}

int TDibGraphic::XDotsPerInch() const
{
    return DotsPerInch(FXPelsPerMeter);
}

int TDibGraphic::YDotsPerInch() const
{
    return DotsPerInch(FYPelsPerMeter);
}

void TDibGraphic::SetXDotsPerInch(int value)
{
    FXPelsPerMeter = PelsPerMeter(value);
}

void TDibGraphic::SetYDotsPerInch(int value)
{
    FYPelsPerMeter = PelsPerMeter(value);
}

// Also keeps pictures of 16 and 24 bits away from ShiftOf, which would divide by 0 there; NewImage
// leaves their palette empty.
void TDibGraphic::CheckPalette() const
{
    if (FPalette.empty())
        Raise(MsgNoPalette);
}

std::uint8_t TDibGraphic::GetPaletteIndex(int x, int y) const
{
    CheckPalette();
    const int bits = BitsPerPixel(FImageFormat);
    const std::uint8_t byte = GetScanLine(y)[std::int64_t{x} * bits / 8];
    return static_cast<std::uint8_t>(byte >> ShiftOf(x, bits) & ((1 << bits) - 1));
}

void TDibGraphic::SetPaletteIndex(int x, int y, std::uint8_t index)
{
    CheckPalette();
    const int bits = BitsPerPixel(FImageFormat), shift = ShiftOf(x, bits), mask = (1 << bits) - 1;
    std::uint8_t &byte = GetScanLine(y)[std::int64_t{x} * bits / 8];
    // An index that is too large loses its high bits: at 4 bits 17 becomes 1.
    byte = static_cast<std::uint8_t>((byte & ~(mask << shift)) | (index & mask) << shift);
}

TRgb TDibGraphic::GetRGB(int x, int y) const
{
    if (FImageFormat == ifTrueColor) {
        const std::uint8_t *pixel = GetScanLine(y) + std::ptrdiff_t{x} * 3;
        return MakeRgb(pixel[2], pixel[1], pixel[0]);
    }
    const std::uint8_t index = GetPaletteIndex(x, y);
    // A palette may be shorter than the bits allow; an index behind its end gives a default TRgb.
    return index < FPalette.size() ? FPalette[index] : TRgb();
}

void TDibGraphic::SetRGB(int x, int y, TRgb color)
{
    if (FImageFormat == ifTrueColor) {
        std::uint8_t *pixel = GetScanLine(y) + std::ptrdiff_t{x} * 3;
        pixel[0] = static_cast<std::uint8_t>(BlueOf(color));
        pixel[1] = static_cast<std::uint8_t>(GreenOf(color));
        pixel[2] = static_cast<std::uint8_t>(RedOf(color));
        return;
    }
    CheckPalette();
    if (!FConverter)
        FConverter = std::make_unique<TRgbToPaletteConverter>(FPalette);
    SetPaletteIndex(x, y, FConverter->GetIndex(color));
}

void TDibGraphic::Fill(TRgb color)
{
    if (Empty())
        return;
    for (int x = 0; x < FWidth; ++x)
        SetRGB(x, 0, color);
    // Only the top row looks its colours up; the others are copies of it.
    for (int y = 1; y < FHeight; ++y)
        std::memcpy(GetScanLine(y), GetScanLine(0), FScanLineSize);
}

void TDibGraphic::Assign(const TDibGraphic &source)
{
    if (&source == this)
        return;
    Clear();
    if (source.Empty())
        return;
    NewImage(source.FWidth, source.FHeight, source.FImageFormat, source.FPalette);
    // Taken over directly, since the way through dots per inch rounds: 3800 would become 97 dots
    // and then 3819.
    FXPelsPerMeter = source.FXPelsPerMeter;
    FYPelsPerMeter = source.FYPelsPerMeter;
    std::memcpy(FBits.Data(), source.FBits.Data(), FBits.Size());
}

void TDibGraphic::Assign(const QImage &picture)
{
    Clear();
    if (picture.isNull())
        return;
    TImageFormat format = ifTrueColor;
    QImage rows;
    if (picture.format() == QImage::Format_Grayscale8) {
        format = ifGray256;
        rows = picture;
    } else if (picture.depth() == 1) {
        format = ifBlackWhite;
        // Format_Mono keeps the leftmost pixel in the highest bit, as ShiftOf expects; pictures
        // with the opposite bit order are converted.
        rows = picture.convertToFormat(QImage::Format_Mono);
    } else if (picture.format() == QImage::Format_Indexed8) {
        format = ifColor256;
        rows = picture;
    } else {
        rows = picture.convertToFormat(QImage::Format_BGR888);
    }
    if (rows.isNull())
        throw std::bad_alloc();
    TGraphicPalette palette;
    // The mask cuts off alpha. A Grayscale8 picture has no colour table, so NewImage gives it the
    // built-in greys.
    for (const QRgb color : rows.colorTable())
        palette.push_back({color & 0xFFFFFF});
    NewImage(rows.width(), rows.height(), format, palette, DotsPerInch(picture.dotsPerMeterX()),
             DotsPerInch(picture.dotsPerMeterY()));
    // QImage counts rows from the top, as GetScanLine does, and pads them to 4 bytes too, so whole
    // rows can be copied.
    for (int y = 0; y < FHeight; ++y)
        std::memcpy(GetScanLine(y), rows.constScanLine(y), FScanLineSize);
}

QImage TDibGraphic::ToImage() const
{
    if (Empty())
        return {};
    QImage picture(FWidth, FHeight, QImage::Format_BGR888);
    if (picture.isNull())
        throw std::bad_alloc();
    for (int y = 0; y < FHeight; ++y) {
        std::uint8_t *target = picture.scanLine(y);
        if (FImageFormat == ifTrueColor) {
            std::memcpy(target, GetScanLine(y), static_cast<std::size_t>(FWidth) * 3);
            continue;
        }
        for (int x = 0; x < FWidth; ++x, target += 3) {
            const TRgb color = GetRGB(x, y);
            target[0] = static_cast<std::uint8_t>(BlueOf(color));
            target[1] = static_cast<std::uint8_t>(GreenOf(color));
            target[2] = static_cast<std::uint8_t>(RedOf(color));
        }
    }
    return picture;
}

bool TDibGraphic::CanLoadFromStream(TByteStream &) const
{
    return false;
}

int TDibGraphic::GetImageCount(TByteStream &) const
{
    return 1;
}

void TDibGraphic::SingleLoadFromStream(TByteStream &, int)
{
    Raise(MsgMethodNotImplemented, "\"LoadFromStream\"", ClassName());
}

void TDibGraphic::SaveToStream(TByteStream &)
{
    Raise(MsgMethodNotImplemented, "\"SaveToStream\"", ClassName());
}

void TDibGraphic::AppendToStream(TByteStream &)
{
    Raise(MsgNoMultipleImages, ClassName());
}

void TDibGraphic::AppendToFile(const QString &fileName)
{
    TFileStream file(fileName, TFileMode::OpenReadWrite);
    AppendToStream(file);
    file.Flush();
}

void TDibGraphic::LoadFromStream(TByteStream &stream)
{
    const std::int64_t start = stream.Position();
    if (MultiLoad) {
        const int count = GetImageCount(stream);
        // A file with a single page turns MultiLoad off and is loaded into this picture below.
        MultiLoad = count > 1;
        for (int i = 1; MultiLoad && i <= count; ++i) {
            auto frame = NewOfSameClass();
            // Every page is looked up from the start of the file, and counting or loading may have
            // moved the stream.
            stream.SetPosition(start);
            frame->SingleLoadFromStream(stream, i);
            FFrames.push_back(std::move(frame));
        }
        stream.SetPosition(start);
    }
    if (MultiLoad) {
        // Without this, SetCurrentFrame would return at once if frame 1 was current before.
        FCurrentFrame = -1;
        SetCurrentFrame(1);
    } else {
        SingleLoadFromStream(stream, ImageToLoad);
    }
}

const TDibGraphic &TDibGraphic::GetFrame(int number) const
{
    if (number < 1 || number > FrameCount())
        Raise(MsgFrameDoesNotExist, number);
    return *FFrames[static_cast<std::size_t>(number - 1)];
}

void TDibGraphic::SetCurrentFrame(int number)
{
    if (number == FCurrentFrame)
        return;
    // This is a copy, so later changes to this picture do not reach the frame. A wrong number
    // raises in GetFrame before the picture is touched.
    Assign(GetFrame(number));
    FCurrentFrame = number;
}
