/*
 * Holds the byte streams to one behaviour: a fixed sequence with a known result first, then
 * thousands of random steps in which TFileStream must agree with TMemoryStream. A view over a
 * fixed block shows that a bad length is refused without moving the position.
 */
#include "platform/files/byte_stream.h"

#include <QTemporaryDir>

#include <gtest/gtest.h>

#include <algorithm>
#include <limits>
#include <random>

TEST(ByteStream, RefusesALengthBeyondTheDataBeforeAllocating)
{
    const std::uint8_t bytes[10] = {1, 2, 3};
    TViewStream stream(bytes);
    EXPECT_THROW(stream.ReadBuffer(std::numeric_limits<std::uint64_t>::max()), std::runtime_error);
    // One byte more than the block holds, so the limit is exact. The refused reads leave the
    // position at 0, from where all ten can still be read.
    EXPECT_THROW(stream.ReadBuffer(11), std::runtime_error);
    EXPECT_EQ(stream.Position(), 0);
    EXPECT_EQ(stream.ReadBuffer(10).Data()[2], 3);
}

TEST(ByteStream, MemoryAndFileStreamsBehaveAlike)
{
    QTemporaryDir folder;
    TFileStream file(folder.filePath("a"), TFileMode::Create);
    TMemoryStream memory;
    // The text becomes abXYef; writing at 8 then leaves a gap of two zero bytes at 6 and 7. From
    // position 1 only 8 of the 9 bytes asked for are left.
    for (TByteStream *stream : {static_cast<TByteStream *>(&file), static_cast<TByteStream *>(&memory)}) {
        stream->Write("abcdef", 6);
        stream->SetPosition(2);
        stream->Write("XY", 2);
        stream->SetPosition(8);
        stream->Write("z", 1);
        EXPECT_EQ(stream->Size(), 9);
        stream->SetPosition(1);
        char text[9] = {};
        EXPECT_EQ(stream->Read(text, 9), 8u);
        EXPECT_EQ(std::string(text, 8), std::string("bXYef\0\0z", 8));
    }
}

// Every mix of reading, writing and jumping must leave the file stream where a
// plain block of memory stands, however its buffer was used on the way.
TEST(ByteStream, FileStreamKeepsStepWithMemory)
{
    QTemporaryDir folder;
    TFileStream file(folder.filePath("a"), TFileMode::Create);
    TMemoryStream memory;
    // The fixed seed repeats the same steps in each run, so a reported step can be reached again.
    std::mt19937 random(1);
    const auto upTo = [&](int limit) { return static_cast<int>(random() % (limit + 1)); };
    for (int step = 0; step < 3000; ++step) {
        if (upTo(2) == 0) {
            // Up to 10 bytes past the end, where a read gives nothing and a write leaves a gap.
            const std::int64_t position = upTo(static_cast<int>(memory.Size()) + 10);
            file.SetPosition(position);
            memory.SetPosition(position);
        }
        // One block in ten may be as long as 40000 bytes, the rest have up to 30, so short and
        // long transfers follow each other.
        std::vector<char> bytes(upTo(9) == 0 ? upTo(40000) : upTo(30)), other(bytes.size());
        if (upTo(1) == 0) {
            std::ranges::generate(bytes, random);
            file.Write(bytes.data(), bytes.size());
            memory.Write(bytes.data(), bytes.size());
        } else {
            ASSERT_EQ(file.Read(bytes.data(), bytes.size()), memory.Read(other.data(), other.size()));
            ASSERT_EQ(bytes, other) << "step " << step;
        }
        ASSERT_EQ(file.Position(), memory.Position());
        ASSERT_EQ(file.Size(), memory.Size());
    }
    // The second stream reads the file itself and would miss bytes still held in the first one's
    // buffer.
    file.Flush();
    TFileStream copy(folder.filePath("a"), TFileMode::OpenRead);
    const TByteBuffer stored = copy.ReadBuffer(static_cast<std::uint64_t>(copy.Size()));
    EXPECT_TRUE(std::ranges::equal(stored.Span(), memory.Bytes()));
}
