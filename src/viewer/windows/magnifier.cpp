/*
 * Puts a floating lens over the active view and fills it from whichever view lies under the lens's
 * centre. Show creates the window, connects its callbacks and installs a filter on the
 * application; each paint of the lens then asks GetImage for a picture, and a paint of an image
 * view makes the lens repaint. Wheel changes are written to the frame settings, from which the
 * next Show starts.
 */
#include "viewer/windows/magnifier.h"

#include "platform/rounding.h"
#include "viewer/frame/frame_settings.h"
#include "viewer/panels/viewing_area.h"
#include "viewer/windows/view_zoom.h"

#include <QCoreApplication>
#include <QEvent>

#include <algorithm>

namespace {

constexpr QColor Background(0x40, 0x40, 0x40);

} // namespace

int TMagnifier::ActiveViewSide() const
{
    const TImageView *const view = FPanels.ActiveImage();
    return view ? std::min(view->width(), view->height()) : 0;
}

bool TMagnifier::Show()
{
    const int viewSide = ActiveViewSide();
    if (viewSide <= 0)
        return false;
    const TImageView &view = *FPanels.ActiveImage();
    // LupaSize is a share of the view's shorter side: 0.3 of 800 pixels gives 240, unless
    // SmallestSide is larger.
    const int side = std::max(RoundTo(std::clamp(FrameSettings().LupaSize, 0.05, 1.0) * viewSide),
                              TfrmViewZoom::SmallestSide);
    FViewZoom = new TfrmViewZoom(&FPanels);
    FViewZoom->Zoom = std::clamp(FrameSettings().LupaZoom, 0.01, 64.0);
    FViewZoom->OnGetImage = [this](QImage &picture) { GetImage(picture); };
    FViewZoom->OnZoomSizeChange = [this] { ZoomSizeChange(); };
    FViewZoom->setGeometry(
        {view.mapToGlobal(QPoint((view.width() - side) / 2, (view.height() - side) / 2)), QSize(side, side)});
    FViewZoom->show();
    qApp->installEventFilter(this);
    return true;
}

// The destructor calls this too, with or without an open lens. The filter goes first, because
// eventFilter uses FViewZoom without a check.
void TMagnifier::Hide()
{
    qApp->removeEventFilter(this);
    delete std::exchange(FViewZoom, nullptr);
}

// What changes a picture repaints its view.
bool TMagnifier::eventFilter(QObject *watched, QEvent *event)
{
    // The filter runs before the view paints, but update() only schedules, so the lens is drawn
    // later. Returning false lets the view have its event.
    if (event->type() == QEvent::Paint && dynamic_cast<TImageView *>(watched))
        FViewZoom->update();
    return false;
}

void TMagnifier::ZoomSizeChange()
{
    if (const int viewSide = ActiveViewSide(); viewSide > 0)
        FrameSettings().LupaSize = 1.0 * FViewZoom->width() / viewSide;
    FrameSettings().LupaZoom = FViewZoom->Zoom;
}

TImageView *TMagnifier::FindView(QPoint screenPos) const
{
    for (const TPanelImage *panel : FPanels.ImagePanels())
        for (int i = 0; i < panel->ImageViewCount(); ++i) {
            TImageView *const view = panel->ImageView(i);
            if (view->isVisible() && view->rect().contains(view->mapFromGlobal(screenPos)))
                return view;
        }
    return nullptr;
}

void TMagnifier::GetImage(QImage &picture)
{
    const QPoint centre = FViewZoom->WindowCenterInScreen();
    const TImageView *const view = FindView(centre);
    if (!view || !view->HasPicture()) {
        // Forgotten, so that the lens takes the window settings afresh when it comes back to the
        // same image.
        FViewZoom->Image.reset();
        picture.fill(Background);
        return;
    }
    TIsobrPanelData look = *view->IsobrData();
    // Width and level come from the view only when another image gets under the lens; until then
    // those set by dragging in the lens stay.
    if (FViewZoom->Image.lock() != view->IsobrView()) {
        FViewZoom->Image = view->IsobrView();
        FViewZoom->WindowWidth = look.WindowWidth;
        FViewZoom->WindowLevel = look.WindowCenter;
    }
    look.WindowWidth = FViewZoom->WindowWidth;
    look.WindowCenter = FViewZoom->WindowLevel;

    TImageViewArea &area = look.ImageViewArea;
    // The pixel under the centre has to be found with the view's own zoom, before the next line
    // changes it.
    const TPointF pixel = CanvasToImagePoint(PointToPointF(ToPoint(view->mapFromGlobal(centre))), area,
                                             static_cast<float>(area.Zoom));
    area.Zoom *= FViewZoom->Zoom;
    // Brings that pixel to the middle of the lens. For a lens 240 wide, a total zoom of 4 and
    // pixel 100, the position is 120 - 400 = -280, and the pixel is drawn at -280 + 400 = 120.
    area.ImageViewPos =
        MakePointF(picture.width() / 2 - pixel.X * area.Zoom, picture.height() / 2 - pixel.Y * area.Zoom);
    view->DrawPicture(picture,
                      {0, 0, static_cast<float>(picture.width()), static_cast<float>(picture.height())}, look,
                      Background);
}
