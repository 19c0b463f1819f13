/*
 * Turns palette colour samples into RGB using the lookup tables of a data set. The constructor
 * loads a table for red, green and blue, either plain or in segments, and reduces its entries to 8
 * bits. Expand then maps samples through the three channels. A channel without a descriptor or
 * data stays empty and passes values through, limited to 255.
 */
#include "imaging/palette_lookup.h"

#include "dicom/element_list.h"

#include <algorithm>

namespace {

using TWords = std::vector<std::uint16_t>;

// Walks segments from a position on. An indirect segment repeats earlier ones,
// which may not be indirect themselves.
void AppendSegments(const TWords &words, std::size_t at, std::size_t segments, bool indirect,
                    std::size_t count, TWords &table)
{
    enum { Discrete = 0, Linear = 1, Indirect = 2 };
    // Stops at the end of the words or when the table is full, so a wrong segment count cannot run
    // on.
    for (; segments > 0 && at + 2 < words.size() && table.size() < count; --segments) {
        const std::uint16_t opcode = words[at];
        const std::size_t length = words[at + 1];
        if (opcode == Discrete) {
            // The length comes from the data, so it is limited by the words left and by the room
            // in the table.
            const std::size_t take = std::min({length, words.size() - at - 2, count - table.size()});
            const auto from = words.begin() + static_cast<std::ptrdiff_t>(at + 2);
            table.insert(table.end(), from, from + static_cast<std::ptrdiff_t>(take));
            at += 2 + length;
        } else if (opcode == Linear) {
            const int y0 = table.empty() ? 0 : table.back(), y1 = words[at + 2], n = static_cast<int>(length);
            // Starts after the last entry and ends on y1: from 100 to 200 with length 4 it adds
            // 125, 150, 175 and 200. Length 0 adds nothing and does not reach the division.
            for (int k = 1; k <= n && table.size() < count; ++k)
                table.push_back(static_cast<std::uint16_t>(y0 + std::int64_t{y1 - y0} * k / n));
            at += 3;
        } else if (opcode == Indirect && at + 3 < words.size()) {
            // The offset counts bytes, low word first, while the table is held in words, hence the
            // division by two below.
            const std::size_t offset = words[at + 2] | std::size_t{words[at + 3]} << 16;
            // An indirect segment met while repeating others is skipped, which limits the
            // recursion to one level.
            if (!indirect)
                AppendSegments(words, offset / 2, length, true, count, table);
            at += 4;
        } else {
            // An unknown opcode is passed over by one word, so the walk still advances.
            ++at;
        }
    }
}

// The 8 most significant bits of every entry.
std::vector<std::uint8_t> ToBytes(const TWords &words, int bits)
{
    std::vector<std::uint8_t> bytes(words.size());
    // 16 bits shift by 8, so 0xABCD becomes 0xAB; 12 bits shift by 4, so 0x0FFF becomes 0xFF.
    // Stated depths below 8 count as 8.
    const int shift = std::clamp(bits, 8, 16) - 8;
    std::ranges::transform(words, bytes.begin(),
                           [=](std::uint16_t word) { return static_cast<std::uint8_t>(word >> shift); });
    return bytes;
}

} // namespace

std::vector<std::uint16_t> LookupWords(const TDicomAttribute &data, std::size_t count)
{
    TWords words;
    const TOBStream *block = data.GetOBData(0);
    for (int i = 0; !block && i < data.GetCount(); ++i)
        words.push_back(static_cast<std::uint16_t>(data.GetAsInteger(i)));
    const TByteSpan bytes = block ? block->Span() : TByteSpan();
    for (std::size_t i = 0; i + 1 < bytes.size(); i += 2)
        words.push_back(static_cast<std::uint16_t>(bytes[i] | bytes[i + 1] << 8));
    // Twice as many entries as words, allowing for an odd count, means that two 8 bit entries
    // share a word. For 256 entries, 128 words are split and 256 words are returned as they are.
    if (words.size() * 2 > count + 1)
        return words;

    TWords entries;
    // The low byte comes first. Doubling it, 0x3412 giving 0x1212 and 0x3434, lets ToBytes find
    // the same byte whether the descriptor states 8 or 16 bits.
    for (const std::uint16_t word : words)
        for (const int byte : {word & 0xFF, word >> 8})
            entries.push_back(static_cast<std::uint16_t>(byte << 8 | byte));
    return entries;
}

