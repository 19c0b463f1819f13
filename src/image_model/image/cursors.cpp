#include "image_model/image/cursors.h"

#include <QPainter>
#include <QPainterPath>
#include <QPixmap>

#include <map>

namespace {

constexpr int CursorSize = 32;

struct TShape {
    QPainterPath Path;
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
    shape.Path.arcTo(QRectF(6, 6, 20, 20), 90, 180);
    shape.Path.closeSubpath();
    shape.Filled = true;
    return shape;
}

// A magnifying glass.
TShape ZoomShape()
{
    TShape shape;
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
    shape.Path.arcTo(circle, 0, -270);
    AddArrow(shape.Path, {16, 6}, {11, 2}, {11, 11});
    return shape;
}

// Dark lines with a light rim show on any picture.
QCursor DrawCursor(const TShape &shape)
{
    QPixmap pixmap(CursorSize, CursorSize);
    pixmap.fill(Qt::transparent);
    QPainter painter(&pixmap);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.strokePath(shape.Path, QPen(Qt::white, 4, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
    painter.strokePath(shape.Path, QPen(Qt::black, 1.5, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
    if (shape.Filled)
        painter.fillPath(shape.Path, Qt::black);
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
    }
    return {};
}

} // namespace

const QCursor &ImageCursor(TImageCursor cursor)
{
    static std::map<TImageCursor, QCursor> cursors;
    const auto found = cursors.find(cursor);
    return found != cursors.end() ? found->second : cursors.emplace(cursor, MakeCursor(cursor)).first->second;
}
