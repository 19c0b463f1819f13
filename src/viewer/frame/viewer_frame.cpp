/*
 * Assembles the viewer: the image panels, the objects that carry out its actions, the menus, the
 * button band and the status line, and passes events between them. The constructor makes the
 * panels first, because the action objects take them by reference, then the buttons and menus, and
 * starts loading last. Afterwards the views call back into the frame, which forwards mouse events
 * to the measuring dialog and tools, and image changes to the actions and the status line.
 * FReshim, the mode, decides which actions are visible or enabled. Settings are shared through
 * FrameSettings and written to the configuration file by SaveSettings.
 */
#include "viewer/frame/viewer_frame.h"

#include "foundation/application.h"
#include "foundation/controls/arrow_button.h"
#include "image_model/image/cursors.h"
#include "viewer/capture/capture_actions.h"
#include "viewer/exchange/atlas_images.h"
#include "viewer/exchange/export_menu.h"
#include "viewer/exchange/import_menu.h"
#include "viewer/exchange/volume/export_3d.h"
#include "viewer/frame/actions/dicom_export_setup.h"
#include "viewer/frame/actions/ismer_dialog_action.h"
#include "viewer/frame/actions/kino_action.h"
#include "viewer/frame/actions/measuring_actions.h"
#include "viewer/frame/actions/mpr_actions.h"
#include "viewer/frame/actions/print_actions.h"
#include "viewer/frame/actions/prosthesis_action.h"
#include "viewer/frame/actions/protocol_action.h"
#include "viewer/frame/actions/report_action.h"
#include "viewer/frame/actions/series_actions.h"
#include "viewer/frame/actions/viewing_actions.h"
#include "viewer/frame/buttons/button_panel.h"
#include "viewer/frame/buttons/button_setup.h"
#include "viewer/frame/buttons/slice_thickness_box.h"
#include "viewer/frame/frame_settings.h"
#include "viewer/frame/menus/display_menus.h"
#include "viewer/frame/menus/series_menu.h"
#include "viewer/frame/menus/setup_menu.h"
#include "viewer/frame/series_strip/select_serii.h"
#include "viewer/frame/side_band.h"
#include "viewer/frame/status_line.h"
#include "viewer/saving/saving_actions.h"
#include "viewer/tools/analysis_actions.h"
#include "viewer/windows/window_actions.h"

#include <QLabel>
#include <QProgressBar>
#include <QVBoxLayout>

#include <utility>

namespace {

TPanelOptions PanelOptions(const TFrameSettings &settings)
{
    TPanelOptions options;
    options.ShowInfoMode = settings.ShowInfoMode;
    // A stored number beyond the last orientation is ignored, and the default of the options
    // stays.
    if (settings.ScrollBarOrientation <= soVertRight)
        options.ScrollBarOrientation = static_cast<TScrollBarOrientation>(settings.ScrollBarOrientation);
    return options;
}

// What the program shows by itself beside the usual buttons, and in place of them.
const QStringList StandaloneButtons = {"sbtIsmer=1",      "sbtFragment=1",  "btnRefresh=1",
                                       "sbtSave=0",       "sbtDelete=0",    "sbt3DObrab=0",
                                       "sbtImagePrior=0", "sbtImageNext=0", "sbtImagesMerge=0"};

// An atlas shows images; it neither changes them nor sends them on.
constexpr TViewerAction HiddenInAtlas[] = {
    actFiltr,         actIsmerOLD,    actPrint,           actDICOMPrint,        actVvodVideo,
    actVvodDICOM,     actImport,      actDICOM_PRN_ADD,   actExportDICOMServer, actSendConsultation,
    actSetMarker,     actAtlasImages, act3DObrab,         actImagePrior,        actImageNext,
    actSeriiPhase,    actShowProtez,  actImagesMerge,     actCalibration,       actIsmerLabel,
    actIsmerLabelNew, actProtocol,    actSetImageFragment};

} // namespace

