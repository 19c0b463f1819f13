/*
 * Captures what a view shows and draws it again at the resolution of a file, sheet or film.
 * FillPrintData copies the view's settings and works out the canvas position, then CalcPrintRects
 * derives font, pen and rectangles from it. Draw only reads these fields: first the picture, then
 * the frame, scout, texts, measurements and overlays on top. A file holds just the visible part of
 * the image, while paper and film get the whole view with a frame.
 */
#include "viewer/panels/output/print_data.h"

#include "foundation/work_progress.h"
#include "image_model/image/image_routines.h"
#include "measure/measuring_tools/measuring_tool_list.h"
#include "measure/overlays/image_overlay.h"
#include "measure/overlays/overlay_canvas.h"
#include "measure/regions/ismer_canvas.h"
#include "measure/regions/ismer_list.h"
#include "platform/canvas.h"
#include "platform/rounding.h"
#include "viewer/panels/panel_image.h"
#include "viewer/panels/reference_image.h"
#include "viewer/panels/scale_rulers.h"

#include <QFontMetrics>
#include <QPainter>
#include <QScopeGuard>

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

const QString FontName = QStringLiteral("Times New Roman");
// At 12 canvas pixels per millimetre both ways the diagonal is about 17 pixels, which makes a line
// of 2.5, rounded to 3.
constexpr double LineMM = 0.15; // of the diagonal of a square millimetre

TRectF Rect(double left, double top, double width, double height)
{
    const TPointF from = MakePointF(left, top), to = MakePointF(left + width, top + height);
    return {from.X, from.Y, to.X, to.Y};
}

TRectF Inset(const TRectF &rect, int border)
{
    const auto size = static_cast<float>(border);
    return {rect.Left + size, rect.Top + size, rect.Right - size, rect.Bottom - size};
}

QRectF ToQRectF(const TRectF &rect)
{
    return {rect.Left, rect.Top, rect.Width(), rect.Height()};
}

} // namespace

void TPrintDataItem::FillPrintData(TImageView &view, int left, int top, double mx, double my, double scaleX,
                                   double scaleY, TPrintDest dest)
{
    const IIsobr image = view.IsobrView();
    const TImagingParams params = view.ImagingParams();
    // Left before any field is set, so a fresh item stays Empty and Draw passes over it.
    if (!image || image->Empty() || params.ImageDestRect.Empty())
        return;
    IsobrView = image;
    Mx = mx;
    My = my;
    ScaleX = scaleX;
    ScaleY = scaleY;
    PrintDest = dest;
    ImagingParamsPrn = params;
    ImageViewArea = view.IsobrData()->ImageViewArea;
    const TPanelImage &panel = *view.ParentPanel();
    ShowInfoMode = panel.ShowInfoMode();
    if (ShowInfoMode & imShowRefImage)
        RefImage = view.FindReferenceImage();
    if (ShowInfoMode & (imText | imDICOMText))
        ImageViewOverText =
            GetOverText(*image, *view.IsobrData(), ShowInfoMode, dest, panel.AnalisImageForm());

    if (dest == pdFile) { // the visible part of the image and nothing else
        const TRectF &visible = params.ImageDestRect;
        // The shift brings the corner of the visible part to the canvas origin. With Left 40 and
        // Mx 2 it is -80, and the view's point 40 lands at -80 + 2 x 40 = 0.
        PositionInParent = MakePointF(-visible.Left * Mx, -visible.Top * My);
        DestRect = Rect(0, 0, visible.Width() * Mx, visible.Height() * My);
    } else {
        // The view's own offset in the panel is added before scaling: a panel at 100 with its view
        // at 10 and Mx 4 starts at 440.
        PositionInParent = MakePointF((left + view.x()) * Mx, (top + view.y()) * My);
        DestRect = Rect(PositionInParent.X, PositionInParent.Y, view.width() * Mx, view.height() * My);
    }
    // Comes last, as it needs the fields set above.
    CalcPrintRects();
}

