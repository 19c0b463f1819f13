/*
 * Connects the measuring actions with their menus and tells which tool the mouse draws next. The
 * kind menus hold tool ids as the data of their items, and GetMeasuringToolID turns the checked
 * action, and its kind where it has one, into such an id. When a tool has been drawn,
 * MeasuringToolCreated starts the calibration or adds the area to a volume. The context menu works
 * on the tool remembered in FToolOfMenu. Since a tool can vanish while a menu or a queued call is
 * waiting, it is held with its image and looked up again before use.
 */
#include "viewer/frame/actions/measuring_actions.h"

#include "foundation/application.h"
#include "foundation/input_query.h"
#include "image_model/image/isobr.h"
#include "image_model/study/study_item.h"
#include "measure/angles/angles.h"
#include "measure/angles/ferguson_angle.h"
#include "measure/angles/hip_angles.h"
#include "measure/areas/outlined_areas.h"
#include "measure/areas/round_areas.h"
#include "measure/indices/indices.h"
#include "measure/indices/vertebra_offset.h"
#include "measure/measuring_tools/distance_line.h"
#include "measure/measuring_tools/measuring_tool_list.h"
#include "measure/measuring_tools/text_label.h"
#include "measure/overlays/image_overlay.h"
#include "measure/regions/ismer_list.h"
#include "platform/text/locale_text.h"
#include "viewer/frame/frame_settings.h"
#include "viewer/frame/menus/volume_menu.h"
#include "viewer/measuring/area_params.h"
#include "viewer/measuring/etalons.h"
#include "viewer/panels/overlays/overlay_notices.h"
#include "viewer/panels/viewing_area.h"

#include <cmath>
#include <stdexcept>

namespace {

// The id travels as the data of the menu item, from where CheckedID reads it.
struct TToolKind {
    std::uint16_t ToolID;
    const char *Caption;
};

// By their numbers in the settings.
constexpr TToolKind AngleKinds[] = {{TDoubleAngle::ID, "Двойной угол"}, {TSimpleAngle::ID, "Простой угол"}};
// The index is what the settings keep, so a stored 2 means the ellipse. New kinds belong at the
// end, or stored choices would change their meaning.
constexpr TToolKind AreaKinds[] = {{ThxAreaFreeForm::ID, "произвольная"},
                                   {ThxAreaCircle::ID, "круг"},
                                   {TAreaEllipse::ID, "эллипс"},
                                   {ThxAreaRectAngle::ID, "прямоугольник"},
                                   {ThxAreaPoligon::ID, "многоугольник"}};
// This choice is not stored, so the order matters only for the menu.
constexpr TToolKind AdditionalKinds[] = {
    {ThxMeasuringFoot::ID, "Свод стопы"},
    {TCobAngle::ID, "Угол Кобба"},
    {TChaklinAngle::ID, "Угол Чаклина"},
    {TFergussonAngle::ID, "Угол Фергюсона"},
    {TAcetabularAngle::ID, "Ацетабулярный угол"},
    {TSharpAngle::ID, "Угол Шарпа"},
    {TVertebraOffset::ID, "Определение величины спондилолистеза"},
    {TCardioToracIndex::ID, "Расчёт кардиоторакального индекса"},
    {TCardioTimicoToracIndex::ID, "Расчёт кардиотимикоторакального индекса"},
    {TIndexGishizk::ID, "Расчёт индекса Гижицкой"},
    {TMetaCarpIndex::ID, "Расчёт метакарпального индекса"},
    {TBarnettNordenIndex::ID, "Расчёт индекса Барнетт-Норден"},
    {TIndexMura::ID, "Расчёт индекса Мура"},
    {TIndexSponiloCervical::ID, "Расчёт спондилоцервикального индекса"}};

// 0 means that no kind is checked.
std::uint16_t CheckedID(const QActionGroup &kinds)
{
    const QAction *checked = kinds.checkedAction();
    return checked ? static_cast<std::uint16_t>(checked->data().toUInt()) : 0;
}

} // namespace

// The shared image is kept alive by this record, but the tool is a bare pointer. It is looked up
// in the image's list and must not be dereferenced before that has succeeded.
bool TMeasuringActions::THeldTool::Exists() const
{
    return Image && Image->MeasuringToolList().Contains(Tool);
}

