#include "imaging/film/jpeg_film.h"

#include "platform/files/record_fields.h"
#include "platform/work_steps.h"

#include <csetjmp>
#include <cstdio>
#include <stdexcept>
#include <string_view>
#include <utility>

#include <jpeglib.h>

namespace {

constexpr std::int64_t LongestHeader = 4096;

struct TStreamHeader {
    char Type[4], Handler[4];
    std::uint32_t Flags, Priority, InitialFrames, Scale, Rate, Start, FrameCount;
};

struct TPictureFormat {
    std::int32_t Size, Width, Height;
    std::uint16_t Planes, BitCount;
    char Compression[4];
    std::int32_t ImageSize, XPelsPerMeter, YPelsPerMeter, ColorsUsed, ColorsImportant;
};

std::string_view Text(const char (&letters)[4])
{
    return {letters, sizeof letters};
}

// The library leaves through longjmp: no frame between setjmp and the library may hold an object with a
// destructor. Of a damaged picture it gives what there is.
struct TDecoder {
    TDecoder()
    {
        Info.err = jpeg_std_error(&Errors);
        Info.client_data = this;
        Errors.error_exit = [](j_common_ptr info) {
            std::longjmp(static_cast<TDecoder *>(info->client_data)->Escape, 1);
        };
        Errors.output_message = [](j_common_ptr) {};
    }
    ~TDecoder() { jpeg_destroy_decompress(&Info); }

    bool ReadHeader(TByteSpan picture, int width, int height)
    {
        if (setjmp(Escape))
            return false;
        jpeg_create_decompress(&Info);
        jpeg_save_markers(&Info, JPEG_COM, 16);
        jpeg_save_markers(&Info, JPEG_APP0 + 1, 16);
        jpeg_mem_src(&Info, picture.data(), picture.size());
        jpeg_read_header(&Info, TRUE);
        return std::cmp_equal(Info.image_width, width) && std::cmp_equal(Info.image_height, height);
    }
    bool ReadRows(std::uint8_t *top, std::ptrdiff_t stride)
    {
        if (setjmp(Escape))
            return false;
        Info.out_color_space = JCS_EXT_BGR;
        Info.do_fancy_upsampling = FALSE; // colours end where they do in films that were converted
        jpeg_start_decompress(&Info);
        while (Info.output_scanline < Info.output_height) {
            JSAMPROW row = top + static_cast<std::ptrdiff_t>(Info.output_scanline) * stride;
            jpeg_read_scanlines(&Info, &row, 1);
        }
        return true;
    }

    jpeg_decompress_struct Info{};
    jpeg_error_mgr Errors{};
    std::jmp_buf Escape;
};

// Colours at full size, or one for two pixels or for four, which needs an even number of rows: the program
// that converts films spreads the colours of others in its own way.
bool HasKnownColors(const jpeg_decompress_struct &info)
{
    const jpeg_component_info *const part = info.comp_info;
    if (info.num_components == 1)
        return true;
    if (info.num_components != 3 || part[1].h_samp_factor != part[2].h_samp_factor
        || part[1].v_samp_factor != part[2].v_samp_factor)
        return false;
    const auto isTimes = [part](int across, int down) {
        return part[0].h_samp_factor == across * part[1].h_samp_factor
               && part[0].v_samp_factor == down * part[1].v_samp_factor;
    };
    return isTimes(1, 1)
           || (info.jpeg_color_space == JCS_YCbCr && info.image_height % 2 == 0
               && (isTimes(2, 1) || isTimes(2, 2)));
}

// With other marks it can be one of two fields, stand on its head or have the levels of video.
bool IsPlain(const jpeg_decompress_struct &info)
{
    for (const jpeg_marker_struct *mark = info.marker_list; mark; mark = mark->next)
        if (!std::string_view(reinterpret_cast<const char *>(mark->data), mark->data_length)
                 .starts_with("Lavc"))
            return false;
    return info.saw_JFIF_marker != info.saw_Adobe_marker && info.data_precision == 8 && !info.progressive_mode
           && !info.arith_code && info.comps_in_scan == info.num_components && HasKnownColors(info);
}

// Pictures of a film may leave out the tables that are the same in most.
std::string_view ColorModelOf(const jpeg_decompress_struct &info)
{
    if (!info.dc_huff_tbl_ptrs[0] || !info.ac_huff_tbl_ptrs[0])
        return {};
    if (info.num_components == 1)
        return "MONOCHROME2";
    if (info.jpeg_color_space != JCS_YCbCr)
        return "RGB";
    return info.comp_info[0].h_samp_factor == info.comp_info[1].h_samp_factor ? "YBR_FULL" : "YBR_FULL_422";
}

} // namespace