void TPrintDataItem::CalcPrintRects()
{
    // The order matters from here on: the font height gives the pen, the pen gives the client
    // rectangle, and PlaceOnCanvas cuts to that rectangle.
    FontHeight = GetOverlayFontSize(RoundTo(DestRect.Width()), RoundTo(DestRect.Height()), 8,
                                    PrintDest == pdDicom ? 35 : 22);
    if (PrintDest == pdFile) {
        PenWidth =
            std::max(1, QFontMetrics(FontByCellHeight(FontName, FontHeight)).horizontalAdvance('A') / 20);
        DestRectClient = DestRect;
        // The source rectangle stays as the view had it; only its target moves to the origin and
        // grows by Mx and My.
        ImagingParamsPrn.ImageDestRect = DestRect;
    } else {
        const int letter = QFontMetrics(FontByCellHeight(FontName, FontHeight)).horizontalAdvance('A');
        // The line width is set in millimetres but held to a tenth of a letter, so that small
        // pictures don't get heavy lines: a letter 20 pixels wide allows 2. It is at least 1.
        PenWidth = std::max(1, std::min(letter / 10, RoundTo(LineMM * std::hypot(ScaleX * Mx, ScaleY * My))));
        DestRectClient = Inset(DestRect, PenWidth);
        // The visible part is worked out anew from the whole image, because the frame takes a
        // strip off each side of the view.
        const TOverlayViewParams picture = PlaceOnCanvas(
            {0, 0, static_cast<float>(IsobrView->Width()), static_cast<float>(IsobrView->Height())});
        ImagingParamsPrn.ImageSourceRect = picture.SourceRect;
        ImagingParamsPrn.ImageDestRect = picture.DestRect;
    }
    if (IsobrView->HasOverlay())
        OverlayParamsPrn = PlaceOnCanvas(ToRectF(IsobrView->GetOverlayRect()));
    if (RefImage) {
        // Moved right and up by the width of the frame, so that the scout doesn't lie on its left
        // and bottom sides.
        const TRectF corner = CalcRefImageRect(DestRect, RefImage->Width(), RefImage->Height());
        DestRectRefImage =
            Rect(corner.Left + PenWidth, corner.Top - PenWidth, corner.Width(), corner.Height());
    }
}

// The visible part of a rectangle of image pixels: what of it, and where.
TOverlayViewParams TPrintDataItem::PlaceOnCanvas(const TRectF &pixels) const
{
    // Canvas pixels per image pixel: zoom 2 with Mx 3 gives 6.
    const double zoomX = ImageViewArea.Zoom * Mx, zoomY = ImageViewArea.Zoom * My;
    const TPointF &pos = ImageViewArea.ImageViewPos;
    const TRectF whole = Rect(PositionInParent.X + pos.X * Mx + pixels.Left * zoomX,
                              PositionInParent.Y + pos.Y * My + pixels.Top * zoomY, pixels.Width() * zoomX,
                              pixels.Height() * zoomY);
    const TRectF visible = Intersect(whole, DestRectClient);
    // The part cut off is turned back into image pixels. If the whole starts at -60, the client
    // area at 0 and the scale is 6, the source begins at pixel 10. The offset counts from the
    // corner of the given rectangle, not of the image.
    return {Rect((visible.Left - whole.Left) / zoomX, (visible.Top - whole.Top) / zoomY,
                 visible.Width() / zoomX, visible.Height() / zoomY),
            visible};
}

void TPrintDataItem::Draw(QPainter &canvas, TWorkProgress *progress) const
{
    if (Empty())
        return;
    canvas.save();
    // The painter is restored even if drawing raises, so the next item on the same sheet doesn't
    // inherit this clip.
    const auto restore = qScopeGuard([&canvas] { canvas.restore(); });
    canvas.setClipRect(ToQRectF(DestRect));
    const auto drawPicture = [&] {
        // An image shifted out of its view has no visible part; the frame and texts are still
        // drawn.
        if (!ImagingParamsPrn.ImageDestRect.Empty())
            IsobrView->StretchDrawZoom(canvas, ImagingParamsPrn,
                                       IsobrView->HasOverlay() ? &OverlayParamsPrn : nullptr);
    };
    if (progress)
        progress->Run(drawPicture);
    else
        drawPicture();
    PrintImageOverlay(canvas);
}

