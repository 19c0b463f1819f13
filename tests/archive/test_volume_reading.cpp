/*
 * Fills Firebird volumes of several table layouts with a few rows and checks which images the
 * reader makes of them. Listed() runs a complete load and turns the result into one line of text,
 * so a test compares order, numbering, joined data and properties at once. The tests vary the
 * rows, the list of deleted images, the replacement properties and the atlas selection, and
 * finally see volumes refused.
 */
#include "archive/databases/image_volume_reader.h"
#include "archive/saving_databases.h"
#include "support/files.h"

#include <QTemporaryDir>

#include <gtest/gtest.h>

namespace {

constexpr TProtocolLoadDB_ID Study{-1, 5, 7, ptDiagnost, 1};

// The study has two pairs of numbers: 15 and 17 are those in the volume's rows, while 5 and 7 in
// Study turn up in the error message.
TLoadImageProtocolData StudyData()
{
    TLoadImageProtocolData data;
    data.NumberKartImg = 15;
    data.NumberIsslImg = 17;
    return data;
}

// What the reader lists, as "series/image:data", cine loops with a "k".
QString Listed(const TOpenDatabase &file, const TImageDeletedList *deleted = nullptr,
               const TImagePropsList *properties = nullptr, const std::optional<TAtlasImages> &atlas = {})
{
    TImageLoadList list;
    TdtbLoadImagesFB reader(file.FileName(), properties, deleted, list, atlas);
    QString error;
    EXPECT_TRUE(reader.LoadImages(Study, StudyData(), error)) << error.toStdString();
    const QTemporaryDir folder;
    const QString name = folder.filePath("image");
    QStringList images;
    // All images are written to the same file name, so each is read back before the next one is
    // fetched. A still of series 1, number 4, with data "A" and properties "p" becomes "1/4:Ap".
    for (const TImageData *image = list.FirstImage(); image; image = list.NextImage()) {
        image->GetImage(name);
        const TRetrieveImageData &data = image->RetrieveData();
        images += QString("%1%2/%3:%4%5")
                      .arg(data.Kino ? "k" : "")
                      .arg(data.NumberSerii)
                      .arg(data.NumberIsobr)
                      .arg(QString(FileBytes(name)), QString::fromStdString(data.ImageProps));
    }
    return images.join(' ');
}

} // namespace

TEST(VolumeReading, OldestVolumesGiveEveryFrame)
{
    // Series 1 to 5: frames one by one, two frames, three kinds of AVI file, the last in pieces.
    const TOpenDatabase file(QString(VolumeTablesVersion0) + R"(
        insert into N_DISK values (' 3 ');
        insert into ISOBR values (15, 17, 4, '2001-01-01', 'p', 'A', null);
        insert into ISOBR values (15, 17, 3670018, '2001-01-01', null, 'B', null);
        insert into ISOBR values (15, 18, 5, '2001-01-01', null, 'another study', null);
        insert into ISOBR_SR values (15, 17, 33554433, 2, '2001-01-01', null, 'b');
        insert into ISOBR_SR values (15, 17, 33554433, 1, '2001-01-01', null, 'a');
        insert into ISOBR_SR values (15, 17, 33554433, 3, '2001-01-01', null, 'c');
        insert into ISOBR_SR values (15, 17, 33554434, 1, '2001-01-01', null, 'd');
        insert into ISOBR_SR values (15, 17, 33554434, 2, '2001-01-01', null, 'e');
        insert into ISOBR_SR values (15, 17, 33554435, -7, '2001-01-01', null, 'f');
        insert into ISOBR_SR values (15, 17, 33554436, -8, '2001-01-01', null, 'g');
        insert into ISOBR_SR values (15, 17, 33554437, -2147483648, '2001-01-01', null, 'h');
        insert into ISOBR_SR values (15, 17, 33554437, -2147483646, '2001-01-01', null, 'j');
        insert into ISOBR_SR values (15, 17, 33554437, -2147483647, '2001-01-01', null, 'i');
    )");
    // The frames a, b, c were inserted as 2, 1, 3 and h, i, j out of order as well, so the
    // expected text proves that pieces are joined by ascending number, even from the smallest int
    // upwards.
    const QString stills = "1/4:Ap 3/2:B", kinos = "k-1/33554433:abc k-1/33554434:de k-1/33554435:f "
                                                   "k-1/33554436:g k-1/33554437:hij";
    EXPECT_EQ(Listed(file), stills + ' ' + kinos);
    // Deleting a loop takes one ID, after which none of its frames may appear.
    const TImageDeletedList deleted{TIsobrDBID::CreateIDIsobrKinoVer0(15, 17, 33554434, 3).GetIDStr()};
    EXPECT_EQ(Listed(file, &deleted), QString(stills + " " + kinos).remove("k-1/33554434:de "));
    // The first text selects stills, the second cine loops, and "x", not being a number, is passed
    // over. If only one text is filled, images of the other kind are left out; if both are empty,
    // nothing is filtered.
    EXPECT_EQ(Listed(file, nullptr, nullptr, TAtlasImages{"4, x", ""}), "1/4:Ap");
    EXPECT_EQ(Listed(file, nullptr, nullptr, TAtlasImages{"", "1,4"}), "k-1/33554433:abc k-1/33554436:g");
    EXPECT_EQ(Listed(file, nullptr, nullptr, TAtlasImages{}), stills + ' ' + kinos);

    TImageLoadList list;
    TdtbLoadImagesFB reader(file.FileName(), nullptr, nullptr, list);
    // Study 15.17 is expected twice, having rows in both ISOBR and ISOBR_SR; repeats are not
    // removed.
    EXPECT_EQ(reader.GetProtocolIDList(), (std::vector<QString>{"1.15.17", "1.15.18", "1.15.17"}));
    // The number is stored as text with blanks around it and must still be read as 3.
    EXPECT_EQ(reader.VolumeID(), 3);
}

