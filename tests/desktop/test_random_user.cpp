/*
 * Does random things to the viewer with three patients and checks after each that the images still
 * belong to the right one. Each round notes the images and the patient that are active, picks a
 * step from a table, waits until the window has settled and hands the notes to Check. The longer
 * steps, such as export, print, film and filter, are methods that make checks of their own, mostly
 * by comparing the pixels or the list of images with what was there before. The names of the steps
 * are gathered on the way, so a failure tells how it was reached.
 */
#include "desktop/random_user.h"
#include "viewer/cine/kino_form.h"
#include "viewer/exchange/export_menu.h"
#include "viewer/frame/series_strip/select_serii.h"
#include "viewer/panels/scroll_bar.h"
#include "viewer/print/print_form.h"
#include "viewer/windows/filter_window.h"

#include <QDir>
#include <QPlainTextEdit>
#include <QToolButton>

#include <set>

// A user who does whatever comes to hand. RANDOM_USER_STEPS asks for more steps than a quick run has.

namespace {

// What leaves the window, or is done to its images in another one.
class RandomUser : public RandomUserBase {
protected:
    void Export()
    {
        const std::string patient = ActivePatient();
        if (!ActiveImage() || !Action(actExport).isEnabled())
            return;
        const QList<QMenu *> menus = Frame().findChildren<QMenu *>();
        const auto isExport = [](QMenu *menu) { return dynamic_cast<TExportMenu *>(menu) != nullptr; };
        (*std::ranges::find_if(menus, isExport))->actions().front()->trigger();
        std::set<std::string> exported;
        // The name written in each file must be that of the patient whose pixels are in it. The
        // files are removed, so that the next export finds none of them and can't pass on old
        // ones.
        for (const QFileInfo &file : QDir(Folder.path()).entryInfoList(QDir::Files)) {
            TIsobr image;
            image.LoadFromFileDicom(file.filePath());
            const std::string name = image.GetDicomPatientName().toStdString();
            EXPECT_EQ(name, PatientWithPixelsOf(LookOf(image)));
            exported.insert(name);
            QFile::remove(file.filePath());
        }
        EXPECT_TRUE(exported.contains(patient)) << patient;
    }

    // What the patient's device has sent since then is a second phase.
    void SplitByPhases()
    {
        ShowSeries();
        for (int i = 0; i < 3; ++i)
            if (ActivePatient() == Patients[i]) {
                // The number is above any given so far by the count of images. The height 4 is
                // that of slice 2 already, so the patient gets a second image at the same place,
                // as a second phase has.
                const IIsobr image = Slice(i, 100 + Frame().Images().Count(), 4);
                image->AddImgRef();
                Frame().ImportIsobr(image);
            }
        Frame().ImageListChanged();
        Trigger(actSeriiPhase);
    }

    void Print()
    {
        Trigger(actPrint);
        auto *const form = ShownWindow<TfrmPrintIsobr>();
        if (!form)
            return;
        EXPECT_TRUE(QTest::qWaitForWindowActive(form));
        TPanelImage *source = nullptr;
        // The window has panels for the sheets too; the one with the study's images is known by
        // having no owner.
        for (QWidget *const child : form->findChildren<QWidget *>())
            if (auto *const panel = dynamic_cast<TPanelImage *>(child); panel && !panel->PanelImageOwner())
                source = panel;
        const TImageView &view = *source->ImageView(Any(static_cast<std::size_t>(source->ImageViewCount())));
        QTest::mouseClick(form->windowHandle(), Qt::LeftButton, {}, view.mapTo(form, view.rect().center()));
        std::vector<IIsobr> chosen, placed;
        for (const IIsobrPanelItem &item : source->GetActiveItemList())
            chosen.push_back(item->Isobr);
        // The sheet is emptied first, so that afterwards it holds just the chosen images, and in
        // their order.
        form->Action(paClearAll).trigger();
        form->Action(paMoveToList).trigger();
        const TIsobrListPanel &sheet = form->Sheets().PanelImagePrintCurr()->ActivePanel()->IsobrListPanel();
        for (int i = 0; i < sheet.Count(); ++i)
            placed.push_back(sheet.Items(i)->Isobr);
        EXPECT_EQ(placed, chosen);
        form->close();
    }

