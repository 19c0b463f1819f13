/*
 * Runs a series of commands on one image that two panels show at once, and after each checks that
 * the screen is already up to date. Shown() collects the label texts, edit texts and pictures as
 * they stand; ShownAnew() first forces a repaint, a mouse move and a reopening of the measurement
 * window. If both agree, the command has refreshed the display on its own, and if the result
 * differs from the one before, the command has really done something. The commands share one image
 * and run in table order, so each starts from the state its predecessor left.
 */
#include "measure/regions/ismer_list.h"
#include "measure/regions/oblastj.h"
#include "support/dialog_answers.h"
#include "support/input.h"
#include "viewer/frame/status_line.h"
#include "viewer/measuring/ismer_dlg.h"
#include "viewer/tools/fragment_dlg.h"
#include "viewer/viewer_window.h"
#include "viewer/windows/filter_window.h"

#include <QAbstractSpinBox>
#include <QComboBox>
#include <QDialog>
#include <QLineEdit>
#include <QMenu>
#include <QToolButton>

namespace {

// What the user can read and see of one image: in the window "Измерения", in the status line for the
// pixel under the resting mouse, in both panels and in the strip.
struct TShown {
    QStringList Texts;
    std::vector<QImage> Pictures;
    // Compares element by element, so a view or label that appears or vanishes counts as a
    // difference too.
    bool operator==(const TShown &) const = default;
};

class ShownValues : public ViewerWindow {
protected:
    void SetUp() override
    {
        Open(5);
        WaitForImages();
        Area().SetColRowCount(2, 1, 1, 1, aldView);
        // The second panel shows the same image, so a command given in one panel must also reach a
        // view it was not aimed at. Panel 0 is made active afterwards and stays so for the
        // commands.
        Area().ImagePanels()[1]->SetVisibleSerii(Frame().Images(), View().IsobrView()->SeriesID());
        Area().ImagePanels()[1]->ActivateImage(View().IsobrView());
        Area().ImagePanels()[0]->SetActive(true);
        QCoreApplication::processEvents();
        Image = View().IsobrView();
        const auto region = std::make_shared<TOblastj>();
        // A rectangle of 25 by 15 pixels gives the measurement window something to measure. Its
        // sides differ, so a quarter turn changes its outline.
        for (const TPoint point : {TPoint{5, 10}, TPoint{30, 10}, TPoint{30, 25}, TPoint{5, 25}})
            region->ADD(point);
        Image->AddNewOblastj(region);
        MeasurementsOpen().setChecked(true);
    }

    TfrmPanelImageAll &Area() const { return Frame().ImagesPanel(); }
    QAction &MeasurementsOpen() const { return Frame().Actions()[actIsmerOLD]; }
    template <class T>
    T *Find() const
    {
        // Goes through the widgets of the whole application, because the measurement window is a
        // top-level window of its own. Hidden ones are passed over, and null comes back if none is
        // visible; callers use the result unchecked, so the window they want must be open.
        for (QWidget *widget : QApplication::allWidgets())
            if (auto *const found = dynamic_cast<T *>(widget); found && found->isVisible())
                return found;
        return nullptr;
    }

    std::vector<TImageView *> ViewsOfImage() const
    {
        std::vector<TImageView *> views;
        // Thumbnails are found here as well as the large views. Views of other images are left
        // out, since a command on this image need not touch them.
        for (QWidget *widget : Window->findChildren<QWidget *>())
            if (auto *const view = dynamic_cast<TImageView *>(widget);
                view && view->isVisible() && view->IsobrView() == Image)
                views.push_back(view);
        return views;
    }
    TShown Shown() const
    {
        for (int i = 0; i < 3; ++i) // thumbnails are painted, drawn and painted again
            QCoreApplication::processEvents();
        TShown shown;
        for (TImageView *view : ViewsOfImage())
            shown.Pictures.push_back(view->grab().toImage());
        for (const QWidget *window :
             {static_cast<QWidget *>(Find<TfrmIsmerDLG>()), static_cast<QWidget *>(Find<TStatusLine>())}) {
            // The search descends into nested children, so the line edit inside a spin box or an
            // editable combo box is read as well.
            for (const QLabel *label : window->findChildren<QLabel *>())
                shown.Texts += label->text();
            for (const QLineEdit *edit : window->findChildren<QLineEdit *>())
                shown.Texts += edit->text();
        }
        return shown;
    }
    TShown ShownAnew() const
    {
        for (TImageView *view : ViewsOfImage())
            view->RepaintImage();
        // Paints that are due must be over before the mouse move asks for the value under the
        // pointer.
        QCoreApplication::processEvents();
        SendMouse(View(), QEvent::MouseMove, View().rect().center(), Qt::NoButton);
        // Checking an action that is already checked emits nothing, so it has to be unchecked
        // first for the window to open with fresh contents.
        MeasurementsOpen().setChecked(false);
        MeasurementsOpen().setChecked(true);
        return Shown();
    }

