/*
 * Reads single raw pictures in several device formats. Each reader takes the size from the header
 * or knows it from the format, has CreateDevicePicture make a black picture, and then fills the
 * pixel buffer. Some read the buffer in one go, and most of these mirror it afterwards; others
 * place row after row from the top. The stream readers run inside ReadOrFree, while the one for
 * files takes the lock and frees the old picture itself.
 */
#include "image_model/image/isobr.h"

#include "image_model/formats/unpacker.h"
#include "image_model/image/palettes.h"
#include "platform/files/byte_stream.h"
#include "platform/files/record_fields.h"
#include "platform/text/code_page.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <stdexcept>
#include <string>

// Single raw pictures of X-ray devices and of early versions of this program.

namespace {

constexpr const char *UnknownFormat = "Неизвестный формат файла изображения.";

// The text ends at the first zero byte or, without one, at the end of the block. The offset must
// lie within the block.
std::string TextAt(TByteSpan bytes, std::size_t offset)
{
    const TByteSpan rest = bytes.subspan(offset);
    return {rest.begin(), std::ranges::find(rest, 0)};
}

// "DDMMYYYY", of which the beginning may be missing; 0 for what is no date.
TDateTime DateOf(const std::string &text)
{
    std::string rest = text;
    // Cuts parts off the end. "05031960" gives 1960, 3 and 5; "1960" alone leaves nothing for
    // month and day, and an empty part counts as 1, so the date is 1 January. A blank or a letter
    // in a part throws, which makes the whole date 0.
    const auto takeLast = [&rest](std::size_t count) {
        const std::string part = rest.size() <= count ? rest : rest.substr(rest.size() - count);
        rest.resize(rest.size() - part.size());
        if (!std::ranges::all_of(part, [](char c) { return c >= '0' && c <= '9'; }))
            throw std::invalid_argument(part);
        return part.empty() ? 1 : std::stoi(part);
    };
    if (text.empty())
        return 0;
    try {
        // The year has to be cut off first. The variables of one declaration are set in their
        // order, which arguments of a call need not be.
        const int year = takeLast(4), month = takeLast(2), day = takeLast(2);
        return EncodeDate(year, month, day);
    } catch (const std::invalid_argument &) {
        return 0;
    }
}

} // namespace

// Black, unsigned if it is deep, and with grey colours.
void TIsobr::CreateDevicePicture(int width, int height, int bitCount)
{
    if (!CreateIsobrBuffer(width, height, bitCount))
        throw std::runtime_error("Недопустимый размер изображения.");
    WriteColorTable(MakeTypePalette(tpGray));
    // True means unsigned here, the reverse of the DICOM element of that name; the export takes
    // 16-bit grey as signed when this is false.
    FDicomHeaderData.PixelRepresentation = true;
    std::ranges::fill(FDIB.Bits.Span(), std::uint8_t{0});
}

// Rows of files are not padded. Those that the file no longer has in full stay black.
void TIsobr::ReadRowsFromTop(TByteStream &stream)
{
    // 512 pixels of 16 bits make 1024 bytes. A stream without even one such row counts as damaged.
    const std::int64_t rowBytes = std::int64_t{Width()} * BitCount() / 8;
    if (stream.BytesLeft() < rowBytes)
        RaiseDamagedImage();
    for (int y = 0; y < Height() && stream.BytesLeft() >= rowBytes; ++y)
        stream.ReadExactly(GetLines(0, y), static_cast<std::size_t>(rowBytes));
}

