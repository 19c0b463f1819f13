/*
 * Fills the toolbar and the drop-down menus of the fluorography window and ties each command to a
 * handler. Most handlers look up the active panel or image when they run, so they follow the user
 * from panel to panel. The gamma box and the gamma menu both set the panel's curve, and
 * ShowGammaCorr brings the box into line. The display mode goes through SetShowInfoMode, whether
 * it comes from the menu or from the measurement button.
 */
#include "viewer/fluoro/fluorograph_frame.h"

#include "foundation/application.h"
#include "foundation/controls/arrow_button.h"
#include "foundation/theme.h"
#include "viewer/exchange/queues/image_send.h"
#include "viewer/fluoro/fluorograph_settings.h"
#include "viewer/frame/menus/display_menus.h"
#include "viewer/windows/dicom_header.h"

#include <QActionGroup>
#include <QSpinBox>
#include <QToolBar>

void TfrmAnalisImageFlu::CreateTools(QToolBar &tools)
{
    tools.setMovable(false);
    // The action belongs to the frame and the button to the toolbar. Both are returned, because
    // some callers need the button too, as zoom does for its menu.
    const auto add = [&](const char *name, const char *icon, const char *hint) {
        auto *const action = new QAction(ThemeIcon(icon), hint, this);
        action->setObjectName(name);
        auto *const button = new TkivArrowButton(&tools);
        button->setDefaultAction(action);
        button->setIconSize({BarIconSize(), BarIconSize()});
        tools.addWidget(button);
        return std::pair(action, button);
    };
    // The menu is captured by reference, so it has to live as long as the action; those passed
    // here are members of the frame.
    const auto addMenu = [&](const char *name, const char *icon, const char *hint, QMenu &menu) {
        QAction *const action = add(name, icon, hint).first;
        ConnectHandler(action, &QAction::triggered, this, [action, &menu] { DropDown(*action, menu); });
    };
    const auto addCommand = [&](const char *name, const char *icon, const char *hint, auto command) {
        ConnectHandler(add(name, icon, hint).first, &QAction::triggered, this, command);
    };
    const auto addTool = [&](const char *name, const char *icon, const char *hint) {
        const auto [action, button] = add(name, icon, hint);
        action->setCheckable(true);
        FMouseTools->addAction(action);
        return std::pair(action, button);
    };
    // At most one tool is on, and a click on the active one turns it off, which leaves the left
    // mouse button free.
    FMouseTools->setExclusionPolicy(QActionGroup::ExclusionPolicy::ExclusiveOptional);

    addMenu("sbtSmotrModeIsobr", "image_layout", "Режим просмотра изображений", ppmSmotrModeIsobr);
    sbtJarkKontr =
        addTool("sbtJarkKontr", "window_level", "Изменение яркости (контрастности) изображений").first;
    addCommand("sbtSetPalette", "negative", "Негатив/позитив",
               [this] { Panel().ChangePalettePositivNagativ(); });
    const auto [zoom, zoomButton] = addTool("sbtZoom", "zoom", "Изменение масштаба изображений");
    sbtZoom = zoom;
    zoomButton->setMenu(&ppmZoom);
    sbtIsmer = add("sbtIsmer", "measurements", "Измерения").first;
    sbtIsmer->setCheckable(true);
    addCommand("sbtFilter", "filter", "Фильтрация изображений", [this] { Filter(); });
    addCommand("sbtRotateImg", "rotate", "Вращение изображений",
               [this] { Panel().RotateImages90(rtmRight); });
    addCommand("sbtMirror", "mirror", "Зеркальное отображение", [this] { Panel().MirrorImages(mrX); });
    addCommand("sbtIsch", "source_image", "Исходное изображение", [this] { RestorePrimaryImage(); });
    addMenu("sbtSelect", "settings", "Дополнительные функции", ppmSelect);
    addCommand("sbtPrint", "print", "Печать изображений", [this] { Print(); });
    addMenu("sbtGammaCorr", "gamma", "Гамма-коррекция", ppmGammaCorr);
    edtGammaKorr = new QSpinBox(&tools);
    edtGammaKorr->setRange(-3, 3);
    edtGammaKorr->setToolTip("Гамма-коррекция");
    tools.addWidget(edtGammaKorr);
    // The box counts from -3 to 3 around no correction, while the panel takes a mode number: -3
    // becomes 5, 0 becomes 8 and 3 becomes 11. The modes 1, 3 and 4 of the gamma menu lie outside
    // that span.
    ConnectHandler(edtGammaKorr, &QSpinBox::valueChanged, this, [this](int value) {
        constexpr int noCorrection = 8;
        Panel().SetGammaCorr(value + noCorrection);
    });
    // The host brings the images: there is nothing that could load them again.
    add("sbtRefresh", "refresh", "Обновить (загрузить с сервера)").first->setEnabled(false);

    // Made only now, because it takes references to the panel, the button and the tool group,
    // which all have to exist. ImageChanged can run earlier and therefore tests the pointer.
    FIsmerDialog =
        std::make_unique<TIsmerDialogAction>(*this, *FPanelIsobr, *sbtIsmer, *FMouseTools, FDataModule);
    FIsmerDialog->OpensBeside = true;
    // Measurements would stay unseen if their display were off, so turning the tool on shows them.
    // Turning it off leaves the display as it is.
    ConnectHandler(sbtIsmer, &QAction::toggled, this, [this](bool on) {
        if (on)
            SetShowInfoMode(Panel().ShowInfoMode() | imIsmerVisible);
    });
    CreateLayoutMenu();
    CreateZoomMenu();
    CreateGammaMenu();
    CreateSelectMenu();
}

