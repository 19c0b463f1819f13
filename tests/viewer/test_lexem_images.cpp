/*
 * Checks how TLexemImages lists, saves and deletes named entries by department and group, with
 * DGN_LEX_IMG in a host database as the store and, in the last test, a packaged file instead. The
 * database tests fill the table by SQL, work through a TLexemImages and compare its lists, or the
 * rows themselves, with what is expected. Some change the table behind the object's back or read
 * it through a second object, so that remembered entries cannot pass for stored ones.
 */
#include "platform/files/paths.h"
#include "support/host_database.h"
#include "viewer/module/lexem_images.h"

#include <QFile>
#include <QScopeGuard>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include <unistd.h>

namespace {

constexpr int Department = 7;

std::string Names(const TLexImgList &list)
{
    QStringList names;
    for (const TLexImgData &entry : list)
        names.append(entry.LexemText);
    return names.join(',').toStdString();
}

} // namespace

TEST(LexemImages, LiveInTheHostsDatabase)
{
    // Rows 1 and 2 have the sort numbers 2 and 1, so the expected list proves sorting. Row 3
    // belongs to department 8 and must be neither listed nor changed.
    THostDatabase host(R"(
        insert into DGN_LEX_IMG values (1, 7, 47, 'второй', 2, null, null, 0.5, 0.25, null);
        insert into DGN_LEX_IMG values (2, 7, 47, 'первый', 1, null, null, 0.5, null, null);
        insert into DGN_LEX_IMG values (3, 8, 47, 'чужой', 1, null, null, 0.5, null, null);
        alter sequence GET_ID_DGN_LEX_IMG restart with 100;)");
    // The length is given because the first byte is zero: read as a C string, the outline would be
    // empty.
    const QByteArray outline("\0\x98\xff", 3);
    {
        TLexemImages lexems(&host.Connection);
        EXPECT_EQ(Names(lexems.GetLexemImgList(Department, lgEtalons)), "первый,второй");
        EXPECT_FALSE(lexems.GetLexemImg(Department, lgEtalons, "первый")->Float2);
        EXPECT_FALSE(lexems.GetLexemImg(Department, lgEtalons, "Первый"));

        // An existing text is updated in its own row: the query below finds ID 1 and sort number 2
        // kept, with FLOAT2 now 4.
        lexems.SaveLexemImg(Department, lgEtalons, {.LexemText = "второй", .Float1 = 3, .Float2 = 4});
        // A new text takes the next ID, 101 after the restart with 100, and sort number 0.
        lexems.SaveLexemImg(Department, lgRegions, {.LexemText = "печень", .BlobData = outline});
        EXPECT_TRUE(lexems.DeleteLexemImg(Department, lgEtalons, "первый"));
        EXPECT_FALSE(lexems.DeleteLexemImg(Department, lgEtalons, "первый"));
        EXPECT_EQ(Names(lexems.GetLexemImgList(Department, lgEtalons)), "второй");
    }
    EXPECT_EQ(host.RunSQL("select ID || ' ' || LEXEM_GROUP || ' ' || LEXEM_TEXT || ' ' || NUMBERSORT || ' ' "
                          "|| coalesce(cast(FLOAT2 as int), '-') || ';' from DGN_LEX_IMG order by ID;")
                  .toStdString(),
              "1 47 второй 2 4; 3 47 чужой 1 -; 101 49 печень 0 -;");
    // The second object has read nothing yet, so the outline must come from the database, zero
    // byte included.
    TLexemImages restarted(&host.Connection);
    EXPECT_EQ(restarted.GetLexemImg(Department, lgRegions, "печень")->BlobData, outline);
}

TEST(LexemImages, LeaveTheRowAloneThatIsBeingEdited)
{
    THostDatabase host(R"(
        insert into DGN_LEX_IMG values (1, 7, 43, 'легкие', 1, 1500, -600, null, null, null);
        insert into DGN_LEX_IMG values (2, 7, 43, 'кости', 2, 2000, 300, null, null, null);
        alter sequence GET_ID_DGN_LEX_IMG restart with 100;)");
    TLexemImages lexems(&host.Connection);
    const auto table = lexems.EditGroup(Department, lgWindows);
    table->Last();
    table->Edit();
    table->FieldByName("LEXEM_TEXT").SetValue("кос");

    // The list gives the posted text, not the one still being typed in the table.
    EXPECT_EQ(lexems.GetWindowWidthCenterDataList().at(1).WindowCaption, "кости");
    lexems.DeleteLexemImg(Department, lgWindows, "легкие");
    EXPECT_EQ(table->State(), dsEdit);
    EXPECT_EQ(table->FieldByName("LEXEM_TEXT").AsString(), "кос");
    table->Cancel();
    lexems.SaveLexemImg(Department, lgWindows, {.LexemText = "живот", .Int1 = 400, .Int2 = 40});
    // Two rows had one deleted and one added. The table shows both changes and still stands on the
    // row that was edited.
    EXPECT_EQ(table->RecordCount(), 2);
    EXPECT_EQ(table->FieldByName("LEXEM_TEXT").AsString(), "кости");
}

