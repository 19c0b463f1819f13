#pragma once

#include "database/field.h"
#include "database/ib_sql.h"

#include <map>
#include <memory>
#include <stdexcept>

// Another program has deleted the row or changed what was to be changed here.
struct TRecordChangedError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// Writes changed rows to a database table with generated statements. Rows are found
// by their key fields alone, and each must be there exactly once.
class TUpdateWriter {
public:
    using TFieldIndexes = std::vector<std::size_t>;
    TUpdateWriter(TIBTransaction &transaction, std::vector<TFieldDef> fields, const QString &tableName,
                  TFieldIndexes keys, TFieldIndexes hidden);

    void Insert(const TRecordValues &values);
    // The fields that differ. checksOriginal: raises when the table holds other values of them than
    // the original ones; BLOBs are not compared.
    void Update(const TRecordValues &original, const TRecordValues &values, bool checksOriginal = false);
    void Delete(const TRecordValues &original);
    TIBSQL &Execute(const QString &sql, const QVariantList &params); // parameters by their order

private:
    bool IsWritten(std::size_t field) const;
    QString KeyCondition(const TRecordValues &original, QVariantList &params) const;
    const TIBSQL &ChangeOneRow(const QString &sql, const QVariantList &params);

    TIBTransaction &FTransaction;
    const std::vector<TFieldDef> FFields;
    const QString FTableName;
    const TFieldIndexes FKeys, FHidden;
    std::map<QString, std::unique_ptr<TIBSQL>> FStatements; // rows changed alike share one
};
