/*
 * Reads and changes the rows of DGN_LEX_IMG, which are found by department number, group and text.
 * With a host database the rows come from it and changes are written in transactions of their own;
 * without one the table is kept in a local file. Reading goes through one cached data set, which
 * DataSet() opens when needed. After a change in the database the cache is closed and the open
 * editors are reloaded, so that both see the new rows.
 */
#include "viewer/module/lexem_images.h"

#include "database/ib_utils.h"
#include "platform/files/byte_stream.h"
#include "platform/files/paths.h"
#include "viewer/module/reference_table.h"

#include <QFileInfo>

#include <algorithm>
#include <stdexcept>

namespace {

// Both the size of the text field and the length to which SaveLexemImg() cuts a text; the two must
// agree, or a saved entry would not be found again.
constexpr int TextSize = 255;
constexpr char IDGenerator[] = "GET_ID_DGN_LEX_IMG";

// A missing value becomes an invalid QVariant, so it is not confused with a real 0. IntegerOf()
// and FloatOf() keep the same difference when reading.
template <class T>
QVariant ToVariant(const std::optional<T> &value)
{
    return value ? QVariant(*value) : QVariant();
}

std::optional<int> IntegerOf(const TField &field)
{
    return field.IsNull() ? std::nullopt : std::optional(field.AsInteger());
}

std::optional<double> FloatOf(const TField &field)
{
    return field.IsNull() ? std::nullopt : std::optional(field.AsFloat());
}

// The order matters: WritePackageFile() copies from one such table to another by position. Only
// the type of the text differs between them.
std::vector<TFieldDef> LexemFields(TFieldType textType)
{
    return {{"ID", ftInteger},          {"STUDY_OTDEL_ID", ftInteger},
            {"LEXEM_GROUP", ftInteger}, {"LEXEM_TEXT", textType, TextSize},
            {"NUMBERSORT", ftInteger},  {"INT1", ftInteger},
            {"INT2", ftInteger},        {"FLOAT1", ftFloat},
            {"FLOAT2", ftFloat},        {"BLOB_DATA", ftBlob}};
}

// A transaction of its own that writes.
struct TWriting {
    // The transaction has begun when the constructor returns. Whoever makes one has to commit it.
    explicit TWriting(TIBDatabase &database) : Transaction(database)
    {
        SetTransactionParams(Transaction.Params, false);
        Transaction.StartTransaction();
    }
    TIBTransaction Transaction;
};

} // namespace

// A null database chooses the local file for the object's whole life. Nothing is read yet.
TLexemImages::TLexemImages(TIBDatabase *hostDatabase) : FDatabase(hostDatabase)
{
    cdsLexemIMG.Database = hostDatabase;
    cdsLexemIMG.SetFieldDefs(LexemFields(ftWideString));
    cdsLexemIMG.FileName = LocalPath("lex_img.cds");
}

// Opens the table at the first call and again after each Close(), so closing it is the way to have
// it read anew.
TkivClientDataSet &TLexemImages::DataSet()
{
    if (cdsLexemIMG.Active())
        return cdsLexemIMG;
    if (FDatabase)
        cdsLexemIMG.Open("SELECT * FROM DGN_LEX_IMG");
    else
        ReadPackageFile();
    return cdsLexemIMG;
}

// A damaged one is no reason to do without calibration.
void TLexemImages::ReadPackageFile()
{
    try {
        if (QFileInfo::exists(cdsLexemIMG.FileName))
            cdsLexemIMG.OpenFromFile();
    } catch (const std::exception &) {
    }
    // Reached with a closed table if the file is missing or could not be read; an empty table then
    // takes its place.
    if (!cdsLexemIMG.Active())
        cdsLexemIMG.CreateDataSet();
}

void TLexemImages::WritePackageFile(const QString &fileName)
{
    TkivClientDataSet table;
    table.SetFieldDefs(LexemFields(ftString)); // as older viewers read it
    table.CreateDataSet();
    // This call also opens the table, so it has to come before WithEachRecord(). The reference is
    // to that same data set and therefore follows it from record to record.
    const TkivClientDataSet &source = DataSet();
    cdsLexemIMG.WithEachRecord([&] {
        table.Append();
        for (int i = 0; i < table.FieldCount(); ++i)
            table.Fields(i).SetValue(source.Fields(i).Value());
        table.Post();
    });
    // Appended rows count as pending changes in a client data set; merging makes them plain data
    // before they are saved.
    table.MergeChangeLog();
    TFileStream file(fileName, TFileMode::ReplaceUnsynced);
    table.SaveToStream(file);
    file.Commit();
}

