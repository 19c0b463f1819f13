/*
 * Supplies mouse cursors by number and keeps each one after it is made. The DICOM set is drawn
 * from SVG path data on the first call to ImageCursor; other numbers go through MakeCursor when
 * first asked for, which strokes a painter path into a pixmap. Both ways give dark lines a light
 * rim, the first with a bitmap and a mask, the second with two pens. Qt needs its GUI application
 * object before the first call.
 */
#include "image_model/image/cursors.h"

#include <QBitmap>
#include <QPainter>
#include <QPainterPath>
#include <QSvgRenderer>

#include <map>

namespace {

constexpr int CursorSize = 32;

struct TShape {
    QPainterPath Path;
    // The middle, unless a shape has a point of its own to aim with.
    QPoint HotSpot = {CursorSize / 2, CursorSize / 2};
    bool Filled = false;
};

void AddArrow(QPainterPath &path, QPointF tip, QPointF left, QPointF right)
{
    path.moveTo(left);
    path.lineTo(tip);
    path.lineTo(right);
}

// A disc, half of it filled.
TShape JarkKontrShape()
{
    TShape shape;
    shape.Path.addEllipse(QRectF(6, 6, 20, 20));
    shape.Path.moveTo(16, 6);
    // The arc runs from the top down the left side, and closing it draws the upright diameter.
    // Under the default odd-even rule the left half, enclosed twice, stays open and the right half
    // is filled.
    shape.Path.arcTo(QRectF(6, 6, 20, 20), 90, 180);
    shape.Path.closeSubpath();
    shape.Filled = true;
    return shape;
}

// A magnifying glass.
TShape ZoomShape()
{
    TShape shape;
    // The centre of the lens, which spans 4 to 20.
    shape.HotSpot = {12, 12};
    shape.Path.addEllipse(QRectF(4, 4, 16, 16));
    shape.Path.moveTo(18, 18);
    shape.Path.lineTo(28, 28);
    shape.Path.moveTo(8, 12);
    shape.Path.lineTo(16, 12);
    shape.Path.moveTo(12, 8);
    shape.Path.lineTo(12, 16);
    return shape;
}

// A cross hair that leaves the pixel in its middle free.
TShape CrossShape()
{
    TShape shape;
    // The arms stop at 13 and 19. The white pen adds 2 at its round ends, reaching 15 and 17, so
    // the centre at 16 stays clear.
    for (const QLineF &line :
         {QLineF(16, 3, 16, 13), QLineF(16, 19, 16, 29), QLineF(3, 16, 13, 16), QLineF(19, 16, 29, 16)}) {
        shape.Path.moveTo(line.p1());
        shape.Path.lineTo(line.p2());
    }
    return shape;
}

TShape PencilShape()
{
    TShape shape;
    // The tip of the pencil, the first point of the outline below.
    shape.HotSpot = {3, 28};
    shape.Path.addPolygon(QPolygonF({{3, 28}, {6, 20}, {22, 4}, {27, 9}, {11, 25}, {3, 28}}));
    shape.Path.moveTo(6, 20);
    shape.Path.lineTo(11, 25);
    return shape;
}

// Three quarters of a circle that ends in an arrow.
TShape RotateShape()
{
    TShape shape;
    const QRectF circle(6, 6, 20, 20);
    shape.Path.arcMoveTo(circle, 0);
    // Negative angles run clockwise in Qt: from the right through the bottom and left to the top.
    // That is (16, 6), where the arrow has its tip.
    shape.Path.arcTo(circle, 0, -270);
    AddArrow(shape.Path, {16, 6}, {11, 2}, {11, 11});
    return shape;
}

// Dark lines with a light rim show on any picture.
QCursor DrawCursor(const TShape &shape)
{
    QPixmap pixmap(CursorSize, CursorSize);
    // A new pixmap has undefined content, so it has to be cleared first.
    pixmap.fill(Qt::transparent);
    QPainter painter(&pixmap);
    painter.setRenderHint(QPainter::Antialiasing);
    // White goes first and wider: of its 4 units the black 1.5 leaves 1.25 showing on each side.
    painter.strokePath(shape.Path, QPen(Qt::white, 4, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
    painter.strokePath(shape.Path, QPen(Qt::black, 1.5, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
    if (shape.Filled)
        painter.fillPath(shape.Path, Qt::black);
    // Painting must have ended before the cursor takes the pixmap.
    painter.end();
    return QCursor(pixmap, shape.HotSpot.x(), shape.HotSpot.y());
}

QCursor MakeCursor(TImageCursor cursor)
{
    switch (cursor) {
    case crJarkKontr:
        return DrawCursor(JarkKontrShape());
    case crZoom:
        return DrawCursor(ZoomShape());
    case crCross:
        return DrawCursor(CrossShape());
    case crPencil:
        return DrawCursor(PencilShape());
    case crRotate:
        return DrawCursor(RotateShape());
    default:
        // A number without a shape gets Qt's default arrow cursor.
        return {};
    }
}

// On 32 x 32 pixels. All of them point with their upper left corner.
constexpr char Arrow[] = "M1 1 L1 10 M1 1 L10 1 M1 1 L9 9 ";
constexpr char Pen[] = "M1 1 L4 9 L18 23 L23 18 L9 4 Z M4 9 L9 4 ";

// One row makes one cursor: Pointer and Symbol are joined into a single path, and an empty Symbol
// leaves the pointer alone. The order is free, but of two rows with the same Number the first
// would win.
constexpr struct {
    TImageCursor Number;
    const char *Pointer, *Symbol;
} KitShapes[] = {
    {crDcmZoomMeno, Arrow, "M27 18 A7 7 0 1 1 13 18 A7 7 0 1 1 27 18 M25 23 L30 28 M17 18 L23 18"},
    {crDcmZoomPiu, Arrow,
     "M27 18 A7 7 0 1 1 13 18 A7 7 0 1 1 27 18 M25 23 L30 28 M17 18 L23 18 M20 15 L20 21"},
    {crDcmWindow, Arrow,
     "M29 20 A9 9 0 1 1 11 20 A9 9 0 1 1 29 20 M20 11 L20 29 M23 12 L23 28 M26 14 L26 26"},
    {crDcmPenna, Pen, ""},
    {crDcmRoi, Arrow, "M12 14 L30 14 L30 28 L12 28 Z"},
    {crDcmHand, Arrow,
     "M14 23 L11 19 L13 17 L16 20 L16 11 L19 11 L19 17 L19 9 L22 9 L22 17 L22 10 L25 10 L25 18 L25 13 L28 13 "
     "L28 24 L25 30 L18 30 Z"},
    {crDcmHWrite, Pen, "M3 29 L7 25 L11 29 L15 25 L19 29 L23 25 L27 29"},
    {crDcmMove2, Arrow, "M12 30 L30 12 M12 24 L12 30 L18 30 M24 12 L30 12 L30 18"},
    {crDcmMoveY, Arrow, "M21 10 L21 30 M17 14 L21 10 L25 14 M17 26 L21 30 L25 26"},
    {crDcmMove1, Arrow, "M13 13 L30 30 M13 19 L13 13 L19 13 M24 30 L30 30 L30 24"},
    {crDcmMoveX, Arrow, "M10 21 L30 21 M14 17 L10 21 L14 25 M26 17 L30 21 L26 25"},
    {crDcmMove, Arrow,
     "M21 11 L21 30 M18 14 L21 11 L24 14 M18 27 L21 30 L24 27 "
     "M11 21 L30 21 M14 18 L11 21 L14 24 M27 18 L30 21 L27 24"},
    {crDcmResize, Arrow, "M12 12 L22 12 L22 22 L12 22 Z M22 22 L30 30 M24 30 L30 30 L30 24"},
};

QBitmap Stroke(const QString &path, int width)
{
    const QString svg =
        "<svg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 32 32'><path d='%1' fill='none' "
        "stroke='black' stroke-width='%2'/></svg>";
    QImage picture(CursorSize, CursorSize, QImage::Format_ARGB32_Premultiplied);
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    QSvgRenderer(svg.arg(path, QString::number(width)).toUtf8()).render(&painter);
    painter.end();
    // Opacity alone decides which bits are set. The threshold makes soft edges fully on or off,
    // where other dithering would scatter dots along them.
    return QBitmap::fromImage(picture.createAlphaMask(Qt::MonoOnly | Qt::ThresholdDither));
}

// Those for DICOM images, in two colours.
std::map<TImageCursor, QCursor> LoadKitCursors()
{
    std::map<TImageCursor, QCursor> cursors;
    for (const auto &shape : KitShapes) {
        const QString path = QString(shape.Pointer) + shape.Symbol;
        // Qt shows a pixel black where bitmap and mask are set, white where just the mask is, and
        // clear where neither is. The mask stroke of 3 around the line of 1 thus leaves a rim of 1
        // on each side.
        cursors.emplace(shape.Number, QCursor(Stroke(path, 1), Stroke(path, 3), 0, 0)); // with a white rim
    }
    return cursors;
}

} // namespace

const QCursor &ImageCursor(TImageCursor cursor)
{
    // Built once, then extended. Adding to a std::map does not move its entries, so references
    // handed out earlier remain valid; a container that relocates its elements would break
    // callers.
    static std::map<TImageCursor, QCursor> cursors = LoadKitCursors();
    const auto found = cursors.find(cursor);
    return found != cursors.end() ? found->second : cursors.emplace(cursor, MakeCursor(cursor)).first->second;
}
