#include "viewer/frame/viewer_frame.h"

#include "foundation/application.h"
#include "image_model/image/cursors.h"
#include "viewer/frame/frame_settings.h"
#include "viewer/frame/measuring_actions.h"
#include "viewer/frame/mpr_actions.h"
#include "viewer/frame/setup_menu.h"
#include "viewer/frame/status_line.h"
#include "viewer/frame/viewing_actions.h"
#include "viewer/panels/scroll_bar.h"

#include <QLabel>
#include <QToolBar>
#include <QToolButton>
#include <QVBoxLayout>

#include <utility>

namespace {

TPanelOptions PanelOptions(const TFrameSettings &settings)
{
    TPanelOptions options;
    options.ShowInfoMode = settings.ShowInfoMode;
    if (settings.ScrollBarOrientation <= soVertRight)
        options.ScrollBarOrientation = static_cast<TScrollBarOrientation>(settings.ScrollBarOrientation);
    return options;
}

void AttachMenu(QToolButton &button, const QMenu &menu)
{
    button.setPopupMode(QToolButton::MenuButtonPopup);
    // The mouse leaves while the menu has it, and the button would stay lit.
    ConnectHandler(
        &menu, &QMenu::aboutToHide, &button,
        [&button] {
            button.setAttribute(Qt::WA_UnderMouse,
                                button.rect().contains(button.mapFromGlobal(QCursor::pos())));
            button.update();
        },
        Qt::QueuedConnection);
}

} // namespace

TframeAnalisIsobr::TframeAnalisIsobr(QWidget *parent, const TdtmAnalisIMG &dataModule, TAnalisIsobrMode mode,
                                     TImagesProtocolIDList protocols)
    : QWidget(parent),
      FDataModule(dataModule),
      FReshim(mode),
      FProtocolIsslDataList(std::move(protocols)),
      FLeftOut(new QLabel(this)),
      FStatusLine(new TStatusLine(this)),
      FActions(this)
{
    TFrameSettings &settings = FrameSettings();
    if (mode == raImageViewer) { // leaves no settings where it is started from
        settings.PanelsConfig = {};
        settings.PanelsMPRConfig = {};
        settings.SeriesPanelSize = 200;
    } else {
        settings.LoadFrameSettings(dataModule.ConfigFileName());
    }

    FPanelIsobr = std::make_unique<TfrmPanelImageAll>(this, *this, &FIsobrList, PanelOptions(settings));
    CreatePanels(settings.PanelsConfig);
    FMeasuringActions = std::make_unique<TMeasuringActions>(FActions, *FPanelIsobr);
    FMPRActions = std::make_unique<TMPRActions>(FActions, *FPanelIsobr, *FStatusLine->ImageProgress);
    FViewingActions = new TViewingActions(FActions, *FPanelIsobr);
    FMPRActions->OnSwitchViewMode = [this](bool leaving) {
        FViewingActions->ViewModeChanged(!leaving);
        for (const TViewerAction action : {actSetPanelsRowCol, actSectorViewing})
            FActions.SetDisabled(action, drViewMode, !leaving);
    };
    auto *layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->addWidget(CreateButtons());
    FLeftOut->setObjectName("LeftOut");
    FLeftOut->setTextFormat(Qt::PlainText);
    FLeftOut->setWordWrap(true);
    FLeftOut->setContentsMargins(10, 6, 10, 6);
    FLeftOut->setStyleSheet("color: #E8B04A");
    FLeftOut->hide();
    layout->addWidget(FLeftOut);
    layout->addWidget(FPanelIsobr.get(), 1);
    layout->addWidget(FStatusLine);
    setFocusProxy(&FPanelIsobr->ActivePanel()->ScrollBar());

    if (mode != raNoLoad && mode != raDicomQRViewer && mode != raImageViewerARM)
        StartLoadImages();
}

TframeAnalisIsobr::~TframeAnalisIsobr()
{
    StopLoadImages();
}

void TframeAnalisIsobr::CreatePanels(const TPanelsConfig &layout)
{
    FPanelIsobr->SetColRowCount(layout.ColCount, layout.RowCount, 1, 1, aldNone);
    const auto &panels = FPanelIsobr->ImagePanels();
    for (std::size_t i = 0; i < std::min(panels.size(), layout.PanelsConfig.size()); ++i)
        panels[i]->SetColRowCount(layout.PanelsConfig[i].ColCount, layout.PanelsConfig[i].RowCount);
}

