#include "network/server/server_database.h"

#include "network/schema/parser.h"

#include <stdexcept>

void TDicomServerDatabase::DoExecSQL(TDicomClientThread *thread, const QString &database, const QString &sql,
                                     TDicomAttribute *params)
{
    if (DatabaseOperator)
        DatabaseOperator->ExecSQL(database, sql, params);
    else if (OnDatabaseExecSQL)
        OnDatabaseExecSQL(thread, database, sql, params);
}

QString TDicomServerDatabase::DoExecProc(TDicomClientThread *thread, const QString &database,
                                         const QString &procedure, const QString &output,
                                         TDicomAttribute *params)
{
    if (DatabaseOperator)
        return DatabaseOperator->ExecProc(database, procedure, output, params);
    return OnDatabaseExecProc ? OnDatabaseExecProc(thread, database, procedure, output, params) : QString();
}

TDicomServerDatabase::TDataSetPtr
TDicomServerDatabase::DoSumitSQL(TDicomClientThread *thread, const QString &database, const QString &sql,
                                 int fetchCount, bool multiDatabase, TDicomAttribute *params)
{
    if (DatabaseOperator)
        return DatabaseOperator->SumitSQLToMemDataset(database, sql, fetchCount, multiDatabase, {}, params);
    return OnDatabaseSumitSQL ? OnDatabaseSumitSQL(thread, database, sql, fetchCount, multiDatabase, params)
                              : nullptr;
}

int TDicomServerDatabase::DoGetGenID(const QString &database, const QString &table, const QString &field,
                                     bool autoInc, int setValue)
{
    if (DatabaseOperator)
        return DatabaseOperator->GetGenID(database, table, field, autoInc, setValue);
    return OnDatabaseGetGenID ? OnDatabaseGetGenID(database, table, field, autoInc, setValue) : 0;
}

QStringList TDicomServerDatabase::GetDatabaseTableNames(const QString &database)
{
    if (DatabaseOperator)
        return DatabaseOperator->GetTableNames(database);
    return OnDatabaseGetTableNames ? OnDatabaseGetTableNames(database) : QStringList();
}

QStringList TDicomServerDatabase::GetDatabaseFieldNames(const QString &database, const QString &table)
{
    if (DatabaseOperator)
        return DatabaseOperator->GetTableFieldNames(database, table);
    return OnDatabaseGetTableFieldNames ? OnDatabaseGetTableFieldNames(database, table) : QStringList();
}

TDicomDatabaseParams TDicomServerDatabase::GetDatabaseParams(const QString &database)
{
    if (DatabaseOperator)
        return DatabaseOperator->GetDBParams(database);
    return OnDatabaseGetDatabaseParams ? OnDatabaseGetDatabaseParams(database) : TDicomDatabaseParams();
}

void TDicomServerDatabase::ClearSQLDefine()
{
    const std::lock_guard lock(SchemaLock);
    FBasicSQLData.Clear();
}

void TDicomServerDatabase::AddSQLDefine(const QString &schema)
{
    TBrlSQLData scratch;
    TBrlSQLParser test(scratch, schema);
    test.Parse();
    if (!test.Successful())
        throw std::runtime_error(test.Listing().toStdString());
    const std::lock_guard lock(SchemaLock);
    TBrlSQLParser(FBasicSQLData, schema).Parse();
}

TBrlTable *TDicomServerDatabase::FindTaskSQL(const QString &name)
{
    const std::lock_guard lock(SchemaLock);
    TBrlTable *table = FBasicSQLData.TableGroup.GetByName(name);
    return table || !OnDatabaseFindBrlTableData ? table : OnDatabaseFindBrlTableData(name);
}

void TDicomServerDatabase::AddCacheDataset(const QString &name, TDataSetPtr dataSet)
{
    const std::lock_guard lock(FCacheLock);
    FCache[name] = std::make_shared<TQwmThreadDataSet>(std::move(dataSet));
}

std::shared_ptr<TQwmThreadDataSet> TDicomServerDatabase::FindCacheDataset(const QString &name)
{
    const std::lock_guard lock(FCacheLock);
    const auto found = FCache.find(name);
    return found == FCache.end() ? nullptr : found->second;
}

void TDicomServerDatabase::ClearCache()
{
    const std::lock_guard lock(FCacheLock);
    FCache.clear();
}
