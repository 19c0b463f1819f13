/*
 * Opens edit frames for nodes of the host's reference tree and checks what reaches the host's
 * database. The kind of the node decides which table is shown, and a department found among its
 * ancestors limits the lexemes to its own rows. Typing goes through the grid's editor, and
 * destroying the frame stores what is still being typed.
 */
#include "support/input.h"
#include "support/test_host.h"
#include "viewer/module/data_module.h"
#include "viewer/reference/reference_editor.h"
#include "viewer/reference/reference_grid.h"

#include <QLineEdit>
#include <QPointer>
#include <QTest>
#include <QTreeWidgetItem>

#include <gtest/gtest.h>

namespace {

constexpr int Department = 7;

// The kind of a node stands in its second column, its ID in the third.
class TReference : public IReference {
public:
    std::int32_t GetNodeID(const QTreeWidgetItem *node) override { return node->text(2).toInt(); }
    std::uint8_t GetNodeKind(const QTreeWidgetItem *node) override
    {
        return static_cast<std::uint8_t>(node->text(1).toInt());
    }
};

class ReferenceEditor : public testing::Test {
protected:
    ReferenceEditor() { Editor.SetReference(std::make_shared<TReference>()); }

    // Null when the editor does not serve the kind. Tests keep the frame in a unique_ptr: deleted
    // before Parent, it leaves its parent's list of children and is not deleted twice.
    QWidget *Open(int kind)
    {
        Node.setText(1, QString::number(kind));
        return Editor.CreateEditFrame(&Node, &Parent);
    }

    // Rows 1 and 2 are markers of department 7, out of alphabetical order; row 3 is a marker of
    // department 8 and row 4 belongs to another group. Group 47 has no rows, and the sequence
    // starts at 100 to stay clear of these IDs.
    const std::shared_ptr<TTestHost> Host = std::make_shared<TTestHost>(R"(
        insert into DGN_LEX_IMG values (1, 7, 48, 'б', 0, null, null, null, null, null);
        insert into DGN_LEX_IMG values (2, 7, 48, 'а', 0, null, null, null, null, null);
        insert into DGN_LEX_IMG values (3, 8, 48, 'чужой', 0, null, null, null, null, null);
        insert into DGN_LEX_IMG values (4, 7, 43, 'легкие', 0, 1500, -600, null, null, null);
        insert into DICOM_SERVERS values (1, 'PACS', 'Архив', 'pacs', 104, 0);
        alter sequence GET_ID_DGN_LEX_IMG restart with 100;)");
    TdtmAnalisIMG DataModule{Host};
    TReferenceEditor Editor{DataModule};
    QTreeWidgetItem DepartmentNode{{"", "1", QString::number(Department)}};
    // A node without kind or ID stands between this one and the department, so looking at the
    // direct parent is not enough. Items own their children, and DepartmentNode frees both.
    QTreeWidgetItem &Node = *new QTreeWidgetItem(new QTreeWidgetItem(&DepartmentNode));
    QWidget Parent;
};

} // namespace

TEST_F(ReferenceEditor, ShowsADepartmentsOwnRowsInAnyOrder)
{
    const std::unique_ptr<QWidget> frame(Open(lgMarkers | 0x80)); // the highest bit is the host's
    auto &grid = *frame->findChild<ThxDBGrid *>();
    TkivClientDataSet &table = *grid.DataSet();
    EXPECT_EQ(table.RecordCount(), 2);
    // Sorting by a title must not lose the restriction to the department; with the row of
    // department 8 there would be 3.
    grid.TitleClick(0, false);
    EXPECT_EQ(table.RecordCount(), 2);
    table.First();
    EXPECT_EQ(table.FieldByName("LEXEM_TEXT").AsString(), "а");
    table.Append();
    table.FieldByName("LEXEM_TEXT").SetValue("новый");
    table.Post();
    // Neither column was filled in above: a new row takes its department and group from the node.
    EXPECT_EQ(Host->Database.RunSQL(
                  "select STUDY_OTDEL_ID || ' ' || LEXEM_GROUP from DGN_LEX_IMG where LEXEM_TEXT = 'новый';"),
              "7 48");
}

TEST_F(ReferenceEditor, StoresTheFirstRowOfATableThatIsHalfTypedWhenItCloses)
{
    std::unique_ptr<QWidget> frame(Open(lgEtalons));
    Parent.show();
    TypeText(*frame->findChild<ThxDBGrid *>(), "Ш");
    frame->findChild<QLineEdit *>()->setText("Шарик");
    // The editor is still open and nothing has been posted, so closing the frame has to store the
    // row.
    frame.reset();
    EXPECT_EQ(Host->Database.RunSQL("select LEXEM_TEXT from DGN_LEX_IMG where LEXEM_GROUP = 47;"), "Шарик");
}

TEST_F(ReferenceEditor, GoesOnWithWhatIsTypedWhenTheHostHasTheTablesReadAnew)
{
    std::unique_ptr<QWidget> frame(Open(50));
    Parent.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&Parent));
    TypeText(*frame, "Н");
    // A QPointer becomes null when its widget is deleted, which shows whether reading the tables
    // anew has cost the user the open editor.
    const QPointer editor = frame->findChild<QLineEdit *>();
    editor->setText("Новый");
    DataModule.ReferenceTables().CloseDataSets();
    ASSERT_TRUE(editor && editor->isVisible());
    frame.reset();
    EXPECT_EQ(Host->Database.RunSQL("select DESCRIPTION from DICOM_SERVERS;"), "Новый");
}

TEST_F(ReferenceEditor, LeavesOtherNodesToTheHost)
{
    EXPECT_FALSE(Open(1));
    // The kind is served, but no department stands above the node to say whose rows to show.
    QTreeWidgetItem alone({"", QString::number(lgMarkers), ""});
    EXPECT_FALSE(Editor.CreateEditFrame(&alone, &Parent));
    Editor.ClearReference();
    EXPECT_FALSE(Open(50));
}
