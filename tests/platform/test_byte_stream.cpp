#include "platform/byte_stream.h"

#include <QTemporaryDir>

#include <gtest/gtest.h>

#include <limits>

TEST(ByteStream, RefusesALengthBeyondTheDataBeforeAllocating)
{
    const std::uint8_t bytes[10] = {1, 2, 3};
    TViewStream stream(bytes);
    EXPECT_THROW(stream.ReadBuffer(std::numeric_limits<std::uint64_t>::max()), std::runtime_error);
    EXPECT_THROW(stream.ReadBuffer(11), std::runtime_error);
    EXPECT_EQ(stream.Position(), 0);
    EXPECT_EQ(stream.ReadBuffer(10).Data()[2], 3);
}

TEST(ByteStream, MemoryAndFileStreamsBehaveAlike)
{
    QTemporaryDir folder;
    TFileStream file(folder.filePath("a"), TFileMode::Create);
    TMemoryStream memory;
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
