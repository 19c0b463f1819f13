/*
 * Checks how text and person names from DICOM are converted between the character set that the
 * data names and the program's own ANSI code page, including characters that one side lacks.
 */
#include "database/dicom_text.h"
#include "platform/text/code_page.h"

#include <gtest/gtest.h>

TEST(DicomText, CharacterSetSelectsTheCodePage)
{
    // With several sets the last one here decides, and 0 stands for sets without a code page of
    // their own.
    const std::pair<const char *, int> cases[] = {
        {"ISO_IR 192", 65001},      {"ISO_IR 144", 28595},
        {"ISO 2022 IR 144", 28595}, {"ISO_IR 144\\ISO_IR 192", 65001},
        {"ISO_IR 100", 0},          {"", 0}};
    for (const auto &[set, codePage] : cases)
        EXPECT_EQ(GetDicomCharsetCodePage(set), codePage) << set;
}

TEST(DicomText, ConvertsBothWays)
{
    const std::string name = ToAnsi(u"Ёлкин № 5");
    EXPECT_EQ(EncodeDicomString(name, "ISO_IR 192"), "Ёлкин № 5");
    EXPECT_EQ(EncodeDicomString(name, "ISO_IR 144"), "\xA1\xDB\xDA\xD8\xDD \xF0 5");
    for (const char *set : {"ISO_IR 192", "ISO_IR 144", "ISO_IR 100"})
        EXPECT_EQ(DecodeDicomString(EncodeDicomString(name, set), set), name) << set;
    // A letter missing from the target code page becomes one question mark, not one for each of
    // its two bytes.
    EXPECT_EQ(DecodeDicomString("Bj\xC3\xB6rn", "ISO_IR 192"), "Bj?rn");
    EXPECT_EQ(EncodeDicomString("\x93", "ISO_IR 144"), "?");
    // Letters in two pieces, and marks of a change of the character set.
    EXPECT_EQ(DecodeDicomString("И\u0306ос Ее\u0308", "ISO_IR 192"), ToAnsi(u"Йос Её"));
    EXPECT_EQ(DecodeDicomString("Ivan\x1B-L\xB8\xD2\x1B(B", "\\ISO 2022 IR 144"), ToAnsi(u"IvanИв"));
    EXPECT_EQ(DecodeDicomString("\x1B-AJos\xE9", "\\ISO 2022 IR 100"), "Jos\xE9");
    // An escape sequence that breaks off is dropped without reading past the end of the text.
    for (const char *cutOff : {"Ivan\x1B", "Ivan\x1B-", "Iv\x1B\x1B-an\x1B("})
        EXPECT_EQ(DecodeDicomString(cutOff, ""), "Ivan");
}

TEST(DicomText, PersonNameIsForPeople)
{
    EXPECT_EQ(DecodeDicomPersonName("=Иванов^Иван=", "ISO_IR 192"), ToAnsi(u"Иванов Иван"));
    EXPECT_EQ(DecodeDicomPersonName("=", "ISO_IR 192"), "");
    // Without a known character set the outer signs stay, and only ^ turns into a blank.
    EXPECT_EQ(DecodeDicomPersonName("=Ivanov^Ivan=", ""), "=Ivanov Ivan=");
}
