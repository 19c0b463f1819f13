#include "dicom/encoding/value_text.h"

#include <gtest/gtest.h>

#include <limits>

TEST(ValueText, FloatsAreShortDecimalStrings)
{
    const std::pair<double, const char *> cases[] = {
        {0, "0"},
        {-0.5, "-0.5"},
        {100, "100"},
        {0.1 + 0.2, "0.3"},
        {0.00001, "0.00001"},
        {0.000001, "1E-6"},
        {-1.5e-7, "-1.5E-7"},
        {99999999999999, "99999999999999"},
        {1e14, "1E14"},
        {1234567.890625, "1234567.890625"},
        {-1.0 / 3, "-0.3333333333333"},              // no more than 16 characters
        {-1.2345678901234e-100, "-1.23456789E-100"}, // likewise
        {std::numeric_limits<double>::infinity(), ""},
    };
    for (const auto &[value, text] : cases) {
        EXPECT_EQ(DicomFloatToStr(value), text);
        EXPECT_LE(DicomFloatToStr(value).size(), 16u);
    }
}

TEST(ValueText, FloatsReadWhatDevicesWrite)
{
    const std::pair<const char *, double> cases[] = {
        {" +1.5 ", 1.5},
        {"1,234.5", 1234.5},
        {"-2.5E-3", -0.0025},
        {".5", 0.5},
        {"", 0},
        {"1.5 mm", 0},
        {"nan", 0},
        {"1E999", 0},
        {"0,143", 0.143},
        {"-0,5", -0.5},
        {",250", 0.25},
        {"12,75E1", 127.5},
        {"1,234", 1234},
        {"-12,345,678", -12345678},
        {"1234,567", 1234.567},
    };
    for (const auto &[text, value] : cases)
        EXPECT_EQ(DicomStrToFloat(text), value) << text;
}

TEST(ValueText, DatesThatCannotBeReadGiveNone)
{
    const TDateTime day = EncodeDate(1995, 3, 12);
    for (const char *text : {"19950312", " 19950312 ", "1995.03.12", "12.03.1995", "1995-3-12"})
        EXPECT_EQ(DicomStrToDate(text), day) << text;
    for (const char *text :
         {"", "00000000", "19650000", "19950230", "1995", "ABCDEFGH", "95.03.12", "1995.03"})
        EXPECT_EQ(DicomStrToDate(text), std::nullopt) << text;
}

TEST(ValueText, TimesMayEndEarlyAndHaveADecimalFraction)
{
    const std::pair<const char *, TDateTime> cases[] = {
        {"10", EncodeTime(10, 0, 0, 0)},
        {"1011", EncodeTime(10, 11, 0, 0)},
        {"101112", EncodeTime(10, 11, 12, 0)},
        {"101112.5", EncodeTime(10, 11, 12, 500)},
        {"101112.25", EncodeTime(10, 11, 12, 250)},
        {"101112.012345", EncodeTime(10, 11, 12, 12)},
        {"10:11:12.25", EncodeTime(10, 11, 12, 250)},
    };
    for (const auto &[text, value] : cases) {
        EXPECT_EQ(DicomStrToTime(text), value) << text;
    }
    for (const char *text : {"", "250000", "ABCD", "106112"})
        EXPECT_EQ(DicomStrToTime(text), std::nullopt) << text;

    EXPECT_EQ(DicomStrToDateTime("20200102101112.25"),
              JoinDateAndTime(EncodeDate(2020, 1, 2), EncodeTime(10, 11, 12, 250)));
    EXPECT_EQ(DicomStrToDateTime("2020"), EncodeDate(2020, 1, 1));
    EXPECT_EQ(DicomStrToDateTime("202002"), EncodeDate(2020, 2, 1));
    EXPECT_EQ(DicomStrToDateTime("2020020310+0300"), EncodeDate(2020, 2, 3) + EncodeTime(10, 0, 0, 0));
    EXPECT_EQ(DicomStrToDateTime("20201301"), std::nullopt);
}

TEST(ValueText, DatesAndTimesAreWrittenInFull)
{
    const TDateTime value = JoinDateAndTime(EncodeDate(812, 3, 4), EncodeTime(5, 6, 7, 89));
    EXPECT_EQ(DicomDateToStr(value), "08120304");
    EXPECT_EQ(DicomTimeToStr(value), "050607.089000");
    EXPECT_EQ(DicomDateTimeToStr(value), "08120304050607.089000");
    EXPECT_EQ(DicomDateToStr(0), "");
    EXPECT_EQ(DicomDateTimeToStr(0), "");
    EXPECT_EQ(DicomTimeToStr(0), "000000.000000");
    EXPECT_EQ(DicomDateToStr(EncodeDate(2020, 1, 1) + 0.999999999), "20200101"); // not the next day
}
