/*
 * Lets the server's database layer work on a Firebird file. Each call that runs a statement opens
 * a connection of its own, so calls share nothing but the file name and the list of statements.
 * ExecSQL and the two name queries go through Run, which commits; SumitSQL returns its rows as a
 * data set.
 */
#pragma once

#include "database/ib_utils.h"
#include "network/server/database_operator.h"
#include "support/firebird_database.h"

inline constexpr int FirebirdType = 7;

// Runs the server's statements in a real database, each in a transaction of its own.
class TFirebirdOperator : public TCustomDicomDatabaseOperator {
public:
    explicit TFirebirdOperator(const QString &fileName) : FFileName(fileName) {}

    void ExecSQL(const QString &, const QString &sql, TDicomAttribute *) override
    {
        // Noted before it runs, so that a statement that raises is in the list too.
        Statements.append(sql);
        Run(sql);
    }
    QStringList GetTableNames(const QString &) override
    {
        return Run("select rdb$relation_name from rdb$relations");
    }
    QStringList GetTableFieldNames(const QString &, const QString &table) override
    {
        return Run("select rdb$field_name from rdb$relation_fields where rdb$relation_name='" + table + "'");
    }
    TDicomDatabaseParams GetDBParams(const QString &) override { return {FirebirdType, {}}; }

    TDataSetPtr SumitSQL(const QString &, const QString &sql, int, bool, TDicomAttribute *) override
    {
        TIBDatabase database;
        SetDefaultDatabaseParams(database, FFileName);
        database.Connect();
        TIBTransaction transaction(database);
        auto rows = std::make_unique<TkivClientDataSet>();
        rows->Database = &database;
        rows->Open(sql, {}, &transaction);
        // The rows outlive the local database, so their pointer to it is cleared first.
        rows->Database = nullptr;
        return rows;
    }

    QStringList Statements;

private:
    QStringList Run(const QString &sql)
    {
        TIBDatabase database;
        SetDefaultDatabaseParams(database, FFileName);
        database.Connect();
        TIBTransaction transaction(database);
        transaction.StartTransaction();
        QStringList rows;
        {
            // The block destroys the query before the transaction commits.
            TIBSQL query(database, transaction, sql);
            query.ExecQuery();
            // Rows are read only for text that begins with "select" in small letters, and only
            // their first column; system tables pad names with blanks, hence the trimming.
            for (; sql.startsWith("select") && !query.Eof(); query.Next())
                rows.append(query.Fields(0).AsString().trimmed());
        }
        transaction.Commit();
        return rows;
    }

    QString FFileName;
};
