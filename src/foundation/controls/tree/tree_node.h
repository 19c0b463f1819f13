#pragma once

#include <QTreeWidgetItem>

#include <functional>
#include <memory>

class TkivTreeView;

// Where a node goes, seen from another one; without one, to the roots.
enum TNodeAttachMode : std::uint8_t { naAdd, naAddFirst, naAddChild, naAddChildFirst, naInsert };

// One line of a TkivTreeView. It belongs to the tree and lives until it, its parent or
// the tree is deleted.
class TkivTreeNode : public QTreeWidgetItem {
public:
    explicit TkivTreeNode(TkivTreeView &tree) : QTreeWidgetItem(UserType), FTree(tree) {}
    ~TkivTreeNode() override; // through Delete only
    TkivTreeNode(const TkivTreeNode &) = delete;
    TkivTreeNode &operator=(const TkivTreeNode &) = delete;

    TkivTreeView &TreeView() const { return FTree; }

    QString Text() const { return text(0); }
    void SetText(const QString &text);
    // The user's record of this node, which goes with it.
    template <class T>
    T *Data() const
    {
        return static_cast<T *>(FData.get());
    }
    void SetData(std::shared_ptr<void> data);

    // Of nodes that are stored; the tree shows no pictures.
    int ImageIndex = 0, SelectedIndex = 0, OverlayIndex = -1, StateIndex = -1;

    // Null where there is none.
    TkivTreeNode *Parent() const { return Cast(parent()); }
    TkivTreeNode *getFirstChild() const { return Cast(child(0)); }
    TkivTreeNode *GetLastChild() const { return Cast(child(childCount() - 1)); }
    TkivTreeNode *getNextSibling() const { return Sibling(1); }
    TkivTreeNode *getPrevSibling() const { return Sibling(-1); }
    // All nodes from top to bottom, whether shown or not.
    TkivTreeNode *GetNext() const;
    TkivTreeNode *GetPrev() const;
    TkivTreeNode *GetNextVisible() const;
    TkivTreeNode *GetPrevVisible() const;

    int Count() const { return childCount(); }
    TkivTreeNode *Item(int index) const; // raises for a missing child
    int IndexOf(const TkivTreeNode *child) const;
    int Index() const; // among its siblings
    int AbsoluteIndex() const;
    int Level() const;
    bool HasAsParent(const TkivTreeNode *node) const; // at any distance; true for null
    bool IsVisible() const;                           // all parents are expanded

    bool Selected() const { return FSelected; }
    void SetSelected(bool value);
    bool Expanded() const { return isExpanded(); }
    void Expand(bool recurse);
    void Collapse(bool recurse);
    void MakeVisible();
    bool EditText(); // false when the text may not be edited
    void EndEdit(bool cancel);

    void AlphaSort(bool recurse = false) { CustomSort({}, recurse); }
    // The children; negative when the first node comes first.
    using TCompare = std::function<int(const TkivTreeNode &, const TkivTreeNode &)>;
    void CustomSort(const TCompare &compare, bool recurse = false);

    void Delete(); // with all below it
    void DeleteChildren();
    void MoveTo(TkivTreeNode *destination, TNodeAttachMode mode);
    void Assign(const TkivTreeNode &source); // text, data and pictures

    bool operator<(const QTreeWidgetItem &other) const override;

private:
    friend class TkivTreeView;
    static TkivTreeNode *Cast(QTreeWidgetItem *item) { return static_cast<TkivTreeNode *>(item); }
    QTreeWidgetItem &Siblings() const; // what holds them
    TkivTreeNode *Sibling(int distance) const;

    TkivTreeView &FTree;
    std::shared_ptr<void> FData;
    bool FSelected = false; // Qt's own selection stays empty: it takes minutes for thousands of nodes
};
