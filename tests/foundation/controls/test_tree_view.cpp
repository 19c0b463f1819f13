/*
 * Exercises the tree view through its text form: a test loads indented lines, acts on nodes by
 * mouse, keyboard or calls, and compares the saved text or the order of the selection. The fixture
 * shows the tree and logs the nodes reported by OnSelectNode. Nodes are addressed by their index
 * in top-to-bottom order, children included, so moves and deletions shift the indexes while node
 * pointers go on naming the same nodes.
 */
#include "support/errors.h"
#include "support/input.h"

#include "foundation/controls/tree/tree_view.h"
#include "platform/files/byte_stream.h"
#include "platform/text/code_page.h"

#include <QLineEdit>

#include <gtest/gtest.h>

namespace {

class TreeView : public testing::Test {
protected:
    TreeView()
    {
        Tree.resize(300, 300);
        Tree.show();
        Tree.OnSelectNode = [this](TkivTreeNode *node) { Log += node->Text(); };
    }

    // Expands the whole tree after loading, so that Click finds a visible rectangle for nested
    // nodes too.
    void Load(const std::string &text)
    {
        TViewStream stream({reinterpret_cast<const std::uint8_t *>(text.data()), text.size()});
        Tree.LoadFromStream(stream);
        Tree.FullExpand();
    }

    static std::string Saved(const TkivTreeView &tree)
    {
        TMemoryStream stream;
        tree.SaveToStream(stream);
        return {stream.Bytes().begin(), stream.Bytes().end()};
    }

    void Click(int node, Qt::KeyboardModifiers modifiers = {})
    {
        ClickMouse(*Tree.viewport(), Tree.visualItemRect(Tree.GetNode(node)).center(), Qt::LeftButton,
                   modifiers);
    }

    // Every member must also look selected, and no other node.
    QString Selection()
    {
        // Collects the members in selection order, the main node first. The check looks up texts,
        // not nodes, so a test that calls this needs node texts that are distinct and not part of
        // one another.
        QString texts;
        for (const TkivTreeNode *node : Tree.GetSelections())
            texts += node->Text();
        for (const TkivTreeNode *node = Tree.GetFirstNode(); node; node = node->GetNext())
            EXPECT_EQ(node->Selected(), texts.contains(node->Text()));
        return texts;
    }

    TkivTreeView Tree;
    QString Log;
};

const char Letters[] = "A\r\nB\r\nC\r\nD\r\nE\r\n";

} // namespace

TEST_F(TreeView, ClicksAndKeysSelect)
{
    Tree.SetMultiSelect(true);
    Tree.SetMultiSelectStyle(msControlSelect | msShiftSelect);
    Load(Letters);
    // Plain clicks add here, and a click on a selected node takes it out: A, BA, CBA, then CA
    // after the second click on B.
    for (const int node : {0, 1, 2, 1})
        Click(node);
    EXPECT_EQ(Selection(), "CA");
    Click(1); // holds the current place, though it is not selected
    EXPECT_EQ(Selection(), "BCA");
    // The click that removed B reported nothing, so five clicks give four letters.
    EXPECT_EQ(Log, "ABCB");
    // The place is B, so Up goes to A. It is already selected, so the others stay and A just moves
    // to the front.
    PressKey(Tree, Qt::Key_Up);
    EXPECT_EQ(Selection(), "ABC") << "a selected node comes to the front";
    // E was not selected, so going there replaces the whole selection.
    PressKey(Tree, Qt::Key_End);
    EXPECT_EQ(Selection(), "E");
    PressKey(Tree, Qt::Key_Up, Qt::ShiftModifier);
    PressKey(Tree, Qt::Key_Up, Qt::ShiftModifier);
    EXPECT_EQ(Selection(), "CDE");

    // From here a plain click replaces the selection and Ctrl adds to it. Shift takes the range
    // from the last clicked node D up to B, which drops A.
    Tree.ClicksAdd = false;
    Click(0);
    EXPECT_EQ(Selection(), "A");
    Click(3, Qt::ControlModifier);
    EXPECT_EQ(Selection(), "DA");
    Click(1, Qt::ShiftModifier);
    EXPECT_EQ(Selection(), "BCD");
    // Leaving multi-select mode keeps just the front node.
    Tree.SetMultiSelect(false);
    EXPECT_EQ(Selection(), "B");
}

TEST_F(TreeView, AFocusAfterTheFirstClickKeepsIt)
{
    Tree.SetMultiSelect(true);
    Load(Letters);
    // The first focus clears a selection set by the program. A click that comes before that focus
    // has to survive it, since the user made that choice.
    Tree.SetSelected(Tree.GetNode(3));
    Click(0);
    QFocusEvent focus(QEvent::FocusIn);
    QApplication::sendEvent(&Tree, &focus);
    EXPECT_EQ(Selection(), "A");
}

