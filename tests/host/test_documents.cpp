/*
 * Takes the shell commands out of the comments in host.sql, runs them in a temporary folder and
 * then uses the resulting host database through the module's own database classes. One row goes in
 * through isql and comes back through a query, which shows that the Cyrillic section name survives
 * both ways.
 */
#include "database/ib_sql.h"
#include "database/ib_utils.h"
#include "support/firebird_database.h"

#include <QCoreApplication>
#include <QFile>

#include <gtest/gtest.h>

// As a host's developer copies them.
TEST(HostDocuments, CommandsMakeDatabasesThatTheModuleCanUse)
{
    const QString documents = QCoreApplication::applicationDirPath() + "/docs/databases/";
    QFile script(documents + "host.sql");
    ASSERT_TRUE(script.open(QFile::ReadOnly));
    QString commands;
    // Commands are the lines that begin with two dashes and five spaces, and mid(7) cuts off just
    // those. Reading ends after a line that closes with "done", or at the end of the file.
    while (!commands.endsWith("done\n") && !script.atEnd())
        if (const QString line = QString::fromUtf8(script.readLine()); line.startsWith("--     "))
            commands += line.mid(7);
    const TTestDatabase engine(""); // and a folder
    const QString folder = engine.FileName().section('/', 0, -2);
    // After -c, sh takes the next argument as $0 and the one after it as $1. The documents path
    // ends in a slash, so "$0"*.sql matches the scripts in it.
    RunProgram("sh", {"-ec", "cp \"$0\"*.sql \"$1\"; cd \"$1\"\n" + commands, documents, folder});

    const QString section = "Модуль диагностики";
    RunProgram("isql-fb", {"-quiet", "-bail", "-ch", "UTF8", folder + "/host.fdb"},
               ("insert into ARM_CONFIG values ('" + section + "', 'ImageDatabaseProp', 'x');").toUtf8());
    TIBDatabase host;
    SetDefaultDatabaseParams(host, folder + "/host.fdb");
    host.Connect();
    TIBTransaction transaction(host);
    transaction.StartTransaction();
    TIBSQL query(host, transaction, "select PARAMS_VALUE from ARM_CONFIG where PARAMS_SECTION = :SN");
    query.SetParam(0, section);
    query.ExecQuery();
    ASSERT_FALSE(query.Eof());
    EXPECT_EQ(query.Fields(0).AsString(), "x");
    for (const char *name : {"image_volume", "image_properties", "dicom_archive"})
        EXPECT_TRUE(QFile::exists(folder + '/' + name + ".fdb")) << name;
}
