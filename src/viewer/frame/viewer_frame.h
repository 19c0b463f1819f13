#pragma once

#include "archive/load_images_thread.h"
#include "viewer/frame/actions/actions.h"
#include "viewer/frame/image_arrivals.h"
#include "viewer/frame/load_report.h"
#include "viewer/module/data_module.h"
#include "viewer/module/module_image_form.h"
#include "viewer/panels/viewing_area.h"

#include <QPointer>
#include <QWidget>

#include <atomic>
#include <memory>
#include <mutex>

class QLabel;
class TAnalysisActions;
class TCaptureActions;
class TDisplayMenus;
class TExport3D;
class TExportMenu;
class TFormMessage;
class TfrmAnalisImgButtons;
class TfrmIsmerDLG;
class TImportMenu;
class TfrmSelectSeriiNew;
class TIsmerDialogAction;
class TKinoAction;
class TMeasuringActions;
class TMPRActions;
class TPrintActions;
class TProtocolAction;
class TReportAction;
class TSavingActions;
class TSeriesActions;
class TSeriesMenu;
class TSetupMenu;
class TSideBand;
class TStatusLine;
class TViewingActions;
class TWindowActions;
struct TPanelsConfig;

// The working surface of a viewer window: the loaded images, the panels that show them,
// and what the mouse and the keys do there.
class TframeAnalisIsobr : public QWidget, public TModuleImageForm, public ILoadImagesThreadOwner {
public:
    // Begins to load the host's protocols or, without a host, the study package, where the mode asks
    // for it.
    TframeAnalisIsobr(QWidget *parent, const TdtmAnalisIMG &dataModule, TAnalisIsobrMode mode,
                      TImagesProtocolIDList protocols, TProtocolType protocolType = ptProtUnknown,
                      int workstationID = -1);
    ~TframeAnalisIsobr() override;

    TIsobrList &Images() { return FIsobrList; }
    const TViewerActions &Actions() const { return FActions; }
    TImportMenu &ImportMenu() { return *ppmImportFiles; }
    TfrmPanelImageAll &ImagesPanel() { return *FPanelIsobr; }
    // For whoever but the loader has added images to the list or taken some out. What shows the
    // list follows, whatever the view mode.
    void ImageListChanged();
    void CloseKino();     // its film looks as it did before
    void PixelsChanged(); // of the active image, a film: what tells their values follows
    // Before the images go, with the window or for others. False when they stay: the user wants it,
    // or they are being saved. The window then hides and closes by itself.
    bool QueryClose(bool closesWindow = true);
    bool IsLoading();
    bool IsLoaded(); // tells the user when it isn't: what he wants would lack images
    bool AwaitsStudies() { return FProtocolIsslDataList.size() > 1 && IsLoading(); }
    // Loads its studies anew; full: also what the local databases have of them.
    void ReloadImages(bool full);
    // Shows other studies in place of these; without any, nothing. The user may keep the old ones.
    void LoadImagesFromAtlas(TImagesProtocolIDList protocols);
    // An image that was made or imported here joins its study; the panels are not told. False when
    // the list refuses it.
    bool ImportIsobr(const IIsobr &image);
    // Else each image joins a study of the host.
    bool OpensStudiesOfFiles() const;
    void SetNewImageNumbers(TIsobr &image) const; // behind those of the list
    // Those of its header, as far as it has them.
    void SetImportedImageNumbers(TIsobr &image) const;
    const TdtmAnalisIMG &DataModule() const { return FDataModule; }
    // Where the files of a DICOM archive came to, for loading them anew.
    void SaveDicomSource(const QString &path, const QStringList &studyUIDs)
    {
        FSaveDicomImgPath = path;
        FSaveStudyUIDList = studyUIDs;
    }
    TAnalisIsobrMode Mode() const { return FReshim; }
    // A line above the images, for who would take a part for the whole. Nothing without lines.
    void ShowLeftOut(const QString &title, const TLeftOutLines &lines);
    // The same behind an import. Lines of earlier ones stay until all their files have come.
    void ShowNotImported(const TLeftOutLines &lines, const QStringList &importedFiles);
    // One that the user has made of the others. All panels are told.
    void AddNewImage(const IIsobr &image, TDateTime dateTime);
    std::intptr_t WMMessageForm(const TFormMessage &message);

    void ImageChanged(TPanelImage *panel, std::uint8_t flags) override;
    void GetMouseDownEvent(TPanelImage *panel, TMouseButtonEventMode &left, TMouseButtonEventMode &right,
                           TViewMouseEvent &event) override;
    void GetMouseMoveEvent(QCursor &cursor, TViewMouseEvent &event) override;
    bool IsMeasuring() const override;
    QMenu *GetSelectPopupMenu(TPanelImage *panel) override;
    void GetMouseUpEvent(bool &rightButtonUsed, TViewMouseEvent &event) override;
    void ScrollBarChanged(TPanelImage *, int, int, int) override {}
    bool GetSinchroScroll() override { return FActions[actSinchroScroll].isChecked(); }
    void ShowPixelValue(int x, int y, TImageView *view) override;
    void PictureChanged(TImageView &view) override;
    bool GetSliceLineVisible() override { return FActions[actSliceLine].isChecked(); }
    void ImageDblClick(TImageView *view) override;
    int GetMeasuringToolID(TImageView *view, const QMouseEvent &event) override;
    QMenu *GetMeasuringToolsPopupMenu(ThxCustomMeasuringTool &tool) override;
    void MeasuringToolCreated(ThxCustomMeasuringTool *tool) override;
    bool ShowMeasuringParams(ThxCustomMeasuringTool &tool) override;
    void ImageOverlayCreated(TImageView &view, const std::shared_ptr<TkivImageOverlay> &overlay) override;

