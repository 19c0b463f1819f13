/*
 * Checks conversions against known values: Cyrillic bytes to text, day numbers to dates, doubles
 * to integers, and the tick counter. A TDateTime is a number of days whose fraction is the time of
 * day, and several cases are negative or lie on a boundary, where simple arithmetic goes wrong.
 */
#include "platform/date_time.h"
#include "platform/rounding.h"
#include "platform/text/code_page.h"
#include "platform/ticks.h"

#include <gtest/gtest.h>

TEST(CodePage, EveryByteSurvivesTheRoundTrip)
{
    std::string all;
    // All 256 values, including 0 and 0x98, which Windows-1251 leaves without a letter.
    for (int i = 0; i < 256; ++i)
        all += static_cast<char>(i);
    EXPECT_EQ(ToAnsi(FromAnsi(all)), all);
    EXPECT_EQ(FromAnsi("\xC8\xE2\xE0\xED\xEE\xE2"), QStringLiteral("Иванов"));
    // The accented letter is one unit and the emoji is two.
    EXPECT_EQ(ToAnsi(QStringLiteral("é\U0001F600")), "???"); // one for each 16-bit unit
}

TEST(DateTime, CountsFromTheEndOf1899)
{
    // Day 0 is 30 December 1899.
    EXPECT_EQ(EncodeDate(1900, 1, 1), 2);
    EXPECT_EQ(EncodeDate(2020, 6, 15), 43997);
    EXPECT_THROW(EncodeDate(2021, 2, 29), std::invalid_argument);

    const TDateTimeParts noonAndABit = SplitDateTime(43997 + EncodeTime(12, 0, 1, 1));
    EXPECT_EQ(noonAndABit.Second, 1);
    EXPECT_EQ(noonAndABit.Millisecond, 1);

    // Day -1 is 29 December, and the quarter is added to it as 6 hours, not taken away.
    const TDateTimeParts early = SplitDateTime(-1.25); // the fraction counts away from zero
    EXPECT_EQ(early.Day, 29);
    EXPECT_EQ(early.Hour, 6);
}

TEST(Rounding, HalvesGoToTheEvenNeighbourAndRangesHold)
{
    EXPECT_EQ(RoundTo(2.5), 2);
    EXPECT_EQ(RoundTo(-3.5), -4);
    // Values outside the target type stop at its limits.
    EXPECT_EQ(RoundTo(1e30), std::numeric_limits<std::int32_t>::max());
    EXPECT_EQ(TruncTo<std::int16_t>(-1e9), std::numeric_limits<std::int16_t>::min());
    // 350 / 4 is 87.5, which is rounded, not cut off.
    EXPECT_EQ(MulDiv(50, 7, 4), 88);
}

TEST(DateTime, SurvivesMidnightsThatLocalTimeSkipped)
{
    const bool hadZone = qEnvironmentVariableIsSet("TZ");
    const QByteArray zone = qgetenv("TZ");
    qputenv("TZ", "Europe/Moscow");
    // The C library reads the changed zone only when told to.
    tzset();
    const TDateTime birthDate = EncodeDate(1982, 4, 1);
    EXPECT_EQ(FromQDateTime(ToQDateTime(birthDate)), birthDate);
    EXPECT_EQ(FromQDateTime(QDateTime(QDate(1982, 4, 1), QTime(0, 0))), birthDate);
    hadZone ? qputenv("TZ", zone) : qunsetenv("TZ");
    tzset();
}

TEST(DateTime, CountsMilliseconds)
{
    for (const TDateTime value : {0.0, 0.25, -1.25, EncodeDate(2019, 9, 3) + EncodeTime(6, 30, 1, 999)})
        EXPECT_EQ(DateTimeFromMs(DateTimeToMs(value)), value);
    // One day back and six hours forward, -64800000 in all; multiplying -1.25 by a day would give
    // -108000000.
    EXPECT_EQ(DateTimeToMs(-1.25), -86400000 + 21600000);
}

TEST(Ticks, AWaitStartsAnewWhenTheCounterDid)
{
    std::uint32_t start = TickCount();
    EXPECT_TRUE(TicksElapsed(start, 0));
    EXPECT_FALSE(TicksElapsed(start, 60000));
    start = TickCount() + 60000; // noted before the counter fell back to 0
    // A start ahead of the counter is moved back to the present, so even a wait of 0 has not yet
    // passed at this call.
    EXPECT_FALSE(TicksElapsed(start, 0));
    EXPECT_LE(start, TickCount());
}
