/*
 * Plays a synthetic film in a real player window and prints how long it took and how many
 * different frames reached a paint event. The film is built once per picture size, playback is
 * started through the window's own buttons, and an event filter on the image view notes the film's
 * current frame number at each paint. The end of playback is recognised by the start button
 * becoming enabled again.
 */
#include "viewer/panel_window.h"

#include "viewer/cine/kino_form.h"
#include "viewer/module/data_module.h"

#include <QCheckBox>
#include <QElapsedTimer>
#include <QToolButton>

#include <cstdio>
#include <set>

// A film keeps its pace by leaving frames out: 250 frames at 25 a second take 10 s in a window as
// large as the screen, whatever their size.

namespace {

constexpr int FrameCount = 250;

// The player needs an owner, but nothing here depends on one, so the notifications are dropped and
// there is no next or prior film to go on to.
class TOwner : public IPrintKinoImageOwner {
public:
    void AddKinoFrameImage(const IIsobr &, TDateTime) override {}
    bool IsImageViewerMode() override { return true; }
    void FrameShown() override {}
    IIsobr GetNextKinoImage(const IIsobr &) override { return nullptr; }
    IIsobr GetPriorKinoImage(const IIsobr &) override { return nullptr; }
};

// Collects frame numbers in a set, so a frame painted twice counts once. The film is held by
// reference and has to outlive this object.
class TPaintedFrames : public QObject {
public:
    explicit TPaintedFrames(const TIsobr &film) : FFilm(film) {}
    std::set<int> Numbers;

protected:
    bool eventFilter(QObject *, QEvent *event) override
    {
        if (event->type() == QEvent::Paint)
            Numbers.insert(FFilm.KinoCurrentFrame());
        // False lets the paint event go on to the view; true would swallow it and leave the view
        // undrawn.
        return false;
    }

private:
    const TIsobr &FFilm;
};

IIsobr MakeFilm(const IProtocolItem &study, int side)
{
    constexpr int distinct = 5; // more would only fill the memory
    std::vector<IIsobr> pictures;
    for (int n = 0; n < distinct; ++n)
        pictures.push_back(TMadeImage{.Width = side, .Height = side, .Value = [n](int x, int y) {
                                          return (x + y + 100 * n) % 1000;
                                      }}(study));
    TIsobrItemList frames;
    // Frame n shows picture n % 5, so frames 0, 5 and 10 look alike. They still count as three,
    // because frames are told apart by number and not by pixels.
    for (std::size_t n = 0; n < FrameCount; ++n)
        frames.Add(pictures[n % distinct]);
    auto film = std::make_shared<TIsobr>();
    film->CreateImageKinoFromImageList(frames);
    film->SetKinoFrameRate(25);
    return film;
}

void Play(int side)
{
    TPanelWindow viewer;
    TOwner owner;
    const TdtmAnalisIMG dataModule;
    const IIsobr film = MakeFilm(viewer.Study, side);
    TfrmKino kino(nullptr, film, owner, viewer, dataModule);
    kino.findChild<QCheckBox *>()->setChecked(false);
    kino.resize(3840, 2160);
    kino.show();
    QCoreApplication::processEvents();
    auto *const start = kino.findChild<QToolButton *>("sbtPusk");
    kino.findChild<QToolButton *>("sbtStop")->click(); // it may begin by itself

    // Installed after the stop, so that paints from an automatic start are not counted.
    TPaintedFrames painted(*film);
    kino.GetActivePanel()->ImageView(0)->installEventFilter(&painted);
    QElapsedTimer clock;
    clock.start();
    start->click();
    // Waiting for more events lets the thread sleep between frames instead of spinning, which
    // would take processor time from the playback being measured.
    while (!start->isEnabled())
        QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
    std::printf("%d x %d pixels in a window of %d x %d: %.2f s, %zu of %d frames shown\n", side, side,
                kino.width(), kino.height(), static_cast<double>(clock.elapsed()) / 1000,
                painted.Numbers.size(), FrameCount);
}

} // namespace

int main(int argc, char **argv)
{
    // Must exist before the first widget is made in Play.
    const QApplication application(argc, argv);
    for (const int side : {512, 1024, 2048})
        Play(side);
    return 0;
}