    void LoadStarted(ThxThreadMessageDlg &thread, const TLoadDBStudyList &studies) override;
    void LoadFinished(ThxThreadMessageDlg &thread, const TLoadDBStudyList &studies) override;
    void StudyStarted(ThxThreadMessageDlg &thread, const IProtocolItem &study, int imageCount) override;
    void StudyLoaded(ThxThreadMessageDlg &thread, const IProtocolItem &study, bool allFound) override;
    TErrorAction ShowLoadError(ThxThreadMessageDlg &thread, const QString &text, TliErrorCode code) override;
    int AddImage(ThxThreadMessageDlg &thread, const IIsobr &image) override;
    void ForgetImages(ThxThreadMessageDlg &thread, const std::vector<IIsobr> &images) override;
    void LoadThreadDone(ThxThreadMessageDlg &thread) override;

protected:
    void wheelEvent(QWheelEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;
    void showEvent(QShowEvent *event) override;

private:
    TfrmIsmerDLG *IsmerForm() const; // null: it is not open
    void CreatePanels(const TPanelsConfig &layout);
    void CreateButtons(QWidget &images);
    void CreateButtonsMenus();
    void CreateExchangeMenus();
    void CreateSeriesStrip();
    void CreateSeriesStripMenus();
    void UpdateSeriesStrip();
    void UpdateLeftOut();
    void StartEditing();
    void SaveSettings();
    void StartLoadImages();
    void StopLoadImages();
    bool CloseImages(bool full); // false: they stay
    void HandOverImages(ThxThreadMessageDlg &thread);
    void ImageLoaded(const IIsobr &image);

    bool ShowsProtocols(const TImagesProtocolIDList &protocols) const;
    std::intptr_t BringToFront(); // the answer to who asked for this window

    void MouseWheel(const QWheelEvent &event, int notches);
    void ZoomAt(QPoint globalPos, int notches);
    void DeleteLastMeasurement();
    void StepSliceThickness(int step);

    TAnalisIsobrMode FReshim;
    TImagesProtocolIDList FProtocolIsslDataList;
    const TProtocolType FProtocolType;
    const int FDiagnostARM_ID; // the workstation
    TIsobrList FIsobrList;
    QString FSaveDicomImgPath;
    QStringList FSaveStudyUIDList;
    QLabel *FLeftOut = nullptr; // what the last load could not bring
    QString FLeftOutTitle;
    TLeftOutLines FLeftOutLines;
    bool FNothingToShow = false; // is what it says
    TStatusLine *FStatusLine = nullptr;
    TViewerActions FActions;
    std::unique_ptr<TIsmerDialogAction> FIsmerDialog; // null while the panels are made and deleted
    std::unique_ptr<TAnalysisActions> FAnalysisActions;
    std::unique_ptr<TfrmPanelImageAll> FPanelIsobr;
    std::unique_ptr<TKinoAction> FKino;
    TSetupMenu *ppmSetup = nullptr;
    TImportMenu *ppmImportFiles = nullptr;
    TExportMenu *ppmExportIsobr = nullptr;
    std::unique_ptr<TExport3D> FExport3D;
    TfrmAnalisImgButtons *frmAnalisImgButtons = nullptr;
    TSideBand *FButtonsBand = nullptr, *FSeriesBand = nullptr;
    std::unique_ptr<TfrmSelectSeriiNew> frmSelectSerii;
    std::unique_ptr<TWindowActions> FWindowActions;
    std::unique_ptr<TMeasuringActions> FMeasuringActions;
    std::unique_ptr<TMPRActions> FMPRActions;
    TViewingActions *FViewingActions = nullptr;
    TSavingActions *FSavingActions = nullptr;
    TCaptureActions *FCaptureActions = nullptr;
    // Belong to the viewing area.
    TDisplayMenus *FDisplayMenus = nullptr;
    TSeriesActions *FSeriesActions = nullptr;
    TPrintActions *FPrintActions = nullptr;
    TProtocolAction *FProtocolAction = nullptr;
    TReportAction *FReportAction = nullptr;
    TSeriesMenu *ppmSelect = nullptr;
    QPointer<TImageView> FPixelView; // whose pixel the status line shows
    QPoint FPixelPos;
    int FWheelDelta = 0; // not yet a whole notch

    TLoadReport FLoadReport; // the loader's own
    TImageArrivals FArrivals;
    std::mutex FImgLoadCritSect; // guards the pointer; never held while the thread is waited for
    std::shared_ptr<TLoadImagesThread> FTLoadImagesThread;
};
