#include "support/busy_image.h"
#include "support/disc_writer.h"
#include "support/study_images.h"
#include "viewer/edited_study.h"
#include "viewer/made_images.h"

#include <QDialog>
#include <QProgressDialog>

using namespace std::chrono_literals;

namespace {

constexpr int ImageCount = 4;

struct TInterruptedStudy : TEditedStudy {
    void Import(TframeAnalisIsobr &frame)
    {
        frame.AddNewImage(TMadeImage{.NumberIsobr = ++LastNumber}(frame.Images().FindAddProtocol(Study)),
                          NowDateTime());
    }
    // A new window with images.
    void Prepare()
    {
        delete Window;
        while (!Window) {
            Window = Open();
            QCoreApplication::processEvents();
        }
        while (Frame().Images().Count() < ImageCount)
            Import(Frame());
        Frame().ImagesPanel().SelectAllImages(true);
        QCoreApplication::processEvents();
    }

    int LastNumber = 0;
};

// Does it at the first dialog, menu or progress window that opens, then closes all of them.
class TInterruption {
public:
    explicit TInterruption(std::function<void()> event) : FEvent(std::move(event))
    {
        FTimer.callOnTimeout([this] { Look(); });
        FTimer.start(1);
    }

    bool HasHappened() const { return !FEvent; }

private:
    void Look()
    {
        QWidget *const popup = QApplication::activePopupWidget();
        QWidget *const window = popup ? popup : QApplication::activeModalWidget();
        if (!window)
            return;
        if (const auto event = std::exchange(FEvent, {}))
            QTimer::singleShot(0, &FTimer, event); // it may ask, and be answered below
        else if (auto *const dialog = qobject_cast<QDialog *>(window); !dialog)
            window->close();
        else if (!qobject_cast<QProgressDialog *>(dialog))
            dialog->reject();
    }

    std::function<void()> FEvent;
    QTimer FTimer;
};

// Those that open something, or show a progress window when an image keeps them waiting.
constexpr TViewerAction Commands[] = {actSetPanelsRowCol, actSetImagesRowCol,  actCalcOptimWL, actImagesMerge,
                                      actDelete,          actSeriiPhase,       actPrint,       actSetMarker,
                                      actSaveCD,          actExportDICOMServer};

struct TEvent {
    const char *Name;
    void (*Happen)(TInterruptedStudy &);
};

const TEvent Events[] = {
    {"HostClosesStudy",
     [](TInterruptedStudy &) {
         BroadcastToForms(WM_MODULE_NOTIFY, meCloseProtocol, TProtocolID{5, 7});
     }},
    {"ProgramQuits", [](TInterruptedStudy &) { QApplication::closeAllWindows(); }},
    {"StudyIsReopened", [](TInterruptedStudy &study) { study.Frame().ReloadImages(false); }}};

class InterruptedCommands : public StudyImages, public testing::WithParamInterface<TEvent> {};

} // namespace

// While a command waits for the user or for its work, anything can happen to the window.
TEST_P(InterruptedCommands, LoseNothingAndEndWell)
{
    TInterruptedStudy study;
    for (const TViewerAction action : Commands) {
        std::optional<TDiscWriter> turn; // it says that there is no writer: no other test may bring one
        if (action == actSaveCD)
            QFile::remove(turn.emplace().Program);
        study.Prepare();
        SCOPED_TRACE(study.Action(action).text().toStdString());
        const TBusyImage busy(*study.Frame().Images().Items(0), 800ms); // slow machines begin late
        const TInterruption interruption([&study] { GetParam().Happen(study); });
        study.Action(action).trigger();
        QCoreApplication::processEvents();
        EXPECT_TRUE(QTest::qWaitFor([&] { return !study.Window || !study.Frame().IsLoading(); }, 60000));
        EXPECT_TRUE(!study.Window || study.Frame().Images().Count() >= ImageCount);
        EXPECT_TRUE(interruption.HasHappened());
    }
}

INSTANTIATE_TEST_SUITE_P(While, InterruptedCommands, testing::ValuesIn(Events),
                         [](const auto &event) { return std::string(event.param.Name); });
