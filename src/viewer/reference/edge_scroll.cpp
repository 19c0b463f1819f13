/*
 * A repeating timer polls the mouse and moves the tree's vertical scroll bar by a single step
 * while the pointer is within one text height of the viewport's upper or lower edge, then runs the
 * callback if there is one; the creator has to start it.
 */
#include "viewer/reference/edge_scroll.h"

#include "foundation/application.h"
#include "foundation/controls/tree/tree_view.h"

#include <QScrollBar>

TEdgeScroll::TEdgeScroll(TkivTreeView &tree, int interval, std::function<void()> onScroll)
    : QTimer(&tree), FTree(tree), FOnScroll(std::move(onScroll))
{
    setInterval(interval);
    ConnectHandler(this, &QTimer::timeout, this, &TEdgeScroll::Scroll);
}

void TEdgeScroll::Scroll()
{
    // The cursor is asked for directly, since a resting mouse sends no move events.
    const QWidget &viewport = *FTree.viewport();
    const QPoint pos = viewport.mapFromGlobal(QCursor::pos());
    const int band = viewport.fontMetrics().height();
    if (!viewport.rect().contains(pos) || (pos.y() >= band && pos.y() < viewport.height() - band))
        return;
    FTree.verticalScrollBar()->triggerAction(pos.y() < band ? QAbstractSlider::SliderSingleStepSub
                                                            : QAbstractSlider::SliderSingleStepAdd);
    if (FOnScroll)
        FOnScroll();
}
