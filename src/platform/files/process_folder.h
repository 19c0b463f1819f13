#pragma once

#include "platform/files/file_lock.h"

#include <QStringList>

#include <sys/types.h>

// A folder that this process has for itself, closed to other users. It goes with the object; what a
// crash left behind goes when the next one is made beside it.
class TProcessFolder {
public:
    // leftOvers: masks of other folders beside it that go unless somebody has locked them.
    explicit TProcessFolder(const QString &parent, const QStringList &leftOvers = {});
    ~TProcessFolder();
    TProcessFolder(const TProcessFolder &) = delete;
    TProcessFolder &operator=(const TProcessFolder &) = delete;

    const QString &Path() const { return FPath; }

private:
    QString FPath;
    TFileLock FLock;
    const pid_t FOwner;
};
