/*
 * Holds the image panels of one sheet: builds their grid, fills them, and rescales them when the
 * sheet is shown at another size. Images arrive in two ways: LinkPanelsImagesFromPrevPanel
 * attaches the panels to the window's image list, and LoadImagesFromPanel puts single items into
 * the active panel, with cloned images if TPrintCopies is given. GetIndexIsobrForNextPage of one
 * sheet supplies the start for linking the next. FScreenPerMM remembers the scale of the last
 * placement, from which PlacePage works out the new zoom.
 */
#include "viewer/print/print_page.h"

#include "image_model/study/study_item.h"
#include "platform/rounding.h"

#include <algorithm>

namespace {

// Space between panels on paper; at 4 screen pixels per millimetre it becomes 2 pixels.
constexpr double GapMM = 0.5;

TPanelOptions PageOptions(TShowInfoMode mode, bool printNew)
{
    TPanelOptions options;
    options.ShowInfoMode = mode;
    options.PanelType = printNew ? ptPrintNew : ptPrint;
    options.ShowScrollBar = false;
    options.EmptyImage = std::make_shared<TIsobr>();
    return options;
}

// A series by itself, as large as the original's is now: the copy must neither count there nor
// tell another number of images later.
ISeriesItem SeriesOfCopy(const TIsobr &image)
{
    const ISeriesItem series = image.Series();
    if (!series)
        return nullptr;
    // The empty weak pointer leaves the new series without a list that it could belong to.
    auto own = std::make_shared<TSeriesItem>(series->SeriesData(), series->Protocol(),
                                             std::weak_ptr<TSeriesList>(), series->SeriesID());
    // Starts at 1, taking the new item to count as one image already: a series of 5 gets 4
    // increments.
    for (int i = 1; i < series->IsobrCount(); ++i)
        own->IncIsobrCount();
    return own;
}

bool HasImage(const IIsobrPanelItem &item)
{
    return !item->Isobr->Empty();
}

} // namespace

// Clones the image and, if it has one, its reference image, and adds both to the caller's lists.
// It can be const because those lists are held by reference. The clone gets a series of its own.
IIsobr TPrintCopies::CloneImageForPrint(const IIsobr &image) const
{
    const ISeriesItem series = SeriesOfCopy(*image);
    const IIsobr copy = image->CloneIsobrToPrint();
    copy->SetSeries(series);
    // One common reference, if set, takes the place of each image's own. An image that is its own
    // reference ends up with none.
    const IIsobr reference = RefImageMPR ? RefImageMPR : image->RefImage();
    copy->SetRefImage(nullptr);
    if (reference && reference != image) {
        IIsobr shared;
        for (const IIsobr &known : References.Images())
            if (!reference->SOPInstanceUID().isEmpty()
                && known->SOPInstanceUID() == reference->SOPInstanceUID())
                shared = known;
        if (!shared) {
            shared = reference->CloneIsobrToPrint();
            shared->SetSeries(nullptr);
            References.Add(shared);
        }
        copy->SetRefImage(shared);
    }
    Images.Add(copy);
    return copy;
}

// Copies the whole item first, so its display settings come along and the source stays unchanged.
// Then it exchanges the image, drops the selection and fits the view area from the size of the
// source cell to that of the target cell.
IIsobrPanelItem NewPrintItem(const TIsobrListPanelItem &source, const IIsobr &image, const QSize &sourceView,
                             const TImageView &view)
{
    auto item = std::make_shared<TIsobrListPanelItem>(source);
    item->Isobr = image;
    item->IsobrPanelData.Selected = false;
    TImageView::FitImageViewArea(*item, view, sourceView.width(), sourceView.height());
    return item;
}

TfrmPanelImageAllPrint::TfrmPanelImageAllPrint(QWidget *parent, IAnalisImageForm &form, TIsobrList *list,
                                               TShowInfoMode mode, bool printNew)
    : TfrmPanelImageAll(parent, form, list, PageOptions(mode, printNew))
{
}

