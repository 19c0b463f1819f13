/*
 * Puts corner texts, rulers, side names, draw objects and measured values over the picture in
 * FTarget, with FImage as the source of them all. Corner texts go through myTextOut, which tidies
 * the text, sets the font and asks Place for the position; the other methods work out positions
 * themselves. The target's Kind decides on colours, shadows and the ruler's unit. Each method
 * draws at once, so what is called later covers what came before, and LoadUserDrawObjectToBitmap
 * also changes the image's coordinates.
 */
#include "imaging/draw/image_overlay.h"

#include "dicom/kit_messages.h"
#include "imaging/dicom_image.h"
#include "platform/rounding.h"
#include "platform/text/code_page.h"

#include <QPainter>

#include <algorithm>
#include <cmath>

namespace {

constexpr int Margin = 6;

// The patient's direction in which one goes on the picture.
TStructMatrix3D DirectionOf(const TDicomImage &image, int dx, int dy)
{
    // A copy, so the image keeps its own zoom; for a direction only the way the picture is turned
    // matters, not its scale.
    TCoodZoom cood = image.ImageCood();
    cood.Zoom = 1;
    const TPointF step = cood.ScrStep2Bmp(dx, dy);
    const TStructPlane3D plane = image.planeForImage();
    // The step's two parts weigh the two axes of the plane: an image step of (0, 1) gives
    // YNormalVector alone.
    return Vec3Add(Vec3Scale(plane.XNormalVector, step.X), Vec3Scale(plane.YNormalVector, step.Y));
}

// Only the first letter counts, so "LA" is named by its L; an empty text or any other letter gives
// an empty name.
const char *SideName(const std::string &letters)
{
    switch (letters.empty() ? ' ' : letters.front()) {
    case 'L':
        return MsgOrientLeft;
    case 'R':
        return MsgOrientRight;
    case 'A':
        return MsgOrientFront;
    case 'P':
        return MsgOrientAfter;
    case 'S':
        return MsgOrientHead;
    case 'I':
        return MsgOrientFoot;
    default:
        return "";
    }
}

} // namespace

// "AB^CD=EF" becomes "ABCD EF". A text of nothing but dropped signs comes back empty, and
// myTextOut then draws nothing.
QString CleanOverlayText(const QString &text)
{
    constexpr char16_t escape = 27;
    QString result;
    for (qsizetype i = 0; i < text.size(); ++i) {
        // The escape goes together with the two characters after it. Near the end of the text the
        // index merely passes the size and the loop stops.
        if (text[i] == escape)
            i += 2; // a change of the character set
        else if (text[i] == '=')
            result += ' ';
        else if (text[i] != '^')
            result += text[i];
    }
    return result;
}

// The font size is worked out once from the target's size, which cannot change, and then serves
// for every text this object writes in the overlay font.
TImageOverlay::TImageOverlay(TDicomImage &image, TDrawTarget &target)
    : FImage(image), FTarget(target), FFontSpacing(image.CalFontSpacing(target.Width, target.Height))
{
}

// Measures with the target's current font, so that must be set first. Rows count from 1, downwards
// at the top and upwards at the bottom. With letters 20 high on a picture of 500, the top rows
// start at 0 and 20, the bottom rows at 460 and 440, which leaves one row free below.
TPoint TImageOverlay::Place(TDisplayArea area, int row, const QString &text) const
{
    const int height = FTarget.TextHeight(), width = FTarget.TextWidth(text);
    const bool isTop = area == daLeftTop || area == daRightTop || area == daCenterTop;
    const int y = isTop ? height * (row - 1) : FTarget.Height - height * (row + 1);
    if (area == daLeftTop || area == daLeftBottom)
        return {Margin, y};
    if (area == daRightTop || area == daRightBottom)
        return {FTarget.Width - width - Margin, y};
    return {(FTarget.Width - width) / 2, y};
}

void TImageOverlay::myTextOut(TDisplayArea area, int row, const QString &text)
{
    const QString cleaned = CleanOverlayText(text);
    if (cleaned.isEmpty())
        return;
    FTarget.SetFont(OverlayFontOfSize(FImage.Font, FFontSpacing));
    const auto [x, y] = Place(area, row, cleaned);
    const QColor color = QColor::fromRgba(FImage.OverlayFontColor);
    if (FTarget.Kind == dtCanvas) {
        // The shadow comes first, or it would cover the white letters. The overlay colour has no
        // effect on paper.
        FTarget.Text(x + 1, y + 1, cleaned, Qt::black);
        FTarget.Text(x, y, cleaned, Qt::white);
    } else {
        FTarget.Text(x, y, cleaned, color);
        // Black letters would be lost on a dark picture without the white copy beside them.
        if (FTarget.Kind == dtBitmap32 && color == QColor(Qt::black))
            FTarget.Text(x + 1, y + 1, cleaned, Qt::white);
    }
}

