/*
 * Drives the measuring dialog of the viewer with simulated mouse and keyboard input, and checks
 * the lines, angles, labels, regions and calibrations that end up on the images. The fixture opens
 * a study, scrolls to an image, sets the zoom and opens the dialog through its action. Tests then
 * press a tool button, click at image pixels converted to canvas positions, and read the figures
 * back from the image. Further tests cover the export table, the region library and sums of film
 * frames, the library and the sums partly without a window.
 */
#include "viewer/viewer_window.h"

#include "foundation/controls/numeric_edits.h"
#include "measure/regions/ismer_lists.h"
#include "platform/files/byte_stream.h"
#include "platform/rounding.h"
#include "support/dialog_answers.h"
#include "support/errors.h"
#include "support/host_database.h"
#include "support/input.h"
#include "viewer/measuring/etalons.h"
#include "viewer/measuring/ismer_dlg.h"
#include "viewer/measuring/kino_sum.h"
#include "viewer/measuring/region_export.h"
#include "viewer/measuring/region_library.h"
#include "viewer/panels/text_editor.h"

#include <QComboBox>
#include <QMenu>
#include <QRadioButton>
#include <QToolButton>

#include <cmath>

namespace {

// For windows of classes that Qt does not tell apart.
template <class T>
T *Find(const QObject &parent)
{
    for (QWidget *child : parent.findChildren<QWidget *>())
        if (auto *const found = dynamic_cast<T *>(child))
            return found;
    return nullptr;
}

class MeasurementDialog : public ViewerWindow {
protected:
    void SetUp() override
    {
        Open(5);
        WaitForImages();
        Panel().ScrollImages(1);
        SetZoom(2);
        Frame().Actions()[actIsmerOLD].setChecked(true);
    }

    TfrmIsmerDLG *Dialog() const { return Find<TfrmIsmerDLG>(Frame()); }
    void Press(const char *button) const { Dialog()->findChild<QToolButton *>(button)->click(); }
    IIsobr Image() const { return View().IsobrView(); }
    void SetZoom(double zoom) const
    {
        // The position is offset as well as the zoom, so that code mixing canvas and image
        // coordinates gives wrong figures. ZoomMode is set along with them to keep the given zoom
        // on repaint.
        TImageViewArea &area = View().IsobrData()->ImageViewArea;
        area.Zoom = zoom;
        area.ImageViewPos = {20, 10};
        area.ZoomMode = zmPrevSet;
        View().RepaintImage();
    }
    QPoint At(QPoint pixel) const { return ImageToCanvas(*View().IsobrPanelItem(), pixel).toPoint(); }

    void Drag(QPoint from, QPoint to) const // arrives as a single move
    {
        SendMouse(View(), QEvent::MouseButtonPress, At(from));
        SendMouse(View(), QEvent::MouseMove, At(to));
        SendMouse(View(), QEvent::MouseButtonRelease, At(to));
    }
    void QuickClick(QPoint pixel) const
    {
        // A fast second press arrives as a double click without a press of its own. The tools must
        // take it as an ordinary point.
        SendMouse(View(), QEvent::MouseButtonDblClick, At(pixel));
        SendMouse(View(), QEvent::MouseButtonRelease, At(pixel));
    }
    void DrawRectangle(QPoint topLeft, QPoint bottomRight) const
    {
        // Sets the corners clockwise: a click, a double click, a click, and a right click that
        // adds the last corner and closes the outline. The second press of the button switches the
        // tool off, so later clicks draw nothing.
        Press("sbtOblPiLine");
        ClickMouse(View(), At(topLeft));
        QuickClick({bottomRight.x(), topLeft.y()});
        ClickMouse(View(), At(bottomRight));
        ClickMouse(View(), At({topLeft.x(), bottomRight.y()}), Qt::RightButton);
        Press("sbtOblPiLine");
    }
    TOblastj &Region(int index = 0) const { return *Image()->OblastjList().Items(index); }
};

QRect BoundsOf(const TOblastj &region)
{
    const TRect bounds = region.Bounds();
    return {bounds.Left, bounds.Top, bounds.Width() - 1, bounds.Height() - 1};
}

} // namespace

