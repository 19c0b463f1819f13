#pragma once

#include <QObject>
#include <QRect>

class QMouseEvent;
class TPrintSheets;

// Moves the edges of a sheet's image area with the mouse, or the whole area while MoveArea is on.
// Its edges lie over the images, which don't get the mouse there.
class TSheetEdges : public QObject {
public:
    explicit TSheetEdges(TPrintSheets &sheets);
    ~TSheetEdges() override;

    bool MoveArea = false;

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    bool SheetMouseHandler(const QMouseEvent &event);
    Qt::Edges FindEdges(QPoint pos) const;
    void SetEdges(Qt::Edges edges);
    void Drag(QPoint delta);

    TPrintSheets &FSheets;
    Qt::Edges FResizeMode;      // under the mouse or being dragged
    bool FPanelResized = false; // the drag goes on; without edges the area moves
    bool FHasCursor = false;
    QPoint SPoint;
};
