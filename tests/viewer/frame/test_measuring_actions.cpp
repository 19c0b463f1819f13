/*
 * Drives the measuring commands of a viewer window the way a user does: it chooses actions and
 * menu entries, drags over the image, answers dialogs, and then looks at what the current image
 * holds. Tools belong to an image, so the same drag lands in another list once the panel has
 * scrolled. An answer to a dialog is registered with WhenAsked before the step that opens the
 * dialog. Where the effect may come later, the tests wait with qWaitFor instead of checking at
 * once.
 */
#include "viewer/viewer_window.h"

#include "foundation/controls/numeric_edits.h"
#include "image_model/study/study_item.h"
#include "measure/areas/custom_area.h"
#include "measure/areas/volume_group.h"
#include "measure/measuring_tools/measuring_tool_list.h"
#include "measure/measuring_tools/points_tool.h"
#include "measure/measuring_tools/text_label.h"
#include "measure/overlays/image_overlay.h"
#include "measure/regions/ismer_list.h"
#include "support/dialog_answers.h"
#include "viewer/frame/frame_settings.h"
#include "viewer/measuring/area_params.h"

#include <QLabel>
#include <QMenu>

namespace {

// Opens a study and moves to image 1 before each test, so Image(), Tools() and Area() speak of
// that image until a test scrolls on. They ask the view anew at each call, so a reference taken
// from them still belongs to the old image after scrolling.
class MeasuringActions : public ViewerWindow {
protected:
    void SetUp() override
    {
        Open(5);
        WaitForImages();
        Panel().ScrollImages(1);
    }
    // The settings outlive the window. The destructor also runs when an ASSERT has ended a test
    // early, so what one test chose does not reach the next.
    ~MeasuringActions() override { FrameSettings() = {}; }

    QAction &Action(TViewerAction action) const { return Frame().Actions()[action]; }
    // Compares the whole caption and returns the first match. Without a match it gives nullptr,
    // which the volume test uses to show that an entry is gone.
    static QAction *Item(const QMenu &menu, const QString &caption)
    {
        for (QAction *item : menu.actions())
            if (item->text() == caption)
                return item;
        return nullptr;
    }
    void Choose(TViewerAction action, const QString &kind) const
    {
        Item(*Action(action).menu(), kind)->trigger();
    }
    // Asks which tool a left press would start, without sending the press, so nothing gets drawn.
    // With no tool chosen the answer is 0.
    int ToolID() const
    {
        const QMouseEvent press(QEvent::MouseButtonPress, {}, {}, Qt::LeftButton, Qt::LeftButton, {});
        return Frame().GetMeasuringToolID(&View(), press);
    }

    IIsobr Image() const { return View().IsobrView(); }
    ThxMeasuringToolList &Tools() const { return Image()->MeasuringToolList(); }
    // The index counts within the current image. The cast to a reference throws if the item is not
    // an area, so another kind of tool fails the test instead of being misread.
    TCustomArea &Area(int index = 0) const { return dynamic_cast<TCustomArea &>(Tools().GetItem(index)); }
    // Takes points in the view's coordinates and maps them to the window, because the events are
    // sent to the native window. With equal points it is a plain click, which
    // AnotherChoiceDropsWhatIsHalfDrawn uses to place single points.
    void Drag(QPoint from, QPoint to) const
    {
        QWindow *const window = Window->windowHandle();
        const auto place = [&](QPoint pos) { return View().mapTo(Window, pos); };
        QTest::mousePress(window, Qt::LeftButton, {}, place(from));
        QTest::mouseMove(window, place((from + to) / 2));
        QTest::mouseMove(window, place(to));
        QTest::mouseRelease(window, Qt::LeftButton, {}, place(to));
    }
    void ChooseInToolMenu(ThxCustomMeasuringTool &tool, const QString &caption) const
    {
        Item(*Frame().GetMeasuringToolsPopupMenu(tool), caption)->trigger();
        QCoreApplication::processEvents();
    }
};

} // namespace

