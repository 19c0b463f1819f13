/*
 * Flattens nested groups into their columns and cuts the ties to tables when a group is destroyed.
 */
#include "network/schema/field_group.h"

#include "network/schema/table.h"

TBrlFieldGroup::~TBrlFieldGroup()
{
    // Counts on SetParent() taking the table out of FTables; without that the loop would not end.
    while (!FTables.empty())
        FTables.back()->SetParent(nullptr, FTables.back()->TableMode());
}

std::vector<const TBrlFieldGroup *> TBrlFieldGroup::Fields() const
{
    if (IsField)
        return {this};
    std::vector<const TBrlFieldGroup *> fields;
    if (IsDetail)
        return fields;
    for (const auto &member : Members) {
        const std::vector<const TBrlFieldGroup *> inner = member->Fields();
        fields.insert(fields.end(), inner.begin(), inner.end());
    }
    return fields;
}

// Only the place that defined the table last shows its text: elsewhere its name does.
bool TBrlFieldGroup::HasInlineTable() const
{
    return LookupTableDefine && LookupTableDefine->ParentField() == this
           && LookupTableDefine->TableMode() == brlIsLookupTable;
}