void TImageOverlay::OverlayLabels(bool displayWLLabel)
{
    const bool isPaper = FTarget.Kind == dtCanvas;
    // Labels of the image replace the corner texts altogether, and the zoom below with them.
    if (!FImage.InfoLabels.empty()) {
        DrawInformationLabels(displayWLLabel);
        return;
    }
    for (const TCornerText &line : CornerTexts(FImage, isPaper, displayWLLabel))
        myTextOut(line.Area, line.Row, line.Text);
    if (FTarget.Kind == dtBitmap32)
        myTextOut(daRightBottom, 2, "Z: " + QString::number(FImage.ViewerZoom() * 100, 'f', 0) + '%');
}

void TImageOverlay::DrawInformationLabels(bool displayWLLabel)
{
    int institutionRow = 2;
    for (const TDicomInformationLabel &label : FImage.InfoLabels) {
        // Checked before the cast, so that the default 0 and numbers beyond the last area never
        // become a TDisplayArea.
        if (label.Position < daLeftTop + 1 || label.Position > daCenterBottom + 1)
            continue;
        const auto area = static_cast<TDisplayArea>(label.Position - 1);
        if (area == daRightTop && label.OrderID == institutionRow)
            institutionRow = 1; // never one text over the other
        // GetText raises for a malformed number, and nothing here catches it: the labels after it
        // and the institution's name are then not drawn.
        myTextOut(area, label.OrderID, FromAnsi(label.GetText(FImage.Attributes())));
    }
    myTextOut(daRightTop, institutionRow, FromAnsi(FImage.Attributes().GetString(0x0008, 0x0080)));
    if (displayWLLabel)
        myTextOut(daRightBottom, 1, WindowText(FImage));
}

void TImageOverlay::DisplayCommonListForVR()
{
    const TDicomAttributes &data = FImage.Attributes();
    if (data.getInteger(0x2811, 0x020D) != 1)
        return;
    // Rows 3 and 4 stay clear of the institution's name, which DrawInformationLabels puts into row
    // 2 or 1 of the same corner.
    myTextOut(daRightTop, 3, FromAnsi(data.GetString(0x0018, 0x0015)));
    myTextOut(daRightTop, 4, FromAnsi(data.GetString(0x0008, 0x103E)));
}

void TImageOverlay::DrawImageScale(bool right, bool bottom)
{
    constexpr double assumedSpacing = 0.05; // centimetres, where the image names none
    double spacingX = FImage.PixelSpacingX(), spacingY = FImage.PixelSpacingY();
    if (spacingY == 0)
        spacingX = spacingY = assumedSpacing;
    // A quarter turn lays the image's columns along the picture's width, so the spacings change
    // places; after a half turn they are back.
    if (FImage.ImageCood().Turned % 2 != 0)
        std::swap(spacingX, spacingY);
    // Picture pixels for one image pixel: an image of 512 by 512 on a target of 1024 by 768 fits
    // at 1.5, the smaller ratio, which the viewer's zoom then multiplies.
    const double scale =
        std::min(double{1} * FTarget.Width / FImage.Width(), double{1} * FTarget.Height / FImage.Height())
        * FImage.ViewerZoom();
    const bool inMillimetres = FTarget.Kind != dtCanvas && FImage.RulerUnit() == ruMillimeter;
    // Spacings are in centimetres. A scale of 1.5 and a spacing of 0.05 give 30 pixels for a
    // centimetre, or 3 for a millimetre.
    const auto step = [&](double spacing) { return scale / (inMillimetres ? 10 * spacing : spacing); };
    if (right)
        DrawScale(true, step(spacingY));
    if (bottom)
        DrawScale(false, step(spacingX));
    if (FTarget.Kind == dtCanvas)
        DrawSideNames();
}

// Along the right or the lower edge, with a longer tick at every fifth unit.
void TImageOverlay::DrawScale(bool isUpright, double step) const
{
    constexpr double shortest = 0.001;
    // A spacing of zero makes the step infinite, and a tiny step would keep the loop below busy
    // with countless ticks.
    if (!std::isfinite(step) || step <= shortest)
        return;
    const bool isLarge = FTarget.Kind == dtCanvas && FFontSpacing > 20;
    const QPen pen(Qt::white, isLarge ? 5 : 1, Qt::SolidLine, Qt::FlatCap);
    const int tick = isLarge ? 20 : 5;
    const int length = isUpright ? FTarget.Height : FTarget.Width;
    const int across = isUpright ? FTarget.Width : FTarget.Height;
    const int edge = isLarge ? across - 50 : TruncTo(across * 0.95);
    const auto draw = [&](int fromAlong, int fromAcross, int toAlong, int toAcross) {
        if (isUpright)
            FTarget.Line({fromAcross, fromAlong}, {toAcross, toAlong}, pen);
        else
            FTarget.Line({fromAlong, fromAcross}, {toAlong, toAcross}, pen);
    };
    // The ruler takes the middle 40 percent of the side. At a length of 1000 and a step of 30 it
    // runs from 300 to 700, with ticks from 300 to 690 and long ones at 300, 450 and 600.
    const double first = 0.3 * length, last = 0.7 * length;
    draw(RoundTo(first), edge, RoundTo(last), edge);
    for (int k = 0; first + k * step <= last; ++k) {
        const int at = RoundTo(first + k * step);
        draw(at, edge - (k % 5 == 0 ? 2 * tick : tick), at, edge);
    }
}

