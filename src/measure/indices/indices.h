/*
 * Declares the measuring tools whose result is a ratio without a unit. TSegmentsIndex treats
 * consecutive points as the ends of separate lines, and its subclasses supply the number of points
 * and the text. TCardioToracIndex derives from TClickedTool directly, because its perpendiculars
 * end in computed points that are not in FP. In all of them the clicks, their order and the record
 * format come from TClickedTool, so the position of a point in FP decides what it means.
 */
#pragma once

#include "measure/measuring_tools/clicked_tool.h"

// Ratios of lengths in the patient: the user draws one line after the other.
class TSegmentsIndex : public TClickedTool {
public:
    // The scale is not needed, since a ratio of two lengths is the same in pixels and in
    // millimetres once the pixel shape is allowed for.
    QStringList GetLabelText(int, const TMeasuringScale &) override { return {GetIndexText()}; }
    virtual QString GetIndexText() const = 0;

protected:
    // The count should be even, as every two points make one segment.
    explicit TSegmentsIndex(int pointCount) : TClickedTool(pointCount, 1) {}

    std::vector<TToolLine> Lines(int pointCount, const TMeasuringScale &scale) const override;
    // One more than the last index that FMeasuringStage has while points are still missing. Tools
    // that can show a ratio earlier return the index of their last point instead.
    int LabelStage(int) const override { return static_cast<int>(FP.size()); }
    // Segments count from 0, so segment 1 runs from FP[2] to FP[3]. The pixel aspect is allowed
    // for, which lets lengths in different directions be compared.
    double Length(int segment) const;
};

// Divides the first of two lines by the second. The subclasses keep the drawing and the label
// placement and change only the ID, the name and, in one case, the divisor.
class TCardioTimicoToracIndex : public TSegmentsIndex {
public:
    // The ID marks the tool in records, so it must stay unique and keep its value for saved
    // measurements to be read.
    static constexpr std::uint16_t ID = 13;

    TCardioTimicoToracIndex() : TSegmentsIndex(4) {}
    std::uint16_t ToolID() const override { return ID; }
    QString GetIndexText() const override { return RatioText("КТТИ", Length(1)); }

protected:
    QString RatioText(const QString &name, double divisor) const; // of the first length
    // The same index 3 for which UpdateLabelAfterChange places the label; change both together.
    int LabelStage(int) const override { return 3; }
    void UpdateLabelAfterChange(TToolChange change, int index, TPointF delta,
                                const TImageViewArea &area) override;
};

class TIndexGishizk : public TCardioTimicoToracIndex {
public:
    static constexpr std::uint16_t ID = 14;
    // Needed beside the new ID: the inherited method would still return the ID of the base class,
    // and records would name the wrong tool.
    std::uint16_t ToolID() const override { return ID; }
    QString GetIndexText() const override { return RatioText("ИГ", Length(1)); }
};

class TIndexMura : public TCardioTimicoToracIndex {
public:
    static constexpr std::uint16_t ID = 17;
    std::uint16_t ToolID() const override { return ID; }
    // The first length is compared with half of the second: 30 and 120 give 30 / 60 = 0.5, where
    // the base class would show 0.25.
    QString GetIndexText() const override { return RatioText("ИМ", Length(1) / 2); }
};

class TIndexSponiloCervical : public TCardioTimicoToracIndex {
public:
    static constexpr std::uint16_t ID = 18;
    std::uint16_t ToolID() const override { return ID; }
    QString GetIndexText() const override { return RatioText("ЦК", Length(1)); }
};

// Length and width of four metacarpal bones.
class TMetaCarpIndex : public TSegmentsIndex {
public:
    static constexpr std::uint16_t ID = 15;

    // Four bones with two lines each, and two points a line, make 16.
    TMetaCarpIndex() : TSegmentsIndex(16) {}
    std::uint16_t ToolID() const override { return ID; }
    QString GetIndexText() const override;

protected:
    void UpdateLabelAfterChange(TToolChange change, int index, TPointF delta,
                                const TImageViewArea &area) override;
};

// Both cortical layers of a bone and its whole width.
class TBarnettNordenIndex : public TSegmentsIndex {
public:
    static constexpr std::uint16_t ID = 16;

    // Three lines of two points: segments 0 and 1 are the layers, segment 2 is the width that
    // divides their sum.
    TBarnettNordenIndex() : TSegmentsIndex(6) {}
    std::uint16_t ToolID() const override { return ID; }
    QString GetIndexText() const override;

protected:
    void UpdateLabelAfterChange(TToolChange change, int index, TPointF delta,
                                const TImageViewArea &area) override;
};

// P1 and P2 lie on the midline, P3 and P4 at the edges of the heart, P5 and P6 at the inner
// edges of the chest.
class TCardioToracIndex : public TClickedTool {
public:
    static constexpr std::uint16_t ID = 12;

    TCardioToracIndex() : TClickedTool(6, 1) {}
    std::uint16_t ToolID() const override { return ID; }
    QStringList GetLabelText(int label, const TMeasuringScale &scale) override;

protected:
    std::vector<TToolLine> Lines(int pointCount, const TMeasuringScale &scale) const override;
    std::vector<TToolLine> HitLines() const override;
    // The box around the points takes in a large part of the picture between the lines, so being
    // inside it does not count as hitting the tool.
    bool SurroundsPoint(TPointF) const override { return false; }
    // The index of P6, the last point; the label is placed at the same stage.
    int LabelStage(int) const override { return 5; }
    void UpdateLabelAfterChange(TToolChange change, int index, TPointF delta,
                                const TImageViewArea &area) override;
    TPointF *GetPointForMove(int index) override;

private:
    // Takes an index into FP, so 2 stands for P3. The pixel aspect keeps the angle right in the
    // patient when pixels are not square.
    TPointF MidlineFoot(int point) const
    {
        return PointProjectionOnLine(FP[0], FP[1], FP[point], PixelAspect());
    }

    // Valid only from GetPointForMove to the label update that follows; it is not part of the
    // record.
    TPointF FFootBefore; // of the first heart point, before the points change
};
