/*
 * Runs a client-side table against a real Firebird file. Rows come in with Open, are edited in
 * memory and go back with ApplyUpdatesKIV or, once WriteThrough has been called, with each Post
 * and Delete. What really arrived is read by RunSQL on the test file while the table's connection
 * is closed, so the table's own view does not vouch for itself. The same closed-connection step
 * lets a test play another program that changes rows behind the table's back. One test needs no
 * database at all and puts a link object in its place.
 */
#include "database/client_dataset.h"
#include "database/ib_utils.h"
#include "database/link_remote_db.h"
#include "platform/files/byte_stream.h"
#include "support/firebird_database.h"

#include <gtest/gtest.h>

namespace {

// Row 1 has Cyrillic text in both a varchar and a text blob, the other two a null blob. The
// expected strings below are built from these three rows, so a changed value or a fourth row
// breaks them.
const char kServers[] = R"(
    create table SERVERS (ID integer not null primary key, NAME varchar(40), PORT integer, NOTES blob sub_type 1);
    insert into SERVERS values (1, 'Архив', 104, 'длинный текст');
    insert into SERVERS values (2, 'second', 105, null);
    insert into SERVERS values (3, 'third', 106, null);)";

struct DataSetDatabase : testing::Test {
    explicit DataSetDatabase(const char *script = kServers) : File(script)
    {
        SetDefaultDatabaseParams(Database, File.FileName());
        Database.Connect();
        Table.Database = &Database;
    }

    // Works on the current row, so the caller positions the table first. After WriteThrough, Post
    // itself writes to the database, and its exception leaves through here.
    void SetField(const char *name, const QVariant &value)
    {
        Table.Edit();
        Table.FieldByName(name).SetValue(value);
        Table.Post();
    }

    // Gives ID,NAME,PORT for each row in order of ID, with a blank between rows and '-' for a null
    // port, as in "2,Ёлка,- 3,third,106". A null NAME would make its whole row null, because ||
    // yields null then. The connection is closed around the script and opened again, so the test
    // can go on with the table.
    std::string RowsInFile()
    {
        Database.Disconnect();
        const QString rows =
            File.RunSQL("select ID || ',' || NAME || ',' || coalesce(PORT, '-') from SERVERS order by ID;");
        Database.Connect();
        return rows.toStdString();
    }

    // Members are destroyed in reverse order: the table first, then the connection, the file last.
    // Another order of declaration would take the database away from under the table.
    TTestDatabase File;
    TIBDatabase Database;
    TkivClientDataSet Table{"servers"};
};

// One row with a column for each supported type. The single letters are the keys by which the
// expectations find their columns, and A alone is not null, which the check of Required relies on.
struct DataSetTypes : DataSetDatabase {
    DataSetTypes()
        : DataSetDatabase(R"(create table T (A varchar(7) not null, B char(5), C double precision, D float,
            E smallint, F smallint, G integer, H numeric(9,2), I bigint, J numeric(18,4), K numeric(18,6),
            L timestamp, M time, N date, O blob sub_type 1, P blob sub_type 0, Q boolean);
            insert into T values ('a', 'b', 1.5, 2.5, 3, -4, 5, -0.05, 6000000000, 12345678901234.5678, 0.000007,
            '2019-09-03 06:30', '06:30', '2019-09-03', 'слово', x'0001', true);)")
    {
    }
};

} // namespace

TEST_F(DataSetDatabase, ChangesReachTheTable)
{
    Table.Open("select * from SERVERS where ID<:LAST order by ID", {{"LAST", 100}});
    ASSERT_EQ(Table.RecordCount(), 3);
    EXPECT_EQ(Table.FieldByName("NAME").AsString(), "Архив");
    EXPECT_EQ(Table.FieldByName("NOTES").AsString(), "длинный текст");

    SetField("ID", 10); // rows are found by their old keys
    Table.Next();
    Table.Delete();
    Table.Append();
    // The log now holds three changes: 1 becomes 10, 2 is deleted, 2 is inserted. They must run
    // with the deletion before the insertion, or the primary key refuses the second 2.
    Table.FieldByName("ID").SetValue(2); // the number that just became free
    Table.FieldByName("NAME").SetValue("Ёлка");
    Table.ApplyUpdatesKIV("SERVERS", "ID"); // posts the new row
    EXPECT_EQ(Table.ChangeCount(), 0);
    EXPECT_EQ(RowsInFile(), "2,Ёлка,- 3,third,106 10,Архив,104");

    // Were the three changes still in the log, the insertion of 2 would run again here and hit the
    // primary key.
    Table.ApplyUpdatesKIV("SERVERS", "ID");
    Database.Disconnect();
    EXPECT_NO_THROW(Table.ApplyUpdatesKIV("SERVERS", "ID")); // nothing to write needs no database
    Database.Connect();
}

