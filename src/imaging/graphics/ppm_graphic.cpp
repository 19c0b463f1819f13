/*
 * Reads and writes Netpbm pictures as text or binary. TPpmReader fetches the stream in blocks and
 * serves both the header's numbers and the raw rows, so the two can be mixed without losing bytes;
 * the stream itself may end up beyond the picture. Samples are brought to 8 bits through a table,
 * and colours are turned from R, G, B into the bitmap's B, G, R. Saving asks for the colour of
 * each pixel and passes it to TPpmWriter, whose last block reaches the stream through the closing
 * Flush.
 */
#include "imaging/graphics/ppm_graphic.h"

#include "dicom/kit_messages.h"
#include "imaging/graphics/graphic_error.h"

#include <array>
#include <limits>
#include <string>

namespace {

constexpr std::size_t BlockSize = 8192;
constexpr int MostSample = 65535;

[[noreturn]] void RaiseInvalid()
{
    throw EPeloraError(MsgInvalidPpm);
}

bool IsDigit(char character)
{
    return character >= '0' && character <= '9';
}

class TPpmReader {
public:
    explicit TPpmReader(TByteStream &stream) : FStream(stream) {}

    // Comments and the ends of lines count as spaces.
    char Token()
    {
        char character = Next();
        if (character == '#')
            while (character != '\r' && character != '\n')
                character = Next();
        return character == '\r' || character == '\n' ? ' ' : character;
    }
    // Passes over whatever is not a digit. At the end of the file Next raises, so the search
    // cannot go on for ever.
    int Digit()
    {
        char character = Token();
        while (!IsDigit(character))
            character = Token();
        return character - '0';
    }
    // The character behind the number is used up on purpose: in a binary file the samples start
    // right after that one space or line end.
    int Number() // and the one character behind it
    {
        std::int64_t number = Digit();
        for (char character = Token(); IsDigit(character); character = Token()) {
            number = number * 10 + (character - '0');
            // Checked after each digit, so the 64-bit value stays far from overflowing however
            // long the number is.
            if (number > std::numeric_limits<int>::max())
                RaiseInvalid();
        }
        return static_cast<int>(number);
    }
    void Bytes(std::span<std::uint8_t> target)
    {
        // Empties the current block first, then fetches more. An empty target reads nothing.
        for (std::size_t done = 0; done < target.size();) {
            if (FAt == FCount && !Fill())
                RaiseInvalid();
            const std::size_t count = std::min(target.size() - done, FCount - FAt);
            std::copy_n(FBlock.begin() + static_cast<std::ptrdiff_t>(FAt), count, target.begin() + done);
            FAt += count;
            done += count;
        }
    }
    // Before memory is taken for a picture that the file cannot hold.
    void CheckLeft(std::int64_t count) const
    {
        // Bytes already fetched into the block are gone from the stream but still unread, so they
        // count as well.
        if (count > FStream.BytesLeft() + static_cast<std::int64_t>(FCount - FAt))
            RaiseInvalid();
    }

private:
    bool Fill()
    {
        // At the end of the stream both values are 0, which keeps Next from handing out old bytes.
        FAt = 0;
        FCount = FStream.Read(FBlock.data(), FBlock.size());
        return FCount > 0;
    }
    char Next()
    {
        if (FAt < FCount || Fill())
            return static_cast<char>(FBlock[FAt++]);
        // The first read past the end gives a line end, the second raises.
        if (FEnded)
            RaiseInvalid();
        FEnded = true; // the last number may lack its line feed
        return '\n';
    }

    TByteStream &FStream;
    std::array<std::uint8_t, BlockSize> FBlock;
    std::size_t FAt = 0, FCount = 0;
    bool FEnded = false;
};

class TPpmWriter {
public:
    explicit TPpmWriter(TByteStream &stream) : FStream(stream) { FBlock.reserve(BlockSize); }

