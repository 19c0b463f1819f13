/*
 * Lets the user drag the borders between panels by watching the mouse events of the window before
 * its widgets get them. A move without a button looks for a gap under the mouse and stores it in
 * FGap; a left press there begins a drag, further moves shift the shares of the two neighbours and
 * lay out the panels anew, and the release ends it. Events used here don't reach the panels.
 */
#include "viewer/panels/viewing_area.h"

#include "platform/rounding.h"

#include <QApplication>
#include <QWindow>

#include <cstdlib>

// Moving the gaps between the panels with the mouse.

namespace {

constexpr int Reach = 5; // pixels to each side of a gap
constexpr int SmallestPanel = 20;

bool IsNear(int a, int b)
{
    return std::abs(a - b) < Reach;
}

bool IsBeside(int pos, int begin, int size)
{
    // Reaching past both ends lets the crossing of two gaps count for both directions.
    return pos >= begin - Reach && pos < begin + size + Reach;
}

// Moves the border between two neighbours; neither gets too small.
void MoveShare(std::vector<double> &shares, int index, int room, int newSize)
{
    // The sum of the two shares stays, so the other panels keep their sizes. With shares 0.5 and
    // 0.5 and a room of 400, a new size of 300 gives 0.75 and 0.25; 390 would leave the neighbour
    // 10 pixels, so nothing changes.
    double &share = shares[static_cast<std::size_t>(index)];
    double &next = shares[static_cast<std::size_t>(index) + 1];
    const double both = share + next;
    if (newSize < SmallestPanel || RoundEven(both * room - newSize) < SmallestPanel)
        return;
    share = static_cast<double>(newSize) / room;
    next = both - share;
}

} // namespace

// The window's own events come before those of the widgets under the mouse.
bool TfrmPanelImageAll::eventFilter(QObject *watched, QEvent *event)
{
    if (watched != window()->windowHandle())
        return false;
    switch (event->type()) {
    case QEvent::MouseButtonPress:
    case QEvent::MouseButtonDblClick:
    case QEvent::MouseButtonRelease:
    case QEvent::MouseMove:
        return isVisible() && window()->isActiveWindow() && !QApplication::activePopupWidget()
               && GapMouseEvent(static_cast<QMouseEvent &>(*event));
    case QEvent::Leave:
        // DragGap still needs FGap when the mouse leaves the window during a drag.
        if (!FPanelSizeChanging)
            SetGap({});
        return false;
    default:
        return false;
    }
}

bool TfrmPanelImageAll::GapMouseEvent(QMouseEvent &event)
{
    const QPoint pos = mapFromGlobal(event.globalPosition().toPoint());
    if (event.type() == QEvent::MouseButtonPress) {
        if (event.button() != Qt::LeftButton || FGap.Empty())
            return false;
        FPanelSizeChanging = true;
        FSaveMousePos = pos;
        // DragGap adds the whole way since the press to this size, so rounding doesn't add up from
        // move to move.
        FSavePanelSize = {FGap.ColPanel ? FGap.ColPanel->width() : 0,
                          FGap.RowPanel ? FGap.RowPanel->height() : 0};
        return true;
    }
    if (event.type() == QEvent::MouseButtonDblClick)
        return FPanelSizeChanging; // its press has begun to drag
    if (event.type() == QEvent::MouseButtonRelease) {
        if (event.button() != Qt::LeftButton || !FPanelSizeChanging)
            return false;
        FPanelSizeChanging = false;
        SetGap({});
        return true;
    }
    if (FPanelSizeChanging) {
        DragGap(pos - FSaveMousePos);
        return true;
    }
    // With a button or a modifier key held, the moves go on to the panels even over a gap.
    SetGap(event.buttons() || event.modifiers() ? TGap() : FindGap(pos));
    return !FGap.Empty();
}

TfrmPanelImageAll::TGap TfrmPanelImageAll::FindGap(QPoint pos) const
{
    TGap gap;
    if (FPanelMPRAlone)
        return gap;
    ForEachCell([&](const TPanelImage &panel, std::size_t row, std::size_t col) {
        const int right = panel.x() + panel.width(), bottom = panel.y() + panel.height();
        if (static_cast<int>(col) + panel.ColsRange < ColCount() && IsNear(pos.x(), right)
            && IsBeside(pos.y(), panel.y(), panel.height())) {
            gap.Col = static_cast<int>(col);
            gap.ColPanel = &panel;
        }
        if (static_cast<int>(row) + panel.RowsRange < RowCount() && IsNear(pos.y(), bottom)
            && IsBeside(pos.x(), panel.x(), panel.width())) {
            gap.Row = static_cast<int>(row);
            gap.RowPanel = &panel;
        }
    });
    return gap;
}

void TfrmPanelImageAll::SetGap(const TGap &gap)
{
    // Qt keeps override cursors on a stack, so each one set here needs exactly one restore.
    if (!FGap.Empty())
        QApplication::restoreOverrideCursor();
    FGap = gap;
    if (!gap.Empty())
        QApplication::setOverrideCursor(gap.Col < 0   ? Qt::SizeVerCursor
                                        : gap.Row < 0 ? Qt::SizeHorCursor
                                                      : Qt::SizeAllCursor);
}

void TfrmPanelImageAll::DragGap(QPoint delta)
{
    // The room is the width without the gaps, as in CellRect: 604 pixels with three columns and
    // gaps of 2 leave 600.
    if (FGap.Col >= 0)
        MoveShare(FColWidths, FGap.Col, width() - (ColCount() - 1) * PanelsGap,
                  FSavePanelSize.width() + delta.x());
    if (FGap.Row >= 0)
        MoveShare(FRowHeights, FGap.Row, height() - (RowCount() - 1) * PanelsGap,
                  FSavePanelSize.height() + delta.y());
    ArrangePanels();
}
