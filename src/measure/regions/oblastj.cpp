/*
 * Keeps the points of a polygon or an ellipse, answers questions about their shape, and moves,
 * copies, converts and stores them. The points are the source; ellipse data, densities and text
 * position are derived from them. Code that changes the points of an existing region therefore
 * ends in ShapeChanged, which drops the cached values and recalculates the ellipse. Marking the
 * image as modified is a separate step, which works only while the region has an image.
 */
#include "measure/regions/oblastj.h"

#include "image_model/study/study_item.h"
#include "measure/regions/ismer_canvas.h"
#include "platform/files/record_fields.h"
#include "platform/rounding.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

// The shape of a region and its record.

namespace {

constexpr std::size_t EllipsePoints = 4;

[[noreturn]] void RaiseUnknownRegion()
{
    throw std::runtime_error("Неизвестный формат области в потоке.");
}

double Distance(TPoint a, TPoint b)
{
    // The factor 1.0 makes the subtraction one of doubles, so that distant points can't overflow
    // an integer.
    return std::hypot(1.0 * b.X - a.X, 1.0 * b.Y - a.Y);
}

TPoint Moved(TPoint point, double dx, double dy)
{
    return {RoundTo(point.X + dx), RoundTo(point.Y + dy)};
}

} // namespace

TOblastj::TOblastj(double uvelith, TColor color, const TOblastjAxis &axis1, const TOblastjAxis &axis2,
                   double glubinaMM)
    : FTypeOblastj(toEllipse),
      FUvelith(uvelith),
      FColor(color),
      FDataObl{axis1.Start, axis1.End, axis2.Start, axis2.End},
      FGlubinaMM(glubinaMM)
{
    CalcEllipseData();
}

void TOblastj::AssignIsobr(TIsobr *value)
{
    FIsobr = value;
    // The densities came from the former image's pixels. The text position stays, as the shape is
    // the same.
    FDensity.reset();
}

void TOblastj::Assign(const TOblastj &source)
{
    FTypeOblastj = source.FTypeOblastj;
    FUvelith = source.FUvelith;
    FDataObl = source.FDataObl;
    FGlubinaMM = source.FGlubinaMM;
    FOpornOblastj = source.FOpornOblastj;
    FNumberObl = 0;
    // Set directly and before any further change, so that moving the copy doesn't mark the
    // source's image as modified.
    FIsobr = nullptr;
    ShapeChanged();
}

void TOblastj::ADD(TPoint point)
{
    if (!FDataObl.empty() && FDataObl.back() == point)
        return;
    FDataObl.push_back(point);
    ShapeChanged();
}

void TOblastj::SetModified()
{
    if (FIsobr)
        FIsobr->SetModified(true);
}

void TOblastj::ShapeChanged()
{
    FDensity.reset();
    FTextPos.reset();
    if (FTypeOblastj == toEllipse)
        CalcEllipseData();
}

void TOblastj::CalcEllipseData()
{
    // An ellipse that is still being built has fewer points; its data stay as they were until the
    // fourth arrives.
    if (FDataObl.size() != EllipsePoints)
        return;
    const auto point = [&](int index) { return QPointF(FDataObl[index].X, FDataObl[index].Y); };
    FEllipseData = TEllipseData::OfAxes(point(0), point(1), point(2), point(3));
}

TRect TOblastj::Bounds() const
{
    if (FDataObl.empty())
        return {};
    if (FTypeOblastj == toEllipse) {
        // The long half axis a reaches far enough in every direction, so the square holds at any
        // angle. The extra 1 makes up for the truncation: with x = 10.5 and a = 4, left is 6 - 1 =
        // 5 and right 14 + 1 = 15.
        const auto &[a, b, x, y, angle, sine, cosine] = FEllipseData;
        return {TruncTo(std::trunc(x - a) - 1), TruncTo(std::trunc(y - a) - 1),
                TruncTo(std::trunc(x + a) + 1), TruncTo(std::trunc(y + a) + 1)};
    }
    const auto [left, right] = std::ranges::minmax(FDataObl, {}, &TPoint::X);
    const auto [top, bottom] = std::ranges::minmax(FDataObl, {}, &TPoint::Y);
    return {left.X, top.Y, right.X, bottom.Y};
}

bool TOblastj::PointInOblastj(TPoint point) const
{
    if (!FIsobr)
        return false;
    // A point is inside an ellipse when its distances to both foci add up to less than the long
    // axis, so the edge itself is outside.
    return FTypeOblastj == toPieLine
               ? PointInPolygon(FDataObl, point)
               : FEllipseData.FociDistance(QPointF(point.X, point.Y)) < 2 * FEllipseData.AxisA;
}

bool TOblastj::PointInOblastjCurrentZoom(TPoint point, double kratnUvelith) const
{
    // Brings a point of the view to the region's own zoom: for a region drawn at 2 and viewed at
    // 4, (100, 60) becomes (50, 30).
    const double scale = FUvelith / kratnUvelith;
    return PointInOblastj({RoundTo(point.X * scale), RoundTo(point.Y * scale)});
}

void TOblastj::MoveObl(int dx, int dy)
{
    if (dx == 0 && dy == 0)
        return;
    // The shift counts in stored pixels, so at FUvelith 2 a dx of 10 is 5 image pixels.
    for (TPoint &point : FDataObl)
        point = Moved(point, dx, dy);
    ShapeChanged();
    SetModified();
}