TEST_F(MeasurementDialog, HidesNoPatientsNameInAMaximisedWindow)
{
    QAction &open = Frame().Actions()[actIsmerOLD];
    open.setChecked(false);
    // The dialog is closed first and opened again after the resize has been processed, because its
    // place is chosen on opening.
    Window->setGeometry(Window->screen()->availableGeometry());
    QCoreApplication::processEvents();
    open.setChecked(true);
    // The right half of the view's top 80 pixels, where the name stands.
    const QRect name(View().mapToGlobal(QPoint(View().width() / 2, 0)), QSize(View().width() / 2, 80));
    EXPECT_FALSE(Dialog()->frameGeometry().intersects(name));
}

TEST_F(MeasurementDialog, DrawsOnAllSelectedImages)
{
    Panel().SelectDiapasonImages("2/1, 2/2");
    const std::unique_ptr<TIsobrItemList> selected = Panel().GetListActiveImages();
    ASSERT_GT(selected->Count(), 1);

    Press("sbtIsmerLine");
    // The sides are 30 and 40 pixels, so the length is 50 pixels times the scale.
    Drag({10, 10}, {40, 50});
    Drag({10, 10}, {10, 10}); // draws nothing
    Press("sbtIsmerUgol");
    // The middle point is the vertex: one side goes up from it and the other to the right, which
    // makes 90 degrees.
    for (const QPoint pixel : {QPoint(10, 10), QPoint(10, 30), QPoint(30, 30)})
        ClickMouse(View(), At(pixel));
    for (const IIsobr &image : selected->Images()) {
        ASSERT_EQ(image->IsmerLineList().Count(), 1);
        EXPECT_NEAR(image->IsmerLineList().Items(0)->Length(), 50 * image->ScaleX(), 0.5);
        ASSERT_EQ(image->IsmerUgolList().Count(), 1);
        EXPECT_NEAR(image->IsmerUgolList().Items(0)->Ugol(), 90, 0.01);
        EXPECT_TRUE(image->Modified());
    }
    Press("sbtUdalIsmer");
    Press("sbtDeleteIsmerUgol");
    EXPECT_EQ(Image()->IsmerLineList().Count() + Image()->IsmerUgolList().Count(), 0);
}

TEST_F(MeasurementDialog, ShowsTheDensityInsideAnOutline)
{
    SetZoom(1);
    // Covers columns 20 to 29 and rows 10 to 29, so 10 x 20 = 200 pixels. The right and bottom
    // edges do not count, as in the loop below.
    DrawRectangle({20, 10}, {30, 30});
    ASSERT_EQ(Image()->OblastjList().Count(), 1);
    std::int64_t sum = 0;
    for (int y = 10; y < 30; ++y)
        for (int x = 20; x < 30; ++x)
            sum += Image()->GetPixels(x, y);
    EXPECT_EQ(Region().CountPointImage(), 200);
    EXPECT_EQ(Region().PlotnostjSum(), sum);
    QStringList shown;
    for (const QLabel *label : Dialog()->findChildren<QLabel *>())
        shown.append(label->text());
    EXPECT_TRUE(shown.contains("200"));
    EXPECT_TRUE(shown.contains(QString::number(sum)));

    // The right click adds a point as well, which makes two here; an outline needs at least three,
    // so the count stays at 1.
    Press("sbtOblPiLine"); // ended at once: two points are no outline
    ClickMouse(View(), At({5, 5}));
    ClickMouse(View(), At({9, 9}), Qt::RightButton);
    EXPECT_EQ(Image()->OblastjList().Count(), 1);
}

