#include "foundation/application.h"

#include "database/client_dataset.h"
#include "foundation/message_dialog.h"
#include "foundation/theme.h"
#include "platform/errors.h"
#include "platform/files/open_files.h"
#include "platform/freed_memory.h"
#include "platform/text/exception_text.h"
#include "platform/thread_base.h"

#include <QDir>
#include <QIcon>
#include <QLibraryInfo>
#include <QStandardPaths>
#include <QTranslator>
#include <QtDebug>

#include <clocale>

namespace {

// Images keep their file open while their frames lie in it, and studies have thousands.
constexpr int MaxOpenFiles = 1 << 16;

// One logical pixel is one device pixel, and windows can be placed where they
// were saved: Qt scales by default, and Wayland knows no positions.
int &WithPlatformChosen(int &argc)
{
    qputenv("QT_ENABLE_HIGHDPI_SCALING", "0");
    for (const char *factors : {"QT_SCALE_FACTOR", "QT_SCREEN_SCALE_FACTORS"}) // they scale all the same
        qunsetenv(factors);
    if (!qEnvironmentVariableIsSet("QT_QPA_PLATFORM"))
        qputenv("QT_QPA_PLATFORM", "xcb");
    return argc;
}

// The engine's lock files otherwise lie in one folder for the whole machine, which belongs to
// whoever came first.
void UseOwnFirebirdLocks()
{
    if (qEnvironmentVariableIsSet("FIREBIRD_LOCK"))
        return;
    const QString folder = QStandardPaths::writableLocation(QStandardPaths::RuntimeLocation) + "/firebird";
    if (QDir().mkpath(folder))
        qputenv("FIREBIRD_LOCK", QFile::encodeName(folder));
}

// Those of the dialogs that come with the toolkit, whose own translation leaves two words out.
class TToolkitTexts : public QTranslator {
public:
    using QTranslator::QTranslator;

    QString translate(const char *context, const char *source, const char *comment, int n) const override
    {
        if (qstrcmp(context, "QAbstractFileIconProvider") == 0) {
            if (qstrcmp(source, "Folder") == 0)
                return QStringLiteral("Папка");
            if (qstrcmp(source, "Drive") == 0)
                return QStringLiteral("Диск");
        }
        return QTranslator::translate(context, source, comment, n);
    }
};

// One dialog at a time: a handler that fails on every repaint or timer event must
// not pile them up.
void ShowError(const QString &text)
{
    static QStringList texts; // the first one is on the screen
    if (texts.contains(text))
        return;
    texts += text;
    if (texts.size() > 1)
        return;
    for (; !texts.isEmpty(); texts.removeFirst())
        ShowMessageDlg(texts.first(), mtError, {mbOK});
}

} // namespace

QString ApplicationTitle()
{
    return QStringLiteral("Анализ изображений");
}

bool IsUserAsked()
{
    return QApplication::activeModalWidget() || QApplication::activePopupWidget();
}

void ReportCurrentException()
{
    try {
        throw;
    } catch (const ECancelled &) {
        return;
    } catch (...) {
        // told below
    }
    const QString text = CurrentExceptionText();
    qCritical().noquote() << text;
    if (qApp) // objects may outlive it
        QMetaObject::invokeMethod(
            qApp, [text] { ShowError(text); }, Qt::QueuedConnection);
}

void PrepareApplication(QApplication &application)
{
    AllowOpenFiles(MaxOpenFiles);
    KeepFreedMemory();
    UseOwnFirebirdLocks();
    ApplyTheme();
    if (auto *const texts = new TToolkitTexts(&application);
        texts->load("qtbase_ru", QLibraryInfo::path(QLibraryInfo::TranslationsPath)))
        QCoreApplication::installTranslator(texts);
    std::setlocale(LC_NUMERIC, "C"); // Qt has set the user's
    QObject::connect(&application, &QCoreApplication::aboutToQuit,
                     &TThreadBase::FinishAll); // while their windows exist
    TkivClientDataSet::ShowError = [](const QString &text) { ShowMessageDlg(text, mtError, {mbOK}); };
}

TApplication::TApplication(int &argc, char **argv) : QApplication(WithPlatformChosen(argc), argv)
{
    PrepareApplication(*this);
    setWindowIcon(QIcon(QStringLiteral(":/image_viewer/icons/image_viewer.svg")));
}

TApplication::~TApplication()
{
    TThreadBase::FinishAll();
    sendPostedEvents(this, QEvent::MetaCall); // errors of the last moment
}

bool TApplication::notify(QObject *receiver, QEvent *event)
{
    try {
        return QApplication::notify(receiver, event);
    } catch (...) {
        ReportCurrentException();
        return true;
    }
}
