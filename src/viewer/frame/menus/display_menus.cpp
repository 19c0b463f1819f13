/*
 * Builds four menus whose items act on the panel that is active when they are chosen. Add wraps a
 * command so that it runs only while that panel shows an image, and AddTo lends this wrapping to
 * the free functions that fill the zoom and palette menus. The window menu has two fixed items and
 * a tail that is rebuilt from the presets when it opens or when SetWindowByKey needs it.
 * SetWindowByKey finds its item by position.
 */
#include "viewer/frame/menus/display_menus.h"

#include "foundation/application.h"
#include "foundation/window_placement.h"
#include "viewer/module/lexem_images.h"
#include "viewer/panels/viewing_area.h"

namespace {

constexpr int FixedWindows = 2; // of the image itself

bool ShowsImage(const TPanelImage &panel)
{
    // The commands use ActiveImage() without a test of their own and rely on this one.
    const TImageView *view = panel.ActiveImage();
    return view && view->IsobrView() && !view->IsobrView()->Empty();
}

} // namespace

TDisplayMenus::TDisplayMenus(const TViewerActions &actions, TfrmPanelImageAll &panels, TLexemImages &presets)
    : QObject(&panels), FPanels(panels), FPresets(presets)
{
    CreateWindowMenu();
    AddZoomCommands(ppmZoom, AddTo(ppmZoom));
    Add(ppmZoom, "истинный размер", [](TPanelImage &panel) {
        const TMonitorMetrics monitor = GetMonitorMetrics(panel);
        panel.ZoomImagesToRealSize(QSizeF(monitor.HorzSizeMM, monitor.VertSizeMM),
                                   QSizeF(monitor.HorzRes, monitor.VertRes));
    });
    AddPaletteCommands(AddTo(ppmSetPalette));
    CreateGammaMenu();
    // setMenu does not take ownership; the menus are members and go with this object.
    actions[actJarkContrastChange].setMenu(&ppmSetWindow);
    actions[actZoom].setMenu(&ppmZoom);
    actions[actSetNegativPositiv].setMenu(&ppmSetPalette);
    const QAction &gamma = actions[actGammaCorrection];
    ConnectHandler(&gamma, &QAction::triggered, this, [this, &gamma] { DropDown(gamma, ppmGammaCorr); });
}

TAddPanelCommand TDisplayMenus::AddTo(QMenu &menu)
{
    return
        [this, &menu](const QString &caption, const TPanelCommand &command) { Add(menu, caption, command); };
}

void TDisplayMenus::Add(QMenu &menu, const QString &caption, const TPanelCommand &command)
{
    // The panel is looked up at the click, not when the menu is built. Without an image the click
    // does nothing.
    ConnectHandler(menu.addAction(caption), &QAction::triggered, this, [this, command] {
        if (TPanelImage *const panel = FPanels.ActivePanel(); panel && ShowsImage(*panel))
            command(*panel);
    });
}

void TDisplayMenus::CreateWindowMenu()
{
    // The order counts: these two items have positions 0 and 1, the separator has 2, and the
    // stored windows begin at 3. InitWindowWidthLevel and SetWindowByKey reckon with that.
    Add(ppmSetWindow, "Исходное окно - 0", [](TPanelImage &panel) { panel.RestoreWindowWidthLevel(); });
    Add(ppmSetWindow, "Текущее окно для всех - 1", [](TPanelImage &panel) {
        const TIsobrPanelData &data = *panel.ActiveImage()->IsobrData();
        panel.SetWindowWidthCenterImages(data.WindowWidth, data.WindowCenter);
    });
    ppmSetWindow.addSeparator();
    ConnectHandler(&ppmSetWindow, &QMenu::aboutToShow, this, &TDisplayMenus::InitWindowWidthLevel);
}

