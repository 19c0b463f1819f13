/*
 * Checks which images a panel shows as its list, scroll position and grid change. Images enter the
 * sorted list, the scroll position picks the first one shown, and the views take the following
 * ones in turn; Shown reads the result back as image numbers. Further tests follow what hangs on
 * this: the pixel references views hold, reading pixels on demand, the active image, the scroll
 * bar, panels scrolling together, and filtering by series.
 */
#include "support/dialog_answers.h"
#include "viewer/panel_window.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

// The image numbers in the views of a panel, 0 for an empty one.
std::vector<int> Shown(const TPanelImage &panel)
{
    std::vector<int> numbers;
    for (int i = 0; i < panel.ImageViewCount(); ++i) {
        const IIsobr image = panel.ImageView(i)->IsobrView();
        numbers.push_back(image ? image->DataID().NumberIsobr : 0);
    }
    return numbers;
}

// Reads the reference count without changing it: the added reference is given back at once, and
// the release returns what is left. Adding first also keeps the count from touching zero on the
// way.
int PixelReferences(TIsobr &image)
{
    image.AddImgRef();
    return image.ReleaseImgRef();
}

using TNumbers = std::vector<int>;

} // namespace

TEST(PanelScrolling, ImagesOfAStudyStandInOrderHoweverTheyArrive)
{
    TPanelWindow window;
    window.Panel().SetColRowCount(2, 2);
    const std::pair<int, int> order[] = {{2, 3}, {1, 2}, {2, 1}, {1, 3}, {1, 1}, {2, 2}, {1, 4}};
    std::vector<IIsobr> images;
    for (const auto &[series, number] : order)
        images.push_back(window.Load({.NumberSerii = series, .NumberIsobr = number}));

    TNumbers listed;
    const TIsobrListPanel &items = window.Panel().IsobrListPanel();
    // Series and number are packed into one value, so image 3 of series 2 reads 23.
    for (int i = 0; i < items.Count(); ++i)
        listed.push_back(items.Items(i)->Isobr->DataID().NumberSerii * 10
                         + items.Items(i)->Isobr->DataID().NumberIsobr);
    EXPECT_EQ(listed, (TNumbers{11, 12, 13, 14, 21, 22, 23}));
    window.Panel().ScrollImages(0);
    EXPECT_EQ(Shown(window.Panel()), (TNumbers{1, 2, 3, 4}));
    // Positions are held to the list. Seven images in four views end at position 3, which shows
    // 14, 21, 22 and 23.
    window.Panel().ScrollImages(100);
    EXPECT_EQ(Shown(window.Panel()), (TNumbers{4, 1, 2, 3}));
    window.Panel().ScrollImages(-2);
    EXPECT_EQ(Shown(window.Panel()), (TNumbers{1, 2, 3, 4}));
}

TEST(PanelScrolling, AFullPageStaysWhenImagesArriveBeforeIt)
{
    TPanelWindow window;
    window.Panel().SetColRowCount(2, 1);
    for (const int number : {5, 6})
        window.Load({.NumberIsobr = number});
    const int changes = window.ImageChanges;
    for (const int number : {1, 3, 2, 7})
        window.Load({.NumberIsobr = number});
    EXPECT_EQ(Shown(window.Panel()), (TNumbers{5, 6}));
    // Images 1, 2 and 3 went in front, so the same page now starts at position 3. The views kept
    // their images, and no change may be reported.
    EXPECT_EQ(window.Panel().ScrollPos(), 3);
    EXPECT_EQ(window.ImageChanges, changes);
}

TEST(PanelScrolling, EveryImageKeepsExactlyTheReferencesOfItsViews)
{
    TPanelWindow window;
    window.Panel().SetColRowCount(2, 2);
    // Holds all images, so their counts can still be read after one has left the list.
    std::vector<IIsobr> images;
    for (const int number : {4, 2, 6, 1, 3, 7, 5})
        images.push_back(window.Load({.NumberIsobr = number}));
    window.Panel().ScrollImages(3);
    window.Panel().ScrollImages(1);
    // At position 1 the views show items 1 to 4, so this takes image 2 out of the list while a
    // view still holds its pixels. The next scroll has to give that reference back.
    window.Panel().IsobrListPanel().Delete(1); // of a shown image, before the views know
    window.Panel().ScrollImages(2);
    window.Panel().SetColRowCount(3, 1);
    const TNumbers shown = Shown(window.Panel());
    for (const IIsobr &image : images) {
        const bool isShown = std::ranges::find(shown, image->DataID().NumberIsobr) != shown.end();
        // One reference comes from loading, and a view showing the image adds another.
        EXPECT_EQ(PixelReferences(*image), isShown ? 2 : 1) << image->DataID().NumberIsobr;
    }
    window.Panel().ClearPanel(true);
    for (const IIsobr &image : images)
        EXPECT_EQ(PixelReferences(*image), 1);
}