    IIsobr Image;
};

void PressButton(QWidget &window, const QString &caption)
{
    // With no button of that caption nothing is clicked and nothing fails here; the check that
    // something has changed catches it later.
    for (auto *const button : window.findChildren<QPushButton *>())
        if (button->text() == caption)
            button->click();
}

} // namespace

TEST_F(ShownValues, FollowEveryCommandThatChangesTheImage)
{
    const int department = Image->Protocol()->ProtocolData().StudyOtdelID;
    // Stored before the calibration menu is asked for, because the "reference" command takes the
    // first entry of that menu.
    DataModule.LexemIMG().SaveLexemImg(department, lgEtalons,
                                       {.LexemText = "линейка", .Float1 = 0.5, .Float2 = 0.25});
    const auto filter = [this](const char *caption) {
        // The filter window is closed again before anything is compared, so the filter's effect
        // has to outlast it.
        Frame().Actions()[actFiltr].setChecked(true);
        PressButton(*Find<TfrmFiltr>(), caption);
        Frame().Actions()[actFiltr].setChecked(false);
    };
    const auto fragment = [this](const char *button) {
        // The dialog is neither shown nor run: its button is clicked directly, and it is destroyed
        // on leaving the function.
        TFragmentDlg dialog(Window, {Image}, Image);
        dialog.findChild<QToolButton *>(button)->click();
    };
    const auto action = [this](TViewerAction id) { Frame().Actions()[id].trigger(); };
    // The order matters. "whole picture" has a fragment to undo and "no gamma" goes back from 5 to
    // 1; run without their predecessors they could leave the screen as it was and fail the last
    // check.
    const struct {
        const char *Name;
        std::function<void()> Do;
    } commands[] = {
        {"reference",
         [&] {
             QMenu &menu = *Frame().Actions()[actCalibration].menu();
             // The menu is never popped up, so the signal that announces its opening is sent by
             // hand before its entries are read.
             Q_EMIT menu.aboutToShow();
             menu.actions().front()->trigger();
         }},
        {"filter", [&] { filter("Сглаж. 1"); }},
        {"another filter", [&] { filter("Диффер. 1"); }},
        {"turn", [&] { Panel().RotateImages90(rtmRight); }},
        {"mirror", [&] { Panel().MirrorImages(mrX); }},
        {"fragment", [&] { fragment("sbtApply"); }},
        {"whole picture", [&] { fragment("sbtIsch"); }},
        {"gamma", [&] { Panel().SetGammaCorr(5); }},
        {"no gamma", [&] { Panel().SetGammaCorr(1); }},
        {"marker",
         [&] {
             // The answer is arranged before the action is triggered, because a modal dialog keeps
             // trigger() from returning until it is closed.
             WhenAsked([](QWidget &dialog) {
                 dialog.findChild<QComboBox *>()->setEditText("очаг");
                 static_cast<QDialog &>(dialog).accept();
             });
             action(actSetMarker);
         }},
        {"negative", [&] { action(actSetNegativPositiv); }},
        {"optimal window", [&] { action(actCalcOptimWL); }},
        {"original", [&] { action(actPrimaryImage); }},
    };
    ASSERT_GE(ViewsOfImage().size(), 2U);
    TShown before = ShownAnew();
    for (const auto &command : commands) {
        SCOPED_TRACE(command.Name);
        command.Do();
        // Declarators are initialised from left to right, so the screen is read before ShownAnew()
        // refreshes it. In the opposite order both would be fresh and the comparison could not
        // fail.
        const TShown shown = Shown(), anew = ShownAnew();
        // Joined into one string so that a failure prints the differing texts.
        EXPECT_EQ(shown.Texts.join('|').toStdString(), anew.Texts.join('|').toStdString());
        EXPECT_TRUE(shown.Pictures == anew.Pictures);
        // Without this a command that does nothing would pass the two comparisons above.
        EXPECT_FALSE(anew == before) << "nothing has changed";
        before = anew;
    }
}
