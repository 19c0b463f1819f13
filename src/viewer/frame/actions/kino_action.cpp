/*
 * Opens the cine window for the active image and serves as its link to the frame. Execute takes
 * the image itself if it is a film and otherwise lets MakeFilm join the active stills into one;
 * Show then reuses the open window or creates it. Through the interface the window steps to
 * neighbouring films, adds stills to the frame and reports that a frame was shown.
 */
#include "viewer/frame/actions/kino_action.h"

#include "foundation/application.h"
#include "foundation/message_dialog.h"
#include "foundation/work_progress.h"
#include "image_model/study/patient.h"
#include "viewer/cine/kino_form.h"
#include "viewer/frame/viewer_frame.h"
#include "viewer/panels/film_unpacking.h"

TKinoAction::TKinoAction(TframeAnalisIsobr &frame, const TdtmAnalisIMG &dataModule)
    : QObject(&frame), FFrame(frame), FDataModule(dataModule)
{
    ConnectHandler(&frame.Actions()[actKino], &QAction::triggered, this, &TKinoAction::Execute);
}

void TKinoAction::Close()
{
    // A new one opens for another film while this one is still at work.
    DeleteWindow(std::exchange(FfrmKino, nullptr));
}

void TKinoAction::Execute()
{
    const TImageView *const view = FFrame.ImagesPanel().ActiveImage();
    const IIsobr image = view ? view->IsobrView() : nullptr;
    if (!image)
        return;
    // Null if there are too few stills or they don't fit together.
    const IIsobr film = image->IsKino() ? image : MakeFilm();
    if (film && film->KinoFrameCount() > 0) // the frames may still be under way
        Show(film);
}

void TKinoAction::Show(const IIsobr &film)
{
    UnpackFilm(*film);
    if (FfrmKino)
        FfrmKino->ChangeImageKino(film);
    else
        FfrmKino = new TfrmKino(&FFrame, film, *this, FFrame, FDataModule);
    // Only the minimised bit is removed, so a maximised window comes back maximised.
    FfrmKino->setWindowState(FfrmKino->windowState() & ~Qt::WindowMinimized);
    FfrmKino->show();
    FfrmKino->raise();
    FfrmKino->activateWindow();
}

IIsobr TKinoAction::MakeFilm() const
{
    TIsobrItemList active, images;
    FFrame.ImagesPanel().ActivePanel()->GetActiveImageList(active);
    for (const IIsobr &image : active.Images())
        if (image->DicomImageDataType() == ditImage
            || image->DicomImageDataType() == ditStructuredReportWithImage)
            images.Add(image);
    // Counted after the filter: one still among several objects of other kinds makes no film.
    if (images.Count() < 2)
        return nullptr;
    // The first image is the measure for the others. One that does not fit ends the attempt with a
    // message, before any work has been done.
    for (const IIsobr &image : images.Images())
        if (const QString reason = ReasonAgainstOneObject(*images.Items(0), *image); !reason.isEmpty()) {
            ShowMessageDlg(reason, mtInformation, {mbOK});
            return nullptr;
        }
    const auto film = std::make_shared<TIsobr>();
    TWorkProgress progress("Кино", 1);
    progress.StepOrCancel("Создание кино");
    progress.Run([&] { film->CreateImageKinoFromImageList(images); });
    film->SetProtocol(images.Items(0)->Protocol());
    // Else lengths would be wrong: a film has one spacing for all its frames.
    const TIsobr &first = *images.Items(0);
    // With spacings of 0.5, 0.5 and 0.6 the film is given none.
    if (std::ranges::all_of(images.Images(), [&first](const IIsobr &image) {
            return image->ScaleX() == first.ScaleX() && image->ScaleY() == first.ScaleY();
        })) {
        film->SetScaleX(first.ScaleX());
        film->SetScaleY(first.ScaleY());
    }
    film->SetDataID(images.Items(0)->DataID()); // stills of it have their time
    return film;
}

// Looks for the nearest film in the direction of the step, without going round at the ends. An
// image that is not in the frame's list has no neighbours.
IIsobr TKinoAction::FindNeighbour(const IIsobr &image, int step) const
{
    const std::vector<IIsobr> images = FFrame.Images().Images();
    const auto count = static_cast<std::ptrdiff_t>(images.size());
    // Signed, so that stepping back from 0 gives -1 and ends the loop. With films at 1 and 4, a
    // step of -1 from 4 passes 3 and 2 and stops at 1.
    std::ptrdiff_t i = std::ranges::find(images, image) - images.begin();
    if (i == count)
        return nullptr;
    for (i += step; i >= 0 && i < count; i += step)
        if (images[static_cast<std::size_t>(i)]->IsKino())
            return images[static_cast<std::size_t>(i)];
    return nullptr;
}

void TKinoAction::AddKinoFrameImage(const IIsobr &image, TDateTime dateTime)
{
    FFrame.AddNewImage(image, dateTime);
}

void TKinoAction::FrameShown()
{
    FFrame.PixelsChanged();
}

bool TKinoAction::IsImageViewerMode()
{
    return FFrame.Mode() == raImageViewer || FFrame.Mode() == raWEBImageViewer;
}
