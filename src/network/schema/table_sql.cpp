#include "network/schema/table.h"

#include <stdexcept>

namespace {

QString SchemaWord(TBrlFieldType type)
{
    switch (type) {
    case brlString:
        return "VARCHAR";
    case brlSmallint:
    case brlInteger:
    case brlWord:
    case brlAutoInc:
        return "INTEGER";
    case brlBoolean:
        return "BOOLEAN";
    case brlFloat:
    case brlCurrency:
        return "DECIMAL";
    case brlDate:
        return "DATE";
    case brlTime:
        return "TIME";
    case brlDateTime:
        return "TIMESTAMP";
    case brlBytes:
        return "BYTES";
    case brlBlob:
        return "BLOB";
    case brlMemo:
        return "MEMO";
    case brlUnknown:
        break;
    }
    return {};
}

// Where the kind of database has a name of its own for the type.
QString DatabaseWord(TBrlFieldType type, int databaseKind)
{
    const bool isDate = type == brlDate || type == brlTime || type == brlDateTime;
    switch (databaseKind) {
    case 1:
    case 3:
    case 4:
        return isDate ? "DATETIME" : type == brlBlob ? "IMAGE" : type == brlMemo ? "TEXT" : "";
    case 2:
        if (SchemaWord(type) == "INTEGER")
            return "NUMBER(10)";
        if (SchemaWord(type) == "DECIMAL")
            return "NUMBER(15,2)";
        return isDate ? "DATE" : type == brlBlob ? "BLOB" : type == brlMemo ? "VARCHAR(2048)" : "";
    case 8:
    case 9:
        return type == brlBlob ? "BLOB(65535,0)" : type == brlMemo ? "BLOB(65535,1)" : "";
    case 10:
        return isDate ? "DATETIME" : type == brlBlob ? "BLOB" : type == brlMemo ? "TEXT" : "";
    default:
        return {};
    }
}

QString ColumnSQL(const QString &name, const TBrlFieldGroup &field, bool isNull, int databaseKind)
{
    return "  " + name + " " + field.GetFieldType(databaseKind)
           + (!isNull             ? " NOT NULL"
              : databaseKind == 3 ? " NULL"
                                  : "")
           + "," + LineEnd;
}

} // namespace

QString TBrlFieldGroup::GetFieldType(int databaseKind) const
{
    const QString word = DatabaseWord(FieldType, databaseKind);
    if (!word.isEmpty())
        return word;
    // A DECIMAL without a length has no decimals.
    if (databaseKind != 0 && FieldLength.isEmpty()) {
        if (FieldType == brlCurrency)
            return "DECIMAL( 15,2 )";
        if (FieldType == brlFloat)
            return "DOUBLE PRECISION";
    }
    const bool hasLength = !FieldLength.isEmpty() && FieldType != brlBlob && FieldType != brlMemo;
    const QString length = hasLength ? InParentheses({FieldLength}) : QString();
    if (FieldType == brlBytes && (databaseKind == 8 || databaseKind == 9))
        return "CHAR" + length + " CHARACTER SET OCTETS";
    return SchemaWord(FieldType) + length;
}

QString TBrlTable::CreateSQLEx(int databaseKind) const
{
    QString text;
    for (const TColumn &column : InheritedColumns())
        text += ColumnSQL(column.Name, *column.Field, column.IsNull, databaseKind);
    if (FTableMode == brlIsDetailTable) {
        const TBrlTable *master = FindMasterTable();
        if (!master)
            text += NoMasterTable;
        for (const QString &key : master ? master->PrimaryKey : QStringList()) {
            if (const TBrlFieldGroup *field = master->FindNameField(key))
                text += ColumnSQL(field->Name, *field, field->IsNull, databaseKind);
        }
    }
    for (const auto &group : Groups) {
        for (const TBrlFieldGroup *field : group->Fields())
            text += ColumnSQL(field->Name, *field, field->IsNull, databaseKind);
    }
    if (!StateFieldName.isEmpty())
        text += "  " + StateFieldName + " INTEGER," + LineEnd;
    if (!ProfileFieldName.isEmpty())
        text += "  " + ProfileFieldName + " INTEGER," + LineEnd;
    return text + "  PRIMARY KEY" + InParentheses(PrimaryKey) + LineEnd + ")";
}

QString TBrlTable::CreateSQL(const QString &owner, int databaseKind) const
{
    const bool withOwner = databaseKind == 1 && !owner.isEmpty() && !TableName.contains('.');
    return "CREATE TABLE " + (withOwner ? owner + "." : QString()) + TableName + "(" + LineEnd
           + CreateSQLEx(databaseKind);
}

QString TBrlTable::SelectSQL(const QString &owner) const
{
    const bool withOwner = !owner.isEmpty() && !TableName.contains('.');
    return "SELECT " + GetAllFields().join(',') + " FROM " + (withOwner ? owner + "." : QString())
           + TableName;
}

QString TBrlTable::SelectSQLForUser(const QString &profile, const QString &state, const QString &owner,
                                    const QString &whereSQL) const
{
    QStringList conditions;
    if (!profile.isEmpty() && profile != "ANY" && !ProfileFieldName.isEmpty()) {
        const TBrlProfile *known = Profiles.GetByName(profile);
        if (!known) // without the condition everybody's rows would come
            throw std::runtime_error("Unknown profile: " + profile.toStdString());
        conditions.append(ProfileFieldName + "=" + QString::number(known->Value) + " ");
    }
    const TBrlState *known = StateFieldName.isEmpty() || state == "ANY" ? nullptr : States.GetByName(state);
    if (known)
        conditions.append(StateFieldName + "=" + QString::number(known->Value));
    // Alone, a filter may end in an order of its own.
    if (!whereSQL.isEmpty())
        conditions.prepend(conditions.isEmpty() ? whereSQL : "(" + whereSQL + ")");
    const QString where = conditions.isEmpty() ? QString() : " WHERE " + conditions.join(" and ");
    return SelectSQL(owner) + " " + where + " " + OrderSQL(state);
}

QString TBrlTable::OrderSQL(const QString &state) const
{
    const TBrlState *known = StateFieldName.isEmpty() ? nullptr : States.GetByName(state);
    if (!known || known->OrderField.isEmpty())
        return CustomOrder;
    return (CustomOrder.isEmpty() ? " ORDER by " : CustomOrder + ", ") + known->OrderField + " desc ";
}