    void Text(std::string_view text)
    {
        for (const char character : text)
            Byte(static_cast<std::uint8_t>(character));
    }
    // Puts a space or a new line before the number. With 66 characters on the line, 255 still fits
    // after a space and makes 70; with 67 it starts a new line.
    void Number(int value)
    {
        constexpr std::size_t longestLine = 70;
        const std::string digits = std::to_string(value);
        if (FLine + digits.size() >= longestLine) {
            Byte('\n');
            FLine = 0;
        } else if (FLine > 0) {
            Byte(' ');
            ++FLine;
        }
        Text(digits);
        FLine += digits.size();
    }
    void Byte(std::uint8_t byte)
    {
        // A block goes out when it is full. Whatever is left needs a Flush by the caller.
        FBlock.push_back(byte);
        if (FBlock.size() == BlockSize)
            Flush();
    }
    void Flush()
    {
        FStream.Write(FBlock.data(), FBlock.size());
        FBlock.clear();
    }

private:
    TByteStream &FStream;
    std::vector<std::uint8_t> FBlock;
    std::size_t FLine = 0;
};

// The 8-bit value of each sample that a file with this maximum may hold.
std::vector<std::uint8_t> MakeLevels(int maximum, bool isText)
{
    std::vector<std::uint8_t> levels(static_cast<std::size_t>(maximum) + 1);
    // Deep samples written as text keep their low byte.
    const bool keepsLowByte = isText && maximum > 255;
    // Adding half the maximum rounds to the nearest value: with a maximum of 31, sample 10 gives
    // (2550 + 15) / 31 = 82.
    for (int i = 0; i <= maximum; ++i)
        levels[static_cast<std::size_t>(i)] =
            static_cast<std::uint8_t>(keepsLowByte ? i : (i * 255 + maximum / 2) / maximum);
    return levels;
}

void ReadTextBits(TPpmReader &reader, TDibGraphic &graphic, int y)
{
    for (int x = 0; x < graphic.Width(); ++x) {
        const int digit = reader.Digit(); // nothing need stand between two pixels
        if (digit > 1)
            RaiseInvalid();
        // Netpbm writes black as 1, so the bit is turned round before it becomes an index: 1 is
        // stored as 0.
        graphic.SetPaletteIndex(x, y, static_cast<std::uint8_t>(digit ^ 1));
    }
}

void ReadBits(TPpmReader &reader, TDibGraphic &graphic, int y)
{
    const std::span row(graphic.GetScanLine(y), static_cast<std::size_t>(graphic.Width() + 7) / 8);
    reader.Bytes(row);
    // Turned round as in ReadTextBits, eight pixels at a time. Unused bits at the end of the row
    // are flipped too.
    for (std::uint8_t &byte : row)
        byte = static_cast<std::uint8_t>(~byte);
}

} // namespace

bool TPpmGraphic::CanLoadFromStream(TByteStream &stream) const
{
    char bytes[2] = {};
    const std::int64_t start = stream.Position();
    // The count need not be looked at: after a short read the zeros in the array fail the test.
    stream.Read(bytes, sizeof bytes);
    stream.SetPosition(start);
    return bytes[0] == 'P' && bytes[1] >= '1' && bytes[1] <= '6';
}

