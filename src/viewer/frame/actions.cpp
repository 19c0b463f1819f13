/*
 * Creates the viewer's actions from a table, keeps them disabled while any reason against them
 * remains, and opens menus below the buttons of their actions.
 */
#include "viewer/frame/actions.h"

#include "foundation/theme.h"

#include <QCursor>
#include <QMenu>
#include <QToolButton>

namespace {

enum TActionKind : std::uint8_t { Command, Switch, MouseTool }; // at most one mouse tool is on

struct TActionInfo {
    const char *Name; // in the settings
    TActionKind Kind;
    const char *Icon, *Hint;
};

// Row i becomes FActions[i], which SetDisabled looks up by enumerator, so the rows have to stand
// in the order of TViewerAction.
constexpr std::array<TActionInfo, ViewerActionCount> ActionTable = {{
    {"actIsmerLabel", MouseTool, "text_label", "Нанесение надписей"},
    {"actIsmerLabelNew", MouseTool, "arrow_label", "Установка меток"},
    {"actIsmerLine", MouseTool, "distance", "Измерение линейных размеров"},
    {"actIsmerUgol", MouseTool, "angle", "Измерение углов"},
    {"actIsmerUgol90", MouseTool, "perpendicular", "Перпендикуляр к линии"},
    {"actIsmerOblastj", MouseTool, "region", "Выделение произвольной области"},
    {"actMeasuringAdditional", MouseTool, "more_measurements", "Дополнительный пакет измерений"},
    {"actIsmerVolume", Switch, "volume", "Измерение объёма"},
    {"actCalibration", MouseTool, "calibration", "Калибровка изображения (установка эталона)"},
    {"actDeleteIsmer", Command, "delete_measurements", "Удаление измерений"},
    {"actMPR", Switch, "mpr", "Мультипланарная реконструкция"},
    {"actMPRSave", Command, "mpr_save", "Запись серии MPR в локальную БД"},
    {"actSetup", Command, "settings", "Установки (настройки)"},
}};

} // namespace

TViewerActions::TViewerActions(QObject *parent)
{
    auto *const mouseTools = new QActionGroup(parent);
    // Lets the user turn the active mouse tool off with a second click.
    mouseTools->setExclusionPolicy(QActionGroup::ExclusionPolicy::ExclusiveOptional);
    for (std::size_t i = 0; i < ActionTable.size(); ++i) {
        const TActionInfo &info = ActionTable[i];
        auto *const action = FActions[i] =
            new QAction(ThemeIcon(QStringLiteral(":/icons/%1.svg").arg(info.Icon)), info.Hint, parent);
        action->setObjectName(info.Name);
        action->setCheckable(info.Kind != Command);
        if (info.Kind == MouseTool)
            mouseTools->addAction(action);
    }
}

// Each reason is a bit of its own, so that callers do not undo one another. With bits 1 and 2 set,
// taking back 1 leaves 2 and the action stays disabled; only at 0 is it enabled.
void TViewerActions::SetDisabled(TViewerAction action, TDisablingReason reason, bool value)
{
    std::uint8_t &reasons = FDisablingReasons[action];
    reasons = static_cast<std::uint8_t>(value ? reasons | reason : reasons & ~reason);
    FActions[action]->setEnabled(reasons == 0);
}

// An action may sit on several objects, not all of them buttons. The first visible tool button
// gets the menu at its lower left corner; without one it opens at the mouse pointer.
void DropDown(const QAction &action, QMenu &menu)
{
    for (QObject *object : action.associatedObjects()) {
        const auto *button = qobject_cast<QToolButton *>(object);
        if (button && button->isVisible()) {
            menu.popup(button->mapToGlobal(QPoint(0, button->height())));
            return;
        }
    }
    menu.popup(QCursor::pos());
}
