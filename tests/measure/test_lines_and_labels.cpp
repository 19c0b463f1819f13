/*
 * Checks lines, arrows and text labels as the user meets them: the text they show, where their
 * label stands, how the mouse moves or resizes it, and what reaches a printed sheet or a stream.
 * Tools are drawn by simulated mouse input and then painted, and most label checks measure the box
 * found in the picture. Mouse input takes image pixels while boxes are in canvas pixels, two per
 * image pixel here unless a test changes the zoom, so positions are converted between the two
 * throughout.
 */
#include "measure/tool_hand.h"

#include "measure/label_box.h"
#include "measure/measuring_tools/distance_line.h"
#include "measure/measuring_tools/text_label.h"
#include "platform/canvas.h"

class LinesAndLabels : public MeasuringHand {
protected:
    // Paints anew on each call, so the box shows the tools as they are now and earlier boxes stay
    // valid for comparison.
    QRect LabelBox() { return LabelBoxIn(Paint()); }
};

TEST_F(LinesAndLabels, ALineShowsItsLengthInTheImagesUnit)
{
    TPointsTool &line = DrawByDrags(ThxMeasuringLine::ID, {{10, 10}, {13, 14}});
    EXPECT_EQ(Last, murNewToolEndProcMSReset);
    EXPECT_EQ(Text(line), "5pix");
    Image.SetScaleX(0.25);
    Image.SetScaleY(0.5);
    EXPECT_EQ(Drag({13, 14}, {410, 410}), murToolChanged);
    EXPECT_EQ(Text(line), "224мм"); // 100 mm across, 200 mm down
    DrawByDrags(ThxMeasuringLine::ID, {{50, 50}, {50, 50}});
    EXPECT_EQ(Text(LastTool()), "");
}

TEST_F(LinesAndLabels, ToolsFollowTheTurnedImage)
{
    TPointsTool &line = DrawByDrags(ThxMeasuringLine::ID, {{100, 50}, {110, 80}});
    const std::vector<TPointF> points = line.Points();
    const QImage before = Paint();
    Tools().MirrorConvert(mrX);
    // Mirroring maps x to the width less one less x: 400 - 1 - 100 = 299. For y below it is 300 -
    // 1 - 50 = 249.
    EXPECT_EQ(line.Points()[0], (TPointF{299, 50}));
    Tools().MirrorConvert(mrX);
    Tools().MirrorConvert(mrY);
    EXPECT_EQ(line.Points()[0], (TPointF{100, 249}));
    Tools().MirrorConvert(mrY);
    for (const TImageRotateMode mode : {rtmRight, rtmLeft}) {
        for (int i = 0; i < 4; ++i) {
            // Only the tools are turned here, so the image gets its swapped sides by hand
            // beforehand. A right turn then takes 100, 50 to 300 - 1 - 50 = 249, 100. Four turns
            // restore the size as well, ready for the other direction.
            Image.CreateIsobrBuffer(Image.Height(), Image.Width(), 16);
            Tools().Rotate90(mode);
            if (i == 0) {
                EXPECT_EQ(line.Points()[0], (mode == rtmRight ? TPointF{249, 100} : TPointF{50, 299}));
            }
        }
        EXPECT_EQ(line.Points(), points);
    }
    Tools().MoveBy({-20, -30});
    EXPECT_EQ(line.Points()[0], (TPointF{80, 20}));
    Tools().MoveBy({20, 30});
    EXPECT_EQ(Paint(), before) << "the label came back too";
}

TEST_F(LinesAndLabels, ALabelAtTheEdgeIsShownWhole)
{
    DrawByDrags(ThxMeasuringLine::ID, {{392, 100}, {300, 100}});
    const QRect whole = LabelBox();
    // Puts image column 395 at canvas x 880 of 900. The line starts at 392 and runs to the left,
    // so its label, on the far side of the start, has too little room and must be pushed back in.
    Area.ImageViewPos.X = 900 - 2 * 395 - 20;
    const QRect atEdge = LabelBox();
    EXPECT_EQ(atEdge.size(), whole.size());
    EXPECT_EQ(Drag(CanvasToImage(ToPoint(atEdge.center()), Area), {350, 50}), murToolChanged)
        << "the mouse finds it there";
    Area.ImageViewPos.X = 900;
    EXPECT_TRUE(LabelBox().isEmpty()) << "it leaves with its line";
}

