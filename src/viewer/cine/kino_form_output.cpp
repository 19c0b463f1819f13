/*
 * Takes images out of the cine window: one frame as a still for the viewer, or a copy of the film
 * saved as AVI. Both use WithPlainFilm, which undoes the window's changes to the film's look while
 * a callback runs. A scope guard then restores look, frame and subtraction, even if the callback
 * throws.
 */
#include "viewer/cine/kino_form.h"

#include "foundation/save_dialog.h"
#include "foundation/work_progress.h"
#include "platform/rounding.h"

#include <QScopeGuard>

namespace {

// Whole seconds from the date; the milliseconds have a place of their own.
TDateTime FrameTime(const TIsobr &film, std::int64_t sinceFirstFrame)
{
    // A start of 10:15:30.400 loses its 400 ms; with a TimeMS of 250 and a frame 80 ms into the
    // film, the result is 10:15:30.330.
    const std::int64_t start = DateTimeToMs(film.DataID().DateTime);
    return DateTimeFromMs(start - start % 1000 + film.IsobrData().TimeMS + sinceFirstFrame);
}

} // namespace

void TfrmKino::WithPlainFilm(const std::function<void()> &use)
{
    const TImageLook look(*FIsobrKino);
    const auto restore = qScopeGuard([this, &look] {
        // The look comes back first; MoveToFrame then brings back the pixels of the timer's frame
        // and subtracts the mask again if there is one.
        look.PutBack(*FIsobrKino);
        FSubtraction.MoveToFrame(*FIsobrKino, FTimerThread->GetNumberFrame());
        FPanelIsobr->ImageView(0)->RepaintImage();
    });
    if (FSubtraction.On())
        FSubtraction.PlainLook().PutBack(*FIsobrKino);
    FIsobrKino->MoveImageFrameFromKino(0);
    use();
}

void TfrmKino::SaveFrame()
{
    const int frame = FTimerThread->GetNumberFrame();
    FSubtraction.MoveToFrame(*FIsobrKino, frame); // the viewer may have turned to another one
    // Cloned before WithPlainFilm, which turns the film to frame 0 and takes the subtraction away.
    const IIsobr still = FIsobrKino->CloneIsobrFrameFromKino(FSubtraction.On());
    const TFrameTimes times = FIsobrKino->KinoFrameTimes();
    // The list of times can be shorter than the film. A listed start of 0.48 gives 480 ms; without
    // an entry, frame 12 at 40 ms a frame gives the same.
    const std::int64_t sinceFirstFrame = frame < std::ssize(times)
                                             ? RoundTo<std::int64_t>(times[frame].Start * 1000)
                                             : std::int64_t{frame} * FFrameLengthOriginal;
    WithPlainFilm([&] {
        FIsobrKino->SetIsobrData(FSaveIsobrData);
        FKinoOwner.AddKinoFrameImage(still, FrameTime(*FIsobrKino, sinceFirstFrame));
    });
}

void TfrmKino::ExportAVI()
{
    TSaveDialog dialog(this, {}, {}, {"Файлы кино (*.avi)"});
    const QString fileName = dialog.Ask();
    if (fileName.isEmpty() || !MayReplaceFile(fileName))
        return;
    IIsobr film; // a copy: this one may go on playing
    WithPlainFilm([&] { film = FIsobrKino->CloneIsobr(); });
    film->SetSeries(nullptr); // which would count it as one more image
    // The file gets the rate chosen in the window, not the film's own.
    film->SetKinoFrameRate(FTimerThread->GetFrameRate());
    TWorkProgress progress("Экспорт кино", 1);
    progress.StepOrCancel(fileName);
    progress.Run([&] { film->SaveToFile(fileName); });
}
