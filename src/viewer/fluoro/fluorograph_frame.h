#pragma once

#include "foundation/host_interfaces.h"
#include "viewer/fluoro/panel_owner.h"
#include "viewer/frame/actions/ismer_dialog_action.h"
#include "viewer/module/data_module.h"
#include "viewer/module/module_image_form.h"
#include "viewer/panels/viewing_area.h"
#include "viewer/windows/filter_window.h"

#include <QMenu>

class QSpinBox;
class QToolBar;
class TfrmPrintIsobr;
class TStatusLine;

// The viewer of a fluorography workstation, inside a window of the host. Its list holds the images
// of many patients. The host says whose it shall show, and hears whose the user has turned to.
class TfrmAnalisImageFlu : public QWidget,
                           public IFrameFluorograph,
                           public TModuleImageForm,
                           public TBroadcastForm,
                           public IFilterDLGOwner {
public:
    // Fills its parent. The owner outlives it.
    TfrmAnalisImageFlu(QWidget *parent, const TdtmAnalisIMG &dataModule, TImagesProtocolIDList protocols,
                       IFrameFluorographOwner &owner);
    ~TfrmAnalisImageFlu() override;

    TIsobrList &Images() { return FIsobrList; }
    TfrmPanelImageAll &ImagesPanel() { return *FPanelIsobr; }
    TfrmPanelImageAll &SeriesPanel() { return FSeriesRow->SeriesPanel(); }
    void ImageListChanged(); // for whoever has added images to the list or taken some out

    void ShowProtocolImages(int numberKartImg, int numberIsslImg) override;
    void SetProtocolList(const TImagesProtocolIDList &protocols) override;
    void SetGammaCorrScales(int, int) override {} // images have curves of their own
    void SaveSettings(TIniFileKIV &settings) override;
    bool CanCloseFrame() override { return true; } // nothing is being loaded

    std::intptr_t HandleFormMessage(const TFormMessage &message) override;
    void ImageChanged(TPanelImage *panel, std::uint8_t flags) override;
    void GetMouseDownEvent(TPanelImage *panel, TMouseButtonEventMode &left, TMouseButtonEventMode &right,
                           TViewMouseEvent &event) override;
    void GetMouseMoveEvent(QCursor &cursor, TViewMouseEvent &event) override;
    void GetMouseUpEvent(bool &rightButtonUsed, TViewMouseEvent &event) override;
    QMenu *GetSelectPopupMenu(TPanelImage *) override { return &ppmSelect; }
    void ScrollBarChanged(TPanelImage *, int, int, int) override {}
    bool GetSinchroScroll() override { return false; }
    void ShowPixelValue(int x, int y, TImageView *view) override;
    void PictureChanged(TImageView &view) override;
    bool GetSliceLineVisible() override { return false; }
    void ImageDblClick(TImageView *) override {}
    int GetMeasuringToolID(TImageView *, const QMouseEvent &) override { return 0; }
    QMenu *GetMeasuringToolsPopupMenu(ThxCustomMeasuringTool &) override { return nullptr; }
    void MeasuringToolCreated(ThxCustomMeasuringTool *) override {}

    std::unique_ptr<TIsobrItemList> GetListActiveImages() override { return Panel().GetListActiveImages(); }
    void RestorePrimaryImage() override { Panel().RestorePrimaryImages(); }
    void FilterFormClosed() override {} // its own button filters at once

protected:
    void wheelEvent(QWheelEvent *event) override;

private:
    void CreateTools(QToolBar &tools);
    void CreateLayoutMenu();
    void CreateZoomMenu();
    void CreateGammaMenu();
    void CreateSelectMenu();
    void AddTextItems();
    void SetShowInfoMode(int mode);
    void ShowGammaCorr();

    TPanelImage &Panel() const { return *FPanelIsobr->ActivePanel(); }
    IIsobr ActiveImage() const; // null: there is none, or it is empty
    void ShowImage(const IIsobr &image);
    void ShowStudyInRow(const IProtocolItem &study);
    std::vector<IIsobr> PatientImages(const IIsobr &image) const; // that one first

    std::vector<IIsobr> ImagesToSend() const; // the selected ones, or all of the active patient

    void Filter();
    void SelectRange();
    void SelectCurrentSeries();
    void SaveCD();
    void SaveToAtlas();
    void Print();

    IFrameFluorographOwner &FFrameFluorographOwner;
    TImagesProtocolIDList FProtocolList;
    TIsobrList FIsobrList;
    bool EnableChange = false; // what changes is the user's doing
    QActionGroup *const FMouseTools;
    QAction *sbtJarkKontr = nullptr, *sbtZoom = nullptr, *sbtIsmer = nullptr;
    QSpinBox *edtGammaKorr = nullptr;
    QMenu ppmSmotrModeIsobr{this}, ppmZoom{this}, ppmSelect{this}, ppmGammaCorr{this};
    TStatusLine *FStatusLine = nullptr;
    QPointer<TImageView> FPixelView; // whose pixel it shows
    QPoint FPixelPos;
    std::unique_ptr<TfrmPanelImageAll> FPanelIsobr;
    std::unique_ptr<TPanelOwner> FSeriesRow;
    std::unique_ptr<TIsmerDialogAction> FIsmerDialog;
    TIsobrList FPrintedImages;
    QPointer<TfrmPrintIsobr> FPrintForm;
    int FWheelDelta = 0; // not yet a whole notch
};
