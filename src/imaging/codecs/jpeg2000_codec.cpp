/*
 * Encodes frames as lossless JPEG 2000 codestreams and decodes such streams through OpenJPEG,
 * which reads and writes memory by way of callbacks. Before the library sees any input, the
 * codestream is located, its stated sizes are compared with the expected image, and a missing end
 * mark is added. The decoded components are then checked and copied out as grey samples or as
 * interleaved 8-bit colour. Encoding goes the other way: samples fill a library image, and the
 * output gathers in a growing buffer. Failures are raised as exceptions, carrying the library's
 * first error text where it gave one.
 */
#include "imaging/codecs/jpeg2000_codec.h"

#include "imaging/codecs/frame_layout.h"

#include <openjpeg.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <functional>
#include <stdexcept>
#include <string>

namespace {

// Turns a destroy function of the library into a deleter without state, so that the pointers below
// release their objects on every way out, exceptions included.
template <auto Destroy>
struct TDeleter {
    template <class T>
    void operator()(T *object) const
    {
        Destroy(object);
    }
};
using TCodec = std::unique_ptr<opj_codec_t, TDeleter<opj_destroy_codec>>;
using TStream = std::unique_ptr<opj_stream_t, TDeleter<opj_stream_destroy>>;
using TImage = std::unique_ptr<opj_image_t, TDeleter<opj_image_destroy>>;

template <class T>
T Owned(typename T::pointer object)
{
    // The library's create functions report failure by null; raising here spares the callers a
    // test.
    if (!object)
        throw std::bad_alloc();
    return T(object);
}

// Keeps the first error of a call; warnings and information are dropped.
void WatchErrors(opj_codec_t *codec, std::string &error)
{
    // Without captures the lambda converts to the C callback the library wants. The string travels
    // as user data, so it must outlive the codec.
    const auto keep = [](const char *text, void *data) {
        auto &first = *static_cast<std::string *>(data);
        if (first.empty())
            first.assign(text, std::strcspn(text, "\n"));
    };
    opj_set_error_handler(codec, keep, &error);
}

// Position never exceeds the size of Data, as each callback cuts short or refuses what would pass
// it; the subtractions below depend on that. The bytes are only viewed and must outlive the
// stream.
struct TReader {
    TByteSpan Data;
    std::size_t Position = 0;
};

OPJ_SIZE_T Read(void *buffer, OPJ_SIZE_T count, void *user)
{
    auto &reader = *static_cast<TReader *>(user);
    count = std::min(count, reader.Data.size() - reader.Position);
    // The library knows the end of its input by -1, not by a count of 0.
    if (count == 0)
        return static_cast<OPJ_SIZE_T>(-1);
    std::memcpy(buffer, reader.Data.data() + reader.Position, count);
    reader.Position += count;
    return count;
}

OPJ_OFF_T SkipInput(OPJ_OFF_T count, void *user)
{
    auto &reader = *static_cast<TReader *>(user);
    if (count < 0)
        return -1;
    const auto left = static_cast<OPJ_OFF_T>(reader.Data.size() - reader.Position);
    // A skip past the end stops at the end and returns the shorter distance.
    count = std::min(count, left);
    reader.Position += static_cast<std::size_t>(count);
    return count;
}

OPJ_BOOL SeekInput(OPJ_OFF_T position, void *user)
{
    auto &reader = *static_cast<TReader *>(user);
    // The end itself is a valid position; the next Read then reports that nothing is left.
    if (position < 0 || static_cast<std::size_t>(position) > reader.Data.size())
        return OPJ_FALSE;
    reader.Position = static_cast<std::size_t>(position);
    return OPJ_TRUE;
}

TStream OpenReader(TReader &reader)
{
    auto stream = Owned<TStream>(opj_stream_default_create(OPJ_TRUE));
    opj_stream_set_read_function(stream.get(), Read);
    opj_stream_set_skip_function(stream.get(), SkipInput);
    opj_stream_set_seek_function(stream.get(), SeekInput);
    // No function to free the user data is given: the reader belongs to the caller and must
    // outlive the stream.
    opj_stream_set_user_data(stream.get(), &reader, nullptr);
    // From this length the library works out how many bytes are left.
    opj_stream_set_user_data_length(stream.get(), reader.Data.size());
    return stream;
}

// Some writers put a whole JP2 file where the bare codestream belongs.
bool IsJp2File(TByteSpan data)
{
    // A JP2 file opens with a box of 12 bytes whose type is "jP" and two spaces.
    static constexpr std::array<std::uint8_t, 8> signature = {0, 0, 0, 12, 'j', 'P', ' ', ' '};
    return data.size() > signature.size() && std::equal(signature.begin(), signature.end(), data.begin());
}

[[noreturn]] void RaiseDecode(const std::string &reason)
{
    throw std::runtime_error("ERROR -> j2k_to_image: failed to decode image! " + reason);
}

// Rounds up, so 5 by 2 gives 3. In 64 bits the sum cannot overflow for 32-bit operands; by must
// not be 0.
constexpr std::uint64_t DivideUp(std::uint64_t value, std::uint64_t by)
{
    return (value + by - 1) / by;
}

// Reads a big-endian number, so the bytes 1 and 2 give 258. The caller makes sure that the range
// lies within the bytes.
std::uint32_t Number(TByteSpan bytes, std::size_t at, std::size_t size = 4)
{
    std::uint32_t value = 0;
    for (const std::uint8_t byte : bytes.subspan(at, size))
        value = value << 8 | byte;
    return value;
}

// From its first marker on, whatever container it lies in; empty when there is none.
TByteSpan CodeStream(TByteSpan data)
{
    static constexpr std::array<std::uint8_t, 4> start{0xFF, 0x4F, 0xFF, 0x51};
    // A failed search returns the end, which makes the span empty, and CheckStatedSize then
    // refuses it for its length.
    const auto found = std::search(data.begin(), data.end(), start.begin(), start.end());
    return data.subspan(static_cast<std::size_t>(found - data.begin()));
}

// The library makes room for every tile and component as soon as it has read of them:
// a damaged header costs it seconds and hundreds of megabytes (ISO 15444-1 A.5.1). Returns the
// number of tiles.
std::uint64_t CheckStatedSize(TByteSpan stream, int width, int height)
{
    // Offsets from the start of the codestream to the fields of its size segment. The first four
    // hold a horizontal value of four bytes followed by the vertical one; FirstStep is the
    // sampling step of the first component, one byte for each axis.
    enum : std::size_t {
        ImageEnd = 8,
        ImageStart = 16,
        TileSize = 24,
        TileStart = 32,
        Components = 40,
        FirstStep = 43,
        Length = 45
    };
    constexpr std::uint32_t MaxComponents = 4, ShortestTile = 14; // its two markers
    // The length is tested first, because the reads that follow all lie within these 45 bytes.
    bool fits = stream.size() >= Length && Number(stream, Components, 2) <= MaxComponents;
    std::uint64_t tiles = 1;
    for (std::size_t axis = 0; fits && axis < 2; ++axis) {
        const auto side = static_cast<std::uint32_t>(axis == 0 ? width : height);
        const std::uint32_t end = Number(stream, ImageEnd + 4 * axis);
        const std::uint32_t tile = Number(stream, TileSize + 4 * axis);
        const std::uint32_t tileStart = Number(stream, TileStart + 4 * axis);
        const std::uint32_t step = stream[FirstStep + axis];
        // Zero steps and tile sizes are ruled out before anything is divided by them. The side of
        // the first component is the difference of two rounded-up quotients: an area from 1 to 513
        // with a step of 2 gives 257 - 1 = 256.
        fits = step > 0 && tile > 0 && tileStart < end
               && DivideUp(end, step) - DivideUp(Number(stream, ImageStart + 4 * axis), step) == side;
        // An end of 1000 with tiles of 256 from 0 makes 4 along this axis, and the axes multiply.
        if (fits)
            tiles *= DivideUp(end - tileStart, tile);
    }
    // Each tile takes at least 14 bytes of the stream, so 1000 bytes have room for 71 tiles and 72
    // are refused.
    if (!fits || tiles * ShortestTile > stream.size())
        RaiseDecode("The codestream does not fit the image");
    return tiles;
}

// Whether the codestream's own colour transform made its samples RGB (ISO 15444-1 A.6.1).
bool HasColourTransform(TByteSpan stream)
{
    constexpr std::size_t CodingStyle = 0x52, TransformOffset = 8; // from the segment's marker
    // Walks the segments that follow the start marker. A segment's length counts its own two bytes
    // but not the marker, hence the 2 added; even a length of 0 moves the walk on, so it ends.
    for (std::size_t i = 2; i + TransformOffset < stream.size() && stream[i] == 0xFF;
         i += 2 + Number(stream, i + 2, 2)) {
        if (stream[i + 1] == CodingStyle)
            return stream[i + TransformOffset] != 0;
    }
    return false;
}

bool HasSize(const opj_image_t &image, int width, int height)
{
    // Only the first component is compared. Others may be sampled more coarsely, and CopyColor
    // stretches them.
    return image.numcomps > 0 && image.comps[0].w == static_cast<OPJ_UINT32>(width)
           && image.comps[0].h == static_cast<OPJ_UINT32>(height);
}

// Some devices leave out the end mark, without which the library takes the stream for cut off. The
// tiles say how long they are, and of how many parts. Nothing where one of them lacks something.
std::vector<std::uint8_t> WithEndMark(TByteSpan stream, std::uint64_t tileCount)
{
    // Offsets from the marker of a tile part: its length, its index among the parts of the tile,
    // the number of those parts, and the size of this header.
    enum : std::size_t { TileLength = 6, Part = 10, PartCount = 11, TileHeader = 12 };
    constexpr std::uint8_t tileMark = 0x90;
    std::size_t at = 2;
    while (at + TileHeader <= stream.size() && stream[at] == 0xFF) {
        const bool isTile = stream[at + 1] == tileMark;
        // The last part completes its tile, as index 2 of 3 parts does. A part count of 0, meaning
        // not stated, never matches, so that tile stays open and no mark is added.
        if (isTile && stream[at + Part] + 1 == stream[at + PartCount])
            --tileCount;
        // A tile part counts its length from its marker on, while the other segments leave their
        // marker out.
        const std::uint32_t length = isTile ? Number(stream, at + TileLength) : 2 + Number(stream, at + 2, 2);
        if (length == 0) // reaches to the end mark
            return {};
        at += length;
    }
    // The mark is added only when all tiles are complete, the last one ends within the stream, and
    // nothing but zeros follows. An end mark that closes the stream is not zero, so such a stream
    // gives an empty result too.
    if (tileCount != 0 || at > stream.size() || std::ranges::any_of(stream.subspan(at), std::identity()))
        return {};
    // Trailing zeros are dropped, so that the mark directly follows the last tile part.
    std::vector<std::uint8_t> ended(stream.begin(), stream.begin() + static_cast<std::ptrdiff_t>(at));
    ended.insert(ended.end(), {0xFF, 0xD9});
    return ended;
}

TImage DecodeImage(TByteSpan data, int width, int height)
{
    // The error text and the reader are declared before the stream and codec that point to them,
    // and so are destroyed after them.
    std::string error;
    TReader reader{data};
    const auto stream = OpenReader(reader);
    const auto codec = Owned<TCodec>(opj_create_decompress(IsJp2File(data) ? OPJ_CODEC_JP2 : OPJ_CODEC_J2K));
    WatchErrors(codec.get(), error);
    opj_dparameters_t parameters;
    opj_set_default_decoder_parameters(&parameters);

    opj_image_t *read = nullptr;
    const bool opened =
        opj_setup_decoder(codec.get(), &parameters) && opj_read_header(stream.get(), codec.get(), &read);
    // Taken over at once, so that the image is freed when a later step raises. It may be null
    // after a failed header, which is why opened is tested before the image is used.
    TImage image(read);
    // A container may hold more than the stream that was checked.
    if (opened && !HasSize(*image, width, height))
        RaiseDecode("The codestream does not fit the image");
    if (!opened || !opj_decode(codec.get(), stream.get(), image.get())
        || !opj_end_decompress(codec.get(), stream.get()))
        RaiseDecode(error);
    return image;
}

void CheckComponents(const opj_image_t &image)
{
    // One component is grey; of three or more the first three are taken as colour; two fit
    // neither.
    if (image.numcomps != 1 && image.numcomps < 3)
        RaiseDecode("Unsupported number of components");
    for (OPJ_UINT32 i = 0; i < std::min(image.numcomps, 3u); ++i) {
        const opj_image_comp_t &component = image.comps[i];
        // Positions subtracts one from a side, which would wrap around at 0.
        if (!component.data || component.w == 0 || component.h == 0)
            RaiseDecode("A component has no samples");
        if (component.prec > 16)
            RaiseDecode("Unsupported precision");
    }
}

// Narrowing keeps the low bits, so a signed -1 lands as 0xFFFF in an unsigned type and reads back
// as -1. The buffer must have room for count values of T.
template <class T>
void CopyGrey(const OPJ_INT32 *values, std::size_t count, std::uint8_t *bytes)
{
    T *out = reinterpret_cast<T *>(bytes);
    for (std::size_t i = 0; i < count; ++i)
        out[i] = static_cast<T>(values[i]);
}

// Which sample of a component belongs to each column (or row) of the first one.
std::vector<std::size_t> Positions(OPJ_UINT32 count, OPJ_UINT32 firstStep, OPJ_UINT32 step, OPJ_UINT32 limit)
{
    std::vector<std::size_t> positions(count);
    // With a first step of 1 and a step of 2, columns 0 to 3 take samples 0, 0, 1, 1. The limit,
    // which must be at least 1, repeats the last sample where the component is too short.
    for (OPJ_UINT32 i = 0; i < count; ++i)
        positions[i] = std::min<std::uint64_t>(std::uint64_t{i} * firstStep / step, limit - 1);
    return positions;
}

// The output pointer starts at this component's byte of the first pixel, and steps of three leave
// the other two bytes to the other calls.
void CopyColor(const opj_image_comp_t &first, const opj_image_comp_t &component, std::uint8_t *out)
{
    // Keeps the top eight bits: a precision of 12 shifts by 4, so 4095 becomes 255.
    const int shift = component.prec > 8 ? static_cast<int>(component.prec) - 8 : 0;
    const auto columns = Positions(first.w, first.dx, component.dx, component.w);
    const auto rows = Positions(first.h, first.dy, component.dy, component.h);
    for (const std::size_t row : rows) {
        const OPJ_INT32 *values = component.data + row * component.w;
        for (const std::size_t column : columns) {
            *out = static_cast<std::uint8_t>(values[column] >> shift);
            out += 3;
        }
    }
}

// Bytes reaches as far as the furthest position asked for, and never shrinks. After a seek back,
// writing replaces what is there.
struct TWriter {
    std::vector<std::uint8_t> Bytes;
    std::size_t Position = 0;