    void DrawInFilm()
    {
        ShowSeries();
        if (!ActiveImage())
            return;
        const std::string patient = ActivePatient();
        // The film is made of the selected images, so all of the panel's are taken, and its first
        // picture must still be of the same patient.
        Area().ActivePanel()->SelectAllImages(true);
        Trigger(actKino);
        auto *const kino = ShownWindow<TfrmKino>();
        if (!kino)
            return;
        EXPECT_TRUE(QTest::qWaitForWindowActive(kino));
        Action(actIsmerLine).setChecked(true);
        const TImageView &view = *kino->ImagePanels().front()->ImageView(0);
        const IIsobr film = view.IsobrView();
        EXPECT_EQ(PatientOf(film), patient);
        // The image may have lines from earlier steps, so what counts is that this drag adds
        // exactly one.
        const int lines = film->MeasuringToolList().Count();
        const QPoint from = view.mapTo(kino, view.rect().center());
        QTest::mousePress(kino->windowHandle(), Qt::LeftButton, {}, from);
        QTest::mouseMove(kino->windowHandle(), from + QPoint(40, 20));
        QTest::mouseRelease(kino->windowHandle(), Qt::LeftButton, {}, from + QPoint(40, 20));
        EXPECT_EQ(film->MeasuringToolList().Count(), lines + 1);
        Action(actIsmerLine).setChecked(false);
        // About every second time the picture is saved before the film closes, so that both ways
        // of leaving it come up.
        if (Any(2))
            kino->findChild<QToolButton *>("sbtSaveOne")->click();
        kino->close();
    }

    void Filter()
    {
        ShowSeries();
        if (!Action(actFiltr).isEnabled())
            return;
        Action(actFiltr).setChecked(true);
        // Returns at the first button with the caption, as the click may change the window whose
        // buttons are being gone through.
        const auto press = [](const char *caption) {
            for (auto *const button : ShownWindow<TfrmFiltr>()->findChildren<QPushButton *>())
                if (button->text() == caption)
                    return button->click();
        };
        press("Медиан. 1");
        if (Any(2)) {
            press("Возврат");
            // Taking the filter back must restore the pixels of each image that was noted before
            // the step, not just of the one in view.
            for (const auto &[image, look] : FKnown)
                EXPECT_EQ(LookOf(*image), look);
        }
        // Leaves the filter switched on about half the time, so that later steps meet it too.
        Action(actFiltr).setChecked(Any(2));
    }
};

} // namespace

