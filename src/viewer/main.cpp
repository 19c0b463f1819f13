/*
 * Starts the viewer: checks the arguments, opens the main window and runs the event loop until
 * that window is destroyed or a signal ends it. A lone study package is handed over through an
 * environment variable before the data module exists, while other paths are imported once the loop
 * runs.
 */
#include "foundation/application.h"
#include "foundation/message_dialog.h"
#include "platform/files/paths.h"
#include "platform/quit_signals.h"
#include "viewer/exchange/import_menu.h"
#include "viewer/frame/analysis_window.h"
#include "viewer/module/splash.h"

#include <QFileInfo>
#include <QPointer>
#include <QTimer>

namespace {

bool IsStudyPackage(const QString &path)
{
    return QFileInfo(path).isDir() && QFileInfo::exists(LocalPath("Images.cds", path));
}

void Import(TImportMenu &menu, const QStringList &paths)
{
    QStringList files;
    // Folders are imported one by one as they come, files together at the end: a, folder, b gives
    // the folder first and then a and b in one call.
    for (const QString &path : paths)
        if (QFileInfo(path).isDir())
            menu.ImportFolder(path);
        else
            files += path;
    if (!files.isEmpty())
        menu.ImportFiles(files);
}

} // namespace

// Its arguments are a study package to open, or files and folders of images.
int main(int argc, char **argv)
{
    TApplication application(argc, argv);
    QStringList paths;
    for (const QString &argument : QCoreApplication::arguments().mid(1)) {
        paths += QFileInfo(argument).absoluteFilePath();
        if (!QFileInfo::exists(argument)) {
            ShowMessageDlg(QString("Файл или папка \"%1\" не найдены.").arg(paths.back()), mtError, {mbOK});
            return 1;
        }
    }
    // Taking the path out of the list leaves it empty, so the package is not imported again below.
    if (paths.size() == 1 && IsStudyPackage(paths.front()))
        qputenv(kProgramFolderVariable, QFile::encodeName(paths.takeFirst()));
    QuitOnSignals();
    ShowSplash();
    const TdtmAnalisIMG dataModule;
    // The program ends with this window, whatever others are open.
    const QPointer window = new TfrmAnalisIsobr(dataModule, raImageViewer);
    QObject::connect(window, &QObject::destroyed, &application, [] { QCoreApplication::exit(); });
    window->showMaximized();
    if (!paths.isEmpty())
        QTimer::singleShot(
            0, window, TGuardedHandler(window.get(), [&] { Import(window->Frame().ImportMenu(), paths); }));
    const int result = QCoreApplication::exec();
    // Null if the user closed the window, and deleting null does nothing. The window has to go
    // before dataModule, which it refers to.
    delete window; // still there after a signal
    return result;
}
