#pragma once

#include <cstdint>
#include <string_view>

// What a draw object shows; also the mouse tool that makes one.
enum TLeaderMouserInspect : std::uint8_t {
    ldmiNone,
    ldmiRulerCalc,
    ldmiRuler,
    ldmiRulerVer,
    ldmiRulerHiz,
    ldmiRulerVerHiz,
    ldmiPoly,
    ldmiPolyonA,
    ldmiPolyonV,
    ldmiAngle,
    ldmiCross,
    ldmiArrow,
    ldmiROI_Cycle,
    ldmiROI_Rect,
    ldmiText,
    ldmiRect,
    ldmiCycle,
    ldmiPerpendicularityLine,
    ldmiReferenceLine,
    ldmiSelectRect,
    ldmiVitexObject,
    ldmiBitmap,
    ldmiRotateLine,
    ldmiSelectMagicWand,
    ldmiSolidRect,
    ldmiCAPoly,
    ldmiVentricularPolyon,
    ldmiQuantitativeCoronaryAnaliysis
};

// Where the measurement text stands.
enum TDicomDrawObjectLabelPosition : std::uint8_t {
    dlmStartPoint,
    dlmEndPoint,
    dlmBottomOfImage,
    dlmTopOfImage,
    dlmFreeMove,
    dlmLeftOfImage,
    dlmRightOfImage
};

enum TRulerUnitType : std::uint8_t { ruCentimeter, ruMillimeter };

struct TDrawObjectKind {
    int MaxPoint;            // clicks that complete one; -1 = until the right button, 0 = not made by clicks
    const char *GraphicType; // null = not stored
};

const TDrawObjectKind &DrawObjectKind(TLeaderMouserInspect kind);
// The kind that a stored graphic type stands for; ldmiNone when there is none.
TLeaderMouserInspect KindOfGraphicType(std::string_view graphicType);

constexpr bool IsRegionKind(TLeaderMouserInspect kind) // whose pixels are measured
{
    return kind == ldmiROI_Cycle || kind == ldmiROI_Rect;
}
// Kinds whose two points are opposite corners of an upright box.
constexpr bool IsBoxKind(TLeaderMouserInspect kind)
{
    return IsRegionKind(kind) || kind == ldmiText || kind == ldmiRect || kind == ldmiCycle
           || kind == ldmiReferenceLine || kind == ldmiSelectRect || kind == ldmiSolidRect;
}
