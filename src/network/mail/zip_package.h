#pragma once

#include <QString>

#include <functional>

// Packs all files of a folder with its subfolders into a new ZIP file. Raises without
// leaving half of it: ECancelled when the function answers true.
void PackFolder(const QString &folder, const QString &zipFileName,
                const std::function<bool()> &isCancelled = {});
