/*
 * Keeps the selected nodes in FSelections, the primary one in front, and repeats the membership in
 * each node's FSelected, so that asking a node costs no search. Select turns a choice and its
 * modifier keys into one of the basic steps, and CheckSelection then drops what the style forbids.
 * Moving the current node leads back into Select through currentChanged; FSelecting stops that
 * second entry, so steps that set the current node run under it.
 */
#include "foundation/controls/tree/tree_view.h"

#include <QScopedValueRollback>

#include <algorithm>
#include <stdexcept>
#include <unordered_set>
#include <utility>

// Each in front of those before it, or behind the primary one. Those that are in it stay where they are.
void TkivTreeView::AddToSelection(const std::vector<TkivTreeNode *> &nodes, bool behindPrimary)
{
    std::vector<TkivTreeNode *> added;
    for (TkivTreeNode *node : nodes) {
        // The exchange marks the node and tells whether it was marked before, so a node given
        // twice is added once.
        if (node && !std::exchange(node->FSelected, true))
            added.push_back(node);
    }
    // The condition counts as 0 or 1. With A and B selected, adding C and D gives D, C, A, B, or
    // A, D, C, B behind the primary one.
    const auto place = FSelections.begin() + (behindPrimary && !FSelections.empty());
    FSelections.insert(place, added.rbegin(), added.rend());
    viewport()->update();
    // Fired only when the list and the flags agree again.
    for (TkivTreeNode *node : added)
        Fire(OnSelectNode, node);
}

void TkivTreeView::RemoveFromSelection(const std::function<bool(const TkivTreeNode *)> &goes)
{
    std::erase_if(FSelections, [&goes](TkivTreeNode *node) {
        // Flag and list change in the same pass. No event tells of nodes that leave.
        node->FSelected = !goes(node);
        return !node->FSelected;
    });
    viewport()->update();
}

void TkivTreeView::SelectOnly(TkivTreeNode *node)
{
    // For null every node leaves, and AddToSelection skips the null. A node that was already
    // selected stays in and fires no event.
    RemoveFromSelection([node](const TkivTreeNode *other) { return other != node; });
    SetCurrentNode(node);
    AddToSelection({node});
}

void TkivTreeView::ToggleSelection(TkivTreeNode *node)
{
    if (!(FMultiSelectStyle & msControlSelect)) {
        SelectOnly(node);
        return;
    }
    // The node becomes current even when this step takes it out of the selection.
    SetCurrentNode(node);
    if (node->Selected())
        RemoveFromSelection([node](const TkivTreeNode *other) { return other == node; });
    else
        AddToSelection({node});
}

void TkivTreeView::SelectRange(TkivTreeNode *node, bool clearOthers)
{
    if (!(FMultiSelectStyle & msShiftSelect)) {
        SelectOnly(node);
        return;
    }
    std::vector<TkivTreeNode *> range;
    // Without an anchor, or with the node itself as anchor, the range stays empty and BringToFront
    // adds the node alone.
    if (FShiftAnchor && FShiftAnchor != node) {
        // The walk must head towards the node; the other way it would run to the end of the tree
        // without meeting it.
        const bool backward = node->AbsoluteIndex() < FShiftAnchor->AbsoluteIndex();
        const bool visibleOnly = FMultiSelectStyle & msVisibleOnly;
        for (TkivTreeNode *n = FShiftAnchor; n;) {
            range.push_back(n);
            if (n == node)
                break;
            n = backward ? (visibleOnly ? n->GetPrevVisible() : n->GetPrev())
                         : (visibleOnly ? n->GetNextVisible() : n->GetNext());
        }
    }
    // Nodes of the range that are already selected stay, so OnSelectNode isn't fired for them
    // again.
    if (clearOthers)
        KeepInSelection(range);
    AddToSelection(range);
    BringToFront(node);
}

void TkivTreeView::KeepInSelection(const std::vector<TkivTreeNode *> &nodes)
{
    // A range can hold thousands of nodes, and a search through the vector for each would be
    // quadratic.
    const std::unordered_set<const TkivTreeNode *> stay(nodes.begin(), nodes.end());
    RemoveFromSelection([&stay](const TkivTreeNode *node) { return !stay.contains(node); });
}

void TkivTreeView::BringToFront(TkivTreeNode *node)
{
    if (!FSelections.empty() && FSelections[0] == node)
        return;
    // The node is taken out and added anew, which puts it in front and fires OnSelectNode for it.
    RemoveFromSelection([node](const TkivTreeNode *other) { return other == node; });
    AddToSelection({node});
}

