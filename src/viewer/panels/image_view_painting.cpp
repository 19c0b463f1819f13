/*
 * Draws an image view in two layers. RenderView builds the buffer FBmpView from the picture, the
 * reference image, the texts, the finished measurements and the rulers; paintEvent copies it to
 * the widget and adds the slice line, the 3D cursor, the frame, the measuring tool in use and the
 * held overlays. FChanged marks the buffer as out of date: RepaintImage and resizeEvent set it,
 * paintEvent clears it and has the picture rendered. Within RenderView the rectangle called limits
 * goes from step to step and shrinks, so the order of reference image, texts and measurements
 * matters.
 */
#include "viewer/panels/image_view.h"

#include "foundation/application.h"
#include "foundation/window_placement.h"
#include "image_model/image/image_routines.h"
#include "measure/measuring_tools/measuring_tool_list.h"
#include "platform/canvas.h"
#include "platform/colors.h"
#include "platform/rounding.h"
#include "viewer/panels/overlays/bitmap_overlay_hand.h"
#include "viewer/panels/overlays/overlay_hand.h"
#include "viewer/panels/panel_image.h"
#include "viewer/panels/reference_image.h"
#include "viewer/panels/scale_rulers.h"
#include "viewer/panels/scroll_bar.h"

#include <QPainter>

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

const QString FontName = QStringLiteral("Verdana");
constexpr TColor ActiveFrame{0x3828FF}, SelectedMark{0x00C0FF};

TMeasuringScale MeasuringScale(const TIsobr &image)
{
    return {static_cast<float>(image.ScaleX()), static_cast<float>(image.ScaleY())};
}

// Calls draw(drawText) for the pictures and, where these lie on paper, again for what is around them.
template <class TDraw>
void DrawOnEachGround(QPainter &canvas, const QRegion &pictures, bool onPaper, const TDraw &draw)
{
    if (!onPaper)
        return draw(DrawShadowedText);
    // The two clips complement each other, so a letter across the picture's edge changes its style
    // exactly there. As draw runs twice, it must not build on what its first run left behind. Both
    // clips replace one set by the caller, and none is left on at the end.
    canvas.setClipRegion(pictures);
    draw(DrawShadowedText);
    canvas.setClipRegion(QRegion(canvas.viewport()) - pictures);
    draw(DrawDarkText);
    canvas.setClipping(false);
}

} // namespace

void TImageView::RepaintImage()
{
    // The rendering itself waits for the next paint event, so several calls before it cost one
    // rendering.
    FChanged = true;
    // Another window may have turned to another frame, or unpacked the film.
    if (FScrollBar && FShown && !FTurnLater.isActive())
        ShowFrameBar();
    update();
}

// Leaves FChanged as it is: a buffer that is up to date is shown again, and only the layer above
// it is drawn anew.
void TImageView::RepaintFrame()
{
    update();
}

void TImageView::resizeEvent(QResizeEvent *)
{
    if (FScrollBar)
        PlaceFrameBar();
    // No update() is needed here, as Qt follows a resize with a paint event.
    FChanged = true;
}

void TImageView::RenderPicture()
{
    // This runs inside paintEvent, and Qt does not support exceptions that leave an event handler.
    try {
        RenderView();
    } catch (...) {
        FBmpView.fill(FParentPanel->BackgroundColor()); // never the picture of another image
        ReportCurrentException();
    }
    FParentPanel->AnalisImageForm().PictureChanged(*this);
}

// Takes the pixels for a single rendering and lets go of them again. FBmpView then holds the
// result, while HasPicture is false until FShown is set again.
void TImageView::RenderWithLentPixels()
{
    TakePixels();
    RenderPicture();
    FShown.reset();
    FReference.reset();
    update();
}

