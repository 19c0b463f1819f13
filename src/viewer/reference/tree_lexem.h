#pragma once

#include "viewer/reference/lexem_table.h"

#include <QWidget>

#include <functional>

class QAction;
class QLabel;
class QToolBar;

class ITreeLexemOwner {
public:
    virtual ~ITreeLexemOwner() = default;
    virtual void LexemTreeChange(TkivTreeNode *node) = 0;        // null: none is selected
    virtual bool LexemTreeKeyDown(QKeyEvent &) { return false; } // true: the tree ignores the key
    virtual void LexemTreeDblClick() {}
};

enum TEditMode : std::uint8_t {
    emNone,
    emBrowse, // the user may switch to the next one
    emEditAutoSave,
    emEditPermanentlyNoAutoSave, // the dataset keeps its changes, which can be taken back
    emEditOnly                   // deletes without asking, but no branches
};

// A reference table as a tree to edit. It changes the dataset alone; whether that stores a change
// at once (WriteThrough) is its owner's matter. What fails leaves the tree as the dataset is.
class TfrmTreeLexem : public QWidget {
public:
    explicit TfrmTreeLexem(QWidget *parent, ITreeLexemOwner *owner = nullptr);
    ~TfrmTreeLexem() override;

    void InitTreeView(const TLexemTable &table, const QString &caption);
    TkivTreeView &trvLexem() const { return *FTree; }

    TEditMode EditMode() const { return FEditMode; }
    void SetEditMode(TEditMode value);
    bool IsReadOnly() const { return FEditMode == emNone || FEditMode == emBrowse; }

    bool AutoGenerateIDField = true;       // else the dataset's OnNewRecord gives the IDs
    bool SynchroChangeTreeDataSet = false; // the dataset's current row follows the selected node
    std::function<void(TkivTreeNode *)> OnOwnerLexemChange; // another selection while nobody edits
    std::function<void(TkivTreeNode *)> OnOwnerLexemDeletion;

    // Adds nodes for lines that are indented by a tab or a blank for each level.
    void AddNewLexemList(const QStringList &lines);

    // For what the user drags. Null moves the selected nodes to the roots.
    bool CanMoveTo(const TkivTreeNode *target) const;
    bool CanReorderBefore(const TkivTreeNode *target) const;
    void MoveSelection(TkivTreeNode *target, bool toBegin);
    void ReorderSelection(TkivTreeNode *target); // to the place before it

protected:
    bool eventFilter(QObject *receiver, QEvent *event) override;

private:
    void AddButtons(QToolBar &bar);
    QAction *AddButton(QToolBar &bar, const char *icon, const QString &hint, void (TfrmTreeLexem::*handler)(),
                       std::initializer_list<TEditMode> modes);
    void AddSeparator(QToolBar &bar, std::initializer_list<TEditMode> modes);
    bool HandleKey(const QKeyEvent &event);

    void ExportTree();
    void ImportTree();
    void NewRasdel() { AddNew(FTree->Selected() ? FTree->Selected()->Parent() : nullptr); }
    void NewPodrasdel();
    void DeleteRasdel();
    void SortRoot() { SortChildren({nullptr}); }
    void SortRasdel() { SortChildren(FTree->GetSelections()); }
    void CancelUpdates();
    void StartEditing() { SetEditMode(emEditAutoSave); }
    void FinishEditing();

    void SelectionChanged();
    void TextEdited(TkivTreeNode &node, QString &text);
    void AddNew(TkivTreeNode *parent);
    int AppendRow(int parentID, const QString &text, int numberSort);
    void SortChildren(const std::vector<TkivTreeNode *> &parents);
    void RenumberChildren(const TkivTreeNode *parent);
    bool SetRowValue(int id, const QString &fieldName, int value);
    int NextID() const;
    int NextNumberSort() const;
    std::vector<TkivTreeNode *> SelectionFromTop() const;
    void CheckStored(const std::function<bool()> &isPossible);
    bool CanStoreMove(const std::vector<TkivTreeNode *> &nodes, int targetID) const;
    bool CanStoreDeletion(const std::vector<TkivTreeNode *> &nodes) const;
    void MoveNodes(const std::function<void()> &changes);

    void Rebuild();
    void RebuildLater(); // when the event at hand no longer needs its nodes
    void ChangeRows(const std::function<void()> &changes);

    ITreeLexemOwner *const FOwner;
    TLexemTable FTable;
    TEditMode FEditMode = emEditPermanentlyNoAutoSave;
    QLabel *FCaption;
    TkivTreeView *FTree;
    struct TButton {
        QAction *Action;
        std::vector<TEditMode> Modes; // in which it is shown
    };
    std::vector<TButton> FButtons;
    bool FChanging = false; // the selection moves for the program's own reasons
};
