/*
 * Checks the figures, drawings and saved records of regions, lines, angles and labels laid over
 * one small synthetic image. Helpers put items on that image, and a separate pixel-by-pixel count
 * supplies the numbers that the library has to match. Item points are canvas pixels at the zoom
 * they were drawn with: dividing by that zoom gives image pixels, and the image's scales turn
 * these into millimetres. GoogleTest builds a new fixture for each test, so changed scales, pixels
 * or orientation stay within one test, but inside a test they add up.
 */
#include "image_model/image/isobr.h"
#include "measure/label_box.h"
#include "measure/regions/ismer_canvas.h"
#include "measure/regions/ismer_lists.h"
#include "platform/rounding.h"

#include <QImage>
#include <QPainter>

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

namespace {

class Regions : public testing::Test {
protected:
    Regions()
    {
        Image.CreateIsobrBuffer(60, 50, 16);
        // The values slope differently along x and y, so a region that lands on the wrong pixels
        // tends to get another sum. They run from 25100 at (0, 49) to 45337 at (59, 49), which
        // fits into 16 bits.
        for (int y = 0; y < 50; ++y)
            for (int x = 0; x < 60; ++x)
                Image.SetPixels(x, y, 30000 + 7 * x * y - 100 * y);
        Image.SetPlotnMin(-100);
        Image.SetPlotnMax(60000);
    }

    // The points are canvas pixels at the given zoom. The caller keeps a share of the region, so
    // it can still be asked after the image's list drops it.
    std::shared_ptr<TOblastj> AddPolygon(const std::vector<TPoint> &points, double zoom = 1)
    {
        const auto region = std::make_shared<TOblastj>(toPieLine, zoom);
        for (const TPoint point : points)
            region->ADD(point);
        Image.AddNewOblastj(region);
        return region;
    }
    // Each axis is given by its two end points in canvas pixels, the depth in millimetres.
    std::shared_ptr<TOblastj> AddEllipse(const TOblastjAxis &a, const TOblastjAxis &b, double zoom = 1,
                                         double depth = 0)
    {
        const auto region = std::make_shared<TOblastj>(zoom, TColor{255}, a, b, depth);
        Image.AddNewOblastj(region);
        return region;
    }

    // Asks for every pixel alone. Those on the outline can be counted or not.
    std::pair<std::int64_t, std::int64_t> CountAndSum(const TOblastj &region)
    {
        // Brings the stored points to image pixels, the unit in which the loops below walk.
        std::vector<QPointF> points;
        for (const TPoint point : region.Data())
            points.push_back(QPointF(point.X, point.Y) / region.Uvelith());
        const auto inside = [&](double x, double y) {
            if (region.Type() == toEllipse) {
                // Inside an ellipse the distances to both foci add up to less than the long axis,
                // 2 * AxisA.
                const TEllipseData e = TEllipseData::OfAxes(points[0], points[1], points[2], points[3]);
                return e.FociDistance({x, y}) < 2 * e.AxisA;
            }
            // Seen from a point inside, the edges sweep a full turn of 2 pi, from outside they
            // cancel to 0, so pi separates the two with room for rounding. The absolute value
            // below accepts outlines drawn in either direction.
            double turns = 0;
            for (std::size_t i = 0; i < points.size(); ++i) {
                const QPointF a = points[i] - QPointF(x, y),
                              b = points[(i + 1) % points.size()] - QPointF(x, y);
                turns += std::atan2(a.x() * b.y() - a.y() * b.x(), a.x() * b.x() + a.y() * b.y());
            }
            return std::abs(turns) > std::numbers::pi;
        };
        std::pair<std::int64_t, std::int64_t> result;
        for (int y = 0; y < Image.Height(); ++y)
            for (int x = 0; x < Image.Width(); ++x)
                if (inside(x, y)) {
                    ++result.first;
                    result.second += Image.GetPixels(x, y);
                }
        return result;
    }

    std::vector<std::uint8_t> Record()
    {
        TMemoryStream stream;
        Image.IsmerLists().SaveToStream(stream);
        return stream.TakeBytes();
    }

