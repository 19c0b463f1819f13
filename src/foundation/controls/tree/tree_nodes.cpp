/*
 * Creates, places, moves, sorts and deletes nodes. The methods that add end in AddNode, and Place
 * alone works out parent and index, for new and moved nodes alike. While nodes are taken out,
 * FSilent is raised, so that Qt's own choice of a current node doesn't change the selection.
 * Sorting leaves its comparison in FSorting, since Qt's sort calls operator< and can't pass one
 * along.
 */
#include "foundation/controls/tree/tree_view.h"

#include "foundation/application.h"
#include "platform/text/russian_order.h"

#include <QScopedValueRollback>

#include <stdexcept>

// A handler may supply a node of a derived class. The caller has to release it to the tree.
std::unique_ptr<TkivTreeNode> TkivTreeView::CreateNode()
{
    return std::unique_ptr<TkivTreeNode>(OnCreateNode ? OnCreateNode() : new TkivTreeNode(*this));
}

// The node must have no parent yet, as Qt's insertChild ignores one that has. With relative at
// index 2, naInsert puts the node at 2 and moves relative to 3, while naAdd appends it after the
// last sibling. Without relative, naInsert appends to the roots.
void TkivTreeView::Place(TkivTreeNode *node, TkivTreeNode *relative, TNodeAttachMode mode)
{
    const bool below = mode == naAddChild || mode == naAddChildFirst;
    QTreeWidgetItem &parent = !relative ? *invisibleRootItem() : below ? *relative : relative->Siblings();
    int index = parent.childCount();
    if (mode == naAddFirst || mode == naAddChildFirst)
        index = 0;
    else if (mode == naInsert && relative)
        index = relative->Index();
    parent.insertChild(index, node);
}

TkivTreeNode *TkivTreeView::AddNode(TkivTreeNode *relative, const QString &text, TNodeAttachMode mode,
                                    TData data)
{
    TkivTreeNode *node = CreateNode().release();
    // Text and data are set directly, because SetText and SetData would sort siblings the node
    // doesn't have yet. OnAddition comes last and sees a complete node in its place.
    node->setText(0, text);
    node->setFlags(node->flags() | Qt::ItemIsEditable);
    node->FData = std::move(data);
    Place(node, relative, mode);
    Fire(OnAddition, node);
    return node;
}

TkivTreeNode *TkivTreeView::Add(TkivTreeNode *sibling, const QString &text, TData data)
{
    return AddNode(sibling, text, naAdd, std::move(data));
}

TkivTreeNode *TkivTreeView::AddFirst(TkivTreeNode *sibling, const QString &text, TData data)
{
    return AddNode(sibling, text, naAddFirst, std::move(data));
}

TkivTreeNode *TkivTreeView::AddChild(TkivTreeNode *parent, const QString &text, TData data)
{
    return AddNode(parent, text, naAddChild, std::move(data));
}

TkivTreeNode *TkivTreeView::AddChildFirst(TkivTreeNode *parent, const QString &text, TData data)
{
    return AddNode(parent, text, naAddChildFirst, std::move(data));
}

TkivTreeNode *TkivTreeView::Insert(TkivTreeNode *before, const QString &text, TData data)
{
    return AddNode(before, text, naInsert, std::move(data));
}

TkivTreeNode *TkivTreeView::GetNode(int absoluteIndex) const
{
    // A negative index starts with null and so ends in the same error as one past the end.
    TkivTreeNode *node = absoluteIndex < 0 ? nullptr : GetFirstNode();
    for (int i = 0; node && i < absoluteIndex; ++i)
        node = node->GetNext();
    if (!node)
        throw std::runtime_error("Invalid index");
    return node;
}

int TkivTreeView::Count() const
{
    int count = 0;
    for (const TkivTreeNode *node = GetFirstNode(); node; node = node->GetNext())
        ++count;
    return count;
}

void TkivTreeView::Clear()
{
    BeginUpdate();
    ++FSilent;
    // The edit ends while its node is still current, for OnCancelEdit is given the current node.
    EndEdit(true);
    SetCurrentNode(nullptr);
    // Each node still passes through NodeGoes, which takes it out of the selection and fires
    // OnDeletion.
    clear();
    --FSilent;
    EndUpdate();
}

