/*
 * Builds the print window and ties its parts together: the sheets in a splitter, the study's own
 * image panel beside them when the form serves one study, and a column of buttons and spin boxes.
 * Actions are the hub, since buttons, check boxes and menus all switch the same QAction objects,
 * whose handlers act on FActivePanel or FSheets. The constructor's order matters: settings are
 * loaded first, actions come before the tools that show them, and a page exists before the print
 * target is set. The destructor takes the sheets and panels down while the form is still whole.
 */
#include "viewer/print/print_form.h"

#include "foundation/application.h"
#include "foundation/controls/arrow_button.h"
#include "foundation/window_placement.h"
#include "image_model/study/study_item.h"
#include "viewer/frame/actions/action_table.h"
#include "viewer/frame/frame_settings.h"
#include "viewer/panels/scroll_bar.h"
#include "viewer/panels/window_notices.h"
#include "viewer/print/sheet_edges.h"

#include <QActionGroup>
#include <QCheckBox>
#include <QGridLayout>
#include <QGroupBox>
#include <QLabel>
#include <QRadioButton>
#include <QScreen>
#include <QSpinBox>
#include <QSplitter>
#include <QTimer>

#include <algorithm>

namespace {

// In the order of the buttons, two in a row.
constexpr std::array<TActionInfo<TPrintAction>, PrintActionCount> ActionTable = {{
    {paPrint, akCommand, "print", "Печать изображений"},
    {paPrintSetup, akCommand, "printer_setup", "Выбор принтера, настройка печати"},
    {paAddPage, akCommand, "sheet_add", "Добавить страницу"},
    {paDeletePage, akCommand, "sheet_delete", "Удалить страницу"},
    {paMoveToList, akCommand, "to_sheet", "Перенос изображений на лист"},
    {paDeleteImage, akCommand, "sheet_images_delete", "Удаление изображений"},
    {paProtocol, akSwitch, "protocol", "Протокол исследования"},
    {paSelectSerii, akCommand, "series_panel", "Выбор серии изображений"},
    {paClearAll, akCommand, "sheets_clear", "Очистить все"},
    {paJarkKontr, akMouseTool, "window_level", "Изменение яркости (контрастности) изображений"},
    {paMoveImage, akMouseTool, "sheet_area_move", "Перемещение панели изображений на листе"},
    {paZoom, akMouseTool, "zoom", "Изменение масштаба изображений"},
    {paPositivNegativ, akCommand, "negative", "Негатив/позитив"},
    {paRotate, akCommand, "rotate", "Вращение изображений"},
    {paMirror, akCommand, "mirror", "Зеркальное отображение"},
    {paSetLabel, akMouseTool, "text_label", "Нанесение надписей"},
    {paSetMetka, akMouseTool, "arrow_label", "Установка меток"},
    {paIsmerLine, akMouseTool, "distance", "Измерение линейных размеров"},
    {paIsmerUgol, akMouseTool, "angle", "Измерение углов"},
    {paPriorImage, akCommand, "source_image", "Исходное изображение"},
    {paExit, akCommand, "exit", "Выход"},
}};
// Action() indexes FActions with the enumerator, so a row out of enum order would give a button
// the command of another.
static_assert(IsInOrder(ActionTable));

// It can't be minimised: its viewer, which it blocks, would look dead.
constexpr Qt::WindowFlags AboveItsViewer = Qt::Dialog | Qt::CustomizeWindowHint | Qt::WindowTitleHint
                                           | Qt::WindowSystemMenuHint | Qt::WindowMaximizeButtonHint
                                           | Qt::WindowCloseButtonHint;

// The box has no parent yet; the layout it is added to gives it one. Counts begin at 1, so a
// layout without columns or rows can't be entered.
QSpinBox *NewCount(int maximum)
{
    auto *const edit = new QSpinBox;
    edit->setRange(1, maximum);
    edit->setKeyboardTracking(false); // a layout for each digit would lose images
    return edit;
}

} // namespace

