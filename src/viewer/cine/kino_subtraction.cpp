/*
 * Shows a film with its first frame subtracted, and puts its look back afterwards. SwitchOn saves
 * the plain look, copies frame 0 as the mask and prepares a signed look for the differences;
 * SwitchOff remembers that look for the next time and restores the plain one. FMask decides
 * whether subtraction is on, and FPlainLook is filled whenever it is set.
 */
#include "viewer/cine/kino_subtraction.h"

#include <QScopeGuard>

#include <algorithm>

TImageLook::TImageLook(const TIsobr &image)
    : FData(image.IsobrData()), FLut(image.Lut()), FIsUnsigned(image.DicomHeaderData().PixelRepresentation)
{
}

void TImageLook::PutBack(TIsobr &image) const
{
    // Read before the setters and written back last, so that they cannot leave the image marked as
    // changed.
    const bool modified = image.Modified();
    image.SetIsobrData(FData);
    if (image.Lut() != FLut)
        image.SetLut(FLut);
    image.SetPixelRepresentation(FIsUnsigned);
    image.SetModified(modified);
}

bool TKinoSubtraction::CanSubtract(const TIsobr &film)
{
    return film.BitCount() == 8 || film.IsGrey16();
}

void TKinoSubtraction::MoveToFrame(TIsobr &film, int frame) const
{
    film.MoveImageFrameFromKino(frame);
    if (FMask)
        film.SubstractImage(FMask, MaskShiftX, MaskShiftY);
}

void TKinoSubtraction::SwitchOn(TIsobr &film)
{
    // Covers the early returns as well as the end.
    const auto restore = qScopeGuard([&film, modified = film.Modified()] { film.SetModified(modified); });
    FPlainLook.emplace(film);
    film.MoveImageFrameFromKino(0);
    const auto mask = std::make_shared<TIsobr>();
    // Without pixels or a buffer FMask stays null, so subtraction stays off and the film is left
    // at frame 0.
    if (!film.BitsPtr()
        || !mask->CreateIsobrBuffer(film.Width(), film.Height(), film.BitCount(), film.IsGrey16()))
        return;
    std::copy_n(film.BitsPtr(), film.SizeIsobr(), mask->BitsPtr());
    mask->SetPixelRepresentation(film.DicomHeaderData().PixelRepresentation);
    mask->AddImgRef();
    FMask = mask;

    film.SetPixelRepresentation(false); // differences can be negative
    if (!film.Lut().empty())
        film.SetLut({});
    // A remembered look needs no measuring. The film still shows the plain frame 0 then, so the
    // caller has to use MoveToFrame afterwards.
    if (FDifferences) {
        film.SetIsobrData(*FDifferences);
        return;
    }
    // Frame 0 minus itself would be blank and give no useful range, so the middle frame is
    // measured: frame 20 of 40.
    MoveToFrame(film, film.KinoFrameCount() / 2);
    film.CalculateMinMax();
}

void TKinoSubtraction::SwitchOff(TIsobr &film)
{
    // Otherwise the plain look would be stored as that of the differences.
    if (!FMask)
        return;
    FDifferences = film.IsobrData();
    FMask.reset();
    FPlainLook->PutBack(film);
}
