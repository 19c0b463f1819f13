/*
 * Turns the active panel's image list into three linked plane views and back. ShowMPR builds the
 * volume, the planes and their first pictures in locals, and only then puts the ordinary panels
 * aside and adds its own. From there the shared volume and planes drive the panels: a change of
 * mode, thickness or plane is made there first, and the panels then sample again. HideMPR undoes
 * this, and the layout methods only move, hide or show the panels that exist.
 */
#include "dicom/new_uid.h"
#include "foundation/wait_cursor.h"
#include "foundation/work_progress.h"
#include "image_model/study/study_item.h"
#include "platform/work_steps.h"
#include "viewer/panels/scroll_bar.h"
#include "viewer/panels/update_pause.h"
#include "viewer/panels/viewing_area.h"

#include <algorithm>
#include <stdexcept>

namespace {

constexpr TMPRtype ImageTypes[] = {mprAxial, mprSagital, mprCoronar}; // by TPanelTypeMPR
// Building the volume moves the progress from 0 to 0.9, and the three planes share the last tenth,
// so the second one starts at about 0.93.
constexpr double VolumePart = 0.9; // of the time; the first planes take the rest

// The pictures are a series of their own each, numbered in the order of TMPRtype. It isn't in
// the list of loaded series.
std::shared_ptr<ThxImageMPR> MakeImageMPR(TPanelTypeMPR type, int firstNumber,
                                          const std::shared_ptr<ThxMPRVolume> &volume)
{
    const TIsobr &model = *volume->RefImageVolume();
    TSeriesData data;
    data.NumberSerii = firstNumber + ImageTypes[type];
    data.SeriesUID = QString::fromStdString(NewUID()); // the next reconstruction can have the same numbers
    data.SeriesDescript = MPRSeriesName(ImageTypes[type]);
    data.ImageDateTime = NowDateTime();
    const auto series =
        std::make_shared<TSeriesItem>(data, model.Protocol(), std::weak_ptr<TSeriesList>(), ImageTypes[type]);
    return std::make_shared<ThxImageMPR>(ImageTypes[type], volume, model.Protocol(), series);
}

void ShowMiddle(TSliceMPR &slice, ThxImageMPR &image)
{
    // A maximum of 99 means 100 positions and gives 50. CreateSlice gets the position counted from
    // one, here 51.
    const int middle = (slice.MaxPosition() + 1) / 2;
    slice.SetPosition(middle);
    if (!image.CreateSlice(slice.SlicePlane(), middle + 1))
        throw std::runtime_error("Недопустимый размер изображения.");
}

} // namespace

bool TfrmPanelImageAll::ShowMPR(TMPRMode mode, const TPanelsMPRConfig &layout)
{
    // The planes are made from the active panel's images, so without that panel, or with MPR on
    // already, there is nothing to start from. A volume also takes at least two slices, and the
    // first has to be 16-bit grey.
    if (HasMPR() || !FActivePanel || !FIsobrList)
        return false;
    const std::vector<IIsobr> slices = FActivePanel->GetImageListForMPR();
    if (slices.size() < 2 || !slices.front()->IsGrey16())
        return false;

    TWorkProgress progress("MPR", 1);
    std::shared_ptr<ThxMPRVolume> volume;
    progress.StepOrCancel("Построение объёма");
    progress.Run([&] {
        const TWorkPart most(0, VolumePart);
        volume = std::make_shared<ThxMPRVolume>(slices);
    });
    volume->SetMPRMode(mode);
    const auto planes = std::make_shared<TMPRPlanes>(volume);
    FIsobrList->AddNewSeries();
    std::vector<std::shared_ptr<ThxImageMPR>> images;
    for (const TPanelTypeMPR type : AllPanelTypesMPR)
        images.push_back(MakeImageMPR(type, FIsobrList->LastNumberSerii(), volume));
    progress.Run([&] {
        const TWorkPart rest(VolumePart, 1);
        for (const TPanelTypeMPR type : AllPanelTypesMPR) {
            TellWorkDone(type, std::ssize(AllPanelTypesMPR));
            ShowMiddle(planes->Slice(type), *images[type]);
        }
    });
    // No callbacks are set yet, so this only computes where the lines lie.
    planes->SetLineLocations();
    progress.Hide();

    // The steps that can raise or be cancelled are behind us and have touched only locals, so a
    // failure up to here leaves the user's panels as they were.
    const TWaitCursor waitCursor;
    SetPanelsAside(); // from here nothing fails
    const TUpdatePause pause(*this, FPanelsChanging);
    FMPRVolume = volume;
    FMPRPlanes = planes;
    planes->OnSliceChanged = [this](TPanelTypeMPR type) {
        const auto changed = GetPanelMPR(type);
        // The new maximum goes in first, because UpdateSlice clamps the position to it: with an
        // old maximum of 50, a plane at 80 would put the bar and the picture at different places.
        changed->SetScrollMax(FMPRPlanes->Slice(type).MaxPosition());
        changed->UpdateSlice();
    };
    planes->OnLinesMoved = [this] {
        for (const TPanelImage *panel : FImagePanels)
            panel->ImageView(0)->RepaintFrame();
    };
    for (const TPanelTypeMPR type : AllPanelTypesMPR) {
        auto *panel = new TPanelImageMPR(this, this, &FAnalisImageForm, FPanelOptions, type);
        AddPanel(panel, 1, 1);
        panel->AssignImageMPR(images[type], planes);
    }
    FSaveMPRViewMode = layout.MPRViewMode;
    ArrangePanelsMPR(layout);
    // Range before position here too, since UpdateScrollBar clamps to the maximum of the bar.
    for (const TPanelTypeMPR type : AllPanelTypesMPR) {
        GetPanelMPR(type)->SetScrollMax(planes->Slice(type).MaxPosition());
        GetPanelMPR(type)->UpdateScrollBar(planes->Slice(type).Position());
    }
    ShowWholeImagesMPR();
    FImagePanels.front()->SetActive(true);
    return true;
}