void TfrmPanelImageAllPrint::CreatePanels(int cols, int rows, const TImagesColRowCount &images)
{
    // All panels start with one cell and then get their own layout. If 4 panels meet 2 stored
    // layouts, the last two take the defaults of TColRowCount.
    SetColRowCount(cols, rows, 1, 1, aldNone);
    for (std::size_t i = 0; i < ImagePanels().size(); ++i) {
        const TColRowCount layout = i < images.size() ? images[i] : TColRowCount();
        ImagePanels()[i]->SetShowInfoMode(layout.ShowInfoMode);
        ImagePanels()[i]->SetColRowCount(layout.ColCount, layout.RowCount);
    }
}

TImagesColRowCount TfrmPanelImageAllPrint::PanelsLayout(const TImagesColRowCount &previous) const
{
    TImagesColRowCount layout;
    for (const TPanelImage *panel : ImagePanels()) {
        // The size of the growing list is the index of the current panel. Starting from the
        // previous entry carries over its ScaleX and ScaleY, which no panel could supply.
        TColRowCount item = layout.size() < previous.size() ? previous[layout.size()] : TColRowCount();
        item.ColCount = panel->ColCount();
        item.RowCount = panel->RowCount();
        item.ShowInfoMode = panel->ShowInfoMode();
        layout.push_back(item);
    }
    return layout;
}

// Images that the user has placed keep their size on paper and what lies in the middle of their
// cell, whatever the size of the sheet on the screen.
void TfrmPanelImageAllPrint::PlacePage(const QRect &rect, double screenPerMM)
{
    struct TPlaced {
        TImageViewArea *Area;
        const TImageView *View;
        QPointF Centre; // image pixels
        double Zoom;
    };
    // The centres have to be taken before the geometry changes, since they depend on the old cell
    // size. The pointers are used again after the change, so resizing must not rebuild the items
    // or the views.
    std::vector<TPlaced> placed;
    for (const TPanelImage *panel : ImagePanels())
        for (int i = 0; i < panel->IsobrListPanel().Count(); ++i) {
            TImageViewArea &area = panel->IsobrListPanel().Items(i)->IsobrPanelData.ImageViewArea;
            // Items that are scrolled out of sight have no cell, so the panel's first cell gives
            // the size for all of them.
            const TImageView &view = *panel->ImageView(0);
            if (area.ZoomMode != zmPrevSet || view.size().isEmpty())
                continue;
            placed.push_back(
                {&area, &view,
                 QPointF(view.width() / 2.0 - area.ImageViewPos.X, view.height() / 2.0 - area.ImageViewPos.Y)
                     / area.Zoom,
                 area.Zoom * screenPerMM / FScreenPerMM});
        }

    setGeometry(rect);
    SetPanelsGap(RoundTo(GapMM * screenPerMM));
    // Set after the old value has served for the zooms above; the next placement starts from it.
    FScreenPerMM = screenPerMM;
    for (const auto &[area, view, centre, zoom] : placed) {
        area->Zoom = zoom;
        area->ImageViewPos =
            MakePointF(view->width() / 2.0 - centre.x() * zoom, view->height() / 2.0 - centre.y() * zoom);
    }
    RePaintPanelImageAll();
}

int TfrmPanelImageAllPrint::GetIndexIsobrForNextPage() const
{
    const TPanelImage &panel = *ImagePanels().back();
    // Searches backwards, because the last cells may be empty.
    for (int i = panel.ImageViewCount() - 1; i >= 0; --i) {
        const IIsobr image = panel.ImageView(i)->IsobrView();
        if (!image || image->Empty())
            continue;
        const auto images = const_cast<TfrmPanelImageAllPrint *>(this)->GetIsobrList()->Images();
        const auto found = std::ranges::find(images, image);
        // In a list of 10, an image at index 5 gives 6. The last one, at 9, gives -1, and so does
        // an image that is not in the list, where the difference is 0.
        return images.end() - found > 1 ? static_cast<int>(found - images.begin()) + 1 : -1;
    }
    return -1;
}

