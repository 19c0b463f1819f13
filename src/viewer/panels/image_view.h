#pragma once

#include "viewer/panels/image_form.h"
#include "viewer/panels/panel_items.h"

#include <QImage>
#include <QWidget>

class ThxScrollBar;

// One cell of a panel: shows one item of the panel's list with its window, zoom,
// texts, measurements and rulers. The picture is rendered once after a change;
// what is being drawn with the mouse lies over the ready picture.
class TImageView : public QWidget {
    Q_OBJECT
public:
    explicit TImageView(TPanelImage *parentPanel);
    ~TImageView() override;

    TPanelImage *ParentPanel() const { return FParentPanel; }
    int IsobrIndex() const { return FIsobrIndex; } // -1: empty
    void SetIsobrIndex(int value);
    // The same image under another index, after items were inserted before it.
    void ShiftIsobrIndex(int value) { FIsobrIndex = value; }
    IIsobrPanelItem IsobrPanelItem() const;
    IIsobr IsobrView() const;
    TIsobrPanelData *IsobrData() const;
    bool Active() const { return FActive; }
    void SetActive(bool value);
    void SetActiveField(bool value) { FActive = value; } // without telling anybody
    bool Selected() const;
    void SetSelected(bool value);

    void RepaintImage(); // something shown has changed
    void RepaintFrame(); // only the active state has
    TImagingParams ImagingParams() const;
    TRectF GetImageAreaRect() const;
    QRect GetViewRect() const;
    QRect GetSelectMarkRect() const;
    static TImageCanvasPos GetImageCanvasPos(TPointF imageViewPos, double zoom);
    static void FitImageViewArea(TIsobrListPanelItem &item, const TImageView &view, int oldWidth, int oldHeight);
    void SetImageScaleXY(double scaleX, double scaleY);
    void DeleteMeasuringTool(bool all);
    bool MouseWheel(int notches); // steps a cine; false when the wheel is somebody else's

private:
    TPanelImage *FParentPanel;
    int FIsobrIndex = -1;
    bool FActive = false;
};
