/*
 * Drives TkivClientDataSet through the calls that a form makes: moving, editing, sorting, ranges,
 * filters, bookmarks, events and undoing changes. TTable defines three columns but creates the
 * table in Fill, so a test can add columns before that and set its handlers after it. Most tests
 * then compare one column, read in the shown order, with a string of values. The last test needs
 * no table and checks the conversion of single values.
 */
#include "database/client_dataset.h"

#include <gtest/gtest.h>

namespace {

// Servers: ID, NAME, PORT; each test adds what it needs.
struct TTable : TkivClientDataSet {
    TTable() { SetFieldDefs({{"ID", ftInteger}, {"NAME", ftWideString, 8}, {"PORT", ftInteger}}); }

    void Fill(const std::vector<std::tuple<int, QString, int>> &rows)
    {
        CreateDataSet();
        for (const auto &[id, name, port] : rows) {
            Append();
            FieldByName("ID").SetValue(id);
            FieldByName("NAME").SetValue(name);
            FieldByName("PORT").SetValue(port);
            Post();
        }
        // Merging makes the filled rows the stored state: ChangeCount starts at zero, and
        // CancelUpdates would otherwise take these rows away again.
        MergeChangeLog();
        First();
    }

    // Walks the rows as every user does.
    QString Column(const char *name)
    {
        QStringList values;
        // The walk ends behind the last row, so a test has to choose its row again before it
        // edits.
        for (First(); !Eof(); Next())
            values.append(FieldByName(name).AsString());
        return values.join(" ");
    }
};

struct ClientDataSet : testing::Test {
    TTable Table;
};

} // namespace

TEST_F(ClientDataSet, OrdersBySeveralFieldsAndBack)
{
    Table.Fill({{3, "b", 1}, {1, "a", 2}, {2, "b", 3}, {4, "a", 1}});
    int sorted = 0;
    Table.OnSorting = [&] { ++sorted; };

    Table.SetRecNo(2);
    // True means ascending and false descending: the two "a" rows come first, with port 2 before
    // port 1.
    Table.Sort({{"NAME", true}, {"PORT", false}});
    EXPECT_EQ(Table.FieldByName("ID").AsInteger(), 1); // the current row stays
    EXPECT_EQ(Table.Column("ID"), "1 4 2 3");
    EXPECT_EQ(sorted, 1);

    // An empty list brings back the order in which the rows were added and does not call
    // OnSorting.
    Table.Sort({});
    EXPECT_EQ(Table.Column("ID"), "3 1 2 4");
    EXPECT_EQ(sorted, 1);
    // An unknown field raises an error and leaves the present order as it was.
    EXPECT_THROW(Table.SetIndexFieldNames("NAME; MISSING"), std::exception);
    EXPECT_EQ(Table.Column("ID"), "3 1 2 4");
}

TEST_F(ClientDataSet, RangeHoldsRowsByTheFirstOrderFields)
{
    Table.Fill({{1, "a", 7}, {2, "b", 5}, {3, "b", 4}, {4, "c", 1}, {5, "b", 9}});
    Table.SetIndexFieldNames("NAME; PORT");
    // The bounds name just the first of the two order fields, so the ports 4, 5 and 9 of "b" are
    // all inside.
    Table.SetRange({"b"}, {"b"});
    EXPECT_EQ(Table.Column("ID"), "3 2 5");
    // The row exists but lies outside the range, so the search must not find it. RecNo too counts
    // within the range.
    EXPECT_FALSE(Table.FindKey({"a", 7}));
    EXPECT_TRUE(Table.FindKey({"b", 5}));
    EXPECT_EQ(Table.RecNo(), 2);

    // A row that leaves the range goes, one that belongs to it appears in its place.
    Table.Edit();
    Table.FieldByName("NAME").SetValue("a");
    Table.Post();
    Table.Append();
    Table.FieldByName("ID").SetValue(6);
    Table.FieldByName("NAME").SetValue("b");
    Table.FieldByName("PORT").SetValue(8);
    Table.Post();
    EXPECT_EQ(Table.Column("ID"), "3 6 5");

    Table.CancelRange();
    // Without the range the edited row stands first: it is now "a" with port 5, ahead of "a" with
    // port 7.
    EXPECT_EQ(Table.Column("ID"), "2 1 3 6 5 4");
}

