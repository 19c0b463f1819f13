/*
 * Checks how TDicomServerCore turns schema texts into tables and brings a database into line with
 * them, without any client connected. AddSQLDefine takes the schema, FindTaskSQL finds a table in
 * it, and CheckIfDatasetExists sends the SQL that is needed. That SQL goes either to a real
 * Firebird database through DatabaseOperator or to handlers that stand in for one. The last case
 * is about the cache of data sets, which are lent out under a lock.
 */
#include "network/firebird_operator.h"
#include "network/schema_texts.h"
#include "network/server/dicom_server.h"
#include "support/errors.h"

#include <gtest/gtest.h>

#include <thread>

namespace {

// The fields are appended straight after NOT NULL, so a text that is not empty must begin with a
// comma.
QString Schema(const QString &fields, const QString &states = {})
{
    QString table = TableText("VISITS", "ID INT NOT NULL" + fields);
    table.replace("PLUGIN IS P", "PLUGIN IS P AUTOCREATE").replace("USERGROUP", states + " USERGROUP");
    return "TABLEGROUP T { " + table + " }";
}

} // namespace

TEST(ServerDatabase, KeepsTablesInLineWithTheSchema)
{
    const TTestDatabase database("create table OTHER (ID integer);");
    const auto connection = std::make_shared<TFirebirdOperator>(database.FileName());
    TDicomServerCore server;
    server.DatabaseOperator = connection;
    server.AddSQLDefine(Schema(", NAME VARCHAR(20) ASC"));
    server.CheckIfDatasetExists(*server.FindTaskSQL("VISITS"));
    EXPECT_EQ(connection->Statements, QStringList()); // only when it is asked for

    // From here on the check may change the database; the call above sent no statement without
    // this flag.
    server.ForceCheckTableBeforeOpen = true;
    server.CheckIfDatasetExists(*server.FindTaskSQL("VISITS"));
    // The row is stored before the new columns exist, so the select further down shows what an
    // existing row gets in them.
    database.RunSQL("insert into VISITS (ID, NAME) values (1, 'a');");

    server.AddSQLDefine(
        Schema(", NAME VARCHAR(20) ASC, DOCTOR VARCHAR(20) DEFAULT \"O'Neil\", N INT DEFAULT '7' DESC, "
               "M INT DEFAULT '1; drop table OTHER'",
               "STATE FIELD STEP { Opened = 3 COLOR Red } PROFILE FIELD WARD ( Heart < VALUE = 5 > )"));
    server.CheckIfDatasetExists(*server.FindTaskSQL("VISITS"));
    // The quote in O'Neil survives. M's default is no number, so M stays null and the text after
    // its semicolon is not taken as a value. STEP gets 3 from its state and WARD 5 from its
    // profile.
    EXPECT_EQ(database.RunSQL("select DOCTOR, N, M, STEP, WARD from VISITS;"), "O'Neil 7 <null> 3 5");
    // Read from Firebird's own list of indices; one left out or made twice changes the number.
    EXPECT_EQ(database.RunSQL("select count(*) from rdb$indices where rdb$relation_name='VISITS';"), "8");

    // Once table and schema agree, another check must send nothing more.
    const qsizetype count = connection->Statements.size();
    server.CheckIfDatasetExists(*server.FindTaskSQL("VISITS"));
    EXPECT_EQ(connection->Statements.size(), count);
}

TEST(ServerDatabase, TriesAFailedCheckAgain)
{
    TDicomServerCore server;
    server.ForceCheckTableBeforeOpen = true;
    bool busy = true;
    QStringList done;
    // While busy is set the handler throws before it notes the statement, so done holds only those
    // that went through.
    server.OnDatabaseExecSQL = [&](TDicomClientThread *, const QString &, const QString &sql,
                                   TDicomAttribute *) {
        if (busy)
            throw std::runtime_error("object is in use");
        done.append(sql);
    };
    // With an owner, only the owner's table counts.
    server.OnDatabaseGetDatabaseParams = [](const QString &) {
        return TDicomDatabaseParams{0, {"OWNER=DBO"}};
    };
    // VISITS is listed without its owner, so the check must still create DBO.VISITS.
    server.OnDatabaseGetTableNames = [](const QString &) { return QStringList{"VISITS"}; };
    server.AddSQLDefine(Schema(""));
    TBrlTable &table = *server.FindTaskSQL("VISITS");
    EXPECT_EQ(ErrorOf([&] { server.CheckIfDatasetExists(table); }), "object is in use");
    busy = false;
    // Had the failed check been remembered as done, no statement would come now.
    server.CheckIfDatasetExists(table);
    ASSERT_EQ(done.size(), 1);
    EXPECT_TRUE(done[0].startsWith("CREATE TABLE DBO.VISITS(")) << done[0].toStdString();
}

TEST(ServerDatabase, TakesSchemasWholeOrNotAtAll)
{
    TDicomServerCore server;
    // The first group is valid, yet the unfinished second one must keep both out.
    EXPECT_TRUE(
        ErrorOf([&] { server.AddSQLDefine(Schema("") + " TABLEGROUP"); }).starts_with("*** Errors ***"));
    EXPECT_EQ(server.FindTaskSQL("VISITS"), nullptr);
    server.AddSQLDefine(Schema(""));
    EXPECT_NE(server.FindTaskSQL("VISITS"), nullptr);
    server.ClearSQLDefine();
    EXPECT_EQ(server.FindTaskSQL("VISITS"), nullptr);
}

TEST(ServerDatabase, LendsACachedDataSetToOneAtATime)
{
    TDicomServerCore server;
    server.AddCacheDataset("A", std::make_unique<TkivClientDataSet>());
    // Names in the cache are case-sensitive.
    EXPECT_EQ(server.FindCacheDataset("a"), nullptr);
    const std::shared_ptr<TQwmThreadDataSet> held = server.FindCacheDataset("A");
    held->Unlock(); // nothing to do, and no second place
    // Had the Unlock above added a place, TryLock below would succeed although the lock is held
    // here.
    held->Lock();
    server.ClearCache(); // leaves it to its user
    EXPECT_FALSE(held->TryLock(std::chrono::milliseconds(1)));
    EXPECT_EQ(ErrorOf([&] { held->SetDataset(nullptr); }), "Dataset is locked and cant be changed.");
    // Whether this thread waits or comes after the Unlock, it gets the lock and ends still holding
    // it.
    std::thread next([&] { held->Lock(); });
    held->Unlock();
    next.join();
    // Releases the lock that the other thread took, so a lock is not tied to the thread that took
    // it.
    held->Unlock();
    EXPECT_FALSE(held->IsLocked());
}
