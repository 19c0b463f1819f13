#include "viewer/module/data_module.h"

#include "platform/paths.h"

#include <QCoreApplication>
#include <QFileInfo>

TdtmAnalisIMG::TdtmAnalisIMG(TIBDatabase *hostDatabase)
    : FLexemIMG(std::make_unique<TLexemImages>(hostDatabase)),
      FReferenceTables(std::make_unique<TReferenceTables>(hostDatabase))
{
}

QString TdtmAnalisIMG::ConfigFileName() const
{
    return DataFolder() + '/' + QFileInfo(QCoreApplication::applicationFilePath()).completeBaseName()
           + ".ini";
}
