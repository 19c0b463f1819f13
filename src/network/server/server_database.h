#pragma once

#include "network/schema/schema_data.h"
#include "network/server/database_operator.h"
#include "network/server/thread_data_set.h"

#include <functional>
#include <map>
#include <mutex>

class TDicomClientThread;

// The way from a server's private services to its databases: an operator, or else
// single events. Without either, nothing happens and results are empty or 0.
class TDicomServerDatabase {
public:
    using TDataSetPtr = TCustomDicomDatabaseOperator::TDataSetPtr;

    std::shared_ptr<TCustomDicomDatabaseOperator> DatabaseOperator;
    std::function<void(TDicomClientThread *, const QString &database, const QString &sql,
                       TDicomAttribute *params)>
        OnDatabaseExecSQL;
    std::function<QString(TDicomClientThread *, const QString &database, const QString &procedure,
                          const QString &output, TDicomAttribute *params)>
        OnDatabaseExecProc;
    std::function<TDataSetPtr(TDicomClientThread *, const QString &database, const QString &sql,
                              int fetchCount, bool multiDatabase, TDicomAttribute *params)>
        OnDatabaseSumitSQL;
    std::function<int(const QString &database, const QString &table, const QString &field, bool autoInc,
                      int setValue)>
        OnDatabaseGetGenID;
    std::function<QStringList(const QString &database)> OnDatabaseGetTableNames;
    std::function<QStringList(const QString &database, const QString &table)> OnDatabaseGetTableFieldNames;
    std::function<TDicomDatabaseParams(const QString &database)> OnDatabaseGetDatabaseParams;
    // A table that the schema does not have, or null. It stays its giver's.
    std::function<TBrlTable *(const QString &name)> OnDatabaseFindBrlTableData;

    void DoExecSQL(TDicomClientThread *thread, const QString &database, const QString &sql,
                   TDicomAttribute *params);
    QString DoExecProc(TDicomClientThread *thread, const QString &database, const QString &procedure,
                       const QString &output, TDicomAttribute *params);
    TDataSetPtr DoSumitSQL(TDicomClientThread *thread, const QString &database, const QString &sql,
                           int fetchCount, bool multiDatabase, TDicomAttribute *params);
    int DoGetGenID(const QString &database, const QString &table, const QString &field, bool autoInc,
                   int setValue);
    QStringList GetDatabaseTableNames(const QString &database);
    QStringList GetDatabaseFieldNames(const QString &database, const QString &table);
    TDicomDatabaseParams GetDatabaseParams(const QString &database);

    // Held while a table of the schema is in use: another thread may define it anew.
    std::recursive_mutex SchemaLock;
    void ClearSQLDefine();
    void AddSQLDefine(const QString &schema); // all of it, or none and the parser's listing is raised
    TBrlTable *FindTaskSQL(const QString &name);

    // Makes the table in its database or adds the columns that it lacks, once for each
    // definition. Only for tables that allow it, and only when this is set.
    bool ForceCheckTableBeforeOpen = false;
    void CheckIfDatasetExists(TBrlTable &table);

    void AddCacheDataset(const QString &name, TDataSetPtr dataSet); // in place of one of that name
    std::shared_ptr<TQwmThreadDataSet> FindCacheDataset(const QString &name);
    void ClearCache();

protected:
    ~TDicomServerDatabase() = default;
    virtual void LogTableCheck(const QString &message) = 0;

private:
    TBrlSQLData FBasicSQLData;
    std::mutex FCacheLock;
    std::map<QString, std::shared_ptr<TQwmThreadDataSet>> FCache;
};
