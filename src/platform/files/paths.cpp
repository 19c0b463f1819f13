#include "platform/files/paths.h"

#include <QCoreApplication>
#include <QDir>
#include <QFileInfo>
#include <QStandardPaths>

namespace {

bool HasDriveOrShare(const QString &name)
{
    return name.startsWith("\\\\") || (name.size() >= 2 && name[1] == ':' && name[0].isLetter());
}

// The entry that the name means, or the name itself when there is none.
QString EntryOf(const QString &folder, const QString &name)
{
    // Most media have all names in one case: that spares reading a large
    // folder again for each of its files.
    for (const QString &guess : {name, name.toLower(), name.toUpper()})
        if (QFileInfo::exists(folder + '/' + guess))
            return guess;
    const auto entries = QDir(folder).entryList(QDir::AllEntries | QDir::Hidden | QDir::System);
    for (const QString &entry : entries)
        if (entry.compare(name, Qt::CaseInsensitive) == 0)
            return entry;
    return name;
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
    const bool absolute = storedName.startsWith('/');
    const QString plain = QDir::cleanPath(absolute ? name : folder + '/' + name);
    if (QFileInfo::exists(plain))
        return plain;

    QString path = absolute ? QString() : QDir::cleanPath(folder);
    for (const QString &part : name.split('/', Qt::SkipEmptyParts))
        path += '/' + (part == "." || part == ".." ? part : EntryOf(path, part));
    return QDir::cleanPath(path);
}
