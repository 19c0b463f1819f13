/*
 * Joins Qt's tree widget to the tree's own events, selection and editor. A key or click makes Qt
 * move the current index; currentChanged asks OnChanging and goes on to ChangeStep, which selects
 * the node and reports it, at once or after a delay. Raising FSilent mutes this path, and
 * FManualNotify marks expansion done by the program, so that it isn't taken for the user's. The
 * cell delegate paints the tree's own selection and runs the editing events.
 */
#include "foundation/controls/tree/tree_view.h"

#include "foundation/application.h"

#include <QKeyEvent>
#include <QPainter>
#include <QScopedValueRollback>
#include <QStyledItemDelegate>

namespace {

// Asks the tree before a text is edited, and gives it the new one.
class TTreeCells : public QStyledItemDelegate {
public:
    // Shares the tree's FEditor by reference, so that the tree can end an edit the delegate began.
    TTreeCells(TkivTreeView &tree, QPointer<QWidget> &editor)
        : QStyledItemDelegate(&tree), FTree(tree), FEditor(editor)
    {
    }

    QWidget *createEditor(QWidget *parent, const QStyleOptionViewItem &option,
                          const QModelIndex &index) const override
    {
        // Without an editor Qt starts no edit, so a refusal needs nothing more.
        if (FTree.OnEditing && !FTree.OnEditing(Node(index)))
            return nullptr;
        // The QPointer turns null by itself when Qt deletes the editor.
        FEditor = QStyledItemDelegate::createEditor(parent, option, index);
        return FEditor;
    }

    void setModelData(QWidget *editor, QAbstractItemModel *, const QModelIndex &index) const override
    {
        try { // the view calls this from a signal
            QString text = editor->property("text").toString();
            TkivTreeNode *node = Node(index);
            // The handler comes first, so the node still has its old text during the call.
            if (FTree.OnEdited)
                FTree.OnEdited(node, text);
            node->SetText(text);
        } catch (...) {
            ReportCurrentException();
        }
    }

protected:
    void initStyleOption(QStyleOptionViewItem *option, const QModelIndex &index) const override
    {
        QStyledItemDelegate::initStyleOption(option, index);
        // Set both ways, so the node's own flag decides the look and Qt's selection has no say.
        option->state.setFlag(QStyle::State_Selected, Node(index)->Selected());
    }

private:
    TkivTreeNode *Node(const QModelIndex &index) const
    {
        return static_cast<TkivTreeNode *>(FTree.itemFromIndex(index));
    }

    TkivTreeView &FTree;
    QPointer<QWidget> &FEditor;
};

} // namespace

TkivTreeView::TkivTreeView(QWidget *parent) : QTreeWidget(parent)
{
    setHeaderHidden(true);
    setColumnCount(1);
    setUniformRowHeights(true);
    setSelectionMode(MultiSelection);
    setItemDelegate(new TTreeCells(*this, FEditor));
    SetReadOnly(false);
    FChangeTimer.setSingleShot(true);
    // The current node is read when the time is up, not when the timer was started.
    ConnectHandler(&FChangeTimer, &QTimer::timeout, this, [this] { Fire(OnChange, CurrentNode()); });
    ConnectHandler(this, &QTreeView::expanded, this,
                   [this](const QModelIndex &i) { ExpansionChanged(i, true); });
    ConnectHandler(this, &QTreeView::collapsed, this,
                   [this](const QModelIndex &i) { ExpansionChanged(i, false); });
}

TkivTreeView::~TkivTreeView()
{
    // Nodes reach into the tree's lists and handlers when they go, so they must go before these
    // members do.
    Clear(); // the nodes still tell of their end
}

void TkivTreeView::Fire(const TNodeEvent &event, TkivTreeNode *node)
{
    if (event)
        event(node);
}

void TkivTreeView::SetReadOnly(bool value)
{
    setEditTriggers(value ? NoEditTriggers : EditKeyPressed | SelectedClicked);
}

void TkivTreeView::SetHotTrack(bool value)
{
    setMouseTracking(value);
    viewport()->setCursor(value ? Qt::PointingHandCursor : Qt::ArrowCursor);
}

void TkivTreeView::BeginUpdate()
{
    // Calls nest; only the outermost pair switches painting, so each BeginUpdate needs its
    // EndUpdate.
    if (FUpdateCount++ == 0)
        setUpdatesEnabled(false);
}

