/*
 * Checks with a true mouse and true keys what a click does besides its plain purpose: who has the
 * keys afterwards, which panel is active, which window lies on top, and whether a click that ends
 * a text does anything more. The helpers wait for the X server and the window manager, since a
 * window that is moved or opened is not there at once. The fixture keeps the viewer in the upper
 * left of the screen, the measurements go to its right and the film below it, so that no window
 * takes the clicks of another. The tests then compare scroll positions, counts of drawn items and
 * the active patient.
 */
#include "desktop/real_input.h"
#include "desktop/several_patients.h"
#include "measure/measuring_tools/measuring_tool_list.h"
#include "measure/regions/ismer_list.h"
#include "measure/regions/oblastj.h"
#include "support/dialog_answers.h"
#include "viewer/cine/kino_form.h"
#include "viewer/fluoro/fluorograph_frame.h"
#include "viewer/frame/buttons/slice_thickness_box.h"
#include "viewer/frame/series_strip/series_panel.h"
#include "viewer/measuring/ismer_dlg.h"
#include "viewer/panels/over_text.h"
#include "viewer/panels/scroll_bar.h"
#include "viewer/panels/text_editor.h"
#include "viewer/print/print_form.h"

#include <QGroupBox>
#include <QLineEdit>
#include <QScopeGuard>
#include <QSlider>
#include <QSpinBox>
#include <QSplitter>
#include <QToolButton>