// Needs a host database. The caller owns the editor, and only a weak pointer is kept here. The
// handlers hold the table by reference, since a shared pointer inside them would keep the editor
// alive for good. They also use this object, which must therefore outlive any posting.
std::shared_ptr<TkivClientDataSet> TLexemImages::EditGroup(int studyOtdelID, int lexemGroup)
{
    const auto editor = std::make_shared<TkivClientDataSet>(cdsLexemIMG.Name());
    TkivClientDataSet &table = *editor;
    table.Database = FDatabase;
    table.SetFieldDefs(LexemFields(ftWideString));
    table.WriteThrough("DGN_LEX_IMG", "ID");
    table.SetIndexFieldNames("NUMBERSORT");
    table.Open("SELECT * FROM DGN_LEX_IMG WHERE STUDY_OTDEL_ID=:OTDEL AND LEXEM_GROUP=:GROUP_ID",
               {{"OTDEL", studyOtdelID}, {"GROUP_ID", lexemGroup}});
    // Gives a new row the keys of the query above, without which it would be stored outside the
    // group being edited.
    table.OnNewRecord = [&table, studyOtdelID, lexemGroup] {
        table.FieldByName("STUDY_OTDEL_ID").SetValue(studyOtdelID);
        table.FieldByName("LEXEM_GROUP").SetValue(lexemGroup);
        table.FieldByName("NUMBERSORT").SetValue(0);
    };
    table.BeforePost = [this, &table, lexemGroup] {
        // Throwing here stops the row from being posted. For the group lgWindows a width of 0 or
        // -5 is refused and 1 is accepted; other groups are not checked.
        if (lexemGroup == lgWindows && table.FieldByName("INT1").AsInteger() <= 0)
            throw std::runtime_error("Задайте ширину окна: целое число больше 0.");
        // Only a new row draws a number, so a changed row keeps the ID by which it is written
        // back.
        if (TField &id = table.FieldByName("ID"); id.IsNull())
            id.SetValue(GeneratePrimaryKeyValue(*FDatabase, IDGenerator));
    };
    // Passes its own table along, so that the editor that made the change is not reloaded in the
    // middle of it.
    table.AfterPost = table.AfterDelete = [this, &table] { StoredRowsChanged(&table); };
    std::erase_if(FEditors, [](const auto &other) { return other.expired(); });
    FEditors.push_back(editor);
    return editor;
}

// They are read anew, but for a row that somebody is typing.
void TLexemImages::StoredRowsChanged(const TkivClientDataSet *editor)
{
    cdsLexemIMG.Close();
    // Called without an editor, as after a save or a deletion by text, this reloads every live
    // editor that is merely browsing.
    for (const auto &other : FEditors)
        if (const auto table = other.lock(); table && table.get() != editor && table->State() == dsBrowse)
            table->Reload();
}

void TLexemImages::UpdateReference(TByteStream &lexImgStream)
{
    // Loaded first and saved after: if the stream cannot be read, the exception leaves the file as
    // it was.
    cdsLexemIMG.LoadFromStream(lexImgStream);
    cdsLexemIMG.SaveToFile(cdsLexemIMG.FileName);
}

// Without a department number the rows of all departments are taken. The bookmark lets a caller
// reach the same record again while the table stays open.
std::vector<TLexemImages::TRow> TLexemImages::Rows(int lexemGroup, std::optional<int> studyOtdelID)
{
    std::vector<TRow> rows;
    const TkivClientDataSet &table = DataSet();
    const auto field = [&table](const char *name) -> const TField & { return table.FieldByName(name); };
    cdsLexemIMG.WithEachRecord([&] {
        if (field("LEXEM_GROUP").AsInteger() == lexemGroup
            && (!studyOtdelID || field("STUDY_OTDEL_ID").AsInteger() == studyOtdelID))
            rows.push_back(
                {table.Bookmark(),
                 field("ID").Value(),
                 field("NUMBERSORT").AsInteger(),
                 {field("LEXEM_TEXT").AsString(), IntegerOf(field("INT1")), IntegerOf(field("INT2")),
                  FloatOf(field("FLOAT1")), FloatOf(field("FLOAT2")), field("BLOB_DATA").AsBytes()}});
    });
    // Rows with equal numbers keep their order in the table: 2, 0, 2 becomes 0, then the first 2,
    // then the second.
    std::ranges::stable_sort(rows, {}, &TRow::NumberSort);
    return rows;
}

// The text must match exactly. Of several equal ones the first in sort order is taken.
std::optional<TLexemImages::TRow> TLexemImages::FindRow(int studyOtdelID, int lexemGroup,
                                                        const QString &lexem)
{
    for (TRow &row : Rows(lexemGroup, studyOtdelID))
        if (row.Data.LexemText == lexem)
            return std::move(row);
    return {};
}

