/*
 * Carries out the changes to the tree in both places, the rows of the dataset and the nodes on the
 * screen. Most of them run inside ChangeRows, which stores the rows together and has the tree
 * rebuilt if anything throws. Where other users may interfere, CheckStored first rereads the table
 * and compares it with what the tree shows. The order among siblings is kept in a number field,
 * which RenumberChildren writes anew from the order of the nodes.
 */
#include "viewer/reference/tree_lexem.h"

#include "database/client_dataset.h"
#include "foundation/message_dialog.h"
#include "platform/text/russian_order.h"

#include <QScopedValueRollback>

#include <algorithm>
#include <ranges>
#include <stdexcept>
#include <unordered_map>
#include <unordered_set>

namespace {

std::shared_ptr<TLexemNodeData> NodeData(int id)
{
    return std::make_shared<TLexemNodeData>(id);
}

// Null stands for the roots, whose ID is 0; a row with this parent ID is a root.
int IDOf(const TkivTreeNode *node)
{
    return node ? TLexemNodeData::Of(*node).ID : 0;
}

// The node and all below it, from top to bottom.
std::vector<const TkivTreeNode *> BranchOf(const TkivTreeNode &branch)
{
    std::vector<const TkivTreeNode *> nodes;
    // GetNext runs through the whole tree from top to bottom, so the first node that does not lie
    // below the branch ends it. The branch itself needs its own test, as it is not its own parent.
    for (const TkivTreeNode *node = &branch; node && (node == &branch || node->HasAsParent(&branch));
         node = node->GetNext())
        nodes.push_back(node);
    return nodes;
}

} // namespace

void TfrmTreeLexem::ChangeRows(const std::function<void()> &changes)
{
    try {
        const TControlsDisabler frozen(*FTable.DataSet);
        const QScopedValueRollback changing(FChanging, true);
        // The nodes are changed within the same callback, so a failure can leave the tree half
        // changed. The handler below therefore has it rebuilt from the dataset and passes the
        // exception on.
        FTable.DataSet->StoreTogether(changes);
    } catch (...) {
        RebuildLater();
        throw;
    }
}

void TfrmTreeLexem::TextEdited(TkivTreeNode &node, QString &text)
{
    if (!FTable.FindRow(IDOf(&node)))
        return;
    ChangeRows([&] {
        FTable.DataSet->Edit();
        FTable.SetNodeText(text);
        FTable.DataSet->Post();
        text = FTable.NodeText(); // as much as the column holds
    });
}

// Reads the last record alone, so the dataset's order must put the greatest ID there. An empty
// dataset gives 1, which keeps 0 free for the roots.
int TfrmTreeLexem::NextID() const
{
    int lastID = 0;
    if (const int count = FTable.DataSet->RecordCount())
        FTable.DataSet->WithRecord(count,
                                   [&] { lastID = FTable.DataSet->FieldByName(FTable.IDField).AsInteger(); });
    return lastID + 1;
}

// One more than the greatest number in the whole table: 0, 4 and 2 give 5, and an empty table
// gives 0.
int TfrmTreeLexem::NextNumberSort() const
{
    int next = 0;
    const TField &numberSort = FTable.DataSet->FieldByName(FTable.NumberSortField);
    FTable.DataSet->WithEachRecord([&] { next = std::max(next, numberSort.AsInteger() + 1); });
    return next;
}

int TfrmTreeLexem::AppendRow(int parentID, const QString &text, int numberSort)
{
    TkivClientDataSet &dataSet = *FTable.DataSet;
    // NextID visits another record, so it is called before Append begins the new one.
    const int nextID = AutoGenerateIDField ? NextID() : 0;
    dataSet.Append();
    if (AutoGenerateIDField)
        dataSet.FieldByName(FTable.IDField).SetValue(nextID);
    dataSet.FieldByName(FTable.ParentIDField).SetValue(parentID);
    dataSet.FieldByName(FTable.TextField).SetValue(text);
    dataSet.FieldByName(FTable.NumberSortField).SetValue(numberSort);
    dataSet.Post();
    // Read after Post, so that it is also right when the dataset itself assigns the ID.
    return dataSet.FieldByName(FTable.IDField).AsInteger();
}

