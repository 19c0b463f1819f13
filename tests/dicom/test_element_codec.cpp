/*
 * Writes lists of DICOM elements to bytes and reads them back, in implicit little, explicit little
 * and explicit big endian. EveryType builds a list that covers many value types; Written turns a
 * list into bytes, Read turns bytes into a new list, and Dump gives text by which two lists are
 * compared. The round trips show that both directions agree, while the tests with bytes spelled
 * out fix the form on the wire and what the reader makes of odd or damaged input. Errors leave
 * Read as exceptions, which ErrorOf turns into text.
 */
#include "dicom/element_list.h"
#include "dicom/transfer_syntax.h"

#include "support/errors.h"

#include <gtest/gtest.h>

using namespace std::string_literals;

namespace {

using TList = std::unique_ptr<TDicomAttributes>;

TList Read(const std::string &bytes, int syntax)
{
    TMemoryStream stream({bytes.begin(), bytes.end()});
    auto list = std::make_unique<TDicomAttributes>();
    list->ReadData(0, stream, syntax, false);
    return list;
}

std::string Written(TDicomAttributes &list, int syntax, bool undefinedLengths = false)
{
    TMemoryStream stream;
    list.Write(stream, syntax, {.UseUndefineLength = undefinedLengths});
    return {stream.Bytes().begin(), stream.Bytes().end()};
}

std::string Dump(const TDicomAttributes &list)
{
    std::vector<std::string> lines;
    list.ListAttrinute("", lines);
    std::string text;
    for (const std::string &line : lines)
        text += line + '\n';
    return text;
}

// Builds an element with the short explicit header: tag, VR and a 16-bit little endian length. The
// tag is taken as an array because its zero bytes would end a plain C string. Only the low length
// byte is filled, so a value may have at most 255 bytes.
std::string Element(const char (&tag)[5], const char *vr, std::string value)
{
    const auto length = static_cast<char>(value.size());
    return std::string(tag, 4) + vr + length + '\0' + value;
}

TList EveryType()
{
    auto list = std::make_unique<TDicomAttributes>();
    list->AddVariant(0x0008, 0x0008, "ORIGINAL");
    list->Add(0x0008, 0x0008).SetAsString(1, "PRIMARY");
    list->AddVariant(0x0008, 0x0018, "1.2.3");
    list->Add(0x0008, 0x0020).SetAsDatetime(0, EncodeDate(2020, 1, 2));
    list->Add(0x0008, 0x0030).SetAsDatetime(0, EncodeTime(10, 11, 12, 250));
    list->Add(0x0008, 0x002A).SetAsDatetime(0, JoinDateAndTime(EncodeDate(2020, 1, 2), 0.25));
    TDicomAttributes &series = list->Add(0x0008, 0x1115).AddItem();
    series.AddVariant(0x0020, 0x000E, "1.2.34");
    for (int i = 0; i < 2; ++i)
        series.Add(0x0008, 0x1199).AddItem().AddVariant(0x0008, 0x1155, "1." + std::to_string(i));
    list->Add(0x0008, 0x1140);                         // an empty sequence
    list->AddVariant(0x0018, 0x9219, -300);            // SS
    list->Add(0x0018, 0x9306).SetAsFloat(0, 0.625);    // FD
    list->AddVariant(0x0020, 0x0013, 7);               // IS
    // Setting the third value leaves the two before it without one, and -1/3 has no finite decimal
    // form, so it is rounded when it becomes text.
    list->Add(0x0020, 0x0032).SetAsFloat(2, -1.0 / 3); // DS
    list->AddVariant(0x0028, 0x0009, 0x00181063);      // AT
    list->AddVariant(0x0028, 0x0010, 65535);           // US
    list->Add(0x0042, 0x0011).AddOBData(TByteBuffer::Zeroed(4));
    list->AddVariant(0x0048, 0x0006, 70000); // UL
    return list;
}

} // namespace

class ElementCodec : public testing::TestWithParam<std::tuple<int, bool>> {};

