#include "network/schema/table.h"

#include <algorithm>

std::vector<TBrlTable::TColumn> TBrlTable::InheritedColumns() const
{
    std::vector<TColumn> columns;
    if (!FParentField)
        return columns;
    if (FParentField->IsField)
        return {{FParentField->LookupFieldName, FParentField, false}};
    for (const auto &member : FParentField->Members) {
        for (const TBrlFieldGroup *field : member->Fields())
            columns.push_back({field->Name, field, field->IsNull});
    }
    return columns;
}

std::vector<TBrlTable::TColumn> TBrlTable::Columns() const
{
    std::vector<TColumn> columns = InheritedColumns();
    for (const auto &group : Groups) {
        for (const TBrlFieldGroup *field : group->Fields())
            columns.push_back({field->Name, field, field->IsNull});
    }
    return columns;
}

QStringList TBrlTable::AddedColumns() const
{
    QStringList names;
    if (const TBrlTable *master = FindMasterTable())
        names = master->PrimaryKey;
    if (!StateFieldName.isEmpty())
        names.append(StateFieldName);
    if (!ProfileFieldName.isEmpty())
        names.append(ProfileFieldName);
    return names;
}

QString TBrlTable::GetDisplayFields() const
{
    QStringList names;
    for (const TColumn &column : Columns()) {
        if (column.Field->WidthInGrid != 0)
            names.append(column.Name);
    }
    return names.join(';');
}

QStringList TBrlTable::GetDefaultString() const
{
    QStringList defaults;
    if (Groups.Count() == 0)
        return defaults;
    const auto add = [&defaults](const TBrlFieldGroup *field) {
        if (!field->DefaultValue.isEmpty())
            defaults.append(field->Name + "=" + field->DefaultValue);
    };
    for (const TColumn &column : InheritedColumns())
        add(column.Field);
    for (const auto &group : Groups) {
        if (group->Name != MasterKeyGroup)
            std::ranges::for_each(group->Fields(), add);
    }
    return defaults;
}

QString TBrlTable::FindOrderField() const
{
    QStringList names;
    if (Groups.Count() == 0)
        return {};
    for (const TColumn &column : Columns()) {
        if (!column.Field->OrderString.isEmpty())
            names.append(column.Field->Name);
    }
    return names.join(',');
}

QStringList TBrlTable::FindTreeField() const
{
    QStringList names;
    if (Groups.Count() == 0)
        return names;
    for (const TColumn &column : Columns()) {
        if (column.Field->IsTreeField)
            names.append(column.Field->Name);
    }
    return names;
}

const TBrlFieldGroup *TBrlTable::FindNameField(const QString &name) const
{
    for (const TColumn &column : Columns()) {
        if (column.Field->Name == name || column.Field->ByName == name)
            return column.Field;
    }
    return nullptr;
}

bool TBrlTable::FindField(const QString &name) const
{
    return Groups.Count() != 0
           && std::ranges::any_of(Columns(), [&name](const TColumn &column) { return column.Name == name; });
}

QStringList TBrlTable::GetAllFields() const
{
    QStringList names;
    for (const TColumn &column : Columns())
        names.append(column.Name);
    return names + AddedColumns();
}
