/*
 * Checks the reference tables against a real database that others write to as well, which RunSQL
 * and direct transactions imitate. Data sets and lookups share what has been read until
 * CloseDataSets asks for a new reading, and a row still being typed has to survive that. Pictures
 * of templates follow another rule: they are compared with the database whenever they are asked
 * for. Lexeme groups can be open in several data sets at once, and these see each other's posted
 * rows.
 */
#include "foundation/controls/grid/db_grid.h"
#include "platform/files/byte_stream.h"
#include "support/dialog_answers.h"
#include "support/host_database.h"
#include "viewer/module/lexem_images.h"
#include "viewer/module/reference_tables.h"

#include <QTest>

#include <gtest/gtest.h>

#include <thread>

TEST(ReferenceTables, GiveNewRowsAFreeNumber)
{
    THostDatabase host("insert into DICOM_SERVERS values (4, 'PACS', 'Архив', 'pacs', 104, 1);");
    TReferenceTables tables(&host.Connection);
    TkivClientDataSet &printers = tables.GetDICOMPrintersDataSet();
    // Leaves the new row unposted, so that the caller can fill in more fields and then post or
    // cancel it.
    const auto append = [](TkivClientDataSet &table, const char *description) {
        table.Append();
        table.FieldByName("DESCRIPTION").SetValue(description);
    };
    // A cancelled row uses up no number: the table is still empty, and the second attempt gets 1
    // again.
    for (int i = 0; i < 2; ++i) {
        append(printers, "отменён");
        EXPECT_EQ(printers.FieldByName("ID").AsInteger(), 1);
        printers.Cancel();
    }
    append(printers, "Плёнка");
    printers.FieldByName("MY_AETITLE").SetValue("ARM");
    printers.Post();

    // Another workstation is quicker.
    TkivClientDataSet &servers = tables.GetDICOMServersDataSet();
    append(servers, "Новый");
    // The highest number in the table is 4, so the row is shown with 5 before it is stored.
    EXPECT_EQ(servers.FieldByName("ID").AsInteger(), 5);
    host.RunSQL("insert into DICOM_SERVERS values (5, 'OTHER', 'Чужой', 'other', 104, null);");
    // Number 5 has been taken in the meantime, so posting moves the row on to 6 instead of failing
    // or overwriting the other one.
    servers.Post();
    EXPECT_EQ(host.RunSQL("select ID || DESCRIPTION || RETRIEVEPROTOCOL from DICOM_SERVERS where ID <> 5;"
                          "select ID || DESCRIPTION || MY_AETITLE from DICOM_PRINTERS;")
                  .toStdString(),
              "4Архив1 6Новый0 1ПлёнкаARM");

    EXPECT_EQ(tables.GetDICOMPrinters(), (TReferenceItems{{1, "Плёнка"}}));
    EXPECT_EQ(tables.GetDICOMPrinterData(1)->MyAETitle, "ARM");
    EXPECT_FALSE(tables.GetDICOMPrinterData(2));
    // The row with number 5 came from outside; after this call the list is read again and contains
    // it.
    tables.CloseDataSets();
    host.RunSQL("update DICOM_SERVERS set DESCRIPTION = 'Свой' where ID = 5;");
    EXPECT_EQ(tables.GetDicomServers(), (TReferenceItems{{4, "Архив"}, {5, "Свой"}, {6, "Новый"}}));
    EXPECT_EQ(tables.GetDicomServerData(4)->SendMode, smCGet);
    EXPECT_EQ(tables.GetDicomServerData(4)->HostName, "pacs");
}

