#pragma once

#include "platform/errors.h"
#include "platform/files/temp_folder.h"

#include <QTemporaryDir>

#include <memory>

// A folder for the files of one job alone. It goes with the last who holds it.
using TJobFolder = std::shared_ptr<QTemporaryDir>;

inline TJobFolder NewJobFolder()
{
    auto folder = std::make_shared<QTemporaryDir>(TempFolder() + "/job-XXXXXX");
    if (!folder->isValid())
        throw EFileError(folder->errorString().toStdString());
    return folder;
}
