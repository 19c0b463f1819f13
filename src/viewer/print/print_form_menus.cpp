/*
 * Fills the print window's popup menus and carries a choice of printer through to printing. Image
 * commands go through AddTo, which hands them the panel active at the click. Printer commands
 * write the choice into the settings, and SetTarget(StoredTarget()) then brings sheets, protocol
 * button and window title in line with it. Print reads the target back from the sheets and goes
 * either to the DICOM or to the paper path.
 */
#include "viewer/print/print_form.h"

#include "foundation/application.h"
#include "foundation/input_query.h"
#include "foundation/message_dialog.h"
#include "platform/text/locale_text.h"
#include "viewer/capture/capture_libraries.h"
#include "viewer/frame/frame_settings.h"
#include "viewer/print/film/dicom_print_dialog.h"
#include "viewer/print/film/film_printing.h"
#include "viewer/print/paper_printer_dialog.h"
#include "viewer/print/paper_printing.h"
#include "viewer/windows/select_images.h"
#include "viewer/windows/select_series.h"

#include <QPrinter>

#include <stdexcept>

// The menus of the print window and the choice of its printer.

TAddPanelCommand TfrmPrintIsobr::AddTo(QMenu &menu)
{
    // The returned function keeps a reference to the menu, so the menu must outlive it; the
    // callers pass member menus. Each command is copied into its handler and is skipped unless
    // there is an active panel with an active image, so commands may use ActiveImage() unchecked.
    return [this, &menu](const QString &caption, const TPanelCommand &command) {
        ConnectHandler(menu.addAction(caption), &QAction::triggered, this, [this, command] {
            if (FActivePanel && FActivePanel->ActiveImage())
                command(*FActivePanel);
        });
    };
}

void TfrmPrintIsobr::CreateSelectMenu()
{
    const TAddPanelCommand add = AddTo(ppmSelect);
    add("Выделить все", [](TPanelImage &panel) { panel.SelectAllImages(true); });
    add("Выделить видимые", [](TPanelImage &panel) { panel.SelectVisibleImages(); });
    add("Выделить диапазон", [](TPanelImage &panel) {
        QString text;
        if (ShowInputQuery("Ввод данных",
                           "Введите диапазон номеров изображений\r(например: 1/1, 1/3, 2/5 - 2/12)", text))
            panel.SelectDiapasonImages(text);
    });
    add("Выделить текущую серию", [](TPanelImage &panel) {
        // A film has no series number to go by here and is passed as -1. A cell without an image
        // selects nothing.
        if (const IIsobr image = panel.ActiveImage()->IsobrView())
            panel.SelectSeriesImages(image->IsKino() ? -1 : image->DataID().NumberSerii);
    });
    add("Выделить через ...", &AskAndSelectImages);
    add("Отменить выделение", [](TPanelImage &panel) { panel.SelectAllImages(false); });
    ppmSelect.addSeparator();
    // The same two menu objects also hang on tool buttons, so their entries are built once, in
    // CreateDisplayMenus.
    ppmSelect.addMenu(&ppmSetPalette)->setText("Установка палитры");
    ppmSelect.addMenu(&ppmSetWindow)->setText("Установка окна");
    ppmSelect.addSeparator();

    // Both bits, item and instead, are cleared and then item is set if it was checked. Checking
    // the DICOM text thus removes imText, while measurements pass 0 as instead and touch no other
    // bit. FActivePanel isn't tested, because GetSelectPopupMenu passes its panel to
    // SetActivePanel before the menu opens.
    const auto addInfo = [this](const char *caption, TShowInfoMode item, TShowInfoMode instead) {
        QAction *const action = ppmSelect.addAction(caption);
        action->setCheckable(true);
        ConnectHandler(action, &QAction::triggered, this, [=, this](bool checked) {
            const TShowInfoMode others =
                static_cast<TShowInfoMode>(FActivePanel->ShowInfoMode() & ~(item | instead));
            ShowInfoMode(checked ? others | item : others);
        });
        // Marks are refreshed at each opening, as the modes differ from panel to panel. setChecked
        // doesn't emit triggered, so this refresh changes no panel.
        ConnectHandler(&ppmSelect, &QMenu::aboutToShow, action, [=, this] {
            const TShowInfoMode mode = FActivePanel->ShowInfoMode();
            const bool isHidden = item == imDICOMText && mode & imText; // only one text is shown
            action->setChecked(mode & item && !isHidden);
        });
    };
    addInfo("Текст", imText, imDICOMText);
    addInfo("DICOM текст", imDICOMText, imText);
    addInfo("Измерения", imIsmerVisible, 0);
    addInfo("Скан-план", imShowRefImage, 0);
}

void TfrmPrintIsobr::SelectSeries()
{
    const QRect button = DropDownRect(Action(paSelectSerii));
    // An empty choice means that nothing was picked, and the panel keeps its images.
    const auto choice = SelectSeriiImages(FIsobrList, FDataModule, button.bottomLeft());
    if (choice && FActivePanel)
        FActivePanel->AssignImageList(FIsobrList, choice->Filter, choice->All);
}

