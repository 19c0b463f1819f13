#pragma once

#include "viewer/panels/image_view.h"

#include <QWidget>

#include <optional>

class ThxScrollBar;

enum TPanelType : std::uint8_t { ptView, ptPrint, ptPrintNew };
enum TScrollBarOrientation : std::uint8_t { soHorzTop, soHorzBottom, soVertLeft, soVertRight };
using TImageSerFilterList = std::vector<int>; // series IDs

struct TPanelOptions {
    TShowInfoMode ShowInfoMode = imText | imIsmerVisible | imShowRefImage;
    TPanelType PanelType = ptView;
    bool ShowScrollBar = true;
    TScrollBarOrientation ScrollBarOrientation = soVertRight;
    int GapX = 2, GapY = 2;
    bool ShowFrameBar = true; // beside cine images
    bool KeepPixels = true;   // else images lend theirs only while a view draws its picture
    // On sheets it fills the free cells, so that the user can choose one of them.
    IIsobr EmptyImage = nullptr;
};

// Shows a list of images in a grid of views and pages through it. A command on "active
// images" touches the selected ones of all panels when the active image is selected;
// else the active one, of CT, MR and tomosynthesis with its whole series in this panel.
class TPanelImage : public QWidget {
public:
    // Has no views until SetColRowCount. The owner may be null.
    TPanelImage(QWidget *parent, IPanelImageOwner *owner, IAnalisImageForm *form,
                const TPanelOptions &options = {});
    ~TPanelImage() override;

    // Grid and state
    int ColCount() const { return FColCount; }
    int RowCount() const { return FRowCount; }
    void SetColRowCount(int cols, int rows);
    int ImageViewCount() const { return static_cast<int>(FImageView.size()); }
    TImageView *ImageView(int index) const { return FImageView[index]; }
    bool Active() const { return FActive; }
    void SetActive(bool value);
    TImageView *ActiveImage() const { return FActiveImage; }
    void SetActiveImage(TImageView *value);
    TShowInfoMode ShowInfoMode() const { return FOptions.ShowInfoMode; }
    void SetShowInfoMode(TShowInfoMode value);
    TIsobrListPanel &IsobrListPanel() { return FIsobrListPanel; }
    const TIsobrListPanel &IsobrListPanel() const { return FIsobrListPanel; }
    IAnalisImageForm &AnalisImageForm() const { return *FAnalisImageForm; }
    IPanelImageOwner *PanelImageOwner() const { return FPanelImageOwner; }
    TPanelType PanelType() const { return FOptions.PanelType; }
    bool ShowFrameBar() const { return FOptions.ShowFrameBar && FOptions.PanelType == ptView; }
    bool KeepsPixels() const { return FOptions.KeepPixels; }
    bool PaintFrame() const { return FPaintFrame; } // the views have frames
    void SetPaintFrame(bool value);
    bool ShowsPaper() const; // light around the pictures
    QColor BackgroundColor() const;
    QColor FrameColor() const;                // of views that are not active
    void SetBackGroundColor(bool dicomPrint); // films are black, paper is light
    void SetGap(int value);                   // between the views
    void PlaceAt(const QRect &rect);          // hidden ones lay out their views too
    ThxScrollBar &ScrollBar() const { return *FScrollBar; }
    int RowsRange = 1, ColsRange = 1; // cells it spans in the viewing area
    int SeriiScrollOverCount = 0;     // steps beyond its last series that other panels could take

    // Scrolling. Unless it is the answer to such a scrolling itself, the other panels follow
    // while the owner's form has them synchronised.
    int ScrollPos() const; // the item in the first view
    virtual void ScrollImages(int scrollPos, bool scrollSinchroDisabled = false);
    virtual void UpdateScrollBar(int scrollPos); // after the list has changed; the views stay
    // The view that shows the image becomes the panel's active one. Images that are not shown are
    // scrolled to; those of other panels change nothing.
    void ActivateImage(const IIsobr &image);
    void ScrollToImage(const IIsobr &image); // into the first view, unless the list ends before
    void CombineScrollSincro(const ThxPoint3D &baseSlicePos); // goes there
    void StartScrollSincro(const ThxPoint3D &baseSlicePos);   // keeps its distance from there
    void ScrollToNearestSlice(const ThxPoint3D &point);
    // To the slice that the point of that image's patient lies in or next to, with the 3D cursor on it.
    // Another patient's images lose theirs.
    void Show3DCursorAt(const ThxPoint3D &point, const TIsobr &source);
    TImageView *View3DCursor() const; // that has the 3D cursor; may be null

    // Content. A panel that does not show series keeps its images whatever list it is given.
    virtual bool ShowsSeries() const { return true; }
    bool ShowAllSeries() const { return FSeriesAll; }
    void SetShowAllSeries(bool value) { FSeriesAll = value; }
    const TImageSerFilterList &ImageSerFilterList() const { return FImageSerFilterList; }
    void SetImageSerFilterList(const TImageSerFilterList &filter); // the images stay
    void ClearPanel(bool setScrollData);
    void AssignImageList(const TIsobrItemList &list, const TImageSerFilterList &filter, bool seriesAll,
                         bool scrollSinchroDisabled = false);
    // Takes the items over as they are.
    void AssignItems(const std::vector<IIsobrPanelItem> &items);
    void DeleteViews();                            // the selected images, or the active one
    void ReloadImages(const TIsobrItemList &list); // after that has changed
    void AssignImageListAll(const TIsobrItemList &list, int scrollPos); // that one in the active view
    void AssignImageKino(const IIsobr &image);                          // alone
    void AssignFirstImageInSerii(const TIsobrItemList &list);
    void SetVisibleSerii(const TIsobrItemList &list, int seriesID);
    void AddIsobrSortSetIndex(const IIsobr &isobr);
    void FitChangedImages(const TChangedImages &images);
    int GetSeriesIDLastView() const;

