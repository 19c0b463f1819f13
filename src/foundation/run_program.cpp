#include "foundation/run_program.h"

#include <QCoreApplication>
#include <QEventLoop>
#include <QFile>
#include <QFileInfo>
#include <QProcess>

#include <climits>
#include <stdexcept>

#include <dlfcn.h>
#include <link.h>

namespace {

[[noreturn]] void RaiseNotStarted(const QProcess &process)
{
    throw std::runtime_error(QString("Не удалось запустить программу \"%1\".\n%2")
                                 .arg(process.program(), process.errorString())
                                 .toStdString());
}

void RunToEnd(QProcess &process)
{
    QEventLoop loop;
    QObject::connect(&process, &QProcess::finished, &loop, &QEventLoop::quit);
    process.setProcessChannelMode(QProcess::ForwardedChannels);
    process.start();
    if (!process.waitForStarted(-1))
        RaiseNotStarted(process);
    if (process.state() != QProcess::NotRunning)
        loop.exec();
    process.waitForFinished(-1); // the application was told to quit: the loop ended early
}

} // namespace

qint64 RunProgram(const QString &fileName, const QStringList &arguments, const TRunOptions &options)
{
    // A bare name is looked up on the search path and has no folder of its own.
    const bool hasFolder = fileName.contains('/');
    const QFileInfo program(fileName);
    QProcess process;
    process.setProgram(hasFolder ? program.absoluteFilePath() : fileName);
    process.setArguments(arguments);
    process.setStandardInputFile(QProcess::nullDevice());
    if (!options.WorkDir.isEmpty())
        process.setWorkingDirectory(options.WorkDir);
    else if (hasFolder)
        process.setWorkingDirectory(program.absolutePath());
    qint64 id = 0;
    if (options.WaitEnd)
        RunToEnd(process);
    else if (!process.startDetached(&id))
        RaiseNotStarted(process);
    return id;
}

QString ModuleFolder()
{
    static const char here = 0;
    Dl_info file{};
    link_map *library = nullptr;
    char folder[PATH_MAX];
    // The name alone could be one in what was the current folder when it was loaded.
    if (dladdr1(&here, &file, reinterpret_cast<void **>(&library), RTLD_DL_LINKMAP) != 0
        && *library->l_name // a program has none here
        && dlinfo(library, RTLD_DI_ORIGIN, folder) == 0)
        return QFile::decodeName(folder);
    return QCoreApplication::applicationDirPath();
}

QString FindProgramBeside(const QString &name)
{
    for (const QString &folder : {QCoreApplication::applicationDirPath(), ModuleFolder()})
        for (const QString &fileName : {name + ".exe", name}) {
            const QFileInfo program(folder + '/' + fileName);
            if (program.isFile())
                return program.filePath();
        }
    return {};
}