TEST(LexemImages, SaveNothingOverWhatAnotherWorkstationHasMade)
{
    THostDatabase host("insert into DGN_LEX_IMG values (1, 7, 47, 'линейка', 1, null, null, 2, 2, null);"
                       "alter sequence GET_ID_DGN_LEX_IMG restart with 100;");
    TLexemImages lexems(&host.Connection);
    EXPECT_EQ(Names(lexems.GetLexemImgList(Department, lgEtalons)), "линейка");
    // The row known to the object as ID 1 now has another text. Saving by the remembered ID would
    // overwrite it, so the save has to add a row.
    host.RunSQL("update DGN_LEX_IMG set LEXEM_TEXT = 'шарик', NUMBERSORT = 5;");
    lexems.SaveLexemImg(Department, lgEtalons, {.LexemText = "линейка", .Float1 = 3});
    EXPECT_EQ(Names(lexems.GetLexemImgList(Department, lgEtalons)), "линейка,шарик");
    host.RunSQL("update DGN_LEX_IMG set NUMBERSORT = 9 where LEXEM_TEXT = 'линейка';");
    // Sort number 9 was set elsewhere and must survive a save that brings just Float1; 5 then
    // sorts before 9.
    lexems.SaveLexemImg(Department, lgEtalons, {.LexemText = "линейка", .Float1 = 4});
    EXPECT_EQ(Names(lexems.GetLexemImgList(Department, lgEtalons)), "шарик,линейка");
}

TEST(LexemImages, HaveOnlyWhatTheDatabaseTook)
{
    THostDatabase host("insert into DGN_LEX_IMG values (1, 8, 47, 'чужой', 0, null, null, 1, 1, null);");
    TLexemImages lexems(&host.Connection);
    // The sequence lags behind: the first ID is taken.
    EXPECT_ANY_THROW(lexems.SaveLexemImg(Department, lgEtalons, {.LexemText = "линейка"}));
    EXPECT_TRUE(lexems.GetLexemImgList(Department, lgEtalons).empty());
    // The failed insert has used up the taken ID, so the same save now gets a free one.
    lexems.SaveLexemImg(Department, lgEtalons, {.LexemText = "линейка"});
    EXPECT_EQ(Names(lexems.GetLexemImgList(Department, lgEtalons)), "линейка");
}

TEST(LexemImages, BeginWithThePackagesWithoutAHost)
{
    const QTemporaryDir folder;
    qputenv(kProgramFolderVariable, folder.path().toUtf8());
    TkivClientDataSet file;
    file.SetFieldDefs({{"LEXEM_TEXT", ftString, 80}, {"LEXEM_GROUP", ftInteger}, {"INT1", ftInteger}});
    file.CreateDataSet();
    file.Append();
    file.FieldByName("LEXEM_TEXT").SetValue("легкие");
    file.FieldByName("LEXEM_GROUP").SetValue(lgWindows);
    file.FieldByName("INT1").SetValue(1500);
    file.Post();
    file.SaveToFile(folder.filePath("lex_img.cds"));
    // As on a disc, also for root.
    constexpr auto readable = QFile::Permissions::fromInt(0x5555); // by everybody
    QFile::setPermissions(folder.path(), readable);
    const uid_t user = getuid();
    constexpr uid_t nobody = 65534, same = -1;
    // Only the real user changes. The effective one stays, which lets the guard below switch back.
    setreuid(nobody, same);
    // Runs before the folder is destroyed, which needs the write permission back to delete its
    // contents.
    const auto restore = qScopeGuard([&] {
        setreuid(user, same);
        QFile::setPermissions(folder.path(), readable | QFile::WriteOwner);
    });

    TLexemImages lexems(nullptr);
    EXPECT_EQ(lexems.GetWindowWidthCenterDataList().at(0).WWidth, 1500);
    // With no connection and a folder that cannot be written, the entry still has to be found
    // again in this object.
    lexems.SaveLexemImg(Department, lgEtalons, {.LexemText = "линейка", .Float1 = 0.5});
    EXPECT_EQ(lexems.GetLexemImg(Department, lgEtalons, "линейка")->Float1, 0.5);
    qunsetenv(kProgramFolderVariable);
}
