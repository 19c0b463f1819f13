/*
 * Plays a film by moving its frames into the image that the viewer also shows. TakeImage saves the
 * image's data and sets up the slider, rate and buttons; LetGoOfImage puts the data back, and the
 * two must come in pairs. The timer thread holds the frame number, and ShowFrame brings slider,
 * time, pixels and panel into line with it, whether the step came from playback, a button or a
 * stop. Subtraction alters the shared image too, so it is switched off before the image is let go.
 */
#include "viewer/cine/kino_form.h"

#include "foundation/application.h"
#include "foundation/controls/numeric_edits.h"
#include "foundation/host_interfaces.h"
#include "image_model/study/study_item.h"
#include "platform/rounding.h"
#include "platform/text/locale_text.h"
#include "viewer/cine/kino_settings.h"
#include "viewer/panels/overlays/overlay_notices.h"
#include "viewer/panels/window_notices.h"

#include <QComboBox>
#include <QLineEdit>
#include <QSignalBlocker>
#include <QSlider>
#include <QTime>
#include <QToolButton>
#include <QVBoxLayout>
#include <QWheelEvent>

#include <cmath>

namespace {

const QString OwnRate = "исходная";
constexpr int DefaultFrameLength = 100;
// Window managers keep only a dialog above its owner.
constexpr Qt::WindowFlags AboveViewer = Qt::Dialog | Qt::CustomizeWindowHint | Qt::WindowTitleHint
                                        | Qt::WindowSystemMenuHint | Qt::WindowMaximizeButtonHint
                                        | Qt::WindowCloseButtonHint;

TPanelOptions PanelOptions()
{
    TPanelOptions options;
    options.ShowInfoMode = imIsmerVisible;
    options.ShowScrollBar = options.ShowFrameBar = false;
    return options;
}

} // namespace

TfrmKino::TfrmKino(QWidget *parent, const IIsobr &film, IPrintKinoImageOwner &owner, IAnalisImageForm &viewer,
                   const TdtmAnalisIMG &dataModule)
    : QWidget(parent, AboveViewer),
      FKinoOwner(owner),
      FViewer(viewer),
      FDataModuleAnalisIMG(dataModule),
      FPanelIsobr(new TPanelImage(this, this, this, PanelOptions())),
      FPanels{FPanelIsobr}
{
    auto *const layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->addWidget(CreateTools());
    layout->addWidget(CreateMaskShift());
    layout->addWidget(FPanelIsobr, 1);
    layout->addWidget(CreatePositionBar());
    PlaceWindow();
    FAutoPlayShow = KinoSettings().AutoPlayShow;
    FPanelIsobr->SetColRowCount(1, 1);
    FPanelIsobr->SetActive(true);
    StartThread();
    // Comes last because it fills the controls, the panel and the thread prepared above.
    TakeImage(film);
}

TfrmKino::~TfrmKino()
{
    FTimerThread->Terminate();
    FTimerThread->WaitFor(); // it must not move another frame in
    Tag = -1;
    LetGoOfImage();
    delete FPanelIsobr;
}

void TfrmKino::StartThread()
{
    FTimerThread->OnFramePaint = [this](int, int) { PaintFrame(); };
    FTimerThread->OnPlayStopped = [this] { Stop(); };
    FTimerThread->OnAutoRepeat = [this] { return FAutoRepeat.load(); };
    FTimerThread->Start();
}

void TfrmKino::TakeImage(const IIsobr &image)
{
    FIsobrKino = image;
    ShowPatient();
    image->MoveImageFrameFromKino(0); // ends a sum of frames, which has a window of its own
    // Saved only after the move to frame 0, so LetGoOfImage gives back the plain film and not a
    // sum.
    FSaveIsobrData = image->IsobrData();
    FSubtraction.Forget();
    FPanelIsobr->AssignImageKino(image);
    // A film without frames still gets the valid range 0 to 0.
    const int lastFrame = std::max(image->KinoFrameCount() - 1, 0);
    // A new range can change the slider's value, which must not count as a move by the user.
    const QSignalBlocker silent(FPosition);
    FPosition->setRange(0, lastFrame);
    FPosition->setTickInterval(lastFrame / 20);
    FTimerThread->SetFrameCount(image->KinoFrameCount());
    FTimerThread->SetNumberFrame(0);
    // A rate of 25 gives 1000 / 25 = 40 ms; a film without a rate gets 100 ms, ten frames a
    // second.
    FTimerThread->SetFrameLength(image->KinoFrameRate() > 0 ? 1000 / image->KinoFrameRate()
                                                            : DefaultFrameLength);
    FFrameLengthOriginal = FTimerThread->GetFrameLength();
    ShowOwnRate();
    sbtSubstraction->setEnabled(TKinoSubtraction::CanSubtract(*image));
    ShowButtons(false, true);
    ShowFrame();
}