TEST(PanelScrolling, PixelsAreReadOnceAndUnreadableOnesHoldNothingUp)
{
    // A store that counts the attempts to read. The position doubles as the image number, and
    // image 4 fails after it has been counted.
    struct TStore : TPixelStore {
        std::size_t ReadImagePixels(std::int64_t position, std::span<std::uint8_t> pixels) override
        {
            ++Reads;
            if (position == 4)
                throw std::runtime_error("unreadable");
            return pixels.size();
        }
        std::int64_t SaveImagePixels(std::int64_t, std::span<const std::uint8_t>, std::int64_t) override
        {
            return 0;
        }
        int Reads = 0;
    };
    const auto store = std::make_shared<TStore>();
    TPanelWindow window;
    TPanelImage &panel = window.Panel();
    panel.SetColRowCount(3, 1);
    for (int i = 1; i <= 6; ++i) {
        const IIsobr image = window.Load({.NumberIsobr = i});
        image->SetPixelPlace({store, i});
        // With the loading reference gone, only the views keep the pixels in memory, so an image
        // that leaves the screen has to be read again.
        image->ReleaseImgRef(); // as the loader does
    }
    // Images 1 to 3 are in memory.
    panel.ScrollImages(2);
    // Image 3 was already on the screen; 4 and 5 are read, and the failure of 4 does not keep 5
    // from being shown.
    EXPECT_EQ(store->Reads, 2);
    EXPECT_EQ(Shown(panel), (TNumbers{3, 4, 5}));
    panel.ScrollImages(1);
    // Image 2 had left the screen and is read again, which together with the new attempt at 4
    // makes two more.
    EXPECT_EQ(store->Reads, 4); // the unreadable one is tried again

    // The answer is set up before events run, since a modal dialog opened in qWait would hold the
    // test there until it is closed.
    WhenAsked([](QWidget &dialog) { dialog.close(); });
    QTest::qWait(0);
    EXPECT_FALSE(QApplication::activeModalWidget());
}

TEST(PanelScrolling, ANewGridKeepsTheActiveImageOnTheScreen)
{
    // The active item is ScrollPos + ActiveView and must stay the same. In the first case it is 3
    // + 1 = 4, so a single view scrolls to 4. In the second it is 6, but seven images in four
    // views end at position 3, so it lands in view 3.
    const struct {
        int Cols, Rows, ScrollPos, ActiveView, NewCols, NewRows;
        int NewScrollPos, NewActiveView;
    } cases[] = {{2, 2, 3, 1, 1, 1, 4, 0},
                 {1, 1, 6, 0, 2, 2, 3, 3},
                 {1, 1, 2, 0, 2, 1, 2, 0},
                 {2, 2, 0, 3, 3, 3, 0, 3}};
    for (const auto &c : cases) {
        TPanelWindow window;
        TPanelImage &panel = window.Panel();
        panel.SetColRowCount(c.Cols, c.Rows);
        for (int i = 1; i <= 7; ++i)
            window.Load({.NumberIsobr = i});
        panel.ScrollImages(c.ScrollPos);
        panel.ImageView(c.ActiveView)->SetActive(true);
        const IIsobr active = panel.ActiveImage()->IsobrView();
        panel.SetColRowCount(c.NewCols, c.NewRows);
        EXPECT_EQ(panel.ScrollPos(), c.NewScrollPos);
        EXPECT_EQ(panel.ActiveImage(), panel.ImageView(c.NewActiveView));
        EXPECT_EQ(panel.ActiveImage()->IsobrView(), active);
    }
}

TEST(PanelScrolling, ViewsShareTheRoomEvenly)
{
    // Only the last view is checked, because rounding errors of the views before it would add up
    // there. Three views in 107 pixels put it at 72 with a width of 34, so it ends inside the
    // panel.
    const struct {
        QSize Panel;
        int Cols, Rows;
        QRect Last;
    } cases[] = {{{103, 50}, 2, 1, {52, 0, 50, 50}},
                 {{107, 50}, 3, 1, {72, 0, 34, 50}},
                 {{106, 21}, 1, 5, {0, 17, 106, 2}}};
    for (const auto &c : cases) {
        // Without the scroll bar the whole panel size is left to the views.
        TPanelWindow window(1, c.Panel, {.ShowScrollBar = false});
        window.Panel().SetColRowCount(c.Cols, c.Rows);
        EXPECT_EQ(window.View(c.Cols * c.Rows - 1).geometry(), c.Last);
    }
}