TframeAnalisIsobr::TframeAnalisIsobr(QWidget *parent, const TdtmAnalisIMG &dataModule, TAnalisIsobrMode mode,
                                     TImagesProtocolIDList protocols, TProtocolType protocolType,
                                     int workstationID)
    : QWidget(parent),
      TModuleImageForm(dataModule),
      FReshim(mode),
      FProtocolIsslDataList(std::move(protocols)),
      FProtocolType(protocolType),
      FDiagnostARM_ID(workstationID),
      FLeftOut(new QLabel(this)),
      FStatusLine(new TStatusLine(this)),
      FActions(this)
{
    // A reference to the shared settings, not a copy: what is changed here is seen by whatever
    // else asks for FrameSettings.
    TFrameSettings &settings = FrameSettings();
    if (mode == raImageViewer) { // leaves no settings where it is started from
        settings.PanelsConfig = {};
        settings.PanelsMPRConfig = {};
        settings.SeriesPanelSize = ByLetters(200);
    } else {
        settings.LoadFrameSettings(dataModule.ConfigFileName());
    }

    // Everything below takes the panels by reference, so they come first. They can report changes
    // from now on, while the action objects are still being made; ImageChanged therefore tests
    // each of those pointers.
    FPanelIsobr = std::make_unique<TfrmPanelImageAll>(this, *this, &FIsobrList, PanelOptions(settings));
    CreatePanels(settings.PanelsConfig);
    FMeasuringActions = std::make_unique<TMeasuringActions>(FActions, *FPanelIsobr, dataModule.LexemIMG());
    FMeasuringActions->OnToolChanged = [this] {
        for (QWidget *child : findChildren<QWidget *>()) // also those of the cine window
            if (auto *const view = dynamic_cast<TImageView *>(child))
                view->DropHalfDrawnTool();
    };
    FMPRActions = std::make_unique<TMPRActions>(FActions, *FPanelIsobr);
    FViewingActions = new TViewingActions(FActions, *FPanelIsobr);
    FMPRActions->OnSwitchViewMode = [this](bool leaving) {
        // The argument says that the mode is being left, so it is inverted for calls that want to
        // know whether it is on. On leaving, the sector action loses this reason for being
        // disabled and the layout button loses its special hint.
        FViewingActions->ViewModeChanged(!leaving);
        FActions.SetDisabled(actSectorViewing, drViewMode, !leaving);
        FActions[actSetPanelsRowCol].setToolTip(leaving ? QString() : "Раскладка МПР серий");
        // Repeated at every switch, so that an atlas does not offer to save after the mode has
        // changed.
        if (FReshim == raAtlas)
            FActions[actMPRSave].setVisible(false);
    };
    FDisplayMenus = new TDisplayMenus(FActions, *FPanelIsobr, dataModule.LexemIMG());
    FSeriesActions = new TSeriesActions(FActions, *FPanelIsobr);
    for (const TViewerAction action : {actPrint, actDICOM_PRN_ADD}) // before they take the images
        ConnectHandler(&FActions[action], &QAction::triggered, this, &TframeAnalisIsobr::CloseKino);
    FPrintActions = new TPrintActions(FActions, *FPanelIsobr, dataModule,
                                      mode == raImageViewer ? QString() : dataModule.ConfigFileName(),
                                      FProtocolIsslDataList, FProtocolType);
    FProtocolAction =
        new TProtocolAction(FActions, *FPanelIsobr, dataModule, FProtocolIsslDataList, FProtocolType);
    // Both ask at the moment of use, as loading may go on long after this constructor has ended.
    FMPRActions->IsLoaded = FPrintActions->IsLoaded = [this] { return IsLoaded(); };
    ppmSelect = new TSeriesMenu(*FPanelIsobr, &FActions[actSelectSerii]);
    CreateSeriesStrip();
    FReportAction =
        new TReportAction(*this, FActions, mode == raImageViewer ? QString() : dataModule.ConfigFileName());
    FSavingActions = new TSavingActions(*this, FActions, dataModule);
    ConnectHandler(&FActions[actAtlasImages], &QAction::triggered, this, [this] {
        // The module is asked for again at each click, and without one nothing happens.
        if (const auto atlas = FDataModule.AtlasImagesSaveModule())
            SaveImagesToAtlas(*atlas, FPanelIsobr->GetListActiveImages()->Images(), FProtocolType);
    });
    for (const TViewerAction action : {actSave, actDelete, actAtlasImages, actProtocol})
        FActions[action].setVisible(dataModule.HasHost()
                                    && (mode == raSmotr || mode == raRedakt || mode == raNoLoad));
    // Must follow the loop above, which may have just made this action visible for a host that has
    // no atlas module.
    if (!dataModule.AtlasImagesSaveModule())
        FActions[actAtlasImages].setVisible(false);
    FWindowActions = std::make_unique<TWindowActions>(FActions, *FPanelIsobr, dataModule.LexemIMG());
    FIsmerDialog = std::make_unique<TIsmerDialogAction>(*this, *FPanelIsobr, FActions[actIsmerOLD],
                                                        FActions.MouseTools(), dataModule);
    // An image made by the dialog enters the frame like a new one, dated with the present moment.
    FIsmerDialog->OnNewImage = [this](const IIsobr &image) { AddNewImage(image, NowDateTime()); };
    FKino = std::make_unique<TKinoAction>(*this, dataModule);
    FAnalysisActions = std::make_unique<TAnalysisActions>(*this, FActions);
    FArrivals.OnArrive = [this](const IIsobr &image) { ImageLoaded(image); };
    // Batches carry the number of images that came since the last report, so it is added to the
    // bar: 40 and a batch of 5 give 45.
    FArrivals.OnBatch = [this](int count) {
        FStatusLine->ImageProgress->setValue(FStatusLine->ImageProgress->value() + count);
    };
    // Made without a parent; the splitter in CreateButtons takes it over. The layout puts the
    // notice on top, the series band in the middle with all spare height, and the status line at
    // the bottom.
    auto *const images = new QWidget;
    auto *layout = new QVBoxLayout(images);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    FLeftOut->setObjectName("LeftOut");
    FLeftOut->setTextFormat(Qt::PlainText);
    FLeftOut->setWordWrap(true);
    FLeftOut->setContentsMargins(10, 6, 10, 6);
    FLeftOut->setStyleSheet("color: #E8B04A");
    FLeftOut->hide();
    layout->addWidget(FLeftOut);
    layout->addWidget(FSeriesBand, 1);
    layout->addWidget(FStatusLine);
    CreateButtons(*images);
    // Only possible after CreateButtons, since editing also switches the capture actions and the
    // settings menu that are made there.
    if (mode == raRedakt)
        StartEditing();
    setFocusProxy(FPanelIsobr.get());

    // Last, when everything that receives images exists. In these three modes the frame does not
    // start a load by itself.
    if (mode != raNoLoad && mode != raDicomQRViewer && mode != raImageViewerARM)
        StartLoadImages();
}