// Here stills and loops share one table. Rows with 0 in the sixth column are stills, the others
// pieces of a loop, joined in ascending order although 1, 3, 5 leaves gaps.
TEST(VolumeReading, OlderVolumesContinueTheirCineLoops)
{
    const TOpenDatabase file(QString(VolumeTablesVersion1) + R"(
        insert into N_DISK values ('4', 1);
        insert into ISOBR values (1, 15, 17, 2, 1, 0, '2001-01-01', 'p', 'A', null);
        insert into ISOBR values (2, 15, 17, 2, 1, 1, '2001-01-01', null, 'a', null);
        insert into ISOBR values (3, 15, 17, 2, 1, 3, '2001-01-01', null, 'b', null);
        insert into ISOBR values (4, 15, 17, 2, 1, 5, '2001-01-01', null, 'c', null);
        insert into ISOBR values (5, 15, 17, 2, 2, 0, '2001-01-01', 'p', 'B', null);
    )");
    EXPECT_EQ(Listed(file), "2/1:Ap 2/2:Bp k2/1:abc");
    // Keys are the volume number and the row's ID. For 4.5 the new text takes the place of "p",
    // while the empty one for 4.1 leaves "p" standing. Deleting 4.2, the first piece, removes the
    // whole loop.
    const TImagePropsList properties{{"4.5", "new"}, {"4.1", ""}};
    const TImageDeletedList deleted{"4.2"};
    EXPECT_EQ(Listed(file, &deleted, &properties), "2/1:Ap 2/2:Bnew");
}

TEST(VolumeReading, UnknownVolumesAreRefused)
{
    const TOpenDatabase file(VolumeTables(1) + "update N_DISK set DBVERSION = 3;");
    TImageLoadList list;
    QString error;
    EXPECT_FALSE(TdtbLoadImagesFB(file.FileName(), nullptr, nullptr, list).LoadImages(Study, {}, error));
    EXPECT_EQ(error, "Неизвестная версия \"3\" БД изображений \"" + file.FileName() + "\".");
    // With an accepted version number the reader gets further and fails on the tables instead.
    // Only the start of the message is compared, as the engine's own text may follow.
    Ask(file, "update N_DISK set DBVERSION = 1");
    EXPECT_FALSE(TdtbLoadImagesFB(file.FileName(), nullptr, nullptr, list).LoadImages(Study, {}, error));
    EXPECT_TRUE(error.startsWith("Ошибка чтения изображений из БД (карточка №5, протокол №7).\r\n"));
}
