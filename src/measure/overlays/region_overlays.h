#pragma once

#include "image_model/geometry/polygon.h"
#include "measure/overlays/image_overlay.h"
#include "measure/regions/ellipse_data.h"

// An outlined area with the mean and the deviation of its pixels, and its size in cm².
class TkivCustomRegion : public TLabelledOverlay {
public:
    void AssignIsobr(TIsobr *value) override;
    void CalcValue() override;

protected:
    virtual std::vector<TPolygonRows::TSpan> PixelSpans(const TIsobr &image) const = 0;
    void ShapeChanged() { FCalculated.reset(); }

private:
    struct TChanges {
        std::uint32_t Pixels = 0, Scale = 0;
        bool operator==(const TChanges &) const = default;
    };
    std::optional<TChanges> FCalculated; // the label's text is of then
};

// A free outline. It can be moved, but not reshaped.
class TkivRegion : public TkivCustomRegion {
public:
    std::shared_ptr<TkivImageOverlay> CloneImageOverlay() const override;
    std::uint16_t RecordTag() const override { return 18; }
    void LoadFromStream(TByteStream &stream, bool older) override;
    void SaveToStream(TByteStream &stream) const override;

protected:
    std::vector<TPolygonRows::TSpan> PixelSpans(const TIsobr &image) const override;
    std::vector<QPointF> LinkPoints(const TOverlayFrame &view) const override { return FOutline.In(view); }
    void DrawShape(const TOverlayCanvas &canvas) const override;
    void ConvertShape(const TPixelMapping &mapping) override;
    TOverlayHit HitShape(QPointF pos, const TOverlayFrame &view) const override;
    void MoveShape(QPointF delta, const TOverlayFrame &view) override;
    void DragPoint(int, QPointF, QPointF, const TOverlayFrame &) override {}

private:
    TOverlayPoints FOutline;
};

// An ellipse, reshaped at the four ends of its axes.
class TkivRegionEllipse : public TkivCustomRegion {
public:
    std::shared_ptr<TkivImageOverlay> CloneImageOverlay() const override;
    std::uint16_t RecordTag() const override { return 19; }
    void LoadFromStream(TByteStream &stream, bool older) override;
    void SaveToStream(TByteStream &stream) const override;

protected:
    std::vector<TPolygonRows::TSpan> PixelSpans(const TIsobr &image) const override;
    std::vector<QPointF> LinkPoints(const TOverlayFrame &view) const override; // both ends of A, then of B
    void DrawShape(const TOverlayCanvas &canvas) const override;
    void ConvertShape(const TPixelMapping &mapping) override;
    TOverlayHit HitShape(QPointF pos, const TOverlayFrame &view) const override;
    void MoveShape(QPointF delta, const TOverlayFrame &view) override;
    void DragPoint(int point, QPointF from, QPointF to, const TOverlayFrame &view) override;

private:
    TEllipseData Ellipse(const TOverlayFrame &view) const;
    void PlaceLabel(const TOverlayFrame &view);

    TOverlayPoints FAxisA{{}, {{}, {}}}; // its ends
    double FAxisB = 0;                   // half its length, in the frame of the other one
};
