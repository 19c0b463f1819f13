#pragma once

#include "database/field.h"
#include "database/ib_sql.h"

#include <map>
#include <memory>
#include <stdexcept>

// Another program has deleted the row or given it another key.
struct TRecordGoneError : std::runtime_error {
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
    void Update(const TRecordValues &original, const TRecordValues &values); // the fields that differ
    void Delete(const TRecordValues &original);
    TIBSQL &Execute(const QString &sql, const QVariantList &params); // parameters by their order

private:
    bool IsWritten(std::size_t field) const;
    QString KeyCondition(const TRecordValues &original, QVariantList &params) const;
    void ChangeOneRow(const QString &sql, const QVariantList &params);

    TIBTransaction &FTransaction;
    const std::vector<TFieldDef> FFields;
    const QString FTableName;
    const TFieldIndexes FKeys, FHidden;
    std::map<QString, std::unique_ptr<TIBSQL>> FStatements; // rows changed alike share one
};
