/*
 * Reads schema texts into TBrlSQLData and checks the tables, views and messages that come of them.
 * ParseInto runs the parser and returns its listing, which is empty when a text was read without
 * fault, and Print turns the data back into text. Several tests read more than one text into the
 * same data, where a later definition replaces or joins what is there. Others print data left by
 * faulty texts, which has to remain usable.
 */
#include "network/schema/parser.h"
#include "network/schema_texts.h"

#include <gtest/gtest.h>

namespace {

// Also checks, for each text read here, that the parser's verdict agrees with its listing: a
// failure starts with three asterisks. "Empty Source" does not, so an empty text counts as
// successful.
QString ParseInto(TBrlSQLData &data, const QString &text)
{
    TBrlSQLParser parser(data, text);
    parser.Parse();
    EXPECT_EQ(parser.Successful(), !parser.Listing().startsWith("***"));
    return parser.Listing();
}

QString Print(const TBrlSQLData &data)
{
    return data.TableGroup.GetText("") + data.TaskGroup.GetText("") + data.ViewGroup.GetText("");
}

QString InGroup(const QString &tables)
{
    return "TABLEGROUP T { " + tables + " }";
}

} // namespace

TEST(SchemaParser, PrintedTextReadsBackTheSame)
{
    TBrlSQLData first;
    ASSERT_EQ(ParseInto(first, FullSchema).toStdString(), "");
    const QString printed = Print(first);
    TBrlSQLData second;
    ASSERT_EQ(ParseInto(second, printed).toStdString(), "") << printed.toStdString();
    // Printed text is compared with printed text, not with FullSchema, whose layout may differ.
    EXPECT_EQ(Print(second).toStdString(), printed.toStdString());
    // A server's schema may be read again on top of what it knows.
    ASSERT_EQ(ParseInto(second, printed).toStdString(), "");
    EXPECT_EQ(Print(second).toStdString(), printed.toStdString());

    // What clients get, with the columns of the place where a table was defined.
    for (const QString &name : first.TableGroup.GetNames(tnAll)) {
        // Each table must be readable alone, in data that knows nothing else of the schema.
        const QString full = InGroup(first.TableGroup.GetByName(name)->GetFullText(""));
        TBrlSQLData client;
        ASSERT_EQ(ParseInto(client, full).toStdString(), "") << full.toStdString();
        EXPECT_EQ(client.TableGroup.GetByName(name)->GetAllFields(),
                  first.TableGroup.GetByName(name)->GetAllFields());
    }
    ASSERT_EQ(
        ParseInto(second, InGroup(first.TableGroup.GetByName("Studies")->GetSimpleText(""))).toStdString(),
        "");
}

TEST(SchemaParser, KeepsWhatTheTextSays)
{
    TBrlSQLData data;
    ASSERT_EQ(ParseInto(data, FullSchema), "");
    EXPECT_EQ(data.UserGroups.GetNames(), (QStringList{"Doctors", "Nurses"}));
    const TBrlTable &table = *data.TableGroup.GetByName("Studies");
    EXPECT_EQ(table.TableName, "STUDIES");
    EXPECT_EQ(table.FetchCount, 50);
    // The braces in the comment and in the quotes belong to the trigger and must not end it.
    EXPECT_EQ(table.Trigger, "begin (* } *) x = '}';\n      end");
    EXPECT_EQ(table.FindNameField("ID")->Prompt, "3\" film");
    EXPECT_EQ(table.FindNameField("Name")->Name, "TITLE"); // by its other name
    EXPECT_EQ(table.FindNameField("PRICE")->FieldType, brlCurrency);
    EXPECT_EQ(table.FindNameField("EXACT")->FieldLength, "10,3");
    EXPECT_EQ(table.Reports.GetForProfile("Other"), QStringList{"Label"});
    EXPECT_EQ(data.TableGroup.GetByName("StudyLines")->FindMasterTable(), &table);
    EXPECT_EQ(data.TableGroup.GetByName("StudyLines")->GetAllFields(), (QStringList{"AMOUNT", "UNIT", "ID"}));
    EXPECT_EQ(data.TableGroup.GetNames(tnLookup), (QStringList{"Cities", "Units"}));

    // Strings of any length are read whole.
    const QString where(1000, 'x');
    ASSERT_EQ(ParseInto(data, "VIEWGROUP V { VIEW Long { PLUGIN IS P DATABASE IS D FROM 'a' WHERE '" + where
                                  + "' } }"),
              "");
    EXPECT_EQ(data.ViewGroup.GetByName("Long")->WhereSQL, where);
}

