/*
 * Keeps a table's link to the field group it hangs on, and works out what user groups may see of
 * it. A user group leads through UserPermits to profiles, and a profile to states.
 */
#include "network/schema/table.h"

#include <algorithm>

namespace {

// Stops at the first name that is known already.
void Merge(QStringList &result, const QStringList &names)
{
    for (const QString &name : names) {
        if (result.contains(name))
            return;
        result.append(name);
    }
}

} // namespace

void TBrlTable::Clear()
{
    Groups.Clear();
    Analyzes.Clear();
    Querys.Clear();
    Scripts.Clear();
    Reports.Clear();
    UserPermits.Clear();
    States.Clear();
    Profiles.Clear();
    AnalyzeFields.Clear();
    PrimaryKey.clear();
    Trigger.clear();
    HaveBeenCheckExists = false;
}

void TBrlTable::SetParent(TBrlFieldGroup *field, TBrlTableMode mode)
{
    // The old parent must let go first. With the same parent again the table then stands in its
    // list once, at the end, and not twice.
    if (FParentField)
        std::erase(FParentField->FTables, this);
    FParentField = field;
    if (field)
        field->FTables.push_back(this);
    FTableMode = mode;
}

const TBrlTable *TBrlTable::FindMasterTable() const
{
    // A lookup table has a parent too, but no master.
    return FTableMode == brlIsDetailTable && FParentField ? &FParentField->Table : nullptr;
}

bool TBrlTable::TestFroUserGroup(const QStringList &userGroups) const
{
    // Without a user group nothing is allowed, not even a table without permits, which is open to
    // anyone who has a group.
    if (userGroups.isEmpty())
        return false;
    return UserPermits.Count() == 0
           || std::any_of(userGroups.begin(), userGroups.end(),
                          [this](const QString &name) { return UserPermits.GetByName(name) != nullptr; });
}

QStringList TBrlTable::FromUserGroupToProfile(const QStringList &userGroups) const
{
    QStringList result;
    for (const QString &userGroup : userGroups) {
        const TBrlTableUser *user = UserPermits.GetByName(userGroup);
        if (!user)
            continue;
        for (const QString &name : user->Items.GetNames()) {
            if (name == "ALL") {
                // Merging one name at a time keeps Merge from stopping early. With P2 known and
                // the profiles P1, P2, P3 the result is P2, P1, P3; as one list, P3 would be lost.
                for (const QString &profile : Profiles.GetNames())
                    Merge(result, {profile});
            } else if (result.contains(name)) {
                break;
            } else {
                result.append(name);
            }
        }
    }
    return result;
}

QStringList TBrlTable::GetStatesForProfile(const QStringList &userGroups, const QString &profile) const
{
    QStringList result;
    for (const QString &userGroup : userGroups) {
        const TBrlTableUser *user = UserPermits.GetByName(userGroup);
        if (!user)
            continue;
        // An item for ALL goes before the profile's own item, whose states are then not looked at.
        const TBrlTableUserProfileState *item = user->Items.GetByName("ALL");
        if (!item)
            item = user->Items.GetByName(profile);
        if (!item)
            continue;
        QStringList states = item->IsAllState() ? States.GetNames() : item->StateList;
        states.removeIf([this](const QString &name) { return !States.GetByName(name); });
        Merge(result, states);
    }
    return result;
}

const TBrlState *TBrlTable::FindStateByValue(int value) const
{
    const TBrlState *found = nullptr;
    for (const auto &state : States) {
        // The search goes on after a match, so the last of several states with this value wins.
        if (state->Value == value)
            found = state.get();
    }
    return found;
}

bool TBrlTable::NotIsMaxState(const QString &state) const
{
    // The greatest state is the last one in the collection, whatever its Value. Without states the
    // answer is true.
    return States.Count() == 0 || States.GetItem(States.Count() - 1)->Name != state;
}