TEST_F(LinesAndLabels, ALargeTextCanStandInTheLowerRightCorner)
{
    auto &label = dynamic_cast<ThxMeasuringLabel &>(Tools().Add(std::make_unique<ThxMeasuringLabel>()));
    label.LabelZoom = 5;
    label.LabelPos = CanvasToImage({800, 620}, Area);
    Paint();
    const TRect rect = label.LabelRect(Area);
    EXPECT_GT(rect.Bottom - rect.Top, 50);
    EXPECT_GT(rect.Bottom, 640) << "of 700";
}

TEST_F(LinesAndLabels, ATextStaysAtWhatItNamesAndWithinReach)
{
    auto &label = dynamic_cast<ThxMeasuringLabel &>(Tools().Add(std::make_unique<ThxMeasuringLabel>()));
    const QRect view(0, 0, 900, 700);
    const auto box = [&] {
        Paint();
        const TRect rect = label.LabelRect(Area);
        return QRect(rect.Left, rect.Top, rect.Width(), rect.Height());
    };
    // Each step is relative to the mouse's last place, not to the label's. The release comes at 0,
    // 0, so the label has to keep what the last move gave it.
    const auto drag = [&](QPoint from, const std::vector<QPoint> &steps) {
        Press(CanvasToImage(ToPoint(from), Area), Qt::RightButton);
        for (const QPoint step : steps)
            Move(CanvasToImage(ToPoint(from += step), Area));
        Release({}, Qt::RightButton);
    };
    const QSize size = box().size();
    // Places 3 pixels from an edge still count as inside, so the label stands exactly there.
    for (const QPoint place : {QPoint(897 - size.width(), 300), {800, 697 - size.height()}, {3, 3}}) {
        label.LabelPos = CanvasToImage(ToPoint(place), Area);
        EXPECT_EQ(box().topLeft(), place);
    }

    for (const QPoint out : {QPoint(1, 0), {0, 1}, {-1, 0}, {0, -1}}) {
        label.LabelPos = CanvasToImage({400, 300}, Area);
        const QRect before = box();
        // The steps add up to 0: 450 + 2000 - 2450. With the mouse back where it started the label
        // must be too, so what the edge held back must not be lost on the way.
        drag(before.center(), {450 * out, 2000 * out, -2450 * out});
        EXPECT_EQ(box(), before) << "it waits at the edge for the mouse";
        drag(box().center(), {500 * out, 2000 * out, -3000 * out}); // the last is out at the other side
        EXPECT_TRUE(view.contains(box())) << out.x() << ", " << out.y();
        // A second drag pushes on against the edge the label already touches. Had that push been
        // stored, the following 20 pixels back would first be used up by it and the label would
        // not move.
        drag(box().center(), {900 * out});
        drag(box().center(), {30 * out});
        const QRect held = box();
        EXPECT_TRUE(view.contains(held)) << out.x() << ", " << out.y();
        drag(held.center(), {-20 * out});
        EXPECT_EQ(box(), held.translated(-20 * out));
    }

    label.LabelPos = CanvasToImage({400, 695}, Area); // as an older version left it
    const QRect held = box();
    drag({held.center().x(), held.top()}, {{0, 100}});
    EXPECT_LT(box().height(), held.height());
    EXPECT_TRUE(view.contains(box()));
}

