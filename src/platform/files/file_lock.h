#pragma once

#include <QString>

#include <utility>

// Whether that name still means the file that was opened: files can be deleted and
// replaced meanwhile.
bool IsFileNamed(int handle, const QString &fileName);

enum class TLockKind { Shared, Exclusive };

// A lock on a file or folder against other processes and against other locks of
// this one. It ends with the object or the process. Open files can be deleted
// here: who relies on a file holds a shared lock on it, and who deletes files
// takes an exclusive one first.
class TFileLock {
public:
    TFileLock() = default;
    ~TFileLock() { Unlock(); }
    TFileLock(TFileLock &&other) noexcept : FHandle(std::exchange(other.FHandle, -1)) {}
    TFileLock &operator=(TFileLock &&other) noexcept
    {
        std::swap(FHandle, other.FHandle);
        return *this;
    }

    // Makes a missing file. False when somebody else holds the lock, or the file
    // cannot be opened. Never waits.
    [[nodiscard]] bool TryLock(const QString &fileName, TLockKind kind);
    void Unlock();
    bool Locked() const { return FHandle >= 0; }

private:
    int FHandle = -1;
};
