/*
 * Opens films and delivers single frames as BGR pixels, rows bottom up and padded to four bytes.
 * RenderFile tries three ways in turn: a film of JPEG pictures, a GStreamer pipeline on the file
 * itself, and the same pipeline on a raw copy made by ffmpeg. ReadFrame then serves either the
 * JPEG film or the pipeline, and reads on without seeking when frames are asked for in order. Stop
 * returns the player to its empty state and deletes the copy.
 */
#include "imaging/film/play_video.h"

#include "imaging/film/jpeg_film.h"
#include "platform/files/temp_folder.h"
#include "platform/rounding.h"
#include "platform/work_steps.h"

#include <QFile>
#include <QFileInfo>
#include <QProcess>

#include <gst/app/gstappsink.h>
#include <gst/video/video.h>

#include <atomic>
#include <cstring>
#include <mutex>
#include <stdexcept>

namespace {

// A file that never delivers a frame must not stop its reader for ever.
constexpr GstClockTime LongestWait = 20 * GST_SECOND;

constexpr int StopInterval = 100; // ms, in which stopped work notices

// Only plain colours: the library's other decoders and its palettes turn some files into
// wrong ones, and decoders that it looks for by itself can keep it waiting for ever.
constexpr const char *PipelineText = "filesrc name=file ! avidemux name=streams streams.video_0 ! "
                                     "video/x-raw,format=(string){BGR,BGRx,BGRA,RGB} ! "
                                     "videoconvert ! video/x-raw,format=BGR ! "
                                     "appsink name=frames sync=false max-buffers=2";

struct TUnref {
    void operator()(GstElement *element) const { gst_object_unref(element); }
    void operator()(GstSample *sample) const { gst_sample_unref(sample); }
};
using TElement = std::unique_ptr<GstElement, TUnref>;
using TSample = std::unique_ptr<GstSample, TUnref>;

void InitLibrary()
{
    // Several players may start at once in different threads; the flag lets one of them initialize
    // while the others wait.
    static std::once_flag done;
    std::call_once(done, [] { gst_init(nullptr, nullptr); });
}

// A descriptor tells people nothing.
std::string NameForPeople(const QString &fileName)
{
    // A link is shown by its target; a name that is no link has none and stays as it is.
    const QString target = QFileInfo(fileName).symLinkTarget();
    return (target.isEmpty() ? fileName : target).toStdString();
}

[[noreturn]] void RaiseUnreadable(const QString &fileName)
{
    throw std::runtime_error("Ошибка чтения файла кино \"" + NameForPeople(fileName) + "\".");
}

} // namespace

struct ThxPlayVideo::TPipeline {
    explicit TPipeline(const QString &fileName) : Pipeline(gst_parse_launch(PipelineText, nullptr))
    {
        // Parsing can give a pipeline that lacks some parts, so the named elements are looked up
        // to find out. A throw here skips the destructor, which does no harm as nothing has been
        // started yet.
        const TElement file(Pipeline ? gst_bin_get_by_name(GST_BIN(Pipeline.get()), "file") : nullptr);
        if (file)
            Frames.reset(gst_bin_get_by_name(GST_BIN(Pipeline.get()), "frames"));
        if (!Frames)
            throw std::runtime_error("Для чтения кино нужны модули GStreamer (base и good).");
        g_object_set(file.get(), "location", QFile::encodeName(fileName).constData(), nullptr);
    }
    ~TPipeline()
    {
        // Stops the streaming threads before the references are dropped.
        if (Pipeline)
            gst_element_set_state(Pipeline.get(), GST_STATE_NULL);
    }

    // False when nothing here reads the file.
    bool Start() const
    {
        gst_element_set_state(Pipeline.get(), GST_STATE_PLAYING);
        // Short films of other formats end without an error: a warning tells of them.
        GstBus *bus = gst_element_get_bus(Pipeline.get());
        // ASYNC_DONE comes once the first frame has reached the sink. Whichever of the four
        // messages comes first decides, and a wait without one counts as failure.
        GstMessage *message = gst_bus_timed_pop_filtered(
            bus, LongestWait,
            static_cast<GstMessageType>(GST_MESSAGE_ERROR | GST_MESSAGE_WARNING | GST_MESSAGE_EOS
                                        | GST_MESSAGE_ASYNC_DONE));
        const bool started = message && GST_MESSAGE_TYPE(message) == GST_MESSAGE_ASYNC_DONE;
        if (message)
            gst_message_unref(message);
        gst_object_unref(bus);
        return started;
    }
    TSample Next() const
    {
        // Null at the end of the film, after an error or when the wait runs out.
        return TSample(gst_app_sink_try_pull_sample(GST_APP_SINK(Frames.get()), LongestWait));
    }
    bool Seek(GstClockTime time) const
    {
        // FLUSH throws away frames already queued from the old position; ACCURATE asks for the
        // exact time rather than a nearby key frame.
        return gst_element_seek_simple(
            Pipeline.get(), GST_FORMAT_TIME,
            static_cast<GstSeekFlags>(GST_SEEK_FLAG_FLUSH | GST_SEEK_FLAG_ACCURATE),
            static_cast<gint64>(time));
    }
    std::int64_t Duration(GstFormat format) const
    {
        gint64 duration = 0;
        // Zero stands for an unknown length.
        return gst_element_query_duration(Pipeline.get(), format, &duration) ? duration : 0;
    }