// The protocol is moved in and kept for the form's life, while the image list stays the caller's
// and must outlive the form. printNew also picks the window kind: a window of its own, or a dialog
// above the viewer.
TfrmPrintIsobr::TfrmPrintIsobr(QWidget *parent, const TdtmAnalisIMG &dataModule, TIsobrList &images,
                               TPrintedProtocol protocol, const QString &settingsFile, bool printNew)
    : QWidget(parent, printNew ? Qt::Window : AboveItsViewer),
      TModuleImageForm(dataModule),
      FIsobrList(images),
      FProtocol(std::move(protocol)),
      FSettingsFile(settingsFile),
      FPrintNew(printNew)
{
    // Settings have to be in place before anything is built: CreateActions, CreateSourcePanel and
    // CreateFirstPage all read them.
    if (FSettingsFile.isEmpty()) {
        SetStandalonePrintSettings(printNew);
    } else {
        FrameSettings().LoadFrameSettings(FSettingsFile); // no viewer may have done so
        LoadPrintSettings(printNew, FSettingsFile);
    }
    CreateActions();

    auto *const splitter = new QSplitter;
    splitter->setChildrenCollapsible(false);
    FSheets = new TPrintSheets(splitter);
    // Created after the sheets, yet it lies to their left, because CreateSourcePanel inserts it at
    // index 0.
    if (!printNew)
        CreateSourcePanel(splitter);
    FSheetEdges = new TSheetEdges(*FSheets);
    ScrollBar2 = new ThxScrollBar(Qt::Horizontal, FSheets);
    ScrollBar2->setMinimumWidth(160);
    FSheets->TabRow().addWidget(ScrollBar2);
    // The page and its active panel are looked up at each move of the bar, so the handler stays
    // right when the user changes tabs. With no current page or no active panel the move does
    // nothing.
    ConnectHandler(ScrollBar2, &QScrollBar::valueChanged, this, [this](int position) {
        if (const auto *const page = FSheets->PanelImagePrintCurr(); page && page->ActivePanel())
            page->ActivePanel()->ScrollImages(position);
    });

    auto *const layout = new QHBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->addWidget(splitter, 1);
    layout->addWidget(CreateTools());
    // CreateTools has already hung three of these menus on buttons. That works while they are
    // empty, because the menus are members and their addresses don't change.
    CreateSelectMenu();
    CreateDisplayMenus();
    CreatePrinterMenu();

    // The first page is added before OnTabChange is set, so adding it can't call TabChanged
    // through that hook on a half-built form. The direct call afterwards does the first update.
    CreateFirstPage();
    SetTarget(StoredTarget());
    FSheets->OnTabChange = [this] { TabChanged(); };
    TabChanged();
    PlaceWindow();
}

TfrmPrintIsobr::~TfrmPrintIsobr()
{
    Tag = -1;
    // The layout is stored while the sheets and panels still exist. They are then deleted by hand,
    // because the QWidget base would delete its children only after this class's members are gone,
    // and the source panel holds a pointer to this form. FSheetEdges goes before FSheets, which it
    // was built on; FPanelImage may be null.
    StorePageLayout();
    delete FSheetEdges;
    delete FSheets;
    delete FPanelImage;
}

TfrmPrintIsobr *OpenPrintForm(const QWidget &viewer, const TdtmAnalisIMG &dataModule, TIsobrList &images,
                              TPrintedProtocol protocol, const QString &settingsFile)
{
    auto *const form =
        new TfrmPrintIsobr(viewer.window(), dataModule, images, std::move(protocol), settingsFile, false);
    // Closing the window, by paExit too, deletes the form, so the returned pointer is good only
    // until then.
    form->setAttribute(Qt::WA_DeleteOnClose);
    form->setWindowModality(Qt::WindowModal);
    form->show();
    return form;
}

