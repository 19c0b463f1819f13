#pragma once

#include "measure/measuring_tools/measuring_tool.h"
#include "viewer/panels/over_text.h"
#include "viewer/panels/panel_items.h"

#include <QImage>
#include <QPointer>
#include <QTimer>
#include <QWidget>

#include <optional>

class ThxScrollBar;
class TOverlayHand;
class TBitmapOverlayHand;
struct TOverlayFrame;
class TViewTextEditor;

// An image whose pixels stay in memory meanwhile.
struct TImageInUse {
    explicit TImageInUse(const IIsobr &image) : Image(image), Reference(*image) {}
    const IIsobr Image;
    const TImgRef Reference;
};

// One cell of a panel: shows one item of the panel's list with its window, zoom,
// texts, measurements and rulers. The picture is rendered once after a change; the
// frame, and what is being drawn with the mouse, lie over the ready picture.
class TImageView : public QWidget, public IhxMeasuringOwner {
public:
    explicit TImageView(TPanelImage *parentPanel);
    ~TImageView() override;

    TPanelImage *ParentPanel() const { return FParentPanel; }
    int IsobrIndex() const { return FIsobrIndex; } // -1: empty
    // Called again when another image has come to that index.
    void SetIsobrIndex(int value);
    // These three are null for an empty cell.
    const IIsobrPanelItem &IsobrPanelItem() const { return FItem; }
    IIsobr IsobrView() const;
    TIsobrPanelData *IsobrData() const;
    bool Active() const; // the active one of its panel
    void SetActive(bool value);
    bool Selected() const;
    void SetSelected(bool value);

    void RepaintImage() override; // something shown has changed
    void RepaintFrame();          // only the active or selected state has
    QRect GetViewRect() const;    // without the bar for the frames of a cine image
    TRectF GetImageAreaRect() const;
    TPoint ImagePixelAt(QPoint pos) const; // can lie beside the image; the view has one
    QRect GetSelectMarkRect() const;
    TImagingParams ImagingParams() const;
    TOverlayViewParams GetOverlayViewParams() const;
    bool HasPicture() const;
    // The picture alone, in the window and at the place of that look, with the rest filled.
    void DrawPicture(QImage &target, const TRectF &canvasRect, const TIsobrPanelData &look,
                     const QColor &background) const;
    // The image that the shown one refers to, such as the scout of a slice; may be null.
    IIsobr ReferenceImage() const;
    IIsobr FindReferenceImage(); // the same, looked for anew
    // What the view shows, one pixel for each visible one of the image, with texts and
    // measurements. Raises when that is nothing.
    QImage PictureForFile();

    static TImageCanvasPos GetImageCanvasPos(TPointF imageViewPos, double zoom);
    // Places the item's image in the view by its zoom mode. The old size counts for images
    // that the user has placed: they keep their centre.
    static void FitImageViewArea(TIsobrListPanelItem &item, const TImageView &view, int oldWidth,
                                 int oldHeight);

    // A dotted line where the other image's plane cuts this one; null hides it.
    void SetShowSliceLine(const IIsobr &image);
    // The 3D cursor marks one point of the patient in all panels. It can be dragged, and is
    // not shown on images without a place in the patient.
    void Show3DCursor(); // in the middle of the view
    void Hide3DCursor();
    bool Has3DCursor() const { return FCursor3D.has_value(); }
    void Set3DCursorImagePoint(TPointF point); // in pixels of the image, from its corner
    std::optional<ThxPoint3D> Cursor3DPatientPoint() const;
    void Set3DCursorPatientPoint(const ThxPoint3D &point); // for an image that has a place there

    void SetImageScaleXY(double scaleX, double scaleY); // of the active images
    // All tools of the image, or the one whose menu was opened last.
    void DeleteMeasuringTool(bool all);
    void LetGoOfMeasuringTool();  // before the view turns to another image, or its image changes
    void DropHalfDrawnTool();     // the user has chosen another one
    bool MouseWheel(int notches); // steps the frames of a cine image; false without one

    TOverlayFrame OverlayFrame() const; // of a view with an image
    // For the handler of a left press: the drag goes on in the new overlay.
    void DrawOverlay(const std::shared_ptr<TkivImageOverlay> &overlay, QPoint pos);
    void AddOverlay(const std::shared_ptr<TkivImageOverlay> &overlay); // and tells the window
    void OverlaysEdited();                                             // repaints every view of the image
    // What the user types goes to finished, which also hears of a cancelled text.
    void OpenTextEditor(const TMeasuringText &text,
                        const std::function<void(const QString &text, bool accepted)> &finished);