void TOblastj::CopyToObl(TOblastj &obl) const
{
    constexpr int distance = 10;
    obl.Assign(*this);
    obl.MoveObl(distance, distance);
    // Comes last, since Assign has detached the copy. The copy now knows the image but isn't in
    // its list and has no number yet.
    obl.AssignIsobr(FIsobr);
}

void TOblastj::CopySerkToObl(TOblastj &obl, TPoint t1, TPoint t2) const
{
    obl.Assign(*this);
    const double line = std::atan2(1.0 * t2.Y - t1.Y, 1.0 * t2.X - t1.X);
    for (TPoint &point : obl.FDataObl) {
        const double direction = std::atan2(1.0 * point.Y - t1.Y, 1.0 * point.X - t1.X);
        // The sine gives the signed distance from the line, and twice that leads to the other
        // side. With the line from (0, 0) to (10, 0), the point (3, 4) has 2 * 5 * 0.8 = 8 and
        // moves by (0, -8) to (3, -4).
        const double distance = 2 * Distance(t1, point) * std::sin(direction - line);
        point = Moved(point, RoundEven(std::sin(line) * distance), -RoundEven(std::cos(line) * distance));
    }
    obl.ShapeChanged();
    obl.AssignIsobr(FIsobr);
}

void TOblastj::Convert(const TPixelMapping &mapping)
{
    // Constructing TStoredMove may raise FUvelith, once and before the first point moves; points
    // and zoom must change together.
    std::ranges::transform(FDataObl, FDataObl.begin(), TStoredMove(mapping, FUvelith));
    ShapeChanged();
}

QString TOblastj::FullNameObl() const
{
    if (!FIsobr)
        return {};
    const TIsobrDataID id = FIsobr->DataID();
    const IProtocolItem study = FIsobr->Protocol();
    const TImagesProtocolData2 data = study ? study->ProtocolData() : TImagesProtocolData2();
    return QStringLiteral("%1: %2/%3/%4/%5 - ")
               .arg(FNumberObl)
               .arg(data.NumberKartProt)
               .arg(data.NumberIsslProt)
               .arg(id.NumberSerii)
               .arg(id.NumberIsobr)
           + FIsobr->GetProtocolPatientName();
}

void TOblastj::LoadFromStream(TByteStream &stream)
{
    // The bytes before the points: 4 + 1 + 4 + 8 + 16 + 8 + 4.
    constexpr std::int64_t headSize = 45;
    if (stream.BytesLeft() < headSize)
        RaiseUnknownRegion();
    const auto number = ReadValue<std::int32_t>(stream);
    const auto type = ReadValue<std::uint8_t>(stream);
    const TColor color{ReadValue<std::uint32_t>(stream)};
    const double uvelith = ReadStoredZoom(stream);
    for (int bound = 0; bound < 4; ++bound)
        ReadValue<std::int32_t>(stream); // follow from the points
    const auto depth = ReadValue<double>(stream);
    // The count is checked against the bytes left before memory is taken for it, in 64 bits so
    // that the product can't overflow.
    const auto count = ReadValue<std::int32_t>(stream);
    if (type > toEllipse || !std::isfinite(depth) || count <= 0
        || std::int64_t{count} * static_cast<std::int64_t>(sizeof(TPoint)) > stream.BytesLeft())
        RaiseUnknownRegion();
    TDataObl points(static_cast<std::size_t>(count));
    for (TPoint &point : points)
        point = ReadStoredPoint(stream);
    // Points A, B, D become A, B, B, D, with both axes complete again. Polygons are taken with any
    // count above 0.
    if (type == toEllipse) {
        // Copies once lost the second axis' start where it was the first one's end.
        if (points.size() == EllipsePoints - 1)
            points.insert(points.begin() + 2, points[1]);
        if (points.size() != EllipsePoints)
            RaiseUnknownRegion();
    }
    // Nothing is assigned until the whole record has been read and checked, so a damaged one
    // leaves the region as it was. Type and points must be set before ShapeChanged uses them.
    FNumberObl = number;
    FTypeOblastj = static_cast<TTypeOblastj>(type);
    FColor = color;
    FUvelith = uvelith;
    FGlubinaMM = depth;
    FDataObl = std::move(points);
    ShapeChanged();
}

void TOblastj::SaveToStream(TByteStream &stream) const
{
    WriteValue<std::int32_t>(stream, FNumberObl);
    WriteValue<std::uint8_t>(stream, FTypeOblastj);
    WriteValue<std::uint32_t>(stream, FColor.Value);
    WriteValue<double>(stream, FUvelith);
    const TRect bounds = Bounds();
    // The record has left, right, top, bottom, which isn't the order of TRect. Loading skips these
    // four but needs them in place.
    for (const int bound : {bounds.Left, bounds.Right, bounds.Top, bounds.Bottom})
        WriteValue<std::int32_t>(stream, bound);
    WriteValue<double>(stream, FGlubinaMM);
    WriteValue<std::int32_t>(stream, static_cast<std::int32_t>(FDataObl.size()));
    for (const TPoint point : FDataObl)
        WriteStoredPoint(stream, point);
}