void TIsobr::LoadFromFileImg(const QString &fileName, TPaletteType tipPalette, QString &nameMode)
{
    TFileStream file(fileName, TFileMode::OpenRead);
    const std::scoped_lock lock(FLock);
    FreeIsobr();
    // Zeros beforehand, so a file shorter than the mark simply does not match it.
    char mark[6] = {};
    file.Read(mark, sizeof mark);
    if (std::string_view(mark, sizeof mark) == "adac01") {
        CreateDevicePicture(512, 512);
        if (file.Size() < SizeIsobr()) {
            FreeIsobr();
            RaiseDamagedImage();
        }
        // The pixels are found from the end of the file, so the length of what precedes them need
        // not be known. The check above keeps the position from becoming negative.
        file.SetPosition(file.Size() - SizeIsobr());
        file.ReadExactly(FDIB.Bits.Data(), FDIB.Bits.Size());
    } else {
        // The header lies in the first rows.
        constexpr std::size_t headerSize = 10 * 256, modeAt = 100, modeLength = 22, pixelSizeAt = 906;
        if (file.Size() <= static_cast<std::int64_t>(headerSize))
            RaiseDamagedImage();
        CreateDevicePicture(256, 256, 8);
        // Read from the very start, header included, so that row 10 of the file lands in row 10 of
        // the buffer. Scale and mode have to be taken out before these 2560 bytes are blanked, and
        // the mirroring comes last because it moves them.
        file.SetPosition(0);
        std::uint8_t *bits = FDIB.Bits.Data();
        file.Read(bits, FDIB.Bits.Size());
        float pixelSize;
        // Copied bytewise, as offset 906 is no multiple of four. A size that is infinite, not a
        // number, zero or negative becomes 1.
        std::memcpy(&pixelSize, bits + pixelSizeAt, sizeof pixelSize);
        FScaleX = FScaleY = std::isfinite(pixelSize) && pixelSize > 0 ? pixelSize : 1;
        ++FScaleChanges;
        std::string mode(bits + modeAt, bits + modeAt + modeLength);
        // Blanks, zeros and control characters at the end go first, then four more characters:
        // "ABCDEF" and two blanks leave "AB". A text of four or fewer ends empty.
        while (!mode.empty() && static_cast<std::uint8_t>(mode.back()) <= ' ')
            mode.pop_back();
        constexpr std::size_t endOfMode = 4; // tells nothing
        mode.resize(mode.size() - std::min(mode.size(), endOfMode));
        nameMode = "Режим: " + FromAnsi(mode);
        std::fill_n(bits, headerSize, std::uint8_t{0});
        MirrorBits(mrY);
    }
    FIsobrData.TipPalette = tipPalette;
    WriteColorTable(GetPaletteOfType(tipPalette));
    CalculateMinMax();
    FModified = false;
}

void TIsobr::LoadFromStreamG(TByteStream &stream)
{
    ReadOrFree(StreamReadError, [&] {
        const auto skip = [&stream](std::size_t count) { stream.ReadBuffer(count); };
        skip(3);
        const auto sizeCode = ReadValue<std::uint8_t>(stream);
        // A higher code ends the reading without an exception and before a picture is made.
        if (sizeCode > 5)
            return;
        skip(8);
        // Seven fields of varying length, each led by a byte with its length.
        for (int i = 0; i < 7; ++i)
            skip(ReadValue<std::uint8_t>(stream));
        skip(4);
        // The code holds two things: half of it, rounded down, doubles the side, and an odd one
        // means 16 bits. So 0 is 64 by 64 with 8 bits, 3 is 128 with 16, and 5 is 256 with 16.
        const int size = 64 << sizeCode / 2;
        CreateDevicePicture(size, size, sizeCode % 2 ? 16 : 8);
        // A short read is accepted, and the rest stays black; only a stream with no pixels at all
        // is an error.
        if (stream.Read(FDIB.Bits.Data(), FDIB.Bits.Size()) == 0)
            RaiseDamagedImage();
        MirrorBits(mrY);
    });
}