TEST_F(MeasuringActions, EachChoiceDrawsItsOwnTool)
{
    EXPECT_EQ(ToolID(), 0);
    const std::pair<TViewerAction, int> plain[] = {{actIsmerLabel, 1},
                                                   {actIsmerLine, 2},
                                                   {actIsmerUgol, 3},
                                                   {actIsmerLabelNew, 4},
                                                   {actIsmerUgol90, 38}};
    for (const auto &[action, id] : plain) {
        Action(action).trigger();
        EXPECT_EQ(ToolID(), id);
    }
    // Here the menu entry decides, not the action alone: actIsmerUgol gave 3 above, and its
    // "Простой угол" gives 20. The last row has to be one of actMeasuringAdditional, since the
    // press after the loop counts on that action being the chosen one.
    const std::tuple<TViewerAction, const char *, int> kinds[] = {
        {actIsmerUgol, "Простой угол", 20},
        {actIsmerOblastj, "эллипс", 6},
        {actIsmerOblastj, "прямоугольник", 33},
        {actIsmerOblastj, "многоугольник", 34},
        {actIsmerOblastj, "круг", 36},
        {actIsmerOblastj, "произвольная", 37},
        {actMeasuringAdditional, "Угол Кобба", 22},
        {actMeasuringAdditional, "Свод стопы", 25},
        {actMeasuringAdditional, "Расчёт индекса Гижицкой", 14}};
    for (const auto &[action, kind, id] : kinds) {
        Choose(action, kind);
        EXPECT_EQ(ToolID(), id) << kind;
        // The tool tip names the chosen kind, so after "круг" it ends with "(круг)".
        EXPECT_TRUE(Action(action).toolTip().endsWith(QStringLiteral("(%1)").arg(kind)));
    }
    Action(actMeasuringAdditional).trigger();
    EXPECT_EQ(ToolID(), 0) << "a second press puts the tool away";
}

TEST_F(MeasuringActions, WhoMeasuresSeesMeasurements)
{
    // Only the text is shown at first. Choosing the line has to add the measurements' flag and
    // keep the text's, hence the exact comparison with both.
    Panel().SetShowInfoMode(imText);
    Action(actIsmerLine).trigger();
    EXPECT_EQ(Panel().ShowInfoMode(), imText | imIsmerVisible);
}

TEST_F(MeasuringActions, CalibrationGivesTheLineTheTypedLength)
{
    Action(actCalibration).trigger();
    // The drag is 100 view pixels long, which is 100 / Zoom image pixels, and 25.5 mm are typed
    // for it. At a zoom of 2 that makes 50 image pixels of 0.51 mm each.
    const double spacing = 25.5 * View().IsobrData()->ImageViewArea.Zoom / 100;
    const auto calibrate = [&](const char *typed, const std::function<void(QWidget &)> &then) {
        // The answer copies what it needs, because it may run after calibrate() has returned. The
        // answer to a following message is registered before accept(), so it is already there when
        // the message comes up.
        WhenAsked([=](QWidget &dialog) {
            dialog.findChild<QLineEdit *>()->setText(typed);
            if (then)
                WhenAsked(then);
            static_cast<QDialog &>(dialog).accept();
        });
        Drag({200, 200}, {300, 200});
    };
    calibrate("25,5", {});
    EXPECT_TRUE(QTest::qWaitFor([&] { return std::abs(Image()->ScaleX() - spacing) < 1e-4; }));

    QString message;
    // Text that is no number brings up a message and leaves the spacing from the first calibration
    // in place.
    calibrate("x", [&](QWidget &dialog) {
        message = dialog.findChild<QLabel *>("Message")->text();
        Click(dialog, "OK");
    });
    EXPECT_TRUE(QTest::qWaitFor([&] { return !message.isEmpty(); }));
    EXPECT_TRUE(message.startsWith("Ошибка ввода данных.")) << message.toStdString();
    EXPECT_NEAR(Image()->ScaleY(), spacing, 1e-4);

    Image()->SetScaleY(spacing / 2); // pixels that are not square stay so
    calibrate("51", {});
    // 51 is twice 25.5, so X becomes twice the first spacing. Y doubles along with it, from
    // spacing / 2 to spacing, although the line drawn is horizontal.
    EXPECT_TRUE(QTest::qWaitFor([&] { return std::abs(Image()->ScaleX() - 2 * spacing) < 1e-4; }));
    EXPECT_NEAR(Image()->ScaleY(), spacing, 1e-4);
}

