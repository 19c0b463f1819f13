/*
 * Draws the texts and handles of draw objects onto a target, which may be a canvas or a bitmap.
 * DrawAll walks the objects in list order, gives each one on the frame its TextIndex and calls
 * DrawTo, which makes a short-lived painter for text and then figure. The painter's constructor
 * sets the target's font, and the text heights used for line spacing rely on it. TextIndex links
 * the two ends: zero puts the whole text at the object, another value leaves a number there and
 * moves the text to a legend.
 */
#include "imaging/draw/object_painter.h"

#include "imaging/dicom_image.h"
#include "platform/text/code_page.h"

#include <cstdlib>

namespace {

constexpr int TextGap = 3, TextOffset = 5;

} // namespace

QStringList LinesOf(const std::string &text)
{
    // Empty lines are dropped, so "a\r\n\r\nb" gives two lines and an empty text gives none.
    return FromAnsi(text).replace("\r\n", "\n").split('\n', Qt::SkipEmptyParts);
}

TObjectPainter::TObjectPainter(const TDicomDrawObject &object, const TDicomImage &image, TDrawTarget &target)
    : FObject(object),
      FImage(image),
      FTarget(target),
      FIsCanvas(target.Kind == dtCanvas),
      FFontSize(image.CalFontSpacing(target.Width, target.Height)),
      FPen(FIsCanvas ? QColor(Qt::red) : QColor::fromRgba(object.PenColor32), 1, Qt::SolidLine, Qt::FlatCap)
{
    // The pen grows with the font: size 30 gives width 2, and sizes below 24 keep width 1.
    if (target.Kind == dtBitmap32)
        FPen.setWidth(std::max(1, FFontSize / 12));
    FTarget.SetFont(OverlayFontOfSize(object.Font, FFontSize));
}

// A white line keeps a black shadow beside it.
void TObjectPainter::Line(TPoint from, TPoint to, QPen pen) const
{
    // The shadow lies one pixel right and down and is drawn first, so that the white line covers
    // it where they overlap.
    if (FTarget.Kind == dtBitmap32 && pen.color() == QColor(Qt::white)) {
        pen.setColor(Qt::black);
        FTarget.Line(Moved(from, 1, 1), Moved(to, 1, 1), pen);
        pen.setColor(Qt::white);
    }
    FTarget.Line(from, to, pen);
}

void TObjectPainter::Polyline(int first, int last) const
{
    // Joins the points first to last, both included; when last is not above first nothing is
    // drawn.
    for (int i = first; i < last; ++i)
        Line(At(i), At(i + 1));
}

void TObjectPainter::Rectangle(const TRect &r, const QPen &pen) const
{
    const TPoint corners[] = {{r.Left, r.Top}, {r.Right, r.Top}, {r.Right, r.Bottom}, {r.Left, r.Bottom}};
    // The remainder leads from corner 3 back to corner 0 and closes the outline.
    for (int i = 0; i < 4; ++i)
        Line(corners[i], corners[(i + 1) % 4], pen);
}

void TObjectPainter::Text(TPoint at, const QString &text) const
{
    if (FIsCanvas) {
        Label(at, text);
        return;
    }
    const QColor pen = QColor::fromRgba(FObject.PenColor32);
    // The shadow is chosen by PenColor32, but the text over it takes Font.Color.
    if (FTarget.Kind == dtBitmap32 && (pen == QColor(Qt::white) || pen == QColor(Qt::black)))
        FTarget.Text(at.X + 1, at.Y + 1, text, pen == QColor(Qt::white) ? Qt::black : Qt::white);
    FTarget.Text(at.X, at.Y, text, FObject.Font.Color);
}

void TObjectPainter::Label(TPoint at, const QString &text) const
{
    FTarget.Text(at.X, at.Y, text, Qt::black);
    // Where texts have no colour, a second one would wipe the first.
    if (FTarget.Kind != dtBitmap16)
        FTarget.Text(at.X + 1, at.Y + 1, text, Qt::white);
}

