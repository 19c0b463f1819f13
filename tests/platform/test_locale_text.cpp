/*
 * Checks how numbers, dates, names and lists are turned into text and back. The LocaleText tests
 * run once for each listed locale, which the fixture makes the default for the length of a test.
 * Expected numbers are written with a point and passed through Local, which puts in the separator
 * of that locale. The TextRoutines tests run once, with no locale set for them.
 */
#include "platform/text/locale_text.h"
#include "platform/text/text_routines.h"

#include <QLocale>

#include <gtest/gtest.h>

namespace {

class LocaleText : public testing::TestWithParam<const char *> {
protected:
    LocaleText() { QLocale::setDefault(QLocale(GetParam())); }
    // Goes back to the system's locale, not to whatever was the default before.
    ~LocaleText() override { QLocale::setDefault(QLocale::system()); }

    static QString Local(QString text) { return text.replace('.', QLocale().decimalPoint()); }
};

} // namespace

// Russian has a decimal comma, the other two a point, so code that relies on one separator fails
// in some run.
INSTANTIATE_TEST_SUITE_P(Locales, LocaleText, testing::Values("ru_RU", "en_US", "C"));

TEST_P(LocaleText, WritesNumbersWithoutGroups)
{
    EXPECT_EQ(FloatToStr(1234567.25), Local("1234567.25"));
    // The sum is slightly more than 0.3 in binary; the digits that show it must be rounded away.
    EXPECT_EQ(FloatToStr(0.1 + 0.2), Local("0.3"));
    EXPECT_EQ(FloatToStr(0.00001234, 3), Local("0.0000123"));
    // Rounds up to 100.0, and the zero goes together with its separator, so there is nothing to
    // adapt to the locale.
    EXPECT_EQ(FloatToStr(99.96, 3), "100");
    EXPECT_EQ(FloatToStr(1.5e20), Local("1.5E20"));
    // Six whole digits do not fit in three significant ones, so the exponent form is used.
    EXPECT_EQ(FloatToStr(-123456, 3), Local("-1.23E5"));
    EXPECT_EQ(FloatToStrFixed(45.67, 3, 1), Local("45.7"));
    EXPECT_EQ(FloatToStrFixed(12.6, 4, 0), "13");
    // Only three digits are significant: 123.46 becomes 123 and is then padded to two places.
    EXPECT_EQ(FloatToStrFixed(123.46, 3, 2), Local("123.00"));
    // 1.2345 lies halfway, and the result takes the even digit: 1.234.
    EXPECT_EQ(FloatToStrFixed(12345, 4, 0), Local("1.234E4"));
    EXPECT_EQ(FloatToStrShort(2.5001, 2), Local("2.5"));
    // A value that rounds to zero loses its minus sign.
    EXPECT_EQ(FloatToStrShort(-0.04, 1), "0");
}

TEST_P(LocaleText, ReadsEitherSeparatorAndNothingElse)
{
    EXPECT_EQ(StrToFloatAnySep(QStringLiteral("1,5")), 1.5);
    EXPECT_EQ(StrToFloatAnySep(QStringLiteral("1.5")), 1.5);
    EXPECT_EQ(StrToFloat(QStringLiteral(" +0,333 ")), 0.333);
    // Grouped digits, words, hexadecimal and trailing units are refused, and so is 1e999, which is
    // too large for a double.
    for (const char *text : {"", "abc", "1,234.5", "1 000", "inf", "nan", "1e999", "0x10", "5 mm"})
        EXPECT_FALSE(StrToFloat(QString(text)).has_value()) << text;
}

TEST_P(LocaleText, DatesReadBackAsWritten)
{
    const TDateTime value = EncodeDate(2024, 2, 3) + EncodeTime(14, 5, 9, 0);
    EXPECT_EQ(StrToDateTime(DateTimeToStr(value)), value) << DateTimeToStr(value).toStdString();
    EXPECT_EQ(StrToDate(DateToStr(value)), EncodeDate(2024, 2, 3));
    // The form with year first is read in each of the locales.
    EXPECT_EQ(StrToDate("2024-02-03"), EncodeDate(2024, 2, 3));
    // There is no month 30, whichever of the two numbers is taken for it.
    EXPECT_FALSE(StrToDate("30.30.2024").has_value());
    EXPECT_FALSE(StrToDateTime("today").has_value());
}

TEST(TextRoutines, ShortenNames)
{
    // Initials are made from the second and third words, and a fourth is dropped. A text with one
    // word keeps its leading blank but loses a trailing one, and a text of blanks alone stays as
    // it is.
    const std::pair<const char *, const char *> cases[] = {{"Иванов Иван Иванович", "Иванов И. И."},
                                                           {"  Иванов  Иван", "Иванов И."},
                                                           {"Иванов", "Иванов"},
                                                           {" Иванов", " Иванов"},
                                                           {"Иванов ", "Иванов"},
                                                           {"  ", "  "}, // of an anonymous patient
                                                           {"", ""},
                                                           {"Иван Иван", "Иван И."},
                                                           {"Алиев Али Вели оглы", "Алиев А. В."}};
    for (const auto &[full, expected] : cases)
        EXPECT_EQ(FormatSurnameInitials(full), QString(expected)) << full;
}

TEST(TextRoutines, JoinNameFields)
{
    // The surname field is the third argument but comes first in the result. Empty field names are
    // left out with their blanks, and an empty prefix with its point.
    EXPECT_EQ(BuildSqlConcat("K", "IM", "FAM", "OTCH"), "K.FAM||' '||K.IM||' '||K.OTCH");
    EXPECT_EQ(BuildSqlConcat("", "", "FAM", ""), "FAM");
}

TEST(TextRoutines, SplitMarkedTextAndKeepAllOfIt)
{
    const QString tail(1000, 'x');
    QString text = "plain|bold\\|\\" + tail;
    bool marked = false;
    EXPECT_EQ(NextMarkedToken(text, marked), "plain");
    EXPECT_FALSE(marked);
    EXPECT_EQ(NextMarkedToken(text, marked), "bold");
    EXPECT_TRUE(marked);
    EXPECT_EQ(NextMarkedToken(text, marked), tail);
    EXPECT_FALSE(marked);
    EXPECT_EQ(text, QString());
    EXPECT_EQ(NextMarkedToken(text, marked), QString());
}

TEST(TextRoutines, SplitDelimitedLists)
{
    // Blanks around a field are dropped and an empty field is kept. Inside quotes the delimiter is
    // plain text, and a doubled quote stands for one.
    EXPECT_EQ(CreateDelimitedList(u"12; 13;;\"a; \"\"b\"\"\"", ';'),
              QStringList({"12", "13", "", "a; \"b\""}));
    EXPECT_EQ(CreateDelimitedList(u"1;", ';'), QStringList({"1", ""}));
    // Blanks after the last delimiter add no field, although a delimiter at the very end does.
    EXPECT_EQ(CreateDelimitedList(u"1; ", ';'), QStringList("1"));
    EXPECT_EQ(CreateDelimitedList(u"", ';'), QStringList());
    // The length is given because the text starts with a zero byte, which would otherwise end it
    // at once.
    EXPECT_EQ(TrimAnsiStr(std::string_view("\0 \xC8 x\r\n", 7)), "\xC8 x");
    EXPECT_EQ(TrimAnsiStr(" \t "), "");
}