void TImageView::paintEvent(QPaintEvent *)
{
    const QSize size = GetViewRect().size();
    // The flag is cleared before rendering, so a change that comes in meanwhile is kept for the
    // next paint event.
    if (std::exchange(FChanged, false)) {
        constexpr int resizing = 150; // ms: the user may be at it still
        // With pixels at hand the buffer is renewed before it is drawn below. Otherwise the old
        // buffer is drawn now and the rendering is put off: by 0 ms if there is no buffer or its
        // size still fits, by 150 ms if the size has changed.
        if (FParentPanel->KeepsPixels())
            RenderPicture();
        else
            FRenderLater.start(FBmpView.isNull() || FBmpView.size() == size ? 0 : resizing);
    }
    QPainter canvas(this);
    // A buffer of the former size is stretched until the new one is ready: one of 800 x 600
    // appears at half its size in a view of 400 x 300.
    if (FBmpView.isNull())
        canvas.fillRect(rect(), FParentPanel->BackgroundColor());
    else
        canvas.drawImage(QRect(QPoint(), size), FBmpView);
    DrawOver(canvas);
    if (FParentPanel->PaintFrame())
        DrawFrame(canvas);
    // The font size was set by the last DrawMeasurements, so the letters of the tool in use match
    // those of the finished ones in the buffer.
    if (const auto tool = MeasuringTool()) {
        canvas.setFont(FontByCellHeight(FontName, FMeasuringFontSize));
        tool->Draw(canvas, MeasuringScale(*FItem->Isobr), FItem->IsobrPanelData.ImageViewArea);
    }
    FOverlayHand->DrawHeld(canvas);
    FBitmapOverlayHand->Draw(canvas);
    if (OnPaintDrawing)
        OnPaintDrawing(canvas);
}

// For a view as large as the screen the letters come close to 8 mm; small ones have smaller letters.
int TImageView::CalcTextHeight(double width, double height) const
{
    const TMonitorMetrics monitor = GetMonitorMetrics(*this);
    const double largest = monitor.VertRes * 8.0 / monitor.VertSizeMM;
    // With 1000 pixels on 300 mm the largest height is 26.7. A view whose smaller side is 400 gets
    // 1 - exp(-1) = 0.63 of it, 17 pixels; one of 1000 gets 0.92, 24 pixels.
    return RoundTo((1 - std::exp(-std::min(width, height) / (monitor.VertRes / 2.5))) * largest);
}

bool TImageView::HasPicture() const
{
    // FShown can still belong to a former image, so it has to match the current one. The negated
    // comparison also turns down a zoom that is not a number.
    if (!FShown || FShown->Image != IsobrView() || GetImageAreaRect().Empty()
        || !(FItem->IsobrPanelData.ImageViewArea.Zoom > 0))
        return false;
    const TDicomImageDataType kind = FShown->Image->DicomImageDataType();
    return (kind == ditImage || kind == ditStructuredReportWithImage) && FShown->Image->BitsPtr();
}

// Empty without a picture, so that DrawOnEachGround then treats the whole view as paper.
QRegion TImageView::PictureRect() const
{
    return HasPicture() ? QRegion(ToQRect(RectFToRect(ImagingParams().ImageDestRect))) : QRegion();
}

void TImageView::RenderView()
{
    const QSize size = GetViewRect().size();
    if (FBmpView.size() != size)
        FBmpView = QImage(size, QImage::Format_RGB32);
    if (FBmpView.isNull())
        return; // narrower than its scroll bar

    const bool hasPicture = HasPicture();
    if (hasPicture) {
        FItem->FollowSum();
        DrawPicture(FBmpView, GetImageAreaRect(), FItem->IsobrPanelData, FParentPanel->BackgroundColor());
    } else {
        FBmpView.fill(FParentPanel->BackgroundColor());
    }

    // Opened only now, because DrawPicture opens painters of its own on this image and a QImage
    // takes one active painter at a time.
    QPainter canvas(&FBmpView);
    canvas.setFont(FontByCellHeight(FontName, CalcTextHeight(size.width(), size.height())));
    const TShowInfoMode mode = FParentPanel->ShowInfoMode();
    const QPoint mark = GetSelectMarkRect().topLeft();
    TRectF limits = {0, 0, static_cast<float>(mark.x()), static_cast<float>(mark.y())}, refRect;
    if (hasPicture && mode & imShowRefImage)
        refRect = DrawReferenceImage(canvas);
    // What follows starts to the right of the reference image: with the mark at (780, 580) and a
    // reference image up to x = 150, the limits run from 150 to 780.
    limits.Left = std::max(limits.Left, refRect.Right);
    if (mode & (imText | imDICOMText))
        DrawTexts(canvas, refRect, limits);
    if (hasPicture && mode & imIsmerVisible)
        DrawMeasurements(canvas, limits);
}

