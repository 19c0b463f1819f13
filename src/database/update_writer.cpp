#include "database/update_writer.h"

#include "database/database_error.h"

#include <QRegularExpression>

#include <algorithm>

namespace {

// Names go into statements as they are, and a file may have brought them.
const QString &CheckedName(const QString &name)
{
    static const QRegularExpression pattern("^[A-Za-z][A-Za-z0-9_$]*$");
    if (!pattern.match(name).hasMatch())
        RaiseDatabaseError("Недопустимое имя \"%1\".", name);
    return name;
}

} // namespace

TUpdateWriter::TUpdateWriter(TIBTransaction &transaction, std::vector<TFieldDef> fields,
                             const QString &tableName, TFieldIndexes keys, TFieldIndexes hidden)
    : FTransaction(transaction),
      FFields(std::move(fields)),
      FTableName(CheckedName(tableName)),
      FKeys(std::move(keys)),
      FHidden(std::move(hidden))
{
    if (FKeys.empty())
        RaiseDatabaseError("Не заданы ключевые поля таблицы \"%1\".", tableName);
}

bool TUpdateWriter::IsWritten(std::size_t field) const
{
    return FFields[field].Kind == fkData && std::find(FHidden.begin(), FHidden.end(), field) == FHidden.end();
}

void TUpdateWriter::Insert(const TRecordValues &values)
{
    QStringList names, marks;
    QVariantList params;
    for (std::size_t i = 0; i < FFields.size(); ++i) {
        if (!IsWritten(i) || !values[i].isValid())
            continue;
        names.append(CheckedName(FFields[i].Name));
        marks.append("?");
        params.append(values[i]);
    }
    const QString row =
        names.isEmpty() ? "default values" : "(" + names.join(",") + ") values (" + marks.join(",") + ")";
    Execute("insert into " + FTableName + " " + row, params);
}

void TUpdateWriter::Update(const TRecordValues &original, const TRecordValues &values)
{
    QStringList changes;
    QVariantList params;
    for (std::size_t i = 0; i < FFields.size(); ++i) {
        if (!IsWritten(i) || CompareFieldValues(original[i], values[i]) == 0)
            continue;
        changes.append(CheckedName(FFields[i].Name) + "=?");
        params.append(values[i]);
    }
    if (changes.isEmpty())
        return;
    const QString condition = KeyCondition(original, params);
    ChangeOneRow("update " + FTableName + " set " + changes.join(",") + condition, params);
}

void TUpdateWriter::Delete(const TRecordValues &original)
{
    QVariantList params;
    const QString condition = KeyCondition(original, params);
    ChangeOneRow("delete from " + FTableName + condition, params);
}

QString TUpdateWriter::KeyCondition(const TRecordValues &original, QVariantList &params) const
{
    QStringList conditions;
    for (const std::size_t key : FKeys) {
        const bool isNull = !original[key].isValid();
        conditions.append(CheckedName(FFields[key].Name) + (isNull ? " is null" : "=?"));
        if (!isNull)
            params.append(original[key]);
    }
    return " where " + conditions.join(" and ");
}

void TUpdateWriter::ChangeOneRow(const QString &sql, const QVariantList &params)
{
    const int rows = Execute(sql, params).RowsAffected();
    if (rows == 0)
        RaiseDatabaseError<TRecordGoneError>(
            "Запись таблицы \"%1\" не найдена: она удалена или изменена другим пользователем.", FTableName);
    if (rows > 1)
        RaiseDatabaseError("Ключ таблицы \"%1\" определяет несколько записей.", FTableName);
}

TIBSQL &TUpdateWriter::Execute(const QString &sql, const QVariantList &params)
{
    auto &statement = FStatements[sql];
    if (!statement)
        statement = std::make_unique<TIBSQL>(FTransaction.Database(), FTransaction, sql);
    for (int i = 0; i < params.size(); ++i)
        statement->SetParam(i, params[i]);
    statement->ExecQuery();
    return *statement;
}
