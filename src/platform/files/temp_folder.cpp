/*
 * Hands out the path of one folder object, built on first use.
 */
#include "platform/files/temp_folder.h"

#include "platform/files/process_folder.h"

#include <QDir>

QString TempFolder()
{
    static const TProcessFolder folder(QDir::tempPath());
    return folder.Path();
}
