#pragma once

#include "viewer/measuring/ismer_dlg.h"

class QActionGroup;
class TfrmPanelImageAll;

// Opens and closes the measurement dialog, and is the viewer to it.
class TIsmerDialogAction : public QObject, public IIsmerDLGOwner {
public:
    // `open` is on while the dialog is there. One of the mouse tools at most.
    TIsmerDialogAction(QWidget &frame, TfrmPanelImageAll &panels, QAction &open, QActionGroup &mouseTools,
                       const TdtmAnalisIMG &dataModule);
    ~TIsmerDialogAction() override;

    TfrmIsmerDLG *IsmerForm() const { return FIsmerForm; } // null: it is not open
    std::function<void(const IIsobr &)> OnNewImage;        // without it the window takes none
    // The mouse is pressed in a panel of the viewer, or of another window that shows its images.
    void PanelPressed(TPanelImage &panel);
    void ShowChanges(); // of the active image, or another one

    bool OpensBeside = false; // the frame, not over it

    IIsobr GetActiveIsobr() override;
    std::unique_ptr<TIsobrItemList> GetListActiveImages() override;
    void IsmerFormClosed() override;
    IIsobrPanelItem GetViewPanelItem(const TImageView &view) override;
    std::vector<std::shared_ptr<TOblastj>> GetOblastjListAllImages() override;
    void UncheckViewerTools() override;
    void AddImageToStudy(const IIsobr &image) override;
    TPanelImage *GetActivePanelImage() override;

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    void Open();
    QPoint FreePlace(QPoint pos, QSize size) const;

    QWidget &FFrame;
    TfrmPanelImageAll &FPanels;
    QAction &FOpen;
    QActionGroup &FMouseTools;
    const TdtmAnalisIMG &FDataModule;
    TfrmIsmerDLG *FIsmerForm = nullptr;
    QPointer<TPanelImage> FOtherPanel; // where the user works, if that is none of the viewer's
};