// One missing row fails the whole call. The update of row 1 could have been done alone, yet its
// port stays 104 in the file, and both changes stay in the log.
TEST_F(DataSetDatabase, UpdateOfARowThatIsGoneFailsAndChangesNothing)
{
    Table.Open("select * from SERVERS order by ID");
    // The rows already read stay in memory while the connection is closed, so the table still
    // shows row 2 after the script has deleted it.
    Database.Disconnect();
    File.RunSQL("delete from SERVERS where ID=2;");
    Database.Connect();

    SetField("PORT", 1);
    Table.Next();
    SetField("PORT", 2);
    EXPECT_THROW(Table.ApplyUpdatesKIV("SERVERS", "ID"), std::runtime_error);
    EXPECT_EQ(Table.ChangeCount(), 2);
    EXPECT_EQ(RowsInFile(), "1,Архив,104 3,third,106");
}

// A field is kept back in two ways: X by its kind, fkInternalCalc, and PORT by being named in the
// third argument. All three fields of row 1 are edited, but only NAME arrives and the port stays
// 104.
TEST_F(DataSetDatabase, HiddenAndInternalFieldsStayOutOfTheTable)
{
    // X is no column of the query, so it exists only because the fields are defined before Open.
    Table.SetFieldDefs({{"ID", ftInteger},
                        {"NAME", ftWideString, 40},
                        {"PORT", ftInteger},
                        {"X", ftObject, 0, fkInternalCalc}});
    Table.Open("select * from SERVERS order by ID");
    SetField("X", QVariant::fromValue(std::make_shared<int>(1)));
    SetField("PORT", 1);
    SetField("NAME", "shown");
    Table.ApplyUpdatesKIV("SERVERS", "ID", "PORT", nullptr);
    EXPECT_EQ(RowsInFile(), "1,shown,104 2,second,105 3,third,106");
}

TEST_F(DataSetDatabase, ActiveTransactionIsLeftToItsOwner)
{
    TIBTransaction transaction(Database);
    SetTransactionParams(transaction.Params, false);
    transaction.StartTransaction();
    Table.Open("select * from SERVERS order by ID", {}, &transaction);
    SetField("PORT", 1);
    // Had this call committed, the rollback below would have nothing to undo and port 1 would be
    // in the file.
    Table.ApplyUpdatesKIV("SERVERS", "ID", &transaction);
    EXPECT_TRUE(transaction.Active());
    transaction.Rollback();
    EXPECT_EQ(RowsInFile(), "1,Архив,104 2,second,105 3,third,106");

    Table.Open("select * from SERVERS", {}, &transaction); // not active: started and ended by the call
    EXPECT_FALSE(transaction.Active());
}

TEST_F(DataSetDatabase, OpensInAReadOnlyTransactionAndTellsOfTheFirstRow)
{
    int events = 0;
    Table.AfterOpen = [&] { ++events; };
    Table.AfterScroll = [&] { events += Table.Fields(2).AsInteger() * 10; };
    // The query asks the server about the very transaction it runs in. None is passed to Open, so
    // the answers describe the one that Open starts by itself.
    Table.Open("select MON$ISOLATION_MODE, MON$LOCK_TIMEOUT, MON$READ_ONLY from MON$TRANSACTIONS "
               "where MON$TRANSACTION_ID=CURRENT_TRANSACTION");
    EXPECT_EQ(Table.Fields(0).AsInteger(), 2); // read committed, record versions
    EXPECT_EQ(Table.Fields(1).AsInteger(), 0); // no wait
    EXPECT_EQ(Table.Fields(2).AsInteger(), 1);
    EXPECT_EQ(events, 10);
}

TEST_F(DataSetDatabase, AppendsBehindTheRowsOrReplacesThem)
{
    Table.Open("select ID, NAME from SERVERS where ID=3");
    // The last argument keeps the rows already there. The columns come in the other order on
    // purpose: values must be matched to fields by name, not by position.
    Table.Open("select NAME, ID from SERVERS where ID=1", {}, nullptr, true);
    ASSERT_EQ(Table.RecordCount(), 2);
    EXPECT_EQ(Table.FieldByName("ID").AsInteger(), 3);
    Table.Next();
    EXPECT_EQ(Table.FieldByName("ID").AsInteger(), 1);
    // Rows that were loaded are not changes, otherwise the next ApplyUpdatesKIV would insert them
    // a second time.
    EXPECT_EQ(Table.ChangeCount(), 0);

    // A failed Open that appends leaves the two rows alone, while a failed Open that replaces
    // leaves the table closed, so that old rows cannot pass for the new result.
    EXPECT_THROW(Table.Open("select * from MISSING", {}, nullptr, true), EIBError);
    EXPECT_EQ(Table.RecordCount(), 2);
    EXPECT_THROW(Table.Open("select * from MISSING"), EIBError);
    EXPECT_FALSE(Table.Active());
}