TEST_F(MeasurementDialog, MovesAndCopiesRegions)
{
    DrawRectangle({10, 10}, {20, 20});
    SetZoom(3); // another one than it was drawn at
    const QRect drawn = BoundsOf(Region());
    Press("sbtOblMove");
    Drag({15, 15}, {25, 20});
    // Bounds stay in units of the zoom the region was drawn at. The drag goes 10 and 5 pixels,
    // which at zoom 2 is 20 and 10, although the view is now at 3.
    EXPECT_EQ(BoundsOf(Region()), drawn.translated(20, 10));

    Press("sbtOblCopy");
    ClickMouse(View(), At({25, 20}));
    ASSERT_EQ(Image()->OblastjList().Count(), 2);
    // The copy lies 5 pixels, or 10 units, to the right of and below its source, which itself had
    // moved by 20 and 10.
    EXPECT_EQ(BoundsOf(Region(1)), drawn.translated(30, 20));
    EXPECT_NE(Region(1).Color(), Region(0).Color());

    Press("sbtOblSerkCopy");
    // This point lies in the first region alone; the copy starts at 25, 20.
    ClickMouse(View(), At({21, 16}));
    Drag({40, 0}, {40, 30});
    ASSERT_EQ(Image()->OblastjList().Count(), 3);
    // The centre is at x = 25 and the line at x = 40, so the mirrored centre is at 55. That is 30
    // pixels or 60 units further, plus the 20 of the earlier move.
    EXPECT_EQ(BoundsOf(Region(2)), drawn.translated(2 * (40 - 25) * 2 + 20, 10)); // as far behind the line

    WhenAsked([](QWidget &question) { Click(question, "All"); });
    Press("sbtDeleteObl");
    EXPECT_EQ(Image()->OblastjList().Count(), 0);
}

TEST_F(MeasurementDialog, GivesAnEllipseTheDepthOfItsShorterAxis)
{
    Image()->SetScaleX(0.5);
    Image()->SetScaleY(0.25);
    Press("sbtOblEllipse");
    Drag({10, 30}, {50, 30});
    Drag({30, 10}, {30, 50});
    ASSERT_EQ(Image()->OblastjList().Count(), 1);
    // Both axes are 40 pixels long, but 20 mm along x and 10 mm along y. The shorter one has to be
    // found in millimetres, not pixels.
    EXPECT_DOUBLE_EQ(Region().GlubinaMM(), 10);
    EXPECT_NEAR(Region().PloshSM(), 3.14159 * 10 * 5 / 100, 1e-4);
}

// Looking at a region must not round what it keeps.
TEST_F(MeasurementDialog, ChangesTheDepthOnlyForTheUser)
{
    DrawRectangle({10, 10}, {20, 20});
    Region().SetGlubinaMM(12.3456);
    DrawRectangle({30, 10}, {40, 20});
    auto *const number = Find<TNumericEdit>(*Dialog());
    // Numbers start at 1, so stepping down from the second region selects index 0. Showing its
    // depth must not write a rounded value back.
    number->stepDown();
    EXPECT_EQ(number->Text(), "1");
    EXPECT_DOUBLE_EQ(Region().GlubinaMM(), 12.3456);
    Find<TEditReal>(*Dialog())->SetText("7");
    EXPECT_DOUBLE_EQ(Region().GlubinaMM(), 7);
    // The typed depth goes to the region selected by number, not to the one drawn last.
    EXPECT_DOUBLE_EQ(Region(1).GlubinaMM(), 0);
}

TEST_F(MeasurementDialog, PutsALabelOnTheImageThatItWasDrawnOn)
{
    const IIsobr image = Image();
    Press("sbtSetLabel");
    Drag({10, 10}, {30, 30});
    auto *const editor = Find<TViewTextEditor>(View());
    ASSERT_TRUE(editor);
    TypeText(*editor, "киста");
    // The text has not been confirmed with Enter. Leaving the image must still store it, and on
    // the image held here rather than on the new one.
    Panel().ScrollImages(2);
    ASSERT_NE(Image(), image);
    ASSERT_EQ(image->InfoLabelList().Count(), 1);
    EXPECT_EQ(image->InfoLabelList().Items(0)->FCaption, "киста");
    EXPECT_EQ(Image()->InfoLabelList().Count(), 0);
}