TEST(SchemaParser, TellsWhereTheFaultIs)
{
    struct {
        QString Text;
        QString Message;
        int Line, Column;
        QString Marked;
    } const cases[] = {
        {"TABLEGROUP { }", "ident expected", 1, 13, "TABLEGROUP  ERROR->{ }"},
        {"\r\nTASKGROUP T {\r\n  TABLE x }", "\"}\" expected", 3, 4, "   ERROR->TABLE x }"},
        {"TABLEGROUP T {\r\n", "\"}\" expected", 2, 2, " ERROR->[End Of Source File]"},
        {"TABLEGROUP T {\n%", "\"}\" expected", 2, 1, " ERROR->%"},
        {"TABLEGROUP T { } (* never closed", "", 0, 0, ""},
        {"VIEWGROUP V { VIEW A { PLUGIN IS P DATABASE IS D FROM 'open", "string expected", 1, 56,
         "VIEWGROUP V { VIEW A { PLUGIN IS P DATABASE IS D FROM  ERROR->'open"},
        {InGroup(TableText("A", "ID STRANGE")), "invalid FieldType", 1, 95, ""},
        {InGroup(TableText("A", "ID VARCHAR")), "\"(\" expected", 1, 103, ""},
        {InGroup(TableText("A", "ID INT, %")), "invalid FieldCollection", 1, 100, ""},
    };
    for (const auto &c : cases) {
        TBrlSQLData data;
        const QString listing = ParseInto(data, c.Text);
        const QString start =
            QString("*** Errors ***\r\n%1\r\nLine %2\r\nColumn %3\r\n%4\r\n")
                .arg(c.Message, QString::number(c.Line), QString::number(c.Column), QString(32, '.'));
        EXPECT_EQ(listing.left(start.size()).toStdString(), c.Line > 0 ? start.toStdString() : "");
        EXPECT_TRUE(listing.contains(c.Marked)) << listing.toStdString();
    }
    TBrlSQLData data;
    EXPECT_EQ(ParseInto(data, ""), "Empty Source");

    // One long line full of faults stays a short listing.
    EXPECT_LT(ParseInto(data, "VIEWGROUP V { " + QString("VIEW % { FROM FROM ").repeated(50000)).size(),
              200000);
}

TEST(SchemaParser, CutTextsGiveErrorsOrLess)
{
    // Starts at 1 because an empty text gives "Empty Source", which is neither empty nor names a
    // line. Steps of three keep the number of parses down.
    for (qsizetype length = 1; length < FullSchema.size(); length += 3) {
        TBrlSQLData data;
        const QString listing = ParseInto(data, FullSchema.left(length));
        EXPECT_TRUE(listing.isEmpty() || listing.contains("\r\nLine ")) << length;
        Print(data);
        // Whatever a cut text left behind must still print and give SQL without a crash.
        for (const auto &table : data.TableGroup) {
            table->GetFullText("");
            table->CreateSQL("", 8);
        }
    }
}

TEST(SchemaParser, RefusesTablesWithinThemselves)
{
    const auto lookup = [](const QString &name, const QString &fields) {
        return "ID INT LOOKUP ID OF " + TableText(name, fields) + " BY 'ID'";
    };
    // Closes the table's fields early and leaves a group open, so that the brace which follows in
    // the table text has something to close.
    const QString detail = "ID INT } DETAIL < A (A) KEY IS (ID) > GROUP H { X INT";
    for (const QString &fields :
         {lookup("A", "ID INT"), lookup("B", lookup("A", "ID INT")), detail, lookup("B", detail)}) {
        TBrlSQLData data;
        const QString listing = ParseInto(data, InGroup(TableText("A", fields)));
        EXPECT_TRUE(listing.contains("table A is defined within itself\r\nLine 1\r\n"))
            << listing.toStdString();
        // A table that did contain itself would make this printing run without end.
        Print(data);
    }

    QString deep = "ID INT";
    // The groups are opened and not closed: the limit on depth has to end the reading long before
    // that matters, and before 20000 nested calls use up the stack.
    for (int i = 0; i < 20000; ++i)
        deep = "GROUP G" + QString::number(i) + " { " + deep;
    TBrlSQLData data;
    EXPECT_TRUE(ParseInto(data, InGroup(TableText("A", deep))).contains("nested too deeply\r\nLine 1\r\n"));
}

TEST(SchemaParser, TablesOutliveThePlaceThatDefinedThem)
{
    const QString inner = "ID INT LOOKUP ID OF " + TableText("B", "ID INT, OLD INT") + " BY 'ID'";
    TBrlSQLData data;
    // Both fields are named ID, and each defines B. B stays in the schema when its field is
    // dropped, but must not keep a pointer to it, hence the null parent below.
    ASSERT_EQ(ParseInto(data, InGroup(TableText("A", inner + ", " + inner))),
              ""); // the second field is dropped
    EXPECT_EQ(data.TableGroup.GetByName("B")->ParentField(), nullptr);
    ASSERT_EQ(ParseInto(data, InGroup(TableText("A", inner))), "");
    EXPECT_NE(data.TableGroup.GetByName("B")->ParentField(), nullptr);
    // A now has no lookup, and B is kept with the fields it had.
    ASSERT_EQ(ParseInto(data, InGroup(TableText("A", "ID INT"))), "");
    EXPECT_EQ(data.TableGroup.GetByName("B")->GetAllFields(), (QStringList{"ID", "OLD"}));
    // Read on its own it stands on its own.
    ASSERT_EQ(ParseInto(data, InGroup(TableText("B", "ID INT"))), "");
    EXPECT_EQ(data.TableGroup.GetNames(tnNormal), (QStringList{"T,A", "T,B"}));

    // Tables that several fields define anew are printed once, or the text would double each time.
    QString chain = "ID INT";
    // Each round defines the same table twice, in X briefly and in Y with the chain so far. The
    // source grows by a fixed amount per round, but printing the table at both fields would double
    // the output each time, which after 25 rounds makes over 33 million copies.
    for (int i = 0; i < 25; ++i) {
        const QString name = "L" + QString::number(i);
        chain = "X INT LOOKUP ID OF " + TableText(name, "ID INT") + " BY 'ID', Y INT LOOKUP ID OF "
                + TableText(name, chain) + " BY 'ID'";
    }
    TBrlSQLData doubled;
    ASSERT_EQ(ParseInto(doubled, InGroup(TableText("A", chain))), "");
    EXPECT_LT(Print(doubled).size(), 100000);
}