void TfrmPanelImageAll::HideMPR()
{
    if (!HasMPR())
        return;
    // The callbacks capture this object and reach for its panels, while the planes are shared with
    // those panels and can outlive the reset below. They are cut off before anything is taken
    // down.
    FMPRPlanes->OnSliceChanged = nullptr;
    FMPRPlanes->OnLinesMoved = nullptr;
    FMPRPlanes.reset();
    // With this null, a later ShowPanelAloneMPR(nullptr) returns at once and doesn't reach for the
    // planes that are gone.
    FPanelMPRAlone = nullptr;
    TakePanelsBack();
    FMPRVolume.reset();
}

// A plane that the layout doesn't name isn't shown.
void TfrmPanelImageAll::ArrangePanelsMPR(const TPanelsMPRConfig &layout)
{
    SetGap({});
    FRowHeights = layout.RowHeights;
    FColWidths = layout.ColWidths;
    FCells.clear();
    // Hiding them all first lets isHidden mean "has no place yet" in the loop below. It tells of
    // the panel's own flag, so it works even while the window itself isn't shown.
    for (TPanelImage *panel : FImagePanels)
        panel->hide();
    for (const auto &row : layout.PanelMPRConfigItem) {
        FCells.emplace_back();
        for (const TPanelMPRConfigItem &item : row) {
            TPanelImage *panel = GetPanelMPR(static_cast<TPanelTypeMPR>(item.PanelTypes));
            if (panel && !panel->isHidden()) // it has a place already
                panel = nullptr;
            // A null is stored as well, so that the cells after it keep their columns. A plane
            // named twice gets the first place, and its second cell stays empty.
            FCells.back().push_back(panel);
            if (!panel)
                continue;
            // A span of 0 from a stored layout counts as 1.
            panel->RowsRange = std::max(item.RowsRange, 1);
            panel->ColsRange = std::max(item.ColsRange, 1);
            panel->show();
        }
    }
    ArrangePanels();
}

void TfrmPanelImageAll::ShowWholeImagesMPR()
{
    for (TPanelImage *panel : FImagePanels)
        panel->FitChangedImages({{static_cast<TPanelImageMPR *>(panel)->Image(), nullptr}});
}

void TfrmPanelImageAll::SetSmotrModeMPR(std::uint8_t mode)
{
    if (!HasMPR() || mode >= TPanelsMPRConfig::PresetCount)
        return;
    // A panel shown alone gives that up first, which also brings the lines back before the new
    // layout is laid out.
    ShowPanelAloneMPR(nullptr);
    FSaveMPRViewMode = mode;
    ArrangePanelsMPR(TPanelsMPRConfig::Preset(mode));
    ShowWholeImagesMPR();
}

