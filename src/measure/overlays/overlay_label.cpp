/*
 * Sizes, places, hit-tests, drags, draws and stores one text on an overlay. Corner and height are
 * kept in pixels of the frame they were last set in, and Rect turns them into a rectangle of the
 * asked view, from which hit-testing, dragging and drawing start. The height means something only
 * together with the zoom of that frame, so both have to change together.
 */
#include "measure/overlays/overlay_label.h"

#include "image_model/geometry/plane_geometry.h"
#include "measure/measuring_tools/tool_records.h"
#include "measure/overlays/overlay_canvas.h"
#include "platform/canvas.h"
#include "platform/files/record_fields.h"
#include "platform/rounding.h"
#include "platform/text/string_fields.h"

#include <QPainter>

#include <algorithm>

namespace {

const QString FontName = QStringLiteral("Times New Roman");
const QColor LabelFrame(0xFE, 0xCF, 0x9C);
constexpr double Margin = 2, ShadowHeight = 29.0 / 28; // a text with its shadow against the text alone
constexpr double LowestHeight = 6;
constexpr double EndDistance = 5; // of values from the ends of their lines

// A font height of 28 gives 2 pixels; 8 would round to 0 and is raised to 1.
int ShadowOf(int fontHeight)
{
    return std::max(RoundTo(fontHeight / 18.0), 1);
}

} // namespace

TOverlayLabel::TOverlayLabel(bool boxed, const TOverlayFrame &view, QPointF pos, double fontHeight)
    : FPos{view, {MakePointF(pos.x(), pos.y())}},
      FHeight(boxed ? fontHeight + 2 * Margin : fontHeight * ShadowHeight),
      FBoxed(boxed)
{
}

// Undoes the constructor's sum, but the margins do not grow with the zoom: a boxed font of 12 is
// stored as 16 and at twice the zoom gives 32 - 4 = 28.
int TOverlayLabel::FontHeight(const TOverlayFrame &view) const
{
    return std::max(RoundTo(FBoxed ? Height(view) - 2 * Margin : Height(view) / ShadowHeight), 1);
}

QRectF TOverlayLabel::Rect(const TOverlayFrame &view) const
{
    const int fontHeight = FontHeight(view);
    const QFontMetrics metrics(FontByCellHeight(FontName, fontHeight));
    // An empty text borrows the width of one letter, so that its box can still be seen and hit.
    const int width = metrics.horizontalAdvance(Text.isEmpty() ? QStringLiteral("A") : Text);
    const QSizeF size(width + (FBoxed ? 2 * Margin : ShadowOf(fontHeight)), Height(view));
    return {WholeIn(QRectF({}, view.CanvasSize), {FPos.In(view).front(), size}, 1, EndDistance, FBoxed),
            size};
}

void TOverlayLabel::PlaceAt(QPointF topLeft, const TOverlayFrame &view)
{
    // Must come before FPos is replaced, as Height divides by the zoom of the old frame: 16 at
    // zoom 1 becomes 32 at zoom 2.
    FHeight = Height(view);
    FPos = {view, {MakePointF(topLeft.x(), topLeft.y())}};
}

TOverlayHit TOverlayLabel::HitTest(QPointF pos, const TOverlayFrame &view) const
{
    const QRectF rect = Rect(view);
    if (!rect.contains(pos))
        return {};
    // A height of 16 gives borders of 2, one of 24 gives 3, and from 32 on they stay at 4. The top
    // is tested first and wins where the two overlap.
    const double border = std::clamp(rect.height() / 8, 2.0, 4.0);
    if (pos.y() <= rect.top() + border)
        return {opLabelTop};
    return {pos.y() >= rect.bottom() - border ? opLabelBottom : opLabel};
}

void TOverlayLabel::Drag(const TOverlayHit &hit, QPointF from, QPointF to, const TOverlayFrame &view)
{
    const QRectF rect = Rect(view);
    if (hit.Part == opLabel) {
        PlaceAt(DragWithin(QRectF({}, view.CanvasSize), rect, from, to, FBoxed), view);
        return;
    }
    const bool top = hit.Part == opLabelTop;
    // Growth counts from the present rectangle, so from and to span just the movement since the
    // last change. Pulling the top from 50 up to 44 adds 6.
    const double growth = top ? from.y() - to.y() : to.y() - from.y();
    const double height = std::max(rect.height() + growth, LowestHeight);
    PlaceAt({rect.left(), top ? rect.bottom() - height : rect.top()}, view);
    // Comes after PlaceAt, which has just stored the old height in pixels of this view.
    FHeight = height;
}

void TOverlayLabel::Draw(const TOverlayCanvas &canvas) const
{
    const TOverlayPrint &print = canvas.Print();
    QPainter &painter = canvas.Painter();
    const bool empty = Text.trimmed().isEmpty();
    const QRectF rect = Rect(canvas.View());
    const int fontHeight = std::max(RoundTo(print.Myprn * FontHeight(canvas.View())), 1);
    const QFont font = FontByCellHeight(FontName, fontHeight);
    painter.setFont(font);
    const QFontMetrics metrics(font);
    const QPointF margin = FBoxed || empty ? QPointF(Margin * print.Mxprn, Margin * print.Myprn) : QPointF();
    // The width is measured anew with the scaled font, since text widths do not scale exactly with
    // the font height.
    const QSizeF size(empty ? rect.width() * print.Mxprn : metrics.horizontalAdvance(Text) + 2 * margin.x(),
                      rect.height() * print.Myprn);
    QPointF pos = canvas.Place(rect.topLeft());
    // An empty canvas size stands for printing; the text is then fitted into the painter's visible
    // area instead.
    const bool printing = canvas.View().CanvasSize.isEmpty();
    if (printing)
        pos = WholeIn(VisibleRect(painter), {pos, size}, print.PenWidth, EndDistance * print.Mxprn, FBoxed);
    if (!FBoxed && !empty) {
        if (printing)
            DrawOutlinedText(painter, pos.x(), pos.y(), RoundTo(print.PenWidth), Text);
        else
            DrawShadowedText(painter, pos.x(), pos.y(), ShadowOf(fontHeight), Text);
        return;
    }
    painter.setPen(QPen(print.ColorPrint ? LabelFrame : QColor(Qt::gray), print.PenWidth));
    painter.setBrush(InfoBackground);
    painter.drawRect(QRectF(pos, size));
    painter.setPen(Qt::black);
    DrawTextAt(painter, pos.x() + margin.x(), pos.y() + margin.y(), Text);
}

// FBoxed is not in the record, so the label must have been constructed with the right kind before.
void TOverlayLabel::LoadFromStream(TByteStream &stream, bool older)
{
    FPos.Points = {ReadOverlayPoint(stream, older)};
    ReadOverlayFrame(stream, older, FPos.Frame);
    FHeight = older ? ReadValue<std::int32_t>(stream) : ReadFinite(stream);
    Text = StreamReadStrAnsi(stream);
}

void TOverlayLabel::SaveToStream(TByteStream &stream) const
{
    WriteOverlayPoint(stream, FPos.Points.front());
    WriteOverlayFrame(stream, FPos.Frame);
    WriteValue<float>(stream, static_cast<float>(FHeight));
    StreamWriteStrAnsi(stream, Text);
}
