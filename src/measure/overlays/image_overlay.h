#pragma once

#include "measure/overlays/overlay_label.h"

#include <memory>
#include <optional>

class TIsobr;
template <class T>
class TIsmerList;

// What a new overlay needs when the button is released that draws it.
enum TOverlayDrawing : std::uint8_t {
    odTooSmall, // it is dropped
    odFinished,
    odNextArm,  // another press, then StartNextArm
    odTypeText, // into EditedLabel
};

// A measurement or note over an image. It belongs to the image, and every view that shows the
// image draws it and can change it. All places are canvas pixels of the view that is given with
// them. Used by the main thread, or while nobody else knows the image.
class TkivImageOverlay {
public:
    virtual ~TkivImageOverlay() = default;

    virtual std::shared_ptr<TkivImageOverlay> CloneImageOverlay() const = 0; // belongs to no image
    TIsobr *Isobr() const { return FIsobr; }
    virtual void AssignIsobr(TIsobr *value) { FIsobr = value; }
    // Brings the texts up to date with the image.
    virtual void CalcValue() {}
    virtual void Draw(const TOverlayCanvas &canvas) = 0;
    virtual void Convert(const TPixelMapping &mapping) = 0; // follows the pixels to their new places

    virtual TOverlayHit HitTest(QPointF pos, const TOverlayFrame &view) const = 0;
    virtual void Drag(const TOverlayHit &hit, QPointF from, QPointF to, const TOverlayFrame &view) = 0;
    virtual TOverlayLabel *EditedLabel() { return nullptr; } // whose text the user may change
    virtual void TextEdited(const TOverlayFrame &) {}

    // While the user draws it for the first time, dragging its last point.
    virtual TOverlayDrawing EndDrawing(const TOverlayFrame &) { return odFinished; }
    virtual void StartNextArm(QPointF, const TOverlayFrame &) {}

    virtual std::uint16_t RecordTag() const = 0;
    virtual void LoadFromStream(TByteStream &stream, bool older) = 0; // after the tag
    virtual void SaveToStream(TByteStream &stream) const = 0;         // the same

protected:
    TkivImageOverlay() = default;
    TkivImageOverlay(const TkivImageOverlay &) {} // a copy has no image yet

private:
    TIsobr *FIsobr = nullptr;
};

using TOverlayList = TIsmerList<TkivImageOverlay>;
// What is damaged or unknown raises: nothing behind it can be read.
void LoadOverlayListFromStream(TByteStream &stream, TOverlayList &list);
void SaveOverlayListToStream(TByteStream &stream, const TOverlayList &list);

// A free text.
class TkivImageLabel : public TkivImageOverlay {
public:
    TkivImageLabel() = default;
    TkivImageLabel(QPointF pos, const TOverlayFrame &view, double fontHeight)
        : FLabel(false, view, pos, fontHeight)
    {
    }

    std::shared_ptr<TkivImageOverlay> CloneImageOverlay() const override;
    void Draw(const TOverlayCanvas &canvas) override { FLabel.Draw(canvas); }
    void Convert(const TPixelMapping &mapping) override { FLabel.Convert(mapping); }
    TOverlayHit HitTest(QPointF pos, const TOverlayFrame &view) const override;
    void Drag(const TOverlayHit &hit, QPointF from, QPointF to, const TOverlayFrame &view) override;
    TOverlayLabel *EditedLabel() override { return &FLabel; }
    TOverlayDrawing EndDrawing(const TOverlayFrame &) override { return odTypeText; }
    std::uint16_t RecordTag() const override { return 8; }
    void LoadFromStream(TByteStream &stream, bool older) override { FLabel.LoadFromStream(stream, older); }
    void SaveToStream(TByteStream &stream) const override { FLabel.SaveToStream(stream); }

private:
    TOverlayLabel FLabel{false};
};

// A shape with its value beside it; a dotted line joins the two.
class TLabelledOverlay : public TkivImageOverlay {
public:
    void Draw(const TOverlayCanvas &canvas) override;
    void Convert(const TPixelMapping &mapping) override;
    TOverlayHit HitTest(QPointF pos, const TOverlayFrame &view) const override;
    void Drag(const TOverlayHit &hit, QPointF from, QPointF to, const TOverlayFrame &view) override;
    QString Text() const { return FLabel ? FLabel->Text : QString(); }

protected:
    struct TLink {
        int Point = 0;
        QPointF From, To;
        double Length() const;
    };

    virtual std::vector<QPointF> LinkPoints(const TOverlayFrame &view) const = 0;
    std::optional<TLink> LabelLink(const TOverlayFrame &view) const; // the shortest; none without a label
    virtual void DrawShape(const TOverlayCanvas &canvas) const = 0;
    virtual void ConvertShape(const TPixelMapping &mapping) = 0;
    virtual TOverlayHit HitShape(QPointF pos, const TOverlayFrame &view) const = 0;
    virtual void MoveShape(QPointF delta, const TOverlayFrame &view) = 0;
    virtual void DragPoint(int point, QPointF from, QPointF to, const TOverlayFrame &view) = 0;

    void ReadLabel(TByteStream &stream);
    void WriteLabel(TByteStream &stream) const;

    std::optional<TOverlayLabel> FLabel;
    bool FLabelMoved = false; // by the user
};
