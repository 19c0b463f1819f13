#include "support/test_host.h"

#include <QApplication>
#include <QCloseEvent>
#include <QPointer>
#include <QTimer>
#include <QWidget>

#include <gtest/gtest.h>

#include <dlfcn.h>

namespace {

std::int32_t Objects = 0;

// Hears what the module's windows send.
class TListeningHost : public TTestHost, public IModuleMessages {
public:
    std::intptr_t ModuleMessage(const TFormMessage &message) override
    {
        Heard.push_back(message.WParam);
        return 0;
    }
    std::vector<int> Heard;
};

class THostWindow : public QWidget {
public:
    bool Refuses = false;

protected:
    void closeEvent(QCloseEvent *event) override { event->setAccepted(!Refuses); }
};

class ImageModule : public testing::Test {
protected:
    void SetUp() override
    {
        if (Module)
            return;
        void *library = dlopen(IMAGE_MODULE, RTLD_NOW | RTLD_LOCAL);
        ASSERT_TRUE(library) << dlerror();
        auto *create =
            reinterpret_cast<TCreateAnalisImagesModule *>(dlsym(library, kCreateAnalisImagesModule));
        ASSERT_TRUE(create);
        create(Module, Host, [](std::int32_t delta) { Objects += delta; });
        ASSERT_TRUE(Module);
        EXPECT_EQ(Objects, 1);
    }

    QPointer<QWidget> Open(const TImagesProtocolIDList &protocols) const
    {
        return Module->ShowAnalisImagesForm(raNoLoad, protocols, ptDiagnost, 0);
    }

    void Tell(int event, const TProtocolID &protocol) const
    {
        dynamic_cast<IModuleMessages &>(*Module).ModuleMessage({WM_MODULE_NOTIFY, event, protocol});
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }

    // They live until the application quits.
    static inline std::shared_ptr<TListeningHost> Host = std::make_shared<TListeningHost>();
    static inline IAnalisImagesModule *Module = nullptr;
};

} // namespace

// What else it showed would be exchanged for a host's function of the same name.
TEST_F(ImageModule, ExportsItsFactoryAlone)
{
    QByteArray shown;
    for (const QByteArray &line : RunProgram("nm", {"-D", "--defined-only", IMAGE_MODULE}).split('\n'))
        if (const QList<QByteArray> symbol = line.split(' '); symbol.size() == 3 && symbol[1].isUpper())
            shown += symbol[2] + ' ';
    EXPECT_EQ(shown, QByteArray(kCreateAnalisImagesModule) + ' ');
}

TEST_F(ImageModule, OpensAndClosesProtocolsForItsHost)
{
    const QPointer first = Open({{-1, 5, 7, ptDiagnost}});
    ASSERT_TRUE(first);
    EXPECT_TRUE(first->isVisible());
    EXPECT_FALSE(Open({{-1, 5, 7, ptDiagnost}})) << "it is open already";
    EXPECT_TRUE(Host->Heard.empty() || Host->Heard.back() == meShowProtocols);
    const QPointer elsewhere = Open({{2, 5, 7, ptDiagnost}});
    EXPECT_TRUE(elsewhere) << "the same numbers in another database are another patient";

    Host->Heard.clear();
    Tell(meCloseProtocol, {5, 7});
    EXPECT_FALSE(first);
    EXPECT_TRUE(Host->Heard.empty()) << "its own message came back";
}

TEST_F(ImageModule, PutsAFluorographyViewerIntoAHostsWindow)
{
    struct TOwner : IFrameFluorographOwner {
        void ActiveProtocolChanged(int, int) override {}
        void GetProtocolPrintData(int, int, const TPatientDataForProtocol &, TProtocolDataPrintImages &,
                                  QByteArray &, bool &) override
        {
        }
    } owner;
    QWidget window;
    window.resize(800, 600);
    IFrameFluorograph *const frame = Module->CreateFluorographFrame(&window, {{-1, 5, 7}}, owner, false);
    window.show();
    ASSERT_EQ(window.findChildren<QWidget *>(QString(), Qt::FindDirectChildrenOnly).size(), 1);
    EXPECT_EQ(window.childAt(1, 1)->window(), &window);
    frame->ShowProtocolImages(5, 7);
    EXPECT_TRUE(frame->CanCloseFrame());
}

TEST_F(ImageModule, EndsWithItsHostAndNotBefore)
{
    THostWindow hostWindow;
    hostWindow.Refuses = true;
    hostWindow.show();
    const QPointer viewer = Open({{-1, 5, 7, ptDiagnost}});

    bool ended = false;
    const auto step = [](int number, auto work) { QTimer::singleShot(20 * number, qApp, work); };
    QObject::connect(qApp, &QCoreApplication::aboutToQuit, &hostWindow, [&] { ended = true; });
    step(1, [] { QCoreApplication::quit(); });
    step(2, [&] {
        EXPECT_FALSE(ended) << "a window of the host refused";
        hostWindow.Refuses = false;
        hostWindow.hide();
        Open({{-1, 5, 9, ptDiagnost}})->close();
    });
    step(3, [&] {
        EXPECT_FALSE(ended) << "closing a viewer ended the host";
        EXPECT_EQ(Objects, 1);
        QCoreApplication::quit();
    });
    QCoreApplication::exec();
    Module = nullptr;
    EXPECT_EQ(Objects, 0);
    EXPECT_FALSE(viewer);
    EXPECT_EQ(Host.use_count(), 1);
}
