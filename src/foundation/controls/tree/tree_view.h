#pragma once

#include "foundation/controls/tree/tree_node.h"

#include <QPointer>
#include <QTimer>
#include <QTreeWidget>

#include <vector>

class TByteStream;

enum TSortType : std::uint8_t { stNone, stData, stText, stBoth };

enum TMultiSelectStyle : std::uint8_t { // bits
    msControlSelect = 1,
    msShiftSelect = 2,
    msVisibleOnly = 4,
    msSiblingOnly = 8
};

// A tree in which several nodes can be selected, in an order that counts: the first of
// them is the primary one. Every node that enters the selection is told of.
class TkivTreeView : public QTreeWidget {
public:
    explicit TkivTreeView(QWidget *parent = nullptr);
    ~TkivTreeView() override;

    // Nodes. Without a relative node they become roots.
    using TData = std::shared_ptr<void>;
    TkivTreeNode *AddNode(TkivTreeNode *relative, const QString &text, TNodeAttachMode mode, TData data = {});
    TkivTreeNode *Add(TkivTreeNode *sibling, const QString &text, TData data = {});
    TkivTreeNode *AddFirst(TkivTreeNode *sibling, const QString &text, TData data = {});
    TkivTreeNode *AddChild(TkivTreeNode *parent, const QString &text, TData data = {});
    TkivTreeNode *AddChildFirst(TkivTreeNode *parent, const QString &text, TData data = {});
    TkivTreeNode *Insert(TkivTreeNode *before, const QString &text, TData data = {});
    TkivTreeNode *GetFirstNode() const { return TkivTreeNode::Cast(topLevelItem(0)); }
    TkivTreeNode *GetNode(int absoluteIndex) const; // raises when there is none
    int Count() const;                              // of all nodes
    void Clear();
    void Assign(const TkivTreeView &source);
    void BeginUpdate();
    void EndUpdate();

    // The node that the keys and the mouse moved to last.
    TkivTreeNode *Selected() const;
    void SetSelected(TkivTreeNode *node);
    int SelectionCount() const { return static_cast<int>(FSelections.size()); }
    TkivTreeNode *GetSelection(int index) const { return FSelections.at(static_cast<std::size_t>(index)); }
    const std::vector<TkivTreeNode *> &GetSelections() const { return FSelections; } // the primary one first
    void Select(TkivTreeNode *node, Qt::KeyboardModifiers modifiers);                // as by a click
    void Select(std::vector<TkivTreeNode *> nodes);
    void Deselect(TkivTreeNode *node);
    void Subselect(TkivTreeNode *node, bool validate = false); // behind the primary one
    void ClearSelection(bool keepPrimary = false);
    TkivTreeNode *FindNextToSelect() const; // when the selected nodes go

    bool MultiSelect() const { return FMultiSelect; }
    void SetMultiSelect(bool value);
    int MultiSelectStyle() const { return FMultiSelectStyle; }
    void SetMultiSelectStyle(int style);
    // A click without keys adds to the selection of a multi-select tree, or becomes the
    // only selected node.
    bool ClicksAdd = true;
    bool RightClickSelect = false; // Selected is the node under its context menu
    int ChangeDelay = 0;           // ms before OnChange tells of the last of several changes
    void SetReadOnly(bool value);
    void SetHotTrack(bool value);

    TkivTreeNode *GetNodeAt(QPoint pos) const { return TkivTreeNode::Cast(itemAt(pos)); }
    TkivTreeNode *TopItem() const { return GetNodeAt({1, 1}); }
    void SetTopItem(TkivTreeNode *node) { scrollToItem(node, PositionAtTop); }
    TkivTreeNode *DropTarget() const { return FDropTarget; }
    void SetDropTarget(TkivTreeNode *node); // marked while something is dragged over it
    bool IsEditing() const { return FEditor; }
    void EndEdit(bool cancel);
    void FullExpand();
    void FullCollapse();

    TSortType SortType() const { return FSortType; }
    void SetSortType(TSortType type);
    void AlphaSort(bool recurse = false) { CustomSort({}, recurse); }
    void CustomSort(const TkivTreeNode::TCompare &compare, bool recurse = false);