// Needs FShown, which RenderView makes sure of through HasPicture. Fills only what lies around the
// picture and leaves the picture's own rectangle to the image.
void TImageView::DrawPicture(QImage &target, const TRectF &canvasRect, const TIsobrPanelData &look,
                             const QColor &background) const
{
    TIsobr &image = *FShown->Image;
    const TImagingParams params = ImagingParams(look, canvasRect);
    const QRect picture = ToQRect(RectFToRect(params.ImageDestRect));
    {
        // The block ends this painter before the pixels are written directly or another painter is
        // opened.
        QPainter canvas(&target);
        for (const QRect &rest : QRegion(target.rect()) - picture)
            canvas.fillRect(rest, background);
    }
    if (picture.isEmpty())
        return;
    // Images of 8 bits and more write straight into the 32-bit rows of the target; those with
    // fewer go through QPainter.
    if (image.BitCount() >= 8) {
        const TOverlayViewParams overlay =
            image.HasOverlay() ? GetOverlayViewParams(look.ImageViewArea, canvasRect) : TOverlayViewParams();
        image.DrawIsobrToBuf32({target.bits(), target.bytesPerLine(), target.width(), target.height()},
                               params, image.HasOverlay() ? &overlay : nullptr);
        return;
    }
    QPainter canvas(&target);
    image.StretchDrawZoom(canvas, params);
}

// Looks first for the image's own reference, then in the owner's list. The image itself or an
// empty one does not count. FReference is replaced only when the result differs, so an unchanged
// reference image stays in use.
IIsobr TImageView::FindReferenceImage()
{
    if (!FShown)
        return nullptr;
    const IIsobr &image = FShown->Image;
    IIsobr found = image->RefImage();
    TIsobrList *const list =
        FParentPanel->PanelImageOwner() ? FParentPanel->PanelImageOwner()->GetIsobrList() : nullptr;
    if (!found && list)
        found = list->FindIsobrForInstanceUID(image);
    if (found == image || (found && found->Empty()))
        found = nullptr;
    if (found != ReferenceImage())
        FReference = found ? std::make_unique<TImageInUse>(found) : nullptr;
    return found;
}

IIsobr TImageView::ReferenceImage() const
{
    return FReference ? FReference->Image : nullptr;
}

TRectF TImageView::DrawReferenceImage(QPainter &canvas)
{
    if (!FindReferenceImage())
        return {};
    TIsobr &reference = *FReference->Image;
    const TRectF rect = CalcRefImageRect(GetImageAreaRect(), reference.Width(), reference.Height());
    reference.StretchDraw(canvas, rect);
    // The last argument is canvas pixels per pixel of the reference image: 128 / 512 = 0.25.
    DrawRefLine(canvas, rect,
                ImagesCrossingLine(GetImagePlacement(*FShown->Image), GetImagePlacement(reference)),
                rect.Width() / reference.Width());
    return rect;
}

