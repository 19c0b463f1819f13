#pragma once

#include "viewer/panels/image_view.h"

#include <QColor>

#include <cmath>

class QMouseEvent;

// Points on the picture of one view, in pixels of its image, whatever the zoom becomes meanwhile.
struct TDrawnPoints {
    IIsobrPanelItem Item;
    std::vector<QPointF> Points;

    double Zoom() const { return Item->IsobrPanelData.ImageViewArea.Zoom; }
    // As images keep their measurements: at a whole zoom no coarser than the view's, which turned
    // pictures need for an exact place of each point.
    TPoint Stored(std::size_t index, double zoom) const;
    TPoint Stored(std::size_t index) const { return Stored(index, StoredZoom()); }
    double StoredZoom() const { return std::ceil(Zoom()); }
};

enum TGestureShape : std::uint8_t {
    gsNone,
    gsSegment,     // one drag
    gsTwoSegments, // two
    gsAngle,       // three clicks, the second one at the vertex
    gsFreeForm,
    gsPolygon // clicks, the last one with the right button
};

// Follows the mouse while the user draws a shape on a view, and shows what is drawn so far.
class TViewGesture {
public:
    ~TViewGesture() { Cancel(); }

    // The view's item, or null where nothing can be drawn.
    std::function<IIsobrPanelItem(const TImageView &)> FindItem;
    std::function<void(TImageView &, const TDrawnPoints &)> OnDrawn;
    // In place of the lines between the points.
    std::function<void(QPainter &, const TDrawnPoints &)> OnPaint;

    void SetShape(TGestureShape shape); // ends what is being drawn
    TGestureShape Shape() const { return FShape; }
    QColor Color = Qt::yellow;

    bool Drawing() const { return FView && !FDrawn.Points.empty(); }
    void Cancel();

    void MouseDown(TImageView &view, const QMouseEvent &event);
    void MouseMove(const TImageView &view, const QMouseEvent &event);
    void MouseUp(TImageView &view, const QMouseEvent &event);

private:
    bool Begin(TImageView &view, QPoint pos);
    void AddPoint(QPointF point);
    void Finish(TImageView &view);
    void Paint(QPainter &canvas) const;

    TGestureShape FShape = gsNone;
    QPointer<TImageView> FView;
    TDrawnPoints FDrawn; // the last point follows the mouse
    bool FFirstPress = false;
};

QPointF CanvasToImage(const TIsobrListPanelItem &item, QPointF pos);
QPointF ImageToCanvas(const TIsobrListPanelItem &item, QPointF point);
