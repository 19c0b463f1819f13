#pragma once

#include "image_model/geometry/polygon.h"
#include "measure/regions/ellipse_data.h"

// Outlines are drawn on zoomed images: each pixel has one place there at which it is tested.
class TPixelTests {
public:
    // Places[i] is that of the pixel First + i. They never go back; neighbours can share one.
    struct TAxis {
        int First = 0;
        std::vector<int> Places;

        int PixelFrom(int place) const; // the first one that lies there or behind it
    };

    TPixelTests(TAxis columns, TAxis rows) : FColumns(std::move(columns)), FRows(std::move(rows)) {}

    std::vector<TPolygonRows::TSpan> InPolygon(std::span<const TPoint> points) const;
    std::vector<TPolygonRows::TSpan> InEllipse(const TEllipseData &ellipse, bool withBorder) const;

private:
    void AddRows(std::vector<TPolygonRows::TSpan> &spans, int y, int left, int right) const;

    TAxis FColumns, FRows;
};
