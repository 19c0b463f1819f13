/*
 * Draws, drags, measures and stores overlays made of straight arms: a distance line, an angle
 * between two lines, an arrow with a text, and a perpendicular dropped on a line. Points stay in
 * the frame where they were last changed; Ends turns them into pixels of the view that is asked
 * for, numbered arm after arm, and drawing, hit tests and dragging go by those numbers. A drag
 * notes the label's link, moves the end, renews the value and then lets the label follow. Records
 * are read in exactly the order in which they are written.
 */
#include "measure/overlays/line_overlays.h"

#include "image_model/geometry/plane_geometry.h"
#include "image_model/image/isobr.h"
#include "measure/measuring_tools/measuring_tool.h"
#include "measure/measuring_tools/tool_records.h"
#include "measure/overlays/overlay_canvas.h"
#include "platform/files/record_fields.h"
#include "platform/text/locale_text.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

constexpr double ShortestLine = 3;                      // canvas pixels that the user can draw
constexpr double LabelDistance = 4, NearLabelLink = 10; // a label that near keeps beside its end

double Distance(QPointF a, QPointF b)
{
    return std::hypot(b.x() - a.x(), b.y() - a.y());
}

// A line of 30 pixels is grabbed within 3; below 20 the reach stays at 2, above 40 at 4.
double GrabWidth(double length)
{
    return std::clamp(length / 10, 2.0, 4.0);
}

bool IsNear(QPointF pos, QPointF point, double reach)
{
    return std::abs(pos.x() - point.x()) <= reach && std::abs(pos.y() - point.y()) <= reach;
}

bool OnSegment(QPointF pos, QPointF a, QPointF b, double reach)
{
    const double length = Distance(a, b);
    // Without length there is no direction to divide by, so the line counts as a point.
    if (length == 0)
        return IsNear(pos, a, reach);
    const QPointF along = (b - a) / length, from = pos - a;
    const double forward = QPointF::dotProduct(from, along);
    // The first value is the place along the line, the cross product the distance from it; the
    // reach also extends past both ends.
    return forward >= -reach && forward <= length + reach
           && std::abs(from.x() * along.y() - from.y() * along.x()) <= reach;
}

// The record's place of a line is the corner of its box.
TPointF BoxCorner(const std::vector<TPointF> &points)
{
    constexpr float margin = 10;
    return {std::round(std::min(points[0].X, points[1].X)) - margin,
            std::round(std::min(points[0].Y, points[1].Y)) - margin};
}

// The corner is read only to get past it, as WriteArm derives it anew from the points. The arm
// must already hold its points, because the loop reads as many as there are.
void ReadArm(TByteStream &stream, bool older, TOverlayPoints &arm)
{
    ReadOverlayPoint(stream, older);
    ReadOverlayFrame(stream, older, arm.Frame);
    for (TPointF &point : arm.Points)
        point = ReadOverlayPoint(stream, older);
}

void WriteArm(TByteStream &stream, const TOverlayPoints &arm)
{
    WriteOverlayPoint(stream, BoxCorner(arm.Points));
    WriteOverlayFrame(stream, arm.Frame);
    for (const TPointF point : arm.Points)
        WriteOverlayPoint(stream, point);
}

// The tag decides how the points behind it are read: 2 means whole numbers, 9 means floats. Only 9
// is written.
constexpr std::uint16_t OlderLineTag = 2, LineTag = 9;

// Lines within other records have tags of their own.
bool ReadLineTag(TByteStream &stream)
{
    const auto tag = ReadValue<std::uint16_t>(stream);
    if (tag != OlderLineTag && tag != LineTag)
        RaiseDamagedTool();
    return tag == OlderLineTag;
}

} // namespace

TkivIsmerLine::TkivIsmerLine(QPointF pos, const TOverlayFrame &view, double fontHeight)
{
    const TPointF point = MakePointF(pos.x(), pos.y());
    FArms.push_back({view, {point, point}});
    FLabel.emplace(true, view, pos, fontHeight);
    // The label must exist before its size can be asked for; then it moves up and left of the
    // pressed point, as FollowWithLabel would place it for a line without length.
    const QRectF label = FLabel->Rect(view);
    FLabel->PlaceAt(pos - QPointF(label.width() + LabelDistance, label.height() + LabelDistance), view);
}