// Stops what delivers images before it takes apart what uses them. The reset calls fix the order
// here, rather than leave it to the order of the members, and each clears its pointer before the
// object goes. A change reported meanwhile thus finds no dialog in IsmerForm or PixelsChanged and
// is passed over.
TframeAnalisIsobr::~TframeAnalisIsobr()
{
    FExport3D.reset(); // no more images arrive
    StopLoadImages();
    FKino.reset();
    FAnalysisActions.reset();
    FWindowActions.reset();
    FIsmerDialog.reset();
}

TfrmIsmerDLG *TframeAnalisIsobr::IsmerForm() const
{
    return FIsmerDialog ? FIsmerDialog->IsmerForm() : nullptr;
}

void TframeAnalisIsobr::CreatePanels(const TPanelsConfig &layout)
{
    FPanelIsobr->SetColRowCount(layout.ColCount, layout.RowCount, 1, 1, aldNone);
    const auto &panels = FPanelIsobr->ImagePanels();
    // The stored list and the panels may differ in length, so the shorter one sets the end: with
    // four panels and three entries, the fourth panel keeps its own layout.
    for (std::size_t i = 0; i < std::min(panels.size(), layout.PanelsConfig.size()); ++i)
        panels[i]->SetColRowCount(layout.PanelsConfig[i].ColCount, layout.PanelsConfig[i].RowCount);
}