    bool Reserve(std::size_t end)
    {
        try {
            if (end > Bytes.size())
                Bytes.resize(end);
            return true;
        } catch (const std::exception &) { // none may pass through the library
            return false;
        }
    }
};

OPJ_SIZE_T Write(void *buffer, OPJ_SIZE_T count, void *user)
{
    auto &writer = *static_cast<TWriter *>(user);
    if (!writer.Reserve(writer.Position + count))
        return static_cast<OPJ_SIZE_T>(-1);
    std::memcpy(writer.Bytes.data() + writer.Position, buffer, count);
    writer.Position += count;
    return count;
}

OPJ_BOOL SeekOutput(OPJ_OFF_T position, void *user)
{
    auto &writer = *static_cast<TWriter *>(user);
    // A position past the end is allowed and extends the buffer with zeros.
    if (position < 0 || !writer.Reserve(static_cast<std::size_t>(position)))
        return OPJ_FALSE;
    writer.Position = static_cast<std::size_t>(position);
    return OPJ_TRUE;
}

OPJ_OFF_T SkipOutput(OPJ_OFF_T count, void *user)
{
    // Passing through SeekOutput lets a skip go backwards too; a target before the start or a
    // failed growth gives -1.
    const auto position = static_cast<OPJ_OFF_T>(static_cast<TWriter *>(user)->Position);
    return SeekOutput(position + count, user) ? count : -1;
}

TStream OpenWriter(TWriter &writer)
{
    auto stream = Owned<TStream>(opj_stream_default_create(OPJ_FALSE));
    opj_stream_set_write_function(stream.get(), Write);
    opj_stream_set_skip_function(stream.get(), SkipOutput);
    opj_stream_set_seek_function(stream.get(), SeekOutput);
    opj_stream_set_user_data(stream.get(), &writer, nullptr);
    return stream;
}

// The precision that the samples themselves need; Bits Stored may be too small or absent.
template <class T>
int BitsNeeded(const T *samples, std::size_t count)
{
    // There must be at least one sample, which holds because DecodedLength refuses an empty image.
    const auto [low, high] = std::minmax_element(samples, samples + count);
    // Inverting a negative number gives the magnitude that its bits must hold: -128 becomes 127,
    // which needs 7 bits and one more for the sign. With no negative sample the inverted 0 is -1,
    // and the highest value wins.
    const int magnitude = std::max<int>(*high, ~std::min<int>(*low, 0));
    const int bits = std::bit_width(static_cast<unsigned>(magnitude));
    // A frame of zeros would need no bits at all, but a component must have at least one.
    return std::max(1, std::is_signed_v<T> ? bits + 1 : bits);
}

template <class T>
TImage GreyImage(TByteSpan pixels, const TJpeg2000Source &source)
{
    const auto *samples = reinterpret_cast<const T *>(pixels.data());
    const std::size_t count = pixels.size() / sizeof(T);
    opj_image_cmptparm_t component{};
    component.dx = component.dy = 1;
    component.w = static_cast<OPJ_UINT32>(source.Width);
    component.h = static_cast<OPJ_UINT32>(source.Height);
    // The stated precision is raised to what the samples need and cut to the width of T. With 12
    // bits stated and a sample of 5000 it becomes 13; otherwise that sample would not fit.
    component.prec = static_cast<OPJ_UINT32>(
        std::clamp<int>(source.BitsStored, BitsNeeded(samples, count), 8 * sizeof(T)));
    component.sgnd = std::is_signed_v<T>;
    auto image = Owned<TImage>(opj_image_create(1, &component, OPJ_CLRSPC_GRAY));
    std::copy_n(samples, count, image->comps[0].data);
    return image;
}

TImage ColorImage(TByteSpan pixels, const TJpeg2000Source &source)
{
    std::array<opj_image_cmptparm_t, 3> components{};
    for (opj_image_cmptparm_t &component : components) {
        component.dx = component.dy = 1;
        component.w = static_cast<OPJ_UINT32>(source.Width);
        component.h = static_cast<OPJ_UINT32>(source.Height);
        component.prec = 8;
    }
    auto image = Owned<TImage>(opj_image_create(3, components.data(), OPJ_CLRSPC_SRGB));
    // Samples are interleaved, so byte 7 belongs to component 1 of pixel 2.
    for (std::size_t i = 0; i < pixels.size(); ++i)
        image->comps[i % 3].data[i / 3] = pixels[i];
    return image;
}

TImage ImageOf(TByteSpan pixels, const TJpeg2000Source &source)
{
    TImage image;
    if (source.SamplesPerPixel == 3 && source.BitsAllocated <= 8)
        image = ColorImage(pixels, source);
    else if (source.SamplesPerPixel != 1 || source.BitsAllocated > 16)
        throw std::runtime_error("JPEG 2000: unsupported sample layout");
    else if (source.BitsAllocated > 8)
        image = source.Signed ? GreyImage<std::int16_t>(pixels, source)
                              : GreyImage<std::uint16_t>(pixels, source);
    else
        image =
            source.Signed ? GreyImage<std::int8_t>(pixels, source) : GreyImage<std::uint8_t>(pixels, source);
    // The encoder takes the image area from these corners, which opj_image_create leaves to its
    // caller.
    image->x1 = static_cast<OPJ_UINT32>(source.Width);
    image->y1 = static_cast<OPJ_UINT32>(source.Height);
    return image;
}

// Six, fewer when a side is shorter than the smallest resolution allows.
int Resolutions(const TJpeg2000Source &source)
{
    // Each further resolution halves the sides, so a shorter side of 20 allows 5, and 32 or more
    // allows all six.
    const auto side = static_cast<unsigned>(std::min(source.Width, source.Height));
    return std::min<int>(6, std::bit_width(side));
}

} // namespace

