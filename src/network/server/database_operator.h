#pragma once

#include "database/client_dataset.h"

#include <QStringList>

#include <memory>

class TDicomAttribute;

// What a server knows of a database.
struct TDicomDatabaseParams {
    int Type = 0;
    QStringList Values; // "owner=DBO", "tablespace=DATA"

    int Kind() const { return Type + 1; } // as the schema counts
    QString Value(const QString &name) const;
};

// Runs what peers ask of the server's databases. Its descendants choose what they
// support; calls come from many threads at once. params may be null.
class TCustomDicomDatabaseOperator {
public:
    using TDataSetPtr = std::unique_ptr<TkivClientDataSet>;

    virtual ~TCustomDicomDatabaseOperator() = default;
    virtual TDataSetPtr SumitSQL(const QString &database, const QString &sql, int fetchCount,
                                 bool multiDatabase, TDicomAttribute *params);
    virtual TDataSetPtr SumitSQLToMemDataset(const QString &database, const QString &sql, int fetchCount,
                                             bool multiDatabase, const QString &orderBy,
                                             TDicomAttribute *params);
    virtual void ExecSQL(const QString &database, const QString &sql, TDicomAttribute *params);
    virtual QString ExecProc(const QString &database, const QString &procedure, const QString &output,
                             TDicomAttribute *params);
    virtual int GetGenID(const QString &database, const QString &table, const QString &field, bool autoInc,
                         int setValue);
    virtual QStringList GetTableNames(const QString &database);
    virtual QStringList GetTableFieldNames(const QString &database, const QString &table);
    virtual TDicomDatabaseParams GetDBParams(const QString &database);
};