    QString GetMeasuringFontName() override;
    int MeasuringFontSize() override { return FMeasuringFontSize; }
    void SetMeasuringCursor(const QCursor &cursor) override;
    void EditText(ThxCustomMeasuringTool &tool, TMeasuringText text) override;
    bool ShowAddParams(ThxCustomMeasuringTool &tool) override;

    // What somebody is drawing with the mouse, over the ready picture. While it is set, presses on
    // the picture go to the window's tool alone.
    std::function<void(QPainter &)> OnPaintDrawing;

    // They take the mouse from the view, which still ends its drag at a release.
    TViewMouseEvent OnMouseDown, OnMouseMove, OnMouseUp;
    std::function<void(QPainter &)> OnPaintOver; // over the ready picture, within the image area

protected:
    bool event(QEvent *event) override;
    void paintEvent(QPaintEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;
    void mouseDoubleClickEvent(QMouseEvent *event) override;
    bool HasMeasuringTool() const { return MeasuringTool(); } // which has the mouse

private:
    void TakePixels();
    void ShowFrameBar();
    int FrameBarWidth() const;
    void PlaceFrameBar();
    void KinoScrollBarChange(int frame);
    QRect ViewRect(bool withFrameBar) const;

    void RenderView();
    void RenderPicture(); // and reports what fails
    void RenderWithLentPixels();
    QRegion PictureRect() const; // where the picture lies; empty without one
    TImagingParams ImagingParams(const TIsobrPanelData &look, const TRectF &canvasRect) const;
    TOverlayViewParams GetOverlayViewParams(const TImageViewArea &area, const TRectF &canvasRect) const;
    TRectF DrawReferenceImage(QPainter &canvas); // returns its place; empty without one
    void DrawTexts(QPainter &canvas, const TRectF &refRect, TRectF &limits) const;
    void DrawMeasurements(QPainter &canvas, const TRectF &limits);
    void DrawFrame(QPainter &canvas) const;
    void DrawOver(QPainter &canvas) const;
    void DrawSliceLine(QPainter &canvas) const;
    bool Shows3DCursor() const;
    QPointF Cursor3DCanvasPoint() const;
    bool Mouse3DCursor(const QMouseEvent &event); // true when the event was for the cursor
    int CalcTextHeight(double width, double height) const;

    bool OverSelectMark(QPoint pos) const;
    bool IsSelecting(const QMouseEvent &event) const;
    ThxCustomMeasuringTool *MeasuringTool() const; // that has the mouse
    void PressImage(QMouseEvent &event);
    bool ShowsMeasuringTools() const;
    bool CaptureMeasuringTool(const QMouseEvent &event);
    void ReleaseMeasuringTool(ThxCustomMeasuringTool &tool, const QMouseEvent &event);
    void MeasuringToolEdited(const IIsobr &image, ThxCustomMeasuringTool &tool, TMouseUpResult result);
    void StartDrag(QMouseEvent &event);
    void MoveMouse(QMouseEvent &event);
    void Drag(QPoint delta);
    void ScrollByMouse(int delta, Qt::KeyboardModifiers modifiers);
    void Hover(QMouseEvent &event);
    bool EndDrag(QMouseEvent &event); // true when it was a click for the popup menu
    void SetScreenCursor(const QCursor &cursor);

    TPanelImage *const FParentPanel;
    int FIsobrIndex = -1;
    IIsobrPanelItem FItem;
    std::unique_ptr<TImageInUse> FShown, FReference;
    ThxScrollBar *FScrollBar = nullptr; // the frames of a cine image

    QImage FBmpView;
    bool FChanged = true; // FBmpView must be rendered anew
    QTimer FTurnLater;    // to the frame that the bar stands at
    QTimer FRenderLater;  // waiting for pixels has no place in a paint event
    int FMeasuringFontSize = 1;

    TMouseButtonEventMode FMouseEventMode = bmModeNone;
    bool FMouseCaptured = false;
    bool FFirstMouseMove = false; // a drag has not yet left its dead zone
    bool FMouseWheel = false;     // turned since the button went down
    QPoint SaveMousePos, FSavePoint0;
    QCursor FCursor, FScreenCursor; // the second one prevails unless it is the arrow
    ThxCustomMeasuringTool *FMeasuringTool = nullptr;
    ThxCustomMeasuringTool *FSaveMeasuringTool = nullptr; // whose menu was opened last
    QPointer<TViewTextEditor> FTextEditor;
    std::weak_ptr<TIsobr> FSliceLineImage;
    std::optional<TPointF> FCursor3D; // in pixels of the image
    bool FCursor3DDragged = false;
    const std::unique_ptr<TOverlayHand> FOverlayHand;
    const std::unique_ptr<TBitmapOverlayHand> FBitmapOverlayHand;
    bool FDestroying = false;
};