std::shared_ptr<TkivImageOverlay> TkivIsmerLine::CloneImageOverlay() const
{
    return std::make_shared<TkivIsmerLine>(*this);
}

// Needs an image, so CalcValue checks for one first. Each axis has its own scale, and the zoom is
// divided out: 200 canvas pixels across at zoom 2 and scale 0.5 give 50.
double TkivIsmerLine::Length() const
{
    const TOverlayPoints &arm = FArms.front();
    return std::hypot((double{arm.Points[1].X} - arm.Points[0].X) * Isobr()->ScaleX(),
                      (double{arm.Points[1].Y} - arm.Points[0].Y) * Isobr()->ScaleY())
           / arm.Frame.Zoom;
}

double TkivIsmerLine::LengthPix() const
{
    const TOverlayPoints &arm = FArms.front();
    return Distance({arm.Points[0].X, arm.Points[0].Y}, {arm.Points[1].X, arm.Points[1].Y}) / arm.Frame.Zoom;
}

void TkivIsmerLine::CalcValue()
{
    if (Isobr() && FLabel)
        FLabel->Text = WholeDigitsToStr(Length(), 3);
}

TOverlayDrawing TkivIsmerLine::EndDrawing(const TOverlayFrame &view)
{
    // Only the arm being drawn counts, measured in pixels of the view, so the same arm may be long
    // enough at a higher zoom.
    const std::vector<QPointF> last = FArms.back().In(view);
    return Distance(last[0], last[1]) < ShortestLine ? odTooSmall : odFinished;
}

// Arm n has the places 2n and 2n + 1. Hence point / 2 is the arm, point % 2 the end, and point ^ 1
// the other end of the same arm.
std::vector<QPointF> TkivIsmerLine::Ends(const TOverlayFrame &view) const
{
    std::vector<QPointF> ends;
    for (const TOverlayPoints &arm : FArms)
        std::ranges::copy(arm.In(view), std::back_inserter(ends));
    return ends;
}

void TkivIsmerLine::DrawShape(const TOverlayCanvas &canvas) const
{
    const std::vector<QPointF> ends = Ends(canvas.View());
    for (std::size_t i = 0; i < ends.size(); i += 2) {
        canvas.Line(ends[i], ends[i + 1]);
        canvas.Mark(ends[i]);
        canvas.Mark(ends[i + 1]);
    }
}

void TkivIsmerLine::ConvertShape(const TPixelMapping &mapping)
{
    for (TOverlayPoints &arm : FArms)
        arm.Convert(mapping);
}

TOverlayHit TkivIsmerLine::HitShape(QPointF pos, const TOverlayFrame &view) const
{
    const std::vector<QPointF> ends = Ends(view);
    TOverlayHit body;
    for (int i = 0; i < static_cast<int>(ends.size()); i += 2) {
        const double reach = GrabWidth(Distance(ends[i], ends[i + 1]));
        // The second end goes first, so it wins where both are within reach. A body hit is only
        // remembered, since an end of a later arm still goes before it.
        for (const int end : {i + 1, i})
            if (IsNear(pos, ends[end], reach))
                return {opPoint, end};
        if (OnSegment(pos, ends[i], ends[i + 1], reach))
            body = {opBody};
    }
    return body;
}

void TkivIsmerLine::MoveShape(QPointF delta, const TOverlayFrame &view)
{
    for (TOverlayPoints &arm : FArms) {
        arm.MoveTo(view);
        arm.MoveBy(delta, view);
    }
}

void TkivIsmerLine::SetEnd(int point, QPointF to, const TOverlayFrame &view)
{
    TOverlayPoints &arm = FArms[point / 2];
    // The new place is in pixels of this view, so the other end must be brought into the same
    // frame first.
    arm.MoveTo(view);
    arm.Points[point % 2] = MakePointF(to.x(), to.y());
}