TEST_F(TreeView, SelectionByTheProgram)
{
    Load("A\n\tB\n\tC\nD\n");
    EXPECT_EQ(ErrorOf([&] { Tree.Subselect(Tree.GetNode(1)); }),
              "Multiselect mode must be on for this feature");
    Tree.SetMultiSelect(true);
    TkivTreeNode *a = Tree.GetNode(0), *b = Tree.GetNode(1), *c = Tree.GetNode(2), *d = Tree.GetNode(3);
    Tree.Select({c, b});
    EXPECT_EQ(Selection(), "CB");
    EXPECT_EQ(Log, "CBCB");
    // Both children of A are selected, so the next candidate is their parent.
    EXPECT_EQ(Tree.FindNextToSelect(), a);
    // Subselect adds a node without making it the main one: D goes in behind C.
    Tree.Subselect(d);
    EXPECT_EQ(Selection(), "CDB");
    // The new style applies at once: D is no sibling of the main node C and drops out.
    Tree.SetMultiSelectStyle(msControlSelect | msSiblingOnly);
    EXPECT_EQ(Selection(), "CB");
    b->Delete();
    EXPECT_EQ(Selection(), "C");

    Tree.setFocus();
    QFocusEvent focus(QEvent::FocusIn);
    QApplication::sendEvent(&Tree, &focus);
    EXPECT_EQ(Selection(), "") << "the first focus clears it";
    // Clearing happens on the first focus alone, so this selection lasts through the next one.
    Tree.SetSelected(d);
    QApplication::sendEvent(&Tree, &focus);
    EXPECT_EQ(Selection(), "D");
}

TEST_F(TreeView, ChangesAndDeletionsAreTold)
{
    Load("A\n\tB\n\t\tC\nD\nE\n");
    QString log;
    // One log takes both kinds of event: capitals for a change of selection, small letters for a
    // deletion. That makes their order visible.
    Tree.OnChange = [&](const TkivTreeNode *node) { log += node ? node->Text() : "-"; };
    Tree.OnDeletion = [&](const TkivTreeNode *node) { log += node->Text().toLower(); };
    Tree.OnChanging = [&](const TkivTreeNode *node) { return node->Text() != "D"; };
    Click(0);
    // OnChanging refuses D, so A stays selected and no change is logged.
    Click(3);
    EXPECT_EQ(Tree.Selected()->Text(), "A");
    EXPECT_EQ(log, "A");
    Tree.GetNode(0)->Delete();
    // The parent is reported before its children, then the selection falls to D. The refusal in
    // OnChanging doesn't apply to this forced move.
    EXPECT_EQ(log, "AabcD");
    EXPECT_EQ(Selection(), "D");
    Tree.Clear();
    // Clear reports the deletions of D and E but no change of selection.
    EXPECT_EQ(log, "AabcDde");
    EXPECT_EQ(Tree.SelectionCount(), 0);
}

TEST_F(TreeView, TextFormKeepsItsBytes)
{
    // Converted to code page bytes, with a blank at the end of one line that has to survive.
    const std::string text = ToAnsi(u"Лёгкие\r\n\tправое\r\n\t\tдоля 1 \r\n\tлевое\r\nСердце\r\n");
    Load(text);
    EXPECT_EQ(Saved(Tree), text);
}

TEST_F(TreeView, TextFormLevels)
{
    Load("\t\tx\n b\n  c\nd"); // the first line is a root, whatever its level
    // One leading tab or space counts as one level, and saving writes tabs and CRLF whatever was
    // read.
    EXPECT_EQ(Saved(Tree), "x\r\n\tb\r\n\t\tc\r\nd\r\n");
    EXPECT_EQ(ErrorOf([&] { Load("a\n\t\tb"); }), "Invalid level (2) for item \"b\"");
    // The lines before the faulty one stay loaded.
    EXPECT_EQ(Saved(Tree), "a\r\n");
    EXPECT_EQ(Tree.AddLine("\tb"), 1);
    EXPECT_EQ(Tree.AddLine("c"), 2);
    EXPECT_EQ(ErrorOf([&] { Tree.AddLine("\t\td"); }), "Invalid item level assignment");
    EXPECT_EQ(Tree.GetLine(1), "\tb");
    Load("");
    EXPECT_EQ(Saved(Tree), "");
    EXPECT_EQ(ErrorOf([&] { Tree.GetNode(0); }), "Invalid index");
}

