#pragma once

#include "image_model/image/isobr.h"

#include <QDateTime>

// Imported files of a folder that is to be emptied. Each stays until the databases have its image:
// nobody else may have it.
class TFilesToDelete {
public:
    struct TFile {
        TFile(QString name, const QString &folder);
        bool IsUnchanged() const; // a device can have written another one under the name

        QString Name, Folder; // the folder itself stays
        qint64 Size;
        QDateTime Written;
        std::weak_ptr<TIsobr> Image;
    };

    void Add(std::vector<TFile> files);
    void DeleteSaved(); // and the folders that are empty then

private:
    std::vector<TFile> FFiles;
};
