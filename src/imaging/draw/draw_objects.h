#pragma once

#include "platform/geometry2d.h"

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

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

// One annotation on an image. Its points are pixels of the image as it was before it was
// turned or mirrored.
class TDicomDrawObject {
public:
    explicit TDicomDrawObject(TLeaderMouserInspect kind) : FKind(kind) {}

    TLeaderMouserInspect Kind() const { return FKind; }
    void AddPoint(float x, float y) { FPoints.push_back({x, y}); }
    int GetCount() const { return static_cast<int>(FPoints.size()); }
    TPointF Point(int index) const // 0, 0 when there is none
    {
        return index >= 0 && index < GetCount() ? FPoints[static_cast<std::size_t>(index)] : TPointF();
    }

    std::string UserText;
    int ImageNumber = -1;                   // for a reference line: the image whose plane it shows
    std::uint32_t PenColor32 = 0xFFFF0000u; // alpha, red, green, blue
    bool CanNotMove = false, CanNotResize = false;

private:
    const TLeaderMouserInspect FKind;
    std::vector<TPointF> FPoints;
};

// The annotations of one image, in the order in which they are drawn.
class TDicomDrawObjects {
public:
    TDicomDrawObject &Add(TLeaderMouserInspect kind);
    int GetCount() const { return static_cast<int>(FList.size()); }
    TDicomDrawObject *GetDrawObject(int index) const; // null when there is none
    void RemoveKind(TLeaderMouserInspect kind);

    bool Modify = false;

private:
    std::vector<std::unique_ptr<TDicomDrawObject>> FList;
};
