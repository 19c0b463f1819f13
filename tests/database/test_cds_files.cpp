/*
 * Loads data packets in binary and XML form into TkivClientDataSet and checks the rows, the change
 * log and the bytes written back. Load and Saved pass byte arrays through memory streams,
 * LoadError turns a failed load into its message, and Rows flattens a table to one string for
 * comparison. The last two tests go through real files in a temporary folder, one for columns
 * matched by name and one for peak memory.
 */
#include "database/client_dataset.h"
#include "platform/files/byte_stream.h"
#include "support/errors.h"
#include "support/files.h"
#include "support/memory.h"

#include <QTemporaryDir>

#include <gtest/gtest.h>

namespace {

// One changed row with its original, one deleted, one inserted.
const QByteArray kEveryChange = QByteArray::fromHex(
    "9619e0bd010000001800000006000400000003000000ba00024944040001000400000003d4c8ce010049000000010005"
    "5749445448020002000a0004424f524e0800080000000000034441590400060000000000024f4b020003000000000004"
    "50524f5004004b0000000100075355425459504502004900070042696e6172790001000a4348414e47455f4c4f470400"
    "820009000000020000000100000008000000030000000000000002000000040000000000000004000000015005070000"
    "00000800000700000003c6f3ea0020059206f8cc4219400b000100030000000100020250050800000001620450050900"
    "00000163");

QByteArray Saved(TkivClientDataSet &table)
{
    TMemoryStream stream;
    table.SaveToStream(stream);
    // This constructor copies the bytes, so the result outlives the local stream.
    return {reinterpret_cast<const char *>(stream.Bytes().data()), static_cast<qsizetype>(stream.Size())};
}

void Load(TkivClientDataSet &table, const QByteArray &bytes)
{
    // The stream is laid over the caller's bytes, which have to stay alive until the load returns.
    TViewStream stream(
        {reinterpret_cast<const std::uint8_t *>(bytes.constData()), static_cast<std::size_t>(bytes.size())});
    table.LoadFromStream(stream);
}

QString LoadError(const QByteArray &bytes)
{
    // A new table for each call keeps one failed load from affecting the next. The tests take an
    // empty message to mean that the load went through.
    TkivClientDataSet table;
    return QString::fromStdString(ErrorOf([&] { Load(table, bytes); }));
}

// The rows as "value,value;value,value".
std::string Rows(TkivClientDataSet &table)
{
    QStringList rows;
    // The walk moves the cursor and leaves it at the end, so a caller that needs a certain row has
    // to go there again. A null field gives an empty text between its commas, and commas inside
    // values are not escaped.
    for (table.First(); !table.Eof(); table.Next()) {
        QStringList values;
        for (int i = 0; i < table.FieldCount(); ++i)
            values.append(table.Fields(i).AsString());
        rows.append(values.join(","));
    }
    return rows.join(";").toStdString();
}

} // namespace

TEST(CdsFile, ReadsTypesAndChangesAndWritesTheSameBytes)
{
    TkivClientDataSet table;
    Load(table, kEveryChange);
    // The changed and the inserted row are visible, while the deleted one lives on in the log;
    // hence two records but three changes.
    ASSERT_EQ(table.RecordCount(), 2);
    EXPECT_EQ(table.ChangeCount(), 3);
    EXPECT_TRUE(table.FieldByName("ID").Def().Required());
    EXPECT_EQ(table.FieldByName("ФИО").Size(), 10);
    EXPECT_EQ(table.FieldByName("ФИО").AsString(), "Жук");
    EXPECT_EQ(table.FieldByName("BORN").AsDateTime(), EncodeDate(2019, 9, 3) + EncodeTime(6, 30, 0, 0));
    EXPECT_EQ(table.FieldByName("DAY").AsDateTime(), EncodeDate(2019, 9, 3));
    EXPECT_TRUE(table.FieldByName("OK").AsBoolean());
    // The length is given because the value contains a zero byte, at which a plain C string would
    // end.
    EXPECT_EQ(table.FieldByName("PROP").AsBytes(), QByteArray("\1\0\2", 3));
    // Saving comes before CancelUpdates, which empties the log that the file has to contain. It
    // also shows that reading the fields above has altered nothing.
    EXPECT_EQ(Saved(table), kEveryChange);

    table.CancelUpdates();
    // Still two rows, but other ones: the edited row has its old empty values again, the deleted
    // one is back and the inserted one is gone. Six columns make five commas.
    EXPECT_EQ(Rows(table), "7,,,,,;8,b,,,,");
}

