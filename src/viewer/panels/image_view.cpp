/*
 * A view shows one item of its panel and works out where the image lies in it. SetIsobrIndex
 * brings in another item: it lets go of what belonged to the old one, then sees to the 3D cursor,
 * the pixels, the frame bar and the painting. Zoom and position live in the item's ImageViewArea,
 * and the rectangles for painting are worked out from it on request. For films a scroll bar on the
 * right turns the frames, and a packed film is unpacked before its first turn.
 */
#include "viewer/panels/image_view.h"

#include "foundation/application.h"
#include "image_model/image/image_routines.h"
#include "measure/measuring_tools/measuring_tool_list.h"
#include "viewer/panels/film_unpacking.h"
#include "viewer/panels/overlays/bitmap_overlay_hand.h"
#include "viewer/panels/overlays/overlay_hand.h"
#include "viewer/panels/panel_image.h"
#include "viewer/panels/scroll_bar.h"

#include <QGuiApplication>
#include <QPointer>
#include <QStyle>

#include <algorithm>

namespace {

constexpr int FrameWidth = 2;

bool HasFrameBar(const TPanelImage &panel, const TIsobr &image)
{
    return image.IsKino() && panel.ShowFrameBar();
}

TRectF ImageArea(const QRect &view)
{
    // Leaves the frame free on each side: a view of 200 by 100 gives 2, 2 to 198, 98.
    return {FrameWidth, FrameWidth, static_cast<float>(view.width() - FrameWidth),
            static_cast<float>(view.height() - FrameWidth)};
}

// The whole image as large as its zoom makes it, or another rectangle of its pixels.
TRectF CanvasRect(const TRectF &pixels, const TImageViewArea &area)
{
    const TPointF leftTop =
        ImageToCanvasPoint({pixels.Left, pixels.Top}, area, static_cast<float>(area.Zoom));
    return {leftTop.X, leftTop.Y, static_cast<float>(leftTop.X + pixels.Width() * area.Zoom),
            static_cast<float>(leftTop.Y + pixels.Height() * area.Zoom)};
}

// What of a canvas rectangle is visible, in pixels from its corner.
TRectF SourceRect(const TRectF &visible, const TRectF &whole, double zoom)
{
    // Dividing by the zoom turns view pixels into image pixels. With the whole image starting at
    // -50, a zoom of 2 and a visible part from 2 to 102, the source runs from (2 + 50) / 2 = 26 to
    // 26 + 50 = 76.
    const double left = (visible.Left - whole.Left) / zoom, top = (visible.Top - whole.Top) / zoom;
    return {static_cast<float>(left), static_cast<float>(top),
            static_cast<float>(left + visible.Width() / zoom),
            static_cast<float>(top + visible.Height() / zoom)};
}

// One slice of a series can be turned or cut by itself.
bool HaveOtherPixels(const TIsobr &a, const TIsobr &b)
{
    return a.SeriesID() == b.SeriesID()
           && (a.Width() != b.Width() || a.Height() != b.Height() || !SameImageOrientation(a, b));
}

} // namespace

TImageView::TImageView(TPanelImage *parentPanel)
    : QWidget(parentPanel),
      FParentPanel(parentPanel),
      FOverlayHand(std::make_unique<TOverlayHand>(*this)),
      FBitmapOverlayHand(std::make_unique<TBitmapOverlayHand>(*this))
{
    // Qt then doesn't clear the background, so painting has to cover the whole view.
    setAttribute(Qt::WA_OpaquePaintEvent);
    // Mouse moves are wanted without a pressed button too.
    setMouseTracking(true);
    setFocusProxy(parentPanel);
    FRenderLater.setSingleShot(true);
    ConnectHandler(&FRenderLater, &QTimer::timeout, this, &TImageView::RenderWithLentPixels);
    constexpr int untilRelease = 50; // ms
    FTurnLater.setSingleShot(true);
    FTurnLater.setInterval(untilRelease);
    ConnectHandler(&FTurnLater, &QTimer::timeout, this, [this] {
        // The bar exists here, since its own handler starts this timer. If a button is still down,
        // the handler starts the timer again, so this comes back at intervals until the release. A
        // bar that has returned to the current frame needs no unpacking.
        if (const IIsobr film = IsobrView(); film && film->KinoCurrentFrame() != FScrollBar->Position())
            KinoScrollBarChange(FScrollBar->Position());
    });
}

