/*
 * Turns the rows of a reference dataset into tree nodes and converts between a node's text and the
 * code and text fields behind it. Building first copies the rows into memory, so that repairing
 * roots in the dataset and sorting cannot disturb the reading. Parent IDs then become positions in
 * that copy, circles are cut so that each row hangs below some root, and the levels are added from
 * the roots downwards.
 */
#include "viewer/reference/lexem_table.h"

#include "database/client_dataset.h"
#include "platform/text/russian_order.h"

#include <algorithm>
#include <unordered_map>

namespace {

// SetNodeText() skips exactly these two characters, so a change of length has to be made there
// too.
constexpr char CodeEnd[] = ". ";

struct TRow {
    int ID, ParentID, NumberSort;
    QString Text;
    // Positions in the vector of rows, not IDs.
    std::vector<std::size_t> Children = {};
};

std::vector<TRow> ReadRows(const TLexemTable &table)
{
    TkivClientDataSet &dataSet = *table.DataSet;
    const auto number = [&dataSet](const QString &name) { return dataSet.FieldByName(name).AsInteger(); };
    std::vector<TRow> rows;
    for (int recNo = 1; recNo <= dataSet.RecordCount(); ++recNo) {
        dataSet.WithRecord(recNo, [&] {
            rows.push_back({number(table.IDField), number(table.ParentIDField), number(table.NumberSortField),
                            table.NodeText()});
        });
    }
    return rows;
}

// Older programs stored roots like this.
void StoreOwnParentsAsRoots(const TLexemTable &table, std::vector<TRow> &rows)
{
    // Finding and editing a row moves the dataset, so the current row is bookmarked before each
    // repair and restored after it. The copy in memory is changed even when the row is not found,
    // so the tree shows it as a root anyway.
    TkivClientDataSet &dataSet = *table.DataSet;
    const TControlsDisabler frozen(dataSet);
    for (TRow &row : rows) {
        // A row with ID 0 that names itself already has the parent value of a root.
        if (row.ParentID != row.ID || row.ID == 0)
            continue;
        row.ParentID = 0;
        const TkivClientDataSet::TBookmark current = dataSet.Bookmark();
        if (table.FindRow(row.ID)) {
            dataSet.Edit();
            dataSet.FieldByName(table.ParentIDField).SetValue(0);
            dataSet.Post();
        }
        dataSet.GotoBookmark(current);
    }
}

class TParents {
public:
    explicit TParents(const std::vector<TRow> &rows) : FParents(rows.size(), None)
    {
        std::unordered_map<int, std::size_t> places;
        // With duplicate IDs emplace() keeps the first row, and that one gets the children.
        for (std::size_t i = 0; i < rows.size(); ++i)
            places.emplace(rows[i].ID, i);
        for (std::size_t i = 0; i < rows.size(); ++i) {
            const auto parent = places.find(rows[i].ParentID);
            // A parent of 0, an unknown parent or the row itself leaves None, which makes the row
            // a root.
            if (rows[i].ParentID != 0 && parent != places.end() && parent->second != i)
                FParents[i] = parent->second;
        }
        OpenCircles();
    }

    static constexpr auto None = static_cast<std::size_t>(-1);
    std::size_t operator[](std::size_t row) const { return FParents[row]; }

private:
    void OpenCircles()
    {
        // Each row is marked with the start from which it was first reached, so the walks together
        // pass each row once. Meeting a mark of the present start means a circle; a mark of an
        // earlier one means that the rest is already dealt with. With the parents 0→1, 1→2 and
        // 2→1, the walk from 0 returns to row 1; the circle is 1 and 2, so row 1 becomes a root
        // and 0 and 2 its children.
        std::vector<std::size_t> seenFrom(FParents.size(), None);
        for (std::size_t start = 0; start < FParents.size(); ++start) {
            std::size_t row = start;
            for (; row != None && seenFrom[row] == None; row = FParents[row])
                seenFrom[row] = start;
            if (row == None || seenFrom[row] != start)
                continue;
            std::size_t first = row;
            for (std::size_t next = FParents[row]; next != row; next = FParents[next])
                first = std::min(first, next);
            FParents[first] = None;
        }
    }

    std::vector<std::size_t> FParents;
};

} // namespace

bool TLexemTable::FindRow(int id) const
{
    return DataSet->FindKey({id});
}

QString TLexemTable::NodeText() const
{
    const QString text = DataSet->FieldByName(TextField).AsString();
    const QString code = KodStatField.isEmpty() ? QString() : DataSet->FieldByName(KodStatField).AsString();
    return code.trimmed().isEmpty() ? text : code + CodeEnd + text;
}

void TLexemTable::SetNodeText(const QString &text) const
{
    // The text is split at the first separator: "12. Crown" stores the code "12" and the text
    // "Crown". Without a separator the code is emptied and the whole text is kept.
    const qsizetype codeEnd = KodStatField.isEmpty() ? -1 : text.indexOf(CodeEnd);
    if (!KodStatField.isEmpty())
        DataSet->FieldByName(KodStatField).SetValue(text.left(std::max<qsizetype>(codeEnd, 0)));
    DataSet->FieldByName(TextField).SetValue(codeEnd < 0 ? text : text.mid(codeEnd + 2));
}

void BuildLexemTree(TkivTreeView &tree, const TLexemTable &table, bool equalByText)
{
    tree.Clear();
    if (!table.DataSet->Active())
        return;
    std::vector<TRow> rows = ReadRows(table);
    StoreOwnParentsAsRoots(table, rows);
    const TParents parents(rows);
    std::vector<std::size_t> roots;
    for (std::size_t i = 0; i < rows.size(); ++i)
        (parents[i] == TParents::None ? roots : rows[parents[i]].Children).push_back(i);

    struct TLevel {
        TkivTreeNode *Parent;
        std::vector<std::size_t> Rows;
    };
    // A stack instead of recursion, so deep tables cannot exhaust the call stack. A level is
    // pushed only after its parent node exists.
    std::vector<TLevel> levels{{nullptr, std::move(roots)}};
    tree.BeginUpdate();
    while (!levels.empty()) {
        TLevel level = std::move(levels.back());
        levels.pop_back();
        // A stable sort keeps the table's order for rows that compare equal.
        std::ranges::stable_sort(level.Rows, [&](std::size_t a, std::size_t b) {
            if (rows[a].NumberSort != rows[b].NumberSort)
                return rows[a].NumberSort < rows[b].NumberSort;
            return equalByText && CompareRussian(rows[a].Text, rows[b].Text) < 0;
        });
        for (const std::size_t i : level.Rows) {
            auto data = std::make_shared<TLexemNodeData>(rows[i].ID);
            TkivTreeNode *node = tree.AddChild(level.Parent, rows[i].Text, std::move(data));
            if (!rows[i].Children.empty())
                levels.push_back({node, std::move(rows[i].Children)});
        }
    }
    tree.EndUpdate();
}