TEST(ReferenceTables, AreReadAnewUnderTheHandsOfWhoeverEditsThem)
{
    THostDatabase host("insert into DICOM_SERVERS values (4, 'PACS', 'Архив', 'pacs', 104, 1);");
    TReferenceTables tables(&host.Connection);
    const TkivClientDataSet &servers = tables.GetDICOMServersDataSet();
    TkivClientDataSet &printers = tables.GetDICOMPrintersDataSet();
    printers.Append();
    printers.FieldByName("DESCRIPTION").SetValue("Плёнка");
    host.RunSQL("insert into DICOM_SERVERS values (5, 'NEW', 'Новый', 'new', 104, 1);");
    // The servers are idle and are read again, which gives 2 rows. The printers have an unposted
    // row, so their reading has to wait.
    tables.CloseDataSets();
    EXPECT_EQ(servers.RecordCount(), 2);
    EXPECT_EQ(printers.FieldByName("DESCRIPTION").AsString(), "Плёнка");
    printers.Post();
    EXPECT_EQ(host.RunSQL("select DESCRIPTION from DICOM_PRINTERS;"), "Плёнка");
    host.RunSQL("update DICOM_PRINTERS set DESCRIPTION = 'Бумага';");
    // The reading put off by the unposted row is made up for after Post, otherwise the old text
    // would still be listed.
    EXPECT_EQ(tables.GetDICOMPrinters(), (TReferenceItems{{1, "Бумага"}})) << "read when it was typed";

    ThxDBGrid grid;
    grid.SetDataSet(&tables.GetDICOMServersDataSet());
    // While the question is open, row 4 vanishes and the tables are read anew, which leaves row 5
    // as the only one. The Yes was meant for row 4, so it must not delete row 5.
    WhenAsked([&](QWidget &question) {
        host.RunSQL("delete from DICOM_SERVERS where ID = 4;");
        tables.CloseDataSets();
        Click(question, "Yes");
    });
    QTest::keyClick(&grid, Qt::Key_Delete, Qt::ControlModifier);
    EXPECT_EQ(host.RunSQL("select DESCRIPTION from DICOM_SERVERS;"), "Новый") << "nobody was asked about it";
}

TEST(ReferenceTables, RetrieveProtocolIsATextForPeople)
{
    // No connection is needed, as the row is never posted.
    TReferenceTables tables(nullptr);
    TkivClientDataSet &servers = tables.GetDICOMServersDataSet();
    servers.Append();
    TField &protocol = servers.FieldByName("RETRIEVEPROTOCOL");
    EXPECT_EQ(protocol.DisplayText(), "C-MOVE");
    protocol.SetText("C-GET");
    EXPECT_EQ(protocol.AsInteger(), smCGet);
    // The texts are matched with regard to case. One that is not known clears the field instead of
    // keeping the earlier C-GET.
    protocol.SetText("c-get");
    EXPECT_TRUE(protocol.IsNull());
    EXPECT_EQ(protocol.DisplayText(), "");
    // A number without a text of its own is shown as empty.
    protocol.SetValue(2);
    EXPECT_EQ(protocol.DisplayText(), "");
}

TEST(ReferenceTables, WriteRussianNamesInLatinLetters)
{
    THostDatabase host(
        R"(insert into RUS_LAT_DECODE values (1, 'ZH', 'Ж'); insert into RUS_LAT_DECODE values (2, 'U', 'У');
        insert into RUS_LAT_DECODE values (3, 'K', 'К'); insert into RUS_LAT_DECODE values (4, '_', ' ');)");
    TReferenceTables tables(&host.Connection);
    // The table has capitals only, and small letters take its entry in lower case: Ж gives ZH and
    // ж gives zh. The space is looked up like a letter, while 2 and Ы have no entry and stay as
    // they are.
    EXPECT_EQ(tables.DecodeRusLat("Жук ж2Ы"), "ZHuk_zh2Ы");
    TkivClientDataSet &letters = tables.GetRusLatTableDataSet();
    letters.Append();
    letters.FieldByName("RUS_CHARS").SetValue("Ы");
    letters.FieldByName("LAT_CHARS").SetValue("Y");
    letters.Post();
    QString decoded;
    // Decoding has to work outside the thread that edits the table, and to know the letter just
    // posted.
    std::thread([&] { decoded = tables.DecodeRusLat("Ы"); }).join();
    EXPECT_EQ(decoded, "Y");

    letters.Append();
    letters.FieldByName("RUS_CHARS").SetValue("Э");
    letters.FieldByName("LAT_CHARS").SetValue("E");
    tables.CloseDataSets();
    host.RunSQL("update RUS_LAT_DECODE set LAT_CHARS = 'J' where RUS_CHARS = 'Ж';");
    // The unposted Э holds up the new reading, yet the letters already read must go on being
    // decoded.
    EXPECT_EQ(tables.DecodeRusLat("У"), "U");
    tables.GetRusLatTableDataSet(); // another window shows it, too
    letters.Post();
    // Posting lets both changes through: J from the update made outside and E from the row that
    // was typed.
    EXPECT_EQ(tables.DecodeRusLat("ЖЭ"), "JE");
}

