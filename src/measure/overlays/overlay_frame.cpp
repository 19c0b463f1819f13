/*
 * Keeps overlay points on their image pixels while views scroll and zoom. Points are stored as
 * canvas pixels of one frame and go through the image to reach another, so points and frame must
 * change together.
 */
#include "measure/overlays/overlay_frame.h"

#include "image_model/geometry/plane_geometry.h"
#include "measure/measuring_tools/tool_records.h"
#include "platform/files/record_fields.h"

#include <cmath>

// ToCanvas is the inverse. With zoom 2, CanvasOfs 10 and FragmOfs 100, canvas 50 is image 120 and
// comes back as 50.
QPointF TOverlayFrame::ToImage(QPointF canvas) const
{
    return {(canvas.x() - CanvasOfs.X) / Zoom + FragmOfs.X, (canvas.y() - CanvasOfs.Y) / Zoom + FragmOfs.Y};
}

QPointF TOverlayFrame::ToCanvas(QPointF image) const
{
    return {(image.x() - FragmOfs.X) * Zoom + CanvasOfs.X, (image.y() - FragmOfs.Y) * Zoom + CanvasOfs.Y};
}

std::vector<QPointF> TOverlayPoints::In(const TOverlayFrame &view) const
{
    std::vector<QPointF> places;
    for (const TPointF point : Points) {
        const QPointF place(point.X, point.Y);
        // Equal frames skip the calculation and its rounding. CanvasSize counts in the comparison,
        // though it does not affect the places.
        places.push_back(view == Frame ? place : view.ToCanvas(Frame.ToImage(place)));
    }
    return places;
}

void TOverlayPoints::MoveTo(const TOverlayFrame &view)
{
    if (view == Frame)
        return;
    // Must come before the frame changes, as In still reads the old one.
    const std::vector<QPointF> places = In(view);
    for (std::size_t i = 0; i < Points.size(); ++i)
        Points[i] = MakePointF(places[i].x(), places[i].y());
    Frame = view;
}

void TOverlayPoints::MoveBy(QPointF delta, const TOverlayFrame &view)
{
    // The frame stays, so the way is rescaled: 10 pixels at view zoom 2 are 20 in a frame of zoom
    // 4.
    const QPointF own = delta * (Frame.Zoom / view.Zoom);
    for (TPointF &point : Points)
        point = MakePointF(point.X + own.x(), point.Y + own.y());
}

void TOverlayPoints::Convert(const TPixelMapping &mapping)
{
    for (TPointF &point : Points) {
        // The mapping works on image pixels, so each point goes there and back through its
        // unchanged frame.
        const QPointF from = Frame.ToImage({point.X, point.Y});
        const TPointF image = mapping(MakePointF(from.x(), from.y()));
        const QPointF to = Frame.ToCanvas({image.X, image.Y});
        point = MakePointF(to.x(), to.y());
    }
}

TPointF ReadOverlayPoint(TByteStream &stream, bool older)
{
    if (!older)
        return ReadPoint(stream);
    const auto x = ReadValue<std::int32_t>(stream), y = ReadValue<std::int32_t>(stream);
    return {static_cast<float>(x), static_cast<float>(y)};
}

void WriteOverlayPoint(TByteStream &stream, TPointF point)
{
    WriteValue<float>(stream, point.X);
    WriteValue<float>(stream, point.Y);
}

void ReadOverlayFrame(TByteStream &stream, bool older, TOverlayFrame &frame)
{
    frame.Zoom = ReadValue<double>(stream);
    // ToImage divides by the zoom, so zero, negative and non-finite values are refused here.
    if (!std::isfinite(frame.Zoom) || frame.Zoom <= 0)
        RaiseDamagedTool();
    frame.FragmOfs = ReadOverlayPoint(stream, older);
    frame.CanvasOfs = ReadOverlayPoint(stream, older);
}

void WriteOverlayFrame(TByteStream &stream, const TOverlayFrame &frame)
{
    WriteValue<double>(stream, frame.Zoom);
    WriteOverlayPoint(stream, frame.FragmOfs);
    WriteOverlayPoint(stream, frame.CanvasOfs);
}