TEST_F(MeasurementDialog, DropsWhatIsBeingDrawnWithItsImage)
{
    Press("sbtOblPiLine");
    ClickMouse(View(), At({10, 10}));
    ClickMouse(View(), At({30, 10}));
    Panel().ScrollImages(2);
    // If the two points had survived the change of image, this third one would have closed an
    // outline.
    ClickMouse(View(), At({30, 30}), Qt::RightButton);
    EXPECT_EQ(Image()->OblastjList().Count(), 0);

    ClickMouse(View(), At({10, 10}));
    delete Window; // with the dialog open and a region begun
}

TEST_F(MeasurementDialog, GivesTheMouseBackToTheViewersTools)
{
    const TViewerActions &actions = Frame().Actions();
    // A viewer tool and a dialog tool cannot both have the mouse, so switching on either one has
    // to release the other. Both directions are tried.
    actions[actIsmerLine].setChecked(true);
    Press("sbtOblProisv");
    EXPECT_FALSE(actions[actIsmerLine].isChecked());
    actions[actIsmerLine].setChecked(true);
    EXPECT_FALSE(Dialog()->findChild<QToolButton *>("sbtOblProisv")->isChecked());
    Dialog()->close();
    // Delivers the pending deletions at once, so that the action is checked after the dialog is
    // really gone.
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    EXPECT_FALSE(actions[actIsmerOLD].isChecked());
}

TEST_F(MeasurementDialog, CalibratesImagesWithAMarkedLength)
{
    Press("sbtSapEtalon");
    auto *const form = Find<TfrmKalibr>(*Dialog());
    ASSERT_TRUE(form);
    form->findChild<QComboBox *>()->setEditText("линейка");
    // 50 mm over 50 pixels gives 1 mm per pixel. The later drag along y has 25 pixels and gives 2.
    Drag({0, 10}, {50, 10}); // 50 mm along x
    Drag({10, 0}, {20, 0});  // no length along y: can be drawn again
    // Nothing is stored until both directions have a length.
    EXPECT_FALSE(DataModule.LexemIMG().GetLexemImg(0, lgEtalons, "линейка"));
    Drag({10, 0}, {10, 25});
    const auto etalon = DataModule.LexemIMG().GetLexemImg(0, lgEtalons, "линейка");
    ASSERT_TRUE(etalon);
    EXPECT_DOUBLE_EQ(*etalon->Float1, 1);
    EXPECT_DOUBLE_EQ(*etalon->Float2, 2);
    EXPECT_FALSE(Find<TfrmKalibr>(*Dialog()));

    DataModule.LexemIMG().SaveLexemImg(0, lgEtalons, {.LexemText = "захват", .Float1 = 0.75});
    DataModule.LexemIMG().SaveLexemImg(0, lgEtalons, {.LexemText = "старый", .Float1 = 0.75, .Float2 = 0});
    // Loads a reference by its name in the menu and returns the resulting scales. Triggering an
    // item from code does not close the menu, so that is done by hand.
    const auto apply = [this](const QString &name) {
        Press("sbtLoadEtalon");
        auto *const menu = qobject_cast<QMenu *>(QApplication::activePopupWidget());
        for (QAction *item : menu->actions())
            if (item->text() == name)
                item->trigger();
        menu->close();
        return std::pair(Image()->ScaleX(), Image()->ScaleY());
    };
    EXPECT_EQ(apply("линейка"), std::pair(1.0, 2.0));
    // Without a second value the first one serves both directions.
    EXPECT_EQ(apply("захват"), std::pair(0.75, 0.75));
    // A second value of zero is not the same as none: both scales become 1 and the 0.75 is not
    // used.
    EXPECT_EQ(apply("старый"), std::pair(1.0, 1.0));
}

