#include "network/server/database_operator.h"

QString TDicomDatabaseParams::Value(const QString &name) const
{
    for (const QString &line : Values) {
        if (line.startsWith(name + "=", Qt::CaseInsensitive))
            return line.mid(name.size() + 1);
    }
    return {};
}

TCustomDicomDatabaseOperator::TDataSetPtr
TCustomDicomDatabaseOperator::SumitSQL(const QString &, const QString &, int, bool, TDicomAttribute *)
{
    return nullptr;
}

TCustomDicomDatabaseOperator::TDataSetPtr
TCustomDicomDatabaseOperator::SumitSQLToMemDataset(const QString &database, const QString &sql,
                                                   int fetchCount, bool multiDatabase, const QString &,
                                                   TDicomAttribute *params)
{
    return SumitSQL(database, sql, fetchCount, multiDatabase, params);
}

void TCustomDicomDatabaseOperator::ExecSQL(const QString &, const QString &, TDicomAttribute *) {}

QString TCustomDicomDatabaseOperator::ExecProc(const QString &, const QString &, const QString &,
                                               TDicomAttribute *)
{
    return {};
}

int TCustomDicomDatabaseOperator::GetGenID(const QString &, const QString &, const QString &, bool, int)
{
    return 1;
}

QStringList TCustomDicomDatabaseOperator::GetTableNames(const QString &)
{
    return {};
}

QStringList TCustomDicomDatabaseOperator::GetTableFieldNames(const QString &, const QString &)
{
    return {};
}

TDicomDatabaseParams TCustomDicomDatabaseOperator::GetDBParams(const QString &)
{
    return {};
}