TEST_P(ElementCodec, ReadsBackWhatItWrote)
{
    const auto [syntax, undefinedLengths] = GetParam();
    const TList list = EveryType();
    const std::string bytes = Written(*list, syntax, undefinedLengths);
    if (!undefinedLengths) {
        EXPECT_EQ(list->GetDatalen(syntax), bytes.size());
    }
    const TList copy = Read(bytes, syntax);
    EXPECT_EQ(Dump(*copy), Dump(*list));
    EXPECT_EQ(Written(*copy, syntax, undefinedLengths), bytes);
}

// Every group length counts the bytes up to the next group.
TEST_P(ElementCodec, GroupLengthsLeadFromGroupToGroup)
{
    const auto [syntax, undefinedLengths] = GetParam();
    const TList list = EveryType();
    // Only the syntax is given here, so with undefined lengths the numbers still have to come out
    // right for a data set that is longer by its delimiters.
    list->AddAllGrouplength(syntax);
    const std::string bytes = Written(*list, syntax, undefinedLengths);
    TMemoryStream stream({bytes.begin(), bytes.end()});
    TDicomAttributes copy;
    int groups = 0;
    std::int64_t next = 0;
    // The position handed over lies behind the value. A group length takes 12 bytes in all three
    // syntaxes, 8 for the header and 4 for the value, so it begins at position - 12. A first group
    // with the value 100 has to be followed by the next group at 112.
    copy.OnReadAttribute = [&](TDicomAttributes &, TDicomAttribute &element, std::int64_t position) {
        if (element.Element() != 0)
            return;
        EXPECT_EQ(position - 12, next); // its header and value
        next = position + element.GetAsInteger();
        ++groups;
    };
    copy.ReadData(0, stream, syntax, false);
    EXPECT_EQ(next, static_cast<std::int64_t>(bytes.size()));
    EXPECT_EQ(groups, 6);
    EXPECT_EQ(copy.GetItem(0x0008, 0x0000), nullptr);
}

INSTANTIATE_TEST_SUITE_P(Syntaxes, ElementCodec,
                         testing::Combine(testing::Values(int{tsImplicitLittle}, int{tsExplicitLittle},
                                                          int{tsExplicitBig}),
                                          testing::Bool()));

TEST(ElementWriter, ValuesOnTheWire)
{
    TDicomAttributes list;
    list.AddVariant(0x0028, 0x0010, 1);
    // Big endian turns round the bytes of tag, length and number but not the VR letters; the
    // implicit form has no VR and a length of four bytes.
    EXPECT_EQ(Written(list, tsExplicitBig), "\x00\x28\x00\x10US\x00\x02\x00\x01"s);
    EXPECT_EQ(Written(list, tsImplicitLittle), "\x28\x00\x10\x00\x02\x00\x00\x00\x01\x00"s);

    list.Clear();
    list.Add(0x0010, 0x0030).SetAsDatetime(0, 0); // no birth date
    // The string is split because \x00DA would be read as a single hex escape.
    EXPECT_EQ(Written(list, tsExplicitLittle), "\x10\x00\x30\x00"
                                               "DA\x00\x00"s);
    list.Add(0x0010, 0x0030).SetAsDatetime(1, EncodeDate(2020, 1, 2));
    // With no first date the second becomes a range open at its start: nine characters and a
    // space, 0A in all.
    EXPECT_EQ(Written(list, tsExplicitLittle), "\x10\x00\x30\x00"
                                               "DA\x0A\x00-20200102 "s);
}

TEST(ElementWriter, TooLongForAShortLengthGoesOutAsUN)
{
    TDicomAttributes list;
    TDicomAttribute &table = list.Add(0x0028, 0x3006); // US
    // Sets the last of 40000 values, which makes 80000 bytes and is too much for a 16-bit length.
    // The bytes of 258 differ (01 02), so a wrong byte order would show up as 513.
    table.SetAsInteger(39999, 258);
    list.AddVariant(0x0028, 0x4000, std::string(70001, 'x'));
    list.AddVariant(0x0032, 0x4000, "behind");
    for (const int syntax : {int{tsExplicitLittle}, int{tsExplicitBig}}) {
        const std::string bytes = Written(list, syntax);
        EXPECT_EQ(bytes.substr(4, 4), "UN\0\0"s);
        EXPECT_EQ(list.GetDatalen(syntax), bytes.size());
        const TList copy = Read(bytes, syntax);
        EXPECT_EQ(copy->GetItem(0x0028, 0x3006)->GetCount(), 40000);
        EXPECT_EQ(copy->GetItem(0x0028, 0x3006)->GetAsInteger(39999), 258);
        EXPECT_EQ(copy->GetString(0x0028, 0x4000).size(), 70001u);
        EXPECT_EQ(copy->GetString(0x0032, 0x4000), "behind");
    }
}

