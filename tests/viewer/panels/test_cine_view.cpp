/*
 * Tests how an image with several frames is stepped by wheel, mouse drag and its own frame bar.
 * MakeCine joins generated images into a film whose grey tells the frame, while AddStoredFilm
 * brings a real film through the archive form, in which it stays packed until a frame is needed.
 * With a packed film the tests watch when it is unpacked: on releasing the bar, not while it is
 * held, and not if another image has taken the view meanwhile.
 */
#include "viewer/panel_window.h"

#include "platform/files/byte_stream.h"
#include "support/programs.h"

#include <QTemporaryDir>

#include <gtest/gtest.h>

namespace {

IIsobr MakeCine(const IProtocolItem &study, int frames)
{
    TIsobrItemList images;
    // Frame i is filled with i * 40 - 160. The window of 400 around 40 set below spans -160 to
    // 240, so frame 0 is black and each further frame is about 25 grey levels brighter.
    for (int i = 0; i < frames; ++i)
        images.Add(TMadeImage{.Value = [i](int, int) { return i * 40 - 160; }}(study));
    const auto cine = std::make_shared<TIsobr>();
    cine->SetProtocol(study);
    cine->CreateImageKinoFromImageList(images);
    cine->SetWindowWidth(400);
    cine->SetWindowCenter(40);
    return cine;
}

} // namespace

TEST(CineView, TheWheelAndBothButtonsStepItsFrames)
{
    TPanelWindow window(1, {400, 300}, {.ShowInfoMode = 0});
    window.Panel().SetColRowCount(1, 1);
    const IIsobr cine = MakeCine(window.Study, 10);
    window.List.AddNewIsobr(cine, false, 0);
    window.Panel().AddIsobrSortSetIndex(cine);
    TImageView &view = window.View();
    const auto middleGrey = [&] { return qGray(view.grab().toImage().pixel(view.GetViewRect().center())); };

    // The picture keeps clear of the bar for the frames.
    EXPECT_LT(view.GetViewRect().width(), view.width());
    const TImagingParams params = view.ImagingParams();
    // The bar narrows the space for the picture, not the part of the frame that is shown: the full
    // 64 columns remain.
    EXPECT_FLOAT_EQ(params.ImageSourceRect.Width(), 64);
    EXPECT_EQ(middleGrey(), 0);

    // The right button stays down during the wheel steps. Its release would otherwise ask for a
    // menu, which must not happen after it has been used for stepping.
    window.Press(view, {50, 50}, Qt::RightButton);
    const int changes = window.ImageChanges;
    EXPECT_TRUE(view.MouseWheel(-1));
    EXPECT_GT(window.ImageChanges, changes) << "the form shows the value under the mouse";
    EXPECT_TRUE(view.MouseWheel(-1));
    // Two steps forward and one back end at frame 1. Its value of -120 lies 40 above the lower end
    // of 400, which is a tenth of 255 and so about 25.
    EXPECT_TRUE(view.MouseWheel(1));
    window.Release(view, {50, 50}, Qt::RightButton);
    EXPECT_EQ(window.SelectMenus, 0);
    EXPECT_EQ(cine->KinoCurrentFrame(), 1);
    EXPECT_NEAR(middleGrey(), 25, 2);

    window.Press(view, {50, 50}, Qt::LeftButton);
    window.Press(view, {50, 50}, Qt::RightButton);
    // Built by hand to carry both buttons and Shift. Three pixels down from y = 50 advance three
    // frames, from 1 to 4.
    QMouseEvent move(QEvent::MouseMove, QPointF(50, 53), view.mapToGlobal(QPointF(50, 53)), Qt::NoButton,
                     Qt::LeftButton | Qt::RightButton, Qt::ShiftModifier);
    QApplication::sendEvent(&view, &move);
    EXPECT_EQ(cine->KinoCurrentFrame(), 4);
    window.Release(view, {50, 53}, Qt::LeftButton);
    window.Release(view, {50, 53}, Qt::RightButton);

    // A single image has no frames to step: the picture takes the full width again, and the view
    // reports the wheel as not handled.
    window.Load({.NumberSerii = 1});
    window.Panel().ScrollImages(0);
    EXPECT_EQ(view.GetViewRect().width(), view.width());
    EXPECT_FALSE(view.MouseWheel(-1));
}

