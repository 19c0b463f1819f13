/*
 * These tests pin down how a list keeps its elements by tag and how an element converts, refuses
 * and copies values. Adding a tag that exists returns the element already there, so several tests
 * call Add again just to reach it. The element's type, which follows from its tag, decides which
 * setters work and how a number becomes text.
 */
#include "dicom/element_list.h"
#include "imaging/frame.h"

#include "support/errors.h"

#include <gtest/gtest.h>

TEST(Elements, AreFoundInWhateverOrderTheyCame)
{
    TDicomAttributes list;
    // Tags arrive in descending order and must come out ascending. Groups above 0x7FFF are
    // included because a signed 16-bit comparison would put 0x8001 first.
    for (const std::uint16_t group : {0x8001, 0x7FE1, 0x0028, 0x0008})
        list.Add(std::make_unique<TDicomAttribute>(&list, group, std::uint16_t{0x0010}));
    for (const std::uint16_t group : {0x0008, 0x0028, 0x7FE1, 0x8001})
        ASSERT_TRUE(list.GetItem(group, 0x0010));
    EXPECT_EQ(list.GetItem(0x0028, 0x0011), nullptr);
    EXPECT_EQ(list.GetItemByIndex(0)->Group(), 0x0008);
    EXPECT_EQ(list.GetItemByIndex(3)->Group(), 0x8001);

    EXPECT_EQ(&list.Add(0x0028, 0x0010), list.GetItem(0x0028, 0x0010));
    list.Remove(0x0028, 0x0010);
    EXPECT_EQ(list.GetCount(), 3);
    // Reading a tag that is absent gives 0 or an empty string instead of an error.
    EXPECT_EQ(list.getInteger(0x0028, 0x0010), 0);
    EXPECT_EQ(list.GetString(0x0028, 0x0010), "");
}

TEST(Elements, ValuesConvertBetweenTypes)
{
    TDicomAttributes list;
    TDicomAttribute &rows = list.Add(0x0028, 0x0010); // US
    // Writing past the end fills the gap, so setting index 2 of an empty element also creates
    // zeros at 0 and 1.
    rows.SetAsInteger(2, 7);
    EXPECT_EQ(rows.GetAsStrings(), "0\\0\\7");
    // A float is cut toward zero for an integer type: -3.9 becomes -3, not -4.
    rows.SetAsFloat(0, -3.9);
    rows.SetAsString(1, "12");
    // An empty string leaves a numeric value as it was, here 7. For the text element below it
    // removes the value, and the count drops to 0.
    rows.SetAsString(2, ""); // nothing typed
    EXPECT_EQ(rows.GetAsStrings(), "-3\\12\\7");
    EXPECT_EQ(ErrorOf([&] { rows.SetAsString(0, "x"); }), "'x' is not a valid integer value");

    TDicomAttribute &name = list.Add(0x0010, 0x0010); // PN
    name.SetAsFloat(0, 2.5);
    EXPECT_EQ(name.GetAsFloat(0), 2.5);
    name.SetAsInteger(0, 41);
    EXPECT_EQ(name.GetAsInteger(0), 41);
    name.SetAsString(0, "");
    EXPECT_EQ(name.GetCount(), 0);

    TDicomAttribute &spacing = list.Add(0x0028, 0x0030); // DS
    spacing.SetAsFloat(1, 0.3);
    spacing.SetAsInteger(0, -7);
    // Numbers set on a decimal string get two decimals and no leading zero, so 0.3 reads ".30".
    EXPECT_EQ(list.GetString(0x0028, 0x0030), "-7.00\\.30");
    EXPECT_EQ(spacing.GetAsInteger(0), -7);
    EXPECT_EQ(spacing.GetAsFloat(5), 0);

    TDicomAttribute &sign = list.Add(0x0018, 0x9219); // SS
    sign.SetAsInteger(0, -300);
    EXPECT_EQ(sign.GetAsInteger(0), -300);
}

TEST(Elements, RefuseWhatTheirTypeCannotHold)
{
    TDicomAttributes list;
    EXPECT_EQ(ErrorOf([&] { list.AddVariant(0x0008, 0x1115, "x"); }), "AnsiString can not assign to the tag");
    EXPECT_EQ(ErrorOf([&] { list.AddVariant(0x0010, 0x0030, 1); }),
              "Integer can not assign to the tag==>0010:0030");
    EXPECT_EQ(ErrorOf([&] { list.Add(0x0010, 0x0030).SetAsFloat(0, 1); }), "Float can not assign to the tag");
    EXPECT_EQ(ErrorOf([&] { list.Add(0x0010, 0x0010).SetAsDatetime(1, 1); }),
              "Datetime can not assign to the tag");
    // The refused date at index 1 had already extended the element, hence two values.
    EXPECT_EQ(list.Add(0x0010, 0x0010).GetCount(), 2);
    EXPECT_EQ(ErrorOf([&] { list.Add(0x0010, 0x0010).AddOBData({}); }), "Element is not OB type");
    EXPECT_THROW(list.Add(0x0010, 0x0010).GetAsString(-1), std::out_of_range);
}

TEST(Elements, CopiesAreDeepAndLeaveThePixelsBehind)
{
    // Held by pointer so that it can be destroyed before the copy is read; anything still shared
    // with the source would then dangle.
    auto source = std::make_unique<TDicomAttributes>();
    source->Add(0x0008, 0x1115).AddItem().AddVariant(0x0020, 0x000E, "1.2.3");
    source->Add(0x0042, 0x0011).AddOBData(TByteBuffer::Zeroed(3));
    source->Add(0x0010, 0x0030).SetAsDatetime(0, EncodeDate(1965, 4, 3));
    source->Add(0x7FE0, 0x0010).AddFrame(std::make_unique<TDicomImageData>(std::size_t{4}));
    TDicomAttributes copy;
    copy.Assign(*source);
    source.reset();
    EXPECT_EQ(copy.GetItem(0x0008, 0x1115)->GetAttributes(0)->GetString(0x0020, 0x000E), "1.2.3");
    EXPECT_EQ(copy.GetItem(0x0042, 0x0011)->GetOBData(0)->Size(), 3u);
    EXPECT_EQ(copy.GetItem(0x0010, 0x0030)->GetAsDatetime(), EncodeDate(1965, 4, 3));
    // The pixel element itself is copied, but without its frames.
    EXPECT_EQ(copy.GetItem(0x7FE0, 0x0010)->GetCount(), 0);

    std::vector<std::string> lines;
    copy.ListAttrinute("", lines);
    EXPECT_EQ(lines[0], "(0008,1115) - ReferencedSeriesSequence (SQ, 1) = Sequence Data");
    EXPECT_EQ(lines[1], "-----------0------------");
    // Elements inside a sequence item are listed after a line with the item's index, and are
    // marked with ">>".
    EXPECT_EQ(lines[2], ">>(0020,000E) - SeriesInstanceUID (UI, 1) = 1.2.3");
}
