#include "foundation/application.h"
#include "foundation/message_dialog.h"
#include "platform/paths.h"
#include "platform/quit_signals.h"
#include "viewer/frame/analysis_window.h"
#include "viewer/module/splash.h"

#include <QDir>
#include <QPointer>

int main(int argc, char **argv)
{
    TApplication application(argc, argv);
    if (const QStringList arguments = QCoreApplication::arguments(); arguments.size() > 1) {
        const QDir package(arguments[1]);
        if (!package.exists()) {
            ShowMessageDlg(QString("Папка \"%1\" не найдена.").arg(package.absolutePath()), mtError, {mbOK});
            return 1;
        }
        qputenv(kProgramFolderVariable, QFile::encodeName(package.absolutePath()));
    }
    QuitOnSignals();
    ShowSplash();
    const TdtmAnalisIMG dataModule;
    // The program ends with this window, whatever others are open.
    const QPointer window = new TfrmAnalisIsobr(dataModule, raImageViewer);
    QObject::connect(window, &QObject::destroyed, &application, [] { QCoreApplication::exit(); });
    window->showMaximized();
    const int result = QCoreApplication::exec();
    delete window; // still there after a signal
    return result;
}