void TfrmPanelImageAll::ShowPanelAloneMPR(TPanelImage *panel)
{
    // Calling with null when no panel is alone ends here. Beyond this point the planes are used,
    // so MPR has to be on.
    if (panel == FPanelMPRAlone)
        return;
    SetGap({});
    FPanelMPRAlone = panel;
    // The lines are hidden while one panel stands alone, as the planes they show aren't in sight.
    FMPRPlanes->LinesVisible = !panel;
    for (TPanelImage *other : FImagePanels)
        other->setVisible(!panel || other == panel);
    ArrangePanels();
}

TPanelImageMPR *TfrmPanelImageAll::GetPanelMPR(TPanelTypeMPR type) const
{
    // While MPR is on, the panels in FImagePanels are those that ShowMPR made, which is what the
    // cast relies on.
    if (HasMPR())
        for (TPanelImage *panel : FImagePanels)
            if (const auto found = static_cast<TPanelImageMPR *>(panel); found->PanelTypeMPR() == type)
                return found;
    return nullptr;
}

void TfrmPanelImageAll::SetMPRSlice(TPanelTypeMPR type)
{
    // The wanted plane and the active panel trade places; neither plane moves in the volume. With
    // the order axial, sagital, coronary and axial active, asking for coronary gives coronary,
    // sagital, axial.
    TPanelImage *const wanted = GetPanelMPR(type), *const active = FActivePanel;
    if (!wanted || !active || wanted == active)
        return;
    ShowPanelAloneMPR(nullptr);
    // Works on the stored pointers, so the same swap serves the panel list and the cells. Empty
    // cells match neither panel and stay null.
    const auto exchange = [=](TPanelImage *&panel) {
        if (panel == wanted || panel == active)
            panel = panel == wanted ? active : wanted;
    };
    std::ranges::for_each(FImagePanels, exchange);
    for (auto &row : FCells)
        std::ranges::for_each(row, exchange);
    // Spans belong to the place and not to the panel, so they are traded back to stay where they
    // were.
    std::swap(wanted->RowsRange, active->RowsRange);
    std::swap(wanted->ColsRange, active->ColsRange);
    ArrangePanels();
    ShowWholeImagesMPR();
}

IIsobr TfrmPanelImageAll::GetImageRefMPR() const
{
    if (!HasMPR() || !FActivePanel)
        return nullptr;
    // A plane can't serve as its own reference: the axial one gets the sagital image, and the
    // others get the axial one.
    const bool isAxial = FActivePanel == GetPanelMPR(ptAxial);
    return GetPanelMPR(isAxial ? ptSagital : ptAxial)->Image();
}

void TfrmPanelImageAll::SetMPRMode(TMPRMode mode)
{
    if (!HasMPR())
        return;
    // The mode lives in the shared volume, so one change there affects all three planes, and each
    // has to be sampled again.
    FMPRVolume->SetMPRMode(mode);
    for (const TPanelTypeMPR type : AllPanelTypesMPR)
        GetPanelMPR(type)->UpdateSlice();
}

void TfrmPanelImageAll::SetSliceMPRThickness(bool isDefault, double value)
{
    if (!HasMPR())
        return;
    FMPRVolume->SetSliceThickness(isDefault, value);
    for (const TPanelTypeMPR type : AllPanelTypesMPR) {
        TSliceMPR &slice = FMPRPlanes->Slice(type);
        // Another thickness changes the distance between positions and with it their number, so
        // the old position means nothing. The range is set before the scroll, which clamps to it,
        // and the plane goes to the middle: a maximum of 99 gives 49.
        slice.CalculateScrollDistance();
        GetPanelMPR(type)->SetScrollMax(slice.MaxPosition());
        GetPanelMPR(type)->ScrollImages(slice.MaxPosition() / 2);
    }
}

// With the shares that the user has given the panels, and the planes where he has put them.
void TfrmPanelImageAll::PrepareSaveConfig(TPanelsMPRConfig &layout) const
{
    if (!HasMPR())
        return;
    layout = {FSaveMPRViewMode, FRowHeights, FColWidths, {}};
    for (const auto &row : FCells) {
        layout.PanelMPRConfigItem.emplace_back();
        // An empty cell is saved as a default item, which keeps the columns of the row in step
        // when it is read back.
        for (const TPanelImage *panel : row)
            layout.PanelMPRConfigItem.back().push_back(
                panel ? TPanelMPRConfigItem{static_cast<const TPanelImageMPR *>(panel)->PanelTypeMPR(),
                                            panel->RowsRange, panel->ColsRange}
                      : TPanelMPRConfigItem());
    }
}
