#pragma once

#include "viewer/panels/mpr/panel_image_mpr.h"
#include "viewer/panels/panel_layouts.h"

#include <QPointer>

// Whether new panels are filled with the next series. On sheets those that are there stay as they are.
enum TAutoLoadMode : std::uint8_t { aldNone, aldView, aldPrint };
enum TLoadSeriiMode : std::uint8_t { lsNext, lsPrior };

// The grid of image panels in a viewer. It decides which series each panel shows while
// images arrive, and the user moves the gaps between the panels.
class TfrmPanelImageAll : public QWidget, public IPanelImageOwner {
public:
    // Has no panels until SetColRowCount. The list may be null, and outlives the area.
    TfrmPanelImageAll(QWidget *parent, IAnalisImageForm &form, TIsobrList *list,
                      const TPanelOptions &options);
    ~TfrmPanelImageAll() override;

    const std::vector<TPanelImage *> &ImagePanels() const override { return FImagePanels; } // row by row
    TPanelImage *ActivePanel() const { return FActivePanel; }
    TImageView *ActiveImage() const { return FActivePanel ? FActivePanel->ActiveImage() : nullptr; }
    int ColCount() const { return FCells.empty() ? 0 : static_cast<int>(FCells.front().size()); }
    int RowCount() const { return static_cast<int>(FCells.size()); }
    void SetColRowCount(int cols, int rows, int imageCols, int imageRows, TAutoLoadMode mode);
    void SetShowInfoModeDef(TShowInfoMode value) { FPanelOptions.ShowInfoMode = value; } // of new panels

    void SetIsobrList(TIsobrList *value);
    void LoadPanelsDefault();
    // An image that has just come into the list.
    void LoadNextImage(const IIsobr &isobr);
    // After images have left the list, or others than the loader have added some.
    void ReLoadPanelImageAll();
    std::function<void()> OnReLoad; // for what else shows the list
    void DeleteAllImagesProtocol(int numberKartImg, int numberIsslImg);
    void ClearPanelAll();
    void LoadNextSeriiInPanels(TLoadSeriiMode mode, bool allPanels);
    void RePaintPanelImageAll();
    void ShowBitmapOverlay(bool value); // the templates that lie over the images

    // The selected images of all panels when the active one is selected, else that one.
    std::unique_ptr<TIsobrItemList> GetListActiveImages() const; // empty without an active image
    void RepaintActiveImages();
    void SelectAllImages(bool select);
    void SelectVisibleImages();

    // Synchronous scrolling keeps the series at the same place in the patient, or as far from
    // each other as the user has brought them. The form says when it is on.
    void CombineScrollSincro(); // brings all panels to the place of the active image
    void StartScrollSincro();
    void StopScrollSincro() { FSynchroScroll = false; }
    void Show3DCursor();
    void Hide3DCursor();
    void SetShowSliceLine(const IIsobr &image); // where it cuts the others; null hides the lines
    // The clicked series alone in the whole area, and back.
    void MouseDblClick(TImageView &view);

    // Multiplanar reconstruction: three planes through the series of the active panel take the
    // place of all panels until HideMPR. False, and nothing changes, without two parallel slices;
    // raises when the volume cannot be built.
    bool ShowMPR(TMPRMode mode, const TPanelsMPRConfig &layout);
    void HideMPR(); // the panels come back as they were
    bool HasMPR() const { return FMPRVolume != nullptr; }
    void SetSmotrModeMPR(std::uint8_t mode); // one of the layouts 0 to 5
    std::uint8_t SaveMPRViewMode() const { return FSaveMPRViewMode; }
    TPanelImageMPR *GetPanelMPR(TPanelTypeMPR type) const; // null without MPR
    void SetMPRSlice(TPanelTypeMPR type);                  // into the place of the active panel
    IIsobr GetImageRefMPR() const;                         // that shows where the active plane lies
    void SetMPRMode(TMPRMode mode);
    void SetSliceMPRThickness(bool isDefault, double value); // in millimetres
    double SliceMPRThickness() const { return FMPRVolume ? FMPRVolume->SliceThickness() : 0; }
    void PrepareSaveConfig(TPanelsMPRConfig &layout) const; // stays as it is without MPR

    // Sector viewing: the active image, and beside or below it a part of it pixel by pixel.
    // It needs a still image, and takes the place of the panels until it is turned off.
    void SectorViewingTurnOn(std::uint8_t mode);
    void SectorViewingTurnOff();
    void SetSectorViewingMode(std::uint8_t mode); // 0 side by side, 1 one above the other
    bool SectorViewing() const { return FSectorViewing; }

