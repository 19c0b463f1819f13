#pragma once

#include "image_model/study/isobr_list.h"

#include <QCursor>
#include <QMouseEvent>

#include <cstdint>
#include <functional>

class QMenu;
class ThxCustomMeasuringTool;
class TImageView;
class TkivImageOverlay;
class TPanelImage;

// What a mouse drag on a view does.
enum TMouseButtonEventMode : std::uint8_t {
    bmModeNone,
    bmWindowWidthCenter,
    bmZoom,
    mbSizeImages,
    bmMoveImage,
    bmDragImage,
    bmIsmer,
    bmScrollImages,
    bmDragImagePrint
};

// What a panel shows beside the pictures. The numbers are stored.
enum TShowInfoModeItem : std::uint8_t { imText = 1, imDICOMText = 2, imIsmerVisible = 4, imShowRefImage = 8 };
using TShowInfoMode = std::uint8_t;

// What changed, for ImageChanged.
enum TImageChangedFlags : std::uint8_t { icfWindow = 1, icfPalette = 2, icfImage = 8, icfAll = 15 };

using TViewMouseEvent = std::function<void(TImageView &, QMouseEvent &)>;

// Panels and views don't know the window they live in: they ask it, and report
// to it, through this. What they ask for and the window doesn't have is null, and
// the references keep the value they come with.
class IAnalisImageForm {
public:
    virtual ~IAnalisImageForm() = default;
    virtual void ImageChanged(TPanelImage *panel, std::uint8_t flags) = 0;
    virtual void GetMouseDownEvent(TPanelImage *panel, TMouseButtonEventMode &left,
                                   TMouseButtonEventMode &right, TViewMouseEvent &event) = 0;
    virtual void GetMouseMoveEvent(QCursor &cursor, TViewMouseEvent &event) = 0;
    virtual void GetMouseUpEvent(bool &rightButtonUsed, TViewMouseEvent &event) = 0;
    virtual bool IsMeasuring() const { return false; } // the next press on a picture draws
    virtual QMenu *GetSelectPopupMenu(TPanelImage *panel) = 0;
    virtual void ScrollBarChanged(TPanelImage *panel, int maxActual, int pageSize, int position) = 0;
    virtual QString GetKlinikaName() = 0;
    virtual bool ImageSizeZoomWindowLevelPrintered() = 0;
    virtual bool ArhNumberPrintered() = 0;
    virtual bool ImageOrientationPrintered() = 0;
    virtual bool PatientIDPrintered() = 0;
    virtual bool GetSinchroScroll() = 0;
    virtual void ShowPixelValue(int x, int y, TImageView *view) = 0;
    virtual void PictureChanged(TImageView &) {} // another one lies below the mouse, or elsewhere
    virtual bool GetSliceLineVisible() = 0;
    virtual void ImageDblClick(TImageView *view) = 0;
    virtual int GetMeasuringToolID(TImageView *view, const QMouseEvent &event) = 0;
    virtual QMenu *GetMeasuringToolsPopupMenu(ThxCustomMeasuringTool &tool) = 0;
    virtual void MeasuringToolCreated(ThxCustomMeasuringTool *tool) = 0;
    // The user has drawn a new one, which belongs to the view's image now.
    virtual void ImageOverlayCreated(TImageView &, const std::shared_ptr<TkivImageOverlay> &) {}
    // The window of the tool's further parameters; false without one.
    virtual bool ShowMeasuringParams(ThxCustomMeasuringTool &) { return false; }
};

// The container of one or more panels: keeps the active one and the loaded images.
// It deletes its panels in its own destructor, since they still call it then.
class IPanelImageOwner {
public:
    virtual ~IPanelImageOwner() = default;
    virtual TPanelImage *GetActivePanel() = 0;
    virtual void SetActivePanel(TPanelImage *panel) = 0;
    virtual TIsobrList *GetIsobrList() = 0;
    // All that commands on selected images reach.
    virtual const std::vector<TPanelImage *> &ImagePanels() const = 0;
    virtual void SynchroScrollPoint3D(TPanelImage *sender, const ThxPoint3D &point) = 0;
    // The view's 3D cursor has come to another place in the patient.
    virtual void Cursor3DMoved(TImageView &) {}
};