std::vector<std::uint8_t> EncodeJpeg2000(TByteSpan pixels, const TJpeg2000Source &source)
{
    // Bytes beyond the frame are cut off below, because the image is filled by the length of the
    // span and would otherwise be written past its components.
    const std::size_t length = CheckedFrameLength(
        pixels.size(), {source.Width, source.Height, source.SamplesPerPixel, source.BitsAllocated, 0});
    const auto image = ImageOf(pixels.first(length), source);

    char comment[] = "Created by OpenJPEG version 0.9";
    opj_cparameters_t parameters;
    opj_set_default_encoder_parameters(&parameters);
    parameters.numresolution = Resolutions(source);
    parameters.tcp_numlayers = 1;
    parameters.tcp_rates[0] = 0; // no limit: lossless
    parameters.cp_disto_alloc = 1;
    // The colours are stored untransformed, so DecodeJpeg2000 reports IsRGB as false for these
    // streams.
    parameters.tcp_mct = 0;
    parameters.cp_comment = comment;

    std::string error;
    TWriter writer;
    const auto codec = Owned<TCodec>(opj_create_compress(OPJ_CODEC_J2K));
    WatchErrors(codec.get(), error);
    const auto stream = OpenWriter(writer);
    // The steps must run in this order, and the first that fails ends the chain. Finishing also
    // flushes what the stream still holds, so the bytes are complete only after it.
    if (!opj_setup_encoder(codec.get(), &parameters, image.get())
        || !opj_start_compress(codec.get(), image.get(), stream.get())
        || !opj_encode(codec.get(), stream.get()) || !opj_end_compress(codec.get(), stream.get()))
        throw std::runtime_error("JPEG 2000: " + error);
    return std::move(writer.Bytes);
}