void TkivTreeView::Assign(const TkivTreeView &source)
{
    Clear();
    BeginUpdate();
    std::vector<TkivTreeNode *> path; // the last copy on each level
    for (const TkivTreeNode *node = source.GetFirstNode(); node; node = node->GetNext()) {
        // Cut to the level of the node, the path ends with the copy of its parent.
        path.resize(static_cast<std::size_t>(node->Level()));
        path.push_back(AddChild(path.empty() ? nullptr : path.back(), node->Text()));
        // OnAddition has fired by now with the text alone; the data and pictures follow here.
        path.back()->Assign(*node);
    }
    EndUpdate();
}

void TkivTreeView::DeleteNode(TkivTreeNode *node)
{
    const TkivTreeNode *current = CurrentNode();
    // Must be known before the delete, and covers a current node anywhere below the one that goes.
    const bool currentGoes = current && (current == node || current->HasAsParent(node));
    if (currentGoes)
        EndEdit(true);
    ++FSilent; // Qt chooses the next current node while the old one is half gone
    delete node;
    --FSilent;
    // The node Qt chose in silence is now selected and reported as an ordinary change, once for
    // the whole branch.
    if (currentGoes)
        ChangeStep({});
}

// A node's last words, its children still below it.
void TkivTreeView::NodeGoes(TkivTreeNode &node)
{
    if (node.FSelected)
        std::erase(FSelections, &node);
    // These pointers would otherwise outlive the node.
    for (TkivTreeNode **pointer : {&FShiftAnchor, &FRClickNode, &FDropTarget}) {
        if (*pointer == &node)
            *pointer = nullptr;
    }
    // This runs in the node's destructor, which no exception may leave.
    try {
        Fire(OnDeletion, &node);
    } catch (...) {
        ReportCurrentException();
    }
}

void TkivTreeView::MoveNode(TkivTreeNode &node, TkivTreeNode *destination, TNodeAttachMode mode)
{
    // Once taken out, the node has no siblings left among which to find its old place.
    if (mode == naInsert && destination == &node)
        return;
    std::vector<TkivTreeNode *> expanded; // Qt forgets it
    // The node and its branch are one unbroken run in the order of GetNext, which ends at the
    // first node outside.
    for (TkivTreeNode *n = &node; n && (n == &node || n->HasAsParent(&node)); n = n->GetNext()) {
        if (n->Expanded())
            expanded.push_back(n);
    }
    TkivTreeNode *current = CurrentNode();
    BeginUpdate();
    ++FSilent;
    // Out first, so that Place counts without it: moving index 0 in front of index 2 finds that
    // node at 1 and inserts there.
    node.Siblings().removeChild(&node);
    Place(&node, destination, mode);
    {
        // Restoring what was expanded is no new step, so the handlers are neither asked nor told.
        const QScopedValueRollback manual(FManualNotify, true);
        for (TkivTreeNode *n : expanded)
            n->setExpanded(true);
    }
    // Taking the node out may have made Qt choose another current one; the old one returns before
    // events count again.
    SetCurrentNode(current);
    --FSilent;
    EndUpdate();
    if (TkivTreeNode *parent = node.Parent())
        parent->Expand(false);
}

int TkivTreeView::Compare(const TkivTreeNode &a, const TkivTreeNode &b) const
{
    // The comparison of the running sort wins, then OnCompare, then the Russian order of the
    // texts. FSorting may also point to an empty function, which AlphaSort passes.
    if (FSorting && *FSorting)
        return (*FSorting)(a, b);
    return OnCompare ? OnCompare(a, b) : CompareRussian(a.Text(), b.Text());
}

void TkivTreeView::SortChildren(QTreeWidgetItem &parent, const TkivTreeNode::TCompare &compare, bool recurse)
{
    // Only the address is kept, for the length of this call. The old value returns even if a
    // comparison throws.
    const QScopedValueRollback sorting(FSorting, &compare);
    parent.sortChildren(0, Qt::AscendingOrder);
    for (int i = 0; recurse && i < parent.childCount(); ++i) {
        if (parent.child(i)->childCount() > 0)
            SortChildren(*parent.child(i), compare, true);
    }
}

void TkivTreeView::CustomSort(const TkivTreeNode::TCompare &compare, bool recurse)
{
    SortChildren(*invisibleRootItem(), compare, recurse);
}

void TkivTreeView::SetSortType(TSortType type)
{
    if (type == FSortType)
        return;
    FSortType = type;
    // Sorting by data needs OnCompare; without it the type is remembered and the order stays.
    if (type == stText || type == stBoth || (type == stData && OnCompare))
        AlphaSort(true);
}
