/*
 * Checks that dotted numbers lose the leading zeros of their parts, with an empty part read as 0,
 * while text with letters comes back unchanged.
 */
#include "network/socket/host_text.h"

#include <gtest/gtest.h>

TEST(HostText, NormalizesAddressesAndLeavesNamesAlone)
{
    const std::pair<const char *, const char *> cases[] = {
        {"192.168.001.010", "192.168.1.10"},
        {"10.0.0.1", "10.0.0.1"},
        {"1.", "1.0"},
        {"..", "0.0.0"},
        {"", "0"},
        {"pacs.01.local", "pacs.01.local"},
    };
    for (const auto &[text, expected] : cases)
        EXPECT_EQ(NormalizeDottedNumber(text), expected) << text;
}
