/*
 * Writes a sample study of 500 slices to a temporary folder, opens the image viewer on it and
 * prints how long the user waits. The clock starts before the application is made, so start-up
 * counts in both load times. An event filter on the application notes the first painted image
 * while main runs the event loop until loading ends. Only then are the wheel notches timed, each
 * through to the end of its event processing.
 */
#include "foundation/application.h"
#include "platform/files/paths.h"
#include "sample_study/sample_study.h"
#include "viewer/frame/analysis_window.h"

#include <QElapsedTimer>
#include <QTemporaryDir>
#include <QWheelEvent>

#include <algorithm>
#include <cstdio>
#include <vector>

// What a physician waits for, on a real screen: the first image, the whole study, and
// each notch of the wheel.

namespace {

constexpr int Slices = 500;

// Takes the time of the first picture that is on the screen.
class TFirstPicture : public QObject {
public:
    explicit TFirstPicture(const QElapsedTimer &clock) : FClock(clock) {}
    qint64 Milliseconds = -1;

protected:
    bool eventFilter(QObject *watched, QEvent *event) override
    {
        const auto *view = dynamic_cast<TImageView *>(watched);
        // The filter sees the paint event before the view does, so the clock is read in a queued
        // call, which runs once the painting is over. Several paints may queue calls before the
        // first one runs; the second check keeps the earliest time.
        if (Milliseconds < 0 && event->type() == QEvent::Paint && view && view->IsobrView())
            QMetaObject::invokeMethod(
                this, [this] { Milliseconds = Milliseconds < 0 ? FClock.elapsed() : Milliseconds; },
                Qt::QueuedConnection);
        return false;
    }

private:
    const QElapsedTimer &FClock;
};

void Turn(TframeAnalisIsobr &frame, int delta)
{
    QWheelEvent event({300, 300}, frame.mapToGlobal(QPointF(300, 300)), {}, {0, delta}, {}, {},
                      Qt::NoScrollPhase, false);
    QApplication::sendEvent(&frame, &event);
    QCoreApplication::processEvents(); // renders and shows
}

void PrintNotches(TframeAnalisIsobr &frame)
{
    std::vector<double> times;
    for (int i = 0; i < Slices; ++i) {
        QElapsedTimer clock;
        clock.start();
        Turn(frame, -120);
        times.push_back(static_cast<double>(clock.nsecsElapsed()) / 1e6);
    }
    std::ranges::sort(times);
    // With 500 sorted times these are the entries 250 and 475 and the last.
    std::printf("wheel notch: %.1f ms, 95%% below %.1f ms, slowest %.1f ms\n", times[times.size() / 2],
                times[times.size() * 95 / 100], times.back());
}

} // namespace

int main(int argc, char **argv)
{
    const QTemporaryDir package;
    WriteSampleStudy(package.path(), {Slices});
    qputenv(kProgramFolderVariable, package.path().toUtf8());

    QElapsedTimer clock;
    clock.start();
    TApplication application(argc, argv);
    TFirstPicture first(clock);
    application.installEventFilter(&first);
    const TdtmAnalisIMG dataModule{};
    TfrmAnalisIsobr window(dataModule, raImageViewer);
    // The window lives on the stack, so Qt must not delete it when it closes.
    window.setAttribute(Qt::WA_DeleteOnClose, false);
    window.showMaximized();
    while (window.Frame().IsLoading())
        QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents, 50);
    std::printf("first image: %lld ms\n%d images: %lld ms\n", first.Milliseconds,
                window.Frame().Images().Count(), clock.elapsed());
    PrintNotches(window.Frame());
    return 0;
}