// A reference is as long and as high as the device's pixels, however the picture lies.
TEST_F(MeasurementDialog, CalibratesTurnedImages)
{
    const TLexImgData etalon{.LexemText = "", .Float1 = 0.5, .Float2 = 0.8};
    const auto scale = [this] { return std::pair(Image()->ScaleX(), Image()->ScaleY()); };
    Image()->Rotate90(rtmRight);
    ApplyEtalon(*Image(), etalon);
    // After a quarter turn the device's horizontal spacing of 0.5 lies along the picture's y, so
    // the scales are swapped.
    EXPECT_EQ(scale(), std::pair(0.8, 0.5));
    // Made from the scales of the turned picture, the reference must be back in the device's
    // directions, 0.5 and 0.8. Applied after the second turn, it therefore changes nothing.
    const TLexImgData turned = MakeEtalon("", {0.8, 0.5}, *Image());
    Image()->Rotate90(rtmRight);
    EXPECT_EQ(scale(), std::pair(0.5, 0.8));
    ApplyEtalon(*Image(), turned);
    EXPECT_EQ(scale(), std::pair(0.5, 0.8));
}

TEST_F(MeasurementDialog, ThePictureCanTurnAndBeStoredAtEveryZoom)
{
    // Puts into one text what must not depend on how the picture lies: lengths, angles, areas and
    // sums, and the pixel values under both label points. Stored label points are divided by
    // FUvelith, the zoom they were drawn at, to get image pixels.
    const auto figures = [](TIsobr &image) {
        const TInfoLabel &label = *image.InfoLabelList().Items(0);
        const auto pixelAt = [&](TPoint stored) {
            return QString::number(
                image.GetPixels(RoundTo(stored.X / label.FUvelith), RoundTo(stored.Y / label.FUvelith)));
        };
        QStringList texts = {QString::number(image.IsmerLineList().Items(0)->Length(), 'f', 6),
                             QString::number(image.IsmerUgolList().Items(0)->Ugol(), 'f', 6), label.FCaption,
                             pixelAt(label.FT1), pixelAt(label.FT2)};
        for (const auto &region : image.OblastjList())
            texts << QString::number(region->CountPointImage()) << QString::number(region->PlotnostjSum())
                  << QString::number(region->PloshSM(), 'f', 6)
                  << QString::number(region->PerimetrSM(), 'f', 6)
                  << QString::number(region->VolumeSM(), 'f', 6);
        return texts.join(' ').toStdString();
    };
    // Returns the image as it comes back from a round trip through the archive record. For 24 bits
    // the pixels are replaced by the exact ones, so that the sums test the geometry and not the
    // compression.
    const auto stored = [](TIsobr &image) {
        TMemoryStream record;
        image.SaveImageToArhiveStream(record);
        record.SetPosition(0);
        const auto copy = std::make_shared<TIsobr>();
        copy->LoadFromStreamArc(record);
        if (image.BitCount() == 24) // whose values JPEG changes a little
            copy->SetBits(
                TByteBuffer::CopyOf({image.BitsPtr(), static_cast<std::size_t>(image.SizeIsobr())}));
        return copy;
    };
    // Width and height differ, and so do the two scales, so a turn that forgets to swap either of
    // them changes the figures.
    const auto makePicture = [this](int bitCount) { // each pixel has a value of its own
        ASSERT_TRUE(Image()->CreateIsobrBuffer(64, 60, bitCount));
        Image()->SetPixelRepresentation(false);
        for (int y = 0; y < 60; ++y)
            for (int x = 0; x < 64; ++x)
                Image()->SetPixels(x, y, bitCount == 16 ? 64 * y + x - 2000 : y << 18 | x << 9 | (x ^ y));
        // With 16 bits the values run from -2000 to 64 * 59 + 63 - 2000 = 1839. With 24 bits, y, x
        // and their XOR go into separate bytes and stay below 256 each, so no channel spills into
        // the next.
        Image()->SetScaleX(0.5);
        Image()->SetScaleY(0.25);
    };
    constexpr double zooms[] = {0.2, 0.37, 1.0, 1.871, 3.0, 40.0};
    // Each zoom is used twice, first with 16 and then with 24 bits: i = 3 gives 0.37 and 24 bits.
    for (int i = 0; i < 2 * std::ssize(zooms); ++i) {
        const int bitCount = i % 2 ? 24 : 16;
        const double zoom = zooms[i / 2];
        Image()->IsmerLists().Clear();
        makePicture(bitCount);
        SetZoom(zoom);
        Press("sbtSetLabel");
        Drag({12, 20}, {33, 41});
        auto *const editor = Find<TViewTextEditor>(View());
        ASSERT_TRUE(editor) << zoom;
        TypeText(*editor, "киста");
        PressKey(*editor, Qt::Key_Return);
        // The closed editor has to be gone before the next round, where Find would otherwise
        // return it instead of the new one.
        QCoreApplication::sendPostedEvents(editor, QEvent::DeferredDelete);
        Press("sbtIsmerLine");
        Drag({5, 10}, {45, 50});
        Press("sbtIsmerUgol");
        for (const QPoint pixel : {QPoint(10, 10), QPoint(10, 40), QPoint(40, 45)})
            ClickMouse(View(), At(pixel));
        DrawRectangle({10, 10}, {40, 30});
        Press("sbtOblPiLine");
        for (const QPoint pixel : {QPoint(30, 5), QPoint(55, 30), QPoint(30, 55)})
            ClickMouse(View(), At(pixel));
        ClickMouse(View(), At({5, 30}), Qt::RightButton);
        Press("sbtOblEllipse");
        // The first axis is slanted, so the ellipse does not lie parallel to the picture's edges.
        Drag({10, 30}, {50, 40});
        Drag({30, 10}, {30, 30});
        Press("sbtOblEllipse");
        ASSERT_EQ(Image()->OblastjList().Count(), 3) << zoom;
        ASSERT_EQ(Image()->InfoLabelList().Count(), 1) << zoom;
        const std::string drawn = figures(*Image());
        // Three turns and a mirroring, twice over, bring the picture through all eight ways it can
        // lie; the last step returns it to the first one. The figures are compared after each
        // step, directly and after storing.
        for (int step = 0; step < 8; ++step) {
            if (step % 4 == 3)
                Panel().MirrorImages(mrX);
            else
                Panel().RotateImages90(rtmRight);
            EXPECT_EQ(figures(*Image()), drawn) << bitCount << " bits, " << zoom << ", step " << step;
            EXPECT_EQ(figures(*stored(*Image())), drawn)
                << bitCount << " bits, " << zoom << ", step " << step;
        }
    }
}

