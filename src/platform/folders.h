#pragma once

#include <QString>
#include <QStringList>

// Full names of the folder's files (not its subfolders) that match the mask,
// whatever their letter case, in order of their names. "*.*" means every file:
// images often have no extension.
QStringList ListFiles(const QString &folder, const QString &mask);

// Failures to delete are not reported by these three; a link is deleted, never
// followed.
void ClearFolderTree(const QString &folder); // the folder itself stays; a blank name does nothing
void DeleteFolderTree(const QString &folder);
void ClearFolderFiles(const QString &folder, const QString &mask); // makes a missing folder
