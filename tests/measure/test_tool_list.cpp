/*
 * Checks how the list of measuring tools creates, finds, draws, saves and loads its tools. A stub
 * view and a stub tool count the calls they get, so the tests can see which tool the list passed a
 * press, a double click or a drawing to. A left press creates a tool, which stays captured until
 * its MouseUp, and the list leaves it out of its own drawing for that time. Records hold a count,
 * then an ID and the tool's own data for each tool, and the table of classes tells which IDs can
 * be made again.
 */
#include "image_model/image/isobr.h"
#include "measure/measuring_tools/measuring_tool_list.h"
#include "measure/measuring_tools/program_marks.h"
#include "platform/files/data_stream.h"

#include <QImage>
#include <QPainter>

#include <gtest/gtest.h>

namespace {

// Puts the image's origin at canvas (10, 20) and doubles it: canvas = origin + 2 * image point.
constexpr TImageViewArea Area{{10, 20}, 2};

// Answers the tools with fixed values and counts how often the cursor is set.
class TView : public IhxMeasuringOwner {
public:
    QString GetMeasuringFontName() override { return {}; }
    int MeasuringFontSize() override { return 12; }
    void RepaintImage() override {}
    void SetMeasuringCursor(const QCursor &) override { ++CursorsReset; }
    void EditText(ThxCustomMeasuringTool &, TMeasuringText) override {}
    bool ShowAddParams(ThxCustomMeasuringTool &) override { return false; }
    int CursorsReset = 0;
};

// A square of 10 canvas pixels where the user clicked.
class TSquare : public ThxCustomMeasuringTool {
public:
    static constexpr std::uint16_t ID = 2;
    TSquare() = default;
    // Sets the corner used for hit tests directly, so that a test can place a tool without drawing
    // it.
    TSquare(TPoint pos, bool doubleClicks = false) : FHandlesDoubleClicks(doubleClicks)
    {
        FSaveMousePos = pos;
    }
    std::uint16_t ToolID() const override { return ID; }
    void StartDrawing(TPointF startPoint, TPoint mousePos) override
    {
        ThxCustomMeasuringTool::StartDrawing(startPoint, mousePos);
        Start = startPoint;
    }
    void Draw(QPainter &, const TMeasuringScale &, const TImageViewArea &) override { ++Drawn; }
    void MouseDown(IhxMeasuringOwner &, const TMeasuringMouse &, const TImageViewArea &) override
    {
        ++Pressed;
    }
    bool DblClick(IhxMeasuringOwner &, const TImageViewArea &) override { return FHandlesDoubleClicks; }
    bool PointInTool(TPoint p, const TImageViewArea &) const override
    {
        // Works in canvas pixels around the mouse position and ignores the view area, unlike
        // Start, which holds an image point.
        return TRect{FSaveMousePos.X, FSaveMousePos.Y, FSaveMousePos.X + 10, FSaveMousePos.Y + 10}.Contains(
            p);
    }
    void LoadFromStream(TByteStream &stream) override { stream.ReadExactly(&Start, sizeof Start); }
    void SaveToStream(TByteStream &stream) const override { stream.Write(&Start, sizeof Start); }

    TPointF Start;
    int Drawn = 0, Pressed = 0;

private:
    bool FHandlesDoubleClicks = false;
};

// The last field decides whether the user can begin such a tool with the mouse. A press for
// TCircle yields nothing, but a record with its ID still loads.
constexpr TMeasuringToolClass Classes[] = {
    {TSquare::ID, []() -> std::unique_ptr<ThxCustomMeasuringTool> { return std::make_unique<TSquare>(); },
     true},
    {TCircle::ID, []() -> std::unique_ptr<ThxCustomMeasuringTool> { return std::make_unique<TCircle>(); },
     false},
};

TMeasuringMouse Press(Qt::MouseButton button, TPoint pos, Qt::MouseButtons others = {},
                      Qt::KeyboardModifiers modifiers = {})
{
    // The set of held buttons includes the one just pressed, as in Qt's own mouse events.
    return {pos, button, others | button, modifiers};
}

class MeasuringTools : public testing::Test {
protected:
    // The list is built on the image, so Image has to be declared before List.
    TIsobr Image;
    ThxMeasuringToolList List{Image, Classes};
    TView View;
};

} // namespace

TEST_F(MeasuringTools, LeftButtonAloneBeginsANewTool)
{
    // One condition fails in each case: Ctrl is held, a second button is down, the wrong button is
    // pressed, the class is not for the mouse, or no tool is chosen.
    for (const auto &[mouse, toolID] :
         {std::pair{Press(Qt::LeftButton, {}, {}, Qt::ControlModifier), TSquare::ID},
          {Press(Qt::LeftButton, {}, Qt::RightButton), TSquare::ID},
          {Press(Qt::MiddleButton, {}), TSquare::ID},
          {Press(Qt::LeftButton, {}), TCircle::ID},
          {Press(Qt::LeftButton, {}), std::uint16_t{0}}})
        EXPECT_EQ(List.MouseCaptured(View, mouse, toolID, Area), nullptr);
    EXPECT_EQ(List.Count(), 0);

    auto *tool = dynamic_cast<TSquare *>(List.MouseCaptured(View, Press(Qt::LeftButton, {30, 60}), 2, Area));
    ASSERT_NE(tool, nullptr);
    // The press at (30, 60) is image point ((30 - 10) / 2, (60 - 20) / 2).
    EXPECT_EQ(tool->Start, (TPointF{10, 20}));
    EXPECT_EQ(tool->Owner(), &List);
    // The press that creates a tool goes to StartDrawing and is not repeated as MouseDown.
    EXPECT_EQ(tool->Pressed, 0);

    QImage picture(8, 8, QImage::Format_RGB32);
    QPainter canvas(&picture);
    List.Draw(canvas, {}, Area);
    EXPECT_EQ(tool->Drawn, 0) << "the view draws the captured tool";
    // Starts with a different value, so the check below proves that MouseUp writes its result.
    TMouseUpResult result = murNewToolRemove;
    tool->MouseUp(View, {}, Area, result);
    EXPECT_EQ(result, murToolNotChanged);
    List.Draw(canvas, {}, Area);
    EXPECT_EQ(tool->Drawn, 1);
}