TEST_F(MeasurementDialog, SizesAreInPixelsWithoutASpacing)
{
    const auto shows = [this](const QString &text) {
        return std::ranges::any_of(Dialog()->findChildren<QLabel *>(),
                                   [&](const QLabel *label) { return label->text() == text; });
    };
    // A scale of zero stands for an unknown spacing.
    Image()->SetScaleX(0);
    SetZoom(1);
    DrawRectangle({10, 10}, {50, 50});
    // The rectangle is 40 pixels wide and high, so its perimeter is 160 and its area 1600.
    EXPECT_TRUE(shows("160") && shows("pix"));
    EXPECT_TRUE(shows("1600") && shows("pix²"));
    EXPECT_FALSE(shows("см") || shows("мм"));
    const QString fileName = Package.filePath("regions.txt");
    ExportRegions(*Panel().GetListActiveImages(), fileName, false);
    QFile table(fileName);
    ASSERT_TRUE(table.open(QIODevice::ReadOnly));
    EXPECT_TRUE(table.readAll().contains("        160 pix      1600 pix2"));
    Image()->SetScaleX(0.5);
    // The scale was set directly on the image, so the dialog is told to read it again.
    Dialog()->ChangeActiveIsobr(Image());
    EXPECT_TRUE(shows("см") && shows("мм"));
}

TEST_F(MeasurementDialog, TakesNewImagesIntoTheStudy)
{
    const int count = Frame().Images().Count();
    const int last = Frame().Images().LastNumberIsobr();
    const auto image = std::make_shared<TIsobr>();
    ASSERT_TRUE(image->CreateIsobrBuffer(8, 8, 8));
    std::fill_n(image->BitsPtr(), image->SizeIsobr(), std::uint8_t{77});
    Frame().AddNewImage(image, NowDateTime());
    EXPECT_EQ(Frame().Images().Count(), count + 1);
    // The number follows the last one in use, which was read before the image was added.
    EXPECT_EQ(image->DataID().NumberIsobr, last + 1);
    EXPECT_EQ(image->Protocol(), Image()->Protocol());
    const TImgRef pixels(*image); // read back from the study's database
    EXPECT_EQ(image->GetPixels(3, 3), 77);
}

