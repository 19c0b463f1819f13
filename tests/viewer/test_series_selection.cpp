/*
 * Checks the dialog that chooses series, first on its own with a study of three series, then
 * through the print window. Choose() prepares the answer, opens the modal dialog and returns its
 * result. The answers work on the dialog's image panel, where each view stands for one series, or
 * press a button by its caption.
 */
#include "support/dialog_answers.h"
#include "viewer/print_window.h"
#include "viewer/viewer_window.h"
#include "viewer/windows/select_series.h"

namespace {

// Of the sample study's three series: a scout, slices and a radiograph.
class SeriesSelection : public ViewerWindow {
protected:
    void SetUp() override
    {
        Open(4);
        WaitForImages();
        for (int i = 0; i < Frame().Images().SeriesList().Count(); ++i)
            Series.push_back(Frame().Images().SeriesList().GetSeriesItem(i)->SeriesID());
    }
    // The answer must be registered before the call, which returns when the dialog is closed. No
    // value means that it was cancelled.
    std::optional<TSeriesChoice> Choose(const std::function<void(QWidget &, TPanelImage &)> &answer)
    {
        WhenAsked([&answer](QWidget &dialog) {
            for (QObject *child : dialog.children())
                if (auto *const panel = dynamic_cast<TPanelImage *>(child))
                    return answer(dialog, *panel);
        });
        return SelectSeriiImages(Frame().Images(), DataModule, Window->pos());
    }

    TImageSerFilterList Series;
};

// Returns at the first button with this caption and fails the test if there is none.
void Press(QWidget &dialog, const QString &caption)
{
    for (auto *const button : dialog.findChildren<QPushButton *>())
        if (button->text() == caption)
            return button->click();
    FAIL() << caption.toStdString();
}

} // namespace

TEST_F(SeriesSelection, GivesTheSelectedSeriesWhereTheActiveOneIsSelected)
{
    ASSERT_EQ(Series.size(), 3U);
    auto choice = Choose([&](QWidget &dialog, TPanelImage &panel) {
        EXPECT_EQ(panel.IsobrListPanel().Count(), 3);
        // Three series need a grid of 2 by 2, with one place left empty.
        EXPECT_EQ(QSize(panel.ColCount(), panel.RowCount()), QSize(2, 2));
        panel.ImageView(0)->SetSelected(true);
        // View 1 stays unselected and must be missing from the filter. The active view 2 is among
        // the selected ones, so the whole selection counts.
        panel.ImageView(2)->SetSelected(true);
        panel.ImageView(2)->SetActive(true);
        Press(dialog, "OK");
    });
    ASSERT_TRUE(choice);
    EXPECT_FALSE(choice->All);
    EXPECT_EQ(choice->Filter, (TImageSerFilterList{Series[0], Series[2]}));

    choice = Choose([&](QWidget &, TPanelImage &panel) {
        panel.ImageView(0)->SetSelected(true);
        QTest::mouseClick(panel.ImageView(1), Qt::LeftButton, {}, {20, 20});
        // A double click accepts the dialog without OK and takes the series beneath it, although
        // view 0 had been selected before.
        QTest::mouseDClick(panel.ImageView(1), Qt::LeftButton, {}, {20, 20});
    });
    ASSERT_TRUE(choice);
    EXPECT_EQ(choice->Filter, TImageSerFilterList{Series[1]});
}

TEST_F(SeriesSelection, TakesAllSeriesOrNone)
{
    const auto all = Choose([](QWidget &dialog, TPanelImage &) { Press(dialog, "Все"); });
    ASSERT_TRUE(all);
    EXPECT_TRUE(all->All);
    // All comes with an empty filter, so a caller has to look at All first and not read the filter
    // as no series.
    EXPECT_TRUE(all->Filter.empty());
    EXPECT_FALSE(Choose([](QWidget &dialog, TPanelImage &) { Press(dialog, "Отмена"); }));
    EXPECT_FALSE(Choose([](QWidget &dialog, TPanelImage &) { dialog.close(); }));
}

TEST_F(PrintWindow, SheetTakesTheChosenSeries)
{
    AddImages(2);
    AddImages(2, {.NumberSerii = 2});
    Open();
    WhenAsked([](QWidget &dialog) {
        for (QObject *child : dialog.children())
            if (auto *const panel = dynamic_cast<TPanelImage *>(child))
                panel->ImageView(1)->SetActive(true);
        Press(dialog, "OK");
    });
    Form->Action(paSelectSerii).trigger();
    // Images 3 and 4 are those of series 2; the other four places of the sheet stay empty.
    EXPECT_EQ(Numbers(0), (std::vector{3, 4, 0, 0, 0, 0}));
}
