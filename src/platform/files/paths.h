#pragma once

#include <QString>

// Folders are named without a slash at the end.

// Moves both folders below elsewhere: to an opened study package, or to a
// test's own folder.
inline constexpr char kProgramFolderVariable[] = "IMAGE_VIEWER_FOLDER";

// Holds what came with the program: a study package, its tables, its settings.
QString ProgramFolder();

// Where the program writes what belongs "beside" it: the program folder if it
// can be written, else the user's own data folder. Made when missing.
QString DataFolder();

// The real path of a name that is stored with "\" between its parts. Relative
// names, and those that begin with "\", start at the folder; parts are found
// whatever their letter case, as media written elsewhere mix them. A drive
// letter or a network share names nothing here and gives an empty path.
QString LocalPath(const QString &storedName, const QString &folder = ProgramFolder());
