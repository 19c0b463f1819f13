/*
 * Lists video sources through GStreamer and runs one of them in a pipeline that hands out single
 * BGR pictures. Start builds the pipeline from text, links the source to its input and, given a
 * clip name, adds a second branch that writes JPEG pictures into an AVI file. TakeFrame polls
 * without waiting, first for an error on the bus, then for a new picture. Stop destroys the
 * pipeline, whose destructor completes the clip. Devices initialises GStreamer, so it has to be
 * called before Start.
 */
#include "capture_library/camera.h"

#include <QFile>

#include <gst/app/gstappsink.h>
#include <gst/video/video.h>

#include <cstring>
#include <stdexcept>
#include <string_view>

namespace {

constexpr GstClockTime LongestWait = 10 * GST_SECOND;

// The leaky queue and the one-picture sink drop old pictures, so a slow reader sees the present
// and does not hold up the clip. With wait-on-eos=false an unread picture can't block the end of
// the stream in ~TPipeline, where nobody reads any more.
constexpr const char *PreviewText =
    "videoconvert name=input ! tee name=split ! queue leaky=downstream ! "
    "videoconvert ! video/x-raw,format=BGR ! "
    "appsink name=frames sync=false drop=true max-buffers=1 wait-on-eos=false";
// Appended to PreviewText, hence the leading blank; "split." is the tee there. This queue does not
// leak: the clip keeps its pictures.
constexpr const char *ClipText = " split. ! queue ! videoconvert ! jpegenc ! avimux ! "
                                 "filesink name=file async=false";

struct TUnref {
    void operator()(gpointer object) const { gst_object_unref(object); }
    void operator()(GstSample *sample) const { gst_sample_unref(sample); }
    void operator()(GstMessage *message) const { gst_message_unref(message); }
};
template <class T>
using TOwned = std::unique_ptr<T, TUnref>;

void RaiseFailure()
{
    throw std::runtime_error("Источник видео не даёт изображения.");
}

} // namespace

struct TCamera::TDevice {
    TOwned<GstDevice> Device; // null: a test picture
};

struct TCamera::TPipeline {
    TOwned<GstElement> Pipeline, Frames;
    bool HasClip = false;

    TOwned<GstMessage> TakeError() const
    {
        const TOwned<GstBus> bus(gst_element_get_bus(Pipeline.get()));
        // Returns at once, null without an error, and throws away the other messages before it, so
        // that they don't pile up.
        return TOwned<GstMessage>(gst_bus_pop_filtered(bus.get(), GST_MESSAGE_ERROR));
    }
    ~TPipeline()
    {
        if (HasClip) { // its index is written at the end
            gst_element_send_event(Pipeline.get(), gst_event_new_eos());
            const TOwned<GstBus> bus(gst_element_get_bus(Pipeline.get()));
            // Returns when the end has reached the sinks, on an error, or after 10 seconds. Going
            // to the null state earlier would cut off the index.
            const TOwned<GstMessage> end(gst_bus_timed_pop_filtered(
                bus.get(), LongestWait, static_cast<GstMessageType>(GST_MESSAGE_EOS | GST_MESSAGE_ERROR)));
        }
        gst_element_set_state(Pipeline.get(), GST_STATE_NULL);
    }
};

// Defined here, where TPipeline is complete, as unique_ptr needs it for deleting.
TCamera::TCamera() = default;
TCamera::~TCamera() = default;

TCamera::TDevices TCamera::Devices()
{
    gst_init(nullptr, nullptr);
    TDevices devices;
    const TOwned<GstDeviceMonitor> monitor(gst_device_monitor_new());
    gst_device_monitor_add_filter(monitor.get(), "Video/Source", nullptr);
    GList *const found = gst_device_monitor_get_devices(monitor.get());
    // TOwned takes over the reference in each item, so that just the list itself is freed below.
    for (const GList *item = found; item; item = item->next)
        devices.push_back(std::make_shared<TDevice>(TOwned<GstDevice>(GST_DEVICE(item->data))));
    g_list_free(found);
    if (qEnvironmentVariableIsSet("VIDEO_TEST_PICTURE"))
        devices.push_back(std::make_shared<TDevice>());
    return devices;
}

