/*
 * Draws the current frame into a 24-bit, 32-bit or 16-bit picture. StoredWindow converts the
 * window into stored units, a kernel chosen by sample kind maps the samples to pixels, and
 * markers, icon and labels are painted on top. The order matters: overlay planes are indexed by
 * image pixel, so they go in before the aspect ratio or a rotation changes the picture's size.
 * Overlays hidden in spare sample bits are first unpacked into plane attributes, then merged once
 * into FOverlays. Custom palettes are kept here too and reach the kernels through the sample
 * window.
 */
#include "imaging/dicom_image.h"

#include "dicom/transfer_syntax.h"
#include "imaging/bitmap16.h"
#include "imaging/draw/image_overlay.h"
#include "imaging/pixel_kernels.h"
#include "platform/rounding.h"

#include <QImage>
#include <QPainter>

#include <cmath>

namespace {

// Opaque yellow, as alpha, red, green, blue.
constexpr QRgb OverlayColour = 0xFFFFFF00;
// Overlay groups have even numbers from 6000 to 601E, sixteen at most.
constexpr std::uint16_t LastOverlay = 0x601E;
// AssignToBitmap32 treats this width like 0 and shows the frame's full range instead.
constexpr int UnsetWindowWidth = 128;
constexpr int MessageSize = 512; // of the picture that says why there is none

// One kernel for each TSampleKind; none where the output has no such kernel.
using TKernels = std::array<TWindowKernel *, 6>;
// The three tables are indexed by SampleKind(), so their order must follow TSampleKind.
// DrawSamples avoids the empty places here by drawing wide samples in 32 bits first.
const TKernels Kernels24{WindowU8ToBitmap24, WindowU16ToBitmap24, WindowS16ToBitmap24, nullptr, nullptr,
                         WindowF32ToBitmap24};
const TKernels Kernels32{WindowU8ToColor32,  WindowU16ToColor32, WindowS16ToColor32,
                         WindowU32ToColor32, WindowS32ToColor32, WindowF32ToColor32};
const TKernels Kernels12{WindowU8ToWord12, WindowU16ToWord12, WindowS16ToWord12,
                         nullptr,          nullptr,           WindowF32ToWord12};

QFont MessageFont()
{
    QFont font;
    font.setPointSize(40);
    return font;
}

void ShowMessage(QImage &bitmap, const QString &text)
{
    bitmap = QImage(MessageSize, MessageSize, QImage::Format_RGB32);
    bitmap.fill(Qt::white);
    QPainter painter(&bitmap);
    painter.setFont(MessageFont());
    painter.setPen(Qt::red);
    // drawText takes the baseline; adding the ascent puts the top of the letters at half height.
    painter.drawText(QPoint(0, MessageSize / 2 + painter.fontMetrics().ascent()), text);
}

void ShowMessage(TDicomBitmap16 &bitmap, const QString &text)
{
    bitmap.SetSize(MessageSize, MessageSize);
    bitmap.SetFont(MessageFont());
    bitmap.TextOut(0, MessageSize / 2, text);
}

// Shows the reason when there are no samples to decode.
template <class TBitmap>
bool HasImageData(TDicomImageData *frame, TBitmap &bitmap)
{
    if (frame && frame->Data())
        return true;
    ShowMessage(bitmap, frame ? "No Image Data or decompress fail" : "No Image Data");
    return false;
}

// Enlarges the picture so that the turned corners fit, with black around it. Positive angles turn
// it counterclockwise, since QPainter counts clockwise.
QImage Rotated(const QImage &picture, double degrees)
{
    const double angle = degrees * M_PI / 180, c = std::abs(std::cos(angle)), s = std::abs(std::sin(angle));
    const int w = picture.width() - 1, h = picture.height() - 1;
    // Size of the box around the turned picture. At 90 degrees a picture of 101 by 51 has w 100
    // and h 50, which gives 50 by 100. The absolute sine and cosine keep this positive in all
    // quadrants.
    QImage result(RoundTo(c * w + s * h), RoundTo(s * w + c * h), picture.format());
    result.fill(Qt::black);
    QPainter painter(&result);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    // The painter applies these steps to the picture from the last to the first: its centre moves
    // to the origin, it turns, and it moves to the middle of the result.
    painter.translate(result.width() / 2.0, result.height() / 2.0);
    painter.rotate(-degrees);
    painter.translate(-picture.width() / 2.0, -picture.height() / 2.0);
    painter.drawImage(0, 0, picture);
    return result;
}

void DrawLabels(TDicomImage &image, QImage &bitmap, TDrawTargetKind kind)
{
    QPainter canvas(&bitmap);
    TPainterTarget target(canvas, bitmap.width(), bitmap.height(), kind);
    TImageOverlay(image, target).OverlayLabels(true);
}

} // namespace

