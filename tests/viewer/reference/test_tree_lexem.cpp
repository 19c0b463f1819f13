/*
 * Drives the editor form of a reference tree the way a user would and compares what it shows with
 * what its table holds. The fixture fills a host database with six rows and opens the form on
 * them, and the tests act with the mouse, keys, actions and direct calls. Shown() is the text of
 * the form's tree, while Stored() builds a second tree from newly opened tables, so a change that
 * reached only one side makes them differ. Dialogs are answered by handlers armed before the step
 * that opens them. The last test builds a tree without the form, from rows whose parents are
 * missing or circular.
 */
#include "support/dialog_answers.h"
#include "support/host_database.h"
#include "support/input.h"
#include "viewer/module/reference_tables.h"
#include "viewer/reference/tree_lexem.h"

#include <QLabel>
#include <QLineEdit>

#include <gtest/gtest.h>

namespace {

// A tab for each level, a blank after each node.
std::string TextOf(const TkivTreeView &tree)
{
    QString text;
    for (const TkivTreeNode *node = tree.GetFirstNode(); node; node = node->GetNext())
        text += QString(node->Level(), '\t') + node->Text() + ' ';
    return text.toStdString();
}

// Arms one answer for the message that starts with this question. A message with another text is
// left alone and the answer is armed again, so answers to several questions can wait at once.
// Everything is captured by value because the handler runs after this call has returned.
void Answer(const QString &question, const char *button)
{
    WhenTold([=](QWidget &dialog) {
        if (dialog.findChild<QLabel *>("Message")->text().startsWith(question))
            Click(dialog, button);
        else
            Answer(question, button);
    });
}

// The implants of a host.
class TreeLexem : public testing::Test {
protected:
    // The columns are the id, the parent's id (0 for the root), the text, the place among its
    // siblings, and a null. These rows read as "A \ta1 \ta2 \t\tdeep B C ". The sequence restarts
    // at 100 so that ids drawn from it stay clear of 1 to 6.
    explicit TreeLexem(const char *rows = R"(
        insert into DGN_PROTEZ_KATALOG values (1, 0, 'A', 0, null);
        insert into DGN_PROTEZ_KATALOG values (2, 1, 'a1', 0, null);
        insert into DGN_PROTEZ_KATALOG values (3, 1, 'a2', 1, null);
        insert into DGN_PROTEZ_KATALOG values (4, 3, 'deep', 0, null);
        insert into DGN_PROTEZ_KATALOG values (5, 0, 'B', 1, null);
        insert into DGN_PROTEZ_KATALOG values (6, 0, 'C', 2, null);
        alter sequence GET_ID_DGN_PROTEZ_KATALOG restart with 100;)")
        : Host(rows), Tables(&Host.Connection), Frame(nullptr)
    {
        Frame.AutoGenerateIDField = false;
        // In this mode the tests find an edit in the database right after making it, with no
        // separate step to save.
        Frame.SetEditMode(emEditAutoSave);
        Frame.InitTreeView({&Tables.OpenProtezKatalog()}, "Каталог");
        // Drops on free space aim at y = 400, so the tree needs room below its last row.
        Frame.resize(400, 500);
        Frame.show();
        // The mouse helpers use the visible rectangles of nodes, and a node in a collapsed branch
        // has none.
        Tree.FullExpand();
    }