// Each tool is left after every number of clicks. Nothing of it stays, and the length that is
// typed afterwards is that of the line drawn for it.
TEST_F(MeasuringActions, AnotherChoiceDropsWhatIsHalfDrawn)
{
    using TChoice = std::pair<TViewerAction, QString>;
    // An empty caption means the action itself. The entries of the three menus are read from the
    // window, so a kind added there is tested without a change here.
    std::vector<TChoice> choices{{actIsmerLine, {}}, {actIsmerUgol90, {}}};
    for (const TViewerAction action : {actIsmerUgol, actIsmerOblastj, actMeasuringAdditional})
        for (const QAction *kind : Action(action).menu()->actions())
            choices.emplace_back(action, kind->text());
    // setChecked() leaves an action that is already on as it is, whereas trigger() would be the
    // second press that puts the tool away.
    const auto choose = [this](const TChoice &choice) {
        if (choice.second.isEmpty())
            Action(choice.first).setChecked(true);
        else
            Choose(choice.first, choice.second);
    };
    // Places points 40 pixels apart, with heights that go 150, 180, 210 and back to 150. True
    // means that the new tool stands second, after the finished line, and still waits for more
    // points. A tool that is complete gives false, which ends the loop over clicks for it.
    const auto begin = [&](const TChoice &choice, int clicks) {
        choose(choice);
        for (int i = 0; i < clicks; ++i)
            Drag({150 + 40 * i, 150 + 30 * (i % 3)}, {150 + 40 * i, 150 + 30 * (i % 3)});
        return Tools().Count() == 2 && Tools().GetItem(1).Drawing();
    };

    // This finished line stays first in the list throughout. It is as long as the calibration line
    // below, so after each calibration its label must read the typed length.
    choose({actIsmerLine, {}});
    Drag({200, 500}, {300, 500});
    auto &measured = dynamic_cast<TPointsTool &>(Tools().GetItem(0));
    std::size_t next = 0;
    int halfDrawn = 0;
    for (const TChoice &tool : choices) {
        for (int clicks = 1; clicks <= 8 && begin(tool, clicks); ++clicks) {
            SCOPED_TRACE(tool.second.toStdString() + ", clicks: " + std::to_string(clicks));
            ++halfDrawn;
            // The next choice moves on with each round, so a tool is left for different others in
            // turn. The tool itself is skipped, because choosing it again would not be another
            // choice.
            if (choices[++next % choices.size()] == tool)
                ++next;
            choose(choices[next % choices.size()]);
            EXPECT_EQ(Tools().Count(), 1);

            // The same half-drawn state is made again, this time to be left for calibration. A
            // point that stayed behind would become part of the calibration line and spoil its
            // length.
            ASSERT_TRUE(begin(tool, clicks));
            choose({actCalibration, {}});
            // Each round types a new length, 21 in the first and 22 in the second, so the wait
            // below cannot be satisfied by the label of an earlier round.
            const QString length = QString::number(20 + halfDrawn);
            WhenAsked([length](QWidget &dialog) {
                dialog.findChild<QLineEdit *>()->setText(length);
                static_cast<QDialog &>(dialog).accept();
            });
            Drag({200, 300}, {300, 300});
            const auto text = [&] {
                return measured.GetLabelText(
                    0, {static_cast<float>(Image()->ScaleX()), static_cast<float>(Image()->ScaleY())});
            };
            ASSERT_TRUE(QTest::qWaitFor([&] { return text() == QStringList(length + "мм"); }));
            Tools().Remove(&Tools().GetItem(1));
        }
        // The begin() that returned false may have left a finished tool behind. The next choice
        // needs a list with only the first line in it.
        while (Tools().Count() > 1)
            Tools().Remove(&Tools().GetItem(1));
    }
    // Guards the loops themselves: if begin() failed at once for the tools, hardly anything above
    // would have been checked.
    EXPECT_GT(halfDrawn, 40);
}

