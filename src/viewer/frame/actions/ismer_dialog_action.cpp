#include "viewer/frame/actions/ismer_dialog_action.h"

#include "foundation/application.h"
#include "foundation/window_placement.h"
#include "measure/regions/ismer_list.h"
#include "measure/regions/oblastj.h"
#include "viewer/frame/viewer_frame.h"

TIsmerDialogAction::TIsmerDialogAction(TframeAnalisIsobr &frame, const TViewerActions &actions,
                                       const TdtmAnalisIMG &dataModule)
    : FFrame(frame), FActions(actions), FDataModule(dataModule)
{
    ConnectHandler(&actions[actIsmerOLD], &QAction::toggled, this, [this](bool on) {
        if (on)
            Open();
        else
            delete FIsmerForm;
    });
    // The mouse can do one thing at a time.
    for (int i = 0; i < ViewerActionCount; ++i) {
        const QAction &action = actions[static_cast<TViewerAction>(i)];
        if (action.actionGroup())
            ConnectHandler(&action, &QAction::toggled, this, [this](bool on) {
                if (on && FIsmerForm)
                    FIsmerForm->CancelIsmer();
            });
    }
}

TIsmerDialogAction::~TIsmerDialogAction()
{
    delete FIsmerForm;
}

void TIsmerDialogAction::Open()
{
    FIsmerForm = new TfrmIsmerDLG(&FFrame, FDataModule, *this);
    FIsmerForm->adjustSize();
    const QPoint corner = FFrame.mapToGlobal(QPoint(FFrame.width() - FIsmerForm->width(), 0));
    FIsmerForm->move(KeepPosInWorkArea(corner, FIsmerForm->size()));
    FIsmerForm->show();
}

void TIsmerDialogAction::IsmerFormClosed()
{
    FIsmerForm = nullptr;
    FActions[actIsmerOLD].setChecked(false);
}

IIsobr TIsmerDialogAction::GetActiveIsobr()
{
    const TImageView *view = FFrame.ImagesPanel().ActiveImage();
    return view ? view->IsobrView() : nullptr;
}

std::unique_ptr<TIsobrItemList> TIsmerDialogAction::GetListActiveImages()
{
    TPanelImage *const panel = GetActivePanelImage();
    return panel ? panel->GetListActiveImages() : std::make_unique<TIsobrItemList>();
}

void TIsmerDialogAction::RepaintImage(const IIsobr &image, bool imageSizeChange)
{
    for (TPanelImage *panel : FFrame.ImagesPanel().ImagePanels())
        panel->RepaintImage(image, imageSizeChange);
}

IIsobrPanelItem TIsmerDialogAction::GetViewPanelItem(const TImageView &view)
{
    const IIsobrPanelItem item = view.IsobrPanelItem();
    if (!item || item->Isobr->Empty())
        return nullptr;
    const TDicomImageDataType type = item->Isobr->DicomImageDataType();
    return type == ditImage || type == ditStructuredReportWithImage ? item : nullptr;
}

std::vector<std::shared_ptr<TOblastj>> TIsmerDialogAction::GetOblastjListAllImages()
{
    std::vector<std::shared_ptr<TOblastj>> regions;
    for (const IIsobr &image : FFrame.Images().Images())
        regions.insert(regions.end(), image->OblastjList().begin(), image->OblastjList().end());
    return regions;
}

void TIsmerDialogAction::UncheckViewerTools()
{
    FActions.UncheckMouseTools();
}

void TIsmerDialogAction::AddImageToStudy(const IIsobr &image)
{
    FFrame.AddNewImage(image, NowDateTime());
}

TPanelImage *TIsmerDialogAction::GetActivePanelImage()
{
    return FFrame.ImagesPanel().ActivePanel();
}

void TIsmerDialogAction::SetActiveWindow(int windowWidth, int windowCenter)
{
    const TImageView *view = FFrame.ImagesPanel().ActiveImage();
    if (TIsobrPanelData *const data = view ? view->IsobrData() : nullptr) {
        data->WindowWidth = windowWidth;
        data->WindowCenter = windowCenter;
    }
}