    std::string Shown() const { return TextOf(Tree); }
    // What the database has, read by another program and shown in another tree.
    std::string Stored()
    {
        TReferenceTables tables(&Host.Connection);
        TkivTreeView tree;
        BuildLexemTree(tree, {&tables.OpenProtezKatalog()});
        return TextOf(tree);
    }
    // The first node with exactly this text, or null. Tests use the null to check that a node is
    // gone; the mouse helpers need a node that exists.
    TkivTreeNode *Node(const QString &text) const
    {
        TkivTreeNode *node = Tree.GetFirstNode();
        while (node && node->Text() != text)
            node = node->GetNext();
        return node;
    }
    void Press(const char *button)
    {
        // Triggers every visible action whose text starts with the words given, and reports
        // nothing if there is none. The captions for a new branch and a new nested branch already
        // differ in their third word, so neither is a prefix of the other.
        for (QAction *action : Frame.findChildren<QAction *>()) {
            if (action->isVisible() && action->text().startsWith(button))
                action->trigger();
        }
    }
    void Type(const QString &text) // into the node that is being edited
    {
        ASSERT_TRUE(Tree.IsEditing());
        // An editor that has finished may remain a child until its deferred deletion, so the
        // newest one, the last in the list, gets the text.
        Tree.findChildren<QLineEdit *>().back()->setText(text);
        Tree.EndEdit(false);
    }
    void Drag(const QString &from, QPoint to, Qt::KeyboardModifiers keys = {})
    {
        QWidget &viewport = *Tree.viewport();
        SendMouse(viewport, QEvent::MouseButtonPress, Tree.visualItemRect(Node(from)).center(),
                  Qt::LeftButton, keys);
        SendMouse(viewport, QEvent::MouseMove, to, Qt::LeftButton, keys);
        SendMouse(viewport, QEvent::MouseButtonRelease, to, Qt::LeftButton, keys);
    }
    QPoint PlaceOf(const QString &node) const { return Tree.visualItemRect(Node(node)).center(); }

    // The order matters: the tables take the address of the connection, the form works on the
    // tables, and Tree refers into the form. Destruction runs the other way, so the form goes
    // first and the host last.
    THostDatabase Host;
    TReferenceTables Tables;
    TfrmTreeLexem Frame;
    TkivTreeView &Tree = Frame.trvLexem();
};

} // namespace

TEST_F(TreeLexem, MovesBranchesWithTheMouse)
{
    // An empty To stands for the free space below the rows.
    struct TCase {
        QStringList Selected;
        QString From, To;
        Qt::KeyboardModifiers Keys;
        const char *Result;
    };
    // Each case starts from the tree the previous one left. A plain drop on a node puts the branch
    // below it, and with Alt it goes in front of that node as a sibling. B alone could go below
    // deep, but A is selected with it and would land inside itself, so neither moves. On free
    // space a2 leaves B for the end of the root and brings deep along, while C, already in the
    // root, keeps its place.
    const TCase cases[] = {
        {{"A"}, "A", "deep", {}, "A \ta1 \ta2 \t\tdeep B C "}, // below itself
        {{"a1"}, "a1", "A", {}, "A \ta1 \ta2 \t\tdeep B C "},  // where it is
        {{"B", "A"}, "B", "deep", {}, "A \ta1 \ta2 \t\tdeep B C "},
        {{"a2"}, "a2", "B", {}, "A \ta1 B \ta2 \t\tdeep C "},
        {{"C"}, "C", "A", Qt::AltModifier, "C A \ta1 B \ta2 \t\tdeep "},
        {{"C"}, "C", "A", Qt::AltModifier, "C A \ta1 B \ta2 \t\tdeep "}, // it is there
        {{"C"}, "C", "", {}, "C A \ta1 B \ta2 \t\tdeep "},
        {{"a2"}, "a2", "", {}, "C A \ta1 B a2 \tdeep "},
    };
    for (const TCase &item : cases) {
        std::vector<TkivTreeNode *> nodes;
        for (const QString &text : item.Selected)
            nodes.push_back(Node(text));
        Tree.Select(nodes);
        Drag(item.From, item.To.isEmpty() ? QPoint(50, 400) : PlaceOf(item.To), item.Keys);
        EXPECT_EQ(Shown(), item.Result);
        EXPECT_EQ(Stored(), item.Result);
    }
    Tree.Select({Node("a1")});
    // Above the top edge of the viewport: the branch becomes the first of the root.
    Drag("a1", {50, -10});
    EXPECT_EQ(Stored(), "a1 C A B a2 \tdeep ");
}