// In stored units. Nothing can be drawn when both ends are equal.
TSampleWindow TDicomImage::StoredWindow() const
{
    const double slope = IsFloat() ? 1 : FRescaleSlope, intercept = IsFloat() ? 0 : FRescaleIntercept;
    // With centre 40, width 400, slope 1 and intercept -1024, the stored centre is 1064 and the
    // window runs from 864 to 1264.
    const double center = TruncTo((FWindowCenter - intercept) / slope);
    // The absolute value keeps Low below High when the slope is negative.
    const double half = std::abs(std::trunc(FWindowWidth / slope / 2));
    // MONOCHROME1 shows low samples bright. A negative view of it is therefore not inverted, as
    // the two cancel out.
    const bool invert = (FPhotometricInterpretation == "MONOCHROME1") != FNegative;
    TSampleWindow window{TruncTo(center - half), TruncTo(center + half), invert, FCustomPalette};
    if (IsColour() && window.Low == 0 && window.High == 256)
        window.High = 255; // the whole range leaves colours as they are
    return window;
}

// The window becomes the frame's range, in modality units.
void TDicomImage::UseFullRange(const TDicomImageData &frame)
{
    const bool scaled = IsFloat() || (FPixelRepresentation && FBits > 8);
    const double slope = scaled ? 1 : FRescaleSlope, intercept = IsFloat() ? 0 : FRescaleIntercept;
    // A negative slope swaps the ends, so they are sorted again. Samples from 0 to 4000 with slope
    // 1 and intercept -1024 give -1024 to 2976.
    const auto [low, high] =
        std::minmax({frame.MinValue() * slope + intercept, frame.MaxValue() * slope + intercept});
    // The width must be set first, since the centre is computed from FWindowWidth: here 4000, then
    // -1024 + 2000 = 976.
    SetWindowWidth(TruncTo(high - low));
    SetWindowCenter(TruncTo(low + FWindowWidth / 2));
}

// Returns false and leaves the bitmap untouched when the window is empty; the callers then skip
// their painting but still report success.
bool TDicomImage::DrawSamples(QImage &bitmap, bool color32)
{
    const TSampleWindow window = StoredWindow();
    if (window.Low == window.High)
        return false;
    const bool direct = color32 || IsColour() || FBits <= 16; // wider samples have no 24-bit kernels
    const QImage::Format format = color32 || !direct ? QImage::Format_RGB32 : QImage::Format_BGR888;
    // A bitmap that already fits is reused, which saves an allocation for repeated drawing.
    if (bitmap.width() != FWidth || bitmap.height() != FHeight || bitmap.format() != format)
        bitmap = QImage(FWidth, FHeight, format);
    // QImage reports a failed allocation by being null, not by throwing.
    if (bitmap.isNull())
        throw std::bad_alloc();

    TWindowKernel *kernel = format == QImage::Format_RGB32 ? WindowRgbToColor32 : WindowRgbToBitmap24;
    if (!IsColour())
        kernel = (format == QImage::Format_RGB32 ? Kernels32 : Kernels24)[SampleKind()];
    // The line length comes from the bitmap because QImage pads its lines to four bytes.
    kernel(GetImagedata(FCurrentFrame)->Data(), FWidth, FHeight, {bitmap.bits(), bitmap.bytesPerLine()},
           window);
    if (!direct)
        bitmap = bitmap.convertToFormat(QImage::Format_BGR888);
    return true;
}

bool TDicomImage::AssignToBitmap24(QImage &bitmap, bool withLabel)
{
    TDicomImageData *frame = CurrentSamples();
    if (!frame)
        return false;
    if (FWindowWidth == 0)
        UseFullRange(*frame);
    if (!DrawSamples(bitmap, false))
        return true;
    // Painted before the aspect correction, so the marker is scaled along with the image;
    // AssignToBitmap32 paints it afterwards, in the coordinates of the finished picture.
    DrawMarker(bitmap, true);
    DrawTopoIcon(bitmap);
    CorrectAspect(bitmap);
    if (withLabel)
        DrawLabels(*this, bitmap, dtCanvas);
    return true;
}

bool TDicomImage::AssignToBitmap32(QImage &bitmap, bool withLabel)
{
    if (!HasImageData(GetImagedata(FCurrentFrame), bitmap) || !DecompressData(FCurrentFrame))
        return false;
    if (FWindowWidth == 0 || FWindowWidth == UnsetWindowWidth)
        UseFullRange(*GetImagedata(FCurrentFrame));
    if (!DrawSamples(bitmap, true))
        return true;
    // The filter comes before the overlays, so their lines are neither blurred nor taken for
    // edges. It expects four bytes per pixel, which DrawSamples(bitmap, true) provides.
    ApplyPostFilter(bitmap);
    DrawOverlayPlanes(bitmap);
    CorrectAspect(bitmap);
    if (FImageAngle > 0)
        bitmap = Rotated(bitmap, FImageAngle);
    DrawMarker(bitmap, false);
    DrawTopoIcon(bitmap);
    if (withLabel)
        DrawLabels(*this, bitmap, dtBitmap32);
    return true;
}