TEST_F(MeasurementDialog, ExportsATableOfFixedColumns)
{
    SetZoom(1);
    DrawRectangle({10, 10}, {20, 20});
    Image()->OblastjList().Items(0)->SetGlubinaMM(12.5);
    const QString fileName = Package.filePath("regions.txt");
    const std::unique_ptr<TIsobrItemList> images = Panel().GetListActiveImages();
    ExportRegions(*images, fileName, false);
    // With true the row is appended and the heading is not repeated. That makes a heading, two
    // equal rows and the empty text after the last line break.
    ExportRegions(*images, fileName, true);
    const QString table = QString::fromUtf8(RunProgram("iconv", {"-f", "cp1251", "-t", "utf8", fileName}));
    const QStringList lines = table.split("\r\n");
    ASSERT_EQ(lines.size(), 4); // the last one is empty
    EXPECT_EQ(lines[0].mid(0, 10), "     №карт");
    EXPECT_EQ(lines[0].mid(109, 15), "  плотн. средн.");
    // The columns checked here are 15 characters wide: the pixel count starts at 124 and the depth
    // at 139, which ends the row at 154.
    EXPECT_EQ(lines[1].size(), 154);
    EXPECT_EQ(lines[1].mid(124, 15).trimmed(), "100");
    EXPECT_EQ(lines[1].mid(139, 15).trimmed(), "12.5") << "millimetres";
    EXPECT_EQ(lines[2], lines[1]);
}

TEST(RegionLibrary, KeepsOutlinesInTheHostsDatabase)
{
    THostDatabase host("alter sequence GET_ID_DGN_LEX_IMG restart with 100;");
    const auto region = std::make_shared<TOblastj>(toPieLine, 2.0);
    for (const TPoint point : {TPoint{10, 10}, TPoint{50, 10}, TPoint{50, 70}})
        region->ADD(point);
    {
        TLexemImages lexems(&host.Connection);
        TfrmOblIsobr form(lexems, 7, region);
        // The spaces around the name must not be stored; the query and the second form look for it
        // without them.
        form.findChild<QComboBox *>()->setEditText(" печень ");
        form.findChildren<QPushButton *>().front()->click();
        EXPECT_EQ(form.result(), QDialog::Accepted);
        // An entry without an outline, for the last check of the test.
        lexems.SaveLexemImg(7, lgRegions, {.LexemText = "пусто"});
    }
    EXPECT_EQ(
        host.RunSQL("select LEXEM_GROUP, octet_length(BLOB_DATA) from DGN_LEX_IMG where LEXEM_TEXT='печень';")
            .toStdString(),
        "49 69");
    TLexemImages restarted(&host.Connection);
    // Without a region the form is used to choose one: the name typed decides what Oblastj
    // returns.
    TfrmOblIsobr form(restarted, 7);
    auto *const names = form.findChild<QComboBox *>();
    names->setEditText("печень");
    ASSERT_TRUE(form.Oblastj());
    EXPECT_EQ(form.Oblastj()->Data(), region->Data());
    EXPECT_EQ(form.Oblastj()->Uvelith(), 2);
    names->setEditText("пусто"); // nothing of the one before is left
    EXPECT_FALSE(form.Oblastj());
}