// Viewers of several patients can each have such a window.
void TfrmKino::ShowPatient()
{
    const QString name = FIsobrKino ? ShownPatientName(FIsobrKino->Protocol()) : QString();
    setWindowTitle(name.isEmpty() ? "Кино" : "Кино: " + name);
}

// Does nothing the second time, so a closed window can be destroyed or given another film.
void TfrmKino::LetGoOfImage()
{
    if (!FIsobrKino)
        return;
    // Must come while FIsobrKino is still set, since switching off works on that image and shows a
    // frame of it.
    SetSubtraction(false);
    const IIsobr image = std::exchange(FIsobrKino, nullptr);
    image->SetIsobrData(FSaveIsobrData);
    image->MoveImageFrameFromKino(0);
    FPanelIsobr->ClearPanel(true);
    OverlayChanged(image);
    FKinoOwner.FrameShown();
}

void TfrmKino::ChangeImageKino(const IIsobr &image)
{
    // Both are read first, because Pause and LetGoOfImage end them. Subtraction comes back only if
    // the new film allows it.
    const bool subtraction = FSubtraction.On(), playing = FTimerThread->GetPlaying();
    Pause();
    LetGoOfImage();
    TakeImage(image);
    if (playing)
        Start();
    if (subtraction && sbtSubstraction->isEnabled())
        SetSubtraction(true);
}

std::intptr_t TfrmKino::HandleFormMessage(const TFormMessage &message)
{
    RepaintChanges(*FPanelIsobr, message);
    if (message.WParam == mePatientNames)
        ShowPatient();
    return 0;
}

void TfrmKino::GetMouseDownEvent(TPanelImage *panel, TMouseButtonEventMode &left,
                                 TMouseButtonEventMode &right, TViewMouseEvent &event)
{
    // Set before the viewer is asked, so the viewer can still replace it when neither tool is
    // chosen.
    right = bmMoveImage;
    if (FWindowTool->isChecked())
        left = bmWindowWidthCenter;
    else if (FZoomTool->isChecked())
        left = bmZoom;
    else
        FViewer.GetMouseDownEvent(panel, left, right, event);
}

TPanelImage *TfrmKino::GetActivePanel()
{
    return FPanelIsobr->Active() ? FPanelIsobr : nullptr;
}

// Losing the front records whether the film plays; coming back starts it only if it played then
// and has stopped since. Without an image, as after closing, nothing is recorded or started.
void TfrmKino::changeEvent(QEvent *event)
{
    QWidget::changeEvent(event);
    if (event->type() != QEvent::ActivationChange || !FIsobrKino)
        return;
    const bool playing = FTimerThread->GetPlaying();
    if (!isActiveWindow())
        FAutoPlayShow = playing;
    else if (FAutoPlayShow && !playing)
        Start();
    else if (!playing)
        ShowFrame(); // the viewer may have turned to another one
}

void TfrmKino::closeEvent(QCloseEvent *event)
{
    // Recorded before Pause. LetGoOfImage then clears the image, so the loss of activation that
    // follows hiding cannot overwrite this, and a reopened window plays on if it was playing.
    FAutoPlayShow = FTimerThread->GetPlaying();
    Pause();
    LetGoOfImage();
    QWidget::closeEvent(event);
}

void TfrmKino::Start()
{
    ShowButtons(true, false);
    FTimerThread->StartPlay();
}

void TfrmKino::Pause()
{
    FTimerThread->StopPlay();
    // Stop keeps its state: pausing a film that is already stopped must not make it look paused
    // midway.
    ShowButtons(false, !sbtStop->isEnabled());
}

void TfrmKino::Stop()
{
    FTimerThread->StopPlay();
    FTimerThread->SetNumberFrame(0);
    ShowButtons(false, true);
    ShowFrame();
}

void TfrmKino::ShowButtons(bool playing, bool stopped)
{
    sbtPusk->setEnabled(!playing);
    sbtPause->setEnabled(playing);
    sbtStop->setEnabled(!stopped);
    for (QToolButton *step : {sbtPredid, sbtSled})
        step->setEnabled(!playing);
}

