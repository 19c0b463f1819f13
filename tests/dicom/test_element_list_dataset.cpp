/*
 * The tests fill an in-memory table, have it encoded into nested sequences in group 2813, and read
 * the result back. One sequence describes the columns; another holds one item per row, with the
 * row's values in a sequence of their own. The fixture shares one table and one result list, and
 * its encoding helper clears the result before loading, so a test can encode repeatedly. The
 * table's current row survives between those calls, which makes their order matter where a
 * negative start is used.
 */
#include "database/client_dataset.h"
#include "dicom/element_list.h"

#include <gtest/gtest.h>

class QueryRows : public testing::Test {
protected:
    void SetUp() override
    {
        FDataset.SetFieldDefs({{"ID", ftInteger, 0, fkData, faRequired},
                               {"NAME", ftString, 40},
                               {"BORN", ftDate},
                               {"WEIGHT", ftFloat},
                               {"PHOTO", ftBlob}});
        FDataset.CreateDataSet();
    }
    void AddRow(int id, const QString &name)
    {
        FDataset.Append();
        FDataset.FieldByName("ID").SetValue(id);
        FDataset.FieldByName("NAME").SetValue(name);
        FDataset.FieldByName("BORN").SetValue(EncodeDate(1965, 4, 3));
        FDataset.FieldByName("WEIGHT").SetValue(70.5);
        FDataset.FieldByName("PHOTO").SetValue(QByteArray("\0\1\2", 3));
        FDataset.Post();
    }
    // Returns the ID of each encoded row. ID is the first column defined, so it is item 0 of the
    // row's value sequence; the loop ends when GetAttributes gives null past the last row.
    std::vector<int> Encoded(int from, int count, const TDicomAttribute *filter = nullptr)
    {
        FResult.Clear();
        FResult.LoadDataset(FDataset, from, count, filter);
        std::vector<int> ids;
        for (int i = 0; const TDicomAttributes *row = FResult.GetItem(0x2813, 0x0110)->GetAttributes(i); ++i)
            ids.push_back(row->GetItem(0x2813, 0x0111)->GetAttributes(0)->getInteger(0x2813, 0x0120));
        return ids;
    }

    TkivClientDataSet FDataset;
    TDicomAttributes FResult;
};

TEST_F(QueryRows, CarryDefinitionsAndValuesByKind)
{
    AddRow(1, QString::fromUtf8("ИВАНОВ"));
    ASSERT_EQ(Encoded(0, 0), std::vector{1});

    const TDicomAttribute &fields = *FResult.GetItem(0x2813, 0x0100);
    std::string kinds;
    for (int i = 0; i < fields.GetCount(); ++i)
        kinds += fields.GetAttributes(i)->GetString(0x2813, 0x0102);
    // One digit per column in definition order: integer 2, string 1, date 5, float 4, blob 8.
    EXPECT_EQ(kinds, "21548");
    EXPECT_EQ(fields.GetAttributes(0)->GetString(0x2813, 0x0105), "1");
    // Only a required column carries this element; for an optional one it is absent, not "0".
    EXPECT_EQ(fields.GetAttributes(1)->GetItem(0x2813, 0x0105), nullptr);
    EXPECT_EQ(fields.GetAttributes(1)->GetString(0x2813, 0x0103), "40");

    const TDicomAttribute &values =
        *FResult.GetItem(0x2813, 0x0110)->GetAttributes(0)->GetItem(0x2813, 0x0111);
    EXPECT_EQ(values.GetAttributes(1)->GetString(0x2813, 0x0101), "NAME");
    // The text leaves as Windows-1251, one byte per Cyrillic letter, so six letters give six
    // bytes.
    EXPECT_EQ(values.GetAttributes(1)->GetString(0x2813, 0x0123), "\xC8\xC2\xC0\xCD\xCE\xC2");
    EXPECT_EQ(values.GetAttributes(2)->GetItem(0x2813, 0x0126)->GetAsDatetime(), EncodeDate(1965, 4, 3));
    EXPECT_EQ(values.GetAttributes(3)->GetFloat(0x2813, 0x0121), 70.5);
    EXPECT_EQ(values.GetAttributes(4)->GetItem(0x2813, 0x0124)->GetOBData(0)->Size(), 3u);
}

TEST_F(QueryRows, StartWhereAskedAndStopAtTheLimit)
{
    EXPECT_EQ(Encoded(0, 0), std::vector<int>());
    for (int i = 0; i < 10005; ++i)
        AddRow(i, "X");
    EXPECT_EQ(Encoded(2, 3), (std::vector{2, 3, 4}));
    // Encoding moves the table's cursor and leaves it on the last row delivered. The next call,
    // with -1, starts at that same row and so repeats ID 4.
    EXPECT_EQ(FDataset.FieldByName("ID").AsInteger(), 4);
    EXPECT_EQ(Encoded(-1, 1), std::vector{4}); // from the current row
    // A count of 0 still stops at 10000 rows, though 10005 are there.
    EXPECT_EQ(Encoded(0, 0).size(), 10000u);
    EXPECT_EQ(Encoded(10005, 0).size(), 0u);
}

TEST_F(QueryRows, PassAFilterOnlyWhenEveryCompleteItemFits)
{
    AddRow(1, "IVANOV");
    AddRow(2, "PETROV");
    const auto filtered = [&](std::vector<std::pair<std::string, std::string>> items) {
        TDicomAttributes holder;
        TDicomAttribute &filter = holder.Add(0x2813, 0x0100);
        for (const auto &[name, pattern] : items) {
            TDicomAttributes &item = filter.AddItem();
            item.AddVariant(0x2813, 0x0101, name);
            item.AddVariant(0x2813, 0x0123, pattern);
        }
        return Encoded(0, 0, &filter);
    };
    EXPECT_EQ(filtered({}), (std::vector{1, 2}));
    EXPECT_EQ(filtered({{"NAME", "IVAN "}}), std::vector{1});
    EXPECT_EQ(filtered({{"NAME", "ivan"}}), std::vector<int>());
    // Conditions combine with AND: "OV" occurs in both names, and the ID leaves row 2. Matching is
    // by substring and case-sensitive, and the blank after "IVAN" above does not count.
    EXPECT_EQ(filtered({{"NAME", "OV"}, {"ID", "2"}}), std::vector{2});
    // A condition on an unknown column is ignored, whereas a blank pattern for a known one, as
    // below, matches no row.
    EXPECT_EQ(filtered({{"NOWHERE", "X"}}), (std::vector{1, 2}));
    EXPECT_EQ(filtered({{"NAME", " "}}), std::vector<int>());
}