void TkivTreeView::EndUpdate()
{
    if (--FUpdateCount == 0)
        setUpdatesEnabled(true);
}

// What moves the current node: keys, clicks and the program. Qt does so on its own
// too, which counts as no choice.
void TkivTreeView::currentChanged(const QModelIndex &current, const QModelIndex &previous)
{
    QTreeWidget::currentChanged(current, previous);
    if (FSilent > 0)
        return;
    // The new node is already current when the question is asked, so a refusal moves back, in
    // silence, lest the way back raise a question too. Losing the current node is not asked about.
    if (current.isValid() && OnChanging && !OnChanging(CurrentNode())) {
        ++FSilent;
        selectionModel()->setCurrentIndex(previous, QItemSelectionModel::NoUpdate);
        --FSilent;
        return;
    }
    // With ClicksAdd a click counts as one with Control. Otherwise the keys held come from
    // FModifiers, since Qt passes no event along.
    ChangeStep(FSelectMouse && ClicksAdd ? Qt::ControlModifier : FModifiers);
}

void TkivTreeView::ChangeStep(Qt::KeyboardModifiers modifiers)
{
    // Tells mousePressEvent that the click has already made its choice.
    FSelectChanged = true;
    Select(CurrentNode(), modifiers);
    // Each start begins the delay anew, so a quick run through many nodes gives one OnChange, for
    // the last.
    if (ChangeDelay > 0)
        FChangeTimer.start(ChangeDelay);
    else
        Fire(OnChange, CurrentNode());
}

void TkivTreeView::SetCurrentNode(TkivTreeNode *node)
{
    if (node)
        setCurrentItem(node);
    else
        selectionModel()->clearCurrentIndex();
}

void TkivTreeView::keyPressEvent(QKeyEvent *event)
{
    // Holds just while Qt handles the key, so a later change by the program doesn't inherit the
    // modifiers.
    const QScopedValueRollback modifiers(FModifiers, event->modifiers());
    QTreeWidget::keyPressEvent(event);
}

void TkivTreeView::mousePressEvent(QMouseEvent *event)
{
    // Other buttons leave the current node and the selection as they are.
    if (event->button() != Qt::LeftButton)
        return;
    ClearBeforeFirstUse(); // the click that activates a window may come before the focus
    const QPoint pos = event->position().toPoint();
    TkivTreeNode *node = GetNodeAt(pos);
    // The indentation and the branch arrow to the left of the item don't count as the node.
    const bool onItem = node && pos.x() >= visualItemRect(node).left();
    FSelectChanged = false;
    {
        const QScopedValueRollback modifiers(FModifiers, event->modifiers());
        const QScopedValueRollback mouse(FSelectMouse, true);
        QTreeWidget::mousePressEvent(event);
    }
    // The press moved the current node, and ChangeStep has done the selecting; a second Select
    // would undo a toggle.
    if (std::exchange(FSelectChanged, false))
        return;
    // A press on the node that was already current gives no currentChanged, so the choice is made
    // here. The position is looked up again, since handlers may have changed the tree. Elsewhere
    // only the rules are checked, as a click on an arrow may have hidden selected nodes.
    if (onItem && GetNodeAt(pos) == CurrentNode())
        Select(CurrentNode(), ClicksAdd ? event->modifiers() | Qt::ControlModifier : event->modifiers());
    else
        CheckSelection();
}

void TkivTreeView::mouseMoveEvent(QMouseEvent *event)
{
    if (event->buttons() == Qt::NoButton) // a drag selects nothing
        QTreeWidget::mouseMoveEvent(event);
}

void TkivTreeView::focusInEvent(QFocusEvent *event)
{
    const bool hadCurrent = currentItem();
    ++FSilent;
    QTreeWidget::focusInEvent(event);
    // Qt makes an item current when a view without one gets the focus; that is undone, and FSilent
    // hides both steps.
    if (!hadCurrent)
        SetCurrentNode(nullptr);
    --FSilent;
    ClearBeforeFirstUse();
}

void TkivTreeView::ClearBeforeFirstUse()
{
    // Happens once. While several nodes can't be selected, the wish is kept for later.
    if (FMultiSelect && std::exchange(FClearSelection, false))
        ClearSelection();
}

