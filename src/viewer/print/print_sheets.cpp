/*
 * Shows the sheets of a print job, one tab each, as a scaled picture of the paper. Protocol sheets
 * come first and image pages follow; unless the protocol is separate, its last sheet shares a tab
 * with the first page. PagesBegin, Page and ProtocolView turn a tab into its contents by this
 * rule. A new target or window size goes through scbPrintIsobrResize, which fits the paper and
 * places every sheet, hidden ones too, so that Capture can read them. Changes in the number of
 * sheets end in UpdateTabs, which shows the right one and calls OnTabChange.
 */
#include "viewer/print/print_sheets.h"

#include "foundation/application.h"
#include "platform/rounding.h"

#include <QEvent>
#include <QHBoxLayout>
#include <QTabBar>
#include <QVBoxLayout>

#include <algorithm>

namespace {

const QColor AroundSheet(0x3A, 0x3D, 0x41), Paper(0xC0, 0xC0, 0xC0);

QWidget *NewPlain(QWidget *parent, const QColor &color)
{
    auto *const widget = new QWidget(parent);
    // A plain child widget does not paint its palette's background without this.
    widget->setAutoFillBackground(true);
    widget->setPalette(color);
    return widget;
}

} // namespace

TPrintSheets::TPrintSheets(QWidget *parent)
    : QWidget(parent),
      FTabRow(new QHBoxLayout),
      TabControl1(new QTabBar(this)),
      scbPrintIsobr(NewPlain(this, AroundSheet)),
      pnlImagePrint(NewPlain(scbPrintIsobr, Paper))
{
    TabControl1->setDrawBase(false);
    TabControl1->setFocusPolicy(Qt::NoFocus);
    auto *const layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    FTabRow->addWidget(TabControl1, 1);
    layout->addLayout(FTabRow);
    layout->addWidget(scbPrintIsobr, 1);
    // The sheet has to follow the size of this widget, not that of the whole window. It is the
    // only widget filtered here, so eventFilter need not ask which object it gets.
    scbPrintIsobr->installEventFilter(this);
    ConnectHandler(TabControl1, &QTabBar::currentChanged, this, &TPrintSheets::ShowTab);
}

TPrintSheets::~TPrintSheets()
{
    // Removing the child widgets can still change the current tab; the owner must not be called
    // for that while this object is going away.
    OnTabChange = nullptr;
}

bool TPrintSheets::eventFilter(QObject *, QEvent *event)
{
    if (event->type() == QEvent::Resize)
        scbPrintIsobrResize();
    // The event goes on to the widget, which is only watched.
    return false;
}

int TPrintSheets::PagesBegin() const
{
    if (!ProtocolVisible())
        return 0;
    // With 3 protocol sheets the pages begin at tab 3 if the protocol is separate, else at tab 2,
    // where the third sheet and the first page lie together. ProtocolVisible() must be false when
    // there are no protocol sheets, or this would give -1.
    return static_cast<int>(FProtocolViewList.size()) - (FProtocolSeparately ? 0 : 1);
}

// Automatic sheets keep one ready for the next image.
int TPrintSheets::PrintedCount() const
{
    int count = Count();
    // Drops empty sheets from the end alone: of 4 sheets with the last two empty, 2 are printed,
    // while an empty one between others stays. A protocol ends the search, and one sheet is left
    // in any case.
    while (count > 1 && !ProtocolView(count - 1) && Capture(count - 1, pdPaper).empty())
        --count;
    return count;
}

int TPrintSheets::TabIndex() const
{
    return TabControl1->currentIndex();
}

void TPrintSheets::SetTabIndex(int value)
{
    TabControl1->setCurrentIndex(value);
}

TfrmPanelImageAllPrint *TPrintSheets::Page(int tab) const
{
    // Negative for a tab that holds nothing but protocol, which therefore gives null.
    const int index = tab - PagesBegin();
    return index >= 0 && index < static_cast<int>(FPages.size())
               ? FPages[static_cast<std::size_t>(index)].get()
               : nullptr;
}

TProtocolView *TPrintSheets::ProtocolView(int tab) const
{
    // A tab of -1 becomes a huge unsigned number and fails the size test below.
    const auto index = static_cast<std::size_t>(tab);
    return FProtocolVisible && index < FProtocolViewList.size() ? FProtocolViewList[index].get() : nullptr;
}

