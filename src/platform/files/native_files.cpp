/*
 * Works with file names as raw bytes, and lends Qt a usable name where its own decoding fails.
 * ListFilesBelow walks the tree recursively and sorts what it found by those bytes. TOpenableName
 * decodes a name and encodes it again; if the bytes differ, it makes a symbolic link in the
 * temporary folder, which its destructor removes.
 */
#include "platform/files/native_files.h"

#include "platform/files/temp_folder.h"
#include "platform/system_error.h"
#include "platform/text/code_page.h"

#include <QFile>

#include <algorithm>

#include <unistd.h>

namespace fs = std::filesystem;

namespace {

void AddFiles(const fs::path &folder, TFilesBelow &found)
{
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
        std::error_code ignored; // what cannot even be looked at is no file
        if (entry->is_regular_file(ignored))
            found.Files.push_back(entry->path());
        else if (entry->is_directory(ignored) && !entry->is_symlink(ignored))
            AddFiles(entry->path(), found);
    }
    // Files found before the failure are kept, so a folder can be listed here and still have
    // entries in Files.
    if (error)
        found.Unreadable.push_back({folder, error});
}

} // namespace

TFilesBelow ListFilesBelow(const fs::path &folder)
{
    TFilesBelow found;
    AddFiles(folder, found);
    std::ranges::sort(found.Files, {}, &fs::path::native);
    return found;
}

QString NameForPeople(const fs::path &path)
{
    QString name;
    // The root part is itself a slash: "/", "a", "b" give "/a/b", not "//a/b".
    for (const fs::path &part : path) // each is of its own time
        name += (name.isEmpty() || name.endsWith('/') ? "" : "/") + DecodeText(part.native());
    return name;
}

TOpenableName::TOpenableName(const fs::path &file)
{
    const QByteArray bytes = QByteArray::fromStdString(file.native());
    FName = QFile::decodeName(bytes);
    FIsLink = QFile::encodeName(FName) != bytes;
    if (!FIsLink)
        return;
    constexpr qsizetype longest = 100; // UTF-8 takes more room
    // Cutting from the left keeps the end of the name, and with it the extension.
    FName = TempFolder() + "/link " + NameForPeople(file.filename()).right(longest);
    const QByteArray link = QFile::encodeName(FName);
    // symlink fails when the name is already taken, for instance by a link left behind earlier.
    unlink(link.constData());
    // A relative target would be resolved from the link's folder instead of the current one, hence
    // the absolute path.
    if (symlink(fs::absolute(file).c_str(), link.constData()) != 0)
        RaiseLastOSErrorMsg(QString("Не удалось открыть файл \"%1\".").arg(NameForPeople(file)));
}

TOpenableName::~TOpenableName()
{
    if (FIsLink)
        QFile::remove(FName);
}