TEST_F(TreeView, PackedForm)
{
    Load("A\n\tB\n\t\tC\n\tD\nE\n");
    Tree.GetNode(1)->ImageIndex = 7;
    Tree.GetNode(2)->SetText(QString(300, u'Я'));
    TMemoryStream stream;
    Tree.WriteNodes(stream);
    // Four leading bytes, then for each of the five nodes a 4-byte size and 25 fixed bytes, then
    // the texts: four of one byte and one cut from 300 to 255. That makes 408.
    EXPECT_EQ(stream.Size(), 4 + 5 * (4 + 25) + 4 + 255);
    TkivTreeView copy;
    stream.SetPosition(0);
    copy.ReadNodes(stream);
    // Shortens the original to what the packed form can hold, so the two trees can be compared.
    Tree.GetNode(2)->SetText(QString(255, u'Я'));
    EXPECT_EQ(Saved(copy), Saved(Tree));
    EXPECT_EQ(copy.GetNode(1)->ImageIndex, 7);

    std::vector<std::uint8_t> bytes = stream.Bytes();
    // The right size for A is 26: 25 fixed bytes and one letter. 24 can't even hold the fixed
    // part.
    bytes[4] = 24; // the size of the first node
    TMemoryStream damaged(bytes);
    EXPECT_NE(ErrorOf([&] { copy.ReadNodes(damaged); }), "");
    // The first node ends at byte 34, so 40 bytes leave the second with its size and two bytes of
    // data. The first size is put right again, so that the cut is what fails.
    bytes.resize(40);
    bytes[4] = 26;
    TMemoryStream cut(bytes);
    EXPECT_NE(ErrorOf([&] { copy.ReadNodes(cut); }), "");
}

TEST_F(TreeView, MovingKeepsWhatIsBelow)
{
    Load("A\n\tB\n\t\tC\n\t\tD\nE\n\tF\n");
    TkivTreeNode *a = Tree.GetNode(0), *b = Tree.GetNode(1), *e = Tree.GetNode(4), *f = Tree.GetNode(5);
    // Closes E, to show that it opens when the selected node B moves into it.
    e->Collapse(false);
    b->SetSelected(true);
    // A node can't go under its own descendant; the call changes nothing.
    a->MoveTo(b, naAddChild); // below itself
    EXPECT_EQ(Saved(Tree), "A\r\n\tB\r\n\t\tC\r\n\t\tD\r\nE\r\n\tF\r\n");
    b->MoveTo(f, naInsert);
    EXPECT_EQ(Saved(Tree), "A\r\nE\r\n\tB\r\n\t\tC\r\n\t\tD\r\n\tF\r\n");
    EXPECT_TRUE(b->Expanded() && e->Expanded());
    EXPECT_EQ(Selection(), "B");
    EXPECT_EQ(Tree.Selected(), b);

    // Compares the other way round for descending order. The last argument extends the sort to
    // deeper levels, hence D before C.
    e->CustomSort([](const TkivTreeNode &x, const TkivTreeNode &y) { return y.Text().compare(x.Text()); },
                  true);
    EXPECT_EQ(Saved(Tree), "A\r\nE\r\n\tF\r\n\tB\r\n\t\tD\r\n\t\tC\r\n");
    Tree.SetSortType(stText);
    // With sorting by text switched on, a new text moves the node at once: Z goes behind E.
    a->SetText("Z");
    EXPECT_EQ(Saved(Tree), "E\r\n\tB\r\n\t\tC\r\n\t\tD\r\n\tF\r\nZ\r\n");
    TkivTreeView copy;
    copy.Assign(Tree);
    EXPECT_EQ(Saved(copy), Saved(Tree));
}

TEST_F(TreeView, EditsInPlace)
{
    Load("A\nB\n");
    const auto editor = [&] { return Tree.viewport()->findChild<QLineEdit *>(); };
    Tree.OnEditing = [](const TkivTreeNode *node) { return node->Text() != "A"; };
    Tree.OnEdited = [](TkivTreeNode *, QString &text) { text = text.trimmed(); };
    EXPECT_FALSE(Tree.GetNode(0)->EditText());
    TkivTreeNode *b = Tree.GetNode(1);
    for (const bool cancel : {true, false}) {
        Tree.SetSelected(b);
        ASSERT_TRUE(b->EditText());
        editor()->setText(" Новая ");
        // Cancelling keeps the old text; otherwise OnEdited trims the new one before it is stored.
        b->EndEdit(cancel);
        EXPECT_FALSE(Tree.IsEditing());
        EXPECT_EQ(b->Text(), cancel ? "B" : "Новая");
        // The closed editor is deleted later by an event. Unless that runs now, the next round
        // could find the old editor instead of the new one.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }
    Tree.SetReadOnly(true);
    PressKey(Tree, Qt::Key_F2);
    EXPECT_FALSE(Tree.IsEditing());
}

TEST_F(TreeView, ExpandingCanBeRefused)
{
    Load("A\n\tB\n");
    TkivTreeNode *a = Tree.GetNode(0);
    QString log;
    // Each request adds a question mark, and two in a row mean refusal. The first collapse gives
    // ?c and the key then ?c?c, so both are allowed.
    Tree.OnCollapsing = [&](TkivTreeNode *) { return !(log += '?').contains("??"); };
    Tree.OnCollapsed = [&](TkivTreeNode *) { log += 'c'; };
    a->Collapse(false);
    a->Expand(false);
    Tree.SetSelected(a);
    PressKey(Tree, Qt::Key_Left);
    EXPECT_FALSE(a->Expanded());
    a->Expand(false);
    // With one mark already in the log, the next request makes two and is refused, so no c
    // follows.
    log = "?";
    PressKey(Tree, Qt::Key_Left);
    EXPECT_TRUE(a->Expanded());
    EXPECT_EQ(log, "??");
}