// The order matters. The settings menu comes first because the exchange and button menus add to
// it, the button panel must exist before the band that holds it, and the menus for the buttons
// need the band for its position actions.
void TframeAnalisIsobr::CreateButtons(QWidget &images)
{
    ppmSetup = new TSetupMenu(*FPanelIsobr, this);
    constexpr TDiagnostProtocolType gammaCamera = 5;
    if (FProtocolType == ptDiagnost && (FReshim == raSmotr || FReshim == raRedakt || FReshim == raNoLoad)
        && FDataModule.GetDiagnostProtocolType(FDiagnostARM_ID) == gammaCamera)
        ConnectHandler(ppmSetup->addAction("Оценка неоднородности ГАММА"), &QAction::triggered, this,
                       [this] { FAnalysisActions->TestGamma(); });
    ConnectHandler(&FActions[actSetup], &QAction::triggered, this,
                   [this] { DropDown(FActions[actSetup], *ppmSetup); });
    ConnectHandler(&FActions[actExit], &QAction::triggered, this, [this] { window()->close(); });
    CreateExchangeMenus();
    // Comes after CreateExchangeMenus, which sets the visibility of some of the same actions; for
    // an atlas, hiding has the last word.
    if (FReshim == raAtlas)
        for (const TViewerAction action : HiddenInAtlas)
            FActions[action].setVisible(false);
    if (FReshim == raImageViewerARM)
        FActions[actSetMarker].setVisible(false);
    // Walks a range of the action enumeration, so it relies on the measuring actions standing
    // together between these two. Those that cannot be checked are skipped.
    for (int i = actIsmerLabel; i <= actIsmerOLD; ++i)
        if (QAction &action = FActions[static_cast<TViewerAction>(i)]; action.isCheckable())
            ConnectHandler(&action, &QAction::toggled, this, [this](bool on) {
                // Choosing a tool brings hidden measurements back, while switching it off leaves
                // them as they are.
                if (on)
                    ppmSetup->ShowMeasurements();
            });

    const TFrameSettings &settings = FrameSettings();
    frmAnalisImgButtons = new TfrmAnalisImgButtons(
        FActions, FReshim == raImageViewer ? StandaloneButtons : settings.ButtonsVisible, this);
    FCaptureActions = new TCaptureActions(*this, FActions, *frmAnalisImgButtons);
    if (settings.GrayGlyphButton)
        frmAnalisImgButtons->SetGrayGlyphButton();
    // The button is found by its object name, and without it no prosthesis action is made.
    if (auto *const button = frmAnalisImgButtons->findChild<TkivArrowButton *>("sbtShowProtez"))
        (new TProsthesisAction(*button, FActions[actShowProtez], *FPanelIsobr, FDataModule.ReferenceTables()))
            ->OnShow = [this] { ppmSetup->ShowMeasurements(); };
    TSliceThicknessBox &thickness = frmAnalisImgButtons->SliceThickness();
    thickness.OnChange = [this, &thickness] {
        // An empty value means no thickness of the user's own: it passes true and 0, whereas a
        // chosen 5 passes false and 5.
        const auto value = thickness.GetSliceThickness();
        FPanelIsobr->SetSliceMPRThickness(!value, value.value_or(0));
    };
    // Behind the switch itself, which may have refused.
    ConnectHandler(&FActions[actMPR], &QAction::toggled, this, [this, &thickness] {
        // Asks the panels instead of trusting the state of the button. The box is filled from them
        // before it is shown, so it starts with the thickness in use.
        if (FPanelIsobr->HasMPR())
            thickness.SetSliceThickness(FPanelIsobr->SliceMPRThickness());
        frmAnalisImgButtons->ShowSliceThickness(FPanelIsobr->HasMPR());
    });
    // The band calls the handler from within its constructor, when FButtonsBand is not yet set;
    // the handler may use only the button panel. Side and thickness refer straight to the shared
    // settings.
    FButtonsBand = new TSideBand(
        *frmAnalisImgButtons, images, FrameSettings().ButtonPanelAlign,
        FrameSettings().PanelButtonsWidthHeight,
        [this](bool atSide) { frmAnalisImgButtons->SetColumns(atSide); }, this);
    auto *const layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(FButtonsBand);
    CreateButtonsMenus();
    CreateSeriesStripMenus();
}