void TPrintSheets::UpdateTabs(int index)
{
    {
        // Adding and removing tabs would call ShowTab for states in between. With signals blocked
        // it runs once, at the end, even if the index has not changed.
        const QSignalBlocker blocker(TabControl1);
        while (TabControl1->count() > Count())
            TabControl1->removeTab(TabControl1->count() - 1);
        while (TabControl1->count() < Count())
            TabControl1->addTab(QString::number(TabControl1->count() + 1));
        // clamp needs a valid range, so there must be at least one sheet here.
        TabControl1->setCurrentIndex(std::clamp(index, 0, Count() - 1));
    }
    TabControl1->updateGeometry(); // a hidden one forgets to
    ShowTab();
}

void TPrintSheets::ShowTab()
{
    const TfrmPanelImageAllPrint *const page = PanelImagePrintCurr();
    const TProtocolView *const protocol = ProtocolView(TabIndex());
    // A page and a protocol can both be visible, when they share the sheet.
    for (const auto &other : FPages)
        other->setVisible(other.get() == page);
    for (const auto &other : FProtocolViewList)
        other->setVisible(other.get() == protocol);
    if (OnTabChange)
        OnTabChange();
}

void TPrintSheets::AddPage(std::unique_ptr<TfrmPanelImageAllPrint> page)
{
    FPages.push_back(std::move(page));
    // Placed before its tab is shown, so that it appears with its final size.
    PlacePage(Count() - 1);
    UpdateTabs(Count() - 1);
}

void TPrintSheets::DeletePage(int tab)
{
    // Keeps the last page, and refuses a sheet that also carries protocol.
    if (FPages.size() < 2 || !Page(tab) || ProtocolView(tab))
        return;
    const int current = TabIndex();
    Page(tab)->hide();
    Page(tab)->deleteLater(); // a click on it may have asked for this
    const auto found = FPages.begin() + (tab - PagesBegin());
    // deleteLater now owns the page, so the unique_ptr has to let go of it; erasing it otherwise
    // would delete it at once and then a second time.
    found->release();
    FPages.erase(found);
    // Deleting tab 1 while tab 3 is shown makes that sheet tab 2. If the shown sheet itself goes,
    // the one behind it moves up, or UpdateTabs takes the last.
    UpdateTabs(tab < current ? current - 1 : current);
}

void TPrintSheets::KeepFirstPage()
{
    // Ends because DeletePage cannot refuse here: with two or more pages the last tab is not the
    // first page, and no other page shares its sheet with protocol.
    while (FPages.size() > 1)
        DeletePage(Count() - 1);
}

void TPrintSheets::SetTarget(const TPrintTarget &value)
{
    FTarget = value;
    pnlImagePrint->setPalette(value.DICOMPrinter ? QColor(Qt::black) : Paper);
    for (const auto &page : FPages)
        for (TPanelImage *panel : page->ImagePanels())
            panel->SetBackGroundColor(value.DICOMPrinter);
    // The new target may have other paper or margins, so everything is placed again.
    scbPrintIsobrResize();
}

void TPrintSheets::scbPrintIsobrResize()
{
    // Protocol sheets are laid out for one paper size, so another size needs new ones. They are
    // built before the placing below, because their number may change.
    if (FBuildProtocol && !FTarget.DICOMPrinter && FTarget.PageSizeMM() != FProtocolPaper)
        BuildProtocol();
    const QSizeF room = scbPrintIsobr->size();
    // The largest sheet that fits: 210 x 297 mm in 800 x 600 pixels becomes about 424 x 600, with
    // 188 pixels free on either side.
    const QSizeF sheet = FTarget.PageSizeMM().scaled(room, Qt::KeepAspectRatio);
    if (sheet.isEmpty())
        return;
    FImagePrintPanelRect = {QPointF((room.width() - sheet.width()) / 2, (room.height() - sheet.height()) / 2),
                            sheet};
    pnlImagePrint->setGeometry(FImagePrintPanelRect.toRect());
    for (int i = 0; i < Count(); ++i)
        PlacePage(i);
}