bool TDicomImage::AssignToBitmap16(TDicomBitmap16 &bitmap, bool withLabel)
{
    if (!HasImageData(GetImagedata(FCurrentFrame), bitmap) || !DecompressData(FCurrentFrame))
        return false;
    const TSampleWindow window = StoredWindow();
    TWindowKernel *kernel = IsColour() ? nullptr : Kernels12[SampleKind()];
    // Colour, 32-bit integer samples, uneven pixels and rotation are not drawn in this format. The
    // bitmap stays as it was and the result is still true.
    if (window.Low == window.High || !kernel || FAspectRatio != 1 || FImageAngle != 0)
        return true;
    bitmap.SetSize(FWidth, FHeight);
    kernel(GetImagedata(FCurrentFrame)->Data(), FWidth, FHeight,
           {reinterpret_cast<std::uint8_t *>(bitmap.GetData()), FWidth * std::ptrdiff_t{2}}, window);
    if (withLabel) {
        TBitmap16Target target(bitmap);
        TImageOverlay(*this, target).OverlayLabels(true);
    }
    return true;
}

void TDicomImage::CorrectAspect(QImage &bitmap) const
{
    if (FAspectRatio == 1)
        return;
    // Normally the width is divided, so 512 at a ratio of 2 becomes 256. In MPR mode the width
    // stays and the height is multiplied.
    const int width = FMPRMode ? FWidth : TruncTo(FWidth / FAspectRatio);
    const int height = FMPRMode ? TruncTo(FHeight * FAspectRatio) : FHeight;
    bitmap = bitmap.scaled(width, height, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
    if (bitmap.isNull())
        throw std::runtime_error("The pixel aspect ratio leaves no picture");
}

void TDicomImage::DrawTopoIcon(QImage &bitmap) const
{
    if (FTopoIconBitmap.isNull())
        return;
    // The icon fills the lower right quarter of each side: in a picture 512 wide it starts at 384
    // and is 128 wide.
    const int left = bitmap.width() * 3 / 4, top = bitmap.height() * 3 / 4;
    QPainter painter(&bitmap);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.drawImage(QRect(left, top, bitmap.width() - left, bitmap.height() - top), FTopoIconBitmap);
}

// A place that the data set marks.
void TDicomImage::DrawMarker(QImage &bitmap, bool round) const
{
    constexpr int Radius = 20;
    const int x = FAttributes.getInteger(0x2811, 0x020E), y = FAttributes.getInteger(0x2811, 0x020F);
    // A coordinate of 0 counts as no place, just like a missing flag.
    if (FAttributes.getInteger(0x2811, 0x020D) != 1 || x == 0 || y == 0)
        return;
    QPainter painter(&bitmap);
    const QRect place(x - Radius, y - Radius, 2 * Radius, 2 * Radius);
    if (round) {
        painter.setBrush(Qt::red);
        painter.drawEllipse(place);
    } else {
        painter.fillRect(place, Qt::red);
    }
}

// Old files keep overlays in the bits that the samples leave free. They become planes of
// their own, as in newer files; frames of a film would need one each.
void TDicomImage::UnpackOverlays()
{
    const TDicomImageData &frame = *FPixelData.Frames().front();
    if (IsColour() || FStoredBits != 16 || ImageArrayCount() > 1 || !IsNativeSyntax(frame.TransferSyntax()))
        return;
    // The search ends at the first group without a row count; groups behind a gap are not looked
    // at.
    for (std::uint16_t group = 0x6000; group <= LastOverlay && FAttributes.GetItem(group, 0x0010);
         group += 2) {
        const int bit = FAttributes.getInteger(group, 0x0102);
        // Takes only overlays that share the samples' words, have no data of their own and lie
        // outside the sample bits. With FHighBit 11 and FUseBits 12 the samples own bits 0 to 11,
        // which leaves 12 to 15.
        if (FAttributes.getInteger(group, 0x0100) != FStoredBits || FAttributes.GetItem(group, 0x3000)
            || bit < 0 || bit >= FStoredBits || (bit > FHighBit - FUseBits && bit <= FHighBit)
            || !frame.HasStoredBytes())
            continue;
        TByteBuffer holder;
        const TByteSpan samples = frame.StoredBytes(holder);
        // Picks the byte that holds the bit: bit 12 is in byte 1 of a little-endian word, but in
        // byte 0 of a big-endian one.
        const std::size_t offset = bit / 8 ^ (frame.TransferSyntax() == tsExplicitBig);
        // Rounded up to whole 16-bit words, as DICOM values have even length: 100 samples take 14
        // bytes.
        TByteBuffer plane = TByteBuffer::Zeroed((samples.size() / 2 + 15) / 16 * 2);
        for (std::size_t i = 0; i < samples.size() / 2; ++i)
            plane.Data()[i / 8] |= (samples[2 * i + offset] >> bit % 8 & 1) << i % 8;
        FAttributes.Add(group, 0x3000).AddOBData(std::move(plane));
        // The group now describes a separate plane of one bit per pixel. Its new data also keep a
        // second call from unpacking it again.
        FAttributes.AddVariant(group, 0x0100, 1);
        FAttributes.AddVariant(group, 0x0102, 0);
    }
}

void TDicomImage::LoadOverlayPlanes()
{
    if (FOverlaysLoaded)
        return;
    // Set before the search, so an image without overlays is not searched at each drawing.
    FOverlaysLoaded = true;
    for (std::uint16_t group = 0x6000; group <= LastOverlay && FAttributes.GetItem(group, 0x0010);
         group += 2) {
        const TDicomAttribute *data = FAttributes.GetItem(group, 0x3000);
        const TOBStream *bits = data ? data->GetOBData(0) : nullptr;
        // Only graphics are drawn; planes of type R mark regions of interest.
        if (!bits || !FAttributes.GetString(group, 0x0040).starts_with('G'))
            continue;
        // Sized only once a plane is found, so an empty FOverlays means that there is nothing to
        // draw or to rearrange.
        FOverlays.resize(static_cast<std::size_t>(FWidth) * FHeight);
        AddOverlayPlane(bits->Span(), group);
    }
}

void TDicomImage::AddOverlayPlane(TByteSpan bits, std::uint16_t group)
{
    const std::int64_t columns = FAttributes.getInteger(group, 0x0011);
    const std::int64_t rows = FAttributes.getInteger(group, 0x0010);
    const TDicomAttribute *origin = FAttributes.GetItem(group, 0x0050);
    // The origin is row, column counted from 1, so 1, 1 becomes 0, 0. It may be negative when the
    // plane begins outside the image.
    const std::int64_t top = origin && origin->GetCount() > 1 ? origin->GetAsInteger(0) - 1 : 0;
    const std::int64_t left = origin && origin->GetCount() > 1 ? origin->GetAsInteger(1) - 1 : 0;
    // Bounded by the bits that are really there. Zero columns make the count 0, so the division in
    // the loop does not run.
    const std::int64_t count =
        std::min<std::int64_t>(rows * columns, 8 * static_cast<std::int64_t>(bits.size()));
    for (std::int64_t i = 0; i < count; ++i) {
        const std::int64_t x = left + i % columns, y = top + i / columns;
        // The first pixel is the lowest bit of a byte. Bits that fall outside the image are
        // dropped, and planes that overlap simply merge.
        if ((bits[i / 8] >> i % 8 & 1) && x >= 0 && x < FWidth && y >= 0 && y < FHeight)
            FOverlays[static_cast<std::size_t>(y * FWidth + x)] = 1;
    }
}

// Needs a 32-bit bitmap of exactly FWidth by FHeight, as DrawSamples leaves it.
void TDicomImage::DrawOverlayPlanes(QImage &bitmap)
{
    LoadOverlayPlanes();
    const std::uint8_t *covered = FOverlays.data();
    for (int y = 0; y < (FOverlays.empty() ? 0 : FHeight); ++y) {
        QRgb *line = reinterpret_cast<QRgb *>(bitmap.scanLine(y));
        for (int x = 0; x < FWidth; ++x)
            if (*covered++)
                line[x] = OverlayColour;
    }
}

void TDicomImage::ClearPalette()
{
    Modify |= IsCustomPalette();
    FCustomPalette.clear();
}

// Adds a palette for one region behind those already loaded. A null stream removes them, and so
// does a load that follows a first palette whose region has no width.
void TDicomImage::LoadLutFromStream(TByteStream *stream, const TRect &region)
{
    Modify = true;
    if (!stream
        || (IsCustomPalette() && FCustomPalette.front().Rect.Left == FCustomPalette.front().Rect.Right))
        ClearPalette();
    if (!stream)
        return;
    TDicomImagePalette &palette = FCustomPalette.emplace_back();
    palette.Rect = region;
    stream->SetPosition(0);
    // The stream holds the whole red table, then green, then blue.
    for (auto *table : {&palette.RedTable, &palette.GreenTable, &palette.BlueTable})
        stream->Read(table->data(), table->size());
}
