/*
 * Turns a table of captions and kinds into the viewer's actions and keeps track of why each one is
 * disabled. The constructor makes the group for the mouse tools and hands it with the table to
 * NewActions; from then on an action is found by using its enum value as an index. SetDisabled
 * collects reasons as bits, one byte for each action, and the action is enabled when its byte is
 * zero. DropDown opens a menu for an action and leaves it to DropDownRect to find the place.
 */
#include "viewer/frame/actions/actions.h"

#include "viewer/frame/actions/action_table.h"

#include <QCursor>
#include <QMenu>
#include <QToolButton>

namespace {

// The rows stand in the order of TViewerAction, so a new action goes into the enum and into this
// table at the same place. One row too many does not compile. One too few leaves a zeroed row at
// the end, which would name the first action again.
constexpr std::array<TActionInfo<TViewerAction>, ViewerActionCount> ActionTable = {{
    {actSetPanelsRowCol, akCommand, "panel_layout", "Раскладка серий изображений"},
    {actSetImagesRowCol, akCommand, "image_layout", "Раскладка изображений в серии"},
    {actSliceLine, akSwitch, "slice_lines", "Скан-линии"},
    {actSinchroScroll, akSwitch, "synchronous_scrolling", "Синхронизация серий"},
    {act3DCursor, akSwitch, "cursor_3d", "3D курсор"},
    {actSectorViewing, akSwitch, "sector_viewing", "Посекторный просмотр"},
    {actSetNegativPositiv, akCommand, "negative", "Негатив/позитив (установка палитры)"},
    {actCalcOptimWL, akCommand, "optimal_window", "Установка оптимального окна"},
    {actRotate90, akCommand, "rotate", "Вращение изображений"},
    {actMirror, akCommand, "mirror", "Зеркальное отображение"},
    {actSetImageFragment, akCommand, "fragment", "Выбор фрагмента изображения"},
    {actImagesMerge, akCommand, "images_merge", "Сшивка изображений"},
    {actSelectAreaHighDensity, akSwitch, "calcinats", "Автоматический анализ изображений"},
    {actPrimaryImage, akCommand, "source_image", "Исходное изображение"},
    {actSelectSerii, akSwitch, "series_panel", "Панель серий изображений"},
    {actSerijaPrior, akCommand, "series_previous", "Предыдущая серия"},
    {actSerijaNext, akCommand, "series_next", "Следующая серия"},
    {actSave, akCommand, "save", "Запись изображений в базу данных"},
    {actDelete, akCommand, "delete", "Удаление изображений"},
    {actImagePrior, akCommand, "image_previous", "Предыдущее изображение"},
    {actImageNext, akCommand, "image_next", "Следующее изображение"},
    {actSeriiPhase, akCommand, "series_phases", "Разделение серии по фазам исследования"},
    {actPrint, akCommand, "print", "Печать"},
    {actDICOMPrint, akCommand, "print_film", "Печать изображений"},
    {actDICOM_PRN_ADD, akCommand, "film_add", "Добавить в DICOM печать (CTRL-P)"},
    {actJarkContrastChange, akMouseTool, "window_level",
     "Изменение яркости, контрастности (установка окна плотности)"},
    {actZoom, akMouseTool, "zoom", "Изменение масштаба изображений"},
    {actLupa, akSwitch, "magnifier", "Лупа"},
    {actFiltr, akSwitch, "filter", "Фильтрация изображений"},
    {actGammaCorrection, akCommand, "gamma", "Гамма-коррекция"},
    {actExit, akCommand, "exit", "Выход"},
    {actIsmerLabel, akMouseTool, "text_label", "Нанесение надписей"},
    {actIsmerLabelNew, akMouseTool, "arrow_label", "Установка меток"},
    {actIsmerLine, akMouseTool, "distance", "Измерение линейных размеров"},
    {actIsmerUgol, akMouseTool, "angle", "Измерение углов"},
    {actIsmerUgol90, akMouseTool, "perpendicular", "Перпендикуляр к линии"},
    {actIsmerOblastj, akMouseTool, "region", "Выделение произвольной области"},
    {actMeasuringAdditional, akMouseTool, "more_measurements", "Дополнительный пакет измерений"},
    {actIsmerVolume, akSwitch, "volume", "Измерение объёма"},
    {actCalibration, akMouseTool, "calibration", "Калибровка изображения (установка эталона)"},
    {actIsmerOLD, akSwitch, "measurements", "Измерения"},
    {actDeleteIsmer, akCommand, "delete_measurements", "Удаление измерений"},
    {actSetMarker, akCommand, "image_marker", "Установка маркера"},
    {actProtocol, akCommand, "protocol", "Протокол исследования"},
    {actShowProtez, akSwitch, "prosthesis", "Выбор протеза"},
    {actStructurReportView, akCommand, "structured_report", "Структурированный отчет"},
    {actMPR, akSwitch, "mpr", "Мультипланарная реконструкция"},
    {actMPRSave, akCommand, "mpr_save", "Запись серии MPR в локальную БД"},
    {act3DObrab, akCommand, "volume_3d", "3D обработка"},
    {actVvodVideo, akCommand, "video_input", "Ввод видео"},
    {actVvodDICOM, akCommand, "dicom_input", "Ввод DICOM"},
    {actImport, akCommand, "import", "Импорт изображений"},
    {actExport, akCommand, "export", "Экспорт изображений"},
    {actSaveCD, akCommand, "disc", "Запись на CD"},
    {actAtlasImages, akCommand, "atlas", "Запись в атлас"},
    {actRefresh, akCommand, "refresh", "Обновить"},
    {actKino, akCommand, "cine", "Кино"},
    {actExportDICOMServer, akCommand, "send_server", "Экспорт на DICOM сервер"},
    {actSendConsultation, akCommand, "consultation", "Отправить на консультацию"},
    {actSetup, akCommand, "settings", "Установки (настройки)"},
}};
// The check runs while compiling, which is why the table has to be constexpr. A misplaced row
// stops the build instead of giving a button the caption of another command.
static_assert(IsInOrder(ActionTable));

} // namespace