void TkivIsmerLine::DragPoint(int point, QPointF from, QPointF to, const TOverlayFrame &view)
{
    // The link has to be taken before the end moves: it tells which end the label belonged to.
    const auto link = LabelLink(view);
    // Adding the mouse's way to the old place keeps the grip: an end taken 2 pixels off its centre
    // does not jump.
    const QPointF held = Ends(view)[point];
    SetEnd(point, held + to - from, view);
    CalcValue();
    FollowWithLabel(link, point, held, held + to - from, view);
}

void TkivIsmerLine::FollowWithLabel(const std::optional<TLink> &link, int point, QPointF from, QPointF to,
                                    const TOverlayFrame &view)
{
    if (!link)
        return;
    // A distant label keeps its offset and moves only if it was linked to the dragged end. A link
    // of 10.4 rounds to 10 and is still near, 10.5 is not.
    if (std::round(link->Length()) > NearLabelLink) {
        if (link->From == from)
            FLabel->MoveBy(to - from, view);
        return;
    }
    const int linked = link->From == from ? point : point ^ 1;
    const std::vector<QPointF> ends = Ends(view);
    const QPointF end = ends[linked], other = ends[linked ^ 1];
    const QRectF label = FLabel->Rect(view);
    // On the side that faces away from the line.
    const auto beside = [&](double at, double otherAt, double size) {
        // With the end at 100, the other at 160 and a label 40 wide, it starts at 100 - 40 - 4 =
        // 56; with the other at 20 it starts at 104. If both are equal, the first end takes the
        // lower side and the second the upper, so their labels do not share one.
        const bool before = linked % 2 == 0 ? otherAt >= at : otherAt > at;
        return before ? at - size - LabelDistance : at + LabelDistance;
    };
    FLabel->PlaceAt({beside(end.x(), other.x(), label.width()), beside(end.y(), other.y(), label.height())},
                    view);
}

void TkivIsmerLine::LoadFromStream(TByteStream &stream, bool older)
{
    ReadArm(stream, older, FArms.front());
    ReadLabel(stream);
}

void TkivIsmerLine::SaveToStream(TByteStream &stream) const
{
    WriteArm(stream, FArms.front());
    WriteLabel(stream);
}

std::shared_ptr<TkivImageOverlay> TkivIsmerUgol::CloneImageOverlay() const
{
    return std::make_shared<TkivIsmerUgol>(*this);
}

// Expects four ends and pairs one of each arm. On a tie the earlier pair stays, so drawing and
// measuring choose the same joint.
TkivIsmerUgol::TJoint TkivIsmerUgol::NearestEnds(const std::vector<QPointF> &ends)
{
    TJoint joint{0, 2};
    for (const TJoint other : {TJoint{1, 2}, TJoint{0, 3}, TJoint{1, 3}})
        if (Distance(ends[other.First], ends[other.Second]) < Distance(ends[joint.First], ends[joint.Second]))
            joint = other;
    return joint;
}

void TkivIsmerUgol::CalcValue()
{
    if (!FLabel)
        return;
    double angle = 0;
    if (FArms.size() == 2) {
        // A default frame has zoom 1 and no offsets, which makes these image pixels; the angle
        // does not depend on any view.
        const std::vector<QPointF> ends = Ends({});
        const TJoint joint = NearestEnds(ends);
        const QPointF first = ends[joint.First ^ 1] - ends[joint.First];
        const QPointF second = ends[joint.Second ^ 1] - ends[joint.Second];
        const double aspect = PixelAspect(Isobr());
        const double turn =
            std::atan2(first.y() * aspect, first.x()) - std::atan2(second.y() * aspect, second.x());
        // The remainder folds the turn into half a circle either way: directions of 170° and -170°
        // differ by 340°, which becomes -20° and then 20°.
        angle = std::abs(std::remainder(turn, 2 * std::numbers::pi)) * 180 / std::numbers::pi;
    }
    FLabel->Text = FloatToStrFixed(angle, 3, 1) + u'°';
}

