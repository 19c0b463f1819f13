/*
 * Lists, makes, empties, deletes and syncs folders. Deletion runs through two helpers that call
 * each other: DeleteTree empties a real folder through DeleteEntries, then removes the path
 * itself, and drops errors so that one stubborn entry does not stop the rest. Making and syncing a
 * folder pass the system's error number, 0 on success, to RaiseLastOSErrorMsg.
 */
#include "platform/files/folders.h"

#include "platform/files/disk_sync.h"
#include "platform/system_error.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QScopeGuard>

#include <cerrno>
#include <filesystem>
#include <system_error>
#include <vector>

#include <fcntl.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

void DeleteTree(const fs::path &path);

void DeleteEntries(const fs::path &folder)
{
    std::error_code ignored;
    // The names are gathered before anything is deleted, because it is unspecified what a
    // directory iterator yields once its folder changes.
    std::vector<fs::path> entries;
    for (fs::directory_iterator it(folder, ignored), end; it != end; it.increment(ignored))
        entries.push_back(it->path());
    for (const fs::path &entry : entries)
        DeleteTree(entry);
}

// Unlike fs::remove_all it goes on after an entry that cannot be deleted.
void DeleteTree(const fs::path &path)
{
    std::error_code ignored;
    // symlink_status looks at the link itself, so a link to a folder is removed without touching
    // what it leads to.
    if (fs::is_directory(fs::symlink_status(path, ignored)))
        DeleteEntries(path);
    fs::remove(path, ignored);
}

fs::path NativePath(const QString &path)
{
    return QFile::encodeName(path).toStdString();
}

QString RealPath(const QString &path)
{
    const QString real = QFileInfo(path).canonicalFilePath();
    // A path that does not exist has no canonical form; its cleaned text stands in, with links
    // left unresolved.
    return real.isEmpty() ? QDir::cleanPath(path) : real;
}

} // namespace

QStringList ListFiles(const QString &folder, const QString &mask)
{
    const QDir dir(folder);
    // To QDir "*.*" matches only names with a dot in them.
    QStringList files = dir.entryList({mask == "*.*" ? QString("*") : mask},
                                      QDir::Files | QDir::Hidden | QDir::System, QDir::Name);
    for (QString &file : files)
        file = dir.filePath(file);
    return files;
}

void MakeFolder(const QString &folder)
{
    std::error_code error;
    fs::create_directories(NativePath(folder), error);
    RaiseLastOSErrorMsg(QString("Не удалось создать папку \"%1\".").arg(folder), error.value());
}

void ClearFolderTree(const QString &folder)
{
    if (!folder.trimmed().isEmpty())
        DeleteEntries(NativePath(folder));
}

void DeleteFolderTree(const QString &folder)
{
    if (!folder.trimmed().isEmpty())
        DeleteTree(NativePath(folder));
}

void ClearFolderFiles(const QString &folder, const QString &mask)
{
    if (folder.trimmed().isEmpty()) // else the current folder
        return;
    if (!QDir(folder).exists()) {
        // Makes one level only: when the parent is missing too, nothing is made and nothing is
        // reported.
        QDir().mkdir(folder);
        return;
    }
    for (const QString &file : ListFiles(folder, mask))
        QFile::remove(file);
}

bool HoldsFolder(const QString &folder, const QString &other)
{
    const QString outer = RealPath(folder), inner = RealPath(other);
    // The added slash keeps "/data/a" from holding "/data/ab". The root already ends in one and
    // must not become "//".
    return inner == outer || inner.startsWith(outer.endsWith('/') ? outer : outer + '/');
}

// The whole file system at once: file by file the disk would wait for itself each time.
void SyncFolder(const QString &folder)
{
    const int handle = open(QFile::encodeName(folder).constData(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    int error = handle >= 0 ? 0 : errno;
    if (handle >= 0) {
        // The guard closes the handle also when a watch raises out of SyncToDisk.
        const auto close = qScopeGuard([handle] { ::close(handle); });
        error = SyncToDisk(handle, syncfs);
    }
    RaiseLastOSErrorMsg(QString("Не удалось сохранить на диске папку \"%1\".").arg(folder), error);
}