TEST_F(TreeLexem, AddsRenamesSortsAndDeletes)
{
    Tree.Select({Node("a2")});
    // Ctrl+Insert makes a branch inside the selected one, which is why ель is later found beside
    // deep, below a2.
    PressKey(Tree, Qt::Key_Insert, Qt::ControlModifier);
    Type(QString(300, 'x'));
    EXPECT_EQ(Tree.Selected()->Text().size(), 255);
    Tree.Selected()->EditText();
    PressKey(Tree, Qt::Key_Insert); // belongs to the text
    Type("ель");
    Tree.Select({Node("C")});
    Press("Вставить новую ветвь");
    Type("Яма");
    Press("Вставить новую ветвь");
    Type("ёж");
    // Only the root is sorted. ёж comes before Яма although its code point is higher, so the order
    // is that of the alphabet without regard to case. Below a2, deep stays ahead of ель, although
    // Cyrillic goes first in the root.
    Press("Сортировка корня");
    EXPECT_EQ(Stored(), "ёж Яма A \ta1 \ta2 \t\tdeep \t\tель B C ");

    // Deleting asks two questions. In the first pass the second one is cancelled and nothing may
    // go, which the check for deep at the start of the next pass proves. In that pass both are
    // confirmed.
    for (const char *answer : {"Cancel", "Yes"}) {
        EXPECT_TRUE(Node("deep"));
        Tree.Select({Node("a2"), Node("a1")});
        Answer("Удалить", "Yes");
        Answer("Восстановить", answer);
        PressKey(Tree, Qt::Key_Delete, Qt::ControlModifier);
    }
    EXPECT_FALSE(Node("deep"));
    EXPECT_EQ(Shown(), Stored());
    // Nine rows less a1, a2, deep and ель leaves A, B, C, Яма and ёж. Rows below a deleted branch
    // must not stay behind.
    EXPECT_EQ(Host.RunSQL("select count(*) from DGN_PROTEZ_KATALOG;"), "5");

    Frame.SetEditMode(emEditOnly); // without questions, but no branches
    Frame.AddNewLexemList({"ветвь", " лист"});
    // A lost its children above and can go as a leaf, while ветвь still has лист below it and
    // stays.
    Tree.Select({Node("ветвь"), Node("A")});
    Press("Удалить ветвь");
    EXPECT_TRUE(Node("лист"));
    EXPECT_FALSE(Node("A"));
}

TEST_F(TreeLexem, ImportsIndentedLines)
{
    // One tab or one blank is one level: й is at level 1 and к, after two blanks, at level 2. И is
    // indented too but has nothing above it, so it goes into the root.
    Frame.AddNewLexemList({"\tИ", "\tй", "  к", "Л"});
    EXPECT_TRUE(Stored().ends_with("C И \tй \t\tк Л "));
    // н is two levels below М, with no parent between them. The import stops there: М, read before
    // the error, stays in the database, and О is not reached.
    EXPECT_THROW(Frame.AddNewLexemList({"М", "\t\tн", "О"}), std::runtime_error);
    EXPECT_TRUE(Stored().ends_with("Л М "));
    Frame.SetEditMode(emBrowse);
    Frame.AddNewLexemList({"П"});
    EXPECT_EQ(Shown(), Stored());
}