TEST_F(DataSetTypes, EveryColumnTypeHasItsField)
{
    // Field name, type, size and text. Size is the length for texts, the number of decimals for
    // exact numerics and 0 for the rest. J and K are both numeric(18), but 4 decimals give ftBCD
    // and 6 give ftFMTBcd. The 18 digits of J are more than a double can hold, so a detour through
    // one would show. A null text marks the columns compared by value after the loop.
    const std::tuple<const char *, TFieldType, int, const char *> expected[] = {
        {"A", ftWideString, 7, "a"},        {"B", ftWideString, 5, "b"},
        {"C", ftFloat, 0, "1.5"},           {"D", ftFloat, 0, "2.5"},
        {"E", ftSmallint, 0, "3"},          {"F", ftSmallint, 0, "-4"},
        {"G", ftInteger, 0, "5"},           {"H", ftBCD, 2, "-0.05"},
        {"I", ftLargeint, 0, "6000000000"}, {"J", ftBCD, 4, "12345678901234.5678"},
        {"K", ftFMTBcd, 6, "0.000007"},     {"L", ftDateTime, 0, nullptr},
        {"M", ftTime, 0, "06:30:00"},       {"N", ftDate, 0, nullptr},
        {"O", ftMemo, 0, "слово"},          {"P", ftBlob, 0, nullptr},
        {"Q", ftBoolean, 0, "True"}};
    Table.Open("select * from T");
    for (const auto &[name, type, size, text] : expected) {
        const TField &field = Table.FieldByName(name);
        EXPECT_EQ(field.DataType(), type) << name;
        EXPECT_EQ(field.Size(), size) << name;
        if (text) {
            EXPECT_EQ(field.AsString(), text) << name;
        }
    }
    EXPECT_TRUE(Table.FieldByName("A").Def().Required());
    EXPECT_FALSE(Table.FieldByName("B").Def().Required());
    EXPECT_EQ(Table.FieldByName("L").AsDateTime(), EncodeDate(2019, 9, 3) + EncodeTime(6, 30, 0, 0));
    EXPECT_EQ(Table.FieldByName("N").AsDateTime(), EncodeDate(2019, 9, 3));
    // The length is given because the first byte is zero; without it the literal would end there
    // and the array would be empty.
    EXPECT_EQ(Table.FieldByName("P").AsBytes(), QByteArray("\0\1", 2));

    // Each value goes back as it came.
    TkivClientDataSet copy;
    copy.Database = &Database;
    // No row matches, so this yields the fields of T without any rows, ready for Append.
    copy.Open("select * from T where A='none'");
    copy.Append();
    for (int i = 0; i < Table.FieldCount(); ++i)
        copy.Fields(i).SetValue(Table.Fields(i).Value());
    // The row needs a key of its own to be found again, which is why the comparison below starts
    // at field 1 and leaves A out.
    copy.FieldByName("A").SetValue("copy");
    copy.ApplyUpdatesKIV("T", "A");
    copy.Open("select * from T where A='copy'");
    for (int i = 1; i < Table.FieldCount(); ++i)
        EXPECT_EQ(CompareFieldValues(copy.Fields(i).Value(), Table.Fields(i).Value()), 0) << i;
}