void TfrmAnalisImageFlu::CreateLayoutMenu()
{
    auto *const layouts = new QActionGroup(this);
    // The first entry gives the type, which lets the others be written as plain braces.
    for (const auto &[cols, rows] : {std::pair(1, 1),
                                     {1, 2},
                                     {2, 1},
                                     {2, 2},
                                     {2, 3},
                                     {3, 2},
                                     {3, 3},
                                     {3, 4},
                                     {4, 3},
                                     {4, 4},
                                     {4, 6},
                                     {6, 4},
                                     {5, 5},
                                     {5, 7},
                                     {7, 5}}) {
        QAction *const item = layouts->addAction(QStringLiteral("%1x%2").arg(cols).arg(rows));
        item->setCheckable(true);
        // Matches the single image per panel that the constructor sets up.
        item->setChecked(cols * rows == 1);
        // The numbers are copied into the handler, since the list they are bound to is gone by the
        // time the user clicks.
        ConnectHandler(item, &QAction::triggered, this,
                       [this, cols = cols, rows = rows] { Panel().SetColRowCount(cols, rows); });
    }
    ppmSmotrModeIsobr.addActions(layouts->actions());
}

void TfrmAnalisImageFlu::CreateZoomMenu()
{
    AddZoomCommands(ppmZoom, [this](const QString &caption, const TPanelCommand &command) {
        // The command is copied, as the handler outlives this call. Whether there is an image is
        // tested at the click, since the active one changes after the menu is built.
        ConnectHandler(ppmZoom.addAction(caption), &QAction::triggered, this, [this, command] {
            if (ActiveImage())
                command(Panel());
        });
    });
}

void TfrmAnalisImageFlu::CreateGammaMenu()
{
    for (const auto &[mode, caption] : {std::pair(1, "Нет"), {3, "Рентген легкие"}, {4, "Рентген кости"}})
        ConnectHandler(ppmGammaCorr.addAction(caption), &QAction::triggered, this, [this, mode = mode] {
            // The mode is set first and the box follows from the resulting curve. ShowGammaCorr
            // blocks the box's signals, so the step it shows does not overwrite the mode just
            // chosen.
            Panel().SetGammaCorr(mode);
            ShowGammaCorr();
        });
}