TOverlayDrawing TkivIsmerUgol::EndDrawing(const TOverlayFrame &view)
{
    // A first arm that is too short ends the drawing at once; only a long enough one leads to the
    // second.
    const TOverlayDrawing result = TkivIsmerLine::EndDrawing(view);
    return result == odFinished && FArms.size() == 1 ? odNextArm : result;
}

void TkivIsmerUgol::StartNextArm(QPointF pos, const TOverlayFrame &view)
{
    // The second arm keeps a frame of its own, as the view may have changed since the first.
    const TPointF point = MakePointF(pos.x(), pos.y());
    FArms.push_back({view, {point, point}});
}

void TkivIsmerUgol::DrawShape(const TOverlayCanvas &canvas) const
{
    if (FArms.size() == 2) {
        const std::vector<QPointF> ends = Ends(canvas.View());
        const TJoint joint = NearestEnds(ends);
        // Drawn first, so that the marks of the ends lie over it.
        canvas.DottedLine(ends[joint.First], ends[joint.Second]);
    }
    TkivIsmerLine::DrawShape(canvas);
}

void TkivIsmerUgol::LoadFromStream(TByteStream &stream, bool)
{
    // Each arm brings its own tag, which is why the caller's flag is not used. Both arms must
    // exist before they are read.
    FArms.resize(2, {{}, {{}, {}}});
    TkivIsmerLine::LoadFromStream(stream, ReadLineTag(stream));
    ReadArm(stream, ReadLineTag(stream), FArms[1]);
    // ReadLabel fills FLabel, so the first arm's label is set aside and put back afterwards.
    const auto label = std::exchange(FLabel, {});
    ReadLabel(stream); // the second arm's, which nobody needs
    FLabel = label;
}

void TkivIsmerUgol::SaveToStream(TByteStream &stream) const
{
    WriteValue<std::uint16_t>(stream, LineTag);
    TkivIsmerLine::SaveToStream(stream);
    WriteValue<std::uint16_t>(stream, LineTag);
    WriteArm(stream, FArms[1]);
    // Stands where LoadFromStream reads the second arm's label.
    WriteValue<std::uint16_t>(stream, 0);
}

TkivInfoLabel::TkivInfoLabel(QPointF pos, const TOverlayFrame &view, double fontHeight)
    : TkivIsmerLine(pos, view, fontHeight), FFontHeight(fontHeight)
{
    // The base has made a label for a value; here it comes only when the arrow is drawn.
    FLabel.reset();
}

std::shared_ptr<TkivImageOverlay> TkivInfoLabel::CloneImageOverlay() const
{
    return std::make_shared<TkivInfoLabel>(*this);
}

TOverlayDrawing TkivInfoLabel::EndDrawing(const TOverlayFrame &view)
{
    if (TkivIsmerLine::EndDrawing(view) == odTooSmall)
        return odTooSmall;
    // Point 0, where the button was pressed, is the tip; the text starts at the tail, where it was
    // released.
    FLabel.emplace(true, view, Ends(view)[1], FFontHeight);
    FTyping = true;
    return odTypeText;
}

void TkivInfoLabel::TextEdited(const TOverlayFrame &view)
{
    // Only the first typing places the label; later edits leave it where it is.
    if (!std::exchange(FTyping, false))
        return;
    // Without a text the arrow stays, and EditedLabel then returns null.
    if (FLabel->Text.isEmpty()) {
        FLabel.reset();
        return;
    }
    const QPointF tip = Ends(view)[0], tail = Ends(view)[1];
    const QRectF label = FLabel->Rect(view);
    // The label goes to the side away from the tip. With the tail at 100, the tip at 200 and a
    // width of 60 it spans 49 to 109; with the tip at 50 it starts at 103.
    FLabel->PlaceAt({tail.x() < tip.x() ? tail.x() + 9 - label.width() : tail.x() + 3,
                     tail.y() < tip.y() ? tail.y() + 9 - label.height() : tail.y() + 3},
                    view);
}

