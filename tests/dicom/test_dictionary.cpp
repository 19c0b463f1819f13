/*
 * Looks up entries of the DICOM dictionary by tag and by ID, and turns VR names into codes and
 * back. The dictionary is one table reached through DicomDictionary(), and lookups hand out
 * references to entries. A tag or ID it does not hold yields one shared entry for the unknown
 * instead of an error, so the tests for this compare addresses and not contents.
 */
#include "dicom/dictionary/dictionary.h"

#include <gtest/gtest.h>

#include <set>

TEST(Dictionary, FindsElementsByTag)
{
    struct {
        std::uint32_t Tag;
        std::uint8_t VR;
        std::string_view Description, VM;
    } const cases[] = {
        {0x00280010, vrUS, "Rows", "1"},
        {0x00280030, vrDS, "PixelSpacing", "2"},
        {0x00289110, vrSQ, "PixelMeasuresSequence", "1"},
        {0x00281101, vrUS_SS, "RedPaletteColorLookupTableDescriptor", "3"},
        {0x00283006, vrUS, "LUTData", "1-n"},
        {0x7FE00010, vrOW_OB, "PixelData", "1"},
        {0x60043000, vrOW, "OverlayData", "1"},  // a repeat of group 6000
        {0x50003000, vrOW_OB, "CurveData", "1"}, // curves: the first group only
        {0x00090016, vrLO, "TianiSOPClassUID", "1"},
        {0x00110010, vrCS, "SiemensData", "1"},  // claimed by two makers: the first wins
        {0x00430010, vrLO, "Window value", "1"}, // holds "GEMS_PARM_01" in real files, never a number
        {0x00430060, vrIS, "slop_int_10...slop_int_17", "8"},
        {0x28130110, vrSQ, "DatasetAllData", "1-n"},
        {0x28090044, vrPN, "LIMIT8", "1"},
        {0xFFFEE0DD, vrNone, "SequenceDelimitationItem", "1"},
    };
    for (const auto &c : cases) {
        const TDDictEntry &entry = DicomDictionary().GetItemByGroupElement(c.Tag);
        // A tag in a repeated group answers with itself: 60043000 must not come back as 60003000.
        EXPECT_EQ(entry.Tag, c.Tag);
        EXPECT_EQ(entry.getVR(), VRName(c.VR)) << c.Description;
        EXPECT_EQ(entry.Description, c.Description);
        EXPECT_EQ(entry.VM, c.VM) << c.Description;
    }
    EXPECT_EQ(DicomDictionary().GetItemByGroupAndElement(0x7FE0, 0x0010).Text(), "7FE0:0010(PixelData)");
}

TEST(Dictionary, SharesOneEntryForAllUnknownTags)
{
    for (const std::uint32_t tag : {0x600A3000u, 0x50023000u, 0x00080002u, 0xFFFFFFFFu})
        EXPECT_EQ(&DicomDictionary().GetItemByGroupElement(tag), &UnknownDictEntry()) << std::hex << tag;
    // Element 0000 of a group without an entry of its own falls back to the common group length
    // entry; group 0002 has its own.
    EXPECT_EQ(&DicomDictionary().GetItemByGroupElement(0x00190000), &GroupLengthDictEntry());
    EXPECT_EQ(GroupLengthDictEntry().VR, vrUL);
    EXPECT_EQ(DicomDictionary().GetItemByGroupElement(0x00020000).Description, "MetaElementGroupLength");
}

TEST(Dictionary, FindsEveryEntryByItsTagAndItsID)
{
    const TDDictArray &dictionary = DicomDictionary();
    // Two entries with the same tag or the same ID would fail here, since a lookup can give only
    // one of them.
    for (int i = 0; i < dictionary.Count(); ++i) {
        const TDDictEntry &entry = dictionary.GetItem(i);
        EXPECT_EQ(&dictionary.GetItemByGroupElement(entry.Tag), &entry) << entry.Text();
        EXPECT_EQ(&dictionary.GetItemByContant(entry.ID), &entry) << entry.Text();
    }
}

// Command sets are built with these numbers.
TEST(Dictionary, KeepsTheFixedIDs)
{
    const std::pair<int, std::uint32_t> cases[] = {{0, 0x00000000},   {1, 0x00000002},   {8, 0x00000800},
                                                   {24, 0x00001031},  {27, 0x00020000},  {31, 0x00020010},
                                                   {62, 0x00080016},  {78, 0x00080052},  {147, 0x00100010},
                                                   {425, 0x0020000D}, {430, 0x00200013}, {1509, 0x00090016}};
    for (const auto &[id, tag] : cases)
        EXPECT_EQ(DicomDictionary().GetItemByContant(id).Tag, tag) << id;
    // IDs have gaps: 1189 is unknown although 1509 above is in use, and it has to answer like a
    // negative or far too large ID.
    for (const int id : {-1, 1189, 1514, 1999, 1000000})
        EXPECT_EQ(&DicomDictionary().GetItemByContant(id), &UnknownDictEntry()) << id;
}

TEST(VRTable, TurnsNamesIntoCodesAndBack)
{
    EXPECT_EQ(vrDT, 28); // the codes are stored
    // The way back works only while no two codes share a name.
    for (std::uint8_t code = 0; code < vrCount; ++code)
        EXPECT_EQ(VRCodeOfName(VRName(code)), code);
    EXPECT_EQ(VRCodeOfName("??"), vrCS);
    // Lower case, too short and too long names are unknown, and so are bytes above 7F, which are
    // negative where char is signed.
    for (const std::string_view name : {"UN", "ow", "ZZ", "\xFF\x80", "O", "", "OWN"})
        EXPECT_EQ(VRCodeOfName(name), vrUnknown) << name;
    EXPECT_EQ(VRName(200), "UNKNOWN");
}