    // Commands on the active images
    using TItemCommand = std::function<void(TIsobrListPanelItem &, TPanelImage &)>;
    // And repaints them. From a panel whose images are one volume some commands reach every
    // image of all panels.
    enum TCommandReach : std::uint8_t { ActiveItems, WholeVolume };
    void ApplyToActiveItems(const TItemCommand &command, TCommandReach reach = ActiveItems);
    virtual bool ShowsVolume() const { return false; }
    virtual bool CanMeasure() const { return true; }
    void ChangeWindowWidthCenter(int deltaWidth, int deltaCenter);
    void SetWindowWidthCenterImages(int width, int center);
    void CalcOptimumWindowWidthCenterImages(int widthScale, int centerScale, int gammaIndex, bool filter);
    void RestoreWindowWidthLevel();
    void CalcWindowWidthCenterImagesForRegion(int numberObl); // of the same number on each image
    void SetGammaCorr(int mode);
    void SetPaletteImages(TPaletteType type);
    void ChangePalettePositivNagativ();
    void MoveImages(int dx, int dy);
    void ZoomImages(double kratn, bool isDelta, QPoint clientPoint);
    void ZoomImagesMouseWheel(int wheelDelta, QPoint clientPoint);
    void ZoomImagesToMaxMinSize(TZoomMode mode);
    void ZoomImagesToRealSize(QSizeF areaMM, QSizeF areaPixels);
    void RotateImages90(TImageRotateMode mode);
    void MirrorImages(TImageMirrorMode mode);
    void RestorePrimaryImages(); // as they were before turning, mirroring, cutting and filters

    // Overlays
    void CloneImageOverlayForSelectedView(TImageView &view, const TkivImageOverlay &overlay);

    // Selection
    // Every item becomes what is answered for it; without an answer it stays.
    void SelectItems(const std::function<std::optional<bool>(int, TIsobr &)> &isSelected);
    void SelectAllImages(bool select);
    void SelectVisibleImages();
    void SelectImages1_2();
    void SelectImagesAfterN(int skip, int maxCount, bool fromCurrent);
    void SelectDiapasonImages(const QString &text); // "1/1, 1/3, 2/5 - 2/12": series/image
    void SelectDiapasonSeries(const QString &text); // "1, 3-5"
    void SelectDublicateImages();
    void SelectSeriesImages(int numberSerii);

    // Lists for commands. None names an image twice, whichever panels show it.
    std::unique_ptr<TIsobrItemList> GetListActiveImages();   // the selected ones, or the active one
    std::vector<IIsobrPanelItem> GetActiveItemList();        // the same of this panel alone
    void GetListActiveImagesInPanel(TIsobrItemList &images); // and without empty images
    // The selected ones, the whole series of an active CT or MR image, or the active one.
    void GetActiveImageList(TIsobrItemList &images);
    // The slices that lie parallel to the active one and look like it, one of each place.
    std::vector<IIsobr> GetImageListForMPR();

    // Repaints
    void RepaintPanel();
    void RepaintSelectedImage();
    void RepaintSerii(int seriesID);
    void RepaintActiveImages();
    void RepaintAllPanelWithImage(const IIsobr &image);

protected:
    void keyPressEvent(QKeyEvent *event) override; // they are for the scroll bar
    void paintEvent(QPaintEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    virtual TImageView *CreateImageView();

private:
    void CreateScrollBar();
    void RebuildImageViews();
    void CreateImageViews(int count);
    void ArrangeViews();
    void FitItem(TIsobrListPanelItem &item) const; // into the first view
    void FitWholeImage(TIsobrListPanelItem &item) const;
    void PadPrintItems();
    void ScrollToItem(int index, const TImageView *view); // so that this view shows it
    void Follow3DCursor();                                // of the active panel
    void KeepInFront(const IIsobrPanelItem &active);      // while the user is asked about it
    void AssignViews(bool fromLast);                      // from the scroll position on
    void AddImages(const TIsobrItemList &list);           // of all series or those of the filter
    // This one first; an enlarged plane hides the others, which are of its volume all the same.
    std::vector<TPanelImage *> PanelsToReach(TCommandReach reach);
    std::vector<IIsobr> ImagesToChange(TCommandReach reach);
    using TImagesChange = std::function<void(const std::vector<IIsobr> &images)>;
    void ChangeActiveImages(const TImagesChange &change, const TItemCommand &show,
                            TCommandReach reach = ActiveItems);
    void RepaintFrames();
    template <class TMatches>
    void RepaintViews(const TMatches &matches);

    TPanelOptions FOptions;
    IPanelImageOwner *const FPanelImageOwner;
    IAnalisImageForm *const FAnalisImageForm;
    ThxScrollBar *FScrollBar = nullptr;
    int FColCount = 0, FRowCount = 0;
    bool FActive = false, FPaintFrame = true, FDicomPrint = false;
    bool FSeriesAll = false; // filled with all series
    TImageSerFilterList FImageSerFilterList;
    TIsobrListPanel FIsobrListPanel;
    std::vector<TImageView *> FImageView; // row by row
    TImageView *FActiveImage = nullptr;
    ThxPoint3D FDeltaBetweenSliceAndBaseSlice; // from the panel that leads synchronous scrolling
};