// Its depth was that of another image's pixels, unless the user has typed it.
TEST_F(MeasurementDialog, AnEllipseOfTheLibraryIsAsDeepAsItIsNarrowHere)
{
    const int department = Image()->Protocol()->ProtocolData().StudyOtdelID;
    TIsobr coarse;
    coarse.CreateIsobrBuffer(64, 64, 8);
    coarse.SetScaleX(2);
    coarse.SetScaleY(2);
    for (const double typed : {0, 7}) {
        const auto ellipse = std::make_shared<TOblastj>(1, TColor{255}, TOblastjAxis{{10, 20}, {50, 20}},
                                                        TOblastjAxis{{30, 10}, {30, 30}}, typed);
        // The ellipse joins the coarse image first, because its own depth depends on that image's
        // scale. There the shorter axis is 20 x 2 = 40 mm.
        coarse.AddNewOblastj(ellipse);
        if (typed == 0)
            ellipse->TakeOwnDepth();
        TfrmOblIsobr form(DataModule.LexemIMG(), department, ellipse);
        form.findChild<QComboBox *>()->setEditText("почка");
        form.findChildren<QPushButton *>().front()->click();
        // Answers the library that the next button opens. The second round stores under the same
        // name, so the ellipse loaded is the one with the typed depth.
        WhenAsked([](QWidget &library) { library.findChildren<QPushButton *>().front()->click(); });
        Press("sbtLoadObl");
        const TOblastj &placed = Region(Image()->OblastjList().Count() - 1);
        // A depth that came from the axis is worked out again with the scale of this image, while
        // the typed 7 stays as it is.
        EXPECT_NEAR(placed.GlubinaMM(), typed == 0 ? 20 * Image()->ScaleX() : typed, 1e-9);
    }
}

TEST(KinoSum, IsExactOrRefused)
{
    const auto film = [](int bits, const std::vector<int> &values) {
        TIsobrItemList frames;
        for (const int value : values) {
            const auto frame = std::make_shared<TIsobr>();
            frame->CreateIsobrBuffer(5, 4, bits);
            // Pixel i has the frame's value plus i, so the one at column 3, row 1 has i = 8.
            for (int i = 0; i < 20; ++i)
                frame->SetPixels(i % 5, i / 5, value + i);
            frames.Add(frame);
        }
        const auto cine = std::make_shared<TIsobr>();
        cine->CreateImageKinoFromImageList(frames);
        cine->SetWindowWidth(60);
        cine->SetWindowCenter(30);
        cine->SetModified(false);
        return cine;
    };
    // Two frames fit and three do not. With 8 bits the largest sums are 100 + 110 + 38 = 248 and
    // over 300, against a limit of 255. With 16 bits they are 50038, which needs the unsigned
    // range, and 67057, against 65535.
    for (const auto &[bits, values] :
         {std::pair(8, std::vector{100, 110, 90}), {16, {30'000, 20'000, 17'000}}}) {
        const IIsobr cine = film(bits, values);
        const TImgRef pixels(*cine);
        SumKinoFrames(*cine, 0, 1);
        EXPECT_EQ(cine->GetPixels(3, 1), values[0] + values[1] + 2 * 8);
        EXPECT_TRUE(cine->SummaKadrKino());
        // Frames are counted from 0 in the call and from 1 in the message. A refusal leaves the
        // earlier sum in place, as the next check shows.
        EXPECT_EQ(ErrorOf([&] { SumKinoFrames(*cine, 0, 2); }),
                  "Сумма кадров 1-3 не помещается в изображение. Наибольший диапазон: 1-2.");
        EXPECT_EQ(cine->GetPixels(3, 1), values[0] + values[1] + 2 * 8);

        // The window of the sum stays with the sum.
        TMemoryStream record;
        cine->SaveImageToArhiveStream(record);
        record.SetPosition(0);
        const QTemporaryDir folder;
        TIsobr stored;
        stored.LoadKinoFromArhivStream(record, folder.filePath("film"));
        // The record is written while the sum is shown, yet it has the window of the frames.
        EXPECT_EQ(stored.WindowWidth(), 60);
        EXPECT_NE(cine->WindowWidth(), 60);
        // Going to a single frame ends the sum and brings back the frames' window. Summing and
        // returning must not mark the film as modified; film() cleared that mark after setting the
        // window.
        cine->MoveImageFrameFromKino(2);
        EXPECT_EQ(cine->GetPixels(3, 1), values[2] + 8);
        EXPECT_EQ(cine->WindowWidth(), 60);
        EXPECT_FALSE(cine->SummaKadrKino());
        EXPECT_FALSE(cine->Modified());
    }
}
