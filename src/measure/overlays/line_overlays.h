#pragma once

#include "measure/overlays/image_overlay.h"

// A distance line.
class TkivIsmerLine : public TLabelledOverlay {
public:
    TkivIsmerLine() : FArms(1, {{}, {{}, {}}}) {}
    // The user draws it from there.
    TkivIsmerLine(QPointF pos, const TOverlayFrame &view, double fontHeight);

    std::shared_ptr<TkivImageOverlay> CloneImageOverlay() const override;
    void CalcValue() override;
    double LengthPix() const; // on the image
    TOverlayDrawing EndDrawing(const TOverlayFrame &view) override;
    std::uint16_t RecordTag() const override { return 9; }
    void LoadFromStream(TByteStream &stream, bool older) override;
    void SaveToStream(TByteStream &stream) const override;

protected:
    double Length() const; // in millimetres, or pixels without calibration
    std::vector<QPointF> Ends(const TOverlayFrame &view) const; // arm after arm
    std::vector<QPointF> LinkPoints(const TOverlayFrame &view) const override { return Ends(view); }
    void DrawShape(const TOverlayCanvas &canvas) const override;
    void ConvertShape(const TPixelMapping &mapping) override;
    TOverlayHit HitShape(QPointF pos, const TOverlayFrame &view) const override;
    void MoveShape(QPointF delta, const TOverlayFrame &view) override;
    void DragPoint(int point, QPointF from, QPointF to, const TOverlayFrame &view) override;
    void SetEnd(int point, QPointF to, const TOverlayFrame &view);
    void FollowWithLabel(const std::optional<TLink> &link, int point, QPointF from, QPointF to,
                         const TOverlayFrame &view);

    std::vector<TOverlayPoints> FArms; // of two points each
};

// The angle between two lines, which need not touch.
class TkivIsmerUgol : public TkivIsmerLine {
public:
    using TkivIsmerLine::TkivIsmerLine;

    std::shared_ptr<TkivImageOverlay> CloneImageOverlay() const override;
    void CalcValue() override;
    TOverlayDrawing EndDrawing(const TOverlayFrame &view) override;
    void StartNextArm(QPointF pos, const TOverlayFrame &view) override;
    std::uint16_t RecordTag() const override { return 16; }
    void LoadFromStream(TByteStream &stream, bool older) override;
    void SaveToStream(TByteStream &stream) const override;

protected:
    void DrawShape(const TOverlayCanvas &canvas) const override;

private:
    struct TJoint {
        int First = 0, Second = 0; // of the four ends
    };
    static TJoint NearestEnds(const std::vector<QPointF> &ends);
};

// An arrow with a text at its tail.
class TkivInfoLabel : public TkivIsmerLine {
public:
    TkivInfoLabel() = default;
    TkivInfoLabel(QPointF pos, const TOverlayFrame &view, double fontHeight);

    std::shared_ptr<TkivImageOverlay> CloneImageOverlay() const override;
    void CalcValue() override {}
    TOverlayLabel *EditedLabel() override { return FLabel ? &*FLabel : nullptr; }
    void TextEdited(const TOverlayFrame &view) override;
    TOverlayDrawing EndDrawing(const TOverlayFrame &view) override;
    std::uint16_t RecordTag() const override { return 17; }
    void LoadFromStream(TByteStream &stream, bool older) override;
    void SaveToStream(TByteStream &stream) const override;

protected:
    std::vector<QPointF> LinkPoints(const TOverlayFrame &view) const override { return {Ends(view)[1]}; }
    void DrawShape(const TOverlayCanvas &canvas) const override;
    TOverlayHit HitShape(QPointF pos, const TOverlayFrame &view) const override;

private:
    double FFontHeight = 0;
    bool FTyping = false; // its text for the first time
};

// How far a point is from a line.
class TkivIsmerUgol90 : public TkivIsmerLine {
public:
    std::shared_ptr<TkivImageOverlay> CloneImageOverlay() const override;
    void CalcValue() override;
    std::uint16_t RecordTag() const override { return 20; }
    void LoadFromStream(TByteStream &stream, bool older) override;
    void SaveToStream(TByteStream &stream) const override;

protected:
    void ConvertShape(const TPixelMapping &mapping) override;
    void DragPoint(int point, QPointF from, QPointF to, const TOverlayFrame &view) override;

private:
    QPointF Foot(QPointF from, const TOverlayFrame &view); // of the perpendicular on the line

    TOverlayPoints FLine{{}, {{}, {}}};
    double FFootAspect = 0; // of the pixels for which the foot is right; 0: of a record, nobody knows
};
