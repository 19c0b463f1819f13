// A host program as small as can be: it shows the images of one protocol. Build it with
//     g++ -std=c++20 -fPIC -I src $(pkg-config --cflags Qt6Widgets) docs/example_host.cpp -o example_host
//         BUILD/src/libdatabase.a BUILD/src/libplatform.a -lfbclient $(pkg-config --libs Qt6Widgets)
// and start it as
//     example_host BUILD/src/libimage_module.so DATABASE CARD PROTOCOL
// with the user and the password of the database server in ISC_USER and ISC_PASSWORD.

#include "database/ib_database.h"
#include "foundation/host_interfaces.h"
#include "platform/quit_signals.h"

#include <QApplication>
#include <QDir>
#include <QMessageBox>

#include <dlfcn.h>

namespace {

// Qt carries no exception through its event loop. Their texts are for the user.
class THostApplication : public QApplication {
public:
    using QApplication::QApplication;

    bool notify(QObject *receiver, QEvent *event) override
    {
        try {
            return QApplication::notify(receiver, event);
        } catch (const std::exception &error) {
            QMessageBox::critical(nullptr, {}, QString::fromUtf8(error.what()));
            return true;
        }
    }
};

// Answers what a host must know. The rest is as without a host.
class THost : public IImagesModuleOwner {
public:
    explicit THost(const QString &databaseName) : FDatabase(databaseName) { FDatabase.Connect(); }

    WId GetApplicationHandle() override { return 0; }
    std::int32_t GetUserID() override { return 1; }
    QString GetUserName() override { return "Врач"; }
    QString GetConfigFileName() override { return QDir::home().filePath("example_host.ini"); }
    TIBDatabase *GetdtbIBKartProtocol() override { return &FDatabase; }

    TDiagnostProtocolType GetDiagnostProtocolType(int) override { return 0; }
    std::shared_ptr<ISendKonsultData> CreateCardProtocolDataForSendKonsult(int, int, TProtocolType) override
    {
        return nullptr;
    }
    void ProtocolListForConsultationSended(const TProtocolIDList &, TProtocolType, int) override {}
    QString GetARMConfig(const QString &, const QString &, const QString &defaultText) override
    {
        return defaultText;
    }
    QUuid GetDatabaseGUID() override { return {}; }
    std::vector<TConsultant> GetConsultantList() override { return {}; }
    std::optional<TConsultantAddress> GetConsultantHostPort(int) override { return std::nullopt; }
    void ShowProtocol(int, int, const TPatientDataForProtocol &, TProtocolType) override {}
    void GetProtocolPrintData(int, int, TProtocolType, const TPatientDataForProtocol &,
                              TProtocolDataPrintImages &, QByteArray &, bool &) override
    {
    }
    QByteArray GetProtocolExportWord(const TImagesProtocolID &, const TPatientDataForProtocol &) override
    {
        return {};
    }
    QString GetKlinikaName() override { return {}; }
    std::shared_ptr<IAtlasImagesSaveModule> GetAtlasImagesSaveModule() override { return nullptr; }
    void ProtocolPrintered(int, int, TProtocolType) override {}
    QString GetRISDatabaseNameByID(int) override { return {}; }
    void SendConsultation(const TImagesProtocolIDList &) override {}

private:
    TIBDatabase FDatabase;
};

int ShowImages(const QStringList &arguments)
{
    void *const library = dlopen(arguments.at(1).toUtf8().constData(), RTLD_NOW | RTLD_LOCAL);
    if (!library)
        throw std::runtime_error(dlerror());
    auto *const create =
        reinterpret_cast<TCreateAnalisImagesModule *>(dlsym(library, kCreateAnalisImagesModule));
    IAnalisImagesModule *module = nullptr;
    create(module, std::make_shared<THost>(arguments.at(2)), nullptr);
    QuitOnSignals(); // after the first connection, with which the database's library takes the signals
    const TImagesProtocolID protocol{-1, arguments.at(3).toInt(), arguments.at(4).toInt(), ptDiagnost};
    QWidget *const window = module->ShowAnalisImagesForm(raRedakt, {protocol}, ptDiagnost, 0);
    // The module's windows end no host by themselves, and one that is closed may still be saving.
    QObject::connect(window, &QObject::destroyed, qApp, &QCoreApplication::quit, Qt::QueuedConnection);
    return QCoreApplication::exec();
}

} // namespace

int main(int argc, char **argv)
{
    qputenv("QT_ENABLE_HIGHDPI_SCALING", "0");
    for (const char *factors : {"QT_SCALE_FACTOR", "QT_SCREEN_SCALE_FACTORS"})
        qunsetenv(factors);
    qputenv("QT_QPA_PLATFORM", "xcb");
    THostApplication application(argc, argv);
    if (argc != 5)
        qFatal("example_host LIBRARY DATABASE CARD PROTOCOL");
    try {
        return ShowImages(QCoreApplication::arguments());
    } catch (const std::exception &error) {
        QMessageBox::critical(nullptr, {}, QString::fromUtf8(error.what()));
        return 1;
    }
}