TMeasuringActions::TMeasuringActions(const TViewerActions &actions, TfrmPanelImageAll &panels,
                                     TLexemImages &lexems)
    : QObject(&panels),
      FActions(actions),
      FPanels(panels),
      FLexems(lexems),
      ppmSelectVolume(new TVolumeMenu(&panels))
{
    CreateKindMenus();
    CreateToolMenu();
    // 0 tells the volume menu that no area kind is in use, even though one stays checked in its
    // own menu.
    ppmSelectVolume->ChosenAreaID = [this] {
        return FActions[actIsmerOblastj].isChecked() ? AreaKindID() : std::uint16_t{0};
    };
    ppmSelectVolume->OnChanged = [this] { FPanels.RePaintPanelImageAll(); };
    FActions[actIsmerVolume].setMenu(ppmSelectVolume);
    // Choosing from the menu switches the volume action on, as the kind menus do with theirs.
    ConnectHandler(ppmSelectVolume, &QMenu::triggered, this,
                   [this] { FActions[actIsmerVolume].setChecked(true); });
    FActions[actCalibration].setMenu(&ppmEtalonList);
    // Filled anew each time it opens, because the list depends on the study of the active image.
    ConnectHandler(&ppmEtalonList, &QMenu::aboutToShow, this, &TMeasuringActions::ShowEtalons);
    ConnectHandler(&FActions[actMeasuringAdditional], &QAction::triggered, this,
                   &TMeasuringActions::AdditionalPressed);
    ConnectHandler(&FActions[actDeleteIsmer], &QAction::triggered, this, &TMeasuringActions::DeleteIsmer);
    // The kinds are watched as well as the tools: another kind changes the tool while the action
    // itself stays checked.
    for (const QActionGroup *tools : {&FActions.MouseTools(), FAngleKinds, FAreaKinds, FAdditionalKinds})
        for (const QAction *tool : tools->actions())
            ConnectHandler(tool, &QAction::toggled, this, [this] {
                if (OnToolChanged)
                    OnToolChanged();
            });
}

TMeasuringActions::~TMeasuringActions() = default;

void TMeasuringActions::CreateKindMenus()
{
    // Choosing a kind switches its action on, and the hint of that tells the kind.
    const auto create = [this](QMenu &menu, std::span<const TToolKind> kinds, TViewerAction id,
                               const QString &hint, auto keep) {
        // The group makes the kinds exclude one another. Its actions are added to the menu at the
        // end, and the group is returned for CheckedID.
        QAction &action = FActions[id];
        auto *const group = new QActionGroup(this);
        for (const TToolKind &kind : kinds) {
            QAction *item = group->addAction(kind.Caption);
            item->setCheckable(true);
            item->setData(kind.ToolID);
            // The place in the table, taken from the address: the third element gives 2.
            const int number = static_cast<int>(&kind - kinds.data());
            // toggled also comes when the program checks an item, so the hint and the setting
            // follow in either case. The item that loses its mark reports false and is ignored.
            ConnectHandler(item, &QAction::toggled, this,
                           [=, &action, caption = QString(kind.Caption)](bool on) {
                               if (!on)
                                   return;
                               action.setToolTip(QStringLiteral("%1 (%2)").arg(hint, caption));
                               keep(number);
                           });
            // triggered comes only from the user's choice. Restoring the stored kind below
            // therefore does not switch the measuring action on.
            ConnectHandler(item, &QAction::triggered, this, [&action] { action.setChecked(true); });
        }
        menu.addActions(group->actions());
        action.setMenu(&menu);
        return group;
    };
    TFrameSettings &settings = FrameSettings();
    FAngleKinds = create(ppmAngleKind, AngleKinds, actIsmerUgol, "Измерение углов",
                         [&settings](int kind) { settings.MeasureAngleKind = kind; });
    FAreaKinds = create(ppmAreaKind, AreaKinds, actIsmerOblastj, "Выделение области интереса",
                        [&settings](int kind) { settings.MeasureAreaKind = kind; });
    // No kind is checked at the start, which AdditionalPressed relies on to offer the menu.
    FAdditionalKinds = create(ppmMeasuringAdditional, AdditionalKinds, actMeasuringAdditional,
                              FActions[actMeasuringAdditional].text(), [](int) {});
    // Any stored number but 0 selects the second kind, so the index can't leave the table.
    FAngleKinds->actions()[settings.MeasureAngleKind != 0]->setChecked(true);
    const auto areaKinds = FAreaKinds->actions();
    // A number outside the table falls back to the first kind. Checking it runs the toggled
    // handler, which writes 0 back to the settings.
    areaKinds.value(settings.MeasureAreaKind, areaKinds.front())->setChecked(true);
}