void TfrmAnalisImageFlu::CreateSelectMenu()
{
    const auto add = [this](const char *caption, auto command) {
        QAction *const item = ppmSelect.addAction(caption);
        ConnectHandler(item, &QAction::triggered, this, command);
        return item;
    };
    add("Выделить все", [this] { Panel().SelectAllImages(true); });
    add("Выделить видимые", [this] { Panel().SelectVisibleImages(); });
    add("Выделить диапазон", [this] { SelectRange(); });
    add("Выделить текущую серию", [this] { SelectCurrentSeries(); });
    add("Отменить выделение", [this] { Panel().SelectAllImages(false); });
    ppmSelect.addSeparator();
    AddTextItems();
    ppmSelect.addSeparator();
    add("Запись на CD", [this] { SaveCD(); });
    add("Экспорт на DICOM сервер", [this] { ExportImagesToDICOMServer(Panel(), FDataModule); });
    add("Отправить на консультацию", [this] { ExportImagesToKonsultServer(ImagesToSend(), FDataModule); });
    ppmSelect.addSeparator();
    QAction *const atlas = add("Атлас", [this] { SaveToAtlas(); });
    // Asked each time the menu opens, so the item appears only while there is a module to save to.
    // With the item as context, the connection ends when the item is deleted.
    ConnectHandler(&ppmSelect, &QMenu::aboutToShow, atlas,
                   [this, atlas] { atlas->setVisible(FDataModule.AtlasImagesSaveModule() != nullptr); });
}

void TfrmAnalisImageFlu::AddTextItems()
{
    // The group is exclusive, as it is by default, so plain text and DICOM text replace each
    // other. Measurements stay outside it and combine with either.
    auto *const texts = new QActionGroup(this);
    const auto add = [this](const char *caption, TShowInfoModeItem item) {
        QAction *const action = ppmSelect.addAction(caption);
        action->setCheckable(true);
        // The mode can change without this menu, through the measurement button or a change of the
        // active panel, so the check marks are read afresh at each opening.
        ConnectHandler(&ppmSelect, &QMenu::aboutToShow, action,
                       [this, action, item] { action->setChecked(Panel().ShowInfoMode() & item); });
        return action;
    };
    QAction *const text = texts->addAction(add("Текст", imText));
    QAction *const dicomText = texts->addAction(add("DICOM текст", imDICOMText));
    ConnectHandler(ppmSelect.addAction("DICOM заголовок"), &QAction::triggered, this, [this] {
        if (const IIsobr image = ActiveImage())
            ShowDICOMHeader(*image);
    });
    ppmSelect.addSeparator();
    QAction *const measurements = add("Измерения", imIsmerVisible);
    // It has to be triggered, not toggled: setting the check marks at opening emits toggled and
    // would otherwise change the mode. The mode is put together from all three items, so DICOM
    // text with measurements on gives imDICOMText | imIsmerVisible.
    for (QAction *const action : {text, dicomText, measurements})
        ConnectHandler(action, &QAction::triggered, this, [=, this] {
            SetShowInfoMode((text->isChecked()        ? imText
                             : dicomText->isChecked() ? imDICOMText
                                                      : 0)
                            | (measurements->isChecked() ? imIsmerVisible : 0));
        });
}

void TfrmAnalisImageFlu::SetShowInfoMode(int mode)
{
    // Kept in the shared settings so that SaveSettings writes it. The default and the active panel
    // of the large view are set too; the row keeps the mode it was built with.
    FluorographSettings().ShowInfoMode = static_cast<TShowInfoMode>(mode);
    FPanelIsobr->SetShowInfoModeDef(FluorographSettings().ShowInfoMode);
    Panel().SetShowInfoMode(FluorographSettings().ShowInfoMode);
}
