/*
 * Tests a list of DICOM objects: how it groups them into series, sorts, filters, deletes and
 * prints them, and draws the positions of slices on a scout. The fixture fills one List for each
 * test, and the list owns the objects. Add, AddScout and AddSlice return references into it, which
 * hold only until the list drops the object.
 */
#include "dicom/object_list/datasets.h"
#include "dicom/pictures.h"
#include "imaging/dicom_image.h"
#include "support/errors.h"

#include <QPainter>

#include <gtest/gtest.h>

namespace {

class Datasets : public testing::Test {
protected:
    TDicomDataset &Add(std::string_view series, int number, double location = 0)
    {
        auto object = std::make_unique<TDicomDataset>();
        MakePicture(*object, {"grey"}, 1);
        TDicomAttributes &data = object->Attributes();
        // Replaces the UID that MakePicture gives to every object. The last part is the count
        // before adding, so the third object is 1.2.2.
        data.AddVariant(0x0008, 0x0018, "1.2." + std::to_string(List.GetCount()));
        data.AddVariant(0x0020, 0x000D, "1.9");
        if (!series.empty())
            data.AddVariant(0x0020, 0x000E, series);
        // Without a series UID the number serves as the series number too, so that it can tell
        // series apart.
        data.AddVariant(0x0020, 0x0011, series.empty() ? number : 1);
        data.AddVariant(0x0020, 0x0013, number);
        data.Add(0x0020, 0x1041).SetAsFloat(0, location);
        return List.Add(std::move(object));
    }
    // Pixels of 2 mm; the scout shows x from 0 and z downwards from 100, on y = 20.
    static void Place(TDicomDataset &object, std::initializer_list<double> position,
                      std::initializer_list<double> directions)
    {
        int i = 0;
        for (const double value : position)
            object.Attributes().Add(0x0020, 0x0032).SetAsFloat(i++, value);
        // Six values: the direction along a row, then the one down a column.
        i = 0;
        for (const double value : directions)
            object.Attributes().Add(0x0020, 0x0037).SetAsFloat(i++, value);
        for (i = 0; i < 2; ++i)
            object.Attributes().Add(0x0028, 0x0030).SetAsFloat(i, 2);
        object.Attributes().RemoveImageData();
    }
    TDicomDataset &AddScout()
    {
        TDicomDataset &scout = Add("scout", 1);
        int i = 0;
        for (const char *type : {"ORIGINAL", "PRIMARY", "LOCALIZER"})
            scout.Attributes().Add(0x0008, 0x0008).SetAsString(i++, type);
        // Rows run along x, and each further row lies 2 mm lower in z, so a slice at z = 70 falls
        // 15 rows below the first.
        Place(scout, {0, 20, 100}, {1, 0, 0, 0, 0, -1});
        return scout;
    }
    TDicomDataset &AddSlice(std::string_view series, double z)
    {
        // The image number 7 comes back as the label of the line in the drawing test.
        TDicomDataset &slice = Add(series, 7);
        Place(slice, {0, 0, z}, {1, 0, 0, 0, 1, 0});
        return slice;
    }
    std::vector<int> Numbers() const
    {
        std::vector<int> numbers;
        for (int i = 0; i < List.GetCount(); ++i)
            numbers.push_back(List.GetItemByIndex(i)->ImageNumber());
        return numbers;
    }

    TDicomDatasets List;
};

} // namespace

TEST_F(Datasets, KnowTheirSeries)
{
    for (const char *series : {"A", "A", "B"})
        Add(series, 1);
    EXPECT_EQ(List.GetSeriesCount(), 2);
    // The index of a series leads to its first object, here the third in the list.
    EXPECT_EQ(List.GerSeries(1), List.GetItemByIndex(2));
    EXPECT_EQ(List.GetSeriesImageCount(*List.GetItemByIndex(1)), 2);
    EXPECT_EQ(List.GetSeriesEnd("A"), 1);
    EXPECT_EQ(List.GetSeriesStart("C"), -1);
    List.Clear();
    for (const int number : {0, 1, 1, 2})
        Add("", number);
    // Without UIDs the numbers 1, 1 and 2 make two series; the 0 adds none.
    EXPECT_EQ(List.GetSeriesCount(), 2);
}

TEST_F(Datasets, SortMissingValuesLast)
{
    Add("A", 3, 10);
    Add("A", 1, -5);
    Add("A", 2, 0);
    // A missing location is not a 0: object 2 has a true 0 and is sorted between 10 and -5, while
    // this one stays last in both directions.
    Add("A", 4).Attributes().Remove(0x0020, 0x1041);
    List.SortDatasets(dsbReverseSliceLocation);
    EXPECT_EQ(Numbers(), (std::vector{3, 2, 1, 4}));
    List.SortDatasets(dsbSliceLocation);
    EXPECT_EQ(Numbers(), (std::vector{1, 2, 3, 4}));
    // The object at the lower index moves to the higher one and the others close up: 1, 2, 3, 4
    // becomes 2, 3, 1, 4. An index past the end means the last place, so the next call takes
    // object 3 from index 1 to the end.
    List.SwapDataDataset(0, 2);
    EXPECT_EQ(Numbers(), (std::vector{2, 3, 1, 4}));
    List.SwapDataDataset(9, 1);
    EXPECT_EQ(Numbers(), (std::vector{2, 1, 4, 3}));
}

