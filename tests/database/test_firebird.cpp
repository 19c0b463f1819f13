/*
 * Exercises the layer beneath the data sets on a temporary Firebird file: statements with named
 * parameters, transactions, blobs and the retry on a locked row. Each test starts the fixture's
 * transaction itself, because the constructor only sets its parameters and connects. Results are
 * read back within the same transaction, or through RunSQL once Disconnect has committed. The last
 * test needs no database and checks only how named parameters are rewritten.
 */
#include "database/ib_sql_text.h"
#include "database/ib_utils.h"
#include "support/firebird_database.h"
#include "support/memory.h"

#include <gtest/gtest.h>

#include <thread>

namespace {

// The body of the procedure contains semicolons, so the terminator is changed to ^ around it;
// otherwise the script would be cut in the middle of the procedure.
const char kTables[] = R"(
    create table SETTINGS (ID integer not null primary key, NAME varchar(40), CREATED timestamp);
    create table IMAGES (ID integer not null primary key, DATA blob sub_type 0, WORDS blob sub_type 1);
    set term ^;
    create procedure TWICE (N integer) returns (M integer) as begin M = N * 2; end^
    set term ;^
    insert into SETTINGS (ID, NAME) values (1, 'Модуль диагностики');)";

struct Firebird : testing::Test {
    TTestDatabase File{kTables};
    TIBDatabase Database;
    TIBTransaction Transaction{Database};

    Firebird()
    {
        SetDefaultDatabaseParams(Database, File.FileName());
        SetTransactionParams(Transaction.Params, false);
        Database.Connect();
    }

    // Commits before it closes the connection, so work still open is kept and a script run
    // afterwards can see it.
    void Disconnect()
    {
        if (Transaction.Active())
            Transaction.Commit();
        Database.Disconnect();
    }

    // Each Write makes one segment of the blob, and the test of the stream counts on these
    // borders.
    TBlobID WriteSegments(std::initializer_list<std::string_view> segments)
    {
        TIBBlobWriter writer(Database, Transaction);
        for (const std::string_view segment : segments)
            writer.Write(segment.data(), segment.size());
        return writer.Finish();
    }
};

} // namespace

TEST_F(Firebird, TextsAndDatesTravelBothWays)
{
    const TDateTime moment = EncodeDate(1982, 4, 1) + EncodeTime(6, 30, 1, 250);
    Transaction.StartTransaction();
    {
        // Only the first :ID is a parameter; those in the quotes and in the comment are plain
        // text. It is set as "id" below, so case does not matter in names.
        TIBSQL query(Database, Transaction,
                     "select NAME from SETTINGS where ID=:ID and NAME<>':ID' /* :ID */");
        query.SetParam("id", 1);
        query.ExecQuery();
        ASSERT_FALSE(query.Eof());
        EXPECT_EQ(query.Fields(0).AsString(), "Модуль диагностики");
        EXPECT_EQ(query.FindFieldByName("MISSING"), nullptr);
        query.Next();
        EXPECT_TRUE(query.Eof());

        TIBSQL insert(Database, Transaction, "insert into SETTINGS values (:ID, :NAME, :CREATED)");
        insert.SetParams({{"ID", 2}, {"NAME", "Ёлкин №5"}, {"CREATED", moment}});
        insert.ExecQuery();
        EXPECT_EQ(insert.RowsAffected(), 1);

        query.SetSQL("select CREATED from SETTINGS where ID=2");
        query.ExecQuery();
        EXPECT_EQ(query.Fields(0).AsDateTime(), moment);
    }
    Disconnect();
    // Firebird keeps ten-thousandths of a second, so the 250 milliseconds read as .2500.
    EXPECT_EQ(File.RunSQL("select NAME, CREATED from SETTINGS where ID=2;"),
              "Ёлкин №5 1982-04-01 06:30:01.2500");
}

