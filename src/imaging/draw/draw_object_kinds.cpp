#include "imaging/draw/draw_object_kinds.h"

#include <array>

namespace {

constexpr char Polyline[] = "POLYLINE";

constexpr std::array<TDrawObjectKind, 28> Kinds{{
    {0, Polyline},       // ldmiNone
    {2, Polyline},       // ldmiRulerCalc
    {2, "Ruler"},        // ldmiRuler
    {2, "RulerVer"},     // ldmiRulerVer
    {2, "RulerHiz"},     // ldmiRulerHiz
    {2, "RulerVerHiz"},  // ldmiRulerVerHiz
    {-1, Polyline},      // ldmiPoly
    {-1, Polyline},      // ldmiPolyonA
    {-1, Polyline},      // ldmiPolyonV
    {3, "Angle"},        // ldmiAngle
    {4, "Cross"},        // ldmiCross
    {2, "Arrow"},        // ldmiArrow
    {1, "ROI_Cycle"},    // ldmiROI_Cycle
    {1, "ROI_Rect"},     // ldmiROI_Rect
    {2, ""},             // ldmiText: a text object, which has no type
    {2, "Rect"},         // ldmiRect
    {2, "Cycle"},        // ldmiCycle
    {1, nullptr},        // ldmiPerpendicularityLine
    {2, nullptr},        // ldmiReferenceLine
    {2, nullptr},        // ldmiSelectRect
    {0, "VitexObject"},  // ldmiVitexObject
    {0, Polyline},       // ldmiBitmap
    {0, Polyline},       // ldmiRotateLine
    {0, nullptr},        // ldmiSelectMagicWand
    {1, "Solid_Rect"},   // ldmiSolidRect
    {-1, "CA"},          // ldmiCAPoly
    {-1, "Ventricular"}, // ldmiVentricularPolyon
    {10, "QCA"},         // ldmiQuantitativeCoronaryAnaliysis
}};

} // namespace

const TDrawObjectKind &DrawObjectKind(TLeaderMouserInspect kind)
{
    return Kinds.at(kind);
}

TLeaderMouserInspect KindOfGraphicType(std::string_view graphicType)
{
    if (graphicType == Polyline || graphicType == "INTERPOLATED" || graphicType == "POINT")
        return ldmiPoly;
    if (graphicType == "ELLIPSE" || graphicType == "CIRCLE")
        return ldmiCycle;
    for (std::size_t i = 0; i < Kinds.size(); ++i)
        if (Kinds[i].GraphicType && !graphicType.empty() && Kinds[i].GraphicType == graphicType)
            return static_cast<TLeaderMouserInspect>(i);
    return ldmiNone;
}
