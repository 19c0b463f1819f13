#pragma once

#include <QString>
#include <QStringList>

// Full names of the folder's files (not its subfolders) that match the mask,
// whatever their letter case, in order of their names. "*.*" means every file:
// images often have no extension.
QStringList ListFiles(const QString &folder, const QString &mask);

void MakeFolder(const QString &folder); // and those above it; raises with the disk's reason

// These three do nothing for a blank name and report no failure to delete; a link is
// deleted, never followed.
void ClearFolderTree(const QString &folder); // the folder itself stays
void DeleteFolderTree(const QString &folder);
void ClearFolderFiles(const QString &folder, const QString &mask); // makes a missing folder

// Is the folder the other one, or does it contain it? Links count as what they lead to.
bool HoldsFolder(const QString &folder, const QString &other);

// Waits until the disk has all that was written to the folder and those below it: once for
// a batch of files, before it is reported as done. Raises when something could not be kept.
void SyncFolder(const QString &folder);
