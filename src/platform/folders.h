#pragma once

#include <QString>
#include <QStringList>

// Full names of the folder's files (not its subfolders) that match the mask,
// whatever their letter case, in order of their names. "*.*" means every file:
// images often have no extension.
QStringList ListFiles(const QString &folder, const QString &mask);

// These three do nothing for a blank name and report no failure to delete; a link is
// deleted, never followed.
void ClearFolderTree(const QString &folder); // the folder itself stays
void DeleteFolderTree(const QString &folder);
void ClearFolderFiles(const QString &folder, const QString &mask); // makes a missing folder
