#pragma once

#include "platform/window_hub.h"
#include "viewer/frame/menus/display_menus.h"
#include "viewer/module/data_module.h"
#include "viewer/module/module_image_form.h"
#include "viewer/print/print_settings.h"
#include "viewer/print/print_sheets.h"

#include <QMenu>

#include <array>

class QActionGroup;
class QSpinBox;
class TkivArrowButton;
class TSheetEdges;

enum TPrintAction : std::uint8_t {
    paPrint,
    paPrintSetup,
    paAddPage,
    paDeletePage,
    paMoveToList,
    paDeleteImage,
    paProtocol,
    paSelectSerii,
    paClearAll,
    paJarkKontr,
    paMoveImage,
    paZoom,
    paPositivNegativ,
    paRotate,
    paMirror,
    paSetLabel,
    paSetMetka,
    paIsmerLine,
    paIsmerUgol,
    paPriorImage,
    paExit,
    PrintActionCount
};

// The protocol that is printed with the images, and the same as finished pages (PDF), if there
// are any.
struct TPrintedProtocol {
    TProtocolDataPrintImages Data;
    QByteArray Report;
};

// Where the user lays images out on sheets of paper or film and prints them. For one study it
// shows the study's images beside the sheets. The other form (printNew) collects films from all
// viewers: images come from there, and each is a copy.
class TfrmPrintIsobr : public QWidget, public TBroadcastForm, public TModuleImageForm {
public:
    // Without a settings file it begins with settings of its own and keeps none.
    TfrmPrintIsobr(QWidget *parent, const TdtmAnalisIMG &dataModule, TIsobrList &images,
                   TPrintedProtocol protocol, const QString &settingsFile, bool printNew);
    ~TfrmPrintIsobr() override;

    TPrintSheets &Sheets() { return *FSheets; }
    QAction &Action(TPrintAction action) const { return *FActions[action]; }
    // The chosen images of a viewer's panel. They come to the active cell, or where the unbroken
    // row of images on all sheets takes them.
    void AddImages(TPanelImage &source, const TPrintCopies &copies);
    std::function<void()> OnClearAll;

    std::intptr_t HandleFormMessage(const TFormMessage &message) override;

    void ImageChanged(TPanelImage *panel, std::uint8_t flags) override;
    void GetMouseDownEvent(TPanelImage *panel, TMouseButtonEventMode &left, TMouseButtonEventMode &right,
                           TViewMouseEvent &event) override;
    void GetMouseMoveEvent(QCursor &cursor, TViewMouseEvent &event) override;
    void GetMouseUpEvent(bool &rightButtonUsed, TViewMouseEvent &event) override;
    QMenu *GetSelectPopupMenu(TPanelImage *panel) override;
    void ScrollBarChanged(TPanelImage *panel, int maxActual, int pageSize, int position) override;
    bool GetSinchroScroll() override { return false; }
    void ShowPixelValue(int, int, TImageView *) override {}
    bool GetSliceLineVisible() override { return false; }
    void ImageDblClick(TImageView *view) override;
    int GetMeasuringToolID(TImageView *, const QMouseEvent &) override { return 0; }
    QMenu *GetMeasuringToolsPopupMenu(ThxCustomMeasuringTool &) override { return nullptr; }
    void MeasuringToolCreated(ThxCustomMeasuringTool *) override {}

protected:
    void wheelEvent(QWheelEvent *event) override;
    void showEvent(QShowEvent *event) override;

private:
    TPrintSettings &Settings() const { return PrintSettings(FPrintNew); }
    TPrintTarget StoredTarget() const;

    void CreateActions();
    QWidget *CreateTools();
    QWidget *CreateLayoutEdits();
    void CreateSourcePanel(QWidget *parent);
    void CreateFirstPage();
    void PlaceWindow();

    void CreateSelectMenu();
    void CreateDisplayMenus();
    void CreatePrinterMenu();
    TAddPanelCommand AddTo(QMenu &menu);
    void ShowInfoMode(TShowInfoMode mode);
    void ZoomToRealSize(double percent);
    void AskRealSizePercent();

    void SetActivePanel(TPanelImage *panel);
    void TabChanged();
    void ShowLayout();
    void LayOutImages();
    void LayOutPanels();
    void StorePageLayout();
    void SaveSettings();

    std::unique_ptr<TfrmPanelImageAllPrint> NewPage(TShowInfoMode mode);
    void AddPage();
    void MoveToSheet();
    void DeleteImages();
    void ClearAll();
    void ShowProtocol(bool value);
    void SelectSeries();
    void DrawMark(TImageView &view, const QMouseEvent &event);
    void DropImages(TImageView &view, const QMouseEvent &event);

    void SetTarget(const TPrintTarget &target);
    void EnableProtocol();
    TDICOMPrinterData StoredPrinter() const;
    void ChoosePaperPrinter();
    void ChooseDICOMPrinter();
    void Print();

    TIsobrList &FIsobrList;
    const TPrintedProtocol FProtocol;
    const QString FSettingsFile;
    const bool FPrintNew;

    std::array<QAction *, PrintActionCount> FActions{};
    QActionGroup *FMouseTools = nullptr;
    QAction *actADDPageAuto = nullptr, *FInsertMode = nullptr, *FProtocolSeparately = nullptr;
    QMenu ppmSelect{this}, ppmSetWindow{this}, ppmSetPalette{this}, ppmZoom{this}, ppmPrinterSelect{this};
    TPrintSheets *FSheets = nullptr;
    TSheetEdges *FSheetEdges = nullptr;
    TPanelImage *FPanelImage = nullptr; // with the study's images; null in the form that collects films
    TPanelImage *FActivePanel = nullptr;
    ThxScrollBar *ScrollBar2 = nullptr; // of the active panel on the sheet
    QSpinBox *FImageCols = nullptr, *FImageRows = nullptr, *FPanelCols = nullptr, *FPanelRows = nullptr;
    bool FDragImagePrintMode = false;
    int FWheelDelta = 0;
};

// Over the viewer that these images belong to, which waits for it and deletes it before they go.
TfrmPrintIsobr *OpenPrintForm(const QWidget &viewer, const TdtmAnalisIMG &dataModule, TIsobrList &images,
                              TPrintedProtocol protocol, const QString &settingsFile);
