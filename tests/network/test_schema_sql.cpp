/*
 * Makes SQL from the parsed schema and checks it in two ways: by running it in a Firebird test
 * database and by comparing the text. The fixture parses FullSchema anew for each test, so a test
 * may change a table's name or order without touching the others. The last test needs no schema
 * and builds its field by hand.
 */
#include "network/schema/parser.h"
#include "network/schema_texts.h"
#include "support/errors.h"
#include "support/firebird_database.h"

#include <gtest/gtest.h>

namespace {

constexpr int Firebird = 8;

class SchemaSQL : public testing::Test {
protected:
    SchemaSQL()
    {
        TBrlSQLParser parser(FData, FullSchema);
        parser.Parse();
        EXPECT_TRUE(parser.Successful()) << parser.Listing().toStdString();
    }
    // The name must exist in FullSchema, as the result of the search is dereferenced unchecked.
    TBrlTable &Table(const QString &name) { return *FData.TableGroup.GetByName(name); }

    TBrlSQLData FData;
};

} // namespace

TEST_F(SchemaSQL, RunsInFirebird)
{
    QString script;
    for (const auto &table : FData.TableGroup)
        script += table->CreateSQL("", Firebird) + ";\n";
    const TTestDatabase database(script + "commit;\n");
    database.RunSQL(
        "insert into STUDIES (ID, TITLE, PRICE, WEIGHT, STEP, WARD) values (1, 'a', 12.50, 1.75, 1, 7);"
        "insert into STUDIES (ID, TITLE, PRICE, WEIGHT, STEP, WARD) values (2, 'b', 3, 4, 1, 1);"
        "insert into STUDIES (ID, TITLE, PRICE, WEIGHT, STEP, WARD) values (3, 'c', 3, 4, 1, 7);");
    // The two columns show their types: a currency keeps two decimals, while a float without a
    // length is a double precision number.
    EXPECT_EQ(database.RunSQL("select PRICE, WEIGHT from STUDIES where ID = 1;"), "12.50 1.750000000000000");

    // The rows of one profile and state, whatever the filter's own "or".
    const auto ids = [&](const QString &select) {
        // The order is cut off so that the statement can serve as a subquery with an order of its
        // own. Where there is none, indexOf gives -1 and left returns the whole text.
        const QString inner = select.left(select.indexOf("ORDER by"));
        return database.RunSQL("select ID from (" + inner + ") order by ID;");
    };
    // The filter names rows 2 and 3, which differ in title and ward, and just row 3 belongs to
    // this profile and state. Joined without brackets, one side of the "or" could slip past the
    // condition. With "ANY" for both, the condition falls away and the two rows come.
    EXPECT_EQ(ids(Table("Studies").SelectSQLForUser("Heart", "Opened", "", "ID=2 or ID=3")), "3");
    EXPECT_EQ(ids(Table("Studies").SelectSQLForUser("ANY", "ANY", "", "ID=2 or ID=3")), "2 3");
    // The results do not matter here; Firebird has to accept each statement.
    for (const auto &table : FData.TableGroup)
        database.RunSQL(table->SelectSQLForUser("", "Opened", "", "") + ";");
    for (const auto &view : FData.ViewGroup) {
        database.RunSQL(view->GetSelectSQL("") + ";");
        database.RunSQL(view->GetSelectSQL("ID=1 or ID=2") + ";");
    }
    Table("Studies").CustomOrder = " ORDER by TITLE";
    database.RunSQL(Table("Studies").SelectSQLForUser("", "Opened", "", "") + ";");
}

TEST_F(SchemaSQL, SelectsForUsers)
{
    TBrlTable &lines = Table("StudyLines");
    EXPECT_EQ(lines.SelectSQLForUser("ANY", "ANY", "", ""), "SELECT AMOUNT,UNIT,ID FROM STUDYLINES  ");
    EXPECT_EQ(lines.SelectSQL("DBO"), "SELECT AMOUNT,UNIT,ID FROM DBO.STUDYLINES");
    // A name that already has an owner is left as it is, so "DBO" is not put in front of it.
    lines.TableName = "X.LINES";
    EXPECT_EQ(lines.SelectSQL("DBO"), "SELECT AMOUNT,UNIT,ID FROM X.LINES");
    // Without the condition everybody's rows would come.
    EXPECT_EQ(ErrorOf([&] { Table("Studies").SelectSQLForUser("Nobody", "", "", ""); }),
              "Unknown profile: Nobody");
}

