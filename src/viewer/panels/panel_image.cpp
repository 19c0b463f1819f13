/*
 * Runs a grid of image views with a scroll bar over a list of images. SetColRowCount rebuilds the
 * views, ArrangeViews places them and refits the listed images, and ScrollImages follows the bar.
 * The views stand row by row in FImageView and share one size, so the first one serves as the
 * measure for fitting. The panel also keeps one active view, and agrees with its owner on which
 * panel is active. The Repaint methods redraw just the views that a change concerns.
 */
#include "viewer/panels/panel_image.h"

#include "foundation/application.h"
#include "platform/colors.h"
#include "viewer/panels/scroll_bar.h"

#include <QPainter>

#include <algorithm>
#include <utility>

namespace {

constexpr TColor InactiveFrame{0x808080}, ActiveFrame{0xF8C7B8}, ActiveFrameOnPaper{0xB84101};
constexpr TColor Paper{0xF2F2F2};

} // namespace

TPanelImage::TPanelImage(QWidget *parent, IPanelImageOwner *owner, IAnalisImageForm *form,
                         const TPanelOptions &options)
    : QWidget(parent), FOptions(options), FPanelImageOwner(owner), FAnalisImageForm(form)
{
    // Qt then does not clear the background, so paintEvent must fill the whole panel.
    setAttribute(Qt::WA_OpaquePaintEvent);
    // Lets the list fit an item through this panel, which knows the size of the views.
    FIsobrListPanel.FitNewItem = [this](TIsobrListPanelItem &item) { FitItem(item); };
    CreateScrollBar();
    if (options.ShowScrollBar)
        setFocusPolicy(Qt::TabFocus);
    // Comes last, so the panel is registered with its scroll bar in place.
    ImagesPanelList().RegisterPanel(this);
}

TPanelImage::~TPanelImage()
{
    ImagesPanelList().UnRegisterPanel(this);
    // This still repaints the frames and may inform the owner, so it must run before the views are
    // deleted.
    SetActive(false);
    FActiveImage = nullptr;
    // Left to QWidget, the views would be deleted only after the panel's own members are gone.
    for (TImageView *view : FImageView)
        delete view;
}

void TPanelImage::CreateScrollBar()
{
    const bool horizontal =
        FOptions.ScrollBarOrientation == soHorzTop || FOptions.ScrollBarOrientation == soHorzBottom;
    FScrollBar = new ThxScrollBar(horizontal ? Qt::Horizontal : Qt::Vertical, this);
    FScrollBar->SetRange(0, 1);
    FScrollBar->setFocusPolicy(Qt::NoFocus);
    FScrollBar->OnPress = [this] {
        setFocus(Qt::MouseFocusReason);
        SetActive(true);
    };
    FScrollBar->setVisible(FOptions.ShowScrollBar);
    // Connected last, so that setting up the bar does not scroll the images.
    ConnectHandler(FScrollBar, &QScrollBar::valueChanged, this, [this](int pos) { ScrollImages(pos); });
}

void TPanelImage::SetColRowCount(int cols, int rows)
{
    // ArrangeViews divides by both counts, so neither may be 0.
    cols = std::max(cols, 1);
    rows = std::max(rows, 1);
    if (cols == FColCount && rows == FRowCount)
        return;
    FColCount = cols;
    FRowCount = rows;
    RebuildImageViews();
    // Covers the images that are scrolled out of sight too, so they appear whole when their turn
    // comes.
    for (int i = 0; i < FIsobrListPanel.Count(); ++i)
        FitWholeImage(*FIsobrListPanel.Items(i));
    RepaintPanel();
}

// Keeps the active image on the screen, and active.
void TPanelImage::RebuildImageViews()
{
    const int count = FColCount * FRowCount;
    int activeItem = 0;
    if (FActiveImage) {
        // With the bar at 10 and the third view active, the active item is 10 + 2 = 12.
        activeItem =
            ScrollPos() + static_cast<int>(std::ranges::find(FImageView, FActiveImage) - FImageView.begin());
        // CreateImageViews may remove this view, so no pointer to it may remain.
        SetActiveImage(nullptr);
    }
    CreateImageViews(count);
    const int lastPos = std::max(0, FIsobrListPanel.Count() - count);
    // With 20 images and 4 views lastPos is 16: active item 12 scrolls to 12 and comes first,
    // while item 18 scrolls to 16 and stands in the third view. With EmptyImage the scroll
    // position is kept.
    const int pos = FOptions.EmptyImage ? ScrollPos() : std::min(lastPos, activeItem);
    const int active = activeItem - pos;
    SetActiveImage(FImageView[active < count ? active : FOptions.EmptyImage ? count - 1 : 0]);
    ArrangeViews();
    ScrollImages(pos);
}

