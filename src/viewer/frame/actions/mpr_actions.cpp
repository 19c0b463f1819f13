/*
 * Switches the panels into multiplanar reconstruction and back, and saves the reconstructed
 * pictures as images of the study. The checked state of the button drives it: a toggle reaches
 * Switch(), which compares it with FPanels.HasMPR() and then enters the mode or hides it. An entry
 * that is refused or fails unchecks the button, which runs Switch() once more, this time with
 * nothing to do. Saving scrolls the active panel through its positions, clones the picture at each
 * one and puts the panel back where it was.
 */
#include "viewer/frame/actions/mpr_actions.h"

#include "archive/local_images.h"
#include "foundation/application.h"
#include "foundation/work_progress.h"
#include "image_model/study/study_item.h"
#include "platform/errors.h"
#include "viewer/frame/frame_settings.h"
#include "viewer/panels/scroll_bar.h"
#include "viewer/panels/viewing_area.h"

namespace {

// By the numbers of TMPRMode and TPanelTypeMPR.
constexpr const char *Modes[] = {"Среднее значение", "Максимальная интенсивность",
                                 "Минимальная интенсивность"};
constexpr const char *Planes[] = {"MPR Axial", "MPR Sagital", "MPR Coronary"};

// The number of an item is the size of the group before the item joins it, so three captions get
// 0, 1 and 2. The handlers cast these numbers straight to the enums, so the captions must stay in
// the order of the enum values.
QActionGroup *AddChoices(QMenu &menu, std::span<const char *const> captions)
{
    auto *const group = new QActionGroup(&menu);
    for (const char *caption : captions) {
        QAction *item = menu.addAction(caption);
        item->setCheckable(true);
        item->setData(static_cast<int>(group->actions().size()));
        group->addAction(item);
    }
    return group;
}

} // namespace

TMPRActions::TMPRActions(const TViewerActions &actions, TfrmPanelImageAll &panels)
    : QObject(&panels), FActions(actions), FPanels(panels), FModes(AddChoices(ppmMPRMode, Modes))
{
    // Enter() dereferences checkedAction() without a test, so one mode has to be checked from the
    // start; the exclusive group then keeps one checked.
    FModes->actions().front()->setChecked(true);
    ConnectHandler(FModes, &QActionGroup::triggered, this, [this](QAction *item) {
        FPanels.SetMPRMode(static_cast<TMPRMode>(item->data().toInt()));
    });
    FActions[actMPR].setMenu(&ppmMPRMode);
    ConnectHandler(&FActions[actMPR], &QAction::toggled, this, &TMPRActions::Switch);

    QActionGroup *const planes = AddChoices(ppmSelectMPR, Planes);
    ConnectHandler(planes, &QActionGroup::triggered, this, [this](QAction *item) {
        FPanels.SetMPRSlice(static_cast<TPanelTypeMPR>(item->data().toInt()));
    });
    // The active panel can change between two openings, so the mark is set anew each time.
    // setChecked() does not emit triggered, so marking a plane does not set the slice again. If
    // the active panel shows none of the planes, the earlier mark stays.
    ConnectHandler(&ppmSelectMPR, &QMenu::aboutToShow, this, [this, planes] {
        for (const TPanelTypeMPR type : AllPanelTypesMPR)
            if (FPanels.ActivePanel() && FPanels.GetPanelMPR(type) == FPanels.ActivePanel())
                planes->actions()[type]->setChecked(true);
    });
    FActions[actMPRSave].setVisible(false);
    ConnectHandler(&FActions[actMPRSave], &QAction::triggered, this, &TMPRActions::SaveSeries);
}

void TMPRActions::Leave()
{
    // If the button was checked, this emits toggled and so ends in Switch(false); if it was not,
    // nothing happens.
    FActions[actMPR].setChecked(false);
}

void TMPRActions::SwitchViewMode(bool leaving)
{
    FActions[actMPRSave].setVisible(!leaving);
    if (OnSwitchViewMode)
        OnSwitchViewMode(leaving);
}

void TMPRActions::Switch(bool on)
{
    // Leave() after a refused entry arrives here with on false and HasMPR() false, so
    // OnSwitchViewMode is not told a second time.
    if (on == FPanels.HasMPR())
        return;
    if (!on) {
        FPanels.HideMPR();
        SwitchViewMode(true);
        return;
    }
    bool entered = false;
    try {
        entered = Enter();
    } catch (...) {
        // The button must not stay pressed without the mode, so it is released before the error
        // goes on.
        Leave();
        throw;
    }
    if (!entered)
        Leave();
}

// Refuses in silence what has no volume: the button springs back.
bool TMPRActions::Enter()
{
    const IIsobr image = FPanels.ActiveImage() ? FPanels.ActiveImage()->IsobrView() : nullptr;
    // IsLoaded() stands last because it may speak to the user; an image that fails an earlier test
    // never gets that far.
    if (!image || image->Empty() || image->IsKino() || !image->IsGrey16() || !IsLoaded())
        return false;
    const auto mode = static_cast<TMPRMode>(FModes->checkedAction()->data().toInt());
    // From here each way out without the mode, by a refusal or by an exception, has to call
    // SwitchViewMode(true), or the save button would stay visible and the listener would wait for
    // an end.
    SwitchViewMode(false);
    try {
        if (FPanels.ShowMPR(mode, FrameSettings().PanelsMPRConfig))
            return true;
    } catch (...) {
        SwitchViewMode(true);
        throw;
    }
    SwitchViewMode(true);
    return false;
}

void TMPRActions::SaveSeries()
{
    TPanelImage *const panel = FPanels.ActivePanel();
    if (!FPanels.HasMPR() || !panel)
        return;
    // SavePositions() scrolls this same panel, so its position is kept for the way back.
    const int position = panel->ScrollPos();
    std::vector<IIsobr> saved;
    std::exception_ptr error;
    try {
        SavePositions(*panel, saved);
    } catch (const ECancelled &) {
        // The error is held rather than thrown on, so that the position and OnReLoad below are
        // dealt with first. A cancel takes back the images added so far, while after another error
        // they stay in the study.
        error = std::current_exception();
        FPanels.GetIsobrList()->DeleteImages(saved);
        FPanels.ReLoadPanelImageAll();
    } catch (...) {
        error = std::current_exception();
    }
    panel->ScrollImages(position);
    if (FPanels.OnReLoad)
        FPanels.OnReLoad();
    if (error)
        std::rethrow_exception(error);
}

// Each becomes an image of the study.
void TMPRActions::SavePositions(TPanelImage &panel, std::vector<IIsobr> &saved)
{
    // MaxActual() is the last position, not the count: with 9 the loop visits 0 to 9 and saves 10
    // pictures.
    const int count = panel.ScrollBar().MaxActual() + 1;
    TWorkProgress progress("MPR", count);
    for (int i = 0; i < count; ++i) {
        progress.StepOrCancel("Сохранение серии");
        panel.ScrollImages(i);
        const IIsobr copy = panel.ImageView(0)->IsobrView()->CloneIsobr();
        // A negative result means that the list did not take the copy, which is then neither
        // recorded nor written. An accepted one is written to the local store before its image
        // reference is released.
        if (FPanels.GetIsobrList()->AddNewIsobr(copy, false, 0) >= 0) {
            saved.push_back(copy);
            copy->Protocol()->LocalDB().SaveImageTemp(*copy);
            copy->ReleaseImgRef();
            FPanels.LoadNextImage(copy);
        }
    }
}
