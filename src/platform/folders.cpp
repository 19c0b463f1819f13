/*
 * Lists and deletes the files of a folder. The tree functions convert the Qt name to a native
 * path, then DeleteTree and DeleteEntries call each other down to the leaves. ClearFolderFiles
 * instead deletes what ListFiles finds for a mask.
 */
#include "platform/folders.h"

#include <QDir>
#include <QFile>

#include <filesystem>
#include <system_error>
#include <vector>

namespace fs = std::filesystem;

namespace {

void DeleteTree(const fs::path &path);

void DeleteEntries(const fs::path &folder)
{
    std::error_code ignored;
    // The names are collected first, so that nothing is deleted from a folder that is still being
    // read.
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
    // symlink_status looks at the link itself, so a link to a folder is no directory here and
    // remove takes away just the link.
    if (fs::is_directory(fs::symlink_status(path, ignored)))
        DeleteEntries(path);
    fs::remove(path, ignored);
}

fs::path NativePath(const QString &path)
{
    return QFile::encodeName(path).toStdString();
}

} // namespace

QStringList ListFiles(const QString &folder, const QString &mask)
{
    const QDir dir(folder);
    // For Qt "*.*" would demand a dot in the name.
    QStringList files = dir.entryList({mask == "*.*" ? QString("*") : mask},
                                      QDir::Files | QDir::Hidden | QDir::System, QDir::Name);
    for (QString &file : files)
        file = dir.filePath(file);
    return files;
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
        QDir().mkdir(folder);
        return;
    }
    for (const QString &file : ListFiles(folder, mask))
        QFile::remove(file);
}
