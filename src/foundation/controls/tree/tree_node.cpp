/*
 * Moves about the tree from a single node and passes changes on to the tree. GetNext and GetPrev
 * define the order from top to bottom on which absolute indexes and the loops of the view rest.
 * Selection, expansion, sorting and moving go to the TkivTreeView, which holds the state the nodes
 * share. A sort comes back here, since Qt compares through operator<, which asks the tree again.
 */
#include "foundation/controls/tree/tree_node.h"

#include "foundation/controls/tree/tree_view.h"

#include <stdexcept>

// NodeGoes comes first, while text, data and children can still be read. The base class deletes
// the children after this body, so a parent tells of its end before they do.
TkivTreeNode::~TkivTreeNode()
{
    FTree.NodeGoes(*this);
    if (treeWidget()) // the tree lays out its rows once more, while this one is still whole
        Siblings().removeChild(this);
}

void TkivTreeNode::SetText(const QString &text)
{
    // An unchanged text must not cost a sort of all the siblings.
    if (text == Text())
        return;
    setText(0, text);
    if (FTree.SortType() == stText || FTree.SortType() == stBoth)
        FTree.SortChildren(Siblings(), {}, false);
}

void TkivTreeNode::SetData(std::shared_ptr<void> data)
{
    FData = std::move(data);
    // Without OnCompare there is no order that looks at the data, so nothing is sorted.
    if ((FTree.SortType() == stData || FTree.SortType() == stBoth) && FTree.OnCompare)
        FTree.SortChildren(Siblings(), {}, false);
}

// A root has no parent item; the invisible root stands in for it, so callers need no special case.
QTreeWidgetItem &TkivTreeNode::Siblings() const
{
    return parent() ? *parent() : *FTree.invisibleRootItem();
}

int TkivTreeNode::Index() const
{
    return FTree.indexFromItem(this).row(); // remembers it
}

// Before the first and after the last sibling Qt's child() gives null, which is the answer wanted
// there.
TkivTreeNode *TkivTreeNode::Sibling(int distance) const
{
    return Cast(Siblings().child(Index() + distance));
}

TkivTreeNode *TkivTreeNode::GetNext() const
{
    if (TkivTreeNode *first = getFirstChild())
        return first;
    // With no child, the next node is the next sibling of the nearest ancestor that has one. With
    // A holding B, and C after A, B climbs to A and finds C.
    for (const TkivTreeNode *node = this; node; node = node->Parent()) {
        if (TkivTreeNode *next = node->getNextSibling())
            return next;
    }
    return nullptr;
}

TkivTreeNode *TkivTreeNode::GetPrev() const
{
    TkivTreeNode *node = getPrevSibling();
    if (!node)
        return Parent();
    // The node just above is the last one at the bottom of the previous sibling's branch, not the
    // sibling itself.
    while (TkivTreeNode *last = node->GetLastChild())
        node = last;
    return node;
}

TkivTreeNode *TkivTreeNode::GetNextVisible() const
{
    // A node below a collapsed parent has no row, so there is none next to it.
    return IsVisible() ? Cast(FTree.itemBelow(this)) : nullptr;
}

TkivTreeNode *TkivTreeNode::GetPrevVisible() const
{
    return IsVisible() ? Cast(FTree.itemAbove(this)) : nullptr;
}

TkivTreeNode *TkivTreeNode::Item(int index) const
{
    if (index < 0 || index >= Count())
        throw std::runtime_error("List index out of bounds (" + std::to_string(index) + ")");
    return Cast(child(index));
}

// Gives -1 for a node that isn't a direct child.
int TkivTreeNode::IndexOf(const TkivTreeNode *node) const
{
    return indexOfChild(const_cast<TkivTreeNode *>(node));
}

// Counts the nodes before this one, so the cost grows with its position; the first root has index
// 0.
int TkivTreeNode::AbsoluteIndex() const
{
    int index = 0;
    for (const TkivTreeNode *node = GetPrev(); node; node = node->GetPrev())
        ++index;
    return index;
}

int TkivTreeNode::Level() const
{
    int level = 0;
    for (const TkivTreeNode *node = Parent(); node; node = node->Parent())
        ++level;
    return level;
}

// A node is not its own parent, as the search starts one step up. For null the climb runs past the
// root, and the result comes from the first test.
bool TkivTreeNode::HasAsParent(const TkivTreeNode *node) const
{
    const TkivTreeNode *parent = Parent();
    while (parent && parent != node)
        parent = parent->Parent();
    return !node || parent;
}

bool TkivTreeNode::IsVisible() const
{
    const TkivTreeNode *parent = Parent();
    while (parent && parent->Expanded())
        parent = parent->Parent();
    // The climb stops at a collapsed ancestor; only when all are expanded does it pass the root
    // and end with null.
    return !parent;
}

void TkivTreeNode::SetSelected(bool value)
{
    if (value != Selected()) {
        // The selection follows the current node, by way of the tree's currentChanged.
        if (value || FTree.currentItem() == this)
            FTree.SetCurrentNode(value ? this : nullptr);
    } else if (FTree.MultiSelect() && FTree.SelectionCount() > 1) {
        FTree.Select(this, Qt::NoModifier);
    }
}

// A refusal by OnExpanding holds for that one node; its children are still expanded.
void TkivTreeNode::Expand(bool recurse)
{
    FTree.SetExpanded(*this, true);
    for (int i = 0; recurse && i < Count(); ++i)
        Item(i)->Expand(true);
}

void TkivTreeNode::Collapse(bool recurse)
{
    FTree.SetExpanded(*this, false);
    for (int i = 0; recurse && i < Count(); ++i)
        Item(i)->Collapse(true);
}

void TkivTreeNode::MakeVisible()
{
    for (TkivTreeNode *node = Parent(); node; node = node->Parent())
        node->Expand(false);
    FTree.scrollToItem(this);
}

bool TkivTreeNode::EditText()
{
    MakeVisible();
    FTree.editItem(this);
    return FTree.IsEditing();
}

void TkivTreeNode::EndEdit(bool cancel)
{
    if (FTree.currentItem() == this)
        FTree.EndEdit(cancel);
}

void TkivTreeNode::CustomSort(const TCompare &compare, bool recurse)
{
    FTree.SortChildren(*this, compare, recurse);
}

bool TkivTreeNode::operator<(const QTreeWidgetItem &other) const
{
    return FTree.Compare(*this, static_cast<const TkivTreeNode &>(other)) < 0;
}

void TkivTreeNode::Delete()
{
    FTree.DeleteNode(this);
}

// Delete takes the child out of the list, so the loop asks for the last one anew each time.
void TkivTreeNode::DeleteChildren()
{
    while (TkivTreeNode *last = GetLastChild())
        last->Delete();
}

void TkivTreeNode::MoveTo(TkivTreeNode *destination, TNodeAttachMode mode)
{
    // A node can't go next to or below itself or anything in its own branch, which would cut the
    // branch off from the tree. Null passes, since it means the roots.
    if (destination != this && (!destination || !destination->HasAsParent(this)))
        FTree.MoveNode(*this, destination, mode);
}

// The data is shared with the source, not copied, and lives until both have let go of it. Children
// are not taken along.
void TkivTreeNode::Assign(const TkivTreeNode &source)
{
    ImageIndex = source.ImageIndex;
    SelectedIndex = source.SelectedIndex;
    OverlayIndex = source.OverlayIndex;
    StateIndex = source.StateIndex;
    SetText(source.Text());
    SetData(source.FData);
}