TEST_F(ClientDataSet, NamesStandAsInARussianList)
{
    Table.Fill({{6, "Яковлев", 0},
                {4, "Семёнов", 1},
                {1, "Абрамов", 0},
                {5, "семёнов", 0},
                {3, "Семенов", 2},
                {2, "Ёлкин", 0},
                {0, "Abram", 0},
                {7, "Семенова", 0}});
    Table.SetIndexFieldNames("NAME;PORT");
    // Ё sorts together with Е, and Latin names follow the Cyrillic ones. The three forms of
    // "Семенов" have ports 2, 1 and 0, so if they were equal the port would reverse them; the
    // spelling has to decide before the next field does.
    EXPECT_EQ(Table.Column("ID"), "1 2 3 4 5 7 6 0");
    for (Table.First(); !Table.Eof(); Table.Next()) {
        const int row = Table.RecNo();
        // The search has to land on the very row the loop stands on, not on a similar spelling, or
        // Next would go on from another place.
        EXPECT_TRUE(Table.FindKey({Table.FieldByName("NAME").Value()}));
        EXPECT_EQ(Table.RecNo(), row);
    }
    EXPECT_FALSE(Table.FindKey({"СЕМЕНОВ"}));
    Table.SetRange({"ё"}, {"Семёнов"});
    // The upper bound leaves out row 5, because the lower-case form stands after "Семёнов".
    EXPECT_EQ(Table.Column("ID"), "2 3 4");
}

TEST_F(ClientDataSet, StaysAtThePlaceOfARowThatIsGone)
{
    Table.Fill({{1, "a", 1}, {2, "b", 2}, {3, "c", 3}});
    const auto drop = [this](int row) {
        Table.SetRecNo(row);
        Table.DropStoredRecord(Table.Bookmark());
        return Table.FieldByName("ID").AsInteger();
    };
    // Removing the middle row shows the one after it. The second call removes the last row, where
    // nothing follows, and falls back to the one before.
    EXPECT_EQ(drop(2), 3);
    EXPECT_EQ(drop(2), 1);
}

TEST_F(ClientDataSet, WrongValuesAreToldByTheColumnsTitle)
{
    Table.Fill({{1, "a", 1}});
    TField &port = Table.FieldByName("PORT");
    port.DisplayLabel = "Порт";
    Table.Edit();
    try {
        // The text is the word for "hundred", which is no number. The message has to name the
        // column by DisplayLabel and not by its field name.
        port.SetText("сто");
        FAIL();
    } catch (const std::exception &error) {
        EXPECT_STREQ(error.what(), "Недопустимое значение \"сто\" для поля \"Порт\".");
    }
}

TEST_F(ClientDataSet, FilterSeesEachRow)
{
    Table.Fill({{1, "a", 1}, {2, "b", 2}, {3, "c", 3}});
    // The handler reads the fields of the table itself, so during the call they have to show the
    // row being tested. Setting it hides nothing until SetFiltered(true).
    Table.OnFilterRecord = [&] { return Table.FieldByName("PORT").AsInteger() != 2; };
    EXPECT_EQ(Table.RecordCount(), 3);
    Table.SetFiltered(true);
    EXPECT_EQ(Table.Column("ID"), "1 3");
    Table.SetFiltered(false);
    EXPECT_EQ(Table.Column("ID"), "1 2 3");
}

TEST_F(ClientDataSet, LocateComparesExactly)
{
    Table.Fill({{1, "ct", 1}, {2, "CT", 1}, {3, "CT", 2}});
    // Row 2 has the right name but port 1, so both fields have to match.
    EXPECT_TRUE(Table.Locate("NAME;PORT", {"CT", 2}));
    EXPECT_EQ(Table.RecNo(), 3);
    EXPECT_FALSE(Table.Locate("NAME", {"Ct"}));
    // A search that fails leaves the current row where it was.
    EXPECT_EQ(Table.RecNo(), 3);
}

TEST_F(ClientDataSet, LeavingARowPostsChangesAndDropsAnUntouchedNewRow)
{
    Table.Fill({{1, "a", 1}, {2, "b", 2}});
    int nextID = 3;
    Table.OnNewRecord = [&] { Table.FieldByName("ID").SetValue(nextID++); };
    // The comparison gives 1 for a new row, which takes its number back. It works because
    // BeforeCancel runs while the state is still dsInsert.
    Table.BeforeCancel = [&] { nextID -= Table.State() == dsInsert; };

    Table.Append();
    // Leaving the new row cancels it, although OnNewRecord has set its ID: values set there do not
    // count as the user's. The counter goes from 3 to 4 and back.
    Table.First();
    EXPECT_EQ(Table.RecordCount(), 2);
    EXPECT_EQ(nextID, 3);

    Table.Append();
    // Deleting a row that was not yet posted is a cancel as well, and rows 1 and 2 stay.
    Table.Delete();
    EXPECT_EQ(nextID, 3);

    Table.Append();
    Table.FieldByName("NAME").SetValue("c");
    // Now a name was entered, so moving away posts the row with number 3.
    Table.First();
    EXPECT_EQ(Table.Column("ID"), "1 2 3");
}

