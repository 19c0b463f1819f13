/*
 * Turns changed records into insert, update and delete statements with "?" for the values, and
 * runs them in the caller's transaction. Each text is built together with its parameter list, so
 * both must grow in the same order. Updates and deletes find their row by the original key values
 * and pass through ChangeOneRow, which raises unless exactly one row was touched. An error after
 * execution leaves the change in the transaction, so the caller has to roll back. Statements are
 * kept by their text and used again.
 */
#include "database/update_writer.h"

#include "database/database_error.h"

#include <QRegularExpression>

#include <algorithm>

namespace {

// Names go into statements as they are, and a file may have brought them.
const QString &CheckedName(const QString &name)
{
    // A parameter can stand only for a value, so names have to be checked as text. A name such as
    // "A B" or "1A" raises.
    static const QRegularExpression pattern("^[A-Za-z][A-Za-z0-9_$]*$");
    if (!pattern.match(name).hasMatch())
        RaiseDatabaseError("Недопустимое имя \"%1\".", name);
    return name;
}

bool IsSame(const TFieldDef &def, const QVariant &stored, const QVariant &original)
{
    const QVariant value = ToFieldValue(def, stored);
    if (!IsTextField(def.Type) || !value.isValid() || !original.isValid())
        return CompareFieldValues(value, original) == 0;
    // Columns of fixed length come back padded: "AB  " from the table equals an original "AB".
    // Nulls have been compared above.
    return WithoutTrailingBlanks(value.toString()) == WithoutTrailingBlanks(original.toString());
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
    // Without a key the condition would be empty and name no row.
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
        // A null is left out, not written, so the column's default applies. With ID 5 and NAME
        // null the text becomes "insert into T (ID) values (?)".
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

void TUpdateWriter::Update(const TRecordValues &original, const TRecordValues &values, bool checksOriginal)
{
    QStringList changes, before;
    TFieldIndexes compared;
    QVariantList params;
    for (std::size_t i = 0; i < FFields.size(); ++i) {
        if (!IsWritten(i) || CompareFieldValues(original[i], values[i]) == 0)
            continue;
        changes.append(CheckedName(FFields[i].Name) + "=?");
        params.append(values[i]);
        if (checksOriginal && !IsBlobField(FFields[i].Type)) {
            // The server returns the value from before this update, so checking and writing take a
            // single statement.
            before.append("old." + FFields[i].Name);
            compared.push_back(i);
        }
    }
    if (changes.isEmpty())
        return;
    // Adds the key values behind the new ones, as their marks stand in the text. The original key
    // is used, so a key field may itself be changed.
    const QString condition = KeyCondition(original, params);
    const QString returning = before.isEmpty() ? QString() : " returning " + before.join(",");
    const TIBSQL &row =
        ChangeOneRow("update " + FTableName + " set " + changes.join(",") + condition + returning, params);
    // The returned columns stand in the order of "compared".
    for (int i = 0; const std::size_t field : compared) {
        if (!IsSame(FFields[field], row.Fields(i++).Value(), original[field]))
            RaiseDatabaseError<TRecordChangedError>(
                "Эту запись изменил другой пользователь. Проверьте её и повторите своё изменение.");
    }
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
        // "=?" is never true for a null, so a null key needs its own wording and takes no
        // parameter: "where A=? and B is null" has one.
        conditions.append(CheckedName(FFields[key].Name) + (isNull ? " is null" : "=?"));
        if (!isNull)
            params.append(original[key]);
    }
    return " where " + conditions.join(" and ");
}

const TIBSQL &TUpdateWriter::ChangeOneRow(const QString &sql, const QVariantList &params)
{
    TIBSQL &statement = Execute(sql, params);
    const int rows = statement.RowsAffected();
    if (rows == 0)
        RaiseDatabaseError<TRecordChangedError>(
            "Запись таблицы \"%1\" не найдена: она удалена или изменена другим пользователем.", FTableName);
    if (rows > 1)
        RaiseDatabaseError("Ключ таблицы \"%1\" определяет несколько записей.", FTableName);
    return statement;
}

TIBSQL &TUpdateWriter::Execute(const QString &sql, const QVariantList &params)
{
    // The map owns the statements by pointer, so returned references stay valid as it grows, but
    // running the same text again replaces the result. If making a statement throws, the empty
    // entry is filled by the next call.
    auto &statement = FStatements[sql];
    if (!statement)
        statement = std::make_unique<TIBSQL>(FTransaction.Database(), FTransaction, sql);
    for (int i = 0; i < params.size(); ++i)
        statement->SetParam(i, params[i]);
    statement->ExecQuery();
    return *statement;
}