// Needs the settings menu, to which it may add the folder menu of the import. Visibility and
// disabling are kept apart: an action can be shown and still be disabled by the mode of the
// window.
void TframeAnalisIsobr::CreateExchangeMenus()
{
    ppmImportFiles = new TImportMenu(*this);
    ppmExportIsobr = new TExportMenu(*this);
    FExport3D = std::make_unique<TExport3D>(*this, FActions);
    const auto dropDown = [this](TViewerAction action, QMenu &menu) {
        // The action is captured by value and the menu by reference, so the menu has to live as
        // long as the connection does.
        ConnectHandler(&FActions[action], &QAction::triggered, this,
                       [this, action, &menu] { DropDown(FActions[action], menu); });
    };
    dropDown(actImport, *ppmImportFiles);
    dropDown(actExport, *ppmExportIsobr);
    // The document is passed as a function, so it is produced only if and when the export asks for
    // it.
    ConnectHandler(&FActions[actSaveCD], &QAction::triggered, ppmExportIsobr,
                   [this] { ppmExportIsobr->SaveCD([this] { return FProtocolAction->Document(); }); });
    ConnectHandler(&FActions[actExportDICOMServer], &QAction::triggered, ppmExportIsobr,
                   &TExportMenu::SendToDICOMServer);
    FActions[actExportDICOMServer].setVisible(FReshim != raAtlas);
    ConnectHandler(&FActions[actSendConsultation], &QAction::triggered, this,
                   [this] { FDataModule.SendConsultation(FProtocolIsslDataList); });
    FActions[actSendConsultation].setVisible(FDataModule.HasHost() && FReshim != raAtlas);
    // Import is disabled outside the three viewer modes. StartEditing lifts this same reason
    // later, which is why drWindowMode must match in both places.
    FActions.SetDisabled(actImport, drWindowMode,
                         FReshim != raImageViewer && FReshim != raImageViewerARM
                             && FReshim != raWEBImageViewer);
    FActions[actImport].setVisible(FReshim != raAtlas);
    if (FReshim == raSmotr || FReshim == raRedakt)
        ppmSetup->addMenu(ppmImportFiles->FolderMenu());
    auto *const ppmRefresh = new QMenu(this);
    ConnectHandler(ppmRefresh->addAction("Полная загрузка с сервера"), &QAction::triggered, this,
                   [this] { ReloadImages(true); });
    QAction &refresh = FActions[actRefresh];
    refresh.setMenu(ppmRefresh);
    refresh.setVisible(FReshim != raImageViewer && FReshim != raWEBImageViewer);
    // The button itself reloads with false; only the entry in its menu passes true for the full
    // load.
    ConnectHandler(&refresh, &QAction::triggered, this, [this] { ReloadImages(false); });
}

// The user finds them in the menu of settings and in that of the panel itself.
void TframeAnalisIsobr::CreateButtonsMenus()
{
    // One action serves both menus, as do the position actions below, so check marks and
    // visibility agree wherever the user opens them.
    auto *const setUp = new QAction("Настройка кнопок", this);
    setUp->setVisible(FReshim == raSmotr || FReshim == raRedakt || FReshim == raNoLoad
                      || FReshim == raImageViewerARM);
    ConnectHandler(setUp, &QAction::triggered, this, [this] {
        // An accepted choice goes to the shared settings at once, but reaches the file only
        // through SaveSettings.
        if (SetUpButtons(*frmAnalisImgButtons))
            FrameSettings().ButtonsVisible = frmAnalisImgButtons->GetButtonsVisible();
    });
    QMenu *const buttonsPanel = ppmSetup->addMenu("Панель кнопок");
    buttonsPanel->addAction(setUp);
    buttonsPanel->addSeparator();
    buttonsPanel->addActions(FButtonsBand->PositionActions());
    auto *const position = new QMenu("Положение панели", frmAnalisImgButtons);
    position->addActions(FButtonsBand->PositionActions());
    // With this policy Qt builds the context menu of the panel from the actions added to it in the
    // next step.
    frmAnalisImgButtons->setContextMenuPolicy(Qt::ActionsContextMenu);
    frmAnalisImgButtons->addActions({setUp, position->menuAction()});
    ConnectHandler(ppmSetup->addAction("Настройка экспорта Dicom файлов"), &QAction::triggered, this,
                   [this] { SetUpDicomExport(*FPanelIsobr); });
    // The standalone viewer has no configuration file to write, so it gets no entries for saving
    // or resetting.
    if (FReshim == raImageViewer)
        return;
    ppmSetup->addSeparator();
    ConnectHandler(ppmSetup->addAction("Настройки сохранить"), &QAction::triggered, this,
                   &TframeAnalisIsobr::SaveSettings);
    ConnectHandler(ppmSetup->addAction("Настройки по умолчанию"), &QAction::triggered, this,
                   [this] { FrameSettings().SetFrameSettingsDefault(FDataModule.ConfigFileName()); });
}

