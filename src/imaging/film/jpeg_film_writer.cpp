/*
 * Muxes ready JPEG pictures into an AVI file through a GStreamer pipeline, without decoding them.
 * WriteJpegFilm pushes the pictures into the source, pausing while too many bytes wait, then
 * signals the end and waits until the pipeline reports that it has finished or failed. The
 * pipeline's destructor stops it on every way out, exceptions included.
 */
#include "imaging/film/jpeg_film_writer.h"

#include "platform/work_steps.h"

#include <QFile>

#include <gst/app/gstappsrc.h>

#include <memory>
#include <stdexcept>
#include <string_view>

namespace {

// Checked before a push, so the queue can exceed this by one picture.
constexpr guint64 MostWaiting = 1 << 24; // bytes
constexpr GstClockTime WaitStep = 10 * GST_MSECOND;

struct TUnref {
    void operator()(gpointer object) const { gst_object_unref(object); }
    void operator()(GstMessage *message) const { gst_message_unref(message); }
};
template <class T>
using TOwned = std::unique_ptr<T, TUnref>;

struct TPipeline {
    // Else one without the parts that are missing would be made.
    explicit TPipeline(const QString &text)
        : Pipeline(
            gst_parse_launch_full(text.toUtf8().constData(), nullptr, GST_PARSE_FLAG_FATAL_ERRORS, nullptr))
    {
    }
    ~TPipeline()
    {
        // GStreamer wants an element in the NULL state before its last reference goes.
        if (Pipeline)
            gst_element_set_state(Pipeline.get(), GST_STATE_NULL);
    }
    TOwned<GstElement> Element(const char *name) const
    {
        // The lookup returns a new reference, which the caller then owns.
        return TOwned<GstElement>(Pipeline ? gst_bin_get_by_name(GST_BIN(Pipeline.get()), name) : nullptr);
    }
    // Whether it has ended, well or not, within a moment.
    TOwned<GstMessage> WaitForEnd() const
    {
        const TOwned<GstBus> bus(gst_element_get_bus(Pipeline.get()));
        // Null means that the time ran out and the pipeline still runs.
        TOwned<GstMessage> end(gst_bus_timed_pop_filtered(
            bus.get(), WaitStep, static_cast<GstMessageType>(GST_MESSAGE_EOS | GST_MESSAGE_ERROR)));
        // An error from the sink named "file" is raised as a writing failure; other errors are
        // returned to the caller.
        if (end && GST_MESSAGE_SRC_NAME(end.get()) == std::string_view("file"))
            throw std::runtime_error("Кадры фильма не записываются во временный файл. "
                                     "Возможно, на диске нет места.");
        return end;
    }

    const TOwned<GstElement> Pipeline;
};

} // namespace

bool WriteJpegFilm(const QString &fileName, const TJpegFilmFormat &format,
                   const std::function<TByteBuffer(int)> &readPicture)
{
    gst_init(nullptr, nullptr);
    int rate = 0, scale = 1;
    // Caps need a fraction: 12.5 becomes 25/2.
    gst_util_double_to_fraction(format.FrameRate, &rate, &scale);
    const TPipeline pipeline(QString("avimux name=film ! filesink name=file "
                                     "appsrc name=pictures format=time "
                                     "caps=image/jpeg,width=%1,height=%2,framerate=%3/%4 ! film.video_0")
                                 .arg(format.Width)
                                 .arg(format.Height)
                                 .arg(rate)
                                 .arg(scale));
    const TOwned<GstElement> pictures = pipeline.Element("pictures"), file = pipeline.Element("file");
    // Also covers a pipeline that could not be built, as Element then gives null.
    if (!pictures || !file)
        return false;
    g_object_set(file.get(), "location", QFile::encodeName(fileName).constData(), nullptr);
    gst_element_set_state(pipeline.Pipeline.get(), GST_STATE_PLAYING);
    GstAppSrc *const source = GST_APP_SRC(pictures.get());
    for (int i = 0; i < format.FrameCount; ++i) {
        TellWorkDone(i, format.FrameCount);
        // The wait doubles as a pause for the queue to drain. A pipeline that has failed would
        // never drain it, so its message ends the loop.
        while (gst_app_src_get_current_level_bytes(source) > MostWaiting)
            if (pipeline.WaitForEnd())
                return false;
        const TByteBuffer picture = readPicture(i);
        // The bytes are copied and the source takes over the buffer, so the picture may go at the
        // end of this pass.
        gst_app_src_push_buffer(source, gst_buffer_new_memdup(picture.Data(), picture.Size()));
    }
    // The muxer completes the file only after this signal, so the pipeline must not be stopped
    // before its closing message.
    gst_app_src_end_of_stream(source);
    TOwned<GstMessage> end;
    while (!(end = pipeline.WaitForEnd()))
        TellWorkDone(1);
    return GST_MESSAGE_TYPE(end.get()) == GST_MESSAGE_EOS;
}
