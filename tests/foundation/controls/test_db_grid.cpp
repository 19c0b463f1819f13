#include "support/dialog_answers.h"
#include "support/input.h"

#include "foundation/controls/grid/db_grid.h"
#include "foundation/controls/grid/select_grid_columns.h"

#include <QHeaderView>
#include <QLineEdit>
#include <QListWidget>
#include <QScrollBar>
#include <QTemporaryDir>

#include <gtest/gtest.h>

namespace {

class DBGrid : public testing::Test {
protected:
    DBGrid()
    {
        Table.SetFieldDefs(
            {{"ID", ftInteger}, {"NAME", ftString, 40}, {"DONE", ftString, 5}, {"NOTE", ftMemo}});
        Table.CreateDataSet();
        for (const char *name : {"Петров", "Иванов", "Сидоров", "Иванов"})
            AddRow(name);
        Table.MergeChangeLog();
        Table.First();
        Grid.SetDataSet(&Table);
        Grid.resize(500, 200);
        Grid.show();
        Grid.setFocus();
    }

    void AddRow(const QString &name)
    {
        Table.Append();
        Table.FieldByName("ID").SetValue(Table.RecordCount());
        Table.FieldByName("NAME").SetValue(name);
        Table.Post();
    }

    // As the dataset gives them, and what the grid shows.
    QString Order()
    {
        QString ids, shown;
        for (int i = 1; i <= Table.RecordCount(); ++i) {
            Table.WithRecord(i, [&] { ids += Table.FieldByName("ID").AsString(); });
            shown += Grid.model()->index(i - 1, 0).data().toString();
        }
        EXPECT_EQ(ids, shown);
        return ids;
    }

    QPoint CellPos(int row, int column) { return Grid.visualRect(Grid.model()->index(row, column)).center(); }
    void Click(int row, int column, Qt::KeyboardModifiers modifiers = {})
    {
        ClickMouse(*Grid.viewport(), CellPos(row, column), Qt::LeftButton, modifiers);
    }
    void ClickTitle(int column)
    {
        QHeaderView &header = *Grid.horizontalHeader();
        ClickMouse(*header.viewport(), {header.sectionViewportPosition(column) + 20, 5});
    }

    TkivClientDataSet Table{"T"};
    ThxDBGrid Grid;
};

QString Layout(const ThxDBGrid &grid)
{
    QString text;
    for (const TGridColumn &column : grid.Columns())
        text += column.FieldName + (column.Visible ? QString::number(column.Width) : "-") + ' ';
    return text.trimmed();
}

} // namespace

TEST_F(DBGrid, TitleClicksSortTheDatasetItself)
{
    for (const char *order : {"2413", "3124", "1234", "2413"}) {
        ClickTitle(1);
        EXPECT_EQ(Order(), order);
    }
    Grid.TitleClick(0, true);
    Grid.TitleClick(0, true);
    EXPECT_EQ(Order(), "4213");
    EXPECT_EQ(Grid.SortFields(), (TSortFields{{"NAME", true}, {"ID", false}}));
    Grid.TitleClick(1, true);
    EXPECT_EQ(Order(), "3142");

    Grid.SetSortFields({{"note", true}, {"id", true}}); // a memo has no order
    EXPECT_EQ(Grid.SortFields(), (TSortFields{{"ID", true}}));
    EXPECT_ANY_THROW(Grid.SetSortFields({{"NONE", true}}));
    Table.SetIndexFieldNames("NAME");
    EXPECT_TRUE(Grid.SortFields().empty()) << "the arrows must not tell of an older order";

    Grid.SortEnabled = false;
    ClickTitle(0);
    EXPECT_EQ(Order(), "2413");
}

TEST_F(DBGrid, OutlivesItsDataset)
{
    {
        TkivClientDataSet other;
        other.AddField({"ID", ftInteger});
        other.CreateDataSet();
        other.Append();
        other.FieldByName("ID").SetValue(7);
        other.Post();
        Grid.SetDataSet(&other);
        EXPECT_EQ(Grid.model()->index(0, 0).data(), "7");
        Grid.edit(Grid.model()->index(0, 0));
    }
    EXPECT_FALSE(Grid.DataSet());
    EXPECT_EQ(Grid.model()->rowCount(), 0);
    Grid.grab();
}

