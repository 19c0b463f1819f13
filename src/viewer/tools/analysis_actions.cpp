/*
 * Connects the image analysis commands of a viewer window to their dialogs. Most of them take the
 * active image or the active images from the panel, check that these fit and run a modal dialog.
 * The high density tool differs: its window stays open beside the viewer and lives as long as its
 * action is checked, so each of the two has to follow the other. Merging is the one command here
 * that adds an image to the window.
 */
#include "viewer/tools/analysis_actions.h"

#include "foundation/application.h"
#include "foundation/message_dialog.h"
#include "foundation/window_placement.h"
#include "viewer/frame/viewer_frame.h"
#include "viewer/tools/calc_calcinat.h"
#include "viewer/tools/fragment_dlg.h"
#include "viewer/tools/gamma_test.h"
#include "viewer/tools/image_merging_dlg.h"

TAnalysisActions::TAnalysisActions(TframeAnalisIsobr &frame, const TViewerActions &actions)
    : QObject(&frame), FFrame(frame), FActions(actions)
{
    ConnectHandler(&actions[actSetImageFragment], &QAction::triggered, this,
                   &TAnalysisActions::SetImageFragment);
    ConnectHandler(&actions[actImagesMerge], &QAction::triggered, this, &TAnalysisActions::MergeImages);
    ConnectHandler(&actions[actSelectAreaHighDensity], &QAction::toggled, this,
                   &TAnalysisActions::SelectAreaHighDensity);
    // The mode is read once, so these two actions stay shown or hidden as the window was created.
    const TAnalisIsobrMode mode = frame.Mode();
    actions[actImagesMerge].setVisible(mode != raAtlas);
    actions[actSetImageFragment].setVisible(mode != raAtlas && mode != raImageViewer
                                            && mode != raDicomQRViewer && mode != raWEBImageViewer);
}

TAnalysisActions::~TAnalysisActions()
{
    delete FfrmCalcCalcinatSetup;
}

IIsobr TAnalysisActions::ActiveImage() const
{
    const TImageView *const view = FFrame.ImagesPanel().ActiveImage();
    return view ? view->IsobrView() : nullptr;
}

void TAnalysisActions::SetImageFragment()
{
    if (const IIsobr image = ActiveImage())
        TFragmentDlg(&FFrame, FFrame.ImagesPanel().GetListActiveImages()->Images(), image).exec();
}

void TAnalysisActions::MergeImages()
{
    std::vector<IIsobr> images = FFrame.ImagesPanel().GetListActiveImages()->Images();
    // Only plain images and reports that carry an image can be merged; the others are dropped
    // before the count.
    std::erase_if(images, [](const IIsobr &image) {
        const TDicomImageDataType type = image->DicomImageDataType();
        return type != ditImage && type != ditStructuredReportWithImage;
    });
    if (images.size() < 2) {
        ShowMessageDlg("Количество выделенных изображений меньше 2-х.", mtInformation, {mbOK});
        return;
    }
    // An empty reason means that the pair fits. Just the first two images count: of three, the
    // third is ignored.
    if (const QString reason = ReasonAgainstMerging(*images[0], *images[1]); !reason.isEmpty()) {
        ShowMessageDlg(reason, mtInformation, {mbOK});
        return;
    }
    TfrmImageMerging dialog(&FFrame, images[0], images[1], FFrame.DataModule().ConfigFileName());
    if (dialog.exec() != QDialog::Accepted)
        return;
    const IIsobr merged = dialog.GetImageMerge();
    if (!merged)
        return;
    // The result leaves the series it came with and opens a new one: if the last series is 5, it
    // becomes image 1 of series 6. It gets these numbers before the window takes it in.
    merged->SetSeries(nullptr);
    TIsobrDataID id = merged->DataID();
    id.NumberSerii = FFrame.Images().LastNumberSerii() + 1;
    id.NumberIsobr = 1;
    merged->SetDataID(id);
    merged->CorrectNumberSeriiIsobr();
    FFrame.ImportIsobr(merged);
    FFrame.ImageListChanged();
}

void TAnalysisActions::SelectAreaHighDensity(bool on)
{
    if (!on) {
        // If the tool window was closed by itself, the pointer is already null here and the delete
        // does nothing.
        delete FfrmCalcCalcinatSetup;
        return;
    }
    FfrmCalcCalcinatSetup = new TfrmCalcCalcinatSetup(&FFrame, FFrame.ImagesPanel());
    FfrmCalcCalcinatSetup->OnDestroyed = [this] {
        // Cleared before the action is unchecked, because that calls SelectAreaHighDensity(false),
        // which would delete the window a second time.
        FfrmCalcCalcinatSetup = nullptr;
        FActions[actSelectAreaHighDensity].setChecked(false);
    };
    // The final size is needed below to keep the window within the work area when it is placed
    // under the button.
    FfrmCalcCalcinatSetup->adjustSize();
    const QRect button = DropDownRect(FActions[actSelectAreaHighDensity]);
    FfrmCalcCalcinatSetup->move(
        KeepPosInWorkArea(button.topLeft() + QPoint(0, button.height()), FfrmCalcCalcinatSetup->size()));
    FfrmCalcCalcinatSetup->show();
}

void TAnalysisActions::TestGamma()
{
    const IIsobr image = ActiveImage();
    if (!image || image->Empty())
        return;
    // Images of 8 bits and 16-bit grey ones pass; a 24-bit colour image gets the message instead.
    if (image->BitCount() != 8 && !image->IsGrey16()) {
        ShowMessageDlg("Неоднородность оценивается только по полутоновому изображению.", mtInformation,
                       {mbOK});
        return;
    }
    TfrmGammaTest(&FFrame, *image).exec();
}
