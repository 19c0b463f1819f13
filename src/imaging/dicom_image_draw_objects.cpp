/*
 * Links the annotations to the image: gives them its placement and turns, its ruler unit, pen and
 * font, and has them measured again when they or the unit change. FollowDrawObjects installs the
 * handlers that MeasureDrawObjects later calls, so it has to run first.
 */
#include "imaging/dicom_image.h"
#include "platform/rounding.h"

#include <algorithm>

// What the image does for the annotations that lie on it.

TCoodZoom TDicomImage::ImageCood() const
{
    // After an odd number of quarter turns the sides are exchanged, and the size before turning is
    // height by width.
    const bool isLying = FTurned % 2 != 0;
    return {isLying ? FHeight : FWidth,
            isLying ? FWidth : FHeight,
            FMirrored,
            FTurned,
            FViewLeft,
            FViewTop,
            FViewScale};
}

void TDicomImage::UpdateCood(int left, int top, double zoom)
{
    FViewLeft = left;
    FViewTop = top;
    // A zoom of zero or less keeps the previous scale, while the position is still taken.
    if (zoom > 0)
        FViewScale = zoom;
}

void TDicomImage::FollowDrawObjects()
{
    FDrawObjects.OnAfterNewDrawObject = [this](TDicomDrawObject &object) {
        object.RulerUnit = FRulerUnit;
        object.PenColor32 = PenColor32;
        object.Font = Font;
        // Called last, so that a handler can override the defaults set above.
        if (OnAfterNewDrawObject)
            OnAfterNewDrawObject(object);
    };
    FDrawObjects.OnAfterObjectSize = [this](TDicomDrawObject &object) {
        if (OnAfterObjectSize)
            OnAfterObjectSize(object);
        else
            object.Measure();
    };
    FDrawObjects.OnAfterObjectMove = [this](TDicomDrawObject &object) {
        // Moving a region changes which pixels it covers; other kinds are not measured again.
        if (OnAfterObjectMove)
            OnAfterObjectMove(object);
        else if (IsRegionKind(object.Kind()))
            object.Measure();
    };
}

// After the size of a pixel has changed.
void TDicomImage::MeasureDrawObjects()
{
    for (int i = 0; i < FDrawObjects.GetCount(); ++i)
        FDrawObjects.OnAfterObjectSize(*FDrawObjects.GetDrawObject(i));
}

void TDicomImage::SetRulerUnit(TRulerUnitType value)
{
    FRulerUnit = value;
    // All objects get the unit before any is measured.
    for (int i = 0; i < FDrawObjects.GetCount(); ++i)
        FDrawObjects.GetDrawObject(i)->RulerUnit = value;
    MeasureDrawObjects();
}

int TDicomImage::GetTopoLine(int x, int y) const
{
    // Searched from the end, so the line with the higher index wins where two are near.
    for (int i = FDrawObjects.GetCount() - 1; i >= 0; --i) {
        const TDicomDrawObject &line = *FDrawObjects.GetDrawObject(i);
        if (line.Kind() == ldmiReferenceLine && line.IsNearLine(x, y))
            return line.ImageNumber;
    }
    return -1;
}

int TDicomImage::CalFontSpacing(int width, int height) const
{
    // In the order of TOverlayFontSizeMode, which is the index: 1000 x 800 with olmCalFromMin and
    // 2.5 gives 20.
    const int sides[] = {width, height, std::max(width, height), std::min(width, height)};
    return RoundTo(sides[OverlayFontSizeMode] * OverlayFontSizePrecent / 100);
}