void TPrintSheets::PlacePage(int tab)
{
    // Screen pixels per millimetre. The rectangle is not rounded, so the scale stays exact.
    const double scale = FImagePrintPanelRect.width() / FTarget.PageSizeMM().width();
    const QMarginsF margins = FTarget.MarginsMM() * scale;
    double top = margins.top();
    if (TProtocolView *const protocol = ProtocolView(tab)) {
        const QRectF &place = protocol->PlaceMM();
        protocol->setGeometry(QRectF(place.topLeft() * scale, place.size() * scale).toRect());
        // The images start below the protocol with the top margin between them. At scale 2, a
        // margin of 5 mm and a protocol from 10 to 50 mm give 10 + 100 = 110 pixels.
        top += (place.top() + place.height()) * scale;
    }
    if (TfrmPanelImageAllPrint *const page = Page(tab)) {
        const QSizeF sheet = SheetSize();
        const QRectF area(QPointF(margins.left(), top),
                          QPointF(sheet.width() - margins.right(), sheet.height() - margins.bottom()));
        // Wide margins or a tall protocol can leave less than nothing, so width and height are
        // held at 0.
        page->PlacePage({RoundTo(area.left()), RoundTo(area.top()), std::max(RoundTo(area.width()), 0),
                         std::max(RoundTo(area.height()), 0)},
                        scale);
    }
}

void TPrintSheets::MovePage(const QRect &rect)
{
    if (TfrmPanelImageAllPrint *const page = PanelImagePrintCurr())
        page->PlacePage(rect, FImagePrintPanelRect.width() / FTarget.PageSizeMM().width());
}

void TPrintSheets::SetProtocol(std::function<TProtocolViews()> build, bool separately)
{
    FBuildProtocol = std::move(build);
    FProtocolSeparately = separately;
    // Calls the function right away, so it must not be empty.
    BuildProtocol();
}

void TPrintSheets::BuildProtocol()
{
    const bool visible = FProtocolVisible;
    // The old sheets leave the tabs while their number is still known; replacing the list then
    // destroys them. The wish to see the protocol is put back at the end, when the new sheets can
    // be placed.
    SetProtocolVisible(false);
    FProtocolPaper = FTarget.PageSizeMM();
    FProtocolViewList = FBuildProtocol();
    for (const auto &view : FProtocolViewList) {
        view->setParent(pnlImagePrint);
        view->hide();
    }
    SetProtocolVisible(visible);
}

void TPrintSheets::SetProtocolSeparately(bool value)
{
    const bool visible = FProtocolVisible;
    // Tabs and places depend on this choice, so it changes while the protocol is hidden.
    SetProtocolVisible(false);
    FProtocolSeparately = value;
    SetProtocolVisible(visible);
}

void TPrintSheets::SetProtocolVisible(bool value)
{
    // Without protocol sheets the wish is only stored; it takes effect once BuildProtocol has made
    // some.
    const bool changes = value != FProtocolVisible && HasProtocol();
    FProtocolVisible = value;
    if (!changes)
        return;
    const int index = TabIndex();
    // The others stay as they are, and so does a first page that had its sheet to itself.
    const int placed = value ? static_cast<int>(FProtocolViewList.size()) : FProtocolSeparately ? 0 : 1;
    for (int i = 0; i < placed; ++i)
        PlacePage(i);
    // For 3 sheets that are not separate, showing them moves page tab 0 to tab 2 and tab 1 to tab
    // 3, so the same page stays in front.
    UpdateTabs(value ? index + static_cast<int>(FProtocolViewList.size()) - 1 : index);
}

// Reads the cells of one sheet from the screen layout and converts them for the printer. A tab
// with protocol alone gives an empty list; images scrolled out of their panel are not included.
std::vector<TPrintDataItem> TPrintSheets::Capture(int tab, TPrintDest dest) const
{
    std::vector<TPrintDataItem> items;
    const TfrmPanelImageAllPrint *const page = Page(tab);
    if (!page)
        return items;
    const QSizeF sheet = SheetSize(), mm = FTarget.PageSizeMM(), pixels = FTarget.PageSizePixels();
    for (const TPanelImage *panel : page->ImagePanels())
        for (int i = 0; i < panel->ImageViewCount(); ++i) {
            TPrintDataItem item;
            // The factors lead from screen to printer pixels and from millimetres to screen
            // pixels. A sheet 424 wide on the screen and 2120 on the printer gives a factor of 5.
            item.FillPrintData(*panel->ImageView(i), page->x() + panel->x(), page->y() + panel->y(),
                               pixels.width() / sheet.width(), pixels.height() / sheet.height(),
                               sheet.width() / mm.width(), sheet.height() / mm.height(), dest);
            if (!item.Empty())
                items.push_back(std::move(item));
        }
    return items;
}