TEST_F(TreeLexem, KeepsUpWithAnotherWorkstation)
{
    // It has moved A below C: C below A would make a circle that nobody sees.
    Host.RunSQL("update DGN_PROTEZ_KATALOG set PARENT_ID = 6 where ID = 1;");
    Tree.Select({Node("C")});
    // The form still shows A in the root, so the circle can be noticed only from the rows in the
    // database.
    EXPECT_THROW(Frame.MoveSelection(Node("A"), false), std::runtime_error);
    // The form rereads its tree from the event loop, so the new places show only after this.
    QApplication::processEvents();
    EXPECT_EQ(Shown(), "B C \tA \t\ta1 \t\ta2 \t\t\tdeep ");

    Host.RunSQL("delete from DGN_PROTEZ_KATALOG where ID = 5;");
    Tree.Select({Node("B")});
    Node("B")->EditText();
    Tree.findChild<QLineEdit *>()->setText("gone");
    // The row to be renamed is gone, and the user is told so. The handler has to be armed before
    // EndEdit, since the dialog is answered from within.
    WhenAsked([](QWidget &dialog) { dialog.close(); });
    Tree.EndEdit(false);
    QApplication::processEvents();
    EXPECT_EQ(Shown(), "C \tA \t\ta1 \t\ta2 \t\t\tdeep ");

    // It has moved a2 out of A, which goes here without it, and put something below a1 instead.
    for (const char *change : {"update DGN_PROTEZ_KATALOG set PARENT_ID = 0 where ID = 3;",
                               "insert into DGN_PROTEZ_KATALOG values (50, 2, 'new', 0, null);",
                               "delete from DGN_PROTEZ_KATALOG where ID = 50;"}) {
        // Each pass starts with screen and database equal and then changes the rows below A behind
        // the form: one fewer, one more, one fewer again. Both questions are answered with Yes,
        // yet A must stay, because what the user agreed to delete is no longer what is there.
        Host.RunSQL(change);
        Tree.Select({Node("A")});
        Answer("Удалить", "Yes");
        Answer("Восстановить", "Yes");
        Press("Удалить ветвь");
        WhenAsked([](QWidget &dialog) { dialog.close(); });
        QApplication::processEvents();
        EXPECT_TRUE(Node("A")) << change;
        EXPECT_EQ(Shown(), Stored());
    }
    Host.RunSQL("delete from DGN_PROTEZ_KATALOG where ID = 1;");
    Tree.Select({Node("A")});
    Press("Вставить новую вложенную ветвь");
    WhenAsked([](QWidget &dialog) { dialog.close(); });
    QApplication::processEvents();
    // With the row of A gone, a1 names a parent that does not exist and is shown in the root
    // instead of being lost.
    EXPECT_EQ(Shown(), "a1 a2 \tdeep C ");
    Tree.Select({Node("C")});
    Press("Вставить новую ветвь");
    EXPECT_EQ(Shown(), Stored());
}

TEST(LexemTree, OpensWhateverParentsTheRowsName)
{
    // Rows 10, 11 and 12 form a circle: x is below y, y below z, and z below x. It is cut at x,
    // which moves to the root with z below it and y below z. Row 1 hangs on z from outside the
    // circle and stays there. Row 5 comes before its parent 7, and 9 names a parent that does not
    // exist. An id of 2000000000 still fits a signed 32-bit number.
    THostDatabase host(R"(
        insert into DGN_PROTEZ_KATALOG values (1, 12, 'below a circle', 0, null);
        insert into DGN_PROTEZ_KATALOG values (5, 7, 'child', 0, null);
        insert into DGN_PROTEZ_KATALOG values (7, 0, 'later parent', 1, null);
        insert into DGN_PROTEZ_KATALOG values (8, 8, 'own parent', 0, null);
        insert into DGN_PROTEZ_KATALOG values (9, 99, 'lost parent', 2, null);
        insert into DGN_PROTEZ_KATALOG values (10, 11, 'x', 3, null);
        insert into DGN_PROTEZ_KATALOG values (11, 12, 'y', 0, null);
        insert into DGN_PROTEZ_KATALOG values (12, 10, 'z', 0, null);
        insert into DGN_PROTEZ_KATALOG values (2000000000, 0, 'far', 4, null);)");
    TReferenceTables tables(&host.Connection);
    TkivTreeView tree;
    BuildLexemTree(tree, {&tables.OpenProtezKatalog()});
    EXPECT_EQ(TextOf(tree), "own parent later parent 	child lost parent x 	z 		below a "
                            "circle 		y far ");
    // Building the tree also repairs the table: a row that was its own parent is stored as a root
    // row.
    EXPECT_EQ(host.RunSQL("select PARENT_ID from DGN_PROTEZ_KATALOG where ID = 8;"), "0");
}
