/*
 * Draws measuring tools by simulated drags or clicks and compares the text they show with values
 * worked out from their points. Two tables hold the cases, one for square pixels and one for
 * pixels of 0.5 by 1 mm, where angles and lengths must be those in the patient and not those among
 * pixels. The fixture's hand draws on an image and keeps the result of the last mouse action in
 * Last; finished tools gather in Tools() in the order of drawing, so a tool's index is also its
 * row in the table. Other tests turn and mirror the tools, drag them and click too soon.
 */
#include "measure/tool_hand.h"

#include "measure/angles/angles.h"
#include "measure/angles/ferguson_angle.h"
#include "measure/angles/hip_angles.h"
#include "measure/indices/indices.h"
#include "measure/indices/vertebra_offset.h"

#include <QLocale>

namespace {

struct TMadeTool {
    std::uint16_t ID;
    std::vector<TPointF> Points;
    QString Text; // with "." before the decimals
    bool ByClicks = false;
    // What the last release of the mouse has to return; the Ferguson angle ends differently from
    // the others.
    TMouseUpResult End = murNewToolEndProcMSReset;
};

const std::vector<TPointF> ThreeSquares = {{50, 50},  {70, 50},   {70, 70},   {50, 70},   // centre 60, 60
                                           {50, 90},  {70, 90},   {70, 110},  {50, 110},  // 60, 100
                                           {90, 130}, {110, 130}, {110, 150}, {90, 150}}; // 100, 140

// Tests below pick rows by number, so new rows belong at the end. Swapping the ends of the second
// line turns 45° into 135° for TDoubleAngle and TChaklinAngle, while TCobAngle stays at 45°.
// Indices whose reference line has no length are reported as undefined. TCardioToracIndex adds the
// distances from the midline, (20 + 40) / 120 = 0.5. TMetaCarpIndex divides sums, 4 * 60 / (10 +
// 10 + 10 + 20) = 4.8; the mean of the four ratios would be 5.25.
const TMadeTool MadeTools[] = {
    {TSimpleAngle::ID, {{50, 50}, {60, 50}, {60, 60}}, "90.0°"},
    {TDoubleAngle::ID, {{50, 50}, {60, 50}, {70, 50}, {80, 60}}, "45.0°"},
    {TDoubleAngle::ID, {{50, 50}, {60, 50}, {80, 60}, {70, 50}}, "135.0°"},
    {TCobAngle::ID, {{50, 50}, {60, 50}, {80, 60}, {70, 50}}, "45.0°"},
    {TChaklinAngle::ID, {{50, 50}, {60, 50}, {80, 60}, {70, 50}}, "135.0°"},
    {ThxAngle90::ID, {{50, 50}, {90, 50}, {70, 80}}, ""},
    {ThxMeasuringFoot::ID, {{50, 50}, {150, 50}, {100, 100}}, "90°|50pix"},
    {TFergussonAngle::ID, ThreeSquares, "45.0°", true, murNewToolEndProc},
    {TAcetabularAngle::ID, {{100, 100}, {80, 80}, {200, 100}, {230, 100}}, "45°", true},
    {TSharpAngle::ID, {{100, 100}, {100, 80}, {200, 100}, {230, 100}}, "90°", true},
    {TVertebraOffset::ID,
     {{80, 50}, {80, 90}, {60, 70}, {60, 100}, {100, 70}},
     "Спондилолистез III степени",
     true},
    {TVertebraOffset::ID, {{60, 50}, {60, 90}, {60, 70}, {60, 100}, {100, 70}}, "Спондилолистеза нет", true},
    {TVertebraOffset::ID,
     {{60, 50}, {90, 50}, {60, 70}, {60, 100}, {100, 70}},
     "Спондилолистез не определен",
     true},
    {TCardioToracIndex::ID,
     {{100, 50}, {100, 90}, {80, 70}, {140, 80}, {50, 100}, {170, 100}},
     "КТИ=0.5",
     true},
    {TCardioToracIndex::ID,
     {{100, 50}, {100, 50}, {80, 70}, {140, 80}, {50, 100}, {170, 100}},
     "КТИ не определен",
     true},
    {TCardioTimicoToracIndex::ID, {{50, 50}, {80, 90}, {50, 100}, {200, 100}}, "КТТИ=0.33", true},
    {TIndexGishizk::ID, {{50, 50}, {80, 90}, {70, 70}, {70, 70}}, "ИГ не определен", true},
    {TIndexMura::ID, {{50, 50}, {80, 90}, {50, 100}, {150, 100}}, "ИМ=1", true},
    {TIndexSponiloCervical::ID, {{50, 50}, {80, 90}, {50, 100}, {150, 100}}, "ЦК=0.5", true},
    {TBarnettNordenIndex::ID,
     {{50, 50}, {60, 50}, {80, 50}, {95, 50}, {50, 60}, {100, 60}},
     "Индекс Барнетт-Норден=0.5",
     true},
    {TMetaCarpIndex::ID,
     {{50, 50},
      {50, 110},
      {45, 80},
      {55, 80},
      {90, 50},
      {90, 110},
      {85, 80},
      {95, 80},
      {130, 50},
      {130, 110},
      {125, 80},
      {135, 80},
      {170, 50},
      {170, 110},
      {160, 80},
      {180, 80}},
     "МКИ=4.8",
     true},
};

// On pixels of 0.5 by 1 mm.
const TMadeTool MadeOnTallPixels[] = {
    {TSimpleAngle::ID, {{60, 50}, {50, 50}, {60, 55}}, "45.0°"},
    {TDoubleAngle::ID, {{50, 50}, {60, 50}, {70, 50}, {80, 55}}, "45.0°"},
    {TCobAngle::ID, {{50, 50}, {60, 50}, {80, 55}, {70, 50}}, "45.0°"},
    {TChaklinAngle::ID, {{50, 50}, {60, 50}, {80, 55}, {70, 50}}, "135.0°"},
    {ThxMeasuringFoot::ID, {{50, 50}, {90, 70}, {50, 70}}, "90°|14мм"},    // 20, 20 and 0, 20 mm from P0
    {TFergussonAngle::ID, ThreeSquares, "26.6°", true, murNewToolEndProc}, // 0, 40, then 20, 40 mm
    {TAcetabularAngle::ID, {{100, 100}, {80, 90}, {200, 100}, {230, 100}}, "45°", true},
    {TSharpAngle::ID, {{100, 100}, {90, 80}, {200, 100}, {230, 100}}, "76°", true},
    {TVertebraOffset::ID,
     {{80, 50}, {80, 90}, {60, 70}, {60, 100}, {100, 70}},
     "Спондилолистез III степени",
     true},
    // A midline at 45 degrees, and everything else across it: twice 14.1 by 56.6 mm.
    {TCardioToracIndex::ID,
     {{100, 50}, {140, 70}, {100, 70}, {140, 50}, {80, 80}, {160, 40}},
     "КТИ=0.5",
     true},
    {TCardioTimicoToracIndex::ID, {{50, 50}, {50, 70}, {50, 100}, {130, 100}}, "КТТИ=0.5", true},
    {TIndexMura::ID, {{50, 50}, {50, 70}, {50, 100}, {130, 100}}, "ИМ=1", true},
    {TBarnettNordenIndex::ID,
     {{50, 50}, {50, 55}, {80, 50}, {80, 55}, {50, 60}, {90, 60}},
     "Индекс Барнетт-Норден=0.5",
     true},
};

class AnglesAndIndices : public MeasuringHand {
protected:
    // The way of drawing matters: a drag sets a line's start at the press and its end at the
    // release, a click sets a single point.
    TPointsTool &DrawTool(const TMadeTool &made)
    {
        return made.ByClicks ? DrawByClicks(made.ID, made.Points) : DrawByDrags(made.ID, made.Points);
    }
    // Tools write numbers with the locale's decimal sign; the tables have a point, so the tests
    // pass under any locale.
    QString PlainText(TPointsTool &tool) { return Text(tool).replace(QLocale().decimalPoint(), "."); }
};

} // namespace