// On a sheet that shows the view three times as large.
TEST_F(LinesAndLabels, APrintedLineNearAnEdgeKeepsItsWholeValue)
{
    const QRect place(100, 50, 3 * 400, 3 * 300);
    const auto print = [&](QPointF from, QPointF to) {
        Tools().Clear();
        DrawByDrags(ThxMeasuringLine::ID, {CanvasToImage(ToPoint(from.toPoint()), Area),
                                           CanvasToImage(ToPoint(to.toPoint()), Area)});
        QImage sheet(1400, 1000, QImage::Format_RGB32);
        sheet.fill(Qt::black);
        QPainter canvas(&sheet);
        canvas.translate(place.topLeft());
        canvas.setClipRect(QRect({}, place.size()));
        canvas.setFont(FontByCellHeight({}, 40));
        canvas.setPen(QPen(Qt::black, 6));
        Tools().Print(canvas, Scale(), Area, {0, 0, 3, 3, true});
        canvas.end();
        return sheet;
    };
    // The size to compare with, from a line well clear of the edges. All lines below are also 100
    // canvas pixels long and show the same value, so a smaller box means a cut one. The check that
    // follows keeps empty boxes from matching each other.
    const QSize whole = LabelBoxIn(print({100, 150}, {200, 150})).size();
    ASSERT_GT(whole.width(), 50);
    for (const auto &[from, to] : {std::pair{QPointF(3, 150), QPointF(103, 150)},
                                   {{397, 150}, {297, 150}},
                                   {{380, 150}, {280, 150}},
                                   {{100, 3}, {200, 3}},
                                   {{100, 297}, {200, 297}},
                                   {{397, 297}, {397, 197}}})
        EXPECT_EQ(LabelBoxIn(print(from, to)).size(), whole) << from.x() << ", " << from.y();
    EXPECT_TRUE(LabelBoxIn(print({-300, 150}, {-200, 150})).isEmpty()) << "it leaves with its line";

    const QImage sheet = print({100, 150}, {200, 150});
    // Counts the red pixels in one column of the sheet, 80 of the line's 100 pixels along and away
    // from the label at its start. For a level line that is its thickness.
    int width = 0;
    for (int y = 0; y < sheet.height(); ++y)
        width += sheet.pixelColor(place.x() + 3 * 180, y) == Qt::red;
    EXPECT_EQ(width, 6) << "the pen is the caller's";
}

TEST_F(LinesAndLabels, APrintedMarkLeavesTheValueLegible)
{
    DrawByDrags(ThxMeasuringArrow::ID, {{50, 60}, {120, 100}});
    Edited.Edited("8888", true);
    const QRect label = LabelBox();
    const TPointF grip = CanvasToImage(ToPoint(label.center()), Area);
    Drag(grip, {120, 100}); // over the mark at the arrow's end
    QImage sheet(900, 700, QImage::Format_RGB32);
    sheet.fill(Qt::black);
    QPainter canvas(&sheet);
    Tools().Print(canvas, Scale(), Area, {0, 0, 1, 1, true});
    canvas.end();
    const QRect box = LabelBoxIn(sheet);
    // Without the arrow's end inside the box, finding no yellow there would prove nothing.
    ASSERT_TRUE(box.contains(ToQPoint(Canvas({120, 100}))));
    for (int y = box.top(); y <= box.bottom(); ++y)
        for (int x = box.left(); x <= box.right(); ++x)
            ASSERT_NE(sheet.pixelColor(x, y), Qt::yellow) << x << ", " << y;
}

TEST_F(LinesAndLabels, ADraggedLabelStaysAndAResizedOneKeepsItsOtherEdge)
{
    DrawByDrags(ThxMeasuringLine::ID, {{200, 100}, {280, 180}});
    const auto imagePoint = [&](QPoint p) { return CanvasToImage(ToPoint(p), Area); };
    const QRect first = LabelBox();
    EXPECT_LT(first.bottom(), Canvas({200, 100}).Y) << "beside the line's start, away from the line";
    EXPECT_LT(first.right(), Canvas({200, 100}).X);

    const TPointF center = imagePoint(first.center());
    EXPECT_EQ(Drag(center, {center.X + 50, center.Y}), murToolChanged);
    const QRect moved = LabelBox();
    EXPECT_EQ(moved, first.translated(100, 0));
    Drag({280, 180}, {280, 90}); // the end of the line
    // The line has a new length and the text may have a new width, so just the corner is compared.
    EXPECT_EQ(LabelBox().topLeft(), moved.topLeft());

    const TPointF top = imagePoint({moved.center().x(), moved.top()});
    Drag(top, {top.X, top.Y - 20});
    const QRect larger = LabelBox();
    EXPECT_NEAR(larger.bottom(), moved.bottom(), 4);
    EXPECT_GT(larger.height(), moved.height() + 20);
    Drag(imagePoint({larger.center().x(), larger.top()}), {top.X, 290});
    EXPECT_GE(LabelBox().height(), 5) << "can still be grabbed";
}