TEST_F(ClientDataSet, FailedEventKeepsTheRowInEdit)
{
    Table.Fill({{1, "a", 1}});
    Table.BeforePost = [] { throw std::runtime_error("refused"); };
    Table.Edit();
    Table.FieldByName("NAME").SetValue("b");
    EXPECT_THROW(Table.Post(), std::runtime_error);
    // The refused row stays open with its new value, so the user can correct it or call Cancel.
    EXPECT_EQ(Table.State(), dsEdit);
    Table.Cancel();
    EXPECT_EQ(Table.FieldByName("NAME").AsString(), "a");

    Table.OnNewRecord = [] { throw std::runtime_error("no number"); };
    // A failure while the new row is being prepared takes the whole row back and returns to
    // browsing.
    EXPECT_THROW(Table.Append(), std::runtime_error);
    EXPECT_EQ(Table.State(), dsBrowse);
    EXPECT_EQ(Table.RecordCount(), 1);
}

TEST_F(ClientDataSet, RequiredFieldsAreThoseThatAUserFills)
{
    const auto add = [this](TFieldDef def, std::uint16_t attributes) -> TField & {
        def.Attributes = attributes;
        return Table.AddField(def);
    };
    // The references are used after more columns are added and the table is created, so a field
    // must not move in memory.
    TField &number = add({"NUMBER", ftAutoInc}, faRequired);
    TField &host = add({"HOST", ftString, 20}, faRequired);
    add({"CREATED", ftDateTime}, faRequired | faReadOnly);
    Table.CreateDataSet();
    Table.Append();
    // HOST is what stops the post. NUMBER is required too but is filled by the table, and CREATED
    // is read-only, so no user could fill it.
    EXPECT_THROW(Table.Post(), std::runtime_error);
    host.SetValue("archive");
    Table.Post();
    // The refused attempt has used up no number.
    EXPECT_EQ(number.AsInteger(), 1);
}

TEST_F(ClientDataSet, CancelUpdatesRestoresEveryRowInItsPlace)
{
    Table.Fill({{1, "a", 1}, {2, "b", 2}, {3, "c", 3}});
    Table.Edit();
    Table.FieldByName("NAME").SetValue("x");
    Table.Post();
    Table.Next();
    Table.Delete();
    Table.Append();
    Table.FieldByName("ID").SetValue(4);
    Table.Post();
    // One edit, one deletion and one insertion.
    EXPECT_EQ(Table.ChangeCount(), 3);
    EXPECT_EQ(Table.Column("ID"), "1 3 4");

    Table.CancelUpdates();
    EXPECT_EQ(Table.ChangeCount(), 0);
    // Row 2 has to return between its neighbours and not at the end.
    EXPECT_EQ(Table.Column("NAME"), "a b c");
}

TEST_F(ClientDataSet, ChangesThatCancelOutAreNotLogged)
{
    Table.Fill({{1, "a", 1}});
    Table.Edit();
    Table.FieldByName("NAME").SetValue("a");
    // The value equals the stored one, so the post leaves no change behind.
    Table.Post();
    Table.Append();
    Table.FieldByName("ID").SetValue(2);
    Table.Post();
    // The appended row is still current after its post. Deleting it removes its insertion from the
    // log instead of adding a deletion.
    Table.Delete();
    EXPECT_EQ(Table.ChangeCount(), 0);
}

TEST_F(ClientDataSet, DeletingInALoopReachesTheEnd)
{
    Table.Fill({{1, "a", 1}, {2, "b", 2}, {3, "c", 3}});
    // There is no Next here, because Delete already shows the following row. Taking the last row
    // has to set Eof, or the loop would not end.
    while (!Table.Eof())
        Table.Delete();
    EXPECT_TRUE(Table.IsEmpty());
    EXPECT_TRUE(Table.FieldByName("ID").IsNull());
}