std::vector<std::uint16_t> ExpandSegmentedPalette(const std::vector<std::uint16_t> &words, std::size_t count)
{
    TWords table;
    AppendSegments(words, 0, words.size(), false, count, table);
    return table;
}

TPaletteLookup::TPaletteLookup(const TDicomAttributes &attributes)
{
    const auto load = [&](std::uint16_t channel) {
        TChannel result;
        const TDicomAttribute *descriptor = attributes.GetItem(0x0028, 0x1101 + channel);
        const TDicomAttribute *plain = attributes.GetItem(0x0028, 0x1201 + channel);
        const TDicomAttribute *segmented = attributes.GetItem(0x0028, 0x1221 + channel);
        // The plain table wins when both kinds are there.
        const TDicomAttribute *data = plain ? plain : segmented;
        if (!descriptor || !data)
            return result;

        const int stated = descriptor->GetAsInteger(0) & 0xFFFF;
        // The count has 16 bits, so 0 stands for 65536 entries.
        const std::size_t count = stated ? static_cast<std::size_t>(stated) : 0x10000;
        // A count of 0 keeps LookupWords from splitting segment data, whose number of words says
        // nothing about the size of the table.
        TWords words = LookupWords(*data, plain ? count : 0);
        if (!plain)
            words = ExpandSegmentedPalette(words, count);
        result.FirstMapped = descriptor->GetAsInteger(1) & 0xFFFF;
        result.Entries = ToBytes(words, descriptor->GetAsInteger(2));
        // Cuts surplus entries but does not fill up a short table; At repeats the last entry
        // instead.
        result.Entries.resize(std::min(result.Entries.size(), count));
        return result;
    };
    FRed = load(0);
    FGreen = load(1);
    FBlue = load(2);
}

std::uint8_t TPaletteLookup::TChannel::At(int value) const
{
    if (Entries.empty())
        return static_cast<std::uint8_t>(std::min(value, 255));
    const int last = static_cast<int>(Entries.size()) - 1;
    // Values outside the table take its nearest end. With FirstMapped 10 and 256 entries, 5 gives
    // entry 0 and 300 gives entry 255.
    return Entries[static_cast<std::size_t>(std::clamp(value - FirstMapped, 0, last))];
}

TByteBuffer TPaletteLookup::Expand(TByteSpan samples, int bytesPerSample) const
{
    struct TColour {
        std::uint8_t Red, Green, Blue;
    };
    // The colour of each possible sample is worked out once, so a pixel costs just one lookup.
    // Samples have one byte or two.
    std::vector<TColour> colours(bytesPerSample == 1 ? 0x100 : 0x10000);
    for (std::size_t i = 0; i < colours.size(); ++i) {
        const int value = static_cast<int>(i);
        colours[i] = {FRed.At(value), FGreen.At(value), FBlue.At(value)};
    }

    // Rounded down, so an incomplete sample at the end is dropped.
    const std::size_t pixels = samples.size() / static_cast<std::size_t>(bytesPerSample);
    TByteBuffer result(pixels * 3);
    std::uint8_t *out = result.Data();
    for (std::size_t i = 0; i < pixels; ++i, out += 3) {
        // Two-byte samples have the low byte first.
        const std::size_t value = bytesPerSample == 1 ? samples[i] : samples[2 * i] | samples[2 * i + 1] << 8;
        std::memcpy(out, &colours[value], 3);
    }
    return result;
}
