/*
 * Checks that the active panel stays the one the user chose, whatever takes the focus for a while,
 * and that the keys and commands go on to be for it. The main test runs a table of disturbances in
 * one window, and after each looks at the patient, the active marks and the scroll positions. Two
 * smaller tests cover a choice made by a scroll bar and images that are selected behind an
 * enlarged one.
 */
#include "desktop/several_patients.h"
#include "support/dialog_answers.h"
#include "viewer/panels/scroll_bar.h"

#include <QLabel>
#include <QMenu>

namespace {

class ActivePanel : public SeveralPatients {
protected:
    void OpenAndCloseMenu() const
    {
        QMenu menu;
        menu.addAction("Команда");
        menu.popup(Window->mapToGlobal(QPoint(50, 50)));
        ASSERT_TRUE(QTest::qWaitForWindowExposed(&menu));
        QTest::keyClick(&menu, Qt::Key_Escape);
        ASSERT_TRUE(QTest::qWaitFor([&] { return !QApplication::activePopupWidget(); }));
    }
    // Return ends the text as a label and Escape gives it up. The keys go to whatever has the
    // focus after the click, so the editor must have taken it by then.
    void WriteLabel(Qt::Key lastKey) const
    {
        Action(actIsmerLabel).setChecked(true);
        Click(*Panel(1).ImageView(0), {100, 100});
        QTest::keyClicks(QApplication::focusWidget(), "text");
        QTest::keyClick(QApplication::focusWidget(), lastKey);
        Action(actIsmerLabel).setChecked(false);
    }
};

} // namespace

TEST_F(ActivePanel, StaysWhateverHappensToTheFocus)
{
    TImageView &right = *Panel(1).ImageView(0);
    // The steps share one window and their order counts: the second save has nothing to save
    // because the first has just done it.
    const std::pair<const char *, std::function<void()>> steps[] = {
        {"saving", [&] { Save(); }},
        {"saving nothing", [&] { Save(); }},
        {"a label", [&] { WriteLabel(Qt::Key_Return); }},
        {"no label", [&] { WriteLabel(Qt::Key_Escape); }},
        {"Tab", [&] { Key(Qt::Key_Tab); }},
        {"a menu", [&] { OpenAndCloseMenu(); }},
        {"another window",
         [&] {
             Window->hide();
             Window->show();
             Window->activateWindow();
             ASSERT_TRUE(QTest::qWaitForWindowActive(Window));
         }},
        {"sectors and a menu",
         [&] {
             Action(actSectorViewing).trigger();
             OpenAndCloseMenu();
             EXPECT_TRUE(Area().ActivePanel()->isVisible());
             Key(Qt::Key_Down);
             Action(actSectorViewing).trigger();
         }},
        {"an enlarged image and a new one", [&] {
             DoubleClick(right, {200, 200});
             // Enlarging leaves one panel, so the image that was in panel 1 is now in panel 0,
             // where the second double click has to go to bring the two panels back.
             ASSERT_EQ(Area().ImagePanels().size(), 1U);
             const IIsobr copy = Area().ActiveImage()->IsobrView()->CloneIsobr();
             copy->SetSeries(nullptr);
             Frame().AddNewImage(copy, 0);
             EXPECT_TRUE(Area().ActivePanel()->isVisible());
             DoubleClick(*Panel(0).ImageView(0), {200, 200});
         }}};
    for (const auto &[name, step] : steps) {
        Click(right, {200, 200});
        ASSERT_EQ(ActivePatient(), Patients[1]);
        // Read before the step, as the panel need not be at its start. Down must then move it by
        // exactly one, and Up takes it back for the next round, while panel 0 stays at 0
        // throughout.
        const int position = Panel(1).ScrollPos();
        step();
        QCoreApplication::processEvents();
        EXPECT_EQ(ActivePatient(), Patients[1]) << name;
        EXPECT_TRUE(Panel(1).Active() && !Panel(0).Active()) << name;
        EXPECT_EQ(Panel(1).ScrollPos(), position) << name;
        Key(Qt::Key_Down); // the keys go on to be for this panel
        EXPECT_EQ(Panel(1).ScrollPos(), position + 1) << name;
        Key(Qt::Key_Up);
        EXPECT_EQ(Panel(0).ScrollPos(), 0) << name;
    }
}

TEST_F(ActivePanel, IsThatOfTheScrollBarThatIsClicked)
{
    Click(Panel(1).ScrollBar(), Panel(1).ScrollBar().rect().center());
    EXPECT_EQ(ActivePatient(), Patients[1]);
    QString question;
    // Set up before the action is triggered, since the question is asked and answered within the
    // trigger. Cancel keeps the images.
    WhenTold([&](QWidget &dialog) {
        question = dialog.findChild<QLabel *>("Message")->text();
        ::Click(dialog, "Cancel");
    });
    Action(actDelete).trigger();
    EXPECT_TRUE(question.endsWith("Пациент: Сидоров Пётр")) << question.toStdString();
}

TEST_F(ActivePanel, EnlargedLeavesSelectedImagesBehindItAlone)
{
    Action(actMPR).trigger();
    ASSERT_TRUE(Area().HasMPR());
    for (const TPanelImage *panel : Area().ImagePanels())
        panel->ImageView(0)->SetSelected(true);
    // One selected image in each of the three planes makes three. Once a plane is enlarged, a
    // command may reach only its own image, though the other two are still selected.
    EXPECT_EQ(Area().GetListActiveImages()->Images().size(), 3U);
    DoubleClick(*Panel(0).ImageView(0), {50, 50});
    EXPECT_EQ(Area().GetListActiveImages()->Images(), std::vector{Panel(0).ImageView(0)->IsobrView()});
}