// Runs before the sheets and the scroll bar exist, so the handlers reach them through members at
// the time of the call, and initial check states are set before the handlers are connected.
void TfrmPrintIsobr::CreateActions()
{
    FMouseTools = new QActionGroup(this);
    FActions = NewActions(ActionTable, *FMouseTools);
    // The collecting form reuses the paMoveToList button for exporting the project and hides two
    // actions; CreateTools then leaves those out.
    if (FPrintNew) {
        Action(paMoveToList).setIcon(ThemeIcon("sheets_export"));
        Action(paMoveToList).setText("Экспорт проекта печати в файл");
        Action(paProtocol).setVisible(false);
        Action(paSelectSerii).setVisible(false); // films come from viewers, not from this list
    }
    const auto on = [this](TPrintAction action, auto command) {
        ConnectHandler(&Action(action), &QAction::triggered, this, command);
    };
    // Wraps a panel command so that it does nothing while no panel is active. The panel is the one
    // active at the click, not at the time of connecting.
    const auto onPanel = [&](TPrintAction action, const TPanelCommand &command) {
        on(action, [this, command] {
            if (FActivePanel)
                command(*FActivePanel);
        });
    };
    on(paPrint, [this] { Print(); });
    on(paPrintSetup, [this] { ppmPrinterSelect.popup(DropDownRect(Action(paPrintSetup)).bottomLeft()); });
    on(paAddPage, [this] { AddPage(); });
    on(paDeletePage, [this] { FSheets->DeletePage(FSheets->TabIndex()); });
    on(paMoveToList, [this] { MoveToSheet(); });
    on(paDeleteImage, [this] { DeleteImages(); });
    on(paClearAll, [this] { ClearAll(); });
    on(paProtocol, [this](bool checked) { ShowProtocol(checked); });
    on(paSelectSerii, [this] { SelectSeries(); });
    on(paExit, [this] { close(); });
    onPanel(paPositivNegativ, [](TPanelImage &panel) { panel.ChangePalettePositivNagativ(); });
    onPanel(paRotate, [](TPanelImage &panel) { panel.RotateImages90(rtmRight); });
    onPanel(paMirror, [](TPanelImage &panel) { panel.MirrorImages(mrX); });
    onPanel(paPriorImage, [](TPanelImage &panel) { panel.RestorePrimaryImages(); });
    // toggled and not triggered: when another tool of the group is chosen, this one is switched
    // off without being triggered, and MoveArea would stay set.
    ConnectHandler(&Action(paMoveImage), &QAction::toggled, this,
                   [this](bool checked) { FSheetEdges->MoveArea = checked; });

    FInsertMode = new QAction("вставка", this);
    FInsertMode->setCheckable(true);
    actADDPageAuto = new QAction("Автодобавление страниц", this);
    actADDPageAuto->setCheckable(true);
    // Checked before connecting on purpose: the handler uses ScrollBar2, which is still null here.
    // The same goes for FProtocolSeparately and FSheets below.
    actADDPageAuto->setChecked(FPrintNew && Settings().NewPageAuto);
    ConnectHandler(actADDPageAuto, &QAction::toggled, this, [this](bool checked) {
        Settings().NewPageAuto = checked;
        ScrollBar2->setVisible(!checked);
    });
    FProtocolSeparately = new QAction("Протокол отдельно", this);
    FProtocolSeparately->setCheckable(true);
    FProtocolSeparately->setChecked(Settings().ProtocolSeparately);
    ConnectHandler(FProtocolSeparately, &QAction::toggled, this, [this](bool checked) {
        Settings().ProtocolSeparately = checked;
        FSheets->SetProtocolSeparately(checked);
    });
}

QWidget *TfrmPrintIsobr::CreateTools()
{
    auto *const tools = new QWidget;
    auto *const layout = new QVBoxLayout(tools);
    layout->setContentsMargins(6, 6, 6, 6);
    auto *const buttons = new QGridLayout;
    buttons->setSpacing(2);
    layout->addLayout(buttons);
    int place = 0;
    // place counts visible buttons only, so hidden actions leave no holes. Place 5 is row 2,
    // column 1. In the collecting form paProtocol and paSelectSerii drop out, and paClearAll,
    // ninth in the table, takes place 6: row 3, column 0.
    for (QAction *const action : FActions) {
        if (!action->isVisible())
            continue;
        auto *const button = new TkivArrowButton;
        button->setDefaultAction(action);
        button->setIconSize({BarIconSize(), BarIconSize()});
        button->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
        button->SetGlyphGrayed(Settings().GrayGlyphButton);
        for (const auto &[owner, menu] :
             {std::pair(paJarkKontr, &ppmSetWindow), {paPositivNegativ, &ppmSetPalette}, {paZoom, &ppmZoom}})
            if (action == FActions[owner])
                button->setMenu(menu);
        buttons->addWidget(button, place / 2, place % 2);
        ++place;
    }
    layout->addWidget(CreateLayoutEdits());

    // Box and action are connected both ways, so a switch made in a menu shows in the box as well.
    // This doesn't loop, since toggled comes only when the state really changes.
    const auto addCheckBox = [&](QAction &action) {
        auto *const box = new QCheckBox(action.text());
        box->setChecked(action.isChecked());
        ConnectHandler(box, &QCheckBox::toggled, &action, &QAction::setChecked);
        ConnectHandler(&action, &QAction::toggled, box, &QCheckBox::setChecked);
        layout->addWidget(box);
    };
    auto *const transfer = new QGroupBox("Перенос");
    auto *const choices = new QVBoxLayout(transfer);
    auto *const replace = new QRadioButton("замена"), *const insert = new QRadioButton(FInsertMode->text());
    replace->setChecked(true);
    choices->addWidget(replace);
    choices->addWidget(insert);
    // One connection is enough: the two radio buttons share a parent and exclude each other, so
    // choosing the other one unchecks this one and sends false.
    ConnectHandler(insert, &QRadioButton::toggled, FInsertMode, &QAction::setChecked);
    layout->addWidget(transfer);
    addCheckBox(FPrintNew ? *actADDPageAuto : *FProtocolSeparately);
    layout->addStretch(1);
    return tools;
}

