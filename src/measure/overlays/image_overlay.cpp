/*
 * Loads and saves lists of overlays and gives overlays with a label their common behaviour. Each
 * record begins with a tag; the table turns it into an object, which then reads its own fields.
 * TLabelledOverlay deals with the optional label itself and leaves the geometry to methods such as
 * DrawShape, HitShape and MoveShape. Hits found by HitTest come back through Drag, where their
 * part decides what moves.
 */
#include "measure/overlays/image_overlay.h"

#include "measure/measuring_tools/tool_records.h"
#include "measure/overlays/line_overlays.h"
#include "measure/overlays/overlay_canvas.h"
#include "measure/overlays/region_overlays.h"
#include "measure/regions/ismer_list.h"

#include <cmath>
#include <limits>
#include <stdexcept>

namespace {

template <class T>
std::shared_ptr<TkivImageOverlay> Create()
{
    return std::make_shared<T>();
}

// A class answers to two tags, one for each form of its record. Tags 2 and 9 both create a
// TkivIsmerLine, but only 2 makes it read the older form.
struct TOverlayClass {
    std::uint16_t OlderTag, Tag;
    std::shared_ptr<TkivImageOverlay> (*Create)();
};
constexpr TOverlayClass OverlayClasses[] = {
    {1, 8, Create<TkivImageLabel>},   {2, 9, Create<TkivIsmerLine>}, {3, 16, Create<TkivIsmerUgol>},
    {4, 17, Create<TkivInfoLabel>},   {5, 18, Create<TkivRegion>},   {6, 19, Create<TkivRegionEllipse>},
    {7, 20, Create<TkivIsmerUgol90>},
};

// Tags of a label inside another overlay's record. 1 and 8 match the entries of TkivImageLabel
// above; 0 is not in the table and stands for no label.
constexpr std::uint16_t NoLabel = 0, OlderLabel = 1, Label = 8;

} // namespace

void LoadOverlayListFromStream(TByteStream &stream, TOverlayList &list)
{
    for (auto count = ReadValue<std::uint16_t>(stream); count > 0; --count) {
        const auto tag = ReadValue<std::uint16_t>(stream);
        const auto *found = std::ranges::find_if(
            OverlayClasses, [tag](const auto &one) { return one.OlderTag == tag || one.Tag == tag; });
        // Records carry no length here, so an unknown one cannot be skipped and loading ends.
        // Overlays read before it are already in the list.
        if (found == std::end(OverlayClasses))
            throw std::runtime_error("Неизвестное измерение на изображении: " + std::to_string(tag));
        const auto overlay = found->Create();
        overlay->LoadFromStream(stream, tag == found->OlderTag);
        list.Add(overlay);
    }
}

void SaveOverlayListToStream(TByteStream &stream, const TOverlayList &list)
{
    // The count is stored in 16 bits. Limiting it first keeps it equal to the number of records
    // that follow: a list of 70000 writes 65535 of both.
    const int count = std::min<int>(list.Count(), std::numeric_limits<std::uint16_t>::max());
    WriteValue<std::uint16_t>(stream, static_cast<std::uint16_t>(count));
    for (int i = 0; i < count; ++i) {
        WriteValue<std::uint16_t>(stream, list.Items(i)->RecordTag());
        list.Items(i)->SaveToStream(stream);
    }
}

std::shared_ptr<TkivImageOverlay> TkivImageLabel::CloneImageOverlay() const
{
    return std::make_shared<TkivImageLabel>(*this);
}

TOverlayHit TkivImageLabel::HitTest(QPointF pos, const TOverlayFrame &view) const
{
    return FLabel.HitTest(pos, view);
}

void TkivImageLabel::Drag(const TOverlayHit &hit, QPointF from, QPointF to, const TOverlayFrame &view)
{
    FLabel.Drag(hit, from, to, view);
}

double TLabelledOverlay::TLink::Length() const
{
    return std::hypot(To.x() - From.x(), To.y() - From.y());
}

std::optional<TLabelledOverlay::TLink> TLabelledOverlay::LabelLink(const TOverlayFrame &view) const
{
    if (!FLabel)
        return {};
    const QRectF rect = FLabel->Rect(view);
    const QPointF corners[] = {rect.topLeft(), rect.topRight(), rect.bottomRight(), rect.bottomLeft()};
    const std::vector<QPointF> points = LinkPoints(view);
    std::optional<TLink> nearest;
    // Compares each link point with all four corners, so two points give eight lengths. On a tie
    // the earlier pair stays, and without points there is no link.
    for (std::size_t i = 0; i < points.size(); ++i)
        for (const QPointF corner : corners) {
            const TLink link{static_cast<int>(i), points[i], corner};
            if (!nearest || link.Length() < nearest->Length())
                nearest = link;
        }
    return nearest;
}

void TLabelledOverlay::Draw(const TOverlayCanvas &canvas)
{
    CalcValue();
    // The link goes first so that shape and label cover its ends.
    const auto link = LabelLink(canvas.View());
    if (link)
        canvas.DottedLine(link->From, link->To);
    DrawShape(canvas);
    if (FLabel)
        FLabel->Draw(canvas);
}

void TLabelledOverlay::Convert(const TPixelMapping &mapping)
{
    ConvertShape(mapping);
    if (FLabel)
        FLabel->Convert(mapping);
}

TOverlayHit TLabelledOverlay::HitTest(QPointF pos, const TOverlayFrame &view) const
{
    // The label is drawn last and lies on top, so it is also asked first.
    const TOverlayHit label = FLabel ? FLabel->HitTest(pos, view) : TOverlayHit();
    return label ? label : HitShape(pos, view);
}

void TLabelledOverlay::Drag(const TOverlayHit &hit, QPointF from, QPointF to, const TOverlayFrame &view)
{
    if (hit.Part == opPoint) {
        TOverlayFrame endless = view; // the label follows from its place, not from where an edge keeps it
        endless.CanvasSize = {};
        DragPoint(hit.Point, from, to, endless);
    } else if (hit.Part == opBody) {
        // Moving the body takes the label along by the same distance and leaves FLabelMoved alone;
        // only a drag of the label itself sets it.
        MoveShape(to - from, view);
        if (FLabel)
            FLabel->MoveBy(to - from, view);
    } else if (FLabel) {
        FLabel->Drag(hit, from, to, view);
        FLabelMoved = true;
    }
}

void TLabelledOverlay::ReadLabel(TByteStream &stream)
{
    const auto tag = ReadValue<std::uint16_t>(stream);
    // Drops a label from before, so that a record without one really leaves none.
    FLabel.reset();
    if (tag == NoLabel)
        return;
    if (tag != OlderLabel && tag != Label)
        RaiseDamagedTool();
    FLabel.emplace().LoadFromStream(stream, tag == OlderLabel);
}

void TLabelledOverlay::WriteLabel(TByteStream &stream) const
{
    // The tag is written even without a label, because ReadLabel expects one in either case.
    WriteValue<std::uint16_t>(stream, FLabel ? Label : NoLabel);
    if (FLabel)
        FLabel->SaveToStream(stream);
}