TJpeg2000Samples DecodeJpeg2000(TByteSpan data, int width, int height)
{
    const TByteSpan stream = CodeStream(data);
    const std::uint64_t tiles = CheckStatedSize(stream, width, height);
    // Works on the data as given, not on the codestream found in it: a JP2 file has no marker at
    // offset 2, so the walk stops at once and the file is decoded unchanged.
    const std::vector<std::uint8_t> ended = WithEndMark(data, tiles);
    // The stream only views these bytes, so the completed copy has to live until decoding is over.
    const TImage image = DecodeImage(ended.empty() ? data : ended, width, height);
    CheckComponents(*image);
    const opj_image_comp_t &first = image->comps[0];

    TJpeg2000Samples samples;
    samples.SamplesPerPixel = image->numcomps == 1 ? 1 : 3;
    // Colour comes out in 8 bits whatever its precision, while Precision still tells that of the
    // stream.
    samples.BytesPerSample = image->numcomps == 1 && first.prec > 8 ? 2 : 1;
    samples.Precision = static_cast<int>(first.prec);
    samples.IsSigned = first.sgnd;
    samples.IsRGB = HasColourTransform(stream);
    samples.Data =
        TByteBuffer(DecodedLength({width, height, samples.SamplesPerPixel, 8 * samples.BytesPerSample, 0}));

    // Equals width times height, since DecodeImage has compared the first component with them; the
    // buffer was sized from the same numbers.
    const std::size_t count = std::size_t{first.w} * first.h;
    if (samples.SamplesPerPixel == 3) {
        for (int i = 0; i < 3; ++i)
            CopyColor(first, image->comps[i], samples.Data.Data() + i);
    } else if (samples.BytesPerSample == 2) {
        CopyGrey<std::uint16_t>(first.data, count, samples.Data.Data());
    } else {
        CopyGrey<std::uint8_t>(first.data, count, samples.Data.Data());
    }
    return samples;
}