void TPrintDataItem::PrintImageOverlay(QPainter &canvas) const
{
    // The frame is white on film and black on paper; a file has none.
    if (PrintDest != pdFile)
        DrawThickFrameRect(canvas, ToQRect(RectFToRect(DestRect)), PenWidth,
                           PrintDest == pdDicom ? Qt::white : Qt::black);
    canvas.setPen(QPen(Qt::black, PenWidth));
    canvas.setFont(FontByCellHeight(FontName, FontHeight));

    // Texts and rulers start without bounds; a scout moves the left one to its right edge, so that
    // they keep clear of it.
    constexpr float noLimit = std::numeric_limits<float>::max();
    TRectF limits = {0, 0, noLimit, noLimit};
    if (RefImage) {
        PrintRefImage(canvas);
        limits.Left = DestRectRefImage.Right;
    }
    const QFontMetrics metrics = canvas.fontMetrics();
    if (ShowInfoMode & (imText | imDICOMText) && 5 * metrics.height() < DestRectClient.Height()
        && 15 * metrics.horizontalAdvance('0') < DestRectClient.Width()) {
        // Put back afterwards when there is a scout, so the rulers start at its edge whatever
        // DrawOverText leaves in the limits.
        const float left = limits.Left;
        DrawOverText(canvas, DestRectClient, ImageViewOverText, DestRectRefImage.Height(), 0, limits,
                     DrawOutlinedText);
        if (RefImage)
            limits.Left = left;
    }
    if (ShowInfoMode & imIsmerVisible)
        PrintMeasurements(canvas, limits);
}

void TPrintDataItem::PrintRefImage(QPainter &canvas) const
{
    RefImage->StretchDraw(canvas, DestRectRefImage);
    // The crossing line is found in pixels of the scout, and the scale takes it to the canvas: a
    // scout 512 pixels wide drawn 256 wide has 0.5.
    const ThxLine2D line = ImagesCrossingLine(GetImagePlacement(*IsobrView), GetImagePlacement(*RefImage));
    const double scale = DestRectRefImage.Width() / RefImage->Width();
    if (PrintDest == pdFile)
        DrawRefLine(canvas, DestRectRefImage, line, scale);
    else
        PrintRefLine(canvas, DestRectRefImage, line, scale);
}

void TPrintDataItem::PrintMeasurements(QPainter &canvas, const TRectF &limits) const
{
    TIsobr &image = *IsobrView;
    // Measurements get smaller letters than the texts: a height of 40 becomes 26.
    const QFont font = FontByCellHeight(FontName, RoundTo(FontHeight * 0.65));
    const auto takePen = [&] { // what was drawn before may have set others
        canvas.setFont(font);
        canvas.setPen(QPen(Qt::black, PenWidth));
        canvas.setBrush(Qt::NoBrush);
    };
    const bool inColor = PrintDest == pdFile;
    const double zoom = ImageViewArea.Zoom;

    takePen();
    const TRectF &source = ImagingParamsPrn.ImageSourceRect, &dest = ImagingParamsPrn.ImageDestRect;
    // The two corners tie image pixels to the canvas: the source's top left pixel lies at the
    // target's top left.
    image.PrintIsmer(canvas, {{source.Left, source.Top}, {dest.Left, dest.Top}}, zoom,
                     {Mx, My, ScaleX, ScaleY});
    takePen();
    image.MeasuringToolList().Print(
        canvas, {static_cast<float>(image.ScaleX()), static_cast<float>(image.ScaleY())}, ImageViewArea,
        {PositionInParent.X, PositionInParent.Y, static_cast<float>(Mx), static_cast<float>(My), inColor});
    takePen();
    // The rulers need the scale per canvas pixel, so the image's own is divided by both
    // enlargements: 0.5 with zoom 2 and Mx 5 gives 0.05. On paper and film they also keep two pen
    // widths away from the frame.
    DrawScaleRulers(canvas, Inset(DestRectClient, inColor ? 0 : 2 * PenWidth), dest, limits,
                    image.ScaleX() / (zoom * Mx), image.ScaleY() / (zoom * My), DrawOutlinedText);

    // Overlays are drawn through the same position and Mx, My as the picture, which keeps them on
    // the pixels they mark.
    const TOverlayCanvas target(
        canvas, {TImageView::GetImageCanvasPos(ImageViewArea.ImageViewPos, zoom), zoom},
        {{PositionInParent.X, PositionInParent.Y}, Mx, My, static_cast<double>(PenWidth), inColor});
    for (const auto &overlay : image.OverlayList())
        overlay->Draw(target);
}
