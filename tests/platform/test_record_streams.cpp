/*
 * Fixes the byte layout of stored strings and the limits of the streams that carry them. Written
 * collects what a writer puts out, so it can be compared with literal bytes and then read back.
 * Lengths that do not fit the data must end in a read error. The last test covers the binary
 * search, whose index is useful also when nothing is found.
 */
#include "platform/binary_search.h"
#include "platform/files/data_stream.h"
#include "platform/text/string_fields.h"

#include "support/errors.h"

#include <gtest/gtest.h>

namespace {

std::string Written(const std::function<void(TByteStream &)> &write)
{
    TStringStreamKIV stream;
    write(stream);
    return stream.DataString();
}

} // namespace

TEST(StringFields, HaveTheStoredLayoutAndReadBack)
{
    using namespace std::string_literals;
    const QString name = QStringLiteral("Эхо");
    const std::string ansi = Written([&](TByteStream &s) { StreamWriteStrAnsi(s, name); });
    const std::string unicode = Written([&](TByteStream &s) { StreamWriteUnicodeStr(s, name); });
    const std::string raw = Written([&](TByteStream &s) { StreamWriteAnsiStr(s, "a\0b"s); });
    // Each string starts with its length in four bytes, lowest first. This one has a byte per
    // letter, the next counts 16-bit units: also 3, but with six bytes behind it.
    EXPECT_EQ(ansi, "\3\0\0\0\xDD\xF5\xEE"s);
    EXPECT_EQ(unicode, "\3\0\0\0\x2D\4\x45\4\x3E\4"s);
    EXPECT_EQ(raw, "\3\0\0\0a\0b"s);

    // The three fields lie end to end, so each read must stop exactly where the next begins.
    TStringStreamKIV record(ansi + unicode + raw);
    EXPECT_EQ(StreamReadStrAnsi(record), name);
    EXPECT_EQ(StreamReadUnicodeStr(record), name);
    EXPECT_EQ(StreamReadAnsiStr(record), "a\0b"s);
    EXPECT_EQ(record.BytesLeft(), 0);
}

TEST(StringFields, RefuseALengthThatTheStreamDoesNotHold)
{
    // After the four bytes of length six are left, so 7 is just one too many. The two large
    // values, doubled for 16-bit units, no longer fit in a signed 32-bit number.
    for (const std::uint32_t length : {0x7FFFFFFFu, 0x40000001u, 7u}) {
        std::uint8_t bytes[10] = {};
        std::memcpy(bytes, &length, 4);
        const auto error = [&](auto read) {
            // A fresh stream for each reader, so one failure does not change where the next
            // begins.
            TDataReadStream stream(bytes, sizeof bytes);
            return ErrorOf([&] { read(stream); });
        };
        EXPECT_EQ(error(StreamReadStrAnsi), "Stream read error");
        EXPECT_EQ(error(StreamReadAnsiStr), "Stream read error");
        EXPECT_EQ(error(StreamReadUnicodeStr), "Stream read error");
    }
}

TEST(StringFields, ANegativeLengthIsTheEmptyText)
{
    // The length is -1. Only its four bytes are consumed, and the x after them stays unread.
    const std::uint8_t bytes[] = {0xFF, 0xFF, 0xFF, 0xFF, 'x'};
    TDataReadStream stream(bytes, sizeof bytes);
    EXPECT_EQ(StreamReadUnicodeStr(stream), QString());
    EXPECT_EQ(stream.Position(), 4);
}

TEST(DataReadStream, SeeksInsideItsBlockAndCannotBeWritten)
{
    const std::vector<std::uint8_t> block(100);
    TDataReadStream stream(block.data(), block.size());
    // The cases build on each other: 200 stops at the end, 100, from where -30 gives 70. From
    // there INT64_MAX would overflow if simply added. An offset from the end counts backwards, so
    // 10 gives 90.
    const struct {
        std::int64_t Offset;
        TSeekOrigin Origin;
        std::int64_t Expected;
    } cases[] = {{10, TSeekOrigin::End, 90},
                 {-5, TSeekOrigin::End, 100},
                 {200, TSeekOrigin::Beginning, 100},
                 {-30, TSeekOrigin::Current, 70},
                 {INT64_MAX, TSeekOrigin::Current, 100},
                 {-1, TSeekOrigin::Beginning, 0}};
    for (const auto &c : cases)
        EXPECT_EQ(stream.Seek(c.Offset, c.Origin), c.Expected) << c.Offset;
    EXPECT_EQ(ErrorOf([&] { stream.Write("x", 1); }), "Поток TDataReadStream не может быть редактируемым.");
    EXPECT_EQ(ErrorOf([&] { stream.SetSize(0); }), "Поток TDataReadStream не может быть редактируемым.");
}

TEST(StringStream, GrowsInStepsAndHandsOutExactlyItsData)
{
    TStringStreamKIV stream;
    stream.Write("x", 1);
    // One byte takes a whole step of 8192. DataString then cuts the capacity down to the data.
    EXPECT_EQ(stream.Capacity(), 8192);
    EXPECT_EQ(stream.DataString(), "x");
    EXPECT_EQ(stream.Capacity(), 1);

    stream.SetCapacity(512000);
    // 512000 is 62.5 steps, rounded up to 63.
    EXPECT_EQ(stream.Capacity(), 516096);
    EXPECT_EQ(stream.Size(), 1);
    // Equal to the size, so it is taken exactly and not rounded up to a step.
    stream.SetCapacity(1);
    EXPECT_EQ(stream.Capacity(), 1);
}

TEST(StringStream, ResizingMovesThePositionAndShowsNoOldBytes)
{
    TStringStreamKIV stream;
    stream.Write("secret", 6);
    stream.SetSize(2);
    // The position was 6 and may not stay beyond the new end.
    EXPECT_EQ(stream.Position(), 2);
    stream.SetSize(6);
    // The four bytes gained by growing again are zeros, not the "cret" that stood there.
    EXPECT_EQ(stream.DataString(), std::string("se\0\0\0\0", 6));
}

TEST(BinarySearchList, GivesTheMatchOrThePlaceForTheKey)
{
    const auto search = [](const std::vector<int> &list, int key) {
        // Starts at a value that is no valid place, so the search must set it even for an empty
        // list.
        int index = -1;
        const bool found = BinarySearchList(
            list, [key](int item) { return item - key; }, index);
        return std::pair(found, index);
    };
    EXPECT_EQ(search({}, 1), std::pair(false, 0));
    EXPECT_EQ(search({10, 20, 30}, 20), std::pair(true, 1));
    // Where 25 would have to be inserted to keep the order.
    EXPECT_EQ(search({10, 20, 30}, 25), std::pair(false, 2));
    EXPECT_EQ(search({10, 20, 30}, 40), std::pair(false, 3));
    EXPECT_EQ(search({5, 5, 5, 5}, 5), std::pair(true, 1)); // not the first of equals
}