namespace {

IIsobr AddStoredFilm(TPanelWindow &window)
{
    // Exists just for this function. The film has been read and written to the record in memory
    // before the folder is deleted.
    const QTemporaryDir folder;
    RunProgram("ffmpeg", {"-v", "error", "-f", "lavfi", "-i", "testsrc=size=64x64:rate=10", "-frames:v", "40",
                          "-c:v", "mjpeg", folder.filePath("film.avi")});
    TIsobr film;
    film.LoadFromFile(folder.filePath("film.avi"));
    TMemoryStream record;
    film.SaveImageToArhiveStream(record);
    // Writing leaves the position at the end, and reading has to start at the beginning.
    record.SetPosition(0);
    const auto stored = std::make_shared<TIsobr>();
    // Reading the film back from its archive form is what leaves it packed; the one loaded from
    // the file would not serve here.
    stored->LoadFromStreamArc(record);
    stored->SetProtocol(window.Study);
    window.List.AddNewIsobr(stored, false, 0);
    window.Panel().AddIsobrSortSetIndex(stored);
    return stored;
}

} // namespace

// Unpacking it can take seconds, behind a progress window that would swallow the release.
TEST(CineView, AStoredFilmTurnsWhenTheButtonIsReleased)
{
    TPanelWindow window(1, {400, 300}, {.ShowInfoMode = 0});
    window.Panel().SetColRowCount(1, 1);
    const IIsobr stored = AddStoredFilm(window);
    TImageView &view = window.View();
    auto &bar = *view.findChild<ThxScrollBar *>();

    window.Press(bar, {5, bar.height() - 3}, Qt::LeftButton); // its arrow
    EXPECT_EQ(bar.Position(), 1);
    // The bar has moved at once, but the film must stay packed and on frame 0 for as long as the
    // button is held, even if the view is repainted.
    QTest::qWait(100);
    EXPECT_EQ(stored->KinoCurrentFrame(), 0);
    EXPECT_TRUE(stored->IsKinoPacked());
    view.RepaintImage(); // as when other images arrive
    window.Release(bar, {5, bar.height() - 3}, Qt::LeftButton);
    EXPECT_TRUE(QTest::qWaitFor([&] { return stored->KinoCurrentFrame() > 0; }));
    // Compared with the bar and not with 1, so the check holds wherever the bar stands on release.
    EXPECT_EQ(stored->KinoCurrentFrame(), bar.Position());
    EXPECT_FALSE(stored->IsKinoPacked());

    // From here it follows the mouse.
    window.Press(bar, {5, bar.height() / 4}, Qt::LeftButton);
    EXPECT_EQ(stored->KinoCurrentFrame(), bar.Position());
    window.Release(bar, {5, bar.height() / 4}, Qt::LeftButton);
}

TEST(CineView, AHeldFrameBarTurnsNoOtherImage)
{
    TPanelWindow window(1, {400, 300}, {.ShowInfoMode = 0});
    window.Panel().SetColRowCount(1, 1);
    const IIsobr film = AddStoredFilm(window), still = window.Load({.NumberSerii = 9});
    auto &bar = *window.View().findChild<ThxScrollBar *>();
    window.Press(bar, {5, bar.height() - 3}, Qt::LeftButton);
    // The view changes to another image while the button is still down on the bar, so the release
    // comes when the film is no longer shown.
    window.Panel().ScrollToImage(still);
    ASSERT_EQ(window.View().IsobrView(), still);
    // Taken after the scrolling, which may report changes of its own; from here on the release
    // must add none.
    const int changes = window.ImageChanges;
    window.Release(bar, {5, bar.height() - 3}, Qt::LeftButton);
    QTest::qWait(100);
    EXPECT_EQ(window.ImageChanges, changes);
    EXPECT_EQ(still->KinoCurrentFrame(), 0);
    // Still packed: the late release has not started the unpacking either.
    EXPECT_TRUE(film->IsKinoPacked());
}