TImageView::~TImageView()
{
    // Goes up first, so that it already holds while the tool is let go.
    FDestroying = true;
    LetGoOfMeasuringTool();
}

IIsobr TImageView::IsobrView() const
{
    return FItem ? FItem->Isobr : nullptr;
}

TIsobrPanelData *TImageView::IsobrData() const
{
    return FItem ? &FItem->IsobrPanelData : nullptr;
}

bool TImageView::Selected() const
{
    return FItem && FItem->IsobrPanelData.Selected;
}

void TImageView::SetSelected(bool value)
{
    // The mark belongs to the item and stays with it when the view turns to another one.
    if (FItem)
        FItem->IsobrPanelData.Selected = value;
    RepaintFrame();
}

void TImageView::SetIsobrIndex(int value)
{
    // Stored even if the item turns out to be the same, as the same item can come to stand at
    // another index.
    FIsobrIndex = value;
    const IIsobrPanelItem item = FParentPanel->IsobrListPanel().Find(value);
    if (item == FItem)
        return;
    // The tool and a waiting turn of frames belong to the old item, so they end before it is
    // replaced.
    LetGoOfMeasuringTool();
    FTurnLater.stop();
    // The old image and the cursor's place in the patient have to be read while FItem is still the
    // old item.
    const IIsobr before = IsobrView();
    const auto marked = Cursor3DPatientPoint();
    FItem = item;
    // Within a series, a slice of another size or orientation has the patient's point at another
    // pixel, so the cursor is placed again from the point.
    if (marked && Shows3DCursor() && HaveOtherPixels(*before, *FItem->Isobr))
        Set3DCursorPatientPoint(*marked);
    if (FParentPanel->KeepsPixels())
        TakePixels();
    ShowFrameBar();
    RepaintImage();
}

void TImageView::TakePixels()
{
    const IIsobr image = IsobrView();
    // The same image is in use already, so its pixels needn't be let go and taken again.
    if (FShown && FShown->Image == image)
        return;
    // The old image is let go before the new one is taken, so the view doesn't hold both at once.
    // If taking the new one fails, FShown stays empty.
    FShown.reset();
    FReference.reset();
    if (!image)
        return;
    try {
        FShown = std::make_unique<TImageInUse>(image);
    } catch (...) {
        ReportCurrentException(); // one unreadable image must not stop the scrolling
    }
}

void TImageView::ShowFrameBar()
{
    const IIsobr image = IsobrView();
    // The bar is made for the first film that needs it and afterwards only hidden and shown again.
    if (!image || !HasFrameBar(*FParentPanel, *image)) {
        if (FScrollBar)
            FScrollBar->hide();
        return;
    }
    if (!FScrollBar) {
        FScrollBar = new ThxScrollBar(Qt::Vertical, this);
        ConnectHandler(FScrollBar, &QScrollBar::valueChanged, this, &TImageView::KinoScrollBarChange);
        FScrollBar->setFocusPolicy(Qt::ClickFocus); // the keys then step its frames
        FScrollBar->OnPress = [this] { SetActive(true); };
        PlaceFrameBar();
    }
    // Frames count from 0: a film of 30 has positions 0 to 29. A count of 0 still gives a valid
    // range.
    FScrollBar->SetRange(std::max(image->KinoFrameCount() - 1, 0), 1);
    FScrollBar->SetPosition(image->KinoCurrentFrame());
    FScrollBar->show();
}

int TImageView::FrameBarWidth() const
{
    return style()->pixelMetric(QStyle::PM_ScrollBarExtent);
}

void TImageView::PlaceFrameBar()
{
    const int barWidth = FrameBarWidth();
    FScrollBar->setGeometry(width() - barWidth, 0, barWidth, height());
}