// A host can also ask for it while the window shows the study.
void TframeAnalisIsobr::StartEditing()
{
    // Set here as well as by the constructor's argument, since the call can come later, in a
    // window opened in another mode. Code that asks for the mode afterwards sees the editing one.
    FReshim = raRedakt;
    FSavingActions->SetEditing(true);
    FActions.SetDisabled(actImport, drWindowMode, false);
    FCaptureActions->SetEditing(true);
    ppmSetup->SetEditing(true);
}

// Collects the present state into the shared settings and then writes them. Both bands have to
// store their places first, because another window may have put its own into the same settings
// since.
void TframeAnalisIsobr::SaveSettings()
{
    TFrameSettings &settings = FrameSettings();
    settings.WindowPosX = window()->x();
    settings.WindowPosY = window()->y();
    settings.Width = window()->width();
    settings.Height = window()->height();
    settings.ButtonsVisible = frmAnalisImgButtons->GetButtonsVisible();
    FButtonsBand->RememberPlace();
    FSeriesBand->RememberPlace();
    settings.SeriesPanelVisible = FViewingActions->WantsSeriesPanel();
    FPanelIsobr->PrepareSaveConfig(settings.PanelsMPRConfig);
    settings.SaveFrameSettings(FDataModule.ConfigFileName());
}

// Changes of panels other than the active one are ignored. The flags are bits, so one call can
// report a new palette and a new image together; the image may be null, and the receivers are told
// of that too.
void TframeAnalisIsobr::ImageChanged(TPanelImage *panel, std::uint8_t flags)
{
    if (panel != FPanelIsobr->ActivePanel())
        return;
    const IIsobr image = panel->ActiveImage() ? panel->ActiveImage()->IsobrView() : nullptr;
    if (flags & icfPalette)
        FStatusLine->ShowPalette(image && image->HasPalette() ? image->TipPalette() : tpCustom);
    if (flags & icfImage) {
        if (FViewingActions)
            FViewingActions->ActiveImageChanged(image);
        if (FSeriesActions)
            FSeriesActions->ActiveImageChanged(image);
        if (FPrintActions)
            FPrintActions->ActiveImageChanged(image);
        if (FReportAction)
            FReportAction->ActiveImageChanged(image);
        // While reconstructed planes are shown, the series strip keeps its selection and is not
        // told of the active image.
        if (frmSelectSerii && !FPanelIsobr->HasMPR())
            frmSelectSerii->ChangeActiveImage(image);
        // Deleting measurements is possible only with an image, and the reason is taken back as
        // soon as there is one.
        FActions.SetDisabled(actDeleteIsmer, drNoImage, !image);
        PixelsChanged();
    }
}

void TframeAnalisIsobr::PixelsChanged()
{
    if (FIsmerDialog)
        FIsmerDialog->ShowChanges();
}

// Panels that belong to another owner get no menu from here. For its own, the frame offers the
// menu of the reconstruction while that is shown and the list of series otherwise.
QMenu *TframeAnalisIsobr::GetSelectPopupMenu(TPanelImage *panel)
{
    if (panel->PanelImageOwner() != FPanelIsobr.get())
        return nullptr;
    return FPanelIsobr->HasMPR() ? &FMPRActions->SelectMenu() : ppmSelect;
}

void TframeAnalisIsobr::ImageDblClick(TImageView *view)
{
    if (view->ParentPanel()->PanelImageOwner() == FPanelIsobr.get())
        FPanelIsobr->MouseDblClick(*view);
}

// Whatever changes an image ends in a repaint, and that tells who shows its values. The mouse rests,
// but over another pixel.
void TframeAnalisIsobr::PictureChanged(TImageView &view)
{
    PixelsChanged();
    const bool isShown = FPixelView && FPixelView->isVisible(); // a view mode may have replaced it
    // Another view was repainted while the one under the mouse is still visible, so the values on
    // the status line remain right.
    if (isShown && &view != FPixelView)
        return;
    // Cleared first because ShowPixelValue writes nothing when the image is gone or the mouse is
    // beside it; the old value would stay otherwise.
    FStatusLine->ClearPixel();
    if (isShown)
        ShowPixelValue(FPixelPos.x(), FPixelPos.y(), FPixelView);
}