void TkivInfoLabel::DrawShape(const TOverlayCanvas &canvas) const
{
    const std::vector<QPointF> ends = Ends(canvas.View());
    canvas.Arrow(ends[0], ends[1]);
}

TOverlayHit TkivInfoLabel::HitShape(QPointF pos, const TOverlayFrame &view) const
{
    const std::vector<QPointF> ends = Ends(view);
    const double reach = GrabWidth(Distance(ends[0], ends[1]));
    if (IsNear(pos, ends[1], reach))
        return {opPoint, 1};
    if (ArrowHead(ends[0], ends[1], 1).containsPoint(pos, Qt::WindingFill))
        return {opPoint, 0};
    return {OnSegment(pos, ends[0], ends[1], reach) ? opBody : opNone};
}

void TkivInfoLabel::LoadFromStream(TByteStream &stream, bool)
{
    TkivIsmerLine::LoadFromStream(stream, ReadLineTag(stream));
}

void TkivInfoLabel::SaveToStream(TByteStream &stream) const
{
    WriteValue<std::uint16_t>(stream, LineTag);
    TkivIsmerLine::SaveToStream(stream);
}

std::shared_ptr<TkivImageOverlay> TkivIsmerUgol90::CloneImageOverlay() const
{
    return std::make_shared<TkivIsmerUgol90>(*this);
}

void TkivIsmerUgol90::CalcValue()
{
    // Point 1 is the measured point and 0 its foot, which is right only for the pixel shape it was
    // computed with. Working in the arm's own frame spares a conversion.
    if (const double aspect = PixelAspect(Isobr()); aspect != FFootAspect) {
        const TOverlayFrame frame = FArms.front().Frame;
        SetEnd(0, Foot(Ends(frame)[1], frame), frame);
    }
    if (Isobr() && FLabel)
        FLabel->Text = WholeDigitsToStr(Length(), 3) + QStringLiteral(" (90°)");
}

// Projects in true proportions by weighting y with the squared aspect. For a line from (0,0) to
// (10,10), aspect 2 and the point (10,0), the share is 100 / 500, so the foot is (2,2). It may lie
// beyond the line's ends; a line without length gives the point itself. The aspect is noted for
// CalcValue.
QPointF TkivIsmerUgol90::Foot(QPointF from, const TOverlayFrame &view)
{
    FFootAspect = PixelAspect(Isobr());
    const std::vector<QPointF> line = FLine.In(view);
    const QPointF along = line[1] - line[0], across(along.x(), along.y() * FFootAspect * FFootAspect);
    const double square = QPointF::dotProduct(along, across);
    return square > 0 ? line[0] + along * (QPointF::dotProduct(from - line[0], across) / square) : from;
}

void TkivIsmerUgol90::ConvertShape(const TPixelMapping &mapping)
{
    TkivIsmerLine::ConvertShape(mapping);
    // The line must follow too, or the next foot would be dropped on its old place.
    FLine.Convert(mapping);
}

// Whichever end the user takes, the free one comes to the mouse.
void TkivIsmerUgol90::DragPoint(int point, QPointF, QPointF to, const TOverlayFrame &view)
{
    const auto link = LabelLink(view);
    const QPointF held = Ends(view)[point];
    SetEnd(1, to, view);
    SetEnd(0, Foot(to, view), view);
    CalcValue();
    FollowWithLabel(link, point, held, Ends(view)[point], view);
}

void TkivIsmerUgol90::LoadFromStream(TByteStream &stream, bool older)
{
    ReadArm(stream, older, FArms.front());
    // The record has no frame for the line, so SaveToStream first brings a copy into the arm's
    // frame.
    FLine.Frame = FArms.front().Frame;
    for (TPointF &point : FLine.Points)
        point = ReadOverlayPoint(stream, older);
    ReadLabel(stream);
}

void TkivIsmerUgol90::SaveToStream(TByteStream &stream) const
{
    WriteArm(stream, FArms.front());
    TOverlayPoints line = FLine;
    line.MoveTo(FArms.front().Frame);
    for (const TPointF point : line.Points)
        WriteOverlayPoint(stream, point);
    WriteLabel(stream);
}
