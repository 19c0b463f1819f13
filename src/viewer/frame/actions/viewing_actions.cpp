/*
 * Ties the viewer's layout, linking, sector and image actions to the panels, and decides when
 * these actions are disabled. The constructor does the wiring; afterwards control arrives from the
 * actions' signals and from the public calls for a new active image or a view mode. The checked
 * state of an action doubles as the state of its mode, so code here leaves a mode by unchecking
 * the action and lets the toggled handler do the rest. Disabling passes one of two reasons,
 * drNoImage or drViewMode, according to which event caused it.
 */
#include "viewer/frame/actions/viewing_actions.h"

#include "foundation/application.h"
#include "foundation/theme.h"
#include "foundation/wait_cursor.h"
#include "viewer/frame/frame_settings.h"
#include "viewer/panels/viewing_area.h"
#include "viewer/windows/images_layout.h"
#include "viewer/windows/select_mpr_mode.h"

#include <array>
#include <utility>

namespace {

// Besides what every view mode disables.
constexpr std::array SectorDisables = {actPrimaryImage, actMPR, actShowProtez, actImagesMerge,
                                       actSelectAreaHighDensity};

void SetIcon(QAction &action, const char *name)
{
    action.setIcon(ThemeIcon(name));
}

} // namespace

TViewingActions::TViewingActions(TViewerActions &actions, TfrmPanelImageAll &panels)
    : QObject(&panels), FActions(actions), FPanels(panels)
{
    ConnectHandler(&FActions[actSetPanelsRowCol], &QAction::triggered, this,
                   &TViewingActions::SetPanelsRowCol);
    ConnectHandler(&FActions[actSetImagesRowCol], &QAction::triggered, this,
                   &TViewingActions::SetImagesRowCol);
    // Bound to triggered, which setChecked does not emit, so the handler can correct the checked
    // state itself without being entered again.
    ConnectHandler(&FActions[actSinchroScroll], &QAction::triggered, this, &TViewingActions::SinchroScroll);
    // Bound to toggled, so that unchecking from code, as LeaveViewModes does, runs the same
    // handler as a press.
    ConnectHandler(&FActions[actSectorViewing], &QAction::toggled, this, &TViewingActions::SectorViewing);
    ConnectHandler(&FActions[act3DCursor], &QAction::toggled, this, [this](bool on) {
        if (on)
            FPanels.Show3DCursor();
        else
            FPanels.Hide3DCursor();
    });
    ConnectHandler(&FActions[actSliceLine], &QAction::toggled, this, [this](bool on) {
        const TImageView *const view = FPanels.ActiveImage();
        // Null switches the lines off, both when the action is unchecked and when no image is
        // active.
        FPanels.SetShowSliceLine(on && view ? view->IsobrView() : nullptr);
    });
    CreateSectorMenu();

    CreateMenu(ppmRotate90, actRotate90,
               {{"вправо", [](TPanelImage &panel) { panel.RotateImages90(rtmRight); }},
                {"влево", [](TPanelImage &panel) { panel.RotateImages90(rtmLeft); }}});
    CreateMenu(ppmMirror, actMirror,
               {{"по горизонтали", [](TPanelImage &panel) { panel.MirrorImages(mrX); }},
                {"по вертикали", [](TPanelImage &panel) { panel.MirrorImages(mrY); }}});
    OnActivePanel(actPrimaryImage, [](TPanelImage &panel) { panel.RestorePrimaryImages(); });
    OnActivePanel(actSetNegativPositiv, [](TPanelImage &panel) { panel.ChangePalettePositivNagativ(); });
    OnActivePanel(actCalcOptimWL, [](TPanelImage &panel) {
        // Read at each press, so changed settings take effect without connecting again.
        const TFrameSettings &settings = FrameSettings();
        panel.CalcOptimumWindowWidthCenterImages(settings.WindowWidthOptimalScale,
                                                 settings.WindowCenterOptimalScale,
                                                 settings.GammaCorrIndexOptimal, settings.FilterOptimal);
    });
}

void TViewingActions::OnActivePanel(TViewerAction action, const std::function<void(TPanelImage &)> &command)
{
    // The lambda keeps its own copy of the command, because the parameter refers to a temporary
    // that is gone when a press arrives. The active panel is looked up at the press for the same
    // reason: it changes between presses, and may be null.
    ConnectHandler(&FActions[action], &QAction::triggered, this, [this, command] {
        if (!FPanels.ActivePanel())
            return;
        const TWaitCursor wait;
        command(*FPanels.ActivePanel());
    });
}

