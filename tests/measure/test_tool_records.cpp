/*
 * Checks the binary form of the measuring tools against records put together by hand, field by
 * field. A record starts with the count of tools and a tool's ID, and the fields that follow
 * depend on the ID. The tests load such bytes through the tool list, save them again and compare,
 * and they feed it shortened or impossible records, which must raise std::runtime_error and leave
 * the list as it was.
 */
#include "measure/tool_hand.h"

#include "measure/areas/outlined_areas.h"

#include <bit>
#include <cmath>

namespace {

// The fields of a record as they lie in files.
class TRecord {
public:
    // Writes a count of one tool in four bytes and its ID in two, so the caller adds just the
    // tool's own fields.
    explicit TRecord(std::uint16_t toolID) { Add(std::int32_t{1}).Add(toolID); }
    template <class T>
    TRecord &Add(T value)
    {
        // Fields are added one by one, so no padding between them gets into the record.
        const auto bytes = std::bit_cast<std::array<std::uint8_t, sizeof(T)>>(value);
        Bytes.insert(Bytes.end(), bytes.begin(), bytes.end());
        return *this;
    }
    TRecord &Byte(int value) { return Add(static_cast<std::uint8_t>(value)); }
    TRecord &Points(std::initializer_list<TPointF> points)
    {
        for (const TPointF p : points)
            Add(p.X).Add(p.Y);
        return *this;
    }
    std::vector<std::uint8_t> Bytes;
};

class ToolRecords : public MeasuringHand {
protected:
    void Load(const std::vector<std::uint8_t> &bytes)
    {
        TMemoryStream stream(bytes);
        Tools().LoadFromStream(stream);
        // Each byte must be used up: a reader that stops early would make the next tool start at
        // the wrong place.
        EXPECT_EQ(stream.Position(), stream.Size());
    }
    std::vector<std::uint8_t> Save()
    {
        TMemoryStream stream;
        Tools().SaveToStream(stream);
        return stream.Bytes();
    }
};

} // namespace

// Sizes behind the list's count and the tool's ID, for tools without points or text of their own.
TEST_F(ToolRecords, EveryToolKeepsItsLengthAndComesBack)
{
    const std::pair<int, int> sizes[] = {
        {1, 17},   {2, 34},  {3, 50},  {4, 38},   {6, 50},  {7, 39},  {8, 62},  {9, 0},   {10, 0},  {11, 54},
        {12, 61},  {13, 45}, {14, 45}, {15, 141}, {16, 61}, {17, 45}, {18, 45}, {20, 42}, {22, 50}, {23, 50},
        {24, 141}, {25, 42}, {32, 62}, {33, 34},  {34, 22}, {36, 34}, {37, 22}, {38, 29}};
    for (const auto &[toolID, size] : sizes) {
        SCOPED_TRACE(toolID);
        TRecord record(static_cast<std::uint16_t>(toolID));
        record.Bytes.resize(record.Bytes.size() + size);
        // Tries every shorter length, from no bytes to one missing, so each field must notice the
        // end of the data.
        for (std::size_t cut = 0; cut < record.Bytes.size(); ++cut) {
            TMemoryStream stream(
                {record.Bytes.begin(), record.Bytes.begin() + static_cast<std::ptrdiff_t>(cut)});
            EXPECT_THROW(Tools().LoadFromStream(stream), std::runtime_error);
        }
        ASSERT_EQ(Tools().Count(), 0) << "nothing half-read stays";
        Load(record.Bytes);
        // Only the length is compared, as the fields are all zero here. Painting afterwards makes
        // sure that a tool with such values can be drawn.
        EXPECT_EQ(Save().size(), record.Bytes.size());
        Paint();
        Tools().Clear();
    }
}

TEST_F(ToolRecords, OldToolsAreReadAsTheyWereWritten)
{
    Load(TRecord(5)
             .Points({{12, 8}})
             .Add(1.5f)
             .Byte(1)
             .Byte(1)
             .Add(std::int32_t{4})
             .Points({{0, 0}, {10, 0}, {10, 10}, {0, 10}})
             .Add(std::int32_t{1})
             .Bytes);
    EXPECT_EQ(LastTool<TCustomArea>().PixelCount(), 100);
    // ID 5 is saved as 37, with the point count moved to the front. Without outline points this
    // makes 4 + 8 + 4 + 1 + 4 + 1 = 22 bytes, the size listed for 37 above.
    EXPECT_EQ(Save(), TRecord(37)
                          .Add(std::int32_t{4})
                          .Points({{12, 8}})
                          .Add(1.5f)
                          .Byte(1)
                          .Points({{0, 0}, {10, 0}, {10, 10}, {0, 10}})
                          .Add(std::int32_t{1})
                          .Byte(0)
                          .Bytes);
    Tools().Clear();

    const auto foot = TRecord(7)
                          .Points({{50, 100}, {100, 50}, {150, 100}, {110, 40}})
                          .Add(1.0f)
                          .Byte(1)
                          .Byte(1)
                          .Byte(1)
                          .Bytes;
    Load(foot);
    // The second point, (100, 50), is the vertex. Its arms to (50, 100) and (150, 100) form a
    // right angle, and it lies 50 pixels from the line between them.
    EXPECT_EQ(Text(LastTool()), "50pix|90°");
    EXPECT_EQ(Save(), foot);
}

TEST_F(ToolRecords, ValuesThatNoToolHasAreRefused)
{
    const auto line = [](float x, int corner) {
        return TRecord(2)
            .Points({{1, 1}})
            .Add(1.0f)
            .Byte(corner)
            .Points({{x, 1}, {5, 5}})
            .Add(std::int32_t{0})
            .Byte(0)
            .Bytes;
    };
    // Corner 3 is still accepted and 4 is not. The other two lines are refused for coordinates
    // that are no number or far too large.
    Load(line(1, 3));
    EXPECT_THROW(Load(line(1, 4)), std::runtime_error);
    EXPECT_THROW(Load(line(NAN, 3)), std::runtime_error);
    EXPECT_THROW(Load(line(1e30f, 3)), std::runtime_error);
    // The largest 32-bit number stands before a mere 24 bytes. It must end in this very exception
    // type: a failed allocation would throw another one and fail the check.
    EXPECT_THROW(Load(TRecord(34).Add(std::int32_t{0x7FFFFFFF}).Add(0.0).Add(0.0).Add(0.0).Bytes),
                 std::runtime_error);
    // The one valid line is left: a failed load neither adds tools nor removes those already
    // there.
    EXPECT_EQ(Tools().Count(), 1);
}