QWidget *TfrmPrintIsobr::CreateLayoutEdits()
{
    auto *const edits = new QWidget;
    auto *const layout = new QVBoxLayout(edits);
    layout->setContentsMargins(0, 0, 0, 0);
    // cols and rows are references to the form's pointer fields, which are filled here. The
    // handler drops the new value, and the layout method takes over for either box.
    const auto addGroup = [&](const char *caption, QSpinBox *&cols, QSpinBox *&rows, int maximum,
                              auto changed) {
        auto *const group = new QGroupBox(caption);
        auto *const grid = new QGridLayout(group);
        cols = NewCount(maximum);
        rows = NewCount(maximum);
        int row = 0;
        for (const auto &[label, edit] : {std::pair("Кол", cols), {"Стр", rows}}) {
            grid->addWidget(new QLabel(label), row, 0);
            grid->addWidget(edit, row++, 1);
            ConnectHandler(edit, &QSpinBox::valueChanged, this, [this, changed] { (this->*changed)(); });
        }
        layout->addWidget(group);
    };
    addGroup("Изображен.", FImageCols, FImageRows, 100, &TfrmPrintIsobr::LayOutImages);
    addGroup("Панели", FPanelCols, FPanelRows, 10, &TfrmPrintIsobr::LayOutPanels);
    return edits;
}

void TfrmPrintIsobr::CreateSourcePanel(QWidget *parent)
{
    TPanelOptions options;
    options.ShowInfoMode = static_cast<TShowInfoMode>(Settings().ShowInfoModeSel);
    FPanelImage = new TPanelImage(parent, nullptr, this, options);
    static_cast<QSplitter *>(parent)->insertWidget(0, FPanelImage);
    // Index 1 is the sheets after the insertion above, so they take the extra width when the
    // window grows.
    static_cast<QSplitter *>(parent)->setStretchFactor(1, 1);
    FPanelImage->SetColRowCount(Settings().ImagesColCountSel, Settings().ImagesRowCountSel);
    FPanelImage->AssignImageList(FIsobrList, {}, true);
    FPanelImage->SetActive(true);
}

void TfrmPrintIsobr::CreateFirstPage()
{
    const TPrintSettings &settings = Settings();
    const TImagesColRowCount layout = settings.ImagesColRowCount;
    // With no stored layout the mode comes from a default TColRowCount; otherwise the first entry
    // decides for the page.
    auto page = NewPage(layout.empty() ? TColRowCount().ShowInfoMode : layout.front().ShowInfoMode);
    page->CreatePanels(settings.PanelColCount, settings.PanelRowCount, layout);
    if (!FPrintNew)
        page->LoadPanelsDefault();
    FSheets->AddPage(std::move(page));
    // The sheets get a function and not finished views, so each call sees the current
    // PatientAnonymization and paper printer. It captures the form and reads FProtocol, so it must
    // not be called after the form is gone.
    FSheets->SetProtocol(
        [this] {
            return PatientAnonymization // it names the patient
                       ? TProtocolViews()
                       : BuildProtocolViews(FProtocol.Data, FProtocol.Report, PaperPrinter());
        },
        settings.ProtocolSeparately);
}

void TfrmPrintIsobr::PlaceWindow()
{
    // Stored sizes below 320 by 240 are raised to that. The splitter gets the stored panel width
    // and the rest for the sheets: a window 1000 wide with a panel of 300 gives 300 and 700, and
    // never less than 1 for the sheets.
    const TPrintSettings &settings = Settings();
    ::PlaceWindow(*this,
                  {settings.WindowPosX, settings.WindowPosY, std::max(settings.Width, 320),
                   std::max(settings.Height, 240)},
                  FSettingsFile.isEmpty());
    if (FPanelImage)
        static_cast<QSplitter *>(FPanelImage->parentWidget())
            ->setSizes({settings.WidthPanelView, std::max(width() - settings.WidthPanelView, 1)});
}

void TfrmPrintIsobr::showEvent(QShowEvent *)
{
    // Runs at each show, also when the on-top switch shows the window again. Film printers get no
    // protocol.
    if (Settings().ProtocolVisible && !FSheets->Target().DICOMPrinter)
        ShowProtocol(true); // which waits while names are hidden
}

std::intptr_t TfrmPrintIsobr::HandleFormMessage(const TFormMessage &message)
{
    for (const auto &page : FSheets->Pages())
        for (TPanelImage *panel : page->ImagePanels())
            RepaintChanges(*panel, message);
    if (FPanelImage)
        RepaintChanges(*FPanelImage, message);
    // A change in the display of patient names can make the protocol appear or vanish, so it is
    // rebuilt first and the button then follows the new HasProtocol().
    if (message.Msg == WM_MODULE_NOTIFY && message.WParam == mePatientNames) {
        FSheets->BuildProtocol();
        EnableProtocol();
    }
    return 0;
}