TEST_F(ClientDataSet, CalculatedFieldsFollowTheShownRow)
{
    // The column is added before Fill, which creates the table from the columns known by then.
    TField &number = Table.AddField({"NumberPP", ftInteger, 0, fkCalculated});
    Table.Fill({{30, "a", 1}, {10, "b", 2}, {20, "c", 3}});
    Table.OnCalcFields = [&] { number.SetValue(Table.RecNo()); };
    int scrolls = 0;
    Table.AfterScroll = [&] { ++scrolls; };
    Table.SetIndexFieldNames("ID");
    // The row with ID 20 is second in the order 10, 20, 30. It is shown for the length of the
    // call, and the calculated field has to be worked out for it.
    Table.WithRecord(2, [&] {
        EXPECT_EQ(Table.FieldByName("ID").AsInteger(), 20);
        EXPECT_EQ(number.AsInteger(), 2);
    });
    // The row with ID 30 was current before and is so again, now in third place, and AfterScroll
    // has heard nothing of the visit.
    EXPECT_EQ(number.AsInteger(), 3);
    EXPECT_EQ(scrolls, 0);
    Table.Edit();
    // Even in edit a calculated field takes no value from outside OnCalcFields.
    EXPECT_THROW(number.SetValue(5), std::exception);
}

TEST_F(ClientDataSet, BookmarkNamesItsRowUntilItGoes)
{
    Table.Fill({{1, "b", 1}, {2, "a", 2}});
    const auto bookmark = Table.Bookmark();
    Table.SetIndexFieldNames("NAME");
    Table.First();
    // The bookmark follows the row and not its position: ID 1 was first and is second by name.
    EXPECT_TRUE(Table.GotoBookmark(bookmark));
    EXPECT_EQ(Table.FieldByName("ID").AsInteger(), 1);
    Table.Delete();
    EXPECT_FALSE(Table.GotoBookmark(bookmark));
}

TEST_F(ClientDataSet, ObjectColumnHoldsACountedReference)
{
    TField &image = Table.AddField({"IMAGE", ftObject, 0, fkInternalCalc});
    Table.Fill({{1, "a", 1}});
    const auto object = std::make_shared<std::string>("picture");
    Table.Edit();
    image.SetValue(QVariant::fromValue(object));
    Table.Post();
    EXPECT_EQ(image.AsObject<std::shared_ptr<std::string>>(), object);
    EXPECT_EQ(Table.ChangeCount(), 0); // nothing that a database should hear of
    Table.Close();
    // Closing has to let go of every reference that the table held, which leaves the test's own.
    EXPECT_EQ(object.use_count(), 1);
}

TEST_F(ClientDataSet, FrozenControlsHearOnce)
{
    struct TObserver : IDataSetObserver {
        std::vector<TDataSetChange> Changes;
        void DataSetChanged(TDataSetChange change) override { Changes.push_back(change); }
        void DataSetGone() override {}
    } observer;
    Table.Fill({{1, "a", 1}, {2, "b", 2}});
    Table.AddObserver(&observer);
    {
        const TControlsDisabler frozen(Table);
        // The move and the deletion are held back until the block ends, where one Records change
        // stands for both.
        Table.Last();
        Table.Delete();
    }
    // The table belongs to the fixture and outlives the local observer, so it must not keep the
    // pointer.
    Table.RemoveObserver(&observer);
    EXPECT_EQ(observer.Changes, std::vector{TDataSetChange::Records});
}

TEST(FieldValue, ConvertsOrRaises)
{
    const TFieldDef text{"T", ftWideString, 3}, small{"S", ftSmallint}, money{"M", ftBCD, 2},
        date{"D", ftDateTime};
    EXPECT_EQ(ToFieldValue(text, "длинный").toString(), "дли");
    // Spaces around a number are ignored, an empty text means null, and 40000 is refused because a
    // 16-bit number ends at 32767.
    EXPECT_EQ(ToFieldValue(small, " 12 ").toInt(), 12);
    EXPECT_FALSE(ToFieldValue(small, "").isValid());
    EXPECT_THROW(ToFieldValue(small, 40000), std::exception);
    EXPECT_THROW(ToFieldValue(small, "1x"), std::exception);
    // The whole part of -0.05 is zero and carries no sign, so the minus has to be kept separately.
    EXPECT_EQ(FieldValueText(money, ToFieldValue(money, -0.05)), "-0.05");
    // In hundredths this is the largest signed 64-bit number; a double could not hold its last
    // digits.
    EXPECT_EQ(FieldValueText(money, ToFieldValue(money, "92233720368547758.07")), "92233720368547758.07");
    // A third decimal is refused and not rounded away.
    EXPECT_THROW(ToFieldValue(money, "1.234"), std::exception);
    const QVariant moment = EncodeDate(2019, 9, 3) + EncodeTime(6, 30, 0, 0);
    // The text has to keep the time of day for the moment to come back equal.
    EXPECT_EQ(ToFieldValue(date, FieldValueText(date, moment)), moment);
}
