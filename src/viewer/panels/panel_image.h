#pragma once

#include "viewer/panels/image_view.h"

#include <QWidget>

class ThxScrollBar;

enum TShowInfoModeItem : std::uint8_t { imText = 1, imDICOMText = 2, imIsmerVisible = 4, imShowRefImage = 8 };
using TShowInfoMode = std::uint8_t;
enum TPanelType : std::uint8_t { ptView, ptPrint, ptPrintNew };
enum TScrollBarOrientation : std::uint8_t { soHorzTop, soHorzBottom, soVertLeft, soVertRight };
using TImageSerFilterList = std::vector<int>; // series IDs

struct TPanelOptions {
    TShowInfoMode ShowInfoMode = imText | imIsmerVisible | imShowRefImage;
    TPanelType PanelType = ptView;
    bool ShowScrollBar = true;
    TScrollBarOrientation ScrollBarOrientation = soVertRight;
    int GapX = 2, GapY = 2;
};

// Shows a list of images in a grid of views and pages through it. Each command on
// "active images" touches the selected ones, or the active one with, for CT and
// MR, its whole series.
class TPanelImage : public QWidget {
    Q_OBJECT
public:
    TPanelImage(QWidget *parent, IPanelImageOwner *owner, IAnalisImageForm *form, const TPanelOptions &options);
    ~TPanelImage() override;

    // Grid and state
    int ColCount() const;
    int RowCount() const;
    void SetColRowCount(int cols, int rows);
    int ImageViewCount() const;
    TImageView *ImageView(int index) const;
    bool Active() const;
    void SetActive(bool value);
    TImageView *ActiveImage() const;
    void SetActiveImage(TImageView *value);
    TShowInfoMode ShowInfoMode() const;
    void SetShowInfoMode(TShowInfoMode value);
    TIsobrListPanel &IsobrListPanel();
    IAnalisImageForm *AnalisImageForm() const;
    IPanelImageOwner *PanelImageOwner() const;
    TPanelType PanelType() const;
    bool PaintFrame() const;
    QColor BackgroundColor() const;
    QColor FrameColor() const; // of views that are not active
    ThxScrollBar &ScrollBar() const;
    int RowsRange = 1, ColsRange = 1; // cells it spans in the viewing area

    // Scrolling
    void UpdateScrollBar(int scrollPos, bool scrollSinchroDisabled, bool scroll, bool cursor3DChangeDisabled);
    void ScrollImages(int scrollPos, bool scrollSinchroDisabled, bool cursor3DChangeDisabled, bool repaintEnabled);
    void ScrollToNearestSlice(const ThxPoint3D &point);

    // Content
    bool ShowAllSeries() const;
    void SetShowAllSeries(bool value);
    const TImageSerFilterList &ImageSerFilterList() const;
    void SetImageSerFilterList(const TImageSerFilterList &filter);
    void ClearPanel(bool setScrollData);
    void AssignImageList(TIsobrList &list, const TImageSerFilterList &filter, bool seriesAll,
                         bool scrollSinchroDisabled, bool cursor3DChangeDisabled);
    void SetVisibleSerii(TIsobrList &list, int seriesID);
    void AddIsobrSortSetIndex(const IIsobr &isobr);
    void ImageProportionsUpdated(TPanelImage *sender, const IIsobr &image);
    int GetSeriesIDLastView() const;

    // Commands on the active images
    void ChangeWindowWidthCenter(int deltaWidth, int deltaCenter);
    void SetWindowWidthCenterImages(int width, int center);
    void SetPaletteImages(TPaletteType type);
    void ChangePalettePositivNagativ();
    void MoveImages(int dx, int dy);
    void ZoomImages(double kratn, bool isDelta, QPoint clientPoint);
    void ZoomImagesMouseWheel(int wheelDelta, QPoint clientPoint);
    void ZoomImagesToMaxMinSize(TZoomMode mode);
    void RestoreWindowWidthLevel();
    void SelectAllImages(bool select);
    std::unique_ptr<TIsobrItemList> GetListActiveImages();

    // Repaints
    void RepaintPanel();
    void RepaintAllPanelWithImage(const IIsobr &image);
};