TEST(ElementReader, KeepsTheTextOfUnchangedValues)
{
    // Parsing and formatting again could change such texts, as 1.50 to 1.5 or +007 to 7. Their
    // lengths are even, so no pad byte is added.
    const std::string texts[][2] = {
        {"DA", "00000000"},
        {"DA", "19650000"},
        {"DA", "20200101-20201231 "},
        {"DA", "-20201231 "},
        {"TM", "10"},
        {"TM", "101112.123456 "},
        {"DT", "2020010110+0300 "},
        {"DS", "1.50\\0.123456789012345"},
        {"IS", "+007"},
        {"LO", "A\\\\BC\\"},
        {"SH", "A\0B "s},
    };
    for (const auto &[vr, text] : texts) {
        const std::string bytes = Element("\x10\x00\x30\x00", vr.c_str(), text);
        EXPECT_EQ(Written(*Read(bytes, tsExplicitLittle), tsExplicitLittle), bytes) << text;
    }
}

TEST(ElementReader, DatesItCannotReadAreNone)
{
    const auto dates = [](const std::string &text) {
        const TList list = Read(Element("\x08\x00\x20\x00", "DA", text), tsExplicitLittle);
        std::vector<TDateTime> values;
        for (int i = 0; i < list->GetItem(0x0008, 0x0020)->GetCount(); ++i)
            values.push_back(std::trunc(list->GetItem(0x0008, 0x0020)->GetAsDatetime(i)));
        return values;
    };
    const TDateTime day = EncodeDate(2020, 1, 2);
    // Zeros count as one value without a date, blanks as no value at all.
    EXPECT_EQ(dates("00000000"), std::vector{0.0});
    EXPECT_EQ(dates("        "), std::vector<double>());
    EXPECT_EQ(dates("20200102-20200103 "), (std::vector{day, day + 1}));
    EXPECT_EQ(dates("2020-01-02"), std::vector{day});
    EXPECT_EQ(dates("02.01.2020"), std::vector{day});
    EXPECT_EQ(dates("2020010220200103"), (std::vector{day, day + 1}));
    const TDateTime today = std::trunc(NowDateTime());
    const auto open = dates("20200102- ");
    ASSERT_EQ(open.size(), 2u);
    // A range without an end runs to today; midnight may pass between the two readings of the
    // clock, hence today + 1.
    EXPECT_TRUE(open[1] == today || open[1] == today + 1);
}

TEST(ElementReader, SplitsTexts)
{
    const auto values = [](const std::string &text, const char *vr = "CS") {
        const TList list = Read(Element("\x08\x00\x08\x00", vr, text), tsExplicitLittle);
        std::vector<std::string> result;
        for (int i = 0; i < list->GetItem(0x0008, 0x0008)->GetCount(); ++i)
            result.push_back(list->GetItem(0x0008, 0x0008)->GetAsString(i));
        return result;
    };
    EXPECT_EQ(values("A\\B "), (std::vector{"A"s, "B "s}));
    EXPECT_EQ(values("ABC\\"), (std::vector{"ABC"s, ""s}));
    // Of two backslashes in a row only the first splits, and the second stays at the head of the
    // next value; one at the very start does not split either.
    EXPECT_EQ(values("A\\\\B"), (std::vector{"A"s, "\\B"s}));
    EXPECT_EQ(values("\\A"), std::vector{"\\A"s});
    EXPECT_EQ(values("AB\0\0"s), std::vector{"AB"s});
    // ST and LT hold a single text, in which a backslash is a plain character.
    for (const char *vr : {"ST", "LT"})
        EXPECT_EQ(values("1\\2 \\", vr), std::vector{"1\\2 \\"s}) << vr;
}