TPoint TObjectPainter::TextPlace() const
{
    // Regions and solid rectangles are placed by their box, other kinds by a point; for an angle
    // that is point 1, not point 0.
    const bool isRegion = IsRegionKind(FObject.Kind()) || FObject.Kind() == ldmiSolidRect;
    // A canvas ignores LabelPosition.
    if (FIsCanvas)
        return isRegion ? TPoint{Box().Left, Box().Bottom} : At(FObject.Kind() == ldmiAngle ? 1 : 0);
    if (FObject.LabelPosition == dlmEndPoint)
        return Moved(At(FObject.GetCount() - 1), TextOffset, TextOffset);
    if (FObject.LabelPosition != dlmFreeMove)
        return Moved(At(0), TextOffset, TextOffset);
    // Finding a freely moved place also draws the dashed line from the text to its object, so a
    // second call would draw it again.
    QPen dots(FPen.color(), 1, Qt::CustomDashLine, Qt::FlatCap);
    dots.setDashPattern({4, 2});
    FTarget.Line(FObject.ScreenTextPoint(), isRegion ? Center() : At(FObject.Kind() == ldmiAngle ? 1 : 0),
                 dots);
    return FObject.ScreenTextPoint();
}

void TObjectPainter::DrawTextBlock()
{
    // On a canvas a name alone is not drawn; elsewhere either the name or CalText is enough.
    if (FObject.CalText.empty() && (FIsCanvas || FObject.Name.empty()))
        return;
    const TPoint place = TextPlace();
    if (FObject.TextIndex != 0) {
        Text(place, QString::number(std::abs(FObject.TextIndex)));
        DrawLegend();
        return;
    }
    // On a canvas, name "D" and CalText "12 mm" become "D=12 mm".
    const char *equals = FIsCanvas && !FObject.Name.empty() ? "=" : "";
    int y = place.Y;
    for (const QString &line : LinesOf(FObject.Name + equals + FObject.CalText)) {
        Text({place.X, y}, line);
        // With a text height of 16, lines start at y, y + 19 and y + 38.
        y += FTarget.TextHeight() + TextGap;
    }
}

void TObjectPainter::DrawLegend() const
{
    const int index = FObject.TextIndex, height = FTarget.TextHeight() + 2;
    // Positive indexes count up from the bottom, negative ones down from the top. With Height 512
    // and rows of 18, index 1 lies at 458 and index 2 at 440; index -1 lies at 18, or at 36 on a
    // canvas.
    const int y = index > 0 ? FTarget.Height - (index + 2) * height : (-index + (FIsCanvas ? 1 : 0)) * height;
    QString text = QString::number(std::abs(index)) + ':';
    // The legend has one row for an object, so its lines are joined by spaces.
    for (const QString &line : LinesOf(FObject.Name + FObject.CalText))
        text += ' ' + line;
    Label({FTarget.Width / 3, y}, text);
}

void TObjectPainter::DrawHandles()
{
    const TLeaderMouserInspect kind = FObject.Kind();
    const int count = FObject.GetCount();
    // The check of the count also protects the uses of points 0 and 1 below.
    if (FTarget.Kind == dtBitmap16 || IsRegionKind(kind) || kind == ldmiSolidRect || count < 2)
        return;
    const auto handle = [&](TPoint p, const QColor &color) {
        Rectangle({p.X - HandleSize, p.Y - HandleSize, p.X + HandleSize, p.Y + HandleSize}, QPen(color));
    };
    for (int i = 0; i < count; ++i)
        handle(At(i), FIsCanvas && (i == 0 || i == count - 1) ? QColor(Qt::blue) : FPen.color());
    // Only two opposite corners are stored. From (10, 20) and (50, 80) come the other two, (10,
    // 80) and (50, 20).
    if (FObject.IsBox()) {
        handle({At(0).X, At(1).Y}, FPen.color());
        handle({At(1).X, At(0).Y}, FPen.color());
    }
    if (kind == ldmiText)
        Rectangle(Box(), FPen);
}

void TDicomDrawObject::DrawTo(TDrawTarget &target) const
{
    TObjectPainter painter(*this, FParent.Image(), target);
    // Text goes first, so the figure lies over it where they meet.
    painter.DrawTextBlock();
    painter.DrawFigure();
}

void TDicomDrawObjects::DrawAll(TDrawTarget &target, int frameIndex)
{
    for (int i = 0; i < GetCount(); ++i) {
        TDicomDrawObject &object = *GetDrawObject(i);
        if (!object.IsOnFrame(frameIndex))
            continue;
        // The number follows the place in the list, not the frame: if the second of three objects
        // is on another frame, the others still show 1 and 3.
        object.TextIndex = FLabelPosition == dlmBottomOfImage ? i + 1
                           : FLabelPosition == dlmTopOfImage  ? -(i + 1)
                                                              : 0;
        object.DrawTo(target);
    }
    // The new object gets only handles here, above what the loop has drawn.
    if (FNewDrawObject && FNewDrawObject->IsOnFrame(frameIndex))
        TObjectPainter(*FNewDrawObject, FOwnImageData, target).DrawHandles();
}