bool TkivTreeView::viewportEvent(QEvent *event)
{
    if (event->type() != QEvent::ContextMenu || !RightClickSelect)
        return QTreeWidget::viewportEvent(event);
    const auto &menu = static_cast<const QContextMenuEvent &>(*event);
    // While the menu event is handled, Selected gives the node under the mouse, and the current
    // node stays. A menu from the keyboard has no such node and falls back to the current one.
    FRClickNode = menu.reason() == QContextMenuEvent::Mouse ? GetNodeAt(menu.pos()) : nullptr;
    const bool result = QTreeWidget::viewportEvent(event);
    FRClickNode = nullptr;
    return result;
}

TkivTreeNode *TkivTreeView::Selected() const
{
    return FRClickNode ? FRClickNode : CurrentNode();
}

void TkivTreeView::SetSelected(TkivTreeNode *node)
{
    if (node)
        node->SetSelected(true);
    else
        SetCurrentNode(nullptr);
}

void TkivTreeView::SetExpanded(TkivTreeNode &node, bool value)
{
    const TNodeQuestion &question = value ? OnExpanding : OnCollapsing;
    // A node without children, or one already in the wanted state, raises no question and no
    // event.
    if (node.Expanded() == value || node.Count() == 0 || (question && !question(&node)))
        return;
    Fire(value ? OnExpanded : OnCollapsed, &node);
    // Qt's signal would otherwise lead to ExpansionChanged and fire the events a second time.
    const QScopedValueRollback manual(FManualNotify, true);
    node.setExpanded(value);
}

// By the user. Qt asks nobody before, so a refusal takes the step back.
void TkivTreeView::ExpansionChanged(const QModelIndex &index, bool expanded)
{
    if (FManualNotify)
        return;
    TkivTreeNode *node = TkivTreeNode::Cast(itemFromIndex(index));
    const TNodeQuestion &question = expanded ? OnExpanding : OnCollapsing;
    if (question && !question(node)) {
        // The step back gives a signal too, which must not ask again.
        const QScopedValueRollback manual(FManualNotify, true);
        node->setExpanded(!expanded);
        return;
    }
    Fire(expanded ? OnExpanded : OnCollapsed, node);
}

void TkivTreeView::FullExpand()
{
    // Expand goes down by itself, so only the roots are visited here.
    for (TkivTreeNode *node = GetFirstNode(); node; node = node->getNextSibling())
        node->Expand(true);
}

void TkivTreeView::FullCollapse()
{
    for (TkivTreeNode *node = GetFirstNode(); node; node = node->getNextSibling())
        node->Collapse(true);
}

void TkivTreeView::EndEdit(bool cancel)
{
    if (!FEditor)
        return;
    if (!cancel)
        commitData(FEditor);
    // Committing runs handlers that may have closed the editor, so it is looked at again.
    if (FEditor)
        closeEditor(FEditor,
                    cancel ? QAbstractItemDelegate::RevertModelCache : QAbstractItemDelegate::NoHint);
}

void TkivTreeView::closeEditor(QWidget *editor, QAbstractItemDelegate::EndEditHint hint)
{
    // FEditor is cleared before Qt closes the editor, so a second call for the same one finds it
    // gone and OnCancelEdit fires once.
    const bool wasOpen = FEditor == editor;
    FEditor = nullptr;
    QTreeWidget::closeEditor(editor, hint);
    // Escape arrives with this hint as well, so the user's cancel and that of EndEdit are reported
    // alike.
    if (wasOpen && hint == QAbstractItemDelegate::RevertModelCache)
        Fire(OnCancelEdit, CurrentNode());
}

void TkivTreeView::SetDropTarget(TkivTreeNode *node)
{
    FDropTarget = node;
    viewport()->update();
}

void TkivTreeView::drawRow(QPainter *canvas, const QStyleOptionViewItem &option,
                           const QModelIndex &index) const
{
    QTreeWidget::drawRow(canvas, option, index);
    if (!FDropTarget || itemFromIndex(index) != FDropTarget)
        return;
    canvas->setPen(palette().color(QPalette::Text));
    // A thin outline reaches one pixel beyond its rectangle to the right and below; the smaller
    // one keeps the frame inside the row.
    canvas->drawRect(visualRect(index).adjusted(0, 0, -1, -1));
}
