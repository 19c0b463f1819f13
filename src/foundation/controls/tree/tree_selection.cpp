#include "foundation/controls/tree/tree_view.h"

#include <QScopedValueRollback>

#include <algorithm>
#include <stdexcept>

bool TkivTreeView::IsInSelection(const TkivTreeNode *node) const
{
    return std::find(FSelections.begin(), FSelections.end(), node) != FSelections.end();
}

void TkivTreeView::AddToSelection(TkivTreeNode *node, int place)
{
    if (!node)
        return;
    FSelections.insert(FSelections.begin() + place, node);
    node->setSelected(true);
    Fire(OnSelectNode, node);
}

void TkivTreeView::RemoveFromSelection(std::size_t place)
{
    FSelections[place]->setSelected(false);
    FSelections.erase(FSelections.begin() + static_cast<std::ptrdiff_t>(place));
}

void TkivTreeView::SelectOnly(TkivTreeNode *node)
{
    for (std::size_t i = FSelections.size(); i-- > 0;) {
        if (FSelections[i] != node)
            RemoveFromSelection(i);
    }
    SetCurrentNode(node);
    if (FSelections.empty())
        AddToSelection(node, 0);
}

void TkivTreeView::ToggleSelection(TkivTreeNode *node)
{
    if (!(FMultiSelectStyle & msControlSelect)) {
        SelectOnly(node);
        return;
    }
    SetCurrentNode(node);
    const auto old = std::find(FSelections.begin(), FSelections.end(), node);
    if (old == FSelections.end())
        AddToSelection(node, 0);
    else
        RemoveFromSelection(static_cast<std::size_t>(old - FSelections.begin()));
}

void TkivTreeView::SelectRange(TkivTreeNode *node, bool clearOthers)
{
    if (!(FMultiSelectStyle & msShiftSelect)) {
        SelectOnly(node);
        return;
    }
    std::vector<TkivTreeNode *> range;
    if (FShiftAnchor && FShiftAnchor != node) {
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
    const auto inRange = [&](const TkivTreeNode *n) {
        return std::find(range.begin(), range.end(), n) != range.end();
    };
    for (std::size_t i = FSelections.size(); clearOthers && i-- > 0;) {
        if (!inRange(FSelections[i]))
            RemoveFromSelection(i);
    }
    for (TkivTreeNode *n : range) {
        if (!n->Selected())
            AddToSelection(n, 0);
    }
    BringToFront(node);
}

void TkivTreeView::BringToFront(TkivTreeNode *node)
{
    if (!FSelections.empty() && FSelections[0] == node)
        return;
    std::erase(FSelections, node);
    AddToSelection(node, 0);
}

// Drops what the rules of the tree don't allow beside the primary node.
void TkivTreeView::CheckSelection()
{
    for (std::size_t i = FSelections.size(); i-- > 1;) {
        const TkivTreeNode *node = FSelections[i];
        if (!FMultiSelect || ((FMultiSelectStyle & msVisibleOnly) && !node->IsVisible())
            || ((FMultiSelectStyle & msSiblingOnly) && node->Parent() != FSelections[0]->Parent()))
            RemoveFromSelection(i);
    }
}

void TkivTreeView::Select(TkivTreeNode *node, Qt::KeyboardModifiers modifiers)
{
    if (FSelecting)
        return;
    const QScopedValueRollback selecting(FSelecting, true);
    const bool shift = modifiers & Qt::ShiftModifier, control = modifiers & Qt::ControlModifier;
    if (!shift)
        FShiftAnchor = nullptr;
    if (!FMultiSelect || !node) {
        SelectOnly(node);
    } else if (shift) {
        if (!FShiftAnchor && !FSelections.empty())
            FShiftAnchor = FSelections[0];
        SelectRange(node, !control || !(FMultiSelectStyle & msControlSelect));
    } else if (control) {
        ToggleSelection(node);
    } else if (node->Selected()) {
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
    for (std::size_t i = FSelections.size(); i-- > 0;) {
        if (std::find(nodes.begin(), nodes.end(), FSelections[i]) == nodes.end())
            RemoveFromSelection(i);
    }
    for (TkivTreeNode *node : nodes) {
        if (!node->Selected())
            AddToSelection(node, 0);
    }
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
    if (!node->Selected())
        AddToSelection(node, FSelections.empty() ? 0 : 1);
    if (validate)
        CheckSelection();
}

void TkivTreeView::ClearSelection(bool keepPrimary)
{
    while (FSelections.size() > 1)
        RemoveFromSelection(FSelections.size() - 1);
    if (keepPrimary)
        return;
    SetCurrentNode(nullptr);
    if (!FSelections.empty()) // its last node was not the current one
        RemoveFromSelection(0);
}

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
    return node;
}

void TkivTreeView::SetMultiSelect(bool value)
{
    if (value == FMultiSelect)
        return;
    FMultiSelect = value;
    if (!value) {
        const QScopedValueRollback selecting(FSelecting, true);
        SelectOnly(Selected());
    }
    CheckSelection();
}

void TkivTreeView::SetMultiSelectStyle(int style)
{
    FMultiSelectStyle = style;
    CheckSelection();
}