namespace {

using RealInput::WaitFor;

// The first visible one among the owner's descendants, or null. It casts each widget instead of
// asking findChildren for T, which needs classes with Q_OBJECT.
template <class T>
T *Shown(const QWidget &owner)
{
    for (QWidget *widget : owner.findChildren<QWidget *>())
        if (auto *const found = dynamic_cast<T *>(widget); found && found->isVisible())
            return found;
    return nullptr;
}

// The window manager is done with it.
template <class T>
T &Opened(const QWidget &owner)
{
    // Visible is not enough, as keys sent before the window is active would go to another one. It
    // throws because a function that returns a reference can't use ASSERT_TRUE.
    if (!WaitFor([&] { return Shown<T>(owner) && QApplication::activeWindow() == Shown<T>(owner); }))
        throw std::runtime_error("The window doesn't open");
    return *Shown<T>(owner);
}

// Asks the server, which knows what lies above what.
bool IsSeenAt(const QWidget &window, QPoint pos)
{
    return QGuiApplication::topLevelAt(pos) == window.windowHandle();
}

void Place(QWidget &window, QPoint pos, QSize size)
{
    window.resize(size);
    window.move(pos);
    const QPoint end = pos + QPoint(size.width(), size.height());
    ASSERT_TRUE(WaitFor([&] {
        // For a size of 1000 by 540 at (0, 0), the window must be seen at (5, 40), which is below
        // a title bar, and at (995, 535), but not at (1010, 540). The last point fails as long as
        // the window is still wider than asked.
        return IsSeenAt(window, pos + QPoint(5, 40)) && IsSeenAt(window, end - QPoint(5, 5))
               && !IsSeenAt(window, end + QPoint(10, 0));
    }));
}

// Beside the viewer, where it takes none of its clicks.
TfrmIsmerDLG &MeasurementsOf(const QWidget &viewer)
{
    // The dialog must be open already, as the result of Shown is used without a check. 1100 is to
    // the right of the viewer, which ends at about 1000.
    TfrmIsmerDLG &dialog = *Shown<TfrmIsmerDLG>(viewer);
    EXPECT_TRUE(QTest::qWaitForWindowExposed(&dialog, 20'000));
    Place(dialog, {1100, 0}, dialog.size());
    return dialog;
}

// Draws an arrow on the one, types a text, and ends it with an unsteady click on the other.
void WriteAtArrow(TImageView &view, const TImageView &clicked)
{
    RealInput::Drag(view, {100, 200}, {160, 240});
    const TViewTextEditor *const editor = Shown<TViewTextEditor>(view);
    ASSERT_TRUE(editor);
    // The key below goes to the widget with the focus, so it has to wait until the editor has it.
    ASSERT_TRUE(WaitFor([&] { return editor->hasFocus(); }));
    RealInput::Key("a");
    // Press and release are 3 and 2 pixels apart, enough for a tool to take them for a short drag.
    // The callers count the drawn items to see that none came of it.
    RealInput::Drag(clicked, {60, 120}, {63, 122});
    EXPECT_FALSE(Shown<TViewTextEditor>(*view.window()));
}

class Clicks : public SeveralPatients {
protected:
    // Leaves room for the measurements from x = 1100 on and for a film from y = 590 on.
    Clicks() { Place(*Window, {0, 0}, {1000, 540}); }

    TImageView &View(int panel) const { return *Panel(panel).ImageView(0); }

    TfrmPrintIsobr &OpenPrintWindow() const
    {
        Action(actPrint).trigger();
        return Opened<TfrmPrintIsobr>(*Window);
    }
    static TPanelImage &StudyPanel(const TfrmPrintIsobr &form)
    {
        return dynamic_cast<TPanelImage &>(*form.findChild<QSplitter *>()->widget(0));
    }
    static QSpinBox &Rows(const TfrmPrintIsobr &form)
    {
        // The spin boxes have no name to go by, so it takes the second one in the group with this
        // title.
        for (const QGroupBox *group : form.findChildren<QGroupBox *>())
            if (group->title() == "Изображен.")
                return *group->findChildren<QSpinBox *>().at(1);
        throw std::runtime_error("No edit for the rows");
    }

    // Of the second patient's slices, below the viewer.
    TfrmKino &OpenFilm() const
    {
        // Made active without a click, so that the film is of the second patient while the tests
        // click on the first.
        Panel(1).SetActive(true);
        Action(actKino).trigger();
        TfrmKino &kino = Opened<TfrmKino>(*Window);
        // A film that plays would move the slider by itself, and the tests count its steps.
        kino.findChild<QToolButton *>("sbtStop")->click();
        Place(kino, {0, 590}, {800, 370});
        return kino;
    }
    static TImageView &FilmView(const TfrmKino &kino) { return *kino.ImagePanels().front()->ImageView(0); }
};

} // namespace

TEST_F(Clicks, OnACellThatATypedNumberTakesAwayLeaveACellActiveThatIsThere)
{
    TfrmPrintIsobr &form = OpenPrintWindow();
    TPanelImage *const sheet = form.Sheets().PanelImagePrintCurr()->ActivePanel();
    for (TPanelImage *panel : {sheet, &StudyPanel(form)}) {
        panel->SetColRowCount(1, 3);
        RealInput::Click(*panel->ImageView(0));
        RealInput::Click(*Rows(form).findChild<QLineEdit *>());
        Rows(form).selectAll();
        RealInput::Key("2");
        // The edit gives up its number only when it loses the focus, which is by this very click.
        // If that leaves two rows, the clicked cell 2 is gone and cell 0 has to be active; if
        // three rows stay, it is cell 2 itself. Cell 1 is there in both cases and is clicked next.
        RealInput::Click(*panel->ImageView(2));
        // Only a panel with a scroll bar takes the keys, and with that the number.
        ASSERT_EQ(panel->RowCount(), panel->ScrollBar().isVisible() ? 2 : 3);
        ASSERT_EQ(panel->ActiveImage(), panel->ImageView(panel->RowCount() == 2 ? 0 : 2));
        RealInput::Click(*panel->ImageView(1));
        EXPECT_EQ(panel->ActiveImage(), panel->ImageView(1));
    }
}

TEST_F(Clicks, OnASheetLeaveTheKeysWhereTheyWere)
{
    TfrmPrintIsobr &form = OpenPrintWindow();
    const TPanelImage &sheet = *form.Sheets().PanelImagePrintCurr()->ActivePanel();
    const TImageView &cell = *sheet.ImageView(0);
    RealInput::Click(cell);
    // The sheet would scroll if the click had given it the focus, so a position of 0 shows that
    // the keys stayed elsewhere.
    RealInput::Key("Down");
    EXPECT_EQ(sheet.ScrollPos(), 0);

    const int position = sheet.ScrollPos();
    form.Action(paSetLabel).setChecked(true);
    RealInput::Click(cell, cell.rect().center() + QPoint(20, 20));
    ASSERT_TRUE(Shown<TViewTextEditor>(form));
    // Return ends the text, and the Down after it shows who has got the keys back.
    for (const char *key : {"a", "Return", "Down"})
        RealInput::Key(key);
    ASSERT_FALSE(Shown<TViewTextEditor>(form));
    EXPECT_EQ(sheet.ScrollPos(), position) << "after a text";
}

TEST_F(Clicks, ThatDragAnEdgeResizeTheImagesOfASheet)
{
    TPrintSheets &sheets = OpenPrintWindow().Sheets();
    for (const bool isFilm : {false, true}) {
        sheets.SetTarget({isFilm, {"14INX17IN", "BLUE FILM", dpoPortrait}, {10, 10, 10, 10}});
        const QWidget &page = *sheets.PanelImagePrintCurr();
        const QRect whole = page.geometry();
        const auto drag = [&](QPoint from, QPoint by) { RealInput::Drag(page, from, from + by); };
        // Grips the right edge 2 pixels inside the page and pulls it 50 to the left; the other
        // three edges must stay. The width is read anew for each drag, since the edge has moved by
        // then.
        drag({page.width() - 2, 100}, {-50, 0});
        EXPECT_EQ(page.geometry(), whole.adjusted(0, 0, -50, 0)) << isFilm;
        // The corner moves two edges at once, and the 50 pixels from the drag before are still
        // gone.
        drag({2, 2}, {30, 20});
        EXPECT_EQ(page.geometry(), whole.adjusted(30, 20, -50, 0)) << isFilm;
        drag({page.width() - 2, 100}, {500, 0}); // beyond the sheet
        EXPECT_TRUE(page.parentWidget()->rect().contains(page.geometry())) << isFilm;
    }
}

TEST_F(Clicks, OnAFilmLeaveTheKeysToItsSlider)
{
    const TfrmKino &kino = OpenFilm();
    QSlider &position = *kino.findChild<QSlider *>();
    position.setFocus();
    RealInput::Click(FilmView(kino));
    // The slider starts at 0 and has the focus. It gets to 1 only if the click on the film has not
    // taken the keys away, and to 2 below only if they return after a text.
    RealInput::Key("Right");
    EXPECT_EQ(position.value(), 1);

    Action(actIsmerLabelNew).setChecked(true);
    WriteAtArrow(FilmView(kino), FilmView(kino));
    RealInput::Key("Right");
    EXPECT_EQ(position.value(), 2) << "after a text";
}

TEST_F(Clicks, OnAPictureBringTheKeysBackFromAnEdit)
{
    auto *const edit = new QLineEdit(&Frame());
    edit->show();
    RealInput::Click(*edit);
    ASSERT_TRUE(edit->hasFocus());
    RealInput::Click(View(1));
    // Panel 1 scrolls only if the click has taken the focus out of the edit; otherwise the key
    // would end there.
    RealInput::Key("Down");
    EXPECT_EQ(Panel(1).ScrollPos(), 1);
}

TEST_F(Clicks, OnAPictureLeaveItTheKeysBehindARefusedCloseAndARefresh)
{
    RealInput::Click(View(0));
    // The imported slices are not saved yet, so closing asks first, and Cancel keeps the window
    // open.
    WhenAsked([](QWidget &dialog) { ::Click(dialog, "Cancel"); });
    EXPECT_FALSE(Window->close());
    RealInput::Key("Down");
    EXPECT_EQ(Panel(0).ScrollPos(), 1);

    Save();
    Action(actRefresh).trigger();
    ASSERT_TRUE(WaitFor([this] { return !Frame().IsLoading(); }));
    // Three patients with five slices each, all read back from the database, which is why they are
    // saved before the refresh.
    ASSERT_EQ(Frame().Images().Count(), 15);
    // Where the panel stands after loading anew is not taken for granted, only that Down moves it
    // by one.
    const int before = Area().ActivePanel()->ScrollPos();
    RealInput::Key("Down");
    EXPECT_EQ(Area().ActivePanel()->ScrollPos(), before + 1);
}

TEST_F(Clicks, OnALineOfTheMPRTakeTheTypedThicknessAndTheKeys)
{
    Action(actMPR).trigger();
    ASSERT_TRUE(WaitFor([&] { return Shown<TSliceThicknessBox>(*Window); }));
    TSliceThicknessBox &box = *Shown<TSliceThicknessBox>(*Window);
    box.setFocus();
    box.lineEdit()->selectAll();
    RealInput::Key("4");
    // Two things hang on this click: the edit must hand over the typed 4 as it loses the focus,
    // and the focus must go to the images although a line of the MPR lies under the mouse.
    RealInput::Click(View(0)); // where the lines cross
    EXPECT_EQ(Area().SliceMPRThickness(), 4);
    EXPECT_TRUE(Area().hasFocus());
}

TEST_F(Clicks, WhereTheLinesOfTheMPRCrossMeasure)
{
    Action(actMPR).trigger();
    ASSERT_TRUE(WaitFor([this] { return Area().HasMPR(); }));
    // The scroll positions of the planes change when a line is dragged. Equal positions before and
    // after therefore show that the drag drew a measurement and left the lines alone.
    const auto planes = [this] {
        std::vector<int> positions;
        for (const TPanelImage *panel : Area().ImagePanels())
            positions.push_back(panel->ScrollPos());
        return positions;
    };
    const std::vector<int> before = planes();
    TImageView &view = View(0);
    const QPoint middle = view.rect().center();
    Action(actIsmerLine).setChecked(true);
    RealInput::Drag(view, middle, middle + QPoint(50, 30));
    EXPECT_EQ(view.IsobrView()->MeasuringToolList().Count(), 1);
    EXPECT_EQ(planes(), before);

    // The same again with the tool chosen in the measurements dialog, whose lines are kept in a
    // list of their own.
    Action(actIsmerOLD).setChecked(true);
    RealInput::Click(*MeasurementsOf(*Window).findChild<QToolButton *>("sbtIsmerLine"));
    RealInput::Drag(view, middle, middle + QPoint(-50, 30));
    EXPECT_EQ(view.IsobrView()->IsmerLineList().Count(), 1);
    EXPECT_EQ(planes(), before);
}

TEST_F(Clicks, ThatEndTheTextOfAnArrowDoNothingElse)
{
    Action(actIsmerLabelNew).setChecked(true);
    // The text is ended once on the picture it belongs to and once on the other panel, which must
    // not become active by that. The list is emptied first, so that one arrow is expected in both
    // rounds.
    for (const int clicked : {0, 1}) {
        View(0).IsobrView()->MeasuringToolList().Clear();
        WriteAtArrow(View(0), View(clicked));
        EXPECT_EQ(View(0).IsobrView()->MeasuringToolList().Count(), 1);
        EXPECT_EQ(View(1).IsobrView()->MeasuringToolList().Count(), 0);
        ASSERT_EQ(ActivePatient(), Patients[0]);
    }
    RealInput::Key("Down");
    EXPECT_EQ(Panel(0).ScrollPos(), 1);
}

TEST_F(Clicks, ThatEndTheTextOfALabelDoNothingElse)
{
    Action(actIsmerOLD).setChecked(true);
    RealInput::Click(*MeasurementsOf(*Window).findChild<QToolButton *>("sbtSetLabel"));
    WriteAtArrow(View(0), View(1));
    EXPECT_EQ(View(0).IsobrView()->InfoLabelList().Count(), 1);
    EXPECT_EQ(ActivePatient(), Patients[0]);
}

TEST_F(Clicks, ThatEndTheTextOfALabelOnAFluorogramDoNothingElse)
{
    // The frame needs an owner to report to, but nothing here depends on the reports. It is
    // declared before the window and so outlives the frame in it.
    struct TOwner : IFrameFluorographOwner {
        void ActiveProtocolChanged(int, int) override {}
        void GetProtocolPrintData(int, int, const TPatientDataForProtocol &, TProtocolDataPrintImages &,
                                  QByteArray &, bool &) override
        {
        }
    } owner;
    // Both are global, so they are set back for later tests, also when an assertion leaves early.
    // The guard is declared before the window and therefore acts after the frame is gone.
    const auto restore = qScopeGuard([] { ShowImageTimeText = ShowProtocolNumberText = true; });
    QWidget window;
    window.resize(900, 700);
    auto *const frame = new TfrmAnalisImageFlu(&window, *DataModule, {}, owner);
    const IIsobr image = TMadeImage{.Modality = "DX"}(::MakeStudy());
    frame->Images().AddNewIsobr(image, false, 0);
    frame->ImageListChanged();
    window.show();
    ASSERT_TRUE(WaitFor([&] { return QApplication::activeWindow() == &window; }));
    Place(window, {0, 0}, window.size());

    frame->findChild<QAction *>("sbtIsmer")->trigger();
    RealInput::Click(*MeasurementsOf(window).findChild<QToolButton *>("sbtSetLabel"));
    TImageView &view = *frame->ImagesPanel().ActiveImage();
    WriteAtArrow(view, view);
    EXPECT_EQ(image->InfoLabelList().Count(), 1);
}

TEST_F(Clicks, InTheViewerBringTheMeasurementsBackFromAFilm)
{
    const TfrmKino &kino = OpenFilm();
    const auto region = std::make_shared<TOblastj>();
    for (const TPoint point : {TPoint{10, 10}, TPoint{27, 10}, TPoint{27, 29}, TPoint{10, 29}})
        region->ADD(point);
    FilmView(kino).IsobrView()->AddNewOblastj(region);
    Action(actIsmerOLD).setChecked(true);
    const TfrmIsmerDLG &dialog = MeasurementsOf(*Window);
    // The number of points in the region drawn on the film serves as a mark: while a label of the
    // dialog shows it, the measurements are those of the film.
    const auto showsFilm = [&] {
        return std::ranges::any_of(dialog.findChildren<QLabel *>(), [&](const QLabel *label) {
            return label->text() == QString::number(region->CountPointImage());
        });
    };
    // The order counts: OpenFilm leaves panel 1 active, so the first way changes the panel, and
    // the second then clicks the bar of a panel that is active already.
    const std::pair<const char *, std::function<void()>> ways[] = {
        {"another panel's scroll bar", [&] { RealInput::Click(Panel(0).ScrollBar()); }},
        {"the active panel's scroll bar",
         [&] {
             RealInput::Click(Panel(0).ScrollBar(), {5, 100});
         }},
        {"the strip", [&] { RealInput::Click(*Shown<TSeriesPanel>(*Window)->ImagePanel().ImageView(0)); }},
        {"the mark", [&] { RealInput::Click(View(0), View(0).GetSelectMarkRect().center()); }},
        {"the wheel", [&] { RealInput::WheelDown(View(0)); }},
        {"a key", [&] {
             Window->activateWindow();
             ASSERT_TRUE(WaitFor([&] { return QApplication::activeWindow() == Window; }));
             RealInput::Key("Down");
         }}};
    int x = 100; // no double clicks
    for (const auto &[name, way] : ways) {
        // Takes the measurements back to the film before each way, at x = 120, 140 and so on.
        RealInput::Click(FilmView(kino), {x += 20, 100});
        ASSERT_TRUE(showsFilm()) << name;
        Area().ReLoadPanelImageAll(); // as when images arrive: nobody has chosen anything
        ASSERT_TRUE(showsFilm()) << name;
        way();
        EXPECT_EQ(ActivePatient(), Patients[0]) << name;
        EXPECT_FALSE(showsFilm()) << name;
    }
}

TEST_F(Clicks, InTheViewerLeaveTheFilmAboveIt)
{
    TfrmKino &kino = OpenFilm();
    Place(kino, {0, 400}, {850, 450});
    RealInput::Click(View(0), {100, 100});
    EXPECT_EQ(ActivePatient(), Patients[0]);
    ASSERT_TRUE(WaitFor([&] { return QApplication::activeWindow() == Window; }));
    // The viewer reaches down to 540 and the film begins at 400, so this point lies in both. The
    // film must cover it even though the viewer is the active window.
    ASSERT_TRUE(IsSeenAt(kino, {100, 480}));

    kino.showMaximized(); // the window manager may refuse
    // Far outside the 850 by 450 given above, so the film is seen here only if it has really
    // grown.
    EXPECT_TRUE(WaitFor([&] { return IsSeenAt(kino, {1590, 900}); }));
}