TEST_F(AnglesAndIndices, AreDrawnAndShowTheirValues)
{
    for (const TMadeTool &made : MadeTools) {
        SCOPED_TRACE(made.ID);
        TPointsTool &tool = DrawTool(made);
        EXPECT_EQ(Last, made.End);
        EXPECT_EQ(tool.Points(), made.Points);
        EXPECT_EQ(PlainText(tool), made.Text);
    }
    // Row 8 is the acetabular angle, which has a second text for the other hip. That side was
    // drawn level with the line between the hips, hence 0°.
    const TPointsTool &hips = dynamic_cast<TPointsTool &>(Tools().GetItem(8));
    EXPECT_EQ(Text(const_cast<TPointsTool &>(hips), 1), "0°");
}

TEST_F(AnglesAndIndices, KeepTheirValuesWhenTheImageTurns)
{
    for (const TMadeTool &made : MadeTools)
        DrawTool(made);
    // The steps add up: a turn to the right, one to the left, then both mirrorings. Mirroring
    // reverses the sense of an angle, which must not change its text.
    for (int turn = 0; turn < 4; ++turn) {
        if (turn < 2)
            Tools().Rotate90(turn == 0 ? rtmRight : rtmLeft);
        else
            Tools().MirrorConvert(turn == 2 ? mrX : mrY);
        for (int i = 0; i < Tools().Count(); ++i) {
            auto &tool = dynamic_cast<TPointsTool &>(Tools().GetItem(i));
            EXPECT_EQ(PlainText(tool), MadeTools[i].Text);
            // Shows that the turn has really reached the tool; unchanged points would give the
            // right text as well.
            EXPECT_NE(tool.Points(), MadeTools[i].Points);
        }
    }
}