    TElement Pipeline, Frames;
};

ThxPlayVideo::ThxPlayVideo() = default;

ThxPlayVideo::~ThxPlayVideo()
{
    Stop();
}

void ThxPlayVideo::Stop()
{
    // The pipeline may have the converted file open, so it goes before the file is removed.
    FPipeline.reset();
    FJpegFilm.reset();
    if (!FConvertedFile.isEmpty())
        QFile::remove(FConvertedFile);
    FConvertedFile.clear();
    FIsWhole = false;
    FWidth = FHeight = FFrameCount = FNextFrame = 0;
    FFrameRate = 0;
}

void ThxPlayVideo::RenderFile(const QString &fileName, bool firstFrame)
{
    Stop();
    if (const QFileInfo file(fileName); !file.isFile() || !file.isReadable())
        RaiseUnreadable(fileName);
    if (RenderJpegFilm(fileName, firstFrame))
        return;
    InitLibrary();
    // A film opened directly has all its frames, even when only the first was asked for.
    FIsWhole = Open(fileName);
    if (FIsWhole)
        return;
    Convert(fileName, firstFrame);
    if (!Open(FConvertedFile)) {
        // Removes the converted file before the error is raised.
        Stop();
        RaiseUnreadable(fileName);
    }
    // With firstFrame the copy holds a single frame.
    FIsWhole = !firstFrame;
}

bool ThxPlayVideo::RenderJpegFilm(const QString &fileName, bool firstFrame)
{
    Stop();
    FJpegFilm = TJpegFilm::Open(fileName, firstFrame);
    if (!FJpegFilm)
        return false;
    FWidth = FJpegFilm->Width();
    FHeight = FJpegFilm->Height();
    FFrameCount = FJpegFilm->FrameCount();
    FFrameRate = FJpegFilm->FrameRate();
    // With firstFrame the search ends at the first picture, so FFrameCount is 1.
    FIsWhole = !firstFrame;
    return true;
}

bool ThxPlayVideo::Open(const QString &fileName)
{
    FPipeline = std::make_unique<TPipeline>(fileName);
    TSample first;
    GstVideoInfo info;
    // The first frame is pulled at once, because its caps give the size and rate.
    if (!FPipeline->Start() || !(first = FPipeline->Next())
        || !gst_video_info_from_caps(&info, gst_sample_get_caps(first.get()))) {
        FPipeline.reset();
        return false;
    }
    FWidth = GST_VIDEO_INFO_WIDTH(&info);
    FHeight = GST_VIDEO_INFO_HEIGHT(&info);
    const double seconds = static_cast<double>(FPipeline->Duration(GST_FORMAT_TIME)) / GST_SECOND;
    FFrameCount = static_cast<int>(FPipeline->Duration(GST_FORMAT_DEFAULT));
    // A stream without a fixed rate states 0 and is taken as 25 frames a second; 30000/1001 gives
    // about 29.97.
    FFrameRate = GST_VIDEO_INFO_FPS_N(&info) > 0
                     ? static_cast<double>(GST_VIDEO_INFO_FPS_N(&info)) / GST_VIDEO_INFO_FPS_D(&info)
                     : 25;
    // Without a count of frames the time gives it: 4 seconds at 25 make 100. At least one frame
    // exists, as it has just been pulled.
    if (FFrameCount <= 0)
        FFrameCount = std::max(RoundTo(seconds * FFrameRate), 1);
    // Frame 0 has left the sink, so reading it needs a seek, while frame 1 comes next by itself.
    FNextFrame = 1;
    return true;
}