TEST_F(MeasuringTools, MouseReachesTheFirstToolUnderItThatTakesIt)
{
    auto &first = static_cast<TSquare &>(List.Add(std::make_unique<TSquare>(TPoint{0, 0})));
    List.Add(std::make_unique<TSquare>(TPoint{5, 5}, true));
    // (7, 7) lies in both squares, 0 to 10 and 5 to 15, and the one added first gets the press.
    EXPECT_EQ(List.MouseCaptured(View, Press(Qt::RightButton, {7, 7}), TSquare::ID, Area), &first);
    EXPECT_EQ(first.Pressed, 1);
    EXPECT_TRUE(first.MouseCaptured);
    EXPECT_EQ(List.MouseCaptured(View, Press(Qt::RightButton, {40, 7}), 0, Area), nullptr);

    // A tool that returns false passes the double click on to the next one under the mouse. At (2,
    // 2) there is only the first, so nobody handles it.
    EXPECT_TRUE(List.DblClick(View, {7, 7}, Area)) << "the first one does not handle it";
    EXPECT_FALSE(List.DblClick(View, {2, 2}, Area));
    List.MouseMoveUnCaptured(View, {}, Area);
    EXPECT_EQ(View.CursorsReset, 1);
}

TEST_F(MeasuringTools, RecordHoldsIDsAndEachToolsData)
{
    List.Add(std::make_unique<TCircle>(TPointF{5, 5}, 3));
    static_cast<TSquare &>(List.Add(std::make_unique<TSquare>())).Start = {1.5f, -2};
    TMemoryStream stream;
    List.SaveToStream(stream);
    // The count 2 in four bytes, ID 9 without data, then ID 2 with the floats 1.5 and -2, all with
    // the low byte first. The circle's place is not stored, so only its kind comes back.
    const std::vector<std::uint8_t> expected{2, 0, 0, 0, 9, 0, 2, 0, 0, 0, 0xC0, 0x3F, 0, 0, 0, 0xC0};
    EXPECT_EQ(stream.Bytes(), expected);

    ThxMeasuringToolList copy(Image, Classes);
    stream.SetPosition(0);
    copy.LoadFromStream(stream);
    ASSERT_EQ(copy.Count(), 2);
    EXPECT_EQ(copy.GetItem(0).ToolID(), TCircle::ID);
    EXPECT_EQ(static_cast<TSquare &>(copy.GetItem(1)).Start, (TPointF{1.5f, -2}));

    // Takes a list of IDs, here of length one, and removes the tools that have them.
    copy.DeleteTools({&TCircle::ID, 1});
    ASSERT_EQ(copy.Count(), 1);
    EXPECT_EQ(copy.GetItem(0).ToolID(), TSquare::ID);
}

// What lies behind the tools in a record would be read from the wrong place.
TEST_F(MeasuringTools, DamagedRecordRaises)
{
    // In turn: an ID that is not in the table, a huge count with data for one tool and half an ID,
    // and a count cut in the middle. The second must stop at the end of the data.
    for (const std::vector<std::uint8_t> &bytes :
         {std::vector<std::uint8_t>{1, 0, 0, 0, 21, 0}, {0xFF, 0xFF, 0xFF, 0x7F, 9, 0, 9}, {1, 0}}) {
        TMemoryStream stream(bytes);
        EXPECT_THROW(List.LoadFromStream(stream), std::runtime_error);
    }
}

TEST_F(MeasuringTools, LengthsHaveTheImagesUnit)
{
    ThxCustomMeasuringTool &tool = List.Add(std::make_unique<TSquare>());
    EXPECT_EQ(tool.MeasureUnitCaption(), "pix");
    // One scale is enough to switch from pixels to millimetres.
    Image.SetScaleY(0.2);
    EXPECT_EQ(tool.MeasureUnitCaption(), "мм");
}

TEST_F(MeasuringTools, MarksAreDrawnWhereTheImageIs)
{
    QImage picture(60, 60, QImage::Format_RGB32);
    picture.fill(Qt::black);
    QPainter canvas(&picture);
    TCircle circle({10, 10}, 5); // on the canvas: around (30, 40), radius 10
    circle.Draw(canvas, {}, Area);
    const QRgb lime = qRgb(0, 255, 0);
    EXPECT_EQ(picture.pixel(20, 40), lime);
    EXPECT_EQ(picture.pixel(30, 30), lime);
    EXPECT_EQ(picture.pixel(30, 40), qRgb(0, 0, 0));
    // One pixel outside the radius stays black, as does the centre: the circle is a thin outline
    // and not a disc.
    EXPECT_EQ(picture.pixel(19, 40), qRgb(0, 0, 0));
    TProfile profile({{0, 0}, {20, 0}, {20, 15}});
    profile.Draw(canvas, {}, Area);
    EXPECT_EQ(picture.pixel(25, 20), lime);
    // The corners lie at (10, 20), (50, 20) and (50, 50) on the canvas, and (30, 35) is the middle
    // of the side from the last one back to the first.
    EXPECT_EQ(picture.pixel(30, 35), lime) << "closed back to the first point";
}