void TfrmTreeLexem::NewPodrasdel()
{
    if (TkivTreeNode *node = FTree->Selected())
        AddNew(node);
}

void TfrmTreeLexem::AddNew(TkivTreeNode *parent)
{
    FTree->EndEdit(false);
    CheckStored([&] { return !parent || FTable.FindRow(IDOf(parent)); });
    TkivTreeNode *node = nullptr;
    ChangeRows([&] {
        // The row is stored before the node is made, so a refused row leaves no node. Its 0 is
        // provisional; RenumberChildren then sets the number by the node's place.
        node = FTree->AddChild(parent, {}, NodeData(AppendRow(IDOf(parent), {}, 0)));
        RenumberChildren(parent);
    });
    FTree->setFocus();
    FTree->Select({node});
    node->MakeVisible();
    SelectionChanged();
    // The row exists by now with an empty text; what the user types reaches it through TextEdited.
    node->EditText();
}

void TfrmTreeLexem::AddNewLexemList(const QStringList &lines)
{
    if (IsReadOnly())
        return;
    FTree->ClearSelection();
    QString error;
    ChangeRows([&] {
        // Starting above every number in use puts the new rows behind their existing siblings,
        // with no renumbering.
        int numberSort = NextNumberSort();
        std::vector<TkivTreeNode *> path; // the last node on each level
        for (const QString &line : lines) {
            const auto isIndent = [](QChar c) { return c == '\t' || c == ' '; };
            const qsizetype indent = std::ranges::find_if_not(line, isIndent) - line.begin();
            const QString text = line.mid(indent);
            // The first line is a root whatever its indent. After it the path is never empty, as
            // each line adds its own node.
            const auto level = path.empty() ? 0 : static_cast<std::size_t>(indent);
            // A line may be at most one level deeper than the one before: after a root the path
            // has one node, so an indent of 1 is its child and 2 is an error.
            if (level > path.size()) {
                error = QStringLiteral("Неправильный уровень (%1) для строки \"%2\"")
                            .arg(QString::number(level), text);
                // Returning instead of throwing lets ChangeRows finish normally; the error is
                // thrown after it.
                return; // what came before stays
            }
            // Cuts the path back to the parent. For "A", a tab and "B", then "C", the levels are
            // 0, 1 and 0, so C becomes a root again.
            path.resize(level);
            TkivTreeNode *parent = path.empty() ? nullptr : path.back();
            const int id = AppendRow(IDOf(parent), text, numberSort++);
            path.push_back(FTree->AddChild(parent, FTable.NodeText(), NodeData(id)));
        }
    });
    if (!error.isEmpty())
        throw std::runtime_error(error.toStdString());
}

void TfrmTreeLexem::DeleteRasdel()
{
    std::vector<TkivTreeNode *> nodes = SelectionFromTop();
    // In this mode a node with children is passed over, while selected leaves still go.
    if (FEditMode == emEditOnly)
        std::erase_if(nodes, [](const TkivTreeNode *node) { return node->Count() > 0; });
    if (nodes.empty())
        return;
    if (FEditMode == emEditAutoSave
        && (ShowMessageDlg("Удалить выделенные ветви из дерева?", mtConfirmation, {mbYes, mbCancel}) != mrYes
            || ShowMessageDlg("Восстановить удаленные ветви дерева будет невозможно!\r\nПродолжить?",
                              mtWarning, {mbYes, mbCancel})
                   != mrYes))
        return;
    // Checked after the questions, so that changes made while the user was thinking are noticed
    // too.
    CheckStored([&] { return CanStoreDeletion(nodes); });
    ChangeRows([&] {
        for (const TkivTreeNode *branch : nodes)
            for (const TkivTreeNode *node : BranchOf(*branch) | std::views::reverse) // children first
                if (FTable.FindRow(IDOf(node)))
                    FTable.DataSet->Delete();
    });
    {
        // The nodes go only after the rows have been deleted; if that throws, this block is not
        // reached.
        const QScopedValueRollback changing(FChanging, true);
        // Has to be asked while the deleted nodes still stand in their places.
        TkivTreeNode *next = FTree->FindNextToSelect();
        FTree->BeginUpdate();
        for (TkivTreeNode *node : nodes)
            node->Delete();
        FTree->EndUpdate();
        FTree->SetSelected(next);
    }
    SelectionChanged();
}

