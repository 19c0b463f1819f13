#include "viewer/cine/kino_form.h"

#include "foundation/message_dialog.h"
#include "foundation/wait_cursor.h"
#include "platform/rounding.h"

#include <QFileDialog>
#include <QScopeGuard>

namespace {

// Whole seconds from the date; the milliseconds have a place of their own.
TDateTime FrameTime(const TIsobr &film, std::int64_t sinceFirstFrame)
{
    const std::int64_t start = DateTimeToMs(film.DataID().DateTime);
    return DateTimeFromMs(start - start % 1000 + film.IsobrData().TimeMS + sinceFirstFrame);
}

} // namespace

void TfrmKino::WithPlainFilm(const std::function<void()> &use)
{
    const TImageLook look(*FIsobrKino);
    const auto restore = qScopeGuard([this, &look] {
        look.PutBack(*FIsobrKino);
        FSubtraction.MoveToFrame(*FIsobrKino, FTimerThread->GetNumberFrame());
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
    const IIsobr still = FIsobrKino->CloneIsobrFrameFromKino(FSubtraction.On());
    const TFrameTimes times = FIsobrKino->KinoFrameTimes();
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
    QFileDialog dialog(this, {}, {}, "Файлы кино (*.avi)");
    dialog.setAcceptMode(QFileDialog::AcceptSave);
    dialog.setDefaultSuffix("avi");
    dialog.setOption(QFileDialog::DontConfirmOverwrite); // asked below, in the program's own words
    if (dialog.exec() != QDialog::Accepted)
        return;
    const QFileInfo file(dialog.selectedFiles().front());
    if (file.suffix().toLower() != "avi")
        throw std::runtime_error("Кино сохраняется только в файлы с расширением \"avi\".");
    if (file.exists()
        && ShowMessageDlg(
               QStringLiteral("Файл \"%1\" существует на диске.\r\nЗаменить?").arg(file.fileName()),
               mtConfirmation, {mbYes, mbCancel})
               != mrYes)
        return;
    const TWaitCursor wait;
    const auto restore =
        qScopeGuard([this, rate = FIsobrKino->KinoFrameRate()] { FIsobrKino->SetKinoFrameRate(rate); });
    FIsobrKino->SetKinoFrameRate(FTimerThread->GetFrameRate());
    WithPlainFilm([&] { FIsobrKino->SaveToFile(file.filePath()); });
}