TEST_F(LinesAndLabels, AClickOnAToolDoesNotMoveIt)
{
    TPointsTool &line = DrawByDrags(ThxMeasuringLine::ID, {{100, 100}, {200, 100}});
    // One image pixel each way is still a click. Once a drag counts, the whole way counts: 2, 10
    // moves the start by exactly 2, 10.
    EXPECT_EQ(Drag({150, 100}, {151, 101}), murToolNotChanged);
    EXPECT_EQ(line.Points()[0], (TPointF{100, 100}));
    EXPECT_EQ(Drag({150, 100}, {152, 110}), murToolChanged);
    EXPECT_EQ(line.Points()[0], (TPointF{102, 110}));
}

TEST_F(LinesAndLabels, ATextLabelStaysOnlyWithAText)
{
    for (const auto &[text, accepted, result] : {std::tuple{"Тень", true, murNewToolEndProcMSReset},
                                                 {"", true, murNewToolRemove},
                                                 {"Тень", false, murNewToolRemove}}) {
        Press({50, 60}, Qt::LeftButton, ThxMeasuringLabel::ID);
        // Releasing the button opens the editor and leaves the tool unfinished; the answer to the
        // editor decides whether it stays. An accepted empty text and a refused one both remove
        // it.
        EXPECT_EQ(Release({50, 60}), murNewToolInProcessing);
        EXPECT_EQ(Edited.Pos, Canvas({50, 60}));
        TMemoryStream stream;
        Tools().SaveToStream(stream);
        EXPECT_EQ(stream.Size(), 4) << "an unfinished tool is not stored";
        EXPECT_EQ(Edited.Edited(text, accepted), result);
        Tools().Clear();
    }
}

TEST_F(LinesAndLabels, AnArrowKeepsItsLinesOfText)
{
    DrawByDrags(ThxMeasuringArrow::ID, {{50, 60}, {90, 100}});
    EXPECT_EQ(Edited.Edited("аб\nв", true), murToolChanged);
    TMemoryStream stream;
    Tools().SaveToStream(stream);
    const std::vector<std::uint8_t> text{2, 0, 0, 0, 2, 0, 0, 0, 0x30, 4, 0x31, 4, 1, 0, 0, 0, 0x32, 4};
    // The text closes the record with its last 18 of 58 bytes.
    ASSERT_EQ(stream.Size(), 6 + 34 + 18);
    EXPECT_TRUE(std::ranges::equal(text, std::span(stream.Bytes()).last(18)));

    Tools().Clear();
    stream.SetPosition(0);
    Tools().LoadFromStream(stream);
    EXPECT_EQ(Text(LastTool()), "аб|в");
    ASSERT_TRUE(LastTool().DblClick(*this, Area));
    EXPECT_EQ(Edited.Text, "аб\nв");
    EXPECT_EQ(Edited.Edited("г", false), murToolChanged) << "what was typed stays";

    // The same refused edit ends differently here: the arrow loaded above already had a text and
    // reports a change, while a new one stays, but with nothing written on it.
    DrawByDrags(ThxMeasuringArrow::ID, {{50, 60}, {90, 100}});
    EXPECT_EQ(Edited.Edited("г", false), murToolNotChanged);
    EXPECT_EQ(Text(LastTool()), "") << "a new arrow ends without text";
}