QWidget *TframeAnalisIsobr::CreateButtons()
{
    ppmSetup = new TSetupMenu(*FPanelIsobr, this);
    ConnectHandler(&FActions[actSetup], &QAction::triggered, this,
                   [this] { DropDown(FActions[actSetup], *ppmSetup); });
    if (FReshim == raAtlas)
        for (const TViewerAction action : {actCalibration, actIsmerLabel, actIsmerLabelNew})
            FActions[action].setVisible(false);

    auto *const buttons = new QToolBar(this);
    for (int i = 0; i < ViewerActionCount; ++i) {
        QAction &action = FActions[static_cast<TViewerAction>(i)];
        if (i == actIsmerLabel)
            buttons->addSeparator();
        buttons->addAction(&action);
        if (action.menu())
            AttachMenu(*static_cast<QToolButton *>(buttons->widgetForAction(&action)), *action.menu());
        if (i >= actIsmerLabel && action.isCheckable() && i != actMPR)
            ConnectHandler(&action, &QAction::toggled, this, [this](bool on) {
                if (on)
                    ppmSetup->ShowMeasurements();
            });
    }
    return buttons;
}

void TframeAnalisIsobr::ImageChanged(TPanelImage *panel, std::uint8_t flags)
{
    if (panel->PanelImageOwner() != FPanelIsobr.get())
        return;
    if (flags & icfPalette) {
        const IIsobr image = panel->ActiveImage() ? panel->ActiveImage()->IsobrView() : nullptr;
        FStatusLine->ShowPalette(image && image->HasPalette() ? image->TipPalette() : tpCustom);
    }
    if (flags & icfImage) {
        if (FViewingActions)
            FViewingActions->ActiveImageChanged(panel->ActiveImage() ? panel->ActiveImage()->IsobrView()
                                                                     : nullptr);
        FActions.SetDisabled(actDeleteIsmer, drNoImage,
                             !panel->ActiveImage() || !panel->ActiveImage()->IsobrView());
        UpdatePixelValue();
    }
}

QMenu *TframeAnalisIsobr::GetSelectPopupMenu(TPanelImage *panel)
{
    return panel->PanelImageOwner() == FPanelIsobr.get() && FPanelIsobr->HasMPR() ? &FMPRActions->SelectMenu()
                                                                                  : nullptr;
}

void TframeAnalisIsobr::ImageDblClick(TImageView *view)
{
    FPanelIsobr->MouseDblClick(*view);
}

// The mouse rests, but over another pixel.
void TframeAnalisIsobr::UpdatePixelValue()
{
    if (!FPixelView)
        return;
    FStatusLine->ClearPixel();
    ShowPixelValue(FPixelPos.x(), FPixelPos.y(), FPixelView);
}

void TframeAnalisIsobr::GetMouseDownEvent(TPanelImage *, TMouseButtonEventMode &,
                                          TMouseButtonEventMode &right, TViewMouseEvent &)
{
    right = bmMoveImage;
}

void TframeAnalisIsobr::GetMouseMoveEvent(QCursor &cursor, TViewMouseEvent &)
{
    if (FMeasuringActions->GetMeasuringToolID() != 0)
        cursor = ImageCursor(crPencil);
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
    FPixelView = view;
    FPixelPos = {x, y};
    const IIsobr image = view->IsobrView();
    const TIsobrPanelData *data = view->IsobrData();
    if (!image || image->Empty() || data->ImageViewArea.Zoom <= 0)
        return;
    const double zoom = data->ImageViewArea.Zoom;
    const TImageCanvasPos pos = TImageView::GetImageCanvasPos(data->ImageViewArea.ImageViewPos, zoom);
    const TPoint pixel =
        PointFToPoint(CanvasToImagePosF({static_cast<float>(x), static_cast<float>(y)}, pos, zoom));
    if (!TRect{0, 0, image->Width(), image->Height()}.Contains(pixel))
        return;
    const int value = image->GetPixels(pixel.X, pixel.Y);
    FStatusLine->ShowPixel(pixel.X, pixel.Y,
                           image->BitCount() <= 16 ? QString::number(value)
                                                   : QString::asprintf("%d:%d:%d", value >> 16 & 0xFF,
                                                                       value >> 8 & 0xFF, value & 0xFF));
}
