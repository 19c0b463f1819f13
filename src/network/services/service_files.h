#pragma once

#include <QString>

// The folders that peers may use, apart from the program and its images.
QString ServiceFolder(); // files of GFILE and SFILE
QString UpdateFolder();  // programs of VERSION and UPDATE

// Where the file of that name lies or would lie in the folder. Empty when the name leads
// out of it, by itself or through a link, or when something else than a file has it.
QString PathInFolder(const QString &folder, const QString &name);
