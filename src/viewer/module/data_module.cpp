#include "viewer/module/data_module.h"

#include "platform/paths.h"

#include <QCoreApplication>
#include <QFileInfo>

QString TdtmAnalisIMG::ConfigFileName() const
{
    return DataFolder() + '/' + QFileInfo(QCoreApplication::applicationFilePath()).completeBaseName()
           + ".ini";
}