// The content of UN is implicit little endian, whatever surrounds it.
TEST(ElementReader, DecodesUNThroughTheDictionary)
{
    const std::string item = "\xFE\xFF\x00\xE0\x0C\x00\x00\x00"
                             "\x08\x00\x55\x11\x04\x00\x00\x00"
                             "1.23"s;
    const std::string end = "\xFE\xFF\xDD\xE0\x00\x00\x00\x00"s;
    // Four UN elements: a sequence of 20 bytes (item header 8, content 12), a private one of
    // undefined length that is read as a sequence up to its delimiter, a private one of two bytes
    // that stays raw, and Rows.
    const std::string little = "\x08\x00\x40\x11UN\x00\x00\x14\x00\x00\x00"s + item
                               + "\x09\x00\x01\x10UN\x00\x00\xFF\xFF\xFF\xFF"s + item + end
                               + "\x09\x00\x02\x10UN\x00\x00\x02\x00\x00\x00xy"s
                               + "\x28\x00\x10\x00UN\x00\x00\x02\x00\x00\x00\x01\x00"s;
    const TList list = Read(little, tsExplicitLittle);
    for (const auto &[group, element] : {std::pair{0x0008, 0x1140}, {0x0009, 0x1001}}) {
        const TDicomAttribute *sequence =
            list->GetItem(static_cast<std::uint16_t>(group), static_cast<std::uint16_t>(element));
        ASSERT_TRUE(sequence && sequence->GetAttributes(0));
        EXPECT_EQ(sequence->GetAttributes(0)->GetString(0x0008, 0x1155), "1.23");
    }
    EXPECT_EQ(list->GetItem(0x0009, 0x1002)->GetOBData(0)->Size(), 2u);
    EXPECT_EQ(list->getInteger(0x0028, 0x0010), 1);
    // Tag and length are big endian here, yet the value 01 00 is little endian and means 1.
    EXPECT_EQ(Read("\x00\x28\x00\x10UN\x00\x00\x00\x00\x00\x02\x01\x00"s, tsExplicitBig)
                  ->getInteger(0x0028, 0x0010),
              1);
}

// What came as UN goes out under its own VR, so that new content has the stream's form.
TEST(ElementReader, AnEmptyUNTakesNewContent)
{
    const TList list = Read("\x08\x00\x40\x11UN\x00\x00\x00\x00\x00\x00"s, tsExplicitLittle);
    list->GetItem(0x0008, 0x1140)->AddItem().AddVariant(0x0008, 0x1155, "1.2");
    const TList copy = Read(Written(*list, tsExplicitLittle), tsExplicitLittle);
    EXPECT_EQ(Dump(*copy), Dump(*list));
}

TEST(ElementReader, PixelDataUnderAWrongVRStaysWhole)
{
    // Three bytes do not divide into the 16-bit numbers of US; pixel data goes out as OW instead,
    // filled up to four bytes.
    const std::string pixels = Element("\xE0\x7F\x10\x00", "US", "abc");
    const std::string bytes = Written(*Read(pixels, tsExplicitLittle), tsExplicitLittle);
    EXPECT_EQ(bytes, "\xE0\x7F\x10\x00OW\x00\x00\x04\x00\x00\x00"
                     "abc\0"s);
}

TEST(ElementReader, GoesOnBehindOddElements)
{
    const std::string name = Element("\x10\x00\x10\x00", "PN", "DOE ");
    // Each case is followed by the name at the top level, which is found only if the reader
    // resumes at the right byte. The item length 0C is the size of that name element: 8 bytes of
    // header and 4 of value.
    const std::string cases[] = {
        Element("\x09\x00\x01\x10", "US", "xyz"), // a length that no US has
        "\x05\x20\x80\xE0SQ\x00\x00\xFF\xFF\xFF\xFF\xFE\xFF\xDD\xE0\x00\x00\x00\x00"s,
        // a sequence without its delimiter, an item without its own
        "\x08\x00\x40\x11SQ\x00\x00\xFF\xFF\xFF\xFF\xFE\xFF\x00\xE0\x0C\x00\x00\x00"s + name,
        "\x08\x00\x40\x11SQ\x00\x00\xFF\xFF\xFF\xFF\xFE\xFF\x00\xE0\xFF\xFF\xFF\xFF"s + name
            + "\xFE\xFF\xDD\xE0\x00\x00\x00\x00"s,
    };
    for (const std::string &odd : cases)
        EXPECT_EQ(Read(odd + name, tsExplicitLittle)->GetString(0x0010, 0x0010), "DOE");
    EXPECT_EQ(Read(name + "\0\0\0"s, tsExplicitLittle)->GetCount(), 1); // padding of a few bytes
}

