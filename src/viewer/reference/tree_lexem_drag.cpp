/*
 * Turns mouse events on the tree's viewport into moving or reordering the selected nodes. A press
 * arms one of the two modes, and enough movement turns it into a real drag. From then on each
 * move, and each call from the edge scrolling, looks for the target again and shows by cursor and
 * hint whether a drop is possible. The release ends the drag and hands the change to the frame,
 * which does the work on rows and nodes.
 */
#include "viewer/reference/tree_lexem_drag.h"

#include "viewer/reference/edge_scroll.h"
#include "viewer/reference/tree_lexem.h"

#include <QLabel>
#include <QMouseEvent>

namespace {

constexpr int StartDistance = 5;
constexpr int ScrollInterval = 100;
constexpr QPoint HintDistance(20, 0);

} // namespace

// The scroll callback looks for the target again because scrolling brings other nodes under a
// mouse that stands still.
TTreeLexemDrag::TTreeLexemDrag(TfrmTreeLexem &frame)
    : QObject(&frame),
      FFrame(frame),
      FViewport(*frame.trvLexem().viewport()),
      FTreeViewTimer(*new TEdgeScroll(frame.trvLexem(), ScrollInterval,
                                      [this] { FindTarget(FViewport.mapFromGlobal(QCursor::pos())); }))
{
    FViewport.installEventFilter(this);
}

// Defined here, where QLabel is a complete type, as the unique_ptr to the hint needs it for
// deletion.
TTreeLexemDrag::~TTreeLexemDrag() = default;

bool TTreeLexemDrag::eventFilter(QObject *, QEvent *event)
{
    switch (event->type()) {
    case QEvent::MouseButtonPress:
        Press(static_cast<QMouseEvent &>(*event));
        return ModeChangeNodes == mnSortDisabled; // these keys would change the selection
    case QEvent::MouseMove:
        if (ModeChangeNodes == mnNone)
            return false;
        Follow(static_cast<QMouseEvent &>(*event).position().toPoint());
        return true;
    case QEvent::MouseButtonRelease:
        // A press that never became a drag is an ordinary click, so the tree gets its release too.
        if (ModeChangeNodes != mnMoveEnabled && ModeChangeNodes != mnSortEnabled) {
            ModeChangeNodes = mnNone;
            return false;
        }
        Drop();
        return true;
    default:
        return false;
    }
}

void TTreeLexemDrag::Press(const QMouseEvent &event)
{
    // Clears what an earlier drag left. As buttons() holds every pressed button, pressing the
    // right one amid a drag ends here and cancels it.
    End();
    if (FFrame.IsReadOnly() || event.buttons() != Qt::LeftButton)
        return;
    // The keypad flag says nothing about Alt, Ctrl or Shift and would spoil the exact comparisons
    // below.
    const Qt::KeyboardModifiers keys = event.modifiers() & ~Qt::KeypadModifier;
    SaveMousePos = event.position().toPoint();
    if (keys == Qt::NoModifier)
        ModeChangeNodes = mnMoveDisabled;
    else if (keys == Qt::AltModifier || keys == (Qt::ControlModifier | Qt::ShiftModifier))
        ModeChangeNodes = mnSortDisabled;
}

void TTreeLexemDrag::Follow(QPoint pos)
{
    const bool isArmed = ModeChangeNodes == mnMoveDisabled || ModeChangeNodes == mnSortDisabled;
    if (isArmed) {
        const QPoint way = pos - SaveMousePos;
        // The larger of the two distances counts: a way of (4, 4) does not start a drag, (5, 0)
        // does. Until then the mode stays armed and the next move tries again.
        if (std::max(std::abs(way.x()), std::abs(way.y())) < StartDistance
            || FFrame.trvLexem().GetSelections().empty())
            return;
        ModeChangeNodes = ModeChangeNodes == mnMoveDisabled ? mnMoveEnabled : mnSortEnabled;
        FFrame.trvLexem().EndEdit(true);
        FTreeViewTimer.start();
    }
    FindTarget(pos);
}

void TTreeLexemDrag::FindTarget(QPoint pos)
{
    SNode = FFrame.trvLexem().GetNodeAt(pos);
    QString text = SNode ? SNode->Text() : QString();
    if (ModeChangeNodes == mnSortEnabled) {
        // Reordering needs a node to stand before, so empty space is refused here.
        FMoveEnabled = FFrame.CanReorderBefore(SNode);
    } else {
        // Without a node the target is the roots: their beginning at or above the top edge, else
        // their end.
        FInsertInBeginTree = !SNode && pos.y() <= 0;
        // Empty space counts only within the viewport's width, so releasing the mouse beside the
        // tree changes nothing.
        FMoveEnabled = FFrame.CanMoveTo(SNode) && (SNode || (pos.x() >= 0 && pos.x() < FViewport.width()));
        if (!SNode)
            text = FInsertInBeginTree ? "В начало дерева" : "В конец дерева";
    }
    FViewport.setCursor(FMoveEnabled ? Qt::DragMoveCursor : Qt::ForbiddenCursor);
    ShowTarget(FMoveEnabled ? text : QString());
}

void TTreeLexemDrag::ShowTarget(const QString &text)
{
    if (text.isEmpty()) {
        FHintWindow.reset();
        return;
    }
    if (!FHintWindow) {
        // The label has no parent, so FHintWindow alone owns it. It lets the mouse through and
        // cannot get in the way of the drag.
        FHintWindow = std::make_unique<QLabel>(nullptr, Qt::ToolTip | Qt::WindowTransparentForInput);
        FHintWindow->setTextFormat(Qt::PlainText);
        FHintWindow->setFont(FFrame.font());
        FHintWindow->setContentsMargins(3, 1, 3, 2);
    }
    FHintWindow->setText(text);
    FHintWindow->adjustSize();
    FHintWindow->move(QCursor::pos() + HintDistance);
    FHintWindow->show();
}

void TTreeLexemDrag::Drop()
{
    // End resets the mode and FMoveEnabled, so both are read before it. It runs before the change
    // because the frame may throw, and the drag must be over by then. SNode and FInsertInBeginTree
    // outlast End.
    const bool isSorting = ModeChangeNodes == mnSortEnabled;
    const bool isMoving = FMoveEnabled;
    End();
    if (isMoving && isSorting)
        FFrame.ReorderSelection(SNode);
    else if (isMoving)
        FFrame.MoveSelection(SNode, FInsertInBeginTree);
}

void TTreeLexemDrag::End()
{
    ModeChangeNodes = mnNone;
    FMoveEnabled = false;
    FTreeViewTimer.stop();
    FHintWindow.reset();
    FViewport.unsetCursor();
}