TEST_F(SchemaSQL, PermitsProfilesAndStates)
{
    const TBrlTable &table = Table("Studies");
    EXPECT_EQ(table.FromUserGroupToProfile({"Doctors"}), (QStringList{"Heart", "Lungs"}));
    // A group that the table does not know adds nothing and does not spoil the others.
    EXPECT_EQ(table.FromUserGroupToProfile({"Strangers", "Nurses"}), QStringList{"Lungs"});
    EXPECT_EQ(table.FromUserGroupToProfile({"Strangers"}), QStringList());
    EXPECT_EQ(table.GetStatesForProfile({"Doctors"}, "Lungs"), (QStringList{"Opened", "Done"}));
    // A list of states that the table does not have is not a list of all.
    EXPECT_EQ(table.GetStatesForProfile({"Nurses"}, "Lungs"), QStringList{"Opened"});
    EXPECT_FALSE(table.TestFroUserGroup({"Strangers"}));
    // Each name is given as its group and the table, with a comma between.
    EXPECT_EQ(FData.TableGroup.GetForUserGroup({"Nurses"}),
              (QStringList{"Hospital,Studies", "ёЁЦъ,Cities", "ёЁЦъ,Units", "Other,Plain"}));
}

TEST(SchemaTypes, HaveTheDatabasesNames)
{
    TBrlTable table("T");
    TBrlFieldGroup field(table, "F");
    struct {
        TBrlFieldType Type;
        QString Length;
        QStringList Names; // for the kinds 0, 1, 2, 8 and 10
    } const cases[] = {
        {brlString,
         "40",
         {"VARCHAR( 40 )", "VARCHAR( 40 )", "VARCHAR( 40 )", "VARCHAR( 40 )", "VARCHAR( 40 )"}},
        {brlAutoInc, "", {"INTEGER", "INTEGER", "NUMBER(10)", "INTEGER", "INTEGER"}},
        {brlCurrency,
         "",
         {"DECIMAL", "DECIMAL( 15,2 )", "NUMBER(15,2)", "DECIMAL( 15,2 )", "DECIMAL( 15,2 )"}},
        {brlFloat,
         "",
         {"DECIMAL", "DOUBLE PRECISION", "NUMBER(15,2)", "DOUBLE PRECISION", "DOUBLE PRECISION"}},
        {brlFloat,
         "9,3",
         {"DECIMAL( 9,3 )", "DECIMAL( 9,3 )", "NUMBER(15,2)", "DECIMAL( 9,3 )", "DECIMAL( 9,3 )"}},
        {brlDateTime, "", {"TIMESTAMP", "DATETIME", "DATE", "TIMESTAMP", "DATETIME"}},
        {brlBlob, "9", {"BLOB", "IMAGE", "BLOB", "BLOB(65535,0)", "BLOB"}},
        {brlMemo, "9", {"MEMO", "TEXT", "VARCHAR(2048)", "BLOB(65535,1)", "TEXT"}},
    };
    // One field is used for every row, so type and length are both set anew. The length changes
    // the name for some types: a float without one is DOUBLE PRECISION for kind 8, with "9,3" it
    // is DECIMAL( 9,3 ), and for kind 2 it is NUMBER(15,2) either way. The "9" given for blobs and
    // memos shows up in none of their names.
    for (const auto &c : cases) {
        field.FieldType = c.Type;
        field.FieldLength = c.Length;
        QStringList names;
        for (int kind : {0, 1, 2, 8, 10})
            names.append(field.GetFieldType(kind));
        EXPECT_EQ(names, c.Names) << names.join(" | ").toStdString();
    }
}