void TViewingActions::CreateMenu(
    QMenu &menu, TViewerAction action,
    std::initializer_list<std::pair<const char *, std::function<void(TPanelImage &)>>> items)
{
    // The items live only as long as the call, so each command is copied into its handler. The
    // menu is captured by reference further down and must therefore be a member that lives as long
    // as the connections.
    for (const auto &[caption, command] : items)
        ConnectHandler(menu.addAction(caption), &QAction::triggered, this, [this, command = command] {
            if (!FPanels.ActivePanel())
                return;
            const TWaitCursor wait;
            command(*FPanels.ActivePanel());
        });
    ConnectHandler(&FActions[action], &QAction::triggered, this,
                   [this, action, &menu] { DropDown(FActions[action], menu); });
}

void TViewingActions::CreateSectorMenu()
{
    // An action group is exclusive by default, so checking one item unchecks the other.
    auto *const modes = new QActionGroup(this);
    for (const auto &[mode, caption] :
         {std::pair<std::uint8_t, const char *>(0, "по горизонтали"), {1, "по вертикали"}}) {
        QAction *const item = modes->addAction(caption);
        item->setCheckable(true);
        // Both sides are reduced to "is it 1", so a stored value other than 1 counts as
        // horizontal. With 5 stored, item 0 compares false with false and is checked, while item 1
        // compares false with true and is not.
        item->setChecked((FrameSettings().SectorViewingMode == 1) == (mode == 1));
        ConnectHandler(item, &QAction::triggered, this, [this, mode = mode] {
            FrameSettings().SectorViewingMode = mode;
            FPanels.SetSectorViewingMode(mode);
        });
    }
    ppmSectorViewingMode.addActions(modes->actions());
}

void TViewingActions::ActiveImageChanged(const IIsobr &image)
{
    // The lines belong to the active image, so they have to follow it; a null image takes them
    // away.
    if (FActions[actSliceLine].isChecked())
        FPanels.SetShowSliceLine(image);
    const bool still = image && !image->Empty() && !image->IsKino();
    // Stays enabled while it is checked, even without a still image, or the user could not leave
    // sector viewing.
    FActions.SetDisabled(actSectorViewing, drNoImage, !still && !FActions[actSectorViewing].isChecked());
    for (const TViewerAction action : {actRotate90, actMirror, actSetImageFragment})
        FActions.SetDisabled(action, drNoImage, !still);
    // These also work on a kino image, so only a missing or empty image disables them.
    for (const TViewerAction action :
         {actPrimaryImage, actSetNegativPositiv, actCalcOptimWL, actKino, actSetMarker})
        FActions.SetDisabled(action, drNoImage, !image || image->Empty());
}

void TViewingActions::SetPanelsRowCol()
{
    // One button with three meanings, tested in this order: the view mode while there is an MPR,
    // the direction while sector viewing is on, and otherwise the grid of panels.
    const QAction &action = FActions[actSetPanelsRowCol];
    if (FPanels.HasMPR()) {
        std::uint8_t mode = FPanels.SaveMPRViewMode();
        if (SelectMPRMode(&FPanels, DropDownRect(action), mode))
            FPanels.SetSmotrModeMPR(mode);
        return;
    }
    if (FActions[actSectorViewing].isChecked()) {
        DropDown(action, ppmSectorViewingMode);
        return;
    }
    // Width holds the columns and height the rows. The panels take columns first but the settings
    // take rows first: 3 columns by 2 rows go out as (3, 2) and are stored as {2, 3} with 6 items.
    QSize layout(FPanels.ColCount(), FPanels.RowCount());
    if (!SelectImagesLayout(&FPanels, DropDownRect(action), layout))
        return;
    FPanels.SetColRowCount(layout.width(), layout.height(), 1, 1, aldView);
    FrameSettings().PanelsConfig = {
        layout.height(), layout.width(),
        std::vector<TPanelConfigItem>(static_cast<std::size_t>(layout.width() * layout.height()))};
}