void TImageView::KinoScrollBarChange(int frame)
{
    const IIsobr image = IsobrView();
    if (image && image->IsKinoPacked()) {
        if (QGuiApplication::mouseButtons()) { // a progress window would swallow their release
            // Started anew by each move of the bar, so a packed film is unpacked once, after the
            // drag, and not for each position on the way.
            FTurnLater.start();
            return;
        }
        // The view can be deleted while the progress window is up; the pointer is null then. The
        // film itself is held by `image`.
        const QPointer<TImageView> view(this);
        try {
            UnpackFilm(*image);
        } catch (...) { // the user may have given up: the bar goes back
            if (view)
                view->RepaintImage();
            throw;
        }
        // Nothing of the view may be touched from here on if it is gone.
        if (!view)
            return;
    }
    // The bar's position may lie beyond the last frame by the film's present count: 40 in a film
    // of 30 frames becomes 29.
    if (image)
        image->MoveImageFrameFromKino(std::min(frame, image->KinoFrameCount() - 1));
    RepaintImage();
    FParentPanel->AnalisImageForm().ImageChanged(FParentPanel, icfImage);
}

bool TImageView::Active() const
{
    return FParentPanel->ActiveImage() == this;
}

void TImageView::SetActive(bool value)
{
    // The panel becomes active first, then the view in it. Giving up the active state leaves the
    // panel active, just without an active view.
    if (value)
        FParentPanel->SetActive(true);
    if (value != Active())
        FParentPanel->SetActiveImage(value ? this : nullptr);
}

QRect TImageView::ViewRect(bool withFrameBar) const
{
    // The caller says whether to leave room for the bar, so the room can be worked out for an item
    // that the view doesn't show yet.
    return {0, 0, width() - (withFrameBar ? FrameBarWidth() : 0), height()};
}

QRect TImageView::GetViewRect() const
{
    // isHidden tells whether the bar itself was put away. It stays false while merely the window
    // around it isn't shown, so the layout doesn't depend on that.
    return ViewRect(FScrollBar && !FScrollBar->isHidden());
}

TRectF TImageView::GetImageAreaRect() const
{
    return ImageArea(GetViewRect());
}

TPoint TImageView::ImagePixelAt(QPoint pos) const
{
    // Needs an item, as OverlayFrame does; callers must make sure of one.
    const TImageViewArea &area = FItem->IsobrPanelData.ImageViewArea;
    return PointFToPoint(CanvasToImagePosF({static_cast<float>(pos.x()), static_cast<float>(pos.y())},
                                           GetImageCanvasPos(area.ImageViewPos, area.Zoom), area.Zoom));
}

QRect TImageView::GetSelectMarkRect() const
{
    const QRect view = GetViewRect();
    // A fifteenth of the shorter side, but at least 8 pixels: 30 in a view of 600 by 450, 8 in one
    // of 90 by 90.
    const int side = std::max(8, std::min(view.width() / 15, view.height() / 15));
    return {view.width() - side, view.height() - side, side, side};
}

TImagingParams TImageView::ImagingParams() const
{
    return FItem ? ImagingParams(FItem->IsobrPanelData, GetImageAreaRect()) : TImagingParams();
}

TImagingParams TImageView::ImagingParams(const TIsobrPanelData &look, const TRectF &canvasRect) const
{
    const TIsobr &image = *FItem->Isobr;
    const TRectF whole = CanvasRect(
        {0, 0, static_cast<float>(image.Width()), static_cast<float>(image.Height())}, look.ImageViewArea);
    // Only the part inside the canvas is painted. The source is worked out from that same part, so
    // both rectangles show the same piece of the image. Look and canvas are parameters, so this
    // can also be done for others than the view's own.
    const TRectF visible = Intersect(whole, canvasRect);
    return {look.WindowWidth, look.WindowCenter, look.Palette,
            SourceRect(visible, whole, look.ImageViewArea.Zoom), visible};
}

TOverlayViewParams TImageView::GetOverlayViewParams() const
{
    return FItem ? GetOverlayViewParams(FItem->IsobrPanelData.ImageViewArea, GetImageAreaRect())
                 : TOverlayViewParams();
}

TOverlayViewParams TImageView::GetOverlayViewParams(const TImageViewArea &area,
                                                    const TRectF &canvasRect) const
{
    // The overlay's rectangle can differ from the image's, so the source counts from the overlay's
    // own corner.
    const TRectF whole = CanvasRect(ToRectF(FItem->Isobr->GetOverlayRect()), area);
    const TRectF visible = Intersect(whole, canvasRect);
    return {SourceRect(visible, whole, area.Zoom), visible};
}

