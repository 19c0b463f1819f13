#include "viewer/exchange/files_to_delete.h"

#include <QDir>
#include <QFileInfo>

TFilesToDelete::TFile::TFile(QString name, const QString &folder)
    : Name(std::move(name)), Folder(QDir(folder).absolutePath())
{
    const QFileInfo file(Name);
    Size = file.size();
    Written = file.lastModified();
}

bool TFilesToDelete::TFile::IsUnchanged() const
{
    const TFile now(Name, Folder);
    return now.Size == Size && now.Written == Written;
}

void TFilesToDelete::Add(std::vector<TFile> files)
{
    std::ranges::move(files, std::back_inserter(FFiles));
}

void TFilesToDelete::DeleteSaved()
{
    std::erase_if(FFiles, [](const TFile &file) {
        const IIsobr image = file.Image.lock();
        if (image && !image->IsSavedBD())
            return false;
        if (image && file.IsUnchanged() && QFile::remove(file.Name))
            for (QString below = QFileInfo(file.Name).absolutePath();
                 below != file.Folder && QDir().rmdir(below);)
                below = QFileInfo(below).absolutePath();
        return true;
    });
}