    TPanelImage *GetActivePanel() override { return FActivePanel; }
    void SetActivePanel(TPanelImage *panel) override;
    TIsobrList *GetIsobrList() override { return FIsobrList; }
    void SynchroScrollPoint3D(TPanelImage *sender, const ThxPoint3D &point) override;
    void Cursor3DMoved(TImageView &view) override;

    void SetPanelsGap(int value); // and between the views in them

protected:
    void ArrangePanels();
    void keyPressEvent(QKeyEvent *event) override; // they are for the active panel
    void resizeEvent(QResizeEvent *event) override;
    void paintEvent(QPaintEvent *event) override;
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    // Panels and their places. A panel that spans several cells stands in its top left one;
    // null: an empty cell.
    struct TPanelGrid {
        std::vector<TPanelImage *> Panels; // row by row
        std::vector<std::vector<TPanelImage *>> Cells;
        std::vector<double> RowHeights, ColWidths; // shares of the whole
        TPanelImage *ActivePanel = nullptr;
    };
    // Leaves the area empty for other panels. Those set aside go on taking images, and come
    // back as the user left them.
    void SetPanelsAside();
    void TakePanelsBack();
    void DropPanels(std::vector<TPanelImage *> &panels);
    // Those that show series from the list, on the screen or set aside.
    std::vector<std::vector<TPanelImage *>> SeriesPanels() const;
    void BuildPanels(int cols, int rows, int imageCols, int imageRows, TAutoLoadMode mode);
    int SeriesOfLastView() const;
    void DeletePanels(int newCount, const TPanelImage *activePanel);
    void AddPanel(TPanelImage *panel, int imageCols, int imageRows);
    void CreatePanels(int newCount, int imageCols, int imageRows);
    void FillPanels(int oldCount, int lastSeries, const IIsobr &activeImage);
    template <class TAction>
    void ForEachCell(const TAction &action) const
    {
        for (std::size_t row = 0; row < FCells.size(); ++row)
            for (std::size_t col = 0; col < FCells[row].size(); ++col)
                if (FCells[row][col])
                    action(*FCells[row][col], row, col);
    }
    QRect CellRect(std::size_t row, std::size_t col) const;
    void LoadNextImage(const IIsobr &isobr, const std::vector<TPanelImage *> &panels);
    void ReLoadPanels(const std::vector<TPanelImage *> &panels);
    std::optional<ThxPoint3D> ActiveImagePoint() const; // its centre in the patient

    void ArrangePanelsMPR(const TPanelsMPRConfig &layout);
    void ShowWholeImagesMPR();
    void ShowPanelAloneMPR(TPanelImage *panel);         // null: all three
    void ShowPanelAlone(TPanelImage &panel, int index); // its series, at that item
    bool ShowNeighbourSerii(TPanelImage &panel, const TIsobr &image, int step);

    // The gaps right of a column and below a row that the mouse is at or drags, -1 for
    // none, and the panels before them.
    struct TGap {
        int Col = -1, Row = -1;
        const TPanelImage *ColPanel = nullptr, *RowPanel = nullptr;
        bool Empty() const { return Col < 0 && Row < 0; }
    };
    TGap FindGap(QPoint pos) const;
    void SetGap(const TGap &gap);
    bool GapMouseEvent(QMouseEvent &event);
    void DragGap(QPoint delta);

    IAnalisImageForm &FAnalisImageForm;
    TIsobrList *FIsobrList;
    TPanelOptions FPanelOptions;
    std::vector<TPanelImage *> FImagePanels;
    std::vector<std::vector<TPanelImage *>> FCells;
    std::vector<double> FRowHeights, FColWidths;
    int PanelsGap = 2;
    TPanelImage *FActivePanel = nullptr;
    std::vector<TPanelGrid> FPanelsAside; // the last ones come back first
    bool FPanelsChanging = false;         // they don't lead each other meanwhile

    std::shared_ptr<ThxMPRVolume> FMPRVolume;
    std::shared_ptr<TMPRPlanes> FMPRPlanes;
    TPanelImage *FPanelMPRAlone = nullptr; // fills the area
    std::uint8_t FSaveMPRViewMode = 0;

    bool FSynchroScroll = false, F3DCursorVisible = false, FSectorViewing = false;
    QPointer<TPanelImage> FStartSynchroScrollPanel; // that the others keep their distance from

    TGap FGap;
    bool FPanelSizeChanging = false;
    QPoint FSaveMousePos; // where the drag began
    QSize FSavePanelSize;
};