TEST_F(DBGrid, CurrentRowIsTheDatasets)
{
    Click(2, 1);
    EXPECT_EQ(Table.RecNo(), 3);
    PressKey(Grid, Qt::Key_Up);
    EXPECT_EQ(Table.RecNo(), 2);
    Table.Last();
    EXPECT_EQ(Grid.currentIndex().row(), 3);
    Table.Delete();
    EXPECT_EQ(Grid.currentIndex().row(), 2);
    EXPECT_EQ(Grid.model()->rowCount(), 3);
    Table.Close();
    EXPECT_EQ(Grid.model()->rowCount(), 0);
    PressKey(Grid, Qt::Key_Down);
}

TEST_F(DBGrid, ScrollingMovesTheCurrentRow)
{
    for (int i = 0; i < 996; ++i)
        AddRow("x");
    Table.First();
    QScrollBar &bar = *Grid.verticalScrollBar();
    const struct {
        int Position, First, Last;
    } cases[] = {{bar.maximum(), 1000, 1000}, {bar.maximum() / 2, 480, 520}, {0, 1, 1}};
    for (const auto &c : cases) {
        bar.setSliderPosition(c.Position);
        EXPECT_GE(Table.RecNo(), c.First);
        EXPECT_LE(Table.RecNo(), c.Last);
        EXPECT_EQ(bar.value(), c.Position);
        EXPECT_TRUE(Grid.viewport()->rect().intersects(Grid.visualRect(Grid.currentIndex())));
    }
    const auto wheel = [&](int delta, Qt::KeyboardModifiers modifiers) {
        QWheelEvent event({5, 5}, {5, 5}, {}, {0, delta}, Qt::NoButton, modifiers, Qt::NoScrollPhase, false);
        QApplication::sendEvent(Grid.viewport(), &event);
        return Table.RecNo();
    };
    EXPECT_EQ(wheel(-60, {}), 1);
    EXPECT_EQ(wheel(-60, {}), 2);
    EXPECT_EQ(wheel(-120, Qt::ShiftModifier), 4);
    EXPECT_GT(wheel(-120, Qt::ControlModifier), 6);
}

TEST_F(DBGrid, CheckBoxesOfTextFields)
{
    Grid.OnCheckIfBooleanField = [](const TField &field, TBooleanStrings &strings) {
        strings = {"да", "нет", true};
        return field.Name() == "DONE";
    };
    TField &done = Table.FieldByName("DONE");
    Click(0, 2);
    EXPECT_TRUE(done.IsNull()) << "the first click only selects";
    Click(0, 2);
    EXPECT_EQ(done.AsString(), "да");
    PressKey(Grid, Qt::Key_Space, {}, " ");
    EXPECT_TRUE(done.IsNull());
    PressKey(Grid, Qt::Key_Return);
    EXPECT_EQ(done.AsString(), "да");
    Grid.ReadOnly = true;
    PressKey(Grid, Qt::Key_Space, {}, " ");
    EXPECT_EQ(done.AsString(), "да");
}

TEST_F(DBGrid, EditsInPlace)
{
    const auto editor = [&] { return Grid.viewport()->findChild<QLineEdit *>(); };
    Grid.SelectColumn(1);
    PressKey(Grid, Qt::Key_F2);
    ASSERT_TRUE(editor());
    editor()->setText("Яковлев");
    Click(1, 1); // leaves the row
    EXPECT_EQ(Grid.model()->index(0, 1).data().toString(), "Яковлев");
    EXPECT_EQ(Table.State(), dsBrowse);
    EXPECT_EQ(Table.ChangeCount(), 1);

    Table.Last();
    PressKey(Grid, Qt::Key_Down);
    EXPECT_EQ(Table.State(), dsInsert);
    PressKey(Grid, Qt::Key_Down);
    EXPECT_EQ(Table.RecordCount(), 5);
    PressKey(Grid, Qt::Key_Escape);
    EXPECT_EQ(Table.RecordCount(), 4);

    for (const char *answer : {"No", "Yes"}) {
        WhenAsked([&](QWidget &dialog) { ::Click(dialog, answer); });
        PressKey(Grid, Qt::Key_Delete, Qt::ControlModifier);
    }
    EXPECT_EQ(Table.RecordCount(), 3);
}