QMenu *TfrmPrintIsobr::GetSelectPopupMenu(TPanelImage *panel)
{
    SetActivePanel(panel);
    return &ppmSelect;
}

void TfrmPrintIsobr::ShowInfoMode(TShowInfoMode mode)
{
    // The source panel's mode has a setting of its own; that of a panel on a sheet is stored as
    // part of the page layout.
    FActivePanel->SetShowInfoMode(mode);
    if (FActivePanel == FPanelImage)
        Settings().ShowInfoModeSel = mode;
    else
        StorePageLayout();
}

void TfrmPrintIsobr::CreateDisplayMenus()
{
    // viewer is captured by reference, so the default window follows the viewer settings as they
    // are at the click. Presets are captured by value, because the list they come from is gone by
    // then.
    const TFrameSettings &viewer = FrameSettings();
    const TAddPanelCommand window = AddTo(ppmSetWindow), palette = AddTo(ppmSetPalette);
    window("По умолчанию", [&viewer](TPanelImage &panel) {
        panel.CalcOptimumWindowWidthCenterImages(viewer.WindowWidthOptimalScale,
                                                 viewer.WindowCenterOptimalScale,
                                                 viewer.GammaCorrIndexOptimal, viewer.FilterOptimal);
    });
    ppmSetWindow.addSeparator();
    // Qt takes a single & in a menu text as the mark of a shortcut key; doubled, it is shown as
    // written.
    for (const TWindowWCData &preset : FDataModule.LexemIMG().GetWindowWidthCenterDataList())
        window(QString(preset.WindowCaption).replace('&', "&&"), [preset](TPanelImage &panel) {
            panel.SetWindowWidthCenterImages(preset.WWidth, preset.WCenter);
        });
    palette("По умолчанию", [](TPanelImage &panel) { // the one that captured pictures get
        panel.SetPaletteImages(static_cast<TPaletteType>(CaptureLibraries().TipPalette));
    });
    ppmSetPalette.addSeparator();
    AddPaletteCommands(palette);

    const TAddPanelCommand zoom = AddTo(ppmZoom);
    AddZoomCommands(ppmZoom, zoom);
    // The panel argument can be ignored: AddTo passes FActivePanel, which ZoomToRealSize uses
    // itself.
    zoom("истинный размер", [this](TPanelImage &) { ZoomToRealSize(100); });
    zoom("% от истинного размера", [this](TPanelImage &) { AskRealSizePercent(); });
}

// A millimetre of the image takes one of the sheet.
void TfrmPrintIsobr::ZoomToRealSize(double percent)
{
    // The percentage scales the sheet size handed over while the paper size stays: at 50 percent,
    // 10 mm of the image take 5 mm of the sheet.
    FActivePanel->ZoomImagesToRealSize(FSheets->Target().PageSizeMM(),
                                       FSheets->SheetSize() * (percent / 100));
}

void TfrmPrintIsobr::AskRealSizePercent()
{
    QString text = FloatToStrShort(Settings().ZoomRealProc, 1);
    if (!ShowInputQuery("Ввод данных", "Масштаб печати в % от истинного размера", text))
        return;
    const auto percent = StrToFloat(text.trimmed());
    // Text that is no number, zero, negative values and anything above 10000 raise. The negated
    // form of the test turns away NaN too, as its comparisons are false. The setting is written
    // after the test, so a bad entry leaves the old percentage.
    if (!percent || !(*percent > 0 && *percent <= 10000))
        throw std::runtime_error(QStringLiteral("%1 - неправильно задан масштаб.").arg(text).toStdString());
    Settings().ZoomRealProc = *percent;
    ZoomToRealSize(*percent);
}

void TfrmPrintIsobr::CreatePrinterMenu()
{
    // Returns the action so that a caller can go on to make it checkable. The command may take the
    // checked state or nothing.
    const auto add = [this](const char *caption, auto command) {
        QAction *const item = ppmPrinterSelect.addAction(caption);
        ConnectHandler(item, &QAction::triggered, this, command);
        return item;
    };
    add("WINDOWS принтеры", [this] { ChoosePaperPrinter(); });
    add("DICOM принтеры", [this] { ChooseDICOMPrinter(); });
    if (FPrintNew) {
        ppmPrinterSelect.addSeparator();
        // This is the action behind the check box in the tool column, so both show one state.
        ppmPrinterSelect.addAction(actADDPageAuto);
        QAction *const onTop = add("Поверх всех окон", [this](bool checked) {
            Settings().FormStyleOnTopDCM = checked;
            // Changing a window flag hides a window that is already visible, hence the show()
            // after it.
            setWindowFlag(Qt::WindowStaysOnTopHint, checked);
            show();
        });
        onTop->setCheckable(true);
        // setChecked emits toggled but not triggered, so the handler above doesn't run here. The
        // flag is therefore set directly, and no show() is needed as the window isn't open yet.
        onTop->setChecked(Settings().FormStyleOnTopDCM);
        setWindowFlag(Qt::WindowStaysOnTopHint, onTop->isChecked());
    }
    // Without a settings file there is nowhere to save to, so the entries for saving and resetting
    // are left out.
    if (FSettingsFile.isEmpty())
        return;
    ppmPrinterSelect.addSeparator();
    add("Настройки сохранить", [this] { SaveSettings(); });
    add("Настройки по умолчанию", [this] { ResetPrintSettings(FPrintNew, FSettingsFile); });
}

