#pragma once

#include "foundation/controls/tree/tree_view.h"

#include <memory>

class TkivClientDataSet;

// A reference table that is shown as a tree: each row names its parent, 0 for none. The dataset
// is in the order of its IDs.
struct TLexemTable {
    TkivClientDataSet *DataSet = nullptr;
    QString IDField = "ID", ParentIDField = "PARENT_ID", TextField = "LEXEM_TEXT",
            NumberSortField = "NUMBERSORT";
    QString KodStatField = {}; // a code before the text; empty: none

    bool FindRow(int id) const;                  // makes it the current one
    QString NodeText() const;                    // of the current row
    void SetNodeText(const QString &text) const; // of the row in edit
};

// What a node knows of its row.
struct TLexemNodeData {
    int ID = 0;
    int Tag = 0; // the owner's

    static TLexemNodeData &Of(const TkivTreeNode &node) { return *node.Data<TLexemNodeData>(); }
};

// Fills the tree with the rows, each level by its sort numbers; equal ones stay in the order of the
// table or come in that of their texts. Rows without a parent in the table are roots, and so is
// the first of those that name each other in a circle.
void BuildLexemTree(TkivTreeView &tree, const TLexemTable &table, bool equalByText = false);
