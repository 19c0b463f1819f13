/*
 * Unpacks a film in one step behind a progress window; a film that isn't packed returns at once,
 * without one.
 */
#include "viewer/panels/film_unpacking.h"

#include "foundation/work_progress.h"
#include "image_model/image/isobr.h"

void UnpackFilm(TIsobr &film)
{
    if (!film.IsKinoPacked())
        return;
    TWorkProgress progress("Кино", 1);
    progress.StepOrCancel("Чтение кино");
    progress.Run([&film] { film.UnpackKino(); });
}