void TfrmPrintIsobr::SaveSettings()
{
    // The page layout goes into the settings first, so that it is written together with the
    // window's place and size.
    StorePageLayout();
    TPrintSettings &settings = Settings();
    settings.WindowPosX = x();
    settings.WindowPosY = y();
    settings.Width = width();
    settings.Height = height();
    if (FPanelImage)
        settings.WidthPanelView = FPanelImage->width();
    SavePrintSettings(FPrintNew, FSettingsFile);
}

TPrintTarget TfrmPrintIsobr::StoredTarget() const
{
    const TPrintSettings &settings = Settings();
    // Multiplying by 1.0 makes each margin a double, since braces refuse a narrowing conversion
    // from an integer.
    return {settings.DICOMPrinter,
            settings.Film(),
            {1.0 * settings.OtstLeftMM, 1.0 * settings.OtstTopMM, 1.0 * settings.OtstRightMM,
             1.0 * settings.OtstBottomMM}};
}

// Makes a target current. For a film printer the protocol is hidden before the sheets change over,
// and the title names the printer, format, medium and L or P in place of the paper printer.
// EnableProtocol comes last because it asks the sheets for their new target.
void TfrmPrintIsobr::SetTarget(const TPrintTarget &target)
{
    QString printer = PaperPrinter().printerName();
    if (target.DICOMPrinter) {
        FSheets->SetProtocolVisible(false);
        // All four values go into one arg() call, so a percent sign with a digit inside a
        // description isn't taken for a placeholder.
        printer = QStringLiteral("%1 - %2 %3 %4")
                      .arg(StoredPrinter().Description, target.Film.PageFormat, target.Film.MediumType,
                           target.Film.Orientation == dpoLandSCape ? "L" : "P");
    }
    FSheets->SetTarget(target);
    EnableProtocol();
    setWindowTitle("Печать изображений: " + printer);
}

void TfrmPrintIsobr::EnableProtocol()
{
    Action(paProtocol).setEnabled(!FSheets->Target().DICOMPrinter && FSheets->HasProtocol());
    // The handler of paProtocol listens to triggered, so setting the mark here doesn't call
    // ShowProtocol.
    Action(paProtocol).setChecked(FSheets->ProtocolVisible());
}

// Of an unknown printer everything is empty.
TDICOMPrinterData TfrmPrintIsobr::StoredPrinter() const
{
    return FDataModule.ReferenceTables()
        .GetDICOMPrinterData(Settings().DICOMPrinterID)
        .value_or(TDICOMPrinterData());
}

void TfrmPrintIsobr::ChoosePaperPrinter()
{
    if (!AskPaperPrinter(this, PaperPrinter()))
        return;
    // StoredTarget reads this flag, so it must be written before the call below. A cancelled
    // dialog returns earlier and leaves the target alone.
    Settings().DICOMPrinter = false;
    SetTarget(StoredTarget());
}

void TfrmPrintIsobr::ChooseDICOMPrinter()
{
    TPrintSettings &settings = Settings();
    // The dialog works on a copy of the film format, which goes back into the settings field by
    // field once it is accepted.
    TFilmFormat film = settings.Film();
    if (!ExecuteDICOMPrintDialog(this, FDataModule.ReferenceTables(), settings.DICOMPrinterID, film))
        return;
    settings.DICOMPrinter = true;
    settings.DICOMPageFormat = film.PageFormat;
    settings.DicomMediumType = film.MediumType;
    settings.DICOMPageOrientation = film.Orientation;
    SetTarget(StoredTarget());
}

void TfrmPrintIsobr::Print()
{
    if (FSheets->Target().DICOMPrinter) {
        const TDICOMPrinterData printer = StoredPrinter();
        if (ShowMessageDlg(QStringLiteral("Печать на DICOM принтере \"%1\".").arg(printer.Description),
                           mtInformation, {mbOK, mbCancel})
            == mrOk)
            StartDICOMPrint(*FSheets, printer);
        return;
    }
    std::vector<int> tabs;
    if (!AskPrintedSheets(*FSheets, tabs))
        return;
    // The print dialog may have switched to another printer, so the title is set again.
    setWindowTitle("Печать изображений: " + PaperPrinter().printerName());
    PrintSheets(*FSheets, tabs);
    // Reached only if PrintSheets didn't raise, so a failed job isn't reported as a printed
    // protocol. The first chosen sheet decides: a range from page 3 asks about tab 2.
    if (FSheets->ProtocolView(tabs.front()))
        FDataModule.ProtocolPrintered(FProtocol.Data.CardID, FProtocol.Data.ProtocolID,
                                      FProtocol.Data.ProtocolType);
}