// Drops what the rules of the tree don't allow beside the primary node.
void TkivTreeView::CheckSelection()
{
    if (FSelections.size() < 2)
        return;
    // The primary node is copied first, because elements of FSelections move while others are
    // removed.
    RemoveFromSelection([this, primary = FSelections[0]](const TkivTreeNode *node) {
        return node != primary
               && (!FMultiSelect || ((FMultiSelectStyle & msVisibleOnly) && !node->IsVisible())
                   || ((FMultiSelectStyle & msSiblingOnly) && node->Parent() != primary->Parent()));
    });
}

void TkivTreeView::Select(TkivTreeNode *node, Qt::KeyboardModifiers modifiers)
{
    if (FSelecting)
        return;
    const QScopedValueRollback selecting(FSelecting, true);
    const bool shift = modifiers & Qt::ShiftModifier, control = modifiers & Qt::ControlModifier;
    // The anchor lasts through a series of steps with Shift, which all measure from the same node;
    // any other step ends the series.
    if (!shift)
        FShiftAnchor = nullptr;
    if (!FMultiSelect || !node) {
        SelectOnly(node);
    } else if (shift) {
        // The first step with Shift starts at the primary node, which is still the one chosen
        // before.
        if (!FShiftAnchor && !FSelections.empty())
            FShiftAnchor = FSelections[0];
        // With Control as well, and if the style allows it, the range joins the selection instead
        // of replacing it.
        SelectRange(node, !control || !(FMultiSelectStyle & msControlSelect));
    } else if (control) {
        ToggleSelection(node);
    } else if (node->Selected()) {
        // A plain click on a selected node keeps the group and just makes that node the primary
        // one.
        BringToFront(node);
    } else {
        SelectOnly(node);
    }
    CheckSelection();
}

void TkivTreeView::Select(std::vector<TkivTreeNode *> nodes)
{
    if (nodes.empty()) {
        ClearSelection();
        return;
    }
    const QScopedValueRollback selecting(FSelecting, true);
    SetCurrentNode(nodes[0]);
    KeepInSelection(nodes);
    AddToSelection(nodes);
    // AddToSelection would leave new nodes in reverse; this sets the order given, with nodes[0],
    // the current one, as primary.
    FSelections = nodes;
    for (TkivTreeNode *node : nodes)
        Fire(OnSelectNode, node);
    CheckSelection();
}

void TkivTreeView::Deselect(TkivTreeNode *node)
{
    if (!node->Selected())
        return;
    const QScopedValueRollback selecting(FSelecting, true);
    ToggleSelection(node);
}

void TkivTreeView::Subselect(TkivTreeNode *node, bool validate)
{
    if (!FMultiSelect)
        throw std::runtime_error("Multiselect mode must be on for this feature");
    // Goes behind the primary node and leaves the current one alone.
    AddToSelection({node}, true);
    if (validate)
        CheckSelection();
}

void TkivTreeView::ClearSelection(bool keepPrimary)
{
    const TkivTreeNode *primary = FSelections.empty() ? nullptr : FSelections[0];
    RemoveFromSelection([primary](const TkivTreeNode *node) { return node != primary; });
    if (keepPrimary)
        return;
    SetCurrentNode(nullptr);
    RemoveFromSelection([](const TkivTreeNode *) { return true; }); // the current one may be another
}

// Looks for a node that would stay if the selected ones and all below them went: first the later
// siblings, then the earlier ones, then the parent. Of A, B and C with B selected it gives C, with
// B and C selected A, and with all three their parent.
TkivTreeNode *TkivTreeView::FindNextToSelect() const
{
    const auto stays = [](const TkivTreeNode *node) {
        while (node && !node->Selected())
            node = node->Parent();
        return !node;
    };
    TkivTreeNode *node = Selected();
    for (; node && node->Selected(); node = node->Parent()) {
        for (TkivTreeNode *next = node->getNextSibling(); next; next = next->getNextSibling()) {
            if (stays(next))
                return next;
        }
        for (TkivTreeNode *previous = node->getPrevSibling(); previous;
             previous = previous->getPrevSibling()) {
            if (stays(previous))
                return previous;
        }
    }
    // A current node that isn't selected is itself the answer, as the loop doesn't run. Null means
    // that there is none.
    return node;
}

void TkivTreeView::SetMultiSelect(bool value)
{
    if (value == FMultiSelect)
        return;
    FMultiSelect = value;
    if (!value) {
        // SelectOnly sets the current node, which would otherwise enter Select a second time.
        const QScopedValueRollback selecting(FSelecting, true);
        SelectOnly(Selected());
    }
    CheckSelection();
}

void TkivTreeView::SetMultiSelectStyle(int style)
{
    FMultiSelectStyle = style;
    // A stricter style applies at once to what is already selected.
    CheckSelection();
}