std::unique_ptr<TJpegFilm> TJpegFilm::Open(const QString &fileName, bool firstFrame)
{
    std::unique_ptr<TJpegFilm> film(new TJpegFilm(fileName));
    const bool isPlain = film->ReadPieces(firstFrame) && !film->FFrames.empty();
    // None is stated when the disk was full: what had come by then is the film.
    const bool hasAll = firstFrame || film->FStatedCount == 0 || film->FStatedCount == film->FFrames.size();
    return isPlain && hasAll ? std::move(film) : nullptr;
}

// Without the index, which can be wrong or missing.
bool TJpegFilm::ReadPieces(bool firstFrame)
{
    struct {
        char Kind[4];
        std::uint32_t Size;
    } head;
    while ((!firstFrame || FFrames.empty()) && FFile.Read(&head, sizeof head) == sizeof head) {
        TellWorkDone(FFile.Position(), FFile.Size());
        const std::string_view kind = Text(head.Kind);
        const TPiece piece{FFile.Position(), head.Size};
        if (kind == "RIFF" || kind == "LIST") { // its pieces follow
            FFile.SetPosition(piece.Position + 4);
            continue;
        }
        if (piece.Size > FFile.BytesLeft())
            break;
        if (piece.Size == 0 || !TakePiece(kind, piece))
            return false;
        FFile.SetPosition(piece.Position + piece.Size + piece.Size % 2);
    }
    return true;
}

bool TJpegFilm::TakePiece(std::string_view kind, const TPiece &piece)
{
    if (kind == "strh") {
        if (FFrameRate > 0 || piece.Size < std::int64_t{sizeof(TStreamHeader)}) // one film and no sound
            return false;
        const auto header = ReadValue<TStreamHeader>(FFile);
        FStatedCount = header.FrameCount;
        FFrameRate = header.Scale > 0 ? static_cast<double>(header.Rate) / header.Scale : 0;
        return Text(header.Type) == "vids" && FFrameRate > 0;
    }
    if (kind == "strf") {
        if (piece.Size != sizeof(TPictureFormat))
            return false;
        const auto format = ReadValue<TPictureFormat>(FFile);
        FWidth = format.Width;
        FHeight = format.Height;
        return Text(format.Compression) == "MJPG";
    }
    if (!kind.starts_with("00"))
        return true;
    const TByteBuffer start =
        FFile.ReadBuffer(static_cast<std::uint64_t>(std::min(piece.Size, LongestHeader)));
    TDecoder decoder;
    if (!decoder.ReadHeader(start.Span(), FWidth, FHeight) || !IsPlain(decoder.Info))
        return false;
    const std::string_view colorModel = ColorModelOf(decoder.Info);
    if (FFrames.empty())
        FColorModel = colorModel;
    else if (colorModel != FColorModel)
        FColorModel = {};
    FFrames.push_back(piece);
    return true;
}

TByteBuffer TJpegFilm::ReadFrame(int number)
{
    const TPiece &frame = FFrames.at(static_cast<std::size_t>(number));
    FFile.SetPosition(frame.Position);
    const TByteBuffer picture = FFile.ReadBuffer(static_cast<std::uint64_t>(frame.Size));
    const std::ptrdiff_t rowBytes = (std::ptrdiff_t{FWidth} * 3 + 3) / 4 * 4;
    TByteBuffer pixels = TByteBuffer::Zeroed(static_cast<std::size_t>(rowBytes * FHeight));
    TDecoder decoder;
    if (!decoder.ReadHeader(picture.Span(), FWidth, FHeight)
        || !decoder.ReadRows(pixels.Data() + rowBytes * (FHeight - 1), -rowBytes))
        throw std::runtime_error("Ошибка чтения кадра кино.");
    return pixels;
}

bool IsWholeJpeg(TByteSpan picture, int width, int height)
{
    TDecoder decoder;
    if (!decoder.ReadHeader(picture, width, height))
        return false;
    decoder.Info.scale_num = 1; // all is read, and little is made of it
    decoder.Info.scale_denom = 8;
    TByteBuffer row(static_cast<std::size_t>(width) * 3);
    return decoder.ReadRows(row.Data(), 0) && decoder.Errors.num_warnings == 0;
}