TEST_F(DBGrid, SelectsSeveralRows)
{
    Grid.MultiSelect = Grid.ReadOnly = true;
    const auto selected = [&] {
        QString ids;
        for (const auto bookmark : Grid.SelectedRows()) {
            Table.GotoBookmark(bookmark);
            ids += Table.FieldByName("ID").AsString();
        }
        return ids;
    };
    Click(2, 0);
    Click(0, 0, Qt::ControlModifier);
    EXPECT_EQ(selected(), "13");
    Click(1, 0);
    Click(3, 0, Qt::ShiftModifier);
    EXPECT_EQ(selected(), "234");
    Table.Delete(); // its bookmark goes with it
    EXPECT_EQ(selected(), "23");
    ClickTitle(0);
    EXPECT_EQ(selected(), "");
}

TEST_F(DBGrid, ColumnLayoutIsKept)
{
    const QTemporaryDir folder;
    const QString file = folder.filePath("columns.txt");
    LoadGridColumns(file, Grid);
    std::vector<TGridColumn> columns = Grid.Columns();
    columns[0].Visible = false;
    columns[3].Width = 111;
    columns[1].Width = 77;
    columns[2].Width = 55;
    std::swap(columns[1], columns[3]);
    Grid.SetColumns(columns);
    SaveGridColumns(file, Grid);
    Grid.setColumnWidth(1, 200); // as by the mouse
    EXPECT_EQ(Layout(Grid), "ID- NOTE200 DONE55 NAME77");
    Grid.horizontalHeader()->moveSection(1, 3);
    QCoreApplication::processEvents();
    EXPECT_EQ(Layout(Grid), "ID- DONE55 NAME77 NOTE200");
    LoadGridColumns(file, Grid);
    EXPECT_EQ(Layout(Grid), "NOTE111 DONE55 NAME77 ID-");

    FitGridColumns(Grid);
    int sum = 0;
    for (const TGridColumn &column : Grid.Columns())
        sum += column.Visible ? column.Width : 0;
    EXPECT_EQ(sum, Grid.SpaceForColumns() - 3);
}

TEST_F(DBGrid, ColumnsHaveRoomForTheirFieldsWhicheverComesFirst)
{
    ThxDBGrid early, late;
    early.SetDataSet(&Table);
    early.SetColumns({{"NAME", ""}});
    late.SetColumns({{"NAME", ""}});
    late.SetDataSet(&Table);
    EXPECT_EQ(late.Columns()[0].Width, early.Columns()[0].Width);
    early.SetDataSet(nullptr);
    late.SetDataSet(nullptr);
}

TEST_F(DBGrid, ColumnChooser)
{
    const auto choose = [&](int key) {
        QTimer::singleShot(0, &Grid, [key] {
            auto *list = QApplication::activePopupWidget()->findChild<QListWidget *>();
            PressKey(*list, Qt::Key_Down);
            PressKey(*list, Qt::Key_Space, {}, " ");
            PressKey(*list, key);
        });
        return ShowSelectColumns(Grid.font(), Grid);
    };
    EXPECT_FALSE(choose(Qt::Key_Escape));
    EXPECT_TRUE(Grid.Columns()[1].Visible);
    EXPECT_TRUE(choose(Qt::Key_Return));
    EXPECT_FALSE(Grid.Columns()[1].Visible);
    EXPECT_TRUE(Grid.isColumnHidden(1));
    EXPECT_TRUE(Grid.Columns()[0].Visible);
}