void TImageOverlay::DrawSideNames()
{
    FTarget.SetFont(OverlayFontOfSize(FImage.Font, FFontSpacing));
    // The name at an edge is that of the direction in which one moves towards it, hence the steps
    // to the left and upwards.
    const auto left = GetOrientationText(DirectionOf(FImage, -1, 0), false);
    const auto top = GetOrientationText(DirectionOf(FImage, 0, -1), false);
    FTarget.Text(2, FTarget.Height / 2, SideName(left), Qt::white);
    FTarget.Text(FTarget.Width / 2, 2, SideName(top), Qt::white);
}

void TImageOverlay::DrawImagePosition()
{
    constexpr int distance = 20;
    FTarget.SetFont(OverlayFontOfSize(FImage.Font, FFontSpacing));
    const auto letters = [&](int dx, int dy) {
        return QString::fromStdString(GetOrientationText(DirectionOf(FImage, dx, dy), false));
    };
    const int middleX = FTarget.Width / 2, middleY = FTarget.Height / 2;
    const QString right = letters(1, 0);
    FTarget.Text(2, middleY, letters(-1, 0), Qt::white);
    FTarget.Text(middleX, 2, letters(0, -1), Qt::white);
    // Letters wider than 18 pixels push the start further in, so that they are not cut off: a
    // width of 30 starts 32 pixels before the edge.
    FTarget.Text(FTarget.Width - std::max(distance, FTarget.TextWidth(right) + 2), middleY, right, Qt::white);
    FTarget.Text(middleX, FTarget.Height - std::max(distance, FTarget.TextHeight() + 2), letters(0, 1),
                 Qt::white);
}

void TImageOverlay::LoadUserDrawObjectToBitmap(int left, int top, double zoom)
{
    // UpdateCood changes the image itself and is not undone here. It has to run before
    // DrawMarkedRegions, which converts its corners with the same coordinates. Paper ignores the
    // position and zoom passed in.
    if (FTarget.Kind == dtCanvas)
        FImage.UpdateCood(0, 0, 1);
    else
        FImage.UpdateCood(left, top, zoom);
    FImage.DrawObjects().DrawAll(FTarget, FImage.CurrentFrame());
    if (FTarget.Kind == dtCanvas)
        DrawMarkedRegions();
}

// Sets no font, so the columns and the line height follow whichever font the target was given
// last.
void TImageOverlay::DrawMeasureReport(double top, double left)
{
    const QColor color = FTarget.Kind == dtCanvas ? Qt::red : Qt::blue;
    for (const auto &[name, value] : FImage.MeasureReport) {
        const QString title = name + ':';
        FTarget.Text(TruncTo(left - FTarget.TextWidth(title)), TruncTo(top), title, color);
        FTarget.Text(TruncTo(left + 1), TruncTo(top), value, color);
        top += FTarget.TextHeight();
    }
}

void TImageOverlay::DrawMarkedRegions()
{
    const TDicomAttribute *regions = FImage.Attributes().GetItem(0x2815, 0x0001);
    // Ends at the first index without an item, and at once when the image has no such element.
    for (int i = 0; regions && regions->GetAttributes(i); ++i) {
        const TDicomAttributes &region = *regions->GetAttributes(i);
        const TDicomAttribute *x = region.GetItem(0x2815, 0x0002), *y = region.GetItem(0x2815, 0x0003);
        const int kind = region.getInteger(0x2815, 0x000A);
        if (!x || !y || (kind != 1 && kind != 3 && kind != 8))
            continue;
        const auto corner = [&](int index) {
            return ToQPoint(FImage.ImageCood().Bmp2Scr(
                {static_cast<float>(x->GetAsInteger(index)), static_cast<float>(y->GetAsInteger(index))}));
        };
        const QPoint a = corner(0), b = corner(1);
        // Turning can swap the corners, so the smaller coordinates and absolute differences make
        // the rectangle. Canvas() is not tested for null: this method is only for targets with a
        // painter, and its caller asks for dtCanvas first.
        FTarget.Canvas()->fillRect(QRect(std::min(a.x(), b.x()), std::min(a.y(), b.y()),
                                         std::abs(a.x() - b.x()), std::abs(a.y() - b.y())),
                                   Qt::red);
    }
}