void TMeasuringActions::AdditionalPressed()
{
    const QAction &action = FActions[actMeasuringAdditional];
    // Switched on without a kind, the action would have no tool to draw, so the menu asks for one
    // at once. After that a press just switches it on and off.
    if (action.isChecked() && !FAdditionalKinds->checkedAction())
        DropDown(action, ppmMeasuringAdditional);
}

std::uint16_t TMeasuringActions::AreaKindID() const
{
    return CheckedID(*FAreaKinds);
}

// 0 means that the mouse draws nothing. Angles, areas and the additional measurements get their id
// from the checked kind, the others have a fixed one.
int TMeasuringActions::GetMeasuringToolID() const
{
    const auto isOn = [this](TViewerAction action) { return FActions[action].isChecked(); };
    if (isOn(actMeasuringAdditional))
        return CheckedID(*FAdditionalKinds);
    if (isOn(actIsmerLabel))
        return ThxMeasuringLabel::ID;
    // Calibration draws an ordinary distance line; MeasuringToolCreated tells the two apart by the
    // checked action.
    if (isOn(actIsmerLine) || isOn(actCalibration))
        return ThxMeasuringLine::ID;
    if (isOn(actIsmerUgol90))
        return ThxAngle90::ID;
    if (isOn(actIsmerLabelNew))
        return ThxMeasuringArrow::ID;
    if (isOn(actIsmerUgol))
        return CheckedID(*FAngleKinds);
    return isOn(actIsmerOblastj) ? AreaKindID() : 0;
}

// Called with a tool that has just been drawn. The question for the calibration is queued, and
// until it is asked the line can be deleted, so it is passed on as a THeldTool.
void TMeasuringActions::MeasuringToolCreated(ThxCustomMeasuringTool &tool)
{
    FActions[actMeasuringAdditional].setChecked(false); // one tool for each choice
    FActions[actIsmerLabel].setChecked(false);
    // Asks when the mouse has been dealt with.
    if (FActions[actCalibration].isChecked() && tool.ToolID() == ThxMeasuringLine::ID)
        QMetaObject::invokeMethod(
            this,
            TGuardedHandler(
                this, [this, line = THeldTool{tool.Image().shared_from_this(), &tool}] { Calibrate(line); }),
            Qt::QueuedConnection);
    // An area drawn while the volume action is on becomes part of the volume.
    if (auto *const area = dynamic_cast<TCustomArea *>(&tool); area && FActions[actIsmerVolume].isChecked())
        ppmSelectVolume->AddArea(*area);
}

void TMeasuringActions::Calibrate(const THeldTool &line)
{
    if (!line.Exists())
        return;
    // The cast holds because only tools with the id of the distance line are sent here.
    const auto &points = static_cast<const ThxMeasuringLine *>(line.Tool)->Points();
    // Pixels that are not square keep their shape.
    const double shape = line.Image->ScaleY() / line.Image->ScaleX();
    const double pixels = MeasuredLength(points[0], points[1], {1, static_cast<float>(shape)});
    QString text = "0";
    // A line without length has no scale to give, so the question is not even asked.
    if (pixels == 0 || !ShowInputQuery("Ввод данных", "Введите длину линии в мм", text))
        return;
    // Text that is no number, an infinite value or a negative one is refused before either scale
    // is touched.
    const auto length = StrToFloat(text.trimmed());
    if (!length || !std::isfinite(*length) || *length < 0)
        throw std::runtime_error(
            QStringLiteral("Ошибка ввода данных.\r\n\"%1\" не является длиной.").arg(text).toStdString());
    const double scaleX = *length / pixels, scaleY = scaleX * shape;
    // The active view is the way to the scale if it shows the image of the line.
    if (TImageView *const view = FPanels.ActiveImage(); view && view->IsobrView() == line.Image) {
        view->SetImageScaleXY(scaleX, scaleY);
    } else { // the line was drawn in the cine window
        line.Image->SetScaleX(scaleX);
        line.Image->SetScaleY(scaleY);
    }
    FPanels.RePaintPanelImageAll();
    OverlayChanged(line.Image);
}