void TfrmTreeLexem::SortChildren(const std::vector<TkivTreeNode *> &parents)
{
    FTree->EndEdit(false);
    const auto compare = [](const TkivTreeNode &a, const TkivTreeNode &b) {
        return CompareRussian(a.Text(), b.Text());
    };
    ChangeRows([&] {
        for (TkivTreeNode *parent : parents) {
            if (parent)
                parent->CustomSort(compare);
            else
                FTree->CustomSort(compare);
            // Sorting moves only nodes; this stores the new order in the rows.
            RenumberChildren(parent);
        }
    });
    SelectionChanged();
}

void TfrmTreeLexem::RenumberChildren(const TkivTreeNode *parent)
{
    int number = 0;
    const TkivTreeNode *node = parent ? parent->getFirstChild() : FTree->GetFirstNode();
    // A row that is not found takes up no number, since false adds 0. If the second of three is
    // missing, the others get 0 and 1.
    for (; node; node = node->getNextSibling())
        number += SetRowValue(IDOf(node), FTable.NumberSortField, number);
}

bool TfrmTreeLexem::SetRowValue(int id, const QString &fieldName, int value)
{
    if (!FTable.FindRow(id))
        return false;
    TField &field = FTable.DataSet->FieldByName(fieldName);
    // Equal values are not posted again. A null field is written even if the value is 0, because
    // null is not a number yet.
    if (!field.IsNull() && field.AsInteger() == value)
        return true;
    FTable.DataSet->Edit();
    field.SetValue(value);
    FTable.DataSet->Post();
    return true;
}

void TfrmTreeLexem::CancelUpdates()
{
    FTree->EndEdit(true);
    FTable.DataSet->CancelUpdates();
    // The nodes still show the withdrawn changes, so the tree is filled again.
    Rebuild();
}

std::vector<TkivTreeNode *> TfrmTreeLexem::SelectionFromTop() const
{
    std::vector<TkivTreeNode *> nodes = FTree->GetSelections();
    std::ranges::sort(nodes, {}, &TkivTreeNode::Index); // they are siblings
    return nodes;
}

bool TfrmTreeLexem::CanMoveTo(const TkivTreeNode *target) const
{
    const auto &nodes = FTree->GetSelections();
    // The selected nodes are siblings, so the first one's parent speaks for them all. Roots have
    // the parent null, which also refuses moving them to the roots.
    if (nodes.empty() || nodes[0]->Parent() == target)
        return false;
    return !target || std::ranges::none_of(nodes, [target](const TkivTreeNode *node) {
        return node == target || target->HasAsParent(node);
    });
}

bool TfrmTreeLexem::CanReorderBefore(const TkivTreeNode *target) const
{
    const auto &nodes = FTree->GetSelections();
    return target && !nodes.empty() && nodes[0]->Parent() == target->Parent()
           && std::ranges::none_of(nodes, [target](const TkivTreeNode *node) {
                  // A node directly before the target is there already. In the order A, B, C, node
                  // A cannot go before B but can go before C.
                  return node == target || node->getNextSibling() == target;
              });
}

// Somebody at another workstation may have moved or deleted branches since the table was read.
void TfrmTreeLexem::CheckStored(const std::function<bool()> &isPossible)
{
    // Without write-through nothing is reread, and isPossible is not even called.
    if (!FTable.DataSet->IsWriteThrough())
        return;
    // The rows are fresh now while the nodes still show the old state; isPossible compares the
    // two.
    FTable.DataSet->Reload();
    if (isPossible())
        return;
    RebuildLater();
    throw std::runtime_error("Дерево изменено другим пользователем. Повторите действие.");
}

