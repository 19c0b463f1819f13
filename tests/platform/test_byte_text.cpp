#include "platform/text/byte_text.h"

#include <gtest/gtest.h>

TEST(ByteText, TrimsPaddingAtTheEndsOnly)
{
    using namespace std::string_view_literals;
    EXPECT_EQ(TrimControlChars("1.2.3\0"sv), "1.2.3");
    EXPECT_EQ(TrimControlChars(" \r\xC8 \n\xFF\t"sv), "\xC8 \n\xFF"); // letters above 127 are no padding
    EXPECT_EQ(TrimControlChars("  \0 "sv), "");
    EXPECT_EQ(TrimControlChars(" \x1B-L\xB8 "sv), "\x1B-L\xB8"); // names a character set
}