void TMeasuringActions::ShowEtalons()
{
    const TImageView *view = FPanels.ActiveImage();
    const IProtocolItem study = view && view->IsobrView() ? view->IsobrView()->Protocol() : nullptr;
    // Without a study there is no department to ask for, and the menu is filled from an empty
    // list.
    FillEtalonMenu(ppmEtalonList,
                   study ? FLexems.GetLexemImgList(study->ProtocolData().StudyOtdelID, lgEtalons)
                         : TLexImgList(),
                   [this](const TLexImgData &etalon) {
                       // The active images are fetched when an entry is chosen, and the etalon is
                       // applied to each of them, not just to the one that decided the list.
                       for (const IIsobr &image : FPanels.GetListActiveImages()->Images())
                           ApplyEtalon(*image, etalon);
                       FPanels.RePaintPanelImageAll();
                   });
    // A disabled entry tells the user why there is nothing to choose.
    if (ppmEtalonList.isEmpty())
        ppmEtalonList.addAction("Эталонов нет")->setEnabled(false);
}

void TMeasuringActions::CreateToolMenu()
{
    const auto add = [this](const char *caption, auto handler) {
        QAction *item = ppmMeasuringTools.addAction(caption);
        // The check stands in front of every handler, so the handlers below may use the image and
        // the tool without asking again.
        ConnectHandler(item, &QAction::triggered, this, [this, handler] {
            if (FToolOfMenu.Exists())
                handler();
        });
        return item;
    };
    add("Удалить", [this] { DeleteTool(); });
    add("Удалить все", [this] { DeleteAllTools(); });
    // The cast to an area relies on GetMeasuringToolsPopupMenu, which shows this item only for an
    // area with a volume. The volume itself is asked for once more, as it may be gone by now.
    mnuDeleteVolume = add("Удалить объём", [this] {
        if (const auto volume = static_cast<TCustomArea *>(FToolOfMenu.Tool)->frmCalcVolume())
            volume->DeleteVolume();
    });
    mnuAddParamsShow = add("Дополнительные параметры", [this] { ShowMeasuringParams(*FToolOfMenu.Tool); });
    // Triggered comes behind it; the image must not wait for the next menu.
    ConnectHandler(
        &ppmMeasuringTools, &QMenu::aboutToHide, this, [this] { FToolOfMenu = {}; }, Qt::QueuedConnection);
}

// One menu serves all tools, so it has to be fetched through here before each opening: this sets
// which items fit and which tool they act on. The caller opens it.
QMenu *TMeasuringActions::GetMeasuringToolsPopupMenu(ThxCustomMeasuringTool &tool)
{
    const auto *area = dynamic_cast<const TCustomArea *>(&tool);
    mnuDeleteVolume->setVisible(area && area->frmCalcVolume());
    mnuAddParamsShow->setVisible(area);
    FToolOfMenu = {tool.Image().shared_from_this(), &tool};
    return &ppmMeasuringTools;
}

// False means that the tool is no area and nothing was opened. The window is placed at the top
// right corner of the image panels.
bool TMeasuringActions::ShowMeasuringParams(ThxCustomMeasuringTool &tool)
{
    auto *const area = dynamic_cast<TCustomArea *>(&tool);
    if (area)
        TfrmAreaAddParams::Open(*area, FPanels.mapToGlobal(QPoint(FPanels.width(), 0)), &FPanels);
    return area;
}

void TMeasuringActions::DeleteTool()
{
    // The tool must not be used after this line; what follows needs only the image, which
    // FToolOfMenu keeps alive.
    FToolOfMenu.Image->MeasuringToolList().Remove(FToolOfMenu.Tool);
    FToolOfMenu.Image->SetModified(true);
    FPanels.RePaintPanelImageAll();
}

void TMeasuringActions::DeleteAllTools()
{
    // Clears the whole image that the chosen tool belongs to, but no other active image.
    FToolOfMenu.Image->MeasuringToolList().Clear();
    FToolOfMenu.Image->SetModified(true);
    FPanels.RePaintPanelImageAll();
}

void TMeasuringActions::DeleteIsmer()
{
    // Unlike the context menu, the action covers all active images.
    DeleteMeasurements(FPanels.GetListActiveImages()->Images());
    FPanels.RePaintPanelImageAll();
}