// Settles what the two buttons do in steps that can override one another. The checked action
// proposes a mode for the left button, contrast before zoom, and with neither the caller's value
// stays. The dialog, if there is one, then receives both modes by reference and may replace them.
void TframeAnalisIsobr::GetMouseDownEvent(TPanelImage *panel, TMouseButtonEventMode &left,
                                          TMouseButtonEventMode &right, TViewMouseEvent &event)
{
    if (FActions[actJarkContrastChange].isChecked())
        left = bmWindowWidthCenter;
    else if (FActions[actZoom].isChecked())
        left = bmZoom;
    right = bmMoveImage;
    if (TfrmIsmerDLG *const dialog = IsmerForm()) {
        FIsmerDialog->PanelPressed(*panel);
        dialog->GetMouseDownEvent(left, right, event);
    }
    // Asked last, since the dialog may only now have turned the press into a measurement.
    if (left == bmIsmer)
        ppmSetup->ShowMeasurements();
}

void TframeAnalisIsobr::GetMouseUpEvent(bool &rightButtonUsed, TViewMouseEvent &event)
{
    if (TfrmIsmerDLG *const dialog = IsmerForm())
        dialog->GetMouseUpEvent(rightButtonUsed, event);
}

void TframeAnalisIsobr::GetMouseMoveEvent(QCursor &cursor, TViewMouseEvent &event)
{
    if (TfrmIsmerDLG *const dialog = IsmerForm())
        dialog->GetMouseMoveEvent(cursor, event);
    // Comes after the dialog, so that an active measuring tool wins with its pencil. An ID of 0
    // means that no tool is chosen.
    if (FMeasuringActions->GetMeasuringToolID() != 0)
        cursor = ImageCursor(crPencil);
}

// True for either way of measuring: a tool picked among the actions, or a measurement under way in
// the dialog, which may not exist.
bool TframeAnalisIsobr::IsMeasuring() const
{
    const TfrmIsmerDLG *const dialog = IsmerForm();
    return FMeasuringActions->GetMeasuringToolID() != 0 || (dialog && dialog->IsMeasuring());
}

int TframeAnalisIsobr::GetMeasuringToolID(TImageView *, const QMouseEvent &)
{
    const int toolID = FMeasuringActions->GetMeasuringToolID();
    if (toolID != 0)
        ppmSetup->ShowMeasurements(); // another panel may be active than when the tool was chosen
    return toolID;
}

QMenu *TframeAnalisIsobr::GetMeasuringToolsPopupMenu(ThxCustomMeasuringTool &tool)
{
    return FMeasuringActions->GetMeasuringToolsPopupMenu(tool);
}

void TframeAnalisIsobr::MeasuringToolCreated(ThxCustomMeasuringTool *tool)
{
    FMeasuringActions->MeasuringToolCreated(*tool);
}

bool TframeAnalisIsobr::ShowMeasuringParams(ThxCustomMeasuringTool &tool)
{
    return FMeasuringActions->ShowMeasuringParams(tool);
}

void TframeAnalisIsobr::ShowPixelValue(int x, int y, TImageView *view)
{
    // Remembered even if nothing can be shown yet, so that PictureChanged can try the same spot
    // again once the view has an image.
    FPixelView = view;
    FPixelPos = {x, y};
    const IIsobr image = view->IsobrView();
    const TIsobrPanelData *data = view->IsobrData();
    // A zoom of zero or less gives no usable relation between the view and the pixels, so the
    // position is not converted.
    if (!image || image->Empty() || data->ImageViewArea.Zoom <= 0)
        return;
    const TPoint pixel = view->ImagePixelAt({x, y});
    // The mouse may rest beside the picture. This test keeps such positions from ShowPixel, which
    // reads the pixel unchecked.
    if (TRect{0, 0, image->Width(), image->Height()}.Contains(pixel))
        FStatusLine->ShowPixel(*image, pixel);
}