TEST_F(MeasuringActions, AreasOnSeveralSlicesMakeOneVolume)
{
    const QMenu &volumes = *Action(actIsmerVolume).menu();
    Choose(actIsmerOblastj, "круг");
    Action(actIsmerVolume).trigger();
    // The circle is drawn on slices 1 to 3 while the volume action is on, so the three areas join
    // one volume of three regions.
    for (int slice = 1; slice <= 3; ++slice) {
        Panel().ScrollImages(slice);
        Drag({300, 300}, {340, 300});
    }
    const auto first = Area().frmCalcVolume();
    ASSERT_TRUE(first);
    EXPECT_EQ(first->RegionCount(), 3);
    // Slice 3 already has its area in volume 1, so another circle there starts volume 2, and the
    // menu moves its mark to it.
    Drag({500, 300}, {520, 300});
    EXPECT_EQ(Area(1).frmCalcVolume()->VolumeID(), 2) << "a second area of the same slice";
    EXPECT_TRUE(Item(volumes, "Объём 2")->isChecked());

    // Volume 1 is made of circles. Although it is chosen and slice 4 is still free, a rectangle
    // does not join it but starts volume 3.
    Item(volumes, "Объём 1")->trigger();
    Panel().ScrollImages(4);
    Choose(actIsmerOblastj, "прямоугольник");
    Drag({300, 300}, {340, 340});
    EXPECT_EQ(Area().frmCalcVolume()->VolumeID(), 3) << "another kind of area";

    // Back on slice 3, Area() is the circle of volume 1. Deleting that volume leaves only the
    // circle of volume 2 here, empties slice 1 as well and takes the entry out of the menu.
    Panel().ScrollImages(3);
    ChooseInToolMenu(Area(), "Удалить объём");
    EXPECT_EQ(Tools().Count(), 1);
    Panel().ScrollImages(1);
    EXPECT_EQ(Tools().Count(), 0);
    EXPECT_EQ(Item(volumes, "Объём 1"), nullptr);

    // The first choice makes volume 4, and the second finds it still empty and keeps it. The area
    // drawn next therefore gets 4 and not 5.
    Item(volumes, "Новый объём")->trigger();
    Item(volumes, "Новый объём")->trigger();
    Drag({300, 300}, {340, 340});
    EXPECT_EQ(Area().frmCalcVolume()->VolumeID(), 4) << "an empty volume is used again";
    // Deleting the only area of volume 4 removes the volume's entry too.
    ChooseInToolMenu(Area(), "Удалить");
    EXPECT_EQ(Item(volumes, "Объём 4"), nullptr);
}

TEST_F(MeasuringActions, AChosenVolumeIsMeasured)
{
    const QMenu &volumes = *Action(actIsmerVolume).menu();
    Choose(actIsmerOblastj, "круг");
    for (const char *const volume : {"Новый объём", "Объём 1"}) {
        // With the action switched off first, it is the entry alone that has to turn volume
        // measuring on, for a new volume as well as for one that exists.
        Action(actIsmerVolume).setChecked(false);
        Item(volumes, volume)->trigger();
        Drag({300, 300}, {340, 300});
        ASSERT_TRUE(Area().frmCalcVolume()) << volume;
        EXPECT_EQ(Area().frmCalcVolume()->VolumeID(), 1) << volume;
        // The second circle needs a slice of its own. On the same slice it would start a volume 2
        // instead of joining volume 1.
        Panel().ScrollImages(2);
    }
}

TEST_F(MeasuringActions, DeletesWhatItIsAskedTo)
{
    Action(actIsmerLine).trigger();
    for (int y = 100; y < 400; y += 100)
        Drag({200, y}, {300, y});
    ASSERT_EQ(Tools().Count(), 3);
    // The address tells the lines apart: once the middle one is gone, the third must stand at
    // index 1.
    const ThxCustomMeasuringTool *last = &Tools().GetItem(2);
    // Drawing may have set the mark already, so it is cleared to show that the deletion sets it.
    Image()->SetModified(false);
    ChooseInToolMenu(Tools().GetItem(1), "Удалить");
    ASSERT_EQ(Tools().Count(), 2);
    EXPECT_EQ(&Tools().GetItem(1), last);
    EXPECT_TRUE(Image()->Modified());

    QMenu *const menu = Frame().GetMeasuringToolsPopupMenu(Tools().GetItem(0));
    // The line has no window of further parameters, so the entry exists but is hidden.
    // TheParametersWindowFollowsItsArea uses it for an area.
    EXPECT_FALSE(Item(*menu, "Дополнительные параметры")->isVisible());
    Action(actDeleteIsmer).trigger();
    EXPECT_EQ(Tools().Count(), 0);
    Item(*menu, "Удалить")->trigger(); // the tool went while the menu was open
}

