#pragma once

#include "viewer/measuring/ismer_dlg.h"

class TframeAnalisIsobr;
class TViewerActions;

// Opens and closes the measurement dialog, and is the viewer to it.
class TIsmerDialogAction : public QObject, public IIsmerDLGOwner {
public:
    TIsmerDialogAction(TframeAnalisIsobr &frame, const TViewerActions &actions,
                       const TdtmAnalisIMG &dataModule);
    ~TIsmerDialogAction() override;

    TfrmIsmerDLG *IsmerForm() const { return FIsmerForm; } // null: it is not open

    IIsobr GetActiveIsobr() override;
    std::unique_ptr<TIsobrItemList> GetListActiveImages() override;
    void RepaintImage(const IIsobr &image, bool imageSizeChange) override;
    void IsmerFormClosed() override;
    IIsobrPanelItem GetViewPanelItem(const TImageView &view) override;
    std::vector<std::shared_ptr<TOblastj>> GetOblastjListAllImages() override;
    void UncheckViewerTools() override;
    void AddImageToStudy(const IIsobr &image) override;
    TPanelImage *GetActivePanelImage() override;
    void SetActiveWindow(int windowWidth, int windowCenter) override;

private:
    void Open();

    TframeAnalisIsobr &FFrame;
    const TViewerActions &FActions;
    const TdtmAnalisIMG &FDataModule;
    TfrmIsmerDLG *FIsmerForm = nullptr;
};