// With LinkRemoteDB set, no Database is given: Open reads a whole table from a stream, and
// ApplyUpdatesKIV sends its changes as one. The two report failure differently. ApplyUpdatesKIV
// throws, while Open hands its text to ShowError and leaves the table closed.
TEST(DataSetLink, TakesThePlaceOfTheDatabase)
{
    struct TLink : ILinkRemoteDB {
        bool Works = true;
        int Changes = 0;
        bool OpenDataSet(TByteStream &stream, const QString &, const QVariantMap &,
                         QString &errorText) override
        {
            errorText = "нет связи";
            TkivClientDataSet table;
            table.AddField({"ID", ftInteger});
            table.CreateDataSet();
            table.SaveToStream(stream);
            return Works;
        }
        bool ApplyUpdates(TByteStream &delta, const QString &, const QString &, QString &errorText) override
        {
            // The text is filled in on success too, so only the returned value may decide whether
            // the call has failed.
            errorText = "отказано";
            TkivClientDataSet table;
            table.LoadFromStream(delta);
            // Summed over the calls: 1 after two calls to ApplyUpdatesKIV means that the second
            // had no change left to send.
            Changes += table.ChangeCount();
            return Works;
        }
    };
    const auto link = std::make_shared<TLink>();
    TkivClientDataSet table("words");
    table.LinkRemoteDB = link;
    table.Open("select");
    table.Append();
    table.FieldByName("ID").SetValue(1);
    table.ApplyUpdatesKIV("T", "ID");
    table.ApplyUpdatesKIV("T", "ID");
    EXPECT_EQ(link->Changes, 1);

    link->Works = false;
    table.Delete();
    EXPECT_THROW(table.ApplyUpdatesKIV("T", "ID"), std::runtime_error);
    QString shown;
    // The handler is static, so it serves every table, and it refers to a local variable. It must
    // be taken off before this test ends.
    TkivClientDataSet::ShowError = [&](const QString &text) { shown = text; };
    table.Open("select");
    TkivClientDataSet::ShowError = nullptr;
    EXPECT_EQ(shown, "Ошибка чтения данных в таблицу \"words\".\nнет связи");
    EXPECT_FALSE(table.Active());
}

// ApplyUpdatesKIV is not called here: after WriteThrough each Post and Delete reaches the file by
// itself, and no change is left in the log.
TEST_F(DataSetDatabase, StoresEachChangeBeforeItCounts)
{
    Table.WriteThrough("SERVERS", "ID");
    Table.Open("select ID, NAME, PORT from SERVERS order by ID");
    SetField("NAME", "Архив 2");
    Table.Last();
    Table.Delete();
    EXPECT_EQ(RowsInFile(), "1,Архив 2,104 2,second,105");

    // What the database refuses stays as it was typed, and nothing after it suffers.
    Table.Append();
    // Row 1 exists, so the primary key refuses this Post. The table stays in dsInsert with the
    // typed values, and it is enough to correct the number to 7 and post again.
    Table.FieldByName("ID").SetValue(1);
    Table.FieldByName("NAME").SetValue("новый");
    EXPECT_ANY_THROW(Table.Post());
    EXPECT_EQ(Table.State(), dsInsert);
    EXPECT_EQ(Table.FieldByName("NAME").AsString(), "новый");
    Table.FieldByName("ID").SetValue(7);
    Table.Post();
    EXPECT_EQ(Table.ChangeCount(), 0);
    EXPECT_EQ(RowsInFile(), "1,Архив 2,104 2,second,105 7,новый,-");
}

TEST_F(DataSetDatabase, ReadsAnewWhenAnotherProgramHasDeletedTheRow)
{
    Table.WriteThrough("SERVERS", "ID");
    Table.SetIndexFieldNames("PORT");
    Table.Open("select ID, NAME, PORT from SERVERS");
    // Both ends belong to the range, so rows 1 and 2 are visible and row 3 with port 106 is not.
    Table.SetRange({104}, {105});
    Database.Disconnect();
    File.RunSQL("delete from SERVERS where ID = 1; update SERVERS set NAME = 'другой' where ID = 2;");
    Database.Connect();
    Table.First();
    // The row to be written is gone, so unlike a refused insertion the typed text is dropped and
    // the rows are read anew. Index and range survive this: of the remaining ports 105 and 106
    // only the first lies within 104 to 105, hence one record.
    EXPECT_ANY_THROW(SetField("NAME", "пропал"));
    EXPECT_EQ(Table.State(), dsBrowse);
    EXPECT_EQ(Table.RecordCount(), 1);
    EXPECT_EQ(Table.FieldByName("NAME").AsString(), "другой");
    SetField("PORT", 104);
    EXPECT_EQ(RowsInFile(), "2,другой,104 3,third,106");
}

TEST_F(DataSetDatabase, WritesOverNothingThatAnotherProgramHasChanged)
{
    Table.WriteThrough("SERVERS", "ID");
    Table.SetIndexFieldNames("NAME");
    Table.Open("select ID, NAME, PORT from SERVERS");
    TkivClientDataSet other;
    other.Database = &Database;
    other.WriteThrough("SERVERS", "ID");
    other.Open("select * from SERVERS where ID = 2");
    other.Edit();
    other.FieldByName("NAME").SetValue("архив"); // another place in the list
    other.Post();

    // The first table has not read anew and still knows row 2 by its old name.
    Table.FindKey({"second"});
    // This succeeds although NAME differs in the database by now, because only the edited field is
    // compared with what was read.
    SetField("PORT", 1); // another field
    // Here the edited field itself is out of date: the table read "second" and the database holds
    // "архив". The refusal brings in the current value and stays on the row, although its place in
    // the index has moved. The same edit then passes, as it starts from what is really stored.
    EXPECT_ANY_THROW(SetField("NAME", "мой"));
    EXPECT_EQ(Table.FieldByName("NAME").AsString(), "архив");
    SetField("NAME", "мой");
    EXPECT_EQ(RowsInFile(), "1,Архив,104 2,мой,1 3,third,106");
}