// Each time, for somebody may have edited the table.
void TDisplayMenus::InitWindowWidthLevel()
{
    // A copy of the list, since deleting an action takes it out of the menu. The two fixed items
    // and the separator are skipped.
    const auto items = ppmSetWindow.actions();
    for (QAction *item : items.mid(FixedWindows + 1))
        delete item;
    int key = FixedWindows;
    // A single ampersand would mark a shortcut letter, so it is doubled. Both texts go into one
    // arg call, so a "%2" inside a caption is not taken for a placeholder.
    for (const TWindowWCData &window : FPresets.GetWindowWidthCenterDataList())
        Add(ppmSetWindow,
            QStringLiteral("%1 - %2").arg(QString(window.WindowCaption).replace('&', "&&"),
                                          QString::number(key++)),
            [window](TPanelImage &panel) {
                panel.SetWindowWidthCenterImages(window.WWidth, window.WCenter);
            });
}

bool TDisplayMenus::SetWindowByKey(int digit)
{
    // The menu may not have been opened yet, or its tail may be out of date.
    if (digit >= FixedWindows)
        InitWindowWidthLevel();
    // The separator takes a place of its own: digit 1 is position 1, but digit 2 is position 3.
    // Past the end value() gives null, and the result is false. An item that exists gives true
    // even if no image is shown.
    QAction *const item = ppmSetWindow.actions().value(digit < FixedWindows ? digit : digit + 1);
    if (item)
        item->trigger();
    return item;
}

void AddZoomCommands(QMenu &menu, const TAddPanelCommand &add)
{
    for (const int percent : {800, 400, 300, 200, 150, 100, 75, 50, 25, 10})
        add(QStringLiteral("%1%").arg(percent), [percent](TPanelImage &panel) {
            // Zooms about the middle of the view: 150% in a view of 640 by 480 means a factor of
            // 1.5 around (320, 240).
            const QSize view = panel.ActiveImage()->size();
            panel.ZoomImages(percent / 100.0, false, {view.width() / 2, view.height() / 2});
        });
    menu.addSeparator();
    add("по наименьшему размеру", [](TPanelImage &panel) { panel.ZoomImagesToMaxMinSize(zmMin); });
    add("по наибольшему размеру", [](TPanelImage &panel) { panel.ZoomImagesToMaxMinSize(zmMax); });
}

void AddPaletteCommands(const TAddPanelCommand &add)
{
    // The captions must stand in the order of TPaletteType from tpGray on, for the type is counted
    // up along them. An entry put in between would shift those behind it.
    int type = tpGray;
    for (const char *caption :
         {"Серая", "Инверсная", "3 цвета", "5 цветов", "9 цветов", "Сине-красная", "Красно-желтая"})
        add(caption, [palette = static_cast<TPaletteType>(type++)](TPanelImage &panel) {
            panel.SetPaletteImages(palette);
        });
}

void TDisplayMenus::CreateGammaMenu()
{
    struct TCurve {
        const char *Caption;
        int Mode;
    };
    // The mode goes to SetGammaCorr as it stands, so the numbers, which leave out 8, must not be
    // renumbered to close the gap.
    const auto add = [this](QMenu &menu, std::initializer_list<TCurve> curves) {
        for (const TCurve &curve : curves)
            Add(menu, curve.Caption, [mode = curve.Mode](TPanelImage &panel) { panel.SetGammaCorr(mode); });
    };
    add(ppmGammaCorr, {{"Нет", 1}, {"DICOM LUT", 2}, {"Рентген легкие", 3}, {"Рентген кости", 4}});
    add(*ppmGammaCorr.addMenu("Экспоненциальная"), {{"сильная", 5}, {"средняя", 6}, {"слабая", 7}});
    add(*ppmGammaCorr.addMenu("Логарифмическая"), {{"слабая", 9}, {"средняя", 10}, {"сильная", 11}});
    add(*ppmGammaCorr.addMenu("S-образная"), {{"слабая", 12}, {"средняя", 13}, {"сильная", 14}});
}
