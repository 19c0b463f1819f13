/*
 * New UIDs must be a UUID written as a decimal number under 2.25, and joined UIDs must stay within
 * DICOM's 64 characters.
 */
#include "dicom/new_uid.h"

#include <gtest/gtest.h>

#include <regex>

TEST(UIDs, NewOnesAreUUIDsInDecimalAndDiffer)
{
    const std::string uid = NewUID();
    EXPECT_TRUE(std::regex_match(uid, std::regex("2\\.25\\.[1-9][0-9]{30,38}"))) << uid;
    EXPECT_NE(uid, NewUID());
}

TEST(UIDs, PartsAreJoinedAndLongOnesShortenedTheSameWayEachTime)
{
    EXPECT_EQ(JoinUID("1.2.840", 5, std::string("7")), "1.2.840.5.7");
    const std::string root(60, '1');
    // 60 characters, a dot and three digits make exactly 64, so the text stays as it is; the 70
    // characters below are replaced by a name-based UUID.
    EXPECT_EQ(JoinUID(root, 123), root + ".123");
    // Python: "2.25.%d" % uuid.uuid5(uuid.NAMESPACE_OID, text).int
    EXPECT_EQ(JoinUID("1.2.840.113619.2.55.3.604688119.971.1234567890.123456789.12345678901", 5),
              "2.25.280951253119391948981857541995504019474");
}
