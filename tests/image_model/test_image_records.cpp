/*
 * Pins the stored byte layout of three record types by comparing their saved form with hex text.
 * Each test fills a record, turns it into hex through SaveToStream, and reads the same hex back
 * through LoadFromStream, so writer and reader are held to one layout. Numbers are stored with the
 * lowest byte first. The expected strings are the stored format itself: if one has to change, data
 * saved earlier no longer reads the same way.
 */
#include "image_model/image/image_types.h"

#include <QByteArray>

#include <gtest/gtest.h>

namespace {

template <class T>
QByteArray Written(const T &record)
{
    TMemoryStream stream;
    record.SaveToStream(stream);
    return QByteArray(reinterpret_cast<const char *>(stream.Bytes().data()), stream.Size()).toHex();
}

template <class T>
T Read(const QByteArray &hex)
{
    // The stream is given a pointer into these bytes, so they stay in a named variable until
    // loading is done.
    const QByteArray bytes = QByteArray::fromHex(hex);
    TViewStream stream(
        {reinterpret_cast<const std::uint8_t *>(bytes.data()), static_cast<std::size_t>(bytes.size())});
    T record;
    record.LoadFromStream(stream);
    return record;
}

TEST(ImageRecords, IdentitiesOfEveryVersion)
{
    // Version and serial number, four bytes each, lead every identity. Version 0 then adds one
    // byte for kino and three numbers, so 10, 20, 5 end as 0a000000 14000000 05000000; versions 1
    // and 2 add one number, where -2 becomes feffffff.
    struct {
        TIsobrDBID ID;
        const char *Text, *Bytes;
    } const cases[] = {
        {TIsobrDBID::CreateIDIsobrVer0(10, 20, 5, 3), "3.10.20.0.5",
         "0000000003000000000a0000001400000005000000"},
        {TIsobrDBID::CreateIDIsobrKinoVer0(10, 20, 5, 3), "3.10.20.1.5",
         "0000000003000000010a0000001400000005000000"},
        {TIsobrDBID::CreateIDIsobrVer1(-2, 3), "3.-2", "0100000003000000feffffff"},
        {TIsobrDBID::CreateIDIsobrVer2(77, 3), "3.77", "02000000030000004d000000"},
    };
    for (const auto &one : cases) {
        EXPECT_EQ(one.ID.GetIDStr(), one.Text);
        EXPECT_EQ(Written(one.ID), one.Bytes);
        EXPECT_TRUE(Read<TIsobrDBID>(one.Bytes) == one.ID) << one.Text;
        for (const auto &other : cases)
            EXPECT_EQ(one.ID == other.ID, &one == &other);
    }
    // With a version it does not know, the record writes just the eight common bytes, and equality
    // is false even against itself.
    TIsobrDBID unknown;
    unknown.DBVersion = 5;
    EXPECT_EQ(Written(unknown), "0500000000000000");
    EXPECT_FALSE(unknown == unknown);
    // The second number breaks off after two of its four bytes; an identity cut short throws
    // instead of being filled with zeros.
    EXPECT_ANY_THROW(Read<TIsobrDBID>("020000000300"));
}

TEST(ImageRecords, ImageToFetch)
{
    TRetrieveImageData data;
    data.ProtocolStudyID = {1, 2, 3, ptOperacya, 4};
    data.ImageDBID = TIsobrDBID::CreateIDIsobrVer2(5, 6);
    data.NumberSerii = 7;
    data.NumberIsobr = 8;
    data.Kino = true;
    data.ImageDateTime = 1.5;
    data.Marker = "ab";
    // The study's type is one byte of four in this record, and one byte in its own.
    const QByteArray bytes = "0100000002000000030000000200000004000000"
                             "020000000600000005000000"
                             "070000000800000001000000000000f83f"
                             "02000000616200000000";
    EXPECT_EQ(Written(data), bytes);
    EXPECT_EQ(Written(Read<TRetrieveImageData>(bytes)), bytes);
    EXPECT_EQ(Written(data.ProtocolStudyID), "0100000002000000030000000204000000");
}

TEST(ImageRecords, StudyToLoad)
{
    TLoadImageProtocolData study;
    study.NumberKartImg = 1;
    study.ImageDBFilesList = {"a", ""};
    study.StudyType = 12;
    // The name is stored as UTF-16 behind a count of characters, not bytes: 01000000, then 1604
    // for U+0416. The file names above take one byte per letter.
    study.PatientName = "Ж";
    study.PatientSex = u'м';
    const QByteArray bytes = "0100000000000000" // card, study
                             "02000000010000006100"
                             "00000000" // files
                             "0000000000000000"
                             "00000000" // updated, UID
                             "0c"
                             "00000000"
                             "00000000" // kind, its name, department
                             "0000000000000000"
                             "00000000"
                             "00000000" // date, physician, archive number
                             "010000001604"
                             "0000000000000000"
                             "3c04"
                             "00000000"; // patient
    EXPECT_EQ(Written(study), bytes);
    EXPECT_EQ(Written(Read<TLoadImageProtocolData>(bytes)), bytes);

    // What a record lacks is empty, whatever its counts claim.
    const auto damaged = Read<TLoadImageProtocolData>("0100000000000000ffffff7fffffff7f6100");
    // Both the number of files and the length of the first name claim 0x7fffffff, yet two bytes,
    // 61 00, follow. The list must end with the one name that is there, without its zero byte, and
    // loading must not throw.
    EXPECT_EQ(damaged.ImageDBFilesList, std::vector<QString>{"a"});
    EXPECT_EQ(damaged.PatientName, "");
}

} // namespace
