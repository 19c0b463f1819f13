#include "viewer/frame/actions/actions.h"

#include "foundation/theme.h"

#include <QCursor>
#include <QMenu>
#include <QToolButton>

#include <algorithm>

namespace {

enum TActionKind : std::uint8_t { Command, Switch, MouseTool }; // at most one mouse tool is on

struct TActionInfo {
    const char *Name; // in the settings
    TActionKind Kind;
    const char *Icon, *Hint;
};

constexpr std::array<TActionInfo, ViewerActionCount> ActionTable = {{
    {"actSetPanelsRowCol", Command, "panel_layout", "Раскладка серий изображений"},
    {"actSetImagesRowCol", Command, "image_layout", "Раскладка изображений в серии"},
    {"actSliceLine", Switch, "slice_lines", "Скан-линии"},
    {"actSinchroScroll", Switch, "synchronous_scrolling", "Синхронизация серий"},
    {"act3DCursor", Switch, "cursor_3d", "3D курсор"},
    {"actSectorViewing", Switch, "sector_viewing", "Посекторный просмотр"},
    {"actSetNegativPositiv", Command, "negative", "Негатив/позитив (установка палитры)"},
    {"actCalcOptimWL", Command, "optimal_window", "Установка оптимального окна"},
    {"actRotate90", Command, "rotate", "Вращение изображений"},
    {"actMirror", Command, "mirror", "Зеркальное отображение"},
    {"actSetImageFragment", Command, "fragment", "Выбор фрагмента изображения"},
    {"actImagesMerge", Command, "images_merge", "Сшивка изображений"},
    {"actSelectAreaHighDensity", Switch, "calcinats", "Автоматический анализ изображений"},
    {"actPrimaryImage", Command, "source_image", "Исходное изображение"},
    {"actSelectSerii", Switch, "series_panel", "Панель серий изображений"},
    {"actSerijaPrior", Command, "series_previous", "Предыдущая серия"},
    {"actSerijaNext", Command, "series_next", "Следующая серия"},
    {"actSave", Command, "save", "Запись изображений в базу данных"},
    {"actDelete", Command, "delete", "Удаление изображений"},
    {"actImagePrior", Command, "image_previous", "Предыдущее изображение"},
    {"actImageNext", Command, "image_next", "Следующее изображение"},
    {"actSeriiPhase", Command, "series_phases", "Разделение серии по фазам исследования"},
    {"actPrint", Command, "print", "Печать"},
    {"actDICOMPrint", Command, "print_film", "Печать изображений"},
    {"actDICOM_PRN_ADD", Command, "film_add", "Добавить в DICOM печать (CTRL-P)"},
    {"actJarkContrastChange", MouseTool, "window_level",
     "Изменение яркости, контрастности (установка окна плотности)"},
    {"actZoom", MouseTool, "zoom", "Изменение масштаба изображений"},
    {"actLupa", Switch, "magnifier", "Лупа"},
    {"actFiltr", Switch, "filter", "Фильтрация изображений"},
    {"actGammaCorrection", Command, "gamma", "Гамма-коррекция"},
    {"actExit", Command, "exit", "Выход"},
    {"actIsmerLabel", MouseTool, "text_label", "Нанесение надписей"},
    {"actIsmerLabelNew", MouseTool, "arrow_label", "Установка меток"},
    {"actIsmerLine", MouseTool, "distance", "Измерение линейных размеров"},
    {"actIsmerUgol", MouseTool, "angle", "Измерение углов"},
    {"actIsmerUgol90", MouseTool, "perpendicular", "Перпендикуляр к линии"},
    {"actIsmerOblastj", MouseTool, "region", "Выделение произвольной области"},
    {"actMeasuringAdditional", MouseTool, "more_measurements", "Дополнительный пакет измерений"},
    {"actIsmerVolume", Switch, "volume", "Измерение объёма"},
    {"actCalibration", MouseTool, "calibration", "Калибровка изображения (установка эталона)"},
    {"actIsmerOLD", Switch, "measurements", "Измерения"},
    {"actDeleteIsmer", Command, "delete_measurements", "Удаление измерений"},
    {"actSetMarker", Command, "image_marker", "Установка маркера"},
    {"actProtocol", Command, "protocol", "Протокол исследования"},
    {"actShowProtez", Switch, "prosthesis", "Выбор протеза"},
    {"actStructurReportView", Command, "structured_report", "Структурированный отчет"},
    {"actMPR", Switch, "mpr", "Мультипланарная реконструкция"},
    {"actMPRSave", Command, "mpr_save", "Запись серии MPR в локальную БД"},
    {"act3DObrab", Command, "volume_3d", "3D обработка"},
    {"actVvodVideo", Command, "video_input", "Ввод видео"},
    {"actVvodDICOM", Command, "dicom_input", "Ввод DICOM"},
    {"actImport", Command, "import", "Импорт изображений"},
    {"actExport", Command, "export", "Экспорт изображений"},
    {"actSaveCD", Command, "disc", "Запись на CD"},
    {"actAtlasImages", Command, "atlas", "Запись в атлас"},
    {"actRefresh", Command, "refresh", "Обновить"},
    {"actKino", Command, "cine", "Кино"},
    {"actExportDICOMServer", Command, "send_server", "Экспорт на DICOM сервер"},
    {"actSendConsultation", Command, "consultation", "Отправить на консультацию"},
    {"actSetup", Command, "settings", "Установки (настройки)"},
}};

} // namespace

TViewerActions::TViewerActions(QObject *parent) : FMouseTools(new QActionGroup(parent))
{
    FMouseTools->setExclusionPolicy(QActionGroup::ExclusionPolicy::ExclusiveOptional);
    for (std::size_t i = 0; i < ActionTable.size(); ++i) {
        const TActionInfo &info = ActionTable[i];
        auto *const action = FActions[i] = new QAction(ThemeIcon(info.Icon), info.Hint, parent);
        action->setObjectName(info.Name);
        action->setCheckable(info.Kind != Command);
        if (info.Kind == MouseTool)
            FMouseTools->addAction(action);
    }
}

QAction *TViewerActions::Find(const QString &name) const
{
    const auto found =
        std::ranges::find_if(FActions, [&](const QAction *action) { return action->objectName() == name; });
    return found == FActions.end() ? nullptr : *found;
}

void TViewerActions::SetDisabled(TViewerAction action, TDisablingReason reason, bool value)
{
    std::uint8_t &reasons = FDisablingReasons[action];
    reasons = static_cast<std::uint8_t>(value ? reasons | reason : reasons & ~reason);
    FActions[action]->setEnabled(reasons == 0);
}

QRect DropDownRect(const QAction &action)
{
    for (QObject *object : action.associatedObjects()) {
        const auto *button = qobject_cast<QToolButton *>(object);
        if (button && button->isVisible())
            return {button->mapToGlobal(QPoint()), button->size()};
    }
    return {QCursor::pos(), QSize()};
}

void DropDown(const QAction &action, QMenu &menu)
{
    const QRect rect = DropDownRect(action);
    menu.popup(rect.topLeft() + QPoint(0, rect.height()));
}