TEST_F(AnglesAndIndices, AreThoseInThePatient)
{
    // The scales are set before drawing, as the expected texts are in millimetres.
    Image.SetScaleX(0.5);
    Image.SetScaleY(1);
    for (const TMadeTool &made : MadeOnTallPixels)
        EXPECT_EQ(PlainText(DrawTool(made)), made.Text) << made.ID;
    // The whole image turns here, so its two scales have to change places along with the points.
    // With the old scales the Ferguson angle would read 63.4° in place of 26.6°.
    Image.Rotate90(rtmRight);
    for (int i = 0; i < Tools().Count(); ++i)
        EXPECT_EQ(PlainText(dynamic_cast<TPointsTool &>(Tools().GetItem(i))), MadeOnTallPixels[i].Text);
}

TEST_F(AnglesAndIndices, PerpendicularsAreDrawnAsTheyAreInThePatient)
{
    Image.SetScaleX(0.5);
    Image.SetScaleY(1);
    // The base falls by 45 degrees; the foot is at 70, 60.
    const TPointsTool &right = DrawByDrags(ThxAngle90::ID, {{50, 50}, {90, 70}, {50, 70}});
    // Halfway from the third point, 50, 70, to the foot.
    EXPECT_TRUE(right.PointInTool(Canvas({60, 65}), Area));
    // Reckoned in pixels, the foot would be at 58, 54, and 54, 62 is halfway to it.
    EXPECT_FALSE(right.PointInTool(Canvas({54, 62}), Area)); // on the way to a foot among pixels
    // The first tool has a point at 50, 70, just where the drag below begins.
    Tools().Clear();

    // From 70, 60 across to 30, 80.
    const TPointsTool &cobb = DrawByDrags(TCobAngle::ID, {{50, 50}, {90, 70}, {50, 90}, {90, 110}});
    // 50, 70 is the middle of the perpendicular from 70, 60 to 30, 80. Taking hold of it there
    // moves all four points by 10, 10.
    EXPECT_EQ(Drag({50, 70}, {60, 80}), murToolChanged);
    EXPECT_EQ(cobb.Points(), (std::vector<TPointF>{{60, 60}, {100, 80}, {60, 100}, {100, 120}}));
}

TEST_F(AnglesAndIndices, CobbsConstructionMovesByItsCentre)
{
    TPointsTool &tool = DrawByDrags(TCobAngle::ID, {{50, 50}, {90, 50}, {50, 110}, {90, 110}});
    // The lines have their middles at 70, 50 and 70, 110, so the centre is at 70, 80. The drag
    // moves all points by 10, 20.
    EXPECT_EQ(Drag({70, 80}, {80, 100}), murToolChanged); // the middle between both lines
    EXPECT_EQ(tool.Points(), (std::vector<TPointF>{{60, 70}, {100, 70}, {60, 130}, {100, 130}}));
}

TEST_F(AnglesAndIndices, AClickWithoutADragEndsNoLine)
{
    // These rows are drawn by drags elsewhere. With single clicks for the same points they must
    // end with the same result, points and text.
    for (const TMadeTool &made : {MadeTools[0], MadeTools[1], MadeTools[3], MadeTools[5], MadeTools[6]}) {
        TPointsTool &tool = DrawByClicks(made.ID, made.Points);
        EXPECT_EQ(Last, made.End) << made.ID;
        EXPECT_EQ(tool.Points(), made.Points);
        EXPECT_EQ(PlainText(tool), made.Text);
    }
}

TEST_F(AnglesAndIndices, ASecondClickAtOncePlacesNoHipPoint)
{
    DrawByClicks(TAcetabularAngle::ID, {{100, 100}});
    // One pixel from the first point is too near to count as a second one, so the release gives
    // the unfinished tool up and none remains.
    Press({101, 100});
    EXPECT_EQ(Release({101, 100}), murNewToolRemove);
    EXPECT_EQ(Tools().Count(), 0);
}