TEST(ReferenceTables, ReadATemplatesPictureWhenItHasChanged)
{
    TIsobr picture;
    picture.CreateIsobrBuffer(30, 20, 24);
    picture.SetScaleX(0.25);
    TMemoryStream stream;
    picture.SaveImageToArhiveStream(stream);
    THostDatabase host(R"(insert into DGN_PROTEZ_KATALOG values (1, 0, 'Бедро', 1, null);
        insert into DGN_PROTEZ_KATALOG values (2, 0, 'Колено', 2, null);)");
    // Writes the bytes directly to row 1, past the tables, as another workstation would. The inner
    // block ends the query before the transaction is committed.
    const auto store = [&host](const QByteArray &bytes) {
        TIBTransaction transaction(host.Connection);
        transaction.StartTransaction();
        {
            TIBSQL query(host.Connection, transaction,
                         "update DGN_PROTEZ_KATALOG set IMAGE = :IMAGE where ID = 1");
            query.SetParam("IMAGE", bytes);
            query.ExecQuery();
        }
        transaction.Commit();
    };
    TReferenceTables tables(&host.Connection);
    const QByteArray record(reinterpret_cast<const char *>(stream.Bytes().data()), stream.Size());
    // Half a record cannot be decoded. The failure must not be remembered, so the whole record
    // stored next is read normally.
    store(record.left(record.size() / 2));
    EXPECT_ANY_THROW(tables.GetProtezImage(1)); // and is tried again
    store(record);
    const IIsobr image = tables.GetProtezImage(1);
    EXPECT_EQ(image->Width(), 30);
    EXPECT_EQ(image->ScaleX(), 0.25);
    // An unchanged picture comes back as the same object.
    EXPECT_EQ(tables.GetProtezImage(1), image);
    // Empty bytes count as no picture, just like the null in row 2, and replace the one read
    // before. Row 3 does not exist and gives null.
    store({});
    EXPECT_TRUE(tables.GetProtezImage(1)->Empty());
    EXPECT_TRUE(tables.GetProtezImage(2)->Empty());
    EXPECT_FALSE(tables.GetProtezImage(3));
}

TEST(LexemImages, SeveralGroupsAreEditedAtOnce)
{
    THostDatabase host(R"(
        insert into DGN_LEX_IMG values (1, 7, 43, 'легкие', 1, 1500, -600, null, null, null);
        insert into DGN_LEX_IMG values (2, 8, 43, 'чужой', 2, 2000, 300, null, null, null);
        insert into DGN_LEX_IMG values (3, 7, 48, 'L', 1, null, null, null, null, null);
        alter sequence GET_ID_DGN_LEX_IMG restart with 100;)");
    TLexemImages lexems(&host.Connection);
    // The first two are opened on the same group, so that a row posted through one can be looked
    // for in the other.
    const auto windows = lexems.EditGroup(7, lgWindows), same = lexems.EditGroup(7, lgWindows),
               markers = lexems.EditGroup(7, lgMarkers);
    const auto append = [](TkivClientDataSet &table, const char *text) {
        table.Append();
        table.FieldByName("LEXEM_TEXT").SetValue(text);
    };
    EXPECT_EQ(windows->RecordCount(), 1);
    append(*windows, "мозг");
    // The refused row stays open for editing, so the width can be added and the same row posted
    // below.
    EXPECT_ANY_THROW(windows->Post()) << "without a width";
    windows->FieldByName("INT1").SetValue(80);
    append(*markers, "R");
    // The list covers the windows of both departments, 2 in all; the row still being typed is not
    // counted until it is posted.
    EXPECT_EQ(lexems.GetWindowWidthCenterDataList().size(), 2U);
    windows->Post();
    markers->Post();
    EXPECT_EQ(windows->RecordCount(), 2);
    // The row was posted through the other data set of this group and has to appear here, too.
    EXPECT_EQ(same->RecordCount(), 2);
    EXPECT_EQ(lexems.GetWindowWidthCenterDataList().size(), 3U);
    EXPECT_EQ(host.RunSQL("select STUDY_OTDEL_ID || ' ' || LEXEM_GROUP || ' ' || LEXEM_TEXT from DGN_LEX_IMG "
                          "where ID > 3 order by LEXEM_GROUP;"),
              "7 43 мозг 7 48 R");
}
