#pragma once

#include <QString>

#include <functional>
#include <mutex>
#include <vector>

struct TClientUpdateSetting {
    QString Name;
    QString FileName;
    int Version = 0;
};

// The client programs that a server hands out to older ones. It knows them until it ends.
class TClientApplications {
public:
    std::function<void()> OnClientUpdateChange; // one was added or has a new version

    void AddApplication(const QString &name, const QString &fileName, int version);
    void Clear();
    std::vector<TClientUpdateSetting> All() const;
    // Both hold the lock, so that version and file belong together. False when the name is
    // unknown, or the version not new.
    bool Read(const QString &name, const std::function<void(const TClientUpdateSetting &)> &read) const;
    bool Upgrade(const QString &name, int version, const std::function<void(const QString &fileName)> &store);

private:
    void Changed() const;

    mutable std::mutex FLock;
    std::vector<TClientUpdateSetting> FItems;
};