// A branch that came to lie below itself would be lost.
bool TfrmTreeLexem::CanStoreMove(const std::vector<TkivTreeNode *> &nodes, int targetID) const
{
    // Holds the moved IDs first, then those met on the way up from the target. Meeting one twice
    // means that the target lies below a moved node, or that the stored parents form a circle.
    // Moving 5 below 9, when 9 is now stored below 5, meets 5 again and is refused.
    std::unordered_set<int> path;
    for (const TkivTreeNode *node : nodes) {
        if (!FTable.FindRow(IDOf(node)))
            return false;
        path.insert(IDOf(node));
    }
    for (int id = targetID; id != 0;) {
        const bool exists = FTable.FindRow(id);
        // A missing target is refused, but a missing row further up merely ends the climb. For the
        // roots, ID 0, there is no climb.
        if (!path.insert(id).second || (!exists && id == targetID))
            return false;
        id = exists ? FTable.DataSet->FieldByName(FTable.ParentIDField).AsInteger() : 0;
    }
    return true;
}

// No other branch goes than the user has seen.
bool TfrmTreeLexem::CanStoreDeletion(const std::vector<TkivTreeNode *> &nodes) const
{
    // Maps each shown node to the parent it is shown under. A selected node may have been moved
    // elsewhere meanwhile, so its own parent is not compared.
    std::unordered_map<int, int> parents; // 0: any, of the nodes themselves
    for (const TkivTreeNode *branch : nodes)
        for (const TkivTreeNode *node : BranchOf(*branch))
            parents[IDOf(node)] = node == branch ? 0 : IDOf(node->Parent());
    const TField &idField = FTable.DataSet->FieldByName(FTable.IDField);
    const TField &parentField = FTable.DataSet->FieldByName(FTable.ParentIDField);
    std::size_t found = 0;
    bool isSame = true;
    FTable.DataSet->WithEachRecord([&] {
        const int parentID = parentField.AsInteger();
        const auto shown = parents.find(idField.AsInteger());
        if (shown == parents.end()) {
            // A row that the tree does not show but that lies below a shown node came from
            // somebody else, and its parent must not be deleted from under it.
            isSame = isSame && !parents.contains(parentID);
            return;
        }
        ++found;
        isSame = isSame && (shown->second == 0 || shown->second == parentID);
    });
    // Fewer rows found than nodes shown means that some have been deleted already.
    return isSame && found == parents.size();
}

void TfrmTreeLexem::MoveNodes(const std::function<void()> &changes)
{
    FTree->BeginUpdate();
    // A shared_ptr calls its deleter even for null, so EndUpdate follows at the end of the scope,
    // also when ChangeRows throws.
    const std::shared_ptr<void> update(nullptr, [this](void *) { FTree->EndUpdate(); });
    ChangeRows(changes);
}

void TfrmTreeLexem::MoveSelection(TkivTreeNode *target, bool toBegin)
{
    std::vector<TkivTreeNode *> nodes = SelectionFromTop();
    CheckStored([&] { return CanStoreMove(nodes, IDOf(target)); });
    MoveNodes([&] {
        for (const TkivTreeNode *node : nodes)
            SetRowValue(IDOf(node), FTable.ParentIDField, IDOf(target));
        // Each node added first lands before the previous one, so A and B are added as B, then A,
        // to end up as A, B.
        if (toBegin)
            std::ranges::reverse(nodes);
        for (TkivTreeNode *node : nodes)
            node->MoveTo(target, toBegin ? naAddFirst : naAddChild);
        // Only the new siblings are numbered. Those left behind keep their numbers, with gaps but
        // in the same order.
        RenumberChildren(target);
    });
    SelectionChanged();
}

void TfrmTreeLexem::ReorderSelection(TkivTreeNode *target)
{
    MoveNodes([&] {
        // Each node is put directly before the target, so going from top to bottom keeps their
        // order: A, then B before D gives A, B, D. The target must not be null.
        for (TkivTreeNode *node : SelectionFromTop())
            node->MoveTo(target, naInsert);
        RenumberChildren(target->Parent());
    });
    SelectionChanged();
}