TImageView *TPanelImage::CreateImageView()
{
    return new TImageView(this);
}

void TPanelImage::CreateImageViews(int count)
{
    while (ImageViewCount() > count) {
        TImageView *view = FImageView.back();
        FImageView.pop_back();
        // The view lives on until the event loop deletes it, so it gives up its image and hides
        // now.
        view->SetIsobrIndex(-1);
        view->hide();
        view->deleteLater(); // a click on it may have asked for the new grid
    }
    while (ImageViewCount() < count) {
        FImageView.push_back(CreateImageView());
        // A child added to a parent that is already visible stays hidden until it is shown.
        FImageView.back()->show();
    }
}

void TPanelImage::keyPressEvent(QKeyEvent *event)
{
    // The bar takes no focus itself, so the panel passes its keys on.
    FScrollBar->event(event);
}

void TPanelImage::resizeEvent(QResizeEvent *)
{
    ArrangeViews();
}

void TPanelImage::PlaceAt(const QRect &rect)
{
    const bool resized = rect.size() != size();
    setGeometry(rect);
    // Qt holds back the resize event of a hidden widget until it is shown, so the views are placed
    // here.
    if (resized && !isVisible()) // else the event comes at once
        ArrangeViews();
}

void TPanelImage::SetGap(int value)
{
    if (value == FOptions.GapX && value == FOptions.GapY)
        return;
    FOptions.GapX = FOptions.GapY = value;
    ArrangeViews();
}

void TPanelImage::ArrangeViews()
{
    QRect room = rect();
    // isHidden() tells only whether the bar itself was hidden; isVisible() would also be false
    // while the panel is not yet shown, and the bar would get no room.
    if (!FScrollBar->isHidden()) {
        const QSize bar = FScrollBar->sizeHint();
        const QRect all = room;
        switch (FOptions.ScrollBarOrientation) {
        case soHorzTop:
            room.setTop(bar.height());
            FScrollBar->setGeometry(0, 0, all.width(), bar.height());
            break;
        case soHorzBottom:
            room.setHeight(all.height() - bar.height());
            FScrollBar->setGeometry(0, room.height(), all.width(), bar.height());
            break;
        case soVertLeft:
            room.setLeft(bar.width());
            FScrollBar->setGeometry(0, 0, bar.width(), all.height());
            break;
        case soVertRight:
            room.setWidth(all.width() - bar.width());
            FScrollBar->setGeometry(room.width(), 0, bar.width(), all.height());
            break;
        }
    }
    if (FImageView.empty())
        return;
    const int gapX = FOptions.GapX, gapY = FOptions.GapY;
    // A room of 1000 with 3 columns and a gap of 4 gives (1000 - 8) / 3 = 330. The 2 pixels left
    // over are shared by the margins: left is (1004 - 334 * 3) / 2 = 1. A room too small for the
    // gaps gives 0, not a negative size.
    const int width = std::max(0, (room.width() - (FColCount - 1) * gapX) / FColCount);
    const int height = std::max(0, (room.height() - (FRowCount - 1) * gapY) / FRowCount);
    const int left = room.left() + (room.width() + gapX - (width + gapX) * FColCount) / 2;
    const int top = room.top() + (room.height() + gapY - (height + gapY) * FRowCount) / 2;
    // Must be read before the loop changes it, as the items are fitted from the old size to the
    // new one.
    const QSize oldSize = FImageView.front()->size();
    // With 3 columns, view 4 goes to column 4 % 3 = 1 and row 4 / 3 = 1.
    for (int i = 0; i < ImageViewCount(); ++i)
        FImageView[i]->setGeometry(left + i % FColCount * (width + gapX),
                                   top + i / FColCount * (height + gapY), width, height);
    for (int i = 0; i < FIsobrListPanel.Count(); ++i)
        TImageView::FitImageViewArea(*FIsobrListPanel.Items(i), *FImageView.front(), oldSize.width(),
                                     oldSize.height());
    RepaintPanel();
    UpdateScrollBar(ScrollPos());
}

void TPanelImage::FitItem(TIsobrListPanelItem &item) const
{
    if (FImageView.empty())
        return;
    const TImageView &view = *FImageView.front();
    // Old and new size are the same here, so this fits the item without a change of size.
    TImageView::FitImageViewArea(item, view, view.width(), view.height());
}

void TPanelImage::FitWholeImage(TIsobrListPanelItem &item) const
{
    item.IsobrPanelData.ImageViewArea.ZoomMode = zmMax;
    FitItem(item);
}

