/*
 * Takes a free text from its placing to its stored record. StartDrawing sets the label at the
 * pressed point, MouseUp opens the owner's editor, and the editor's callback decides whether the
 * new label stays or is removed. A double click opens the same editor for a finished label. While
 * the editor is open, FEditing keeps the label itself off the screen.
 */
#include "measure/measuring_tools/text_label.h"

#include "measure/measuring_tools/tool_canvas.h"
#include "platform/rounding.h"
#include "platform/text/string_fields.h"

#include <utility>

ThxMeasuringLabel::ThxMeasuringLabel()
{
    LabelZoom = 2;
    PaintBackground = false;
}

void ThxMeasuringLabel::StartDrawing(TPointF startPoint, TPoint mousePos)
{
    ThxCustomMeasuringTool::StartDrawing(startPoint, mousePos);
    FMouseProcessingProc = mmNewTool;
    LabelPos = startPoint;
}

void ThxMeasuringLabel::Draw(QPainter &canvas, const TMeasuringScale &, const TImageViewArea &area)
{
    if (!Drawing() && !FEditing)
        DrawLabel(TToolCanvas(canvas, area, Active), {FText});
}

void ThxMeasuringLabel::Print(QPainter &canvas, const TMeasuringScale &, const TImageViewArea &area,
                              const TMeasuringPrint &print)
{
    if (!Drawing())
        DrawLabel(TToolCanvas(canvas, area, print, Active), {FText});
}

void ThxMeasuringLabel::MouseUp(IhxMeasuringOwner &sender, const TMeasuringMouse &mouse,
                                const TImageViewArea &area, TMouseUpResult &result)
{
    // Only a label that is still being placed opens the editor here; for a finished one the
    // release ends a drag, which the base class handles.
    if (!Drawing()) {
        ThxMeasuringCustomLabel::MouseUp(sender, mouse, area, result);
        return;
    }
    result = murNewToolInProcessing;
    EditLabelText(sender, FSaveMousePos);
}

bool ThxMeasuringLabel::DblClick(IhxMeasuringOwner &sender, const TImageViewArea &area)
{
    const TRect rect = LabelRect(area);
    EditLabelText(sender, {rect.Left, rect.Top});
    return true;
}

void ThxMeasuringLabel::EditLabelText(IhxMeasuringOwner &sender, TPoint pos)
{
    FEditing = true;
    // The editor's font follows the zoom: a font size of 12 at zoom 2 asks for 24. The callback
    // captures this, so the label must still exist when the editor calls it.
    sender.EditText(*this, {.Pos = pos,
                            .FontHeight = RoundTo(sender.MeasuringFontSize() * LabelZoom),
                            .Text = FText,
                            .Edited = [this](const QString &text, bool accepted) {
                                return LabelTextEdited(text, accepted);
                            }});
}

TMouseUpResult ThxMeasuringLabel::LabelTextEdited(const QString &text, bool accepted)
{
    FEditing = false;
    // exchange stores the new text and hands back the old one, so storing and comparing need no
    // copy of their own.
    const bool changed = std::exchange(FText, text) != text;
    if (!Drawing())
        return changed ? murToolChanged : murToolNotChanged;
    // A new label needs an accepted text that is not empty; spaces alone count as text here.
    if (!accepted || text.isEmpty())
        return murNewToolRemove;
    FMouseProcessingProc = mmNone;
    return murNewToolEndProcMSReset;
}

void ThxMeasuringLabel::LoadFromStream(TByteStream &stream)
{
    ThxMeasuringCustomLabel::LoadFromStream(stream);
    // The text comes after the base class's fields, just as SaveToStream writes it.
    FText = StreamReadUnicodeStr(stream);
}

void ThxMeasuringLabel::SaveToStream(TByteStream &stream) const
{
    ThxMeasuringCustomLabel::SaveToStream(stream);
    StreamWriteUnicodeStr(stream, FText);
}