void TImageView::DrawTexts(QPainter &canvas, const TRectF &refRect, TRectF &limits) const
{
    const QFontMetrics metrics = canvas.fontMetrics();
    // Small views stay free of text: with letters 16 pixels high the view must be higher than 80
    // pixels.
    if (!FItem || FItem->Isobr->DicomImageDataType() == ditOther || 5 * metrics.height() >= height()
        || 15 * metrics.horizontalAdvance('0') >= width())
        return;
    const TImageViewOverText text =
        GetOverText(*FItem->Isobr, FItem->IsobrPanelData, FParentPanel->ShowInfoMode(), pdScreen,
                    FParentPanel->AnalisImageForm());
    const QRect mark = GetSelectMarkRect();
    const int aboveMark = std::max(mark.height(), metrics.height() * 2 / 3 + RulerTextBottom);
    // DrawOverText gets limits by reference and can run twice, so each run starts from the same
    // values.
    const TRectF free = limits;
    DrawOnEachGround(canvas, PictureRect() + ToQRect(RectFToRect(refRect)), FParentPanel->ShowsPaper(),
                     [&](TDrawText drawText) {
                         limits = free;
                         DrawOverText(canvas, GetImageAreaRect(), text, refRect.Height(),
                                      static_cast<float>(aboveMark), limits, drawText);
                     });
    // The lower texts stand above the mark and the reference image: rulers pass under them.
    limits.Right = static_cast<float>(mark.left());
    if (!refRect.Empty())
        limits.Left = refRect.Right;
}

void TImageView::DrawMeasurements(QPainter &canvas, const TRectF &limits)
{
    TIsobr &image = *FShown->Image;
    const TImageViewArea &area = FItem->IsobrPanelData.ImageViewArea;
    const QSize view = GetViewRect().size();
    // Counts the visible extent at most: 512 pixels at zoom 0.5 in a view 800 wide give 256, while
    // at zoom 4 the view's 800 apply.
    FMeasuringFontSize = RoundTo(0.65
                                 * CalcTextHeight(std::min(image.Width() * area.Zoom, 1.0 * view.width()),
                                                  std::min(image.Height() * area.Zoom, 1.0 * view.height())));
    const QFont font = FontByCellHeight(FontName, FMeasuringFontSize);
    canvas.setFont(font);
    const TImagingParams params = ImagingParams();
    image.DrawIsmer(canvas, GetImageCanvasPos(area.ImageViewPos, area.Zoom), area.Zoom);
    image.MeasuringToolList().Draw(canvas, MeasuringScale(image), area);
    canvas.setFont(font); // the tools may have set others
    // Dividing by the zoom gives the scale of one canvas pixel: 0.5 per image pixel becomes 0.25
    // at zoom 2.
    DrawOnEachGround(canvas, PictureRect(), FParentPanel->ShowsPaper(), [&](TDrawText drawText) {
        DrawScaleRulers(canvas, GetImageAreaRect(), params.ImageDestRect, limits, image.ScaleX() / area.Zoom,
                        image.ScaleY() / area.Zoom, drawText);
    });
    // These go into the buffer, while paintEvent draws the held one afresh each time.
    FOverlayHand->DrawOthers(canvas);
}

void TImageView::DrawFrame(QPainter &canvas) const
{
    const bool active = Active() && FParentPanel->Active();
    const QColor color = active ? ToQColor(ActiveFrame) : FParentPanel->FrameColor();
    DrawThickFrameRect(canvas, GetViewRect(), 2, color);
    const QRect mark = GetSelectMarkRect();
    canvas.fillRect(mark.x(), mark.y(), mark.width() - 2, 1, color);
    canvas.fillRect(mark.x(), mark.y(), 1, mark.height() - 2, color);
    // Leaves one pixel for the lines at the top and left and two for the frame: a mark of 16 x 16
    // is filled over 13 x 13.
    if (Selected())
        canvas.fillRect(mark.adjusted(1, 1, -2, -2), ToQColor(SelectedMark));
}

QString TImageView::GetMeasuringFontName()
{
    return FontName;
}