TLexImgList TLexemImages::GetLexemImgList(int studyOtdelID, int lexemGroup)
{
    TLexImgList list;
    for (TRow &row : Rows(lexemGroup, studyOtdelID))
        list.push_back(std::move(row.Data));
    return list;
}

std::optional<TLexImgData> TLexemImages::GetLexemImg(int studyOtdelID, int lexemGroup, const QString &lexem)
{
    std::optional<TRow> row = FindRow(studyOtdelID, lexemGroup, lexem);
    return row ? std::optional(std::move(row->Data)) : std::nullopt;
}

// Takes the group from all departments. A row with 400 in INT1 and 40 in INT2 gives width 400 and
// centre 40; with INT2 empty the centre is 0, and with INT1 empty the row is left out.
TWindowWCDataList TLexemImages::GetWindowWidthCenterDataList()
{
    TWindowWCDataList list;
    for (const TRow &row : Rows(lgWindows))
        if (row.Data.Int1.value_or(0) > 0) // without a width all would be black or white
            list.push_back({row.Data.LexemText, row.Data.Int1.value_or(0), row.Data.Int2.value_or(0), 1, 0});
    return list;
}

// Replaces the entry with the same department, group and text, or adds one. A text of 300
// characters is cut to 255 before both the search and the writing, so saving it again finds the
// first row.
void TLexemImages::SaveLexemImg(int studyOtdelID, int lexemGroup, const TLexImgData &data)
{
    if (FDatabase)
        cdsLexemIMG.Close(); // others may have renamed or moved the entry since it was read
    // As the table will have it, or the next save would not find it.
    const QString lexem = WithoutTrailingBlanks(data.LexemText.left(TextSize));
    // A row already there lends its ID and its place in the order, so saving does not move it. A
    // default row has no valid ID, which Store() takes as the sign of a new one.
    const TRow row = FindRow(studyOtdelID, lexemGroup, lexem).value_or(TRow());
    QVariantMap values{{"ID", row.ID},
                       {"STUDY_OTDEL_ID", studyOtdelID},
                       {"LEXEM_GROUP", lexemGroup},
                       {"LEXEM_TEXT", lexem},
                       {"NUMBERSORT", row.NumberSort},
                       {"INT1", ToVariant(data.Int1)},
                       {"INT2", ToVariant(data.Int2)},
                       {"FLOAT1", ToVariant(data.Float1)},
                       {"FLOAT2", ToVariant(data.Float2)},
                       {"BLOB_DATA", data.BlobData.isEmpty() ? QVariant() : QVariant(data.BlobData)}};
    if (!FDatabase) {
        cdsLexemIMG.TakeStoredRecord(row.Bookmark, values);
        return;
    }
    // Commits before the next line makes others read, so they find the new row.
    Store(values);
    StoredRowsChanged();
}

// A new row's ID is drawn here and written into the caller's values.
void TLexemImages::Store(QVariantMap &values)
{
    TWriting writing(*FDatabase);
    const bool isNew = !values["ID"].isValid();
    if (isNew)
        values["ID"] = GeneratePrimaryKeyValue(*FDatabase, IDGenerator);
    // The same names serve as columns and as parameters: ID and INT1 give (ID,INT1) values
    // (:ID,:INT1). The first colon stands in the statement, the others come from the separator.
    const QStringList names = values.keys();
    // A row that somebody has deleted meanwhile comes back; a new one never replaces another.
    const QString statement = isNew ? "insert into DGN_LEX_IMG (%1) values (:%2)"
                                    : "update or insert into DGN_LEX_IMG (%1) values (:%2) matching (ID)";
    TIBSQL query(*FDatabase, writing.Transaction, statement.arg(names.join(','), names.join(",:")));
    query.SetParams(values);
    query.ExecQuery();
    writing.Transaction.Commit();
}

// Returns false if there is no such entry. With a database the cache is closed first, so the
// search goes by the rows as they are now.
bool TLexemImages::DeleteLexemImg(int studyOtdelID, int lexemGroup, const QString &lexem)
{
    if (FDatabase)
        cdsLexemIMG.Close();
    const std::optional<TRow> row = FindRow(studyOtdelID, lexemGroup, lexem);
    if (!row)
        return false;
    if (!FDatabase) {
        cdsLexemIMG.DropStoredRecord(row->Bookmark);
        return true;
    }
    {
        // The braces end the transaction before StoredRowsChanged() has the editors read the table
        // again.
        TWriting writing(*FDatabase);
        TIBSQL query(*FDatabase, writing.Transaction, "delete from DGN_LEX_IMG where ID=:ID");
        query.SetParam("ID", row->ID);
        query.ExecQuery();
        writing.Transaction.Commit();
    }
    StoredRowsChanged();
    return true;
}
