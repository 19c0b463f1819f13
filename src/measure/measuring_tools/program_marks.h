#pragma once

#include "measure/measuring_tools/measuring_tool.h"

#include <algorithm>

// Marks that the program's analyses put over an image. The user cannot change them,
// and records keep no more than that they were there.

class TCircle : public ThxCustomMeasuringTool {
public:
    static constexpr std::uint16_t ID = 9;

    TCircle() = default;
    TCircle(TPointF center, int radius) : FCircleCenter(center), FCircleRadius(radius) {}
    std::uint16_t ToolID() const override { return ID; }
    void Draw(QPainter &canvas, const TMeasuringScale &scale, const TImageViewArea &area) override;
    void Convert(const TPixelMapping &mapping) override { FCircleCenter = mapping(FCircleCenter); }

private:
    TPointF FCircleCenter;
    int FCircleRadius = 0;
};

class TProfile : public ThxCustomMeasuringTool {
public:
    static constexpr std::uint16_t ID = 10;

    TProfile() = default;
    explicit TProfile(TProfilePoints points) : FProfilePoints(std::move(points)) {}
    std::uint16_t ToolID() const override { return ID; }
    void Draw(QPainter &canvas, const TMeasuringScale &scale, const TImageViewArea &area) override;
    void Convert(const TPixelMapping &mapping) override
    {
        std::ranges::transform(FProfilePoints, FProfilePoints.begin(), mapping);
    }

private:
    TProfilePoints FProfilePoints;
};