TEST_F(Datasets, ForgetWhatLeaves)
{
    for (int i = 0; i < 4; ++i)
        Add("A", i).Attributes().SetMultiSelected(1, i % 2 != 0);
    // This object is selected and goes with the deletion below; the reference must not be used
    // after that.
    TDicomDataset &last = *List.GetItemByIndex(3);
    List.SetTopoDataset(last.Attributes());
    EXPECT_EQ(List.DeleteSelectedImages(), "1.2.3\r\n1.2.1\r\n");
    List.ClearTopo(); // of which nothing is left
    EXPECT_EQ(Numbers(), (std::vector{0, 2}));
    List.GetItemByIndex(1)->Attributes().SetMultiSelected(2, true);
    List.SetOnlyViewMultiSelected2(true);
    ASSERT_EQ(List.GetCount(), 1);
    List.RemoveDataset(0); // what is shown there, not what is stored there
    List.SetOnlyViewMultiSelected2(false);
    EXPECT_EQ(Numbers(), (std::vector{0}));
    EXPECT_EQ(List.GerSeries(0), List.GetItemByIndex(0));
}

TEST_F(Datasets, GetTheStatesThatNameThem)
{
    for (int i = 0; i < 3; ++i)
        Add("A", i);
    TDicomImage &first = *List.GetItemByIndex(0)->Attributes().ImageData();
    first.SetWindowCenter(55);
    first.SetWindowWidth(11);
    auto state = first.CreatePresentationState();
    const TDicomAttribute &windows = *state->Attributes().GetItem(0x0028, 0x3110);
    // The state names the first image already, and this adds the third. The first got its 55 by
    // hand, so it is the third that shows the state at work.
    windows.GetAttributes(0)->Add(0x0008, 0x1140).AddItem().AddVariant(0x0008, 0x1155, "1.2.2");
    TDicomDatasets states;
    states.Add(std::move(state));
    List.SetPresentationSates(states);
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(List.GetItemByIndex(i)->Attributes().ImageData()->WindowCenter() == 55, i != 1) << i;
}

TEST_F(Datasets, PrintIntoTheCellsThatAreLeft)
{
    Add("A", 1);
    Add("A", 2);
    QImage paper(200, 200, QImage::Format_RGB32);
    paper.fill(Qt::red);
    QPainter canvas(&paper);
    // Cells count from 0, so 3 is the last of 2 x 2 and only one of the two images finds room. The
    // call moves the number on to the next cell.
    int cell = 3;
    List.PrintImages(canvas, {0, 0, 200, 200}, cell, 2, 2, false);
    canvas.end();
    EXPECT_EQ(cell, 4);
    EXPECT_EQ(paper.pixelColor(50, 50), Qt::red);
    EXPECT_NE(paper.pixelColor(150, 150), Qt::red);
    EXPECT_EQ(paper.pixelColor(150, 110), Qt::red); // 48 x 32 pixels keep their shape
    EXPECT_EQ(paper.pixelColor(199, 150), Qt::red);
}

TEST_F(Datasets, DrawSlicesOnTheScout)
{
    TDicomDataset &scout = AddScout();
    AddSlice("A", 100 - 2 * 15);
    AddSlice("A", 100 - 2 * 16);
    AddSlice("A", 100 - 2 * 17);
    AddSlice("B", 100 - 2 * 20);
    AddSlice("B", 100 - 2 * 22);
    // A plane parallel to the scout's doesn't cut it, so there is no line to draw.
    Place(*List.GetItemByIndex(2), {0, 0, 0}, {1, 0, 0, 0, 0, -1}); // parallel to the scout
    List.SetTopoDataset(scout.Attributes());

    TDicomDrawObjects &lines = scout.Attributes().ImageData()->DrawObjects();
    List.ScanFLTopoDataset(false);
    ASSERT_EQ(lines.GetCount(), 4);
    const TDicomDrawObject &line = *lines.GetDrawObject(0);
    EXPECT_EQ(line.Kind(), ldmiReferenceLine);
    // ImageNumber is the slice's index in the list, where the scout has 0; the number from the
    // slice itself is in UserText.
    EXPECT_EQ(line.ImageNumber, 1);
    EXPECT_EQ(line.UserText, "7");
    // Rows count from 1 at the first pixel's centre, which lies half a pixel inside.
    EXPECT_NEAR(line.Point(0).Y, 15.5, 0.5);
    EXPECT_EQ(line.Point(0).Y, line.Point(1).Y);
    EXPECT_EQ(std::abs(line.Point(0).X - line.Point(1).X), PictureWidth - 4);

    List.SetLabelPosition(dlmEndPoint);
    EXPECT_EQ(line.LabelPosition, dlmEndPoint);
    // A new scan replaces the lines of the one before; adding to them would give 8.
    List.ScanTopoDataset(true);
    EXPECT_EQ(lines.GetCount(), 4); // all but the parallel one
    List.SetAutoShowReffrenceLine(false);
    EXPECT_EQ(lines.GetCount(), 0);
}