TEST_F(MeasuringActions, DeletingReachesTheSelectedImagesOfItsOwnWindowAlone)
{
    TfrmAnalisIsobr other(DataModule, raImageViewer);
    // The window lives on the stack, so Qt must not delete it when it closes.
    other.setAttribute(Qt::WA_DeleteOnClose, false);
    other.show();
    ASSERT_TRUE(QTest::qWaitFor([&] { return !other.Frame().IsLoading(); }));
    QCoreApplication::processEvents();
    const auto measure = [](TIsobrList &images) {
        for (const IIsobr &image : images.Images()) {
            image->MeasuringToolList().Add(std::make_unique<ThxMeasuringLabel>());
            image->ADDOverlay(std::make_shared<TkivImageLabel>());
        }
    };
    const auto left = [](TIsobrList &images) {
        int count = 0;
        for (const IIsobr &image : images.Images())
            count += image->MeasuringToolList().Count() + image->OverlayList().Count();
        return count;
    };
    // Both windows get the same measurements and have their images selected. Only the window that
    // the action belongs to can then decide what is deleted.
    for (const auto frame : {&Frame(), &other.Frame()}) {
        measure(frame->Images());
        frame->ImagesPanel().SelectAllImages(true);
    }
    const int count = left(Frame().Images());
    Action(actDeleteIsmer).trigger();
    EXPECT_EQ(left(Frame().Images()), 0);
    EXPECT_EQ(left(other.Frame().Images()), count);
}

TEST_F(MeasuringActions, TheParametersWindowFollowsItsArea)
{
    Choose(actIsmerOblastj, "прямоугольник");
    Drag({200, 200}, {300, 260});
    TCustomArea &area = Area();
    ChooseInToolMenu(area, "Дополнительные параметры");
    // The QPointer becomes null when the window is destroyed, which the last wait of this test
    // depends on.
    QPointer window = dynamic_cast<TfrmAreaAddParams *>(area.frmAreaAddParams);
    ASSERT_TRUE(window);
    const auto shows = [&](const QString &text) {
        const auto edits = window->findChildren<QLineEdit *>();
        return std::ranges::any_of(edits, [&](const QLineEdit *edit) { return edit->text() == text; });
    };
    EXPECT_TRUE(shows(QString::number(area.PixelCount())));

    // Volume grows in proportion to depth, so the expected value follows from the old pair: going
    // from a depth of 10 to 30 would triple it.
    const double volume = area.Volume(), depth = area.Depth();
    auto *const edit = static_cast<TEditReal *>(window->findChild<QAbstractSpinBox *>());
    edit->SetText("30");
    EXPECT_NEAR(area.Volume(), volume * 30 / depth, 1e-6);

    // A spacing of 1 by 1 stands for an image that is not calibrated. After the repaint the window
    // has to drop the typed depth and give the area in pixels.
    Image()->SetScaleX(1);
    Image()->SetScaleY(1);
    Panel().RepaintPanel();
    EXPECT_TRUE(QTest::qWaitFor([&] { return edit->Text() != "30"; }));
    bool inPixels = false;
    for (const QLabel *label : window->findChildren<QLabel *>())
        inPixels |= label->text() == "Площадь, pix²";
    EXPECT_TRUE(inPixels);
    EXPECT_TRUE(shows(QString::number(area.PixelCount())));

    Tools().Clear();
    EXPECT_TRUE(QTest::qWaitFor([&] { return !window; }));
}

TEST_F(MeasuringActions, KnownReferencesCalibrate)
{
    const int department = Image()->Protocol()->ProtocolData().StudyOtdelID;
    // Float1 is the spacing along X and Float2 along Y. They are saved for the department of the
    // image's own study, and the second one lacks its Y.
    for (const auto &[name, y] : {std::pair("Кассета 24", 0.25), {"Снять", 0.0}})
        DataModule.LexemIMG().SaveLexemImg(department, lgEtalons,
                                           {.LexemText = name, .Float1 = 0.5, .Float2 = y});
    QMenu &menu = *Action(actCalibration).menu();
    // Stands in for opening the menu on screen, so that the saved references can be looked up in
    // it.
    Q_EMIT menu.aboutToShow();
    Item(menu, "Кассета 24")->trigger();
    EXPECT_EQ(std::pair(Image()->ScaleX(), Image()->ScaleY()), std::pair(0.5, 0.25));
    Item(menu, "Снять")->trigger(); // a spacing that nobody measured must not look like one
    EXPECT_EQ(std::pair(Image()->ScaleX(), Image()->ScaleY()), std::pair(1.0, 1.0));
}
