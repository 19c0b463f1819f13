/*
 * Gives one picture the look of another. CopyLook carries over palettes, window data and look-up
 * table; MakeLike first creates a zeroed buffer in the source's pixel format, then adds study
 * data, scale and data set.
 */
#include "image_model/derived/derived_look.h"

#include "dicom/dataset.h"

#include <cstring>
#include <stdexcept>

void CopyLook(TIsobr &source, TIsobr &target)
{
    TPaletteData data;
    const TRGBPalette palette = source.GetPaletteIsobr(data);
    target.SetPaletteCustom(source.GetPaletteOfType(tpCustom));
    target.ChangePaletteIsobr(palette, data);
    target.SetIsobrData(source.IsobrData());
    target.SetLut(source.Lut());
}

void MakeLike(TIsobr &source, TIsobr &target, int width, int height)
{
    if (!target.CreateIsobrBuffer(width, height, source.BitCount(), source.IsGrey16()))
        throw std::runtime_error("Недопустимый размер изображения.");
    std::memset(target.BitsPtr(), 0, static_cast<std::size_t>(target.SizeIsobr()));
    CopyLook(source, target);
    target.SetProtocol(source.Protocol());
    target.SetSeries(source.Series());
    // Only the date and marker come from the source; the other parts of the target's ID stay.
    TIsobrDataID id = target.DataID();
    id.DateTime = source.DataID().DateTime;
    id.Marker = source.DataID().Marker;
    target.SetDataID(id);
    target.SetScaleX(source.ScaleX());
    target.SetScaleY(source.ScaleY());
    if (source.DicomDataset())
        target.CopyDicomDatasetWithoutPixels(*source.DicomDataset());
    // Last, so that no setter above leaves the new picture marked as modified.
    target.SetModified(false);
}