TEST(ElementReader, KeepsTheLettersOfVRsWithoutACode)
{
    const std::string bytes = "\x08\x00\x20\x01UR\x00\x00\x04\x00\x00\x00urn:"
                              "\x66\x00\x16\x00OF\x00\x00\x04\x00\x00\x00\x00\x00\x80\x3F"s;
    const TList list = Read(bytes, tsExplicitLittle);
    EXPECT_EQ(list->GetString(0x0008, 0x0120), "urn:");
    EXPECT_EQ(Written(*list, tsExplicitLittle), bytes);

    // Changing the byte order turns round the four bytes of the OF number 1.0 (3F800000) and
    // leaves the text of UR alone.
    const std::string big = "\x00\x08\x01\x20UR\x00\x00\x00\x00\x00\x04urn:"
                            "\x00\x66\x00\x16OF\x00\x00\x00\x00\x00\x04\x3F\x80\x00\x00"s;
    EXPECT_EQ(Written(*list, tsExplicitBig), big);
    EXPECT_EQ(Written(*Read(big, tsExplicitBig), tsExplicitLittle), bytes);
}

TEST(ElementReader, RefusesHostileLengthsAndDepths)
{
    // The header claims 7FFF, or 32767 bytes, and only three follow; the message has to name the
    // element.
    EXPECT_EQ(ErrorOf([] {
                  Read("\x10\x00\x10\x00PN\xFF\x7F"
                       "DOE"s,
                       tsExplicitLittle);
              }),
              " Group:10, Element:10, ReadData:Read Data Error:Stream read error, when read(0010,0010)");
    // FFFFFFFE is one below the mark for an undefined length, so it counts as a real length of
    // nearly 4 GiB.
    EXPECT_THROW(Read("\x28\x00\x06\x30\xFE\xFF\xFF\xFF\x01\x00"s, tsImplicitLittle), std::runtime_error);

    std::string nested;
    // Each round opens a sequence and an item inside it and closes neither, which gives 100000
    // levels.
    for (int i = 0; i < 100000; ++i)
        nested += "\x08\x00\x40\x11\xFF\xFF\xFF\xFF\xFE\xFF\x00\xE0\xFF\xFF\xFF\xFF"s;
    EXPECT_NE(ErrorOf([&] { Read(nested, tsImplicitLittle); }).find("nested too deeply"), std::string::npos);
}

TEST(ReceivedData, CommandEndsWhereTheDataSetBegins)
{
    TDicomAttributes command;
    command.AddVariant(0x0000, 0x0002, "1.2.840");
    command.AddVariant(0x0000, 0x0100, 0x0001);
    command.AddAllGrouplength(tsImplicitLittle);
    const TList data = EveryType();
    const std::string bytes = Written(command, tsImplicitLittle) + Written(*data, tsImplicitLittle);
    TMemoryStream stream({bytes.begin(), bytes.end()});

    TDicomAttributes received, rest;
    received.ReadDataPDUCommand(0, stream, tsImplicitLittle);
    // The group length is read but not kept, so only the two elements added by hand count.
    EXPECT_EQ(received.GetCount(), 2);
    EXPECT_EQ(received.getInteger(0x0000, 0x0100), 1);
    rest.ReadDataPDUData(stream.Position(), stream, tsImplicitLittle, false);
    EXPECT_EQ(Dump(rest), Dump(*data));

    // 20 bytes hold the group length (12) and the header of the next element (8), but nothing of
    // its value.
    stream.SetSize(20);
    EXPECT_EQ(
        ErrorOf([&] { TDicomAttributes().ReadDataPDUCommand(0, stream, tsImplicitLittle); }).substr(0, 42),
        "ReadDataPDUCommand:Read Data Error:Stream ");
}