TEST(PanelScrolling, TheScrollBarMovesByPositionsAndPages)
{
    TPanelWindow window(1, {200, 236});
    window.Panel().SetColRowCount(1, 3);
    for (int i = 1; i <= 20; ++i)
        window.Load({.NumberIsobr = i, .Width = 4, .Height = 4});
    ThxScrollBar &bar = window.Panel().ScrollBar();
    // The largest position is the one that still fills the page: 20 images less 3 views.
    EXPECT_EQ(bar.MaxActual(), 17);
    window.Panel().ScrollImages(0);

    QTest::mouseClick(&bar, Qt::LeftButton, {}, {5, bar.height() - 30}); // beside the thumb
    // A click beside the thumb moves by a page of three, from position 0 to 3.
    EXPECT_EQ(Shown(window.Panel()), (TNumbers{4, 5, 6}));
    QTest::keyClick(&bar, Qt::Key_Down);
    QTest::keyClick(&bar, Qt::Key_Right);
    EXPECT_EQ(Shown(window.Panel()), (TNumbers{6, 7, 8}));
    QTest::keyClick(&bar, Qt::Key_Left);
    EXPECT_EQ(Shown(window.Panel()), (TNumbers{5, 6, 7}));
    QTest::keyClick(&bar, Qt::Key_End);
    EXPECT_EQ(Shown(window.Panel()), (TNumbers{18, 19, 20}));

    ThxScrollBar flat(Qt::Horizontal, nullptr);
    flat.SetRange(9, 1);
    QTest::keyClick(&flat, Qt::Key_Right);
    EXPECT_EQ(flat.Position(), 1);
}

TEST(PanelScrolling, SynchronisedSeriesFollowByTheirPlaceInThePatient)
{
    TPanelWindow window(3);
    window.SinchroScroll = true;
    for (TPanelImage *panel : window.Panels)
        panel->SetColRowCount(1, 1);
    // The second series has numbers three times as far apart, so equal indices do not mean equal
    // places. The third has no orientation and cannot be matched to the others.
    for (int i = 0; i < 10; ++i) {
        const auto add = [&](int panel, const TMadeImage &made) {
            window.Panel(panel).AddIsobrSortSetIndex(made(window.Study));
        };
        add(0, {.NumberIsobr = i});
        add(1, {.NumberSerii = 2, .NumberIsobr = i * 3}); // thicker slices
        add(2, {.NumberSerii = 3, .NumberIsobr = i, .Orientation = {}});
    }
    window.Panel(2).ScrollImages(5);
    window.Panel(0).SetActive(true);
    window.Panel(0).ScrollImages(7);
    // Image 7 falls between 6 and 9 of the second series, and 6 is nearer.
    EXPECT_EQ(Shown(window.Panel(1)), TNumbers{6});
    EXPECT_EQ(Shown(window.Panel(2)), TNumbers{5});
}

TEST(PanelScrolling, ChoosesWhatToShow)
{
    TPanelWindow window;
    TPanelImage &panel = window.Panel();
    panel.SetColRowCount(2, 2);
    for (const auto &[series, number] : {std::pair(5, 1), {5, 2}, {7, 3}, {9, 4}, {9, 5}})
        window.List.AddNewIsobr(TMadeImage{.NumberSerii = series, .NumberIsobr = number}(window.Study), false,
                                0);
    // Series are named by way of an image in the list: items 0 and 1 share one, item 2 has its
    // own, items 3 and 4 share the last.
    const auto seriesOf = [&](int index) { return window.List.Items(index)->SeriesID(); };

    panel.AssignImageList(window.List, {}, true);
    EXPECT_EQ(Shown(panel), (TNumbers{1, 2, 3, 4}));
    // The series starts at item 3, but five images in four views allow position 1 at most.
    panel.SetVisibleSerii(window.List, seriesOf(3)); // scrolls, as far as it can
    EXPECT_EQ(Shown(panel), (TNumbers{2, 3, 4, 5}));
    // With false as the last argument only the listed series are shown, so image 3 drops out.
    panel.AssignImageList(window.List, {seriesOf(0), seriesOf(4)}, false);
    EXPECT_EQ(Shown(panel), (TNumbers{1, 2, 4, 5}));
    // This series is not in the current filter, so it replaces the filter instead of being
    // scrolled to.
    panel.SetVisibleSerii(window.List, seriesOf(2)); // another one
    EXPECT_EQ(Shown(panel), (TNumbers{3, 0, 0, 0}));
    EXPECT_EQ(panel.ImageSerFilterList(), TNumbers{seriesOf(2)});
    panel.AssignFirstImageInSerii(window.List);
    EXPECT_EQ(Shown(panel), (TNumbers{1, 3, 4, 0}));
    // An empty filter shows all series when the last argument is true and none when it is false.
    panel.AssignImageList(window.List, {}, false);
    EXPECT_EQ(Shown(panel), (TNumbers{0, 0, 0, 0}));

    panel.SetColRowCount(2, 1);
    panel.ImageView(1)->SetActive(true);
    // Item 4 cannot come first, as two views end at position 3. It lands in the second view, and
    // that view must be the active one.
    panel.AssignImageListAll(window.List, 4);
    EXPECT_EQ(Shown(panel), (TNumbers{4, 5}));
    EXPECT_EQ(panel.ActiveImage()->IsobrView()->DataID().NumberIsobr, 5);
    panel.AssignImageListAll(window.List, 0);
    EXPECT_EQ(panel.ActiveImage()->IsobrView()->DataID().NumberIsobr, 1);
}