TImageCanvasPos TImageView::GetImageCanvasPos(TPointF imageViewPos, double zoom)
{
    constexpr float border = FrameWidth;
    // An image that starts left of or above the frame is shown from the frame on, and the first
    // pixel moves to match. With a position of -20 and a zoom of 2 that is pixel (2 + 20) / 2 = 11
    // at 2; with a position of 50 it is pixel 0 at 50.
    const TPointF dest = {std::max(border, imageViewPos.X), std::max(border, imageViewPos.Y)};
    return {MakePointF((dest.X - imageViewPos.X) / zoom, (dest.Y - imageViewPos.Y) / zoom), dest};
}

TOverlayFrame TImageView::OverlayFrame() const
{
    const TImageViewArea &area = FItem->IsobrPanelData.ImageViewArea;
    return {GetImageCanvasPos(area.ImageViewPos, area.Zoom), area.Zoom, GetViewRect().size()};
}

void TImageView::FitImageViewArea(TIsobrListPanelItem &item, const TImageView &view, int oldWidth,
                                  int oldHeight)
{
    TImageViewArea &area = item.IsobrPanelData.ImageViewArea;
    if (area.ZoomMode == zmPrevSet) {
        // Without an old size there is nothing to scale from, and an empty view would bring the
        // zoom to 0.
        if (oldWidth <= 0 || oldHeight <= 0 || view.width() <= 0 || view.height() <= 0)
            return;
        // A zoom that was set stays in proportion to the view, and the image point in the middle
        // stays there. From 400 by 400 to 800 by 600 the growth is (2 + 1.5) / 2 = 1.75, so a
        // corner at 100, 100 goes to 400 - 100 * 1.75 = 225 and 300 - 175 = 125.
        const double growth = (1.0 * view.width() / oldWidth + 1.0 * view.height() / oldHeight) / 2;
        const TPointF &pos = area.ImageViewPos;
        area.ImageViewPos = MakePointF(view.width() / 2.0 - (oldWidth / 2.0 - pos.X) * growth,
                                       view.height() / 2.0 - (oldHeight / 2.0 - pos.Y) * growth);
        area.Zoom *= growth;
        return;
    }
    // Whether a bar takes room is asked of the item's image, not of the bar, because the view may
    // still be showing another item.
    const TRectF room = ImageArea(view.ViewRect(HasFrameBar(*view.FParentPanel, *item.Isobr)));
    const int width = item.Isobr->Width(), height = item.Isobr->Height();
    if (room.Empty() || width <= 0 || height <= 0)
        return;
    const double zoomX = double{room.Width()} / width, zoomY = double{room.Height()} / height;
    // zmMax takes the smaller zoom, so the whole image is seen; other modes take the larger, so
    // the room is filled. For 512 by 512 in a room of 596 by 396 these are about 0.77 and 1.16.
    area.Zoom = area.ZoomMode == zmMax ? std::min(zoomX, zoomY) : std::max(zoomX, zoomY);
    // Centres the image in the room. Where it is larger than the room the margin is negative: in
    // the example above a filling image is 596 high, so its top lies at 2 + (396 - 596) / 2 = -98.
    area.ImageViewPos = MakePointF(room.Left + (room.Width() - width * area.Zoom) / 2,
                                   room.Top + (room.Height() - height * area.Zoom) / 2);
}

void TImageView::SetImageScaleXY(double scaleX, double scaleY)
{
    FParentPanel->ApplyToActiveItems([=](TIsobrListPanelItem &item, TPanelImage &) {
        item.Isobr->SetScaleX(scaleX);
        item.Isobr->SetScaleY(scaleY);
    });
    // The scale belongs to the image, which can also stand in panels that the command didn't
    // reach, so the owner's panels are all repainted.
    if (IPanelImageOwner *const owner = FParentPanel->PanelImageOwner())
        for (TPanelImage *panel : owner->ImagePanels())
            panel->RepaintPanel(); // lengths and areas have changed
}