TEST_F(DataSetDatabase, ConnectsAgainWhenTheServerHasDroppedTheConnection)
{
    Table.WriteThrough("SERVERS", "ID");
    // Deleting rows of MON$ATTACHMENTS makes the server end those connections. The condition
    // spares the administrator's own, which still has to commit.
    const auto drop = [this] {
        TIBDatabase administrator(File.FileName());
        TIBTransaction transaction(administrator);
        transaction.StartTransaction();
        TIBSQL(administrator, transaction,
               "delete from MON$ATTACHMENTS where MON$ATTACHMENT_ID <> current_connection")
            .ExecQuery();
        transaction.Commit();
    };
    // Dropped once before reading and once before writing, since Open and the write behind Post
    // must each be able to connect again.
    drop();
    Table.Open("select ID, NAME, PORT from SERVERS order by ID");
    drop();
    SetField("NAME", "новый");
    EXPECT_EQ(RowsInFile(), "1,новый,104 2,second,105 3,third,106");
}

TEST_F(DataSetDatabase, TextsAreTheSameInAnyCharacterSetOfTheConnection)
{
    for (const char *charset : {"UTF8", "NONE", "KOI8R", "UNICODE_FSS", "WIN1251"}) {
        Database.Disconnect();
        // The list is replaced, not added to, so lc_ctype is the only parameter left.
        Database.Params = {QString("lc_ctype=") + charset};
        Database.Connect();
        // The cast pads the five letters of "Архив" to eight with blanks, which must not show in
        // the field. The parameter is Cyrillic too, so a row is found only if text is converted on
        // its way in as well.
        Table.Open("select ID, NAME, NOTES, cast(NAME as char(8)) as PADDED from SERVERS where NAME = :NAME",
                   {{"NAME", "Архив"}});
        ASSERT_EQ(Table.RecordCount(), 1) << charset;
        // Size counts characters. In UTF8 a varchar(40) may take 160 bytes, and it must still say
        // 40.
        EXPECT_EQ(Table.FieldByName("NAME").Size(), 40) << charset;
        EXPECT_EQ(Table.FieldByName("PADDED").AsString(), "Архив") << charset;
        EXPECT_EQ(Table.FieldByName("NOTES").AsString(), "длинный текст") << charset;
        SetField("NOTES", "ещё один");
        Table.ApplyUpdatesKIV("SERVERS", "ID");
        Table.Open("select NOTES from SERVERS where ID = 1");
        EXPECT_EQ(Table.FieldByName("NOTES").AsString(), "ещё один") << charset;
        Database.Disconnect();
        // Read past the table's own connection: a conversion that is wrong in both directions
        // would cancel itself out in the check above.
        EXPECT_EQ(File.RunSQL("select cast(NOTES as varchar(20)) from SERVERS where ID = 1;").toStdString(),
                  "ещё один")
            << charset;
        // The next character set expects the first text again.
        File.RunSQL("update SERVERS set NOTES = 'длинный текст' where ID = 1;");
    }
}

TEST_F(DataSetDatabase, StoresChangesTogetherOrNotAtAll)
{
    Table.WriteThrough("SERVERS", "ID");
    Table.Open("select ID, NAME, PORT from SERVERS order by ID");
    // Two writes to two rows. With 1 the second one meets the key of the first row after the port
    // has already been written, so both must be undone; 4 is free and both stay.
    const auto renumber = [this](int lastID) {
        Table.First();
        SetField("PORT", 1);
        Table.Last();
        SetField("ID", lastID);
    };
    EXPECT_ANY_THROW(Table.StoreTogether([&] { renumber(1); }));
    EXPECT_EQ(RowsInFile(), "1,Архив,104 2,second,105 3,third,106");
    // 106 is the port of row 3: the table stays on the row where the failure came and does not
    // return to the first.
    EXPECT_EQ(Table.FieldByName("PORT").AsInteger(), 106);
    Table.StoreTogether([&] { renumber(4); });
    EXPECT_EQ(RowsInFile(), "1,Архив,1 2,second,105 4,third,106");
}
