#include "network/server/server_database.h"

#include <QRegularExpression>

#include <algorithm>

namespace {

// Whole, or behind the owner's name.
bool Contains(const QStringList &names, const QString &wanted)
{
    return std::ranges::any_of(names, [wanted = ToUpperLatin(wanted)](const QString &name) {
        const QString upper = ToUpperLatin(name);
        return upper == wanted || upper.mid(upper.indexOf('.') + 1) == wanted;
    });
}

// Firebird takes no longer names.
QString IndexName(const QString &name)
{
    constexpr int maxLength = 31;
    if (name.size() <= maxLength)
        return name;
    const QString sum = QString::number(qChecksum(name.toUtf8()), 16);
    return name.left(maxLength - 5) + "_" + sum;
}

// The value as SQL; empty when it does not fit the column. It comes from a peer's schema.
QString DefaultSQL(const TBrlFieldGroup &field)
{
    static const QRegularExpression number("\\A[+-]?[0-9]+(\\.[0-9]+)?\\z");
    switch (field.FieldType) {
    case brlString:
        return field.DefaultValue.isEmpty() ? QString()
                                            : "'" + QString(field.DefaultValue).replace("'", "''") + "'";
    case brlSmallint:
    case brlInteger:
    case brlWord:
    case brlFloat:
    case brlCurrency:
    case brlAutoInc:
        return number.match(field.DefaultValue).hasMatch() ? field.DefaultValue : QString();
    default:
        return {};
    }
}

// Brings a database's table in line with its definition.
class TTableCheck {
public:
    TTableCheck(TDicomServerDatabase &server, const TBrlTable &table)
        : FServer(server),
          FTable(table),
          FDatabase(ToUpperLatin(table.DatabaseName)),
          FParams(server.GetDatabaseParams(FDatabase)),
          FOwner(FParams.Value("owner")),
          FName(FOwner.isEmpty() || table.TableName.contains('.') ? table.TableName
                                                                  : FOwner + "." + table.TableName)
    {
    }

    QString Run() // gives what the definition names but does not declare
    {
        if (Contains(FServer.GetDatabaseTableNames(FDatabase), FName))
            return AddColumns();
        CreateTable();
        return {};
    }

private:
    void Exec(const QString &sql) { FServer.DoExecSQL(nullptr, FDatabase, sql, nullptr); }

    void SetAll(const QString &column, const QString &value)
    {
        if (value.isEmpty())
            return;
        try {
            Exec("Update " + FName + " set " + column + " = " + value);
        } catch (const std::exception &) { // the column is there, and users can fill it
        }
    }

    void CreateIndex(const QString &suffix, const QStringList &columns)
    {
        Exec("CREATE INDEX " + IndexName(FTable.TableName + "_" + suffix) + " ON " + FName + "("
             + columns.join(',') + ")");
    }

    void IndexProfiles()
    {
        const QString &profile = FTable.ProfileFieldName;
        CreateIndex(profile, {profile});
        CreateIndex(profile + "_EX", FTable.PrimaryKey + QStringList{profile});
    }

    void IndexStates()
    {
        const QString &state = FTable.StateFieldName;
        CreateIndex(state, {state});
        CreateIndex(state + "_EX", FTable.PrimaryKey + QStringList{state});
        if (!FTable.ProfileFieldName.isEmpty())
            CreateIndex(state + "_EX1", FTable.PrimaryKey + QStringList{FTable.ProfileFieldName, state});
    }

    template <class TItems>
    void AddIntegerColumn(const QString &column, const TItems &items)
    {
        Exec("ALTER TABLE " + FName + " ADD " + column + " Integer");
        if (items.Count() > 0)
            SetAll(column, QString::number(items.GetItem(0)->Value));
    }

    QString AddColumns()
    {
        const QStringList known = FServer.GetDatabaseFieldNames(FDatabase, FName);
        QString missing;
        bool addProfile = false, addState = false;
        for (const QString &column : FTable.GetAllFields()) {
            if (Contains(known, column))
                continue;
            if (const TBrlFieldGroup *field = FTable.FindNameField(column)) {
                Exec("ALTER TABLE " + FName + " ADD " + column + " " + field->GetFieldType(FParams.Kind()));
                SetAll(column, DefaultSQL(*field));
                if (!field->OrderString.isEmpty())
                    CreateIndex(column, {column});
            } else if (column == FTable.ProfileFieldName) {
                addProfile = true;
            } else if (column == FTable.StateFieldName) {
                addState = true;
            } else {
                missing += column + LineEnd;
            }
        }
        // The states' indexes name the profile's column too.
        if (addProfile) {
            AddIntegerColumn(FTable.ProfileFieldName, FTable.Profiles);
            IndexProfiles();
        }
        if (addState) {
            AddIntegerColumn(FTable.StateFieldName, FTable.States);
            IndexStates();
        }
        return missing.isEmpty() ? missing
                                 : "Can not find\"" + FName + "\", \"" + missing + "\" is not exists";
    }

    void CreateTable()
    {
        const QString tablespace = FParams.Value("tablespace");
        const bool inTablespace = FParams.Type == 1 && !tablespace.isEmpty();
        Exec(FTable.CreateSQL(FOwner, FParams.Kind())
             + (inTablespace ? LineEnd + "tablespace " + tablespace + LineEnd : QString()));
        for (const QString &column : FTable.GetAllFields()) {
            const TBrlFieldGroup *field = FTable.FindNameField(column);
            if (field && !field->OrderString.isEmpty() && !FTable.PrimaryKey.contains(column))
                CreateIndex(column, {column});
        }
        if (!FTable.ProfileFieldName.isEmpty())
            IndexProfiles();
        if (!FTable.StateFieldName.isEmpty())
            IndexStates();
    }

    TDicomServerDatabase &FServer;
    const TBrlTable &FTable;
    const QString FDatabase;
    const TDicomDatabaseParams FParams;
    const QString FOwner;
    const QString FName;
};

} // namespace

void TDicomServerDatabase::CheckIfDatasetExists(TBrlTable &table)
{
    const std::lock_guard lock(SchemaLock);
    if (!ForceCheckTableBeforeOpen || table.HaveBeenCheckExists)
        return;
    if (table.AutoCreate) {
        const QString missing = TTableCheck(*this, table).Run();
        if (!missing.isEmpty())
            LogTableCheck(missing);
    }
    table.HaveBeenCheckExists = true; // not after a failure: a busy table is tried again
}
