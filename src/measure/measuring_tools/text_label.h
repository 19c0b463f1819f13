/*
 * Declares a text tool on top of the movable box of its base class, which supplies placing,
 * dragging and the zoom. The text lives in FText: the drawing methods show it, the editor's
 * callback replaces it, and the stream methods read and write it.
 */
#pragma once

#include "measure/measuring_tools/value_label.h"

// A free text at a point of the image. The editor opens when it is placed; without a text
// it goes again.
class ThxMeasuringLabel : public ThxMeasuringCustomLabel {
public:
    static constexpr std::uint16_t ID = 1;

    ThxMeasuringLabel();
    std::uint16_t ToolID() const override { return ID; }
    void StartDrawing(TPointF startPoint, TPoint mousePos) override;
    void Draw(QPainter &canvas, const TMeasuringScale &scale, const TImageViewArea &area) override;
    void Print(QPainter &canvas, const TMeasuringScale &scale, const TImageViewArea &area,
               const TMeasuringPrint &print) override;
    void MouseUp(IhxMeasuringOwner &sender, const TMeasuringMouse &mouse, const TImageViewArea &area,
                 TMouseUpResult &result) override;
    bool DblClick(IhxMeasuringOwner &sender, const TImageViewArea &area) override;
    void LoadFromStream(TByteStream &stream) override;
    void SaveToStream(TByteStream &stream) const override;

    const QString &Text() const { return FText; }

private:
    void EditLabelText(IhxMeasuringOwner &sender, TPoint pos);
    // Runs when the editor closes; the result tells the owner whether the tool is to be kept,
    // removed or counted as changed.
    TMouseUpResult LabelTextEdited(const QString &text, bool accepted);

    QString FText;
    // Set from the opening of the editor until its callback; Draw skips the label meanwhile.
    bool FEditing = false;
};