TEST(CdsFile, DamagedOrForeignFilesRaiseTheReason)
{
    // Each shorter length is tried, from no bytes at all to one byte missing, and none may load as
    // a smaller table.
    for (qsizetype length = 0; length < kEveryChange.size(); ++length)
        EXPECT_FALSE(LoadError(kEveryChange.left(length)).isEmpty()) << length;
    // The messages are matched by a Russian word: "обрываются" for data that break off, "лишние"
    // for extra bytes after the end, "не является" for a file of another kind.
    EXPECT_TRUE(LoadError(kEveryChange.left(100)).contains("обрываются"));
    EXPECT_TRUE(LoadError(kEveryChange + "x").contains("лишние"));
    // The text is longer than a header, so it has to be refused for its content and not for its
    // length.
    EXPECT_TRUE(LoadError("PK\3\4 and so on, for longer than a header").contains("не является"));
    // Well-formed XML is not enough; the root has to be a data packet.
    EXPECT_TRUE(LoadError("<html><body/></html>").contains("не является"));

    QByteArray decimal = kEveryChange;
    // The place is found by the column's name, so the patch does not depend on the offset of that
    // column in the packet.
    decimal[decimal.indexOf("DAY") + 5] = 5;
    EXPECT_TRUE(LoadError(decimal).contains("decimal"));
    QByteArray endless = kEveryChange; // the log says that a record replaces itself
    endless[endless.indexOf("CHANGE_LOG") + 18 + 4] = 2;
    // The word is "log". Following such a record back to its original would go round forever, so
    // the loader has to notice the loop.
    EXPECT_TRUE(LoadError(endless).contains("журнал"));
}

TEST(CdsFile, XmlFormHoldsTheSame)
{
    // The %1 stands for the name, which check() fills in. The log describes the row with ID 2 as
    // one change, in agreement with its RowState of 4.
    const QByteArray body = R"(<DATAPACKET Version="2.0"><METADATA><FIELDS>
        <FIELD attrname="ID" fieldtype="i4" SUBTYPE="Autoinc"/><FIELD attrname="NAME" fieldtype="string" WIDTH="20"/>
        <FIELD attrname="BORN" fieldtype="dateTime"/><FIELD attrname="DATA" fieldtype="bin.hex" SUBTYPE="Binary"/>
        </FIELDS><PARAMS AUTOINCVALUE="9" CHANGE_LOG="2 0 4"/></METADATA><ROWDATA>
        <ROW ID="1" NAME="%1" BORN="20190903T06:30:00000" DATA="AAEC"/><ROW RowState="4" ID="2"/>
        </ROWDATA></DATAPACKET>)";
    const auto check = [&](const QByteArray &declaration, const QByteArray &name) {
        TkivClientDataSet table;
        // replace() works in place, so it gets a copy and the body keeps its %1 for the second
        // call.
        Load(table, declaration + QByteArray(body).replace("%1", name));
        EXPECT_EQ(table.RecordCount(), 2);
        EXPECT_EQ(table.ChangeCount(), 1);
        EXPECT_EQ(table.FieldByName("NAME").AsString(), "Жук");
        EXPECT_EQ(table.FieldByName("BORN").AsDateTime(), EncodeDate(2019, 9, 3) + EncodeTime(6, 30, 0, 0));
        // AAEC is base64 for the bytes 0, 1, 2, although the field type is called bin.hex.
        EXPECT_EQ(table.FieldByName("DATA").AsBytes(), QByteArray("\0\1\2", 3));
        // Appending moves to a new row, so it follows the checks that read the first one. The new
        // ID has to be 9, from AUTOINCVALUE, and not 3, the next after the largest ID present.
        table.Append();
        table.Post();
        EXPECT_EQ(table.FieldByName("ID").AsInteger(), 9);
    };
    check(R"(<?xml version="1.0" encoding="UTF-8" standalone="yes"?>)", "Жук");
    // Without a declared encoding the references 198, 243 and 234 are taken as bytes of the code
    // page and give the same three letters; as Unicode they would be Latin ones.
    check(R"(<?xml version="1.0" standalone="yes"?>)", "&#198;&#243;&#234;"); // bytes of code page 1251
    // 400 bytes end inside the first ROW, so the elements stay open.
    EXPECT_FALSE(LoadError(body.left(400)).isEmpty());
}