void TPpmGraphic::SingleLoadFromStream(TByteStream &stream, int)
{
    TPpmReader reader(stream);
    if (reader.Token() != 'P')
        RaiseInvalid();
    const char form = reader.Token();
    if (form < '1' || form > '6')
        RaiseInvalid();
    const bool isText = form <= '3';
    // Form 5 gives (5 - 1) % 3 = 1, the same kind as form 2, its text counterpart.
    const int kind = (form - '1') % 3; // bits, greys, colours
    Mode = isText ? pmAscii : pmBinary;

    const int width = reader.Number(), height = reader.Number();
    // Bitmaps have no maximum in their header, so asking for one would eat pixels.
    const int maximum = kind == 0 ? 1 : reader.Number();
    if (width < 1 || height < 1 || maximum < 1 || maximum > MostSample)
        RaiseInvalid();
    const int samples = kind == 2 ? 3 : 1;
    const std::size_t sampleSize = maximum > 255 ? 2 : 1; // of the binary forms
    // The least a row can take; in text a sample needs at least one digit. 100 pixels take 13
    // bytes in form 4, and 600 in form 6 with two-byte samples.
    const std::int64_t rowBytes =
        form == '4' ? (std::int64_t{width} + 7) / 8
                    : std::int64_t{width} * samples * static_cast<std::int64_t>(isText ? 1 : sampleSize);
    // With both factors within int, rowBytes * height cannot overflow 64 bits.
    if (rowBytes > std::numeric_limits<int>::max())
        RaiseInvalid();
    reader.CheckLeft(rowBytes * height);
    constexpr TImageFormat formats[] = {ifBlackWhite, ifGray256, ifTrueColor};
    NewImage(width, height, formats[kind]);

    TProgress progress(OnReadWriteProgress);
    const std::vector<std::uint8_t> levels = MakeLevels(maximum, isText);
    // Stays empty for text, so that the call of Bytes below takes nothing away from the numbers.
    std::vector<std::uint8_t> row(isText || kind == 0 ? 0 : static_cast<std::size_t>(rowBytes));
    for (int y = 0; y < height; ++y) {
        if (kind == 0) {
            isText ? ReadTextBits(reader, *this, y) : ReadBits(reader, *this, y);
        } else {
            reader.Bytes(row);
            std::uint8_t *target = GetScanLine(y);
            const std::size_t count = static_cast<std::size_t>(width) * static_cast<std::size_t>(samples);
            for (std::size_t i = 0; i < count; ++i) {
                // Two-byte samples have the high byte first: 0x01 0x02 is 258.
                const int sample = isText            ? reader.Number()
                                   : sampleSize == 2 ? row[i * 2] << 8 | row[i * 2 + 1]
                                                     : row[i];
                // Also keeps the index inside the table, which has maximum + 1 entries.
                if (sample > maximum)
                    RaiseInvalid();
                target[i] = levels[static_cast<std::size_t>(sample)];
            }
            if (kind == 2)
                for (std::size_t i = 0; i < count; i += 3)
                    std::swap(target[i], target[i + 2]);
        }
        progress.Row(y, height);
    }
    progress.End();
}

void TPpmGraphic::SaveToStream(TByteStream &stream)
{
    if (Empty())
        throw EPeloraError(MsgGraphicEmpty);
    // Formats with a colour palette count as colours, since their pixels are written as RGB and
    // not as indexes.
    const int kind = ImageFormat() == ifBlackWhite                             ? 0
                     : ImageFormat() == ifGray16 || ImageFormat() == ifGray256 ? 1
                                                                               : 2;
    const bool isText = Mode == pmAscii;
    TPpmWriter writer(stream);
    // The forms of one kind lie three apart: colours are P3 as text and P6 as binary.
    writer.Text(std::string{'P', static_cast<char>((isText ? '1' : '4') + kind), '\n'});
    writer.Text("# Created By image viewer\n");
    writer.Text(std::to_string(Width()) + " " + std::to_string(Height()) + "\n");
    if (kind != 0)
        writer.Text("255\n");

    TProgress progress(OnReadWriteProgress);
    const auto put = [&](int value) {
        isText ? writer.Number(value) : writer.Byte(static_cast<std::uint8_t>(value));
    };
    for (int y = 0; y < Height(); ++y) {
        int bits = 0;
        for (int x = 0; x < Width(); ++x) {
            const TRgb color = GetRGB(x, y);
            if (kind == 2) {
                put(RedOf(color));
                put(GreenOf(color));
                put(BlueOf(color));
            } else if (kind == 1) {
                put(RedOf(color)); // palettes may run from white to black
            } else {
                const int isBlack = RedOf(color) < 128;
                if (isText) {
                    put(isBlack);
                    continue;
                }
                // The first pixel takes the highest bit. A row of 10 pixels ends with a second
                // byte that has its two pixels in bits 7 and 6 and zeros below; the next row
                // starts a new byte.
                bits |= isBlack << (7 - x % 8);
                if (x % 8 == 7 || x == Width() - 1) {
                    put(bits);
                    bits = 0;
                }
            }
        }
        progress.Row(y, Height());
    }
    if (isText)
        writer.Text("\n");
    writer.Flush();
    progress.End();
}