void TPanelImage::SetActive(bool value)
{
    if (value == FActive)
        return;
    FActive = value;
    TPanelImage *const other = FPanelImageOwner ? FPanelImageOwner->GetActivePanel() : nullptr;
    if (value) {
        if (other && other != this) {
            // The flag is set directly, since SetActive(false) on the other panel would first tell
            // the owner that no panel is active.
            other->FActive = false;
            other->RepaintFrames();
        }
        if (FPanelImageOwner)
            FPanelImageOwner->SetActivePanel(this);
        // An active panel with views needs an active image, so the first view is taken when there
        // is none.
        if (!FActiveImage && !FImageView.empty())
            SetActiveImage(FImageView.front());
        UpdateScrollBar(ScrollPos());
    } else if (other == this) {
        // The owner is cleared only if it still names this panel. It cannot be null here, as other
        // came from it.
        FPanelImageOwner->SetActivePanel(nullptr);
    }
    RepaintFrames();
}

void TPanelImage::SetActiveImage(TImageView *value)
{
    // FActiveImage changes before either frame is repainted, so the old view loses its mark and
    // the new one gains it. Null is allowed on both sides.
    for (TImageView *view : {std::exchange(FActiveImage, value), value})
        if (view)
            view->RepaintFrame();
    FAnalisImageForm->ImageChanged(this, icfAll);
}

void TPanelImage::SetShowInfoMode(TShowInfoMode value)
{
    if (value == FOptions.ShowInfoMode)
        return;
    FOptions.ShowInfoMode = value;
    RepaintPanel();
}

void TPanelImage::SetPaintFrame(bool value)
{
    FPaintFrame = value;
    RepaintFrames();
}

void TPanelImage::SetBackGroundColor(bool dicomPrint)
{
    FDicomPrint = dicomPrint;
    RepaintPanel();
    // RepaintPanel reaches only the views; this redraws the gaps between them.
    update();
}

QColor TPanelImage::BackgroundColor() const
{
    return ShowsPaper() ? ToQColor(Paper) : QColor(Qt::black);
}

bool TPanelImage::ShowsPaper() const
{
    // Panels other than ptView look like paper, except for DICOM printing, which gets the black
    // background.
    return FOptions.PanelType != ptView && !FDicomPrint;
}

QColor TPanelImage::FrameColor() const
{
    if (!FActive)
        return ToQColor(InactiveFrame);
    return ToQColor(ShowsPaper() ? ActiveFrameOnPaper : ActiveFrame);
}

void TPanelImage::paintEvent(QPaintEvent *)
{
    QPainter(this).fillRect(rect(), BackgroundColor());
}

// std::invoke accepts a lambda as well as a member function such as &TImageView::Selected.
template <class TMatches>
void TPanelImage::RepaintViews(const TMatches &matches)
{
    for (TImageView *view : FImageView)
        if (std::invoke(matches, *view))
            view->RepaintImage();
}

void TPanelImage::RepaintFrames()
{
    for (TImageView *view : FImageView)
        view->RepaintFrame();
}

void TPanelImage::RepaintPanel()
{
    for (TImageView *view : FImageView)
        view->RepaintImage();
}

void TPanelImage::RepaintSelectedImage()
{
    RepaintViews(&TImageView::Selected);
}

void TPanelImage::RepaintSerii(int seriesID)
{
    RepaintViews([seriesID](const TImageView &view) {
        return view.IsobrView() && view.IsobrView()->SeriesID() == seriesID;
    });
}

void TPanelImage::RepaintActiveImages()
{
    // A selected active view stands for the whole selection; otherwise it is repainted alone.
    if (FActiveImage && FActiveImage->Selected())
        RepaintSelectedImage();
    else if (FActiveImage)
        FActiveImage->RepaintImage();
}

void TPanelImage::RepaintAllPanelWithImage(const IIsobr &image)
{
    RepaintViews([&image](const TImageView &view) { return view.IsobrView() == image; });
}

void TPanelImage::FitChangedImages(const TChangedImages &images)
{
    const auto follows = [&](const IIsobr &image) {
        const auto changed = images.find(image);
        // The map gives a panel for each image. Images mapped to this panel are left alone; those
        // mapped to another are fitted again, also when scrolled out of sight.
        return changed != images.end() && changed->second != this;
    };
    for (int i = 0; i < FIsobrListPanel.Count(); ++i)
        if (follows(FIsobrListPanel.Items(i)->Isobr))
            FitWholeImage(*FIsobrListPanel.Items(i));
    RepaintViews([&](const TImageView &view) { return follows(view.IsobrView()); });
}