void TIsobr::LoadFromStreamSTL(TByteStream &stream)
{
    ReadOrFree(StreamReadError, [&] {
        constexpr std::uint8_t mark = 215;
        constexpr int textSize = 3418, withTexts = 5;
        const bool isKnown = ReadValue<std::uint8_t>(stream) == mark;
        const auto version = ReadValue<std::uint8_t>(stream);
        if (!isKnown || version < 3 || version > withTexts)
            throw std::runtime_error(UnknownFormat);
        const auto width = ReadValue<std::uint16_t>(stream), height = ReadValue<std::uint16_t>(stream);
        stream.ReadBuffer(8);
        // Older versions lack this block. The stream then gives an empty buffer, by which the
        // texts are passed over below.
        const TByteBuffer texts = stream.ReadBuffer(version == withTexts ? textSize : 0);
        stream.ReadBuffer(26);
        CreateDevicePicture(width, height);
        ReadRowsFromTop(stream);
        // The texts come last, so a file without a single full row throws before any of them is
        // taken.
        if (!texts.Empty())
            TakeSTLTexts(texts.Span());
    });
}

void TIsobr::TakeSTLTexts(TByteSpan texts)
{
    // The offsets are fixed places in the block. Numbers that cannot be read become 0.
    const auto text = [texts](std::size_t offset) { return FromAnsi(TextAt(texts, offset)); };
    FDicomHeaderData.PacientName = text(200);
    FDicomHeaderData.InstitutName = text(360);
    FDicomHeaderData.ImageComment = text(400);
    FDicomHeaderData.PatientDateOfBirth = DateOf(TextAt(texts, 500));
    FDicomHeaderData.PatientOrientation = text(672);
    FDicomHeaderData.NumberSerii = text(678).trimmed().toInt();
    FDicomHeaderData.StudyDate = DateOf(TextAt(texts, 838));
    FDicomHeaderData.NumberImage = text(938).trimmed().toInt();
    constexpr std::size_t linesAt = 1018;
    QString lines;
    // Two bytes make one UTF-16 unit, the low one first: 0x1F and 0x04 give 0x041F. Units below
    // the blank are dropped, zeros among them, so separate lines run together.
    for (std::size_t i = linesAt; i + 1 < texts.size(); i += 2)
        if (const char16_t unit = static_cast<char16_t>(texts[i] | texts[i + 1] << 8); unit >= u' ')
            lines += QChar(unit);
    FDicomHeaderData.ImageLaterality = lines.trimmed();
}

void TIsobr::LoadFromStreamELI(TByteStream &stream)
{
    ReadOrFree(StreamReadError, [&] {
        char mark[3] = {};
        stream.Read(mark, sizeof mark);
        if (std::string_view(mark, sizeof mark) != "ELI")
            throw std::runtime_error(UnknownFormat);
        stream.SetPosition(16);
        const auto width = ReadValue<std::int32_t>(stream), height = ReadValue<std::int32_t>(stream);
        constexpr int large = 2048; // read at half its size
        const bool isLarge = width == large && height == large;
        CreateDevicePicture(isLarge ? large / 2 : width, isLarge ? large / 2 : height);
        const std::int64_t size = isLarge ? std::int64_t{large} * large * 2 : SizeIsobr();
        if (stream.BytesLeft() < size)
            RaiseDamagedImage();
        // Counted from the end, so whatever lies between the size fields and the pixels is passed
        // over.
        stream.SetPosition(stream.Size() - size);
        if (!isLarge) {
            stream.ReadExactly(FDIB.Bits.Data(), FDIB.Bits.Size());
            MirrorBits(mrY);
            return;
        }
        // Room for two rows. Each step reads both, 8192 bytes, and keeps every second pixel of the
        // first, so nothing is averaged. 1024 steps use up the 8388608 bytes. These rows are
        // placed from the top and need no mirroring.
        std::vector<std::uint16_t> rows(2 * large);
        for (int y = 0; y < Height(); ++y) {
            stream.ReadExactly(rows.data(), rows.size() * 2);
            auto *target = reinterpret_cast<std::uint16_t *>(GetLines(0, y));
            for (std::size_t x = 0; x < large / 2; ++x)
                target[x] = rows[2 * x];
        }
    });
}