// Files as another program writes them.
TEST(CdsFile, FilesOfOtherProgramsLoadAndStayEqual)
{
    struct {
        const char *Name, *Bytes, *Rows;
    } const files[] = {
        {"a counter",
         "9619e0bd0100000018000000040000000000030000009c00074175746f436f640400010002000100075355425459"
         "50450200490008004175746f696e630007436f756e74727901004900000001000557494454480200020064000344"
         "444901004900000001000557494454480200020014000a506f70756c6174696f6e040001000000000001000c4155"
         "544f494e4356414c55450400010001000000",
         ""},
        {"a change log",
         "9619e0bd0100000018000000030005000000030000009b000249440400010000000000044e414d45010049000000"
         "0100055749445448020002001e000556414c5545040001000000000001000a4348414e47455f4c4f47040082000f"
         "00000001000000000000000400000002000000000000000400000003000000000000000400000004000000000000"
         "000400000005000000000000000400000004000100000007616c756d696e61e40000000400020000000b6669656c"
         "64206e6f746573420100000400030000000f7365636f6e64207368656c66203035d00500000400040000000e6120"
         "77696e646f77206672616d6539050000040005000000086e6f7465626f6f6b9a020000",
         "1,alumina,228;2,field notes,322;3,second shelf 05,1488;4,a window frame,1337;5,notebook,666"},
        {"texts in code page 1251",
         "9619e0bd0100000018000000020003000000030000004e000a536f727454797065494402000100100000000c536f"
         "7274547970654e616d6501004900100001000557494454480200020014000000000001000ecfee20e2eee7f0e0f1"
         "f2e0ede8fe000002000ecde520f1eef0f2e8f0eee2e0f2fc000002000ecde520f1eef0f2e8f0eee2e0f2fc",
         "1,По возрастанию;2,Не сортировать;2,Не сортировать"},
        {"numbers",
         "9619e0bd01000000180000000200030000000300000063000e4944464f524d4143414c434d4b5408000400000000"
         "001044455343464f524d4143414c434d4b5401004900000001000557494454480200020014000100044c43494404"
         "000100090800000000000000000000f03f034e544e00000000000000000040034c46540000000000000000084003"
         "4c544e",
         "1,NTN;2,LFT;3,LTN"},
        {"wide texts",
         "9619e0bd010000001800000002000300000003000000410002696404000100100000000763617074696f6e02004a"
         "001000010005574944544802000200fe0100000000000000000c0066006f006c006400650072000000010000000c"
         "0073006300720069007000740000000200000016006400650073006300720069007000740069006f006e00",
         "0,folder;1,script;2,description"},
    };
    for (const auto &[name, hex, rows] : files) {
        const QByteArray bytes = QByteArray::fromHex(hex);
        TkivClientDataSet table;
        Load(table, bytes);
        // Equal rows have to survive, as the repeated ID 2 in the code page texts shows. The first
        // file has columns but no rows, and it too must be saved unchanged.
        EXPECT_EQ(Rows(table), rows) << name;
        EXPECT_EQ(Saved(table), bytes) << name;
    }
}

TEST(CdsFile, OpenFromFileFillsOwnColumnsByName)
{
    const QTemporaryDir folder;
    const QString fileName = folder.filePath("words/table.cds");
    TkivClientDataSet table("words");
    table.SetFieldDefs({{"ID", ftInteger}, {"TEXT", ftString, 5}});
    table.FileName = fileName;
    TkivClientDataSet::OpenLexemDataSet(table); // no file yet
    EXPECT_TRUE(table.IsEmpty());

    TkivClientDataSet old;
    // Compared with the table above, ID is missing, GONE is extra, and Text differs in case, type
    // and size.
    old.SetFieldDefs({{"Text", ftWideString, 20}, {"GONE", ftInteger}});
    old.CreateDataSet();
    for (const char *text : {"первый", "второй"}) {
        old.Append();
        old.FieldByName("TEXT").SetValue(text);
        old.Post();
    }
    old.SaveToFile(fileName);

    int events = 0, scrolls = 0;
    // The handlers are set after the first opening, so the counts belong to the second one alone.
    table.AfterOpen = [&] { ++events; };
    table.AfterScroll = [&] { ++scrolls; };
    // A read-only table still has to take the rows of its file.
    table.ReadOnly = true;
    table.Close();
    TkivClientDataSet::OpenLexemDataSet(table);
    // This way of opening stays silent about AfterOpen but reports the new current row once, and
    // the loaded rows do not count as changes.
    EXPECT_EQ(events, 0);
    EXPECT_EQ(scrolls, 1);
    EXPECT_EQ(table.ChangeCount(), 0);
    // ID has no source column and stays null, GONE is dropped, and the six letters of "первый"
    // become five.
    EXPECT_EQ(Rows(table), ",первы;,второ"); // cut to the new size
}

TEST(CdsFile, LongTextIsHeldOnce)
{
    constexpr std::int64_t kSize = 32 << 20, kOther = 16 << 20;
    const QTemporaryDir folder;
    TkivClientDataSet table;
    table.AddField({"TEXT", ftMemo});
    table.CreateDataSet();
    table.Append();
    table.FieldByName("TEXT").SetValue(QByteArray(kSize, 'x'));
    table.Post();
    // The peak is reset after the text is stored, so building the value is not measured.
    if (!ResetPeakMemory())
        GTEST_SKIP() << "the system does not measure it";
    const std::int64_t before = PeakMemory();
    table.SaveToFile(folder.filePath("t.cds"));
    // The table's own text is part of the starting figure. A second copy of 32 MiB made while
    // saving would break the limit of 16.
    EXPECT_LT(PeakMemory() - before, kOther);
    TkivClientDataSet loaded;
    loaded.LoadFromFile(folder.filePath("t.cds"));
    EXPECT_EQ(loaded.FieldByName("TEXT").AsBytes().size(), kSize);
    // One more copy, held by the loaded table, fits into 32 + 16 = 48 MiB; a further temporary
    // copy would bring it to 64.
    EXPECT_LT(PeakMemory() - before, kSize + kOther);
}