// Members are initialised in the order of their declaration, so FMouseTools has to stay declared
// before FActions: NewActions is given the group already dereferenced. The parent owns the group.
TViewerActions::TViewerActions(QObject *parent)
    : FMouseTools(new QActionGroup(parent)), FActions(NewActions(ActionTable, *FMouseTools))
{
}

// Reasons are independent of one another, but calls with the same reason are not counted: one call
// with false takes the reason away, however often it was set before.
void TViewerActions::SetDisabled(TViewerAction action, TDisablingReason reason, bool value)
{
    std::uint8_t &reasons = FDisablingReasons[action];
    // With drNoImage and drSaving set the byte is 1 | 8 = 9. Taking drSaving away gives 9 & ~8 =
    // 1, and the action stays disabled; taking drNoImage away as well gives 0. The cast is there
    // because the operators work on int.
    reasons = static_cast<std::uint8_t>(value ? reasons | reason : reasons & ~reason);
    FActions[action]->setEnabled(reasons == 0);
}

QRect DropDownRect(const QAction &action)
{
    // An action can sit in menus and on several buttons at once, and the list holds them all. The
    // cast passes over what is not a tool button.
    for (QObject *object : action.associatedObjects()) {
        const auto *button = qobject_cast<QToolButton *>(object);
        // A button on a hidden panel has no place that the user could see. The first visible one
        // is taken.
        if (button && button->isVisible())
            return {button->mapToGlobal(QPoint()), button->size()};
    }
    // A default QSize is invalid, and so is the rectangle made from it. A caller can tell by
    // isValid() that there was no button.
    return {QCursor::pos(), QSize()};
}

void DropDown(const QAction &action, QMenu &menu)
{
    const QRect rect = DropDownRect(action);
    // A button at (100, 40) that is 30 high gets its menu at (100, 70). popup() returns at once,
    // unlike exec(), so the menu has to outlive this call and reports the choice through its
    // actions.
    menu.popup(rect.topLeft() + QPoint(0, rect.height()));
}
