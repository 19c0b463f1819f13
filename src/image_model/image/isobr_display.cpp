/*
 * Keeps the settings that decide how stored pixels become visible: window, colour table and
 * look-up table. Windows given in stored pixel values are converted to rescaled units before they
 * are kept in FIsobrData. Palette methods write the colour table, the settings that describe it,
 * or both, and look-up tables pass through SetLut. Methods that lock call others that lock again,
 * so FLock has to be recursive.
 */
#include "image_model/image/isobr.h"

#include "dicom/functional_groups.h"
#include "image_model/image/palettes.h"
#include "platform/rounding.h"

#include <algorithm>

// Window, palette and look-up table.

void TIsobr::SetWindowWidth(int value)
{
    Change(FIsobrData.WWidth, std::max(value, 2));
}

void TIsobr::SetWindowWidth2(int value)
{
    Change(FIsobrData.WWidth2, std::max(value, 2));
}

// Stored values from -1000 to 3000 give a width of 4000 and a center of 1000. The 64-bit copies
// keep the difference and the sum from overflowing at the ends of int.
void TIsobr::SetWindowOfRange(int minValue, int maxValue)
{
    const std::int64_t low = minValue, high = maxValue;
    SetStoredWindow(high - low, (high + low) / 2);
}

void TIsobr::SetStoredWindow(std::int64_t width, std::int64_t center)
{
    const std::scoped_lock lock(FLock);
    const TStoredWindow window = ModalityWindow(width, center);
    FIsobrData.WWidth = window.Width;
    FIsobrData.WCenter = window.Center;
}

// A picture of one value has no window of its own.
TStoredWindow TIsobr::ModalityWindow(std::int64_t width, std::int64_t center) const
{
    if (width <= 0)
        return {1, 2};
    const double slope = FDicomHeaderData.RescaleSlope;
    return {RoundTo(slope * static_cast<double>(center) + FIsobrData.RescaleIntercept),
            std::max(RoundTo(slope * static_cast<double>(width)), 2)};
}

// Copies as many entries as both sides have. If the palette is shorter, the rest of the table
// keeps its colours.
void TIsobr::WriteColorTable(const TRGBPalette &palette)
{
    std::copy_n(palette.begin(), std::min(palette.size(), FDIB.Colors.size()), FDIB.Colors.begin());
}

// Changes the table together with the settings it was made from, so that GetPaletteIsobr returns a
// matching pair. It takes no lock itself: both callers hold FLock.
void TIsobr::StorePalette(const TRGBPalette &palette, const TPaletteData &data)
{
    WriteColorTable(palette);
    FIsobrData.TipPalette = data.TypPalette;
    FIsobrData.Jark = data.Jark;
    FIsobrData.Kontr = data.Kontr;
    FIsobrData.UrovenjThern = data.UrovenjThern;
    FIsobrData.GammaCorr = data.GammaCorr;
}

void TIsobr::SetNewPalette(const TPaletteData &data)
{
    const std::scoped_lock lock(FLock);
    if (HasPalette())
        StorePalette(MakePaletteEntries(static_cast<int>(FDIB.Colors.size()), data), data);
}

// Takes finished colours, where SetNewPalette computes them from the settings. Only this one marks
// the image as modified.
void TIsobr::ChangePaletteIsobr(const TRGBPalette &palette, const TPaletteData &data)
{
    const std::scoped_lock lock(FLock);
    if (!HasPalette())
        return;
    StorePalette(palette, data);
    FModified = true;
}

TRGBPalette TIsobr::GetPaletteIsobr(TPaletteData &data) const
{
    const std::scoped_lock lock(FLock);
    // Cleared first, so that the caller gets no old settings for an image without a palette.
    data = {};
    if (!HasPalette())
        return {};
    data = PaletteOf(FIsobrData);
    return FDIB.Colors;
}

void TIsobr::SetPaletteIsobr(const TPaletteData &data)
{
    const std::scoped_lock lock(FLock);
    WriteColorTable(MakeTypePalette(data.TypPalette));
}

// The colour table is not touched: the colours are kept apart, and GetPaletteOfType hands them out
// for tpCustom.
void TIsobr::SetPaletteCustom(TRGBPalette palette)
{
    const std::scoped_lock lock(FLock);
    FPaletteCustom = std::move(palette);
    FIsobrData.TipPalette = tpCustom;
}

TRGBPalette TIsobr::GetPaletteOfType(TPaletteType type) const
{
    const std::scoped_lock lock(FLock);
    return type == tpCustom ? FPaletteCustom : MakeTypePalette(type);
}

void TIsobr::SetLut(TLUTData lut)
{
    const std::scoped_lock lock(FLock);
    FLut = std::move(lut);
    FLUTTableChanged = FModified = true;
}

// Mode 2 takes the table from the DICOM header, and the others from 1 to 14 use a computed one.
// Any other mode, or mode 2 without a dataset, leaves the table as it is. The current window is
// returned in every case.
void TIsobr::SetGammaCorrData(int mode, int &windowWidth, int &windowCenter)
{
    const std::scoped_lock lock(FLock);
    if (mode == 2 && FDicomDataSet) {
        if (!FLut.empty())
            SetLut({}); // a change also where the header has none
        ApplyVoiLutFromDicom(FIsobrData.WWidth, FIsobrData.WCenter);
    } else if (mode != 2 && mode >= 1 && mode <= 14) {
        const TLUTData lut = MakeGammaModeLUT(mode); // of mode 1: none
        // In MONOCHROME1 low values are bright, so the table has to be inverted.
        SetLut(FDicomHeaderData.PhotometricInterpretation == piMonochrome1 ? InverseLUT(lut) : lut);
    }
    windowWidth = FIsobrData.WWidth;
    windowCenter = FIsobrData.WCenter;
}
