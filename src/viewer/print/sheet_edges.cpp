/*
 * Lets the mouse resize or move the image area of the current sheet, by filtering the events of
 * the whole application. Moves without a button find the edges under the mouse and keep them in
 * FResizeMode; a left press then starts a drag with those edges, or with none to move the area.
 * Further moves go to Drag, which hands the new area to the sheets, until the release ends it. An
 * event that is used here returns true and goes no further.
 */
#include "viewer/print/sheet_edges.h"

#include "viewer/print/print_sheets.h"

#include <QApplication>
#include <QMouseEvent>
#include <QWindow>

#include <cstdlib>

namespace {

constexpr int Reach = 4; // pixels to each side of an edge
constexpr int SmallestSide = 21;

Qt::CursorShape EdgeCursor(Qt::Edges edges)
{
    // Opposite corners share a cursor, as do opposite sides. The last line counts on edges not
    // being empty, which SetEdges sees to.
    if (edges == (Qt::LeftEdge | Qt::TopEdge) || edges == (Qt::RightEdge | Qt::BottomEdge))
        return Qt::SizeFDiagCursor;
    if (edges == (Qt::LeftEdge | Qt::BottomEdge) || edges == (Qt::RightEdge | Qt::TopEdge))
        return Qt::SizeBDiagCursor;
    return edges & (Qt::LeftEdge | Qt::RightEdge) ? Qt::SizeHorCursor : Qt::SizeVerCursor;
}

} // namespace

TSheetEdges::TSheetEdges(TPrintSheets &sheets) : QObject(&sheets), FSheets(sheets)
{
    qApp->installEventFilter(this);
}

TSheetEdges::~TSheetEdges()
{
    // The override cursor belongs to the application and would outlast this object.
    SetEdges({});
}

// The window's own events come before those of the widgets under the mouse.
bool TSheetEdges::eventFilter(QObject *watched, QEvent *event)
{
    const QWidget *const window = FSheets.window();
    // A sheet that only has a protocol page has no area to change.
    if (watched != window->windowHandle() || !FSheets.PanelImagePrintCurr())
        return false;
    switch (event->type()) {
    case QEvent::MouseButtonPress:
    case QEvent::MouseButtonRelease:
    case QEvent::MouseMove:
        return window->isActiveWindow() && !QApplication::activePopupWidget()
               && SheetMouseHandler(static_cast<QMouseEvent &>(*event));
    case QEvent::Leave:
        // A drag keeps its edges when the mouse leaves the window.
        if (!FPanelResized)
            SetEdges({});
        return false;
    default:
        return false;
    }
}

bool TSheetEdges::SheetMouseHandler(const QMouseEvent &event)
{
    const QPoint global = event.globalPosition().toPoint();
    const QWidget &page = *FSheets.PanelImagePrintCurr();
    const QPoint pos = page.mapFromGlobal(global);
    if (event.type() == QEvent::MouseButtonPress) {
        const bool inside = page.rect().adjusted(Reach, Reach, -Reach, -Reach).contains(pos);
        // Only the left button alone, without modifier keys, starts a drag. The edges are those
        // found by the last move.
        if (event.buttons() != Qt::LeftButton || event.modifiers() || (!FResizeMode && !(MoveArea && inside)))
            return false;
        SPoint = global;
        FPanelResized = true;
        return true;
    }
    if (event.type() == QEvent::MouseButtonRelease) {
        if (event.button() != Qt::LeftButton || !FPanelResized)
            return false;
        FPanelResized = false;
        SetEdges({});
        return true;
    }
    if (FPanelResized) {
        Drag(global - SPoint);
        return true;
    }
    // With a button or modifier key held no edges are offered, so the move passes on to the
    // images.
    SetEdges(event.buttons() || event.modifiers() ? Qt::Edges() : FindEdges(pos));
    return bool(FResizeMode);
}

Qt::Edges TSheetEdges::FindEdges(QPoint pos) const
{
    const QRect area = FSheets.PanelImagePrintCurr()->rect();
    // Without this test a point far above the area would still count as near its left edge. In an
    // area 200 wide, x from -4 to 4 is the left edge and 196 to 203 the right one.
    if (!area.adjusted(-Reach, -Reach, Reach, Reach).contains(pos))
        return {};
    const auto isNear = [](int a, int b) { return std::abs(a - b) <= Reach; };
    Qt::Edges edges;
    if (isNear(pos.x(), 0))
        edges |= Qt::LeftEdge;
    else if (isNear(pos.x(), area.width()))
        edges |= Qt::RightEdge;
    if (isNear(pos.y(), 0))
        edges |= Qt::TopEdge;
    else if (isNear(pos.y(), area.height()))
        edges |= Qt::BottomEdge;
    return edges;
}

void TSheetEdges::SetEdges(Qt::Edges edges)
{
    FResizeMode = edges;
    // This runs on every move, so the earlier cursor is taken off first; otherwise Qt's stack of
    // override cursors would grow.
    if (FHasCursor)
        QApplication::restoreOverrideCursor();
    FHasCursor = bool(edges);
    if (FHasCursor)
        QApplication::setOverrideCursor(EdgeCursor(edges));
}

// The area stays within the sheet; a step that it cannot make waits for the next one.
void TSheetEdges::Drag(QPoint delta)
{
    const QWidget &page = *FSheets.PanelImagePrintCurr();
    QRect area = page.geometry();
    if (!FResizeMode)
        area.translate(delta);
    if (FResizeMode & Qt::LeftEdge)
        area.setLeft(area.left() + delta.x());
    if (FResizeMode & Qt::RightEdge)
        area.setRight(area.right() + delta.x());
    if (FResizeMode & Qt::TopEdge)
        area.setTop(area.top() + delta.y());
    if (FResizeMode & Qt::BottomEdge)
        area.setBottom(area.bottom() + delta.y());
    // That of a film fills the sheet.
    const QRect sheet = page.parentWidget()->rect().adjusted(1, 1, -1, -1).united(page.geometry());
    // An edge dragged past the opposite one gives a negative size and is refused here too. A
    // refused step leaves SPoint alone: with an area 30 wide, moving the left edge by 15 would
    // leave 15 and is refused, but when the mouse comes back to 8, the width of 22 is accepted.
    if (area.width() < SmallestSide || area.height() < SmallestSide || !sheet.contains(area))
        return;
    SPoint += delta;
    FSheets.MovePage(area);
}