// Once, into frames of their own that lose nothing and follow one another without gaps.
void ThxPlayVideo::Convert(const QString &fileName, bool firstFrame)
{
    // Shared by all players of the process, so that two conversions never write to one name.
    static std::atomic<int> number = 0;
    // Set before the program starts, so that Stop can remove a partial copy after any failure
    // below.
    FConvertedFile = TempFolder() + "/video" + QString::number(++number) + ".avi";
    QProcess program;
    program.setStandardInputFile(fileName); // a name can be one of this program's descriptors
    // Not packed: packing noise takes many times longer and saves a third.
    program.start("ffmpeg",
                  QStringList{"-nostdin", "-v", "error", "-protocol_whitelist", "file", "-i",
                              "file:/dev/stdin", "-map", "0:v:0", "-fps_mode", "passthrough", "-vf",
                              "setpts=N/FRAME_RATE/TB,format=rgb24,format=bgr24", "-c:v", "rawvideo"}
                      + (firstFrame ? QStringList{"-frames:v", "1"} : QStringList())
                      + QStringList{"-y", "file:" + FConvertedFile});
    if (!program.waitForStarted()) {
        Stop();
        throw std::runtime_error("Для чтения файла кино \"" + NameForPeople(fileName)
                                 + "\" нужна программа ffmpeg.");
    }
    try {
        // Each wait that runs out lets TellWorkDone report, and an exception from it ends the
        // conversion.
        while (program.state() != QProcess::NotRunning && !program.waitForFinished(StopInterval))
            TellWorkDone(0);
    } catch (...) { // the user has stopped it
        program.kill();
        // Waits without limit, so the program has ended before its output is deleted.
        program.waitForFinished(-1);
        Stop();
        throw;
    }
    if (program.exitStatus() != QProcess::NormalExit || program.exitCode() != 0) {
        Stop();
        RaiseUnreadable(fileName);
    }
}

TByteBuffer ThxPlayVideo::ReadFrame(int number)
{
    // After Stop the count is 0, so this also keeps out calls that would find neither film nor
    // pipeline.
    if (number < 0 || number >= FFrameCount)
        throw std::out_of_range("Frame " + std::to_string(number) + " does not exist");
    if (FJpegFilm)
        return FJpegFilm->ReadFrame(number);
    // In nanoseconds: at 25 frames a second it is 40 ms, so a seek for frame 10 goes to 420 ms,
    // between its start at 400 and its end at 440.
    const auto frameTime = GST_SECOND / FFrameRate;
    // The middle of a frame is in no other one, however its times are rounded.
    if (number != FNextFrame && !FPipeline->Seek(static_cast<GstClockTime>((number + 0.5) * frameTime)))
        throw std::runtime_error("Ошибка чтения кадра кино.");
    // No valid number equals -1, so if anything below throws, the next call seeks instead of
    // trusting the position.
    FNextFrame = -1;
    TSample sample;
    // Passes over frames that lie before the wanted one: at 40 ms a frame, a time of 360 ms rounds
    // to 9 and is skipped for frame 10, while 400 ms is taken.
    do
        sample = FPipeline->Next();
    while (sample
           && RoundTo(static_cast<double>(GST_BUFFER_PTS(gst_sample_get_buffer(sample.get()))) / frameTime)
                  < number);

    GstVideoInfo info;
    GstVideoFrame frame;
    // A frame of another size is refused, because the copy below counts on FWidth and FHeight.
    if (!sample || !gst_video_info_from_caps(&info, gst_sample_get_caps(sample.get()))
        || GST_VIDEO_INFO_WIDTH(&info) != FWidth || GST_VIDEO_INFO_HEIGHT(&info) != FHeight
        || !gst_video_frame_map(&frame, &info, gst_sample_get_buffer(sample.get()), GST_MAP_READ))
        throw std::runtime_error("Ошибка чтения кадра кино.");
    FNextFrame = number + 1;
    // Width 5 has 15 bytes of pixels in a row of 16; the padding stays zero.
    const auto pixelBytes = static_cast<std::size_t>(FWidth) * 3, rowBytes = (pixelBytes + 3) / 4 * 4;
    TByteBuffer pixels = TByteBuffer::Zeroed(rowBytes * static_cast<std::size_t>(FHeight));
    const auto *rows = static_cast<const std::uint8_t *>(GST_VIDEO_FRAME_PLANE_DATA(&frame, 0));
    // The top row goes to the end of the buffer. The source has its own stride, which need not
    // equal rowBytes, so rows are copied one by one.
    for (int y = 0; y < FHeight; ++y)
        std::memcpy(pixels.Data() + rowBytes * static_cast<std::size_t>(FHeight - 1 - y),
                    rows + std::ptrdiff_t{y} * GST_VIDEO_FRAME_PLANE_STRIDE(&frame, 0), pixelBytes);
    // Must come after the last use of rows, which point into the mapped buffer, and before the
    // sample is released.
    gst_video_frame_unmap(&frame);
    return pixels;
}