TEST_F(Firebird, ProcedureGivesItsRow)
{
    Transaction.StartTransaction();
    TIBSQL query(Database, Transaction, "execute procedure TWICE(:N)");
    // The second round must give 8 and not the 42 left from the first, though the statement is
    // neither closed nor made anew.
    for (const int n : {21, 4}) {
        query.SetParam(0, n);
        query.ExecQuery();
        EXPECT_EQ(query.Fields(0).AsInteger(), 2 * n);
    }
}

TEST_F(Firebird, StatementOutlivesItsConnection)
{
    // Made once, before any transaction is active. In the second round the same object must work
    // on a connection that did not exist when it first ran.
    TIBSQL query(Database, Transaction, "select count(*) from SETTINGS");
    for (int i = 0; i < 2; ++i) {
        Transaction.StartTransaction();
        query.ExecQuery();
        EXPECT_EQ(query.Fields(0).AsInteger(), 1);
        Disconnect();
        EXPECT_FALSE(Database.TestConnected());
        Database.Connect();
        EXPECT_TRUE(Database.TestConnected());
    }
}

TEST_F(Firebird, ReadAndWriteTransactionsRunSideBySide)
{
    TIBTransaction reading(Database);
    SetTransactionParams(reading.Params, true);
    EXPECT_EQ(reading.Params, QStringList({"read_committed", "rec_version", "nowait", "read"}));
    reading.StartTransaction();
    Transaction.StartTransaction();

    // Isolation 2: read committed with record versions; time limit 0: no wait.
    const QString ownParams = "select MON$ISOLATION_MODE*100 + MON$LOCK_TIMEOUT*10 + MON$READ_ONLY "
                              "from MON$TRANSACTIONS where MON$TRANSACTION_ID=CURRENT_TRANSACTION";
    // Isolation, time limit and read-only flag in one number: 2*100 + 0*10 + 1 = 201 for reading,
    // and 200 for writing.
    for (const auto &[transaction, expected] : {std::pair{&reading, 201}, std::pair{&Transaction, 200}}) {
        TIBSQL query(Database, *transaction, ownParams);
        query.ExecQuery();
        EXPECT_EQ(query.Fields(0).AsInteger(), expected);
    }

    TIBSQL write(Database, Transaction, "update SETTINGS set NAME='new'");
    write.ExecQuery();
    TIBSQL read(Database, reading, "select NAME from SETTINGS");
    read.ExecQuery();
    // The update is not committed yet, so the reader gets the old version at once. After the
    // commit the same reading transaction sees the new one as soon as it executes again.
    EXPECT_EQ(read.Fields(0).AsString(), "Модуль диагностики");
    Transaction.Commit();
    read.ExecQuery();
    EXPECT_EQ(read.Fields(0).AsString(), "new");
    TIBSQL forbidden(Database, reading, "delete from SETTINGS");
    EXPECT_THROW(forbidden.ExecQuery(), EIBError);
}

TEST_F(Firebird, RetriesWhileSomebodyHoldsTheRow)
{
    TIBTransaction other(Database);
    other.StartTransaction();
    TIBSQL lock(Database, other, "update SETTINGS set NAME='locked'");
    lock.ExecQuery();

    Transaction.StartTransaction();
    TIBSQL update(Database, Transaction, "update SETTINGS set NAME='mine'");
    try {
        // Nobody releases the row during this call, so it has to give up, with the given text in
        // front of the server's own.
        ExecQueryRetry(update, "Ошибка записи.", 20, 5);
        FAIL();
    } catch (const std::runtime_error &error) {
        EXPECT_TRUE(QString(error.what()).startsWith("Ошибка записи. deadlock")) << error.what();
    }
    // Lets go of the row while the main thread is already retrying. The same statement and
    // transaction must then succeed, although they have failed before.
    std::thread holder([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        other.Rollback();
    });
    ExecQueryRetry(update, "Ошибка записи.", 60000, 5);
    holder.join();
    EXPECT_EQ(update.RowsAffected(), 1);
}

