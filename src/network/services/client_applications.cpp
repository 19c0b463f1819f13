#include "network/services/client_applications.h"

#include <algorithm>

void TClientApplications::Changed() const
{
    if (OnClientUpdateChange)
        OnClientUpdateChange();
}

void TClientApplications::AddApplication(const QString &name, const QString &fileName, int version)
{
    {
        const std::lock_guard lock(FLock);
        FItems.push_back({name, fileName, version});
    }
    Changed();
}

void TClientApplications::Clear()
{
    const std::lock_guard lock(FLock);
    FItems.clear();
}

std::vector<TClientUpdateSetting> TClientApplications::All() const
{
    const std::lock_guard lock(FLock);
    return FItems;
}

bool TClientApplications::Read(const QString &name,
                               const std::function<void(const TClientUpdateSetting &)> &read) const
{
    const std::lock_guard lock(FLock);
    const auto known = std::ranges::find(FItems, name, &TClientUpdateSetting::Name);
    if (known == FItems.end())
        return false;
    read(*known);
    return true;
}

bool TClientApplications::Upgrade(const QString &name, int version,
                                  const std::function<void(const QString &fileName)> &store)
{
    {
        const std::lock_guard lock(FLock);
        const auto known = std::ranges::find(FItems, name, &TClientUpdateSetting::Name);
        const bool isNew = known == FItems.end();
        if (version <= (isNew ? 0 : known->Version))
            return false;
        const QString fileName = isNew ? name + ".exe" : known->FileName;
        store(fileName);
        if (isNew)
            FItems.push_back({name, fileName, version});
        else
            known->Version = version;
    }
    Changed();
    return true;
}