    // Image is bound to the object that FImage owns, and Pixels is made from Image, so this order
    // of declaration has to stay.
    const IIsobr FImage = std::make_shared<TIsobr>();
    TIsobr &Image = *FImage;
    const TImgRef Pixels{Image};
};

TEST_F(Regions, CountsThePixelsThatLieInsideAtEveryZoom)
{
    for (const double zoom : {0.37, 1.37, 3.1, 12.9}) { // at which no edge meets the middle of a pixel
        const auto at = [&](double x, double y) { return TPoint{RoundTo(x * zoom), RoundTo(y * zoom)}; };
        // Some shapes reach past the 60 by 50 image and the last one misses it, so pixels that do
        // not exist must not be counted.
        const std::shared_ptr<TOblastj> regions[] = {
            AddPolygon({at(-10, 5), at(40, 3), at(71.3, 30.4), at(20.7, 19.2), at(5, 60)}, zoom),
            AddEllipse({at(10, 10), at(45, 30)}, {at(0, 0), at(12, 5)}, zoom),
            AddEllipse({at(0, 0), at(9, 0)}, {at(-20, 25), at(40, 25)}, zoom),
            AddPolygon({at(70, 70), at(90, 70), at(90, 90)}, zoom), // outside
        };
        for (const auto &region : regions) {
            const auto [count, sum] = CountAndSum(*region);
            EXPECT_EQ(region->CountPointImage(), count) << zoom;
            EXPECT_EQ(region->PlotnostjSum(), sum) << zoom;
            // The mean is cut to a whole number by integer division, and a region without pixels
            // has the mean 0.
            EXPECT_EQ(region->PlotnostjSredn(), count ? sum / count : 0) << zoom;
        }
    }
}

TEST_F(Regions, SizesAreInCentimetres)
{
    // The scales are millimetres per pixel. The square of 10 by 10 pixels measures 20 by 5 mm: 100
    // mm2 or 1 cm2, with a perimeter of 50 mm or 5 cm.
    Image.SetScaleX(2);
    Image.SetScaleY(0.5);
    const auto square = AddPolygon({{0, 0}, {10, 0}, {10, 10}, {0, 10}});
    EXPECT_EQ(square->CountPointImage(), 100);
    EXPECT_DOUBLE_EQ(square->PloshSM(), 1);
    EXPECT_DOUBLE_EQ(square->PerimetrSM(), 5);
    EXPECT_EQ(square->VolumeSM(), 0);
    const auto ellipse = AddEllipse({{0, 10}, {40, 10}}, {{20, 0}, {20, 20}}, 2, 6); // 20 by 2.5 mm
    // At zoom 2 the axes of 40 and 20 canvas pixels are 20 and 10 image pixels, so 40 and 5 mm.
    // The formulas take the halves, 20 and 2.5, and half of the depth of 6 mm.
    EXPECT_DOUBLE_EQ(ellipse->PloshSM(), 20 * std::numbers::pi * 2.5 / 100);
    EXPECT_DOUBLE_EQ(ellipse->VolumeSM(), 4 * std::numbers::pi / 3 * 20 * 2.5 * 3 / 1000);

    ellipse->SetOpornOblastj(square);
    // The reference square has 1 cm2, so the share in percent is 100 times the ellipse's own area.
    EXPECT_DOUBLE_EQ(ellipse->PloshOtn(), 100 * ellipse->PloshSM());
    EXPECT_EQ(ellipse->PlotnostjPrived(),
              RoundTo<std::int64_t>(static_cast<double>(ellipse->PlotnostjSum()) / ellipse->PloshSM()));
    // Sizes follow the present scale, not the one at drawing time: 40 by 5 mm make 2 cm2.
    Image.SetScaleX(4);
    EXPECT_DOUBLE_EQ(square->PloshSM(), 2);
}

TEST_F(Regions, FollowChangesOfThePixels)
{
    // Covers the pixels (0, 0) and (1, 0), both 30000 because y is 0. Raising one to 60000 moves
    // the mean to 45000.
    const auto region = AddPolygon({{0, 0}, {2, 0}, {2, 1}, {0, 1}});
    EXPECT_EQ(region->PlotnostjSredn(), 30000);
    Image.SetPixels(0, 0, 60000);
    EXPECT_EQ(region->PlotnostjSredn(), 45000);
    EXPECT_EQ(region->PlotnostjMax(), 60000);
    EXPECT_EQ(region->Gistogram()[255], 1);
    // The pointer held here keeps the region alive, but once off the image it has no pixels to
    // count.
    Image.OblastjList().Delete(0);
    EXPECT_EQ(region->CountPointImage(), 0);
}

TEST_F(Regions, ColorsCountWithTheSumOfTheirParts)
{
    Image.CreateIsobrBuffer(4, 4, 24);
    std::fill_n(Image.BitsPtr(), Image.SizeIsobr(), std::uint8_t{255});
    const auto region = AddPolygon({{0, 0}, {4, 0}, {4, 4}, {0, 4}});
    // A colour pixel counts as the sum of its three bytes, 3 * 255, yet the 16 white pixels still
    // belong in histogram bin 255.
    EXPECT_EQ(region->PlotnostjSredn(), 765);
    EXPECT_EQ(region->Gistogram()[255], 16);
}

TEST_F(Regions, AreFoundCopiedAndMirrored)
{
    const auto below = AddPolygon({{0, 0}, {20, 0}, {20, 20}, {0, 20}});
    // At zoom 2 this covers image pixels 10 to 30 and overlaps the first region from 10 to 20. The
    // point (45, 45) at zoom 3 is pixel (15, 15), inside both, and the region added later wins.
    const auto above = AddPolygon({{20, 20}, {60, 20}, {60, 60}, {20, 60}}, 2);
    EXPECT_EQ(above->Number(), 2);
    EXPECT_EQ(Image.GetOblastjWithPoint({45, 45}, 3), above);
    EXPECT_EQ(Image.GetOblastjWithPoint({5, 5}, 1), below);
    EXPECT_EQ(Image.GetOblastjWithPoint({50, 50}, 1), nullptr);

    TOblastj mirrored;
    // The two points span the mirror line, here the upright x = 30, so x becomes 60 - x and (20,
    // 0) goes to (40, 0).
    below->CopySerkToObl(mirrored, {30, 50}, {30, 10});
    EXPECT_EQ(mirrored.Data(), (TDataObl{{60, 0}, {40, 0}, {40, 20}, {60, 20}}));
    const auto crossed = AddEllipse({{0, 0}, {10, 0}}, {{10, 0}, {10, 6}});
    crossed->CopySerkToObl(mirrored, {0, 0}, {5, 0});
    EXPECT_EQ(mirrored.Data(), (TDataObl{{0, 0}, {10, 0}, {10, 0}, {10, -6}}));

    Image.SetModified(false);
    below->MoveObl(0, 0);
    EXPECT_FALSE(Image.Modified());
    below->MoveObl(1, 0);
    EXPECT_TRUE(Image.Modified());
}

TEST_F(Regions, TurnWithTheirPixels)
{
    // With unequal scales, a quarter turn that failed to swap them would change the lengths and
    // areas below.
    Image.SetScaleX(0.5);
    Image.SetScaleY(0.25);
    for (const double zoom : {1, 2, 3, 7, 40}) {
        Image.IsmerLists().Clear();
        const auto at = [zoom](double x, double y) { return TPoint{RoundTo(x * zoom), RoundTo(y * zoom)}; };
        // Edges through the middles of pixels, straight and slanted, begun at different corners.
        AddPolygon({at(10, 10), at(20, 10), at(20, 20), at(10, 20)}, zoom);
        AddPolygon({at(20, 20), at(20, 10), at(10, 10), at(10, 20)}, zoom);
        AddPolygon({at(30, 5), at(40, 15), at(30, 25), at(20, 15)}, zoom);
        AddPolygon({at(3.3, 5.1), at(41.7, 3.2), at(55.4, 33.3), at(20.9, 21.2), at(5, 48)}, zoom);
        AddEllipse({at(10, 10), at(45, 30)}, {at(0, 0), at(12, 5)}, zoom, 7);
        AddEllipse({at(10, 20), at(30, 20)}, {at(20, 10), at(20, 30)}, zoom, 7);
        Image.AddNewIsmerLine(std::make_shared<TIsmerLine>(at(3, 4), at(33, 40), zoom));
        Image.AddNewIsmerUgol(std::make_shared<TIsmerUgol>(at(3, 4), at(33, 40), at(20, 4), zoom));
        // Places 0 and 1 hold the length and the angle, then come six values per region, so region
        // n has its pixel count at 2 + 6 * n. Rounding to six decimals hides floating-point noise
        // from the exact comparison.
        const auto figures = [&] {
            std::vector<double> values = {Image.IsmerLineList().Items(0)->Length(),
                                          Image.IsmerUgolList().Items(0)->Ugol()};
            for (const auto &region : Image.OblastjList())
                for (const double value :
                     {1.0 * region->CountPointImage(), 1.0 * region->PlotnostjSum(), region->PloshSM(),
                      region->PerimetrSM(), region->VolumeSM(), 1.0 * region->GistogramMax()})
                    values.push_back(std::round(value * 1e6) / 1e6);
            return values;
        };
        const auto record = Record();
        const std::vector<double> drawn = figures();
        // Both squares have the same corners in another order and cover 10 * 10 pixels; the
        // diamond with diagonals of 20 covers 20 * 20 / 2 = 200. Pixels on an edge must be shared
        // out by one rule, whatever the first corner.
        EXPECT_EQ(drawn[2], 100) << zoom;
        EXPECT_EQ(drawn[8], 100) << zoom;
        EXPECT_EQ(drawn[14], 200) << zoom;
        const int tip = Image.GetPixels(3, 4);
        // Three right turns and a mirroring, done twice, cancel out, because the second mirroring
        // reverses the sense of the turns before it. The record must therefore end byte for byte
        // as it began.
        for (int i = 0; i < 8; ++i) { // through all ways to lie, and back
            if (i % 4 == 3)
                Image.MirrorX(mrX);
            else
                Image.Rotate90(rtmRight);
            EXPECT_EQ(figures(), drawn) << zoom << " step " << i;
            const TPoint end = Image.IsmerLineList().Items(0)->FT1;
            EXPECT_EQ(Image.GetPixels(RoundTo(end.X / zoom), RoundTo(end.Y / zoom)), tip) << zoom;
        }
        EXPECT_EQ(Record(), record) << zoom;
    }
    // The items of the last round, at zoom 40, are still there, and the first square lies wholly
    // within the cut-out.
    Image.ConvertToFragment({0, 0, 40, 40});
    EXPECT_EQ(Image.OblastjList().Items(0)->CountPointImage(), 100);
}

// So they were drawn once: no point had an exact place on the turned picture.
TEST_F(Regions, OfFractionalZoomsStayOnTheirPixels)
{
    for (const double zoom : {0.21, 1.87}) {
        const auto line = std::make_shared<TIsmerLine>(TPoint{3, 4}, TPoint{9, 8}, zoom);
        Image.AddNewIsmerLine(line);
        const double length = line->Length();
        Image.MirrorX(mrX);
        EXPECT_DOUBLE_EQ(line->Length(), length);
        // The zoom is read from the line, not from the loop: at 0.21 one whole canvas step is
        // almost 5 image pixels, far more than the 0.05 allowed here.
        EXPECT_NEAR(line->FT1.X / line->FUvelith, Image.Width() - 1 - 3 / zoom, 0.05);
        Image.MirrorX(mrX);
    }
}

TEST_F(Regions, AnEllipseIsAsDeepAsItIsNarrowUntilSomebodyKnowsBetter)
{
    const auto ellipse = AddEllipse({{0, 10}, {40, 10}}, {{20, 0}, {20, 20}}, 2);
    ellipse->TakeOwnDepth();
    const auto typed = AddEllipse({{0, 10}, {40, 10}}, {{20, 0}, {20, 20}}, 2, 9);
    EXPECT_DOUBLE_EQ(ellipse->GlubinaMM(), 10);
    // The axes now measure 20 * 0.2 = 4 and 10 * 0.5 = 5 mm, so the one with more pixels is the
    // narrower.
    Image.SetScaleX(0.2);
    Image.SetScaleY(0.5);
    EXPECT_DOUBLE_EQ(ellipse->GlubinaMM(), 4); // along its 20 pixels
    EXPECT_DOUBLE_EQ(typed->GlubinaMM(), 9);
    Image.Rotate90(rtmRight);
    // With one scale at zero the depth falls back to the shorter axis in pixels, 10.
    Image.SetScaleX(0);
    EXPECT_DOUBLE_EQ(ellipse->GlubinaMM(), 10);
    EXPECT_FALSE(typed->HasOwnDepth());
}

TEST_F(Regions, RecordsComeBackAndDamagedOnesRaise)
{
    Image.AddNewInfoLabel(std::make_shared<TInfoLabel>(TPoint{1, 2}, TPoint{3, 4}, 1, "abc"));
    EXPECT_EQ(Record().size(), 47U);
    Image.AddNewIsmerLine(std::make_shared<TIsmerLine>(TPoint{1, 2}, TPoint{3, 4}, 0.5));
    Image.AddNewIsmerUgol(std::make_shared<TIsmerUgol>(TPoint{1, 2}, TPoint{3, 4}, TPoint{5, 6}, 2));
    AddPolygon({{1, 2}, {3, 4}, {3, 9}});
    AddEllipse({{0, 0}, {10, 0}}, {{10, 0}, {10, 6}}, 1, 2.5);
    const auto record = Record();
    const auto load = [&](const std::vector<std::uint8_t> &bytes) {
        TMemoryStream stream(bytes);
        TIsmerLists(Image).LoadFromStream(stream, true);
    };
    // A record cut off at any length, even zero, must raise instead of yielding fewer items.
    for (std::size_t size = 0; size < record.size(); ++size)
        EXPECT_ANY_THROW(load({record.begin(), record.begin() + static_cast<std::ptrdiff_t>(size)})) << size;
    TMemoryStream stream(record);
    TIsmerLists loaded(Image);
    loaded.LoadFromStream(stream, true);
    Image.IsmerLists().TakeItems(loaded);
    EXPECT_EQ(Record(), record);

    // An ellipse whose third point got lost is still that ellipse.
    auto shorter = record;
    // The ellipse was added last, and its record ends with a 4-byte point count and four points of
    // 8 bytes, so this is the lowest byte of the count.
    const auto count = shorter.end() - 4 * 8 - 4;
    *count = 3;
    // Cuts out the third point, bytes 16 to 23 behind the count. Loading has to restore it as (10,
    // 0) for the records to match again.
    shorter.erase(count + 4 + 2 * 8, count + 4 + 3 * 8);
    TMemoryStream older(shorter);
    loaded.LoadFromStream(older, true);
    Image.IsmerLists().TakeItems(loaded);
    EXPECT_EQ(Record(), record);
}

TEST_F(Regions, NotesTellLengthAndAngle)
{
    Image.SetScaleX(0.5);
    Image.SetScaleY(0.5);
    const auto line = std::make_shared<TIsmerLine>(TPoint{0, 0}, TPoint{200, 0}, 2);
    Image.AddNewIsmerLine(line);
    EXPECT_DOUBLE_EQ(line->Length(), 50);
    // The first point is the vertex. If another point coincides with it, an arm has no direction
    // and the angle is 0.
    EXPECT_DOUBLE_EQ(TIsmerUgol({5, 5}, {105, 5}, {5, 105}, 1).Ugol(), 90);
    EXPECT_EQ(TIsmerUgol({5, 5}, {5, 5}, {5, 105}, 1).Ugol(), 0);
    const auto angle = std::make_shared<TIsmerUgol>(TPoint{0, 0}, TPoint{20, 0}, TPoint{20, 10}, 2);
    Image.AddNewIsmerUgol(angle);
    // The last point is (10, 5) in image pixels and (5, 5) in millimetres, hence 45 degrees.
    // Measured in pixels alone it would be about 26.6.
    Image.SetScaleY(1);
    EXPECT_DOUBLE_EQ(angle->Ugol(), 45);
}

TEST_F(Regions, ALineNearAnEdgeShowsItsWholeValue)
{
    // Draws a single line on black and returns the size of the value's label found there.
    const auto valueBox = [&](TPoint from, TPoint to) {
        Image.IsmerLists().Clear();
        Image.AddNewIsmerLine(std::make_shared<TIsmerLine>(from, to, 1));
        QImage picture(400, 300, QImage::Format_RGB32);
        picture.fill(Qt::black);
        QPainter canvas(&picture);
        Image.DrawIsmer(canvas, {}, 1);
        canvas.end();
        return LabelBoxIn(picture).size();
    };
    const QSize whole = valueBox({100, 150}, {200, 150});
    // Guards the comparisons below, which empty boxes would pass as well.
    ASSERT_GT(whole.width(), 10);
    for (const auto &[from, to] : {std::pair{TPoint{299, 150}, TPoint{399, 150}},
                                   {{290, 150}, {390, 150}},
                                   {{100, 0}, {200, 0}},
                                   {{200, 199}, {200, 299}},
                                   {{399, 199}, {399, 299}}})
        EXPECT_EQ(valueBox(from, to), whole) << to.X << ", " << to.Y;
    EXPECT_TRUE(valueBox({400, 150}, {500, 150}).isEmpty()) << "it leaves with its line";
}

// The same item on the screen and, twice as large, on paper.
TEST_F(Regions, AreDrawnWhereTheyLie)
{
    AddPolygon({{20, 20}, {80, 20}, {80, 60}, {20, 60}}, 2);
    QImage picture(400, 300, QImage::Format_RGB32);
    // Image point (5, 0) appears at canvas (10, 40), so x goes to 10 + (x - 5) * 4. The sides at
    // image x 10 and 40 lie at 30 and 150, the lower side at 40 + 30 * 4 = 160.
    const TImageCanvasPos pos{{5, 0}, {10, 40}};
    picture.fill(Qt::gray);
    {
        // A picture takes one painter at a time, so this one has to end before the next is opened.
        QPainter canvas(&picture);
        Image.DrawIsmer(canvas, pos, 4);
    }
    EXPECT_EQ(picture.pixelColor(30, 120), Qt::red);
    EXPECT_EQ(picture.pixelColor(150, 120), Qt::red);
    EXPECT_EQ(picture.pixelColor(90, 160), Qt::red);
    picture.fill(Qt::gray);
    QPainter canvas(&picture);
    // The factor 2 gives 10 + 5 * 8 = 50 and 10 + 35 * 8 = 290. The line is white with black right
    // beside it.
    Image.PrintIsmer(canvas, pos, 4, {2, 1, 1, 1});
    EXPECT_EQ(picture.pixelColor(50, 120), Qt::white);
    EXPECT_EQ(picture.pixelColor(51, 120), Qt::black);
    EXPECT_EQ(picture.pixelColor(290, 120), Qt::white);
}

TEST_F(Regions, PrintedLinesShowOnWhiteInEveryDirection)
{
    for (const TPoint end : {TPoint{200, 100}, {200, 200}, {100, 200}, {0, 200}}) {
        Image.IsmerLists().Clear();
        Image.AddNewIsmerLine(std::make_shared<TIsmerLine>(TPoint{100, 100}, end, 1));
        QImage picture(300, 300, QImage::Format_RGB32);
        picture.fill(Qt::white);
        QPainter canvas(&picture);
        canvas.setPen(QPen(Qt::black, 2));
        Image.PrintIsmer(canvas, {}, 1, {});
        canvas.end();
        const QPoint middle(50 + end.X / 2, 50 + end.Y / 2);
        int black = 0;
        for (int y = -5; y <= 5; ++y)
            for (int x = -5; x <= 5; ++x)
                black += picture.pixelColor(middle + QPoint(x, y)) == Qt::black;
        // A black line two pixels wide fills 22 of the 11 by 11 pixels around the middle, a line
        // of one pixel only 11.
        EXPECT_GE(black, 20) << end.X << ", " << end.Y;
    }
}

} // namespace