TEST_P(RandomUser, ChangesWhatIsOnTheScreen)
{
    const auto click = [this](Qt::KeyboardModifiers keys) {
        TImageView &view = AnyView();
        // Looked up before the click, since the click closes the editor and the reason for an
        // inactive panel would be lost.
        const auto editors = Window->findChildren<QPlainTextEdit *>();
        const bool isTyping = std::ranges::any_of(editors, &QWidget::isVisible);
        Click(view, view.rect().center(), keys);
        EXPECT_TRUE(isTyping || view.ParentPanel()->Active()); // the click that ends a text does no more
    };
    constexpr Qt::Key keys[] = {Qt::Key_Down, Qt::Key_Up, Qt::Key_End,    Qt::Key_Home,
                                Qt::Key_Tab,  Qt::Key_1,  Qt::Key_Delete, Qt::Key_PageDown};
    // Each entry is as likely as the others, so an action that is listed twice, like the click,
    // comes twice as often. A step that can't be done at the moment does nothing, and the round is
    // checked all the same.
    const std::pair<const char *, std::function<void()>> steps[] = {
        {"click", [&] { click({}); }},
        {"click again", [&] { click({}); }},
        {"select", [&] { click(Qt::ControlModifier); }},
        {"select by the mark",
         [&] {
             const TImageView &view = AnyView();
             Click(view, view.GetSelectMarkRect().center());
         }},
        {"scroll bar",
         [&] {
             const ThxScrollBar &bar = AnyView().ParentPanel()->ScrollBar();
             // In the middle of the bar's width, at any height, so it may meet an arrow, the
             // slider or the space between.
             Click(bar, {bar.width() / 2, Any(static_cast<std::size_t>(bar.height()))});
         }},
        {"double click",
         [&] {
             const TImageView &view = AnyView();
             DoubleClick(view, view.rect().center());
         }},
        {"key", [&] { Key(keys[Any(std::size(keys))]); }},
        {"panels",
         [&] {
             if (Action(actSetImagesRowCol).isEnabled()) // else it offers other things
                 Area().SetColRowCount(1 + Any(3), 1 + Any(2), 1, 1, aldView);
         }},
        {"views",
         [&] {
             if (Action(actSetImagesRowCol).isEnabled())
                 Area().ActivePanel()->SetColRowCount(1 + Any(2), 1 + Any(2));
         }},
        {"menu",
         [&] {
             const TImageView &view = AnyView();
             QTest::mouseClick(Window->windowHandle(), Qt::RightButton, {},
                               view.mapTo(Window, view.rect().center()));
         }},
        {"hide and show",
         [&] {
             Window->hide();
             // A busy window manager would take the one for the answer to the other.
             EXPECT_TRUE(QTest::qWaitFor([this] { return !Window->windowHandle()->isExposed(); }));
             Window->show();
             EXPECT_TRUE(QTest::qWaitForWindowExposed(Window));
             Window->activateWindow();
             EXPECT_TRUE(QTest::qWaitForWindowActive(Window));
         }},
        {"save", [&] { Trigger(actSave); }},
        {"delete", [&] { Trigger(actDelete); }},
        {"turn", [&] { ChooseFrom(actRotate90); }},
        {"mirror", [&] { ChooseFrom(actMirror); }},
        {"primary image", [&] { Trigger(actPrimaryImage); }},
        {"next series", [&] { Trigger(actSerijaNext); }},
        {"load anew", [&] { Trigger(actRefresh); }},
        {"prior series", [&] { Trigger(actSerijaPrior); }},
        {"next image", [&] { Trigger(actImageNext); }},
        {"synchronous scrolling", [&] { Trigger(actSinchroScroll); }},
        {"3D cursor", [&] { Trigger(act3DCursor); }},
        {"text",
         [&] {
             Trigger(actIsmerLabel);
             click({});
             // Whether an editor opens depends on what was clicked, so it writes only if there is
             // a visible one.
             for (auto *const editor : Window->findChildren<QPlainTextEdit *>())
                 if (editor->isVisible()) {
                     QTest::keyClicks(editor, "text");
                     QTest::keyClick(editor, Any(2) ? Qt::Key_Return : Qt::Key_Escape);
                 }
             // Switched off again, or the clicks of later steps would go on to write texts.
             Action(actIsmerLabel).setChecked(false);
         }},
        {"series strip",
         [&] {
             const auto series = Window->findChildren<TfrmSelectSeriiNew *>();
             std::vector<TPanelImage *> shown;
             // The strip need not be there, which gives an empty list. A panel that is scrolled
             // out of view has an empty visible region and is passed over, since a click at its
             // place would meet something else.
             for (QWidget *child :
                  series.isEmpty() ? QWidgetList() : series.front()->findChildren<QWidget *>())
                 if (auto *const panel = dynamic_cast<TPanelImage *>(child);
                     panel && !panel->visibleRegion().isEmpty())
                     shown.push_back(panel);
             if (!shown.empty())
                 Click(*shown[static_cast<std::size_t>(Any(shown.size()))]->ImageView(0), {5, 5});
         }},
        {"sectors", [&] { Trigger(actSectorViewing); }},
        {"MPR", [&] { Trigger(actMPR); }},
        {"saved planes", [&] { Trigger(actMPRSave); }},
        {"phases", [&] { SplitByPhases(); }},
        {"export", [&] { Export(); }},
        {"print", [&] { Print(); }},
        {"film", [&] { DrawInFilm(); }},
        {"filter", [&] { Filter(); }},
        {"new image", [&] {
             if (!ActiveImage() || !Action(actImport).isEnabled())
                 return;
             const IIsobr copy = ActiveImage()->CloneIsobr();
             // Without a series the copy comes in as a new image and not as one more of the series
             // it was taken from.
             copy->SetSeries(nullptr);
             Frame().AddNewImage(copy, 0);
         }}};
    // A variable that is not set or is no number gives 0, which stands for 60 steps.
    const int wanted = qEnvironmentVariableIntValue("RANDOM_USER_STEPS");
    std::string done;
    // Ends at the first failure, so that the last name in the list is the step that brought it
    // about.
    for (int i = 0; i < (wanted ? wanted : 60) && !HasFailure(); ++i) {
        Window->activateWindow(); // a true click does it
        ASSERT_TRUE(QTest::qWaitForWindowActive(Window)) << done;
        Remember();
        // Taken before the step, because the step may change the selection and the active panel,
        // and Check needs to know whom it was meant for.
        const std::vector<IIsobr> meant = Area().GetListActiveImages()->Images();
        const std::string patient = ActivePatient();
        const auto &[name, step] = steps[Any(std::size(steps))];
        done += done.empty() ? name : std::string(", ") + name;
        step();
        ASSERT_TRUE(QTest::qWaitFor(
            [&] {
                // Settled means no menu, no dialog, no loading, and saving possible again. In the
                // MPR and among sectors the save action may stay disabled, so there the wait
                // doesn't ask for it.
                return !QApplication::activePopupWidget() && !QApplication::activeModalWidget()
                       && !Frame().IsLoading()
                       && (Action(actSave).isEnabled() || Area().HasMPR() || Area().SectorViewing());
            },
            60000))
            << done;
        SCOPED_TRACE(done);
        Check(meant, patient);
    }
}

// The end of the range is left out, so the seeds are 1, 2 and 3.
INSTANTIATE_TEST_SUITE_P(Seeds, RandomUser, testing::Range(1, 4));