QString TCamera::Name(const TDevice &device)
{
    if (!device.Device)
        return "Тестовое изображение";
    const std::unique_ptr<char, decltype(&g_free)> name(gst_device_get_display_name(device.Device.get()),
                                                        g_free);
    return QString::fromUtf8(name.get());
}

void TCamera::Start(const TDevice &device, const QString &clipName)
{
    Stop();
    // Stays local until it plays: if anything below throws, it is destroyed and FPipeline remains
    // empty.
    auto pipeline = std::make_unique<TPipeline>();
    const QByteArray text = QByteArray(PreviewText) + (clipName.isEmpty() ? "" : ClipText);
    pipeline->Pipeline.reset(gst_parse_launch(text.constData(), nullptr));
    if (!pipeline->Pipeline)
        throw std::runtime_error("Для ввода видео нужны модули GStreamer (base и good).");
    GstBin *const bin = GST_BIN(pipeline->Pipeline.get());
    pipeline->Frames.reset(gst_bin_get_by_name(bin, "frames"));
    if (!clipName.isEmpty()) {
        const TOwned<GstElement> file(gst_bin_get_by_name(bin, "file"));
        // Set as a property and not within the launch text, where blanks and quotes in a path
        // would need escaping.
        g_object_set(file.get(), "location", QFile::encodeName(clipName).constData(), nullptr);
    }
    GstElement *const source = device.Device ? gst_device_create_element(device.Device.get(), nullptr)
                                             : gst_element_factory_make("videotestsrc", nullptr);
    if (!source)
        RaiseFailure();
    // A live source keeps to its frame rate; otherwise it would run as fast as the sinks take
    // pictures.
    if (!device.Device)
        g_object_set(source, "is-live", TRUE, nullptr);
    gst_bin_add(bin, source); // which owns it now
    const TOwned<GstElement> input(gst_bin_get_by_name(bin, "input"));
    // Only an immediate failure shows here. A later one arrives on the bus, where TakeFrame finds
    // it.
    if (!gst_element_link(source, input.get())
        || gst_element_set_state(pipeline->Pipeline.get(), GST_STATE_PLAYING) == GST_STATE_CHANGE_FAILURE)
        RaiseFailure();
    // Set last, so that a failed start does not wait for the end of a clip.
    pipeline->HasClip = !clipName.isEmpty();
    FPipeline = std::move(pipeline);
}

void TCamera::Stop()
{
    FPipeline.reset();
}

QImage TCamera::TakeFrame()
{
    if (!FPipeline)
        return {};
    if (const TOwned<GstMessage> error = FPipeline->TakeError()) {
        // "file" is the name of the sink in ClipText; an error from elsewhere is reported as the
        // device's.
        const bool isOfFile = GST_MESSAGE_SRC_NAME(error.get()) == std::string_view("file");
        if (isOfFile) // which takes no index either
            FPipeline->HasClip = false;
        Stop();
        if (isOfFile)
            throw std::runtime_error("Запись видео прервана: файл не записывается. "
                                     "Возможно, на диске нет места.");
        RaiseFailure();
    }
    const TOwned<GstSample> sample(gst_app_sink_try_pull_sample(GST_APP_SINK(FPipeline->Frames.get()), 0));
    GstVideoInfo info;
    GstVideoFrame frame;
    if (!sample || !gst_video_info_from_caps(&info, gst_sample_get_caps(sample.get()))
        || !gst_video_frame_map(&frame, &info, gst_sample_get_buffer(sample.get()), GST_MAP_READ))
        return {};
    // QImage merely wraps the mapped memory, so copy() must come before the unmapping. The stride
    // is the buffer's own, as its rows may be padded.
    const QImage picture =
        QImage(static_cast<const uchar *>(GST_VIDEO_FRAME_PLANE_DATA(&frame, 0)), GST_VIDEO_INFO_WIDTH(&info),
               GST_VIDEO_INFO_HEIGHT(&info), GST_VIDEO_FRAME_PLANE_STRIDE(&frame, 0), QImage::Format_BGR888)
            .copy();
    gst_video_frame_unmap(&frame);
    return picture;
}
