/*
 * Finds the program and data folders, and turns stored names into paths on this system. LocalPath
 * tries the name as written, then walks it part by part, and EntryOf picks the entry of each
 * folder that matches without letter case. A part that is not found stays as written, so the
 * result may name a missing file.
 */
#include "platform/files/paths.h"

#include <QCoreApplication>
#include <QDir>
#include <QFileInfo>
#include <QHash>
#include <QStandardPaths>

namespace {

bool HasDriveOrShare(const QString &name)
{
    return name.startsWith("\\\\") || (name.size() >= 2 && name[1] == ':' && name[0].isLetter());
}

// The folder's entries by their names without letter case.
QHash<QString, QString> ReadEntries(const QString &folder)
{
    QHash<QString, QString> entries;
    // Of entries that differ only in letter case, the first one listed is kept.
    for (const QString &entry : QDir(folder).entryList(QDir::AllEntries | QDir::Hidden | QDir::System))
        if (QString &known = entries[entry.toCaseFolded()]; known.isEmpty())
            known = entry;
    return entries;
}

// The entry that the name means, or the name itself when there is none.
QString EntryOf(const QString &folder, const QString &name)
{
    // These guesses spare reading the whole folder when the name is in one of the usual cases.
    for (const QString &guess : {name, name.toLower(), name.toUpper()})
        if (QFileInfo::exists(folder + '/' + guess))
            return guess;
    // The files of a large folder are asked for one after the other.
    thread_local QString lastFolder;
    thread_local QHash<QString, QString> lastEntries;
    const auto find = [&] {
        const QString entry = lastEntries.value(name.toCaseFolded());
        // Checking the disk again refuses a remembered entry that has been deleted since. For an
        // unknown name the entry is empty, and so is the result.
        return QFileInfo::exists(folder + '/' + entry) ? entry : QString();
    };
    // A miss in the remembered listing is not final: the folder is read again below, since files
    // may have been added.
    if (folder == lastFolder)
        if (const QString entry = find(); !entry.isEmpty())
            return entry;
    lastFolder = folder;
    lastEntries = ReadEntries(folder);
    const QString entry = find();
    return entry.isEmpty() ? name : entry;
}

} // namespace

QString ProgramFolder()
{
    const QString moved = qEnvironmentVariable(kProgramFolderVariable);
    return moved.isEmpty() ? QCoreApplication::applicationDirPath() : QDir(moved).absolutePath();
}

QString DataFolder()
{
    const QString beside = ProgramFolder();
    if (QFileInfo(beside).isWritable())
        return beside;
    const QString own =
        QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation) + "/image_viewer";
    QDir().mkpath(own);
    return own;
}

QString LocalPath(const QString &storedName, const QString &folder)
{
    if (storedName.isEmpty() || HasDriveOrShare(storedName))
        return {};
    QString name = storedName;
    name.replace('\\', '/');
    // Judged by the stored name, before its backslashes are turned: in folder "/cd", "\IMG\A"
    // means "/cd/IMG/A", while "/IMG/A" stays as it is.
    const bool absolute = storedName.startsWith('/');
    const QString plain = QDir::cleanPath(absolute ? name : folder + '/' + name);
    if (QFileInfo::exists(plain))
        return plain;

    QString path = absolute ? QString() : QDir::cleanPath(folder);
    // "." and ".." are passed on without a lookup; the last cleanPath resolves them.
    for (const QString &part : name.split('/', Qt::SkipEmptyParts))
        path += '/' + (part == "." || part == ".." ? part : EntryOf(path, part));
    return QDir::cleanPath(path);
}