TEST_F(Firebird, BlobStreamFetchesOnlyWhatIsRead)
{
    Transaction.StartTransaction();
    // Segments of 4, 4 and 2 bytes. The size is known before anything is fetched.
    TBlobImageReadStream stream(Database, Transaction, WriteSegments({"abcd", "efgh", "ij"}));
    EXPECT_EQ(stream.Size(), 10);
    EXPECT_EQ(stream.FetchedSize(), 0);
    std::string read;
    std::vector<std::int64_t> fetched;
    for (char c; stream.Read(&c, 1) == 1; read += c) {
        // Notes the fetched size only when it changes: 4 with the first letter, 8 with the fifth,
        // 10 with the ninth. One fetch for the whole blob would give a single entry.
        if (fetched.empty() || fetched.back() != stream.FetchedSize())
            fetched.push_back(stream.FetchedSize());
    }
    EXPECT_EQ(read, "abcdefghij");
    EXPECT_EQ(fetched, (std::vector<std::int64_t>{4, 8, 10}));
    // Going back after the end must work as well; from position 3 there are 10 - 3 = 7 bytes left.
    stream.SetPosition(3);
    EXPECT_EQ(stream.ReadBuffer(7).Size(), 7U);
}

TEST_F(Firebird, BlobsOfAnyLengthComeBack)
{
    Transaction.StartTransaction();
    const TIBSQL statement(Database, Transaction);
    // 65535 bytes is the most that one segment can hold, so 65536 is the first length that needs
    // two.
    for (const std::size_t size : {0, 1, 65535, 65536, 200000}) {
        std::string data(size, 'x');
        // Neighbouring bytes differ by 3 or 4, so data shifted by one place would show.
        for (std::size_t i = 0; i < size; ++i)
            data[i] = static_cast<char>(i * 31 >> 3);
        const TBlobID id = WriteBlobFromString(statement, data);
        // Even an empty blob gets an identifier of its own, which tells it from none.
        EXPECT_NE(id, TBlobID());
        EXPECT_EQ(ReadBlobToString(Database, Transaction, id), data);
    }
}

TEST_F(Firebird, LargeBlobIsHeldOnce)
{
    constexpr std::int64_t kSize = 100 << 20;
    constexpr std::int64_t kOther = 45 << 20; // the engine's page cache above all
    const QByteArray data(kSize, 'x');
    if (!ResetPeakMemory())
        GTEST_SKIP() << "the system does not measure it";
    // Taken when the 100 MB of data already exist, so only what the calls add is counted. Storing
    // may not copy the data, as 45 MB is less than one copy; reading may add the one copy it
    // returns.
    const std::int64_t before = PeakMemory();
    Transaction.StartTransaction();
    TIBSQL insert(Database, Transaction, "insert into IMAGES (ID, DATA) values (1, :DATA)");
    insert.SetParam("DATA", data);
    insert.ExecQuery();
    EXPECT_LT(PeakMemory() - before, kOther);

    TIBSQL select(Database, Transaction, "select DATA from IMAGES");
    select.ExecQuery();
    const std::string read = ReadBlobToString(select, select.Fields(0));
    EXPECT_LT(PeakMemory() - before, kSize + kOther);
    // Compared as a plain condition, because EXPECT_EQ would print both texts of 100 MB on
    // failure.
    EXPECT_TRUE(std::string_view(data.constData(), kSize) == read);
}

TEST(SQLText, NamesBecomeMarks)
{
    QStringList names;
    EXPECT_EQ(ReplaceNamedParams(
                  "select ':A', \":B\" -- :C\n from T where A=:A and B>=:b_1 or C=? or :A is null", names),
              "select ':A', \":B\" -- :C\n from T where A=? and B>=? or C=? or ? is null");
    // One name for each mark, in order: a bare ? has an empty name, and a repeated :A is listed
    // twice, since each mark needs its own value.
    EXPECT_EQ(names, QStringList({"A", "b_1", "", "A"}));
}
