#include "network/services/service_files.h"

#include "platform/files/paths.h"

#include <QDir>
#include <QFileInfo>

#include <algorithm>

namespace {

QString FolderOfData(const QString &name)
{
    const QString folder = DataFolder() + "/" + name;
    QDir().mkpath(folder);
    return folder;
}

bool IsSafeName(const QString &name)
{
    const QStringList parts = QString(name).replace('\\', '/').split('/');
    return !name.contains(':') && std::ranges::none_of(name, [](QChar ch) { return ch < u' '; })
           && std::ranges::none_of(parts, [](const QString &part) {
                  return part.trimmed().isEmpty() || part == "." || part == "..";
              });
}

} // namespace

QString ServiceFolder()
{
    return FolderOfData("SERVICE");
}

QString UpdateFolder()
{
    return FolderOfData("UPDATE");
}

QString PathInFolder(const QString &folder, const QString &name)
{
    if (!IsSafeName(name))
        return {};
    const QString root = QFileInfo(folder).canonicalFilePath() + "/";
    const QFileInfo file(LocalPath(name, folder));
    const QString parent = QFileInfo(file.path()).canonicalFilePath() + "/";
    if (!parent.startsWith(root) || file.isSymLink() || (file.exists() && !file.isFile()))
        return {};
    return file.filePath();
}