void TViewingActions::SetImagesRowCol()
{
    TPanelImage *const panel = FPanels.ActivePanel();
    if (!panel)
        return;
    QSize layout(panel->ColCount(), panel->RowCount());
    if (!SelectImagesLayout(&FPanels, DropDownRect(FActions[actSetImagesRowCol]), layout))
        return;
    // The pointer taken before the popup is only compared here, and used again once it is found
    // among the present panels.
    const auto &panels = FPanels.ImagePanels();
    const auto found = std::ranges::find(panels, panel);
    if (found == panels.end())
        return; // a panel can go while the popup is open
    panel->SetColRowCount(layout.width(), layout.height());
    auto &stored = FrameSettings().PanelsConfig.PanelsConfig;
    const auto index = static_cast<std::size_t>(found - panels.begin());
    // The settings may hold fewer items than there are panels. The layout is then applied but not
    // stored.
    if (index < stored.size())
        stored[index] = {layout.height(), layout.width()};
}

// The first press brings the series to one place, the second one links them there, or where the
// user has brought them meanwhile. The third one ends it.
void TViewingActions::SinchroScroll(bool checked)
{
    QAction &action = FActions[actSinchroScroll];
    if (!checked) {
        StopSinchroScroll();
    } else if (!FSeriesCombined) {
        FSeriesCombined = true;
        // Qt has already checked the action when this runs. Unchecking it makes the second press
        // arrive as checked too, now with FSeriesCombined set; the third press then arrives
        // unchecked and stops the scrolling.
        action.setChecked(false);
        SetIcon(action, "combine_series");
        FPanels.CombineScrollSincro();
    } else {
        SetIcon(action, "synchronous_scrolling");
        // Its toggled handler hides the cursor before the scrolling is linked.
        FActions[act3DCursor].setChecked(false);
        FPanels.StartScrollSincro();
    }
}

void TViewingActions::StopSinchroScroll()
{
    // Back to the state before the first press, from whichever step it had reached.
    FSeriesCombined = false;
    FActions[actSinchroScroll].setChecked(false);
    SetIcon(FActions[actSinchroScroll], "synchronous_scrolling");
    FPanels.StopScrollSincro();
}

void TViewingActions::SectorViewing(bool checked)
{
    if (!checked) {
        FPanels.SectorViewingTurnOff();
        ViewModeChanged(false);
        FActions[actSetPanelsRowCol].setToolTip({}); // its text again
        for (const TViewerAction action : SectorDisables)
            FActions.SetDisabled(action, drViewMode, false);
        return;
    }
    const TImageView *const view = FPanels.ActiveImage();
    const IIsobr image = view ? view->IsobrView() : nullptr;
    if (!image || image->Empty() || image->IsKino()) {
        // Unchecking enters this handler again through toggled, so the branch above has run by the
        // time this returns.
        FActions[actSectorViewing].setChecked(false);
        return;
    }
    // Comes before the sector panels are turned on, so that slice lines, 3D cursor and synchronous
    // scrolling end first.
    ViewModeChanged(true);
    FActions[actSetPanelsRowCol].setToolTip("Раскладка изображений");
    for (const TViewerAction action : SectorDisables)
        FActions.SetDisabled(action, drViewMode, true);
    FPanels.SectorViewingTurnOn(FrameSettings().SectorViewingMode);
}

void TViewingActions::LeaveViewModes()
{
    // Does nothing when it is already unchecked, since toggled is emitted only on a change.
    FActions[actSectorViewing].setChecked(false);
}

void TViewingActions::ViewModeChanged(bool entered)
{
    if (entered) {
        FActions[actSliceLine].setChecked(false);
        FActions[act3DCursor].setChecked(false);
        StopSinchroScroll();
        // Has to be read before the next line unchecks it. Entering and leaving must come in
        // pairs: a second entry would find the action unchecked and forget that the series panel
        // was open.
        FSeriesPanelHidden = FActions[actSelectSerii].isChecked();
        FActions[actSelectSerii].setChecked(false);
    } else if (std::exchange(FSeriesPanelHidden, false)) {
        FActions[actSelectSerii].setChecked(true);
    }
    for (const TViewerAction action :
         {actSetImagesRowCol,   actFiltr,           actSelectSerii, actSliceLine,
          actSinchroScroll,     act3DCursor,        actRotate90,    actMirror,
          actSetImageFragment,  actSerijaPrior,     actSerijaNext,  actImagePrior,
          actImageNext,         actSeriiPhase,      actImport,      actSaveCD,
          actAtlasImages,       actRefresh,         actKino,        act3DObrab,
          actVvodVideo,         actVvodDICOM,       actSave,        actDelete,
          actExportDICOMServer, actSendConsultation})
        FActions.SetDisabled(action, drViewMode, entered);
}