    // A text with a line for each node, indented by a tab for each level.
    void LoadFromFile(const QString &fileName);
    void LoadFromStream(TByteStream &stream);
    void SaveToFile(const QString &fileName) const;
    void SaveToStream(TByteStream &stream) const;
    QString GetLine(int index) const;
    int AddLine(const QString &line); // behind the last node; returns its index
    // The packed form, with texts of up to 255 characters and without data.
    void ReadNodes(TByteStream &stream);
    void WriteNodes(TByteStream &stream) const;

    using TNodeEvent = std::function<void(TkivTreeNode *)>;
    using TNodeQuestion = std::function<bool(TkivTreeNode *)>;
    TNodeEvent OnChange;     // another node was selected; null for none
    TNodeEvent OnSelectNode; // it entered the selection, or came to its front
    TNodeEvent OnAddition, OnDeletion;
    TNodeEvent OnExpanded, OnCollapsed;
    TNodeEvent OnCancelEdit;
    TNodeQuestion OnChanging, OnExpanding, OnCollapsing, OnEditing; // false refuses
    std::function<void(TkivTreeNode *, QString &text)> OnEdited;
    TkivTreeNode::TCompare OnCompare;             // in place of the order of texts
    std::function<TkivTreeNode *()> OnCreateNode; // makes nodes of an own class

protected:
    void currentChanged(const QModelIndex &current, const QModelIndex &previous) override;
    QItemSelectionModel::SelectionFlags selectionCommand(const QModelIndex &, const QEvent *) const override
    {
        return QItemSelectionModel::NoUpdate; // the rules are the tree's own
    }
    void keyPressEvent(QKeyEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;
    void focusInEvent(QFocusEvent *event) override;
    bool viewportEvent(QEvent *event) override;
    void closeEditor(QWidget *editor, QAbstractItemDelegate::EndEditHint hint) override;
    void drawRow(QPainter *canvas, const QStyleOptionViewItem &option,
                 const QModelIndex &index) const override;

private:
    friend class TkivTreeNode;

    TkivTreeNode *CurrentNode() const { return TkivTreeNode::Cast(currentItem()); }
    void SetCurrentNode(TkivTreeNode *node);
    void ClearBeforeFirstUse(); // what the program selected until then
    void ChangeStep(Qt::KeyboardModifiers modifiers);
    void ExpansionChanged(const QModelIndex &index, bool expanded);
    void SetExpanded(TkivTreeNode &node, bool value);
    static void Fire(const TNodeEvent &event, TkivTreeNode *node);

    std::unique_ptr<TkivTreeNode> CreateNode();
    void Place(TkivTreeNode *node, TkivTreeNode *relative, TNodeAttachMode mode);
    void MoveNode(TkivTreeNode &node, TkivTreeNode *destination, TNodeAttachMode mode);
    void DeleteNode(TkivTreeNode *node);
    void NodeGoes(TkivTreeNode &node);
    void SortChildren(QTreeWidgetItem &parent, const TkivTreeNode::TCompare &compare, bool recurse);
    int Compare(const TkivTreeNode &a, const TkivTreeNode &b) const;

    // The steps of a selection.
    void AddToSelection(const std::vector<TkivTreeNode *> &nodes, bool behindPrimary = false);
    void RemoveFromSelection(const std::function<bool(const TkivTreeNode *)> &goes);
    void KeepInSelection(const std::vector<TkivTreeNode *> &nodes);
    void SelectOnly(TkivTreeNode *node);
    void ToggleSelection(TkivTreeNode *node);
    void SelectRange(TkivTreeNode *node, bool clearOthers);
    void BringToFront(TkivTreeNode *node);
    void CheckSelection();

    std::vector<TkivTreeNode *> FSelections;
    TkivTreeNode *FShiftAnchor = nullptr;
    bool FMultiSelect = false;
    int FMultiSelectStyle = msControlSelect;
    bool FSelecting = false;
    bool FSelectChanged = false; // during the present click
    bool FSelectMouse = false;
    Qt::KeyboardModifiers FModifiers; // of the key or click being handled
    bool FClearSelection = true;      // until the first focus or click
    int FSilent = 0;                  // the current node changes without being a choice
    int FUpdateCount = 0;

    bool FManualNotify = false;
    TkivTreeNode *FRClickNode = nullptr;
    TkivTreeNode *FDropTarget = nullptr;
    TSortType FSortType = stNone;
    const TkivTreeNode::TCompare *FSorting = nullptr;
    QPointer<QWidget> FEditor;
    QTimer FChangeTimer;
};