void TfrmPanelImageAllPrint::LinkPanelsImagesFromPrevPanel(int isobrIndex)
{
    TIsobrList &list = *GetIsobrList();
    const auto images = list.Images();
    // Also turns away the -1 that stands for the end of the list. Index 0 cannot be a
    // continuation.
    if (isobrIndex < 1 || isobrIndex >= static_cast<int>(images.size()))
        return;
    TPanelImage &first = *ImagePanels().front();
    if (ImagePanels().size() == 1) {
        // A single panel gets the whole list and is scrolled to the image where the sheet begins.
        first.AssignImageList(list, {}, true);
        first.SetActive(true);
        first.ScrollImages(isobrIndex);
        return;
    }
    const IIsobr &next = images[static_cast<std::size_t>(isobrIndex)];
    int series = -1;
    if (!list.FindSerijID(next->SeriesID(), series))
        return;
    // Several panels get one series each, beginning with that of the next image. With 5 series and
    // a start at index 3, the first two panels get series 3 and 4 and the others none.
    for (TPanelImage *panel : ImagePanels())
        if (series < list.SeriesList().Count())
            panel->AssignImageList(list, {list.SeriesList().GetSeriesItem(series++)->SeriesID()}, false);
    // The first panel may have to start in the middle of its series, so it is scrolled to the
    // image itself.
    for (int i = 0; i < first.IsobrListPanel().Count(); ++i)
        if (first.IsobrListPanel().Items(i)->Isobr == next)
            first.ScrollImages(i);
    first.SetActive(true);
}

void TfrmPanelImageAllPrint::LoadImagesFromPanel(TPanelImage &source, bool insertMode,
                                                 const TPrintCopies *copies)
{
    TPanelImage *const panel = ActivePanel();
    TImageView *const active = ActiveImage();
    if (!active || !source.ActiveImage())
        return;
    int view = 0;
    // The loop has no other end, so the active image must be one of the active panel's cells.
    while (panel->ImageView(view) != active)
        ++view;
    TIsobrListPanel &items = panel->IsobrListPanel();
    // An index outside the list, as an empty cell may have, is brought to its nearest end; Count()
    // means appending.
    int index = std::clamp(active->IsobrIndex(), 0, items.Count());
    for (const IIsobrPanelItem &chosen : source.GetActiveItemList()) {
        if (!HasImage(chosen))
            continue;
        const IIsobr image = copies ? copies->CloneImageForPrint(chosen->Isobr) : chosen->Isobr;
        const IIsobrPanelItem item =
            NewPrintItem(*chosen, image, source.ImageView(0)->size(), *panel->ImageView(0));
        // With items A B C, B active and X Y chosen, replacing gives A X Y and inserting gives A X
        // Y B C. Past the end there is nothing to delete, so both modes append.
        if (!insertMode && index < items.Count())
            items.Delete(index);
        items.InsertItem(index++, item);
        // The active cell moves on with each image, so the next load continues behind this one; it
        // stops at the panel's last cell.
        view = std::min(view + 1, panel->ImageViewCount() - 1);
    }
    panel->ImageView(view)->SetActive(true);
    // Scrolling to the position it already has makes the cells take up the changed list.
    panel->ScrollImages(panel->ScrollPos());
}

bool TfrmPanelImageAllPrint::HasImages() const
{
    return std::ranges::any_of(ImagePanels(), [](const TPanelImage *panel) {
        // Looks through the items rather than the cells, so images scrolled out of sight count as
        // well.
        const TIsobrListPanel &items = panel->IsobrListPanel();
        for (int i = 0; i < items.Count(); ++i)
            if (HasImage(items.Items(i)))
                return true;
        return false;
    });
}