void TfrmKino::Step(int delta)
{
    if (FTimerThread->ChangeNumberFrame(delta))
        ShowFrame();
}

void TfrmKino::PaintFrame()
{
    try {
        ShowFrame();
        FPanelIsobr->ImageView(0)->repaint(); // now: the thread leaves out frames by the time it takes
    } catch (...) {
        // Paused before the report, so a failing frame does not raise the same error again at each
        // tick.
        Pause();
        ReportCurrentException();
    }
}

void TfrmKino::ShowFrame()
{
    const int frame = FTimerThread->GetNumberFrame();
    {
        // The slider follows the film here; its signal would come back as a request to move the
        // film.
        const QSignalBlocker silent(FPosition);
        FPosition->setValue(frame);
    }
    ShowTime();
    FSubtraction.MoveToFrame(*FIsobrKino, frame);
    // In playback and subtraction only this window's panel is redrawn. Otherwise the change is
    // announced, so other views of the image are redrawn too.
    if (FTimerThread->GetPlaying() || FSubtraction.On())
        FPanelIsobr->ImageView(0)->RepaintImage();
    else
        OverlayChanged(FIsobrKino); // the viewer shows the same pixels
}

void TfrmKino::ShowTime()
{
    constexpr std::int64_t day = 24 * 3600 * 1000;
    // QTime holds less than a day, so longer times wrap: 25 hours show as 01:00:00.
    const auto time = static_cast<int>(FTimerThread->GetCurrentTime() % day);
    edtTime->setText(QTime::fromMSecsSinceStartOfDay(time).toString("HH:mm:ss"));
}

void TfrmKino::wheelEvent(QWheelEvent *event)
{
    constexpr int notch = 120;
    event->accept();
    FWheelDelta += event->angleDelta().y();
    // Fine wheels send less than a notch at a time, and the rest is carried over: three steps of
    // 50 make 150, which is one notch with 30 left. Turning the wheel up goes back in the film,
    // and the slider keeps the value within its range.
    const int notches = FWheelDelta / notch;
    FWheelDelta -= notches * notch;
    FPosition->setValue(FPosition->value() - notches);
}

// Wherever the mouse is in this window, its wheel turns the film.
bool TfrmKino::eventFilter(QObject *watched, QEvent *event)
{
    if (event->type() != QEvent::Wheel)
        return QWidget::eventFilter(watched, event);
    wheelEvent(static_cast<QWheelEvent *>(event));
    return true;
}

// Turns frames per second into whole milliseconds: "25" gives 40 and "3" gives 333. Text that is
// no number, a rate of zero or less, and a length that rounds to 0 or exceeds the maximum all
// bring back the film's own rate.
void TfrmKino::TakeRate(const QString &text)
{
    const double rate = StrToFloat(text).value_or(0);
    const double length = rate > 0 ? RoundEven(1000 / rate) : 0;
    if (length >= 1 && length <= TTimerThread::MaxFrameLength) {
        FTimerThread->SetFrameLength(length);
    } else {
        FTimerThread->SetFrameLength(FFrameLengthOriginal);
        ShowOwnRate();
    }
    ShowTime();
}

void TfrmKino::ShowOwnRate()
{
    cmbFrequency->setEditText(OwnRate);
}

void TfrmKino::ChangeFrameLength(double value)
{
    FTimerThread->SetFrameLength(value);
    // The rate is read back from the thread, so the box shows what is in force.
    cmbFrequency->setEditText(FloatToStrFixed(FTimerThread->GetFrameRate(), 3, 1));
    ShowTime();
}

void TfrmKino::SetSubtraction(bool on)
{
    if (on != FSubtraction.On()) {
        if (on)
            FSubtraction.SwitchOn(*FIsobrKino);
        else
            FSubtraction.SwitchOff(*FIsobrKino);
        // The panel keeps a window of its own, which must follow the one the image has after the
        // switch. There may be no panel data.
        if (TIsobrPanelData *const data = FPanelIsobr->ImageView(0)->IsobrData()) {
            data->WindowWidth = FIsobrKino->WindowWidth();
            data->WindowCenter = FIsobrKino->WindowCenter();
        }
        ShowFrame();
    }
    // Set from the real state even if nothing changed, so the button and the mask controls cannot
    // disagree with it.
    sbtSubstraction->setChecked(FSubtraction.On());
    FMaskShift->setVisible(FSubtraction.On());
}
