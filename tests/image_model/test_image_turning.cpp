/*
 * Checks turning, mirroring and cutting of images, and everything that has to move along: pixels,
 * position in the patient, orientation labels, overlay planes, scales and measurements. Each
 * change is applied to the pixels and also recorded as a step; the recorded steps can be
 * shortened, replayed on a fresh image, or taken back by restoring the stored picture. Restoring
 * relies on a copy saved through the study's local database, so the tests save the image before
 * they change it. Expected results come from small tables, from the geometry in the data set or
 * from an independent viewer.
 */
#include "dicom/dataset.h"
#include "image_model/image/isobr.h"
#include "imaging/frame.h"
#include "measure/measuring_tools/distance_line.h"
#include "measure/measuring_tools/measuring_tool_list.h"
#include "measure/regions/image_notes.h"
#include "support/programs.h"
#include "support/samples.h"
#include "support/study_images.h"

#include <QImage>
#include <QTransform>

#include <array>
#include <functional>

namespace {

using TRows = std::vector<std::vector<int>>; // from the top

class ImageTurning : public StudyImages {
protected:
    static IIsobr Picture(const TRows &rows, int bitCount)
    {
        const auto image = std::make_shared<TIsobr>();
        // The first row gives the width, so there must be at least one row and all must be equally
        // long.
        image->CreateIsobrBuffer(static_cast<int>(rows[0].size()), static_cast<int>(rows.size()), bitCount);
        // The whole buffer is cleared first, so that bytes SetPixels leaves alone have a known
        // value when buffers are compared.
        std::fill_n(image->BitsPtr(), image->SizeIsobr(), std::uint8_t{0});
        for (int y = 0; y < image->Height(); ++y)
            for (int x = 0; x < image->Width(); ++x)
                image->SetPixels(x, y, rows[y][x]);
        image->SetModified(false);
        return image;
    }

    static TRows RowsOf(TIsobr &image)
    {
        // Keeps the pixels in memory while they are read. An image may have let them go after
        // ReleaseImgRef, and this reference brings them back.
        const TImgRef pixels(image);
        TRows rows(image.Height());
        for (int y = 0; y < image.Height(); ++y)
            for (int x = 0; x < image.Width(); ++x)
                rows[y].push_back(image.GetPixels(x, y));
        return rows;
    }
};

using TChange = std::function<void(TIsobr &)>;

const TChange Right = [](TIsobr &image) { image.Rotate90(rtmRight); };
const TChange Left = [](TIsobr &image) { image.Rotate90(rtmLeft); };
// The method is called MirrorX for both directions: mrX exchanges left and right, mrY top and
// bottom.
const TChange MirrorX = [](TIsobr &image) { image.MirrorX(mrX); };
const TChange MirrorY = [](TIsobr &image) { image.MirrorX(mrY); };

TChange Cut(const TRect &rect)
{
    return [rect](TIsobr &image) { image.ConvertToFragment(rect); };
}

TEST_F(ImageTurning, MovesPixelsOfEveryDepth)
{
    const TRows picture = {{1, 2, 3}, {4, 5, 6}};
    // Turning right brings the lower left pixel to the upper left, so 4 comes first. Cuts leave
    // out their right and bottom edge: the exchanged rectangle runs from (1, 0) to (2, 1) and
    // holds the single pixel 2. A rectangle without width, as in the last case, changes nothing.
    const struct {
        TChange Change;
        TRows Result;
    } cases[] = {
        {Right, {{4, 1}, {5, 2}, {6, 3}}},    {Left, {{3, 6}, {2, 5}, {1, 4}}},
        {MirrorX, {{3, 2, 1}, {6, 5, 4}}},    {MirrorY, {{4, 5, 6}, {1, 2, 3}}},
        {Cut({-5, -5, 1000, 1000}), picture}, {Cut({3, 2, 1, 0}), {{2}}}, // limited to (2, 1), then exchanged
        {Cut({1, 1, 1, 2}), picture},
    };
    for (const int bitCount : {8, 16, 24, 32}) {
        for (const auto &[change, result] : cases) {
            const IIsobr image = Picture(picture, bitCount);
            change(*image);
            EXPECT_EQ(RowsOf(*image), result) << bitCount << " bits, case " << &result;
        }
        const IIsobr image = Picture(picture, bitCount);
        const std::vector<std::uint8_t> bytes = PixelsOf(*image);
        // Four quarter turns must give back the very bytes, not just equal pixel values; with 3 by
        // 2 pixels, width and height change places each time.
        for (int i = 0; i < 4; ++i)
            image->Rotate90(rtmRight);
        EXPECT_EQ(PixelsOf(*image), bytes);
    }
    // With an odd number of rows the middle one has no partner and must stay.
    const IIsobr tall = Picture({{1}, {2}, {3}}, 8);
    tall->MirrorX(mrY);
    EXPECT_EQ(RowsOf(*tall), (TRows{{3}, {2}, {1}}));
}

// The point in the patient of the one bright pixel, by the data set alone.
std::array<double, 3> BrightPoint(TIsobr &image)
{
    const TDicomAttributes &data = image.DicomDataset()->Attributes();
    // Rows and columns in the data set have to follow the pixels, or the position below would be
    // computed for a picture of another shape.
    EXPECT_EQ(data.getInteger(0x0028, 0x0010), image.Height());
    EXPECT_EQ(data.getInteger(0x0028, 0x0011), image.Width());
    std::array<double, 3> point{};
    for (int y = 0; y < image.Height(); ++y) {
        for (int x = 0; x < image.Width(); ++x) {
            if (image.GetPixels(x, y) != 1000)
                continue;
            // The corner position, plus x steps along the row direction and y steps along the
            // column direction. The first spacing value is the distance between rows and so
            // belongs to y, the second belongs to x. Swapping them would go unnoticed with square
            // pixels, which is why the test uses 0.5 and 0.25.
            for (int i = 0; i < 3; ++i)
                point[i] = data.GetFloat(0x0020, 0x0032, i)
                           + x * data.GetFloat(0x0028, 0x0030, 1) * data.GetFloat(0x0020, 0x0037, i)
                           + y * data.GetFloat(0x0028, 0x0030, 0) * data.GetFloat(0x0020, 0x0037, i + 3);
        }
    }
    return point;
}

TEST_F(ImageTurning, KeepsPixelsAtTheirPlaceInThePatient)
{
    std::vector<std::int16_t> pixels(7 * 5);
    // The bright pixel is at x = 4, y = 2. Both cuts below keep it inside, otherwise BrightPoint
    // would return zeros.
    pixels[2 * 7 + 4] = 1000;
    const auto slice = TMadeDicom{7, 5, 16}(pixels);
    TDicomAttributes &data = slice->Attributes();
    data.Add(0x0020, 0x0020).SetAsString(0, "L");
    data.Add(0x0020, 0x0020).SetAsString(1, "PF");
    const auto set = [&](std::uint16_t group, std::uint16_t element, std::initializer_list<double> values) {
        for (int i = 0; const double value : values)
            data.Add(group, element).SetAsFloat(i++, value);
    };
    set(0x0020, 0x0032, {-100.5, 20, 300});
    set(0x0020, 0x0037, {0.8, 0.6, 0, 0, 0, -1});
    set(0x0028, 0x0030, {0.5, 0.25});

    // Labels follow the texts L and PF, and a changed axis keeps just the first letter: the
    // opposite of PF becomes A, while a mere cut leaves PF whole. The last case goes from L\P to
    // A\L, after the cut to P\L, then L\A and finally L\P.
    const struct {
        std::vector<TChange> Changes;
        const char *Orientation;
    } cases[] = {
        {{Right}, "A\\L"},
        {{Left}, "P\\R"},
        {{MirrorX}, "R\\P"},
        {{MirrorY}, "L\\A"},
        {{Cut({2, 1, 6, 5})}, "L\\PF"},
        {{Right, Cut({1, 2, 5, 6}), MirrorX, Left, MirrorY}, "L\\P"},
    };
    for (const auto &[changes, orientation] : cases) {
        TIsobr image;
        image.LoadDicomImage(*slice);
        const auto before = BrightPoint(image);
        // 300 + 2 * 0.5 * -1 = 299. This checks the helper itself before it is used to judge the
        // changes.
        EXPECT_NEAR(before[2], 299, 1e-4);
        for (const TChange &change : changes)
            change(image);
        const auto after = BrightPoint(image);
        for (int i = 0; i < 3; ++i)
            EXPECT_NEAR(after[i], before[i], 1e-4) << orientation;
        const TDicomHeaderData header = image.DicomHeaderData();
        const double scaleX = image.ScaleX(), scaleY = image.ScaleY();
        EXPECT_EQ(header.PatientOrientation.toStdString(), orientation);
        // Reading the header again from the data set must give exactly the same values, so the
        // copy held by the image and the data set cannot drift apart.
        image.FillHeaderDataFromDicom(); // finds nothing new
        EXPECT_EQ(image.DicomHeaderData().ImagePosition, header.ImagePosition);
        EXPECT_EQ(image.DicomHeaderData().ImageOrientation, header.ImageOrientation);
        EXPECT_EQ(image.ScaleX(), scaleX);
        EXPECT_EQ(image.ScaleY(), scaleY);
    }
}

// The image as a file, its pixels as they are in memory.
void SaveImage(TIsobr &image, const QString &fileName)
{
    TDicomDataset file;
    // The attributes are copied into a data set of its own, so adding pixel data here does not
    // touch the image.
    file.InfoAttributes().Assign(image.DicomDataset()->InfoAttributes());
    file.Attributes().Assign(image.DicomDataset()->Attributes());
    const std::size_t length = static_cast<std::size_t>(image.Width()) * image.BitCount() / 8;
    TByteBuffer frame(length * image.Height());
    // Rows are copied one at a time from where GetLines finds them, so the frame is packed from
    // the top whatever the layout in memory.
    for (int y = 0; y < image.Height(); ++y)
        std::memcpy(frame.Data() + y * length, image.GetLines(0, y), length);
    file.Attributes()
        .Add(0x7FE0, 0x0010)
        .AddFrame(std::make_unique<TDicomImageData>(tsExplicitLittle, std::move(frame)));
    file.SaveToFile(fileName);
}

// A real picture with a hook drawn into an overlay plane.
void MarkSample(const QString &fileName)
{
    TDicomDataset object;
    object.LoadFromFile(SampleFile("CT_small"), false);
    constexpr int side = 128;
    // One bit for each pixel: 128 * 128 / 8 = 2048 bytes.
    TByteBuffer plane = TByteBuffer::Zeroed(side * side / 8);
    const auto mark = [&plane](int x, int y) {
        // The lowest bit of a byte is the leftmost pixel. For (30, 40) the bit number is 40 * 128
        // + 30 = 5150, which is bit 6 of byte 643; x % 8 is enough for the bit because the side is
        // a multiple of 8.
        plane.Data()[(y * side + x) / 8] |= static_cast<std::uint8_t>(1 << x % 8);
    };
    // A long stroke down from (30, 40) and a shorter one to the right, half as long. The shape
    // looks different after each turn and mirroring, so a wrong direction shows.
    for (int i = 0; i < 40; ++i)
        mark(30, 40 + i), mark(30 + i / 2, 40);
    TDicomAttributes &data = object.Attributes();
    data.AddVariant(0x6000, 0x0010, side);
    data.AddVariant(0x6000, 0x0011, side);
    data.AddVariant(0x6000, 0x0040, "G");
    // The origin of an overlay counts from 1, so 1, 1 puts it on the first pixel.
    data.Add(0x6000, 0x0050).SetAsInteger(0, 1);
    data.Add(0x6000, 0x0050).SetAsInteger(1, 1);
    data.AddVariant(0x6000, 0x0100, 1);
    data.AddVariant(0x6000, 0x0102, 0);
    data.Add(0x6000, 0x3000).AddOBData(std::move(plane));
    object.SaveToFile(fileName);
}

TEST_F(ImageTurning, MarksOfOverlayPlanesStayOnTheirAnatomy)
{
    const QString sample = Folder.filePath("marked.dcm");
    MarkSample(sample);
    const auto shown = [](const QString &fileName) { // by a foreign viewer, with every plane
        return QImage::fromData(RunProgram("dcm2pnm", {"-q", "+Ww", "500", "1000", "+O", "0", fileName}),
                                "PGM")
            .convertToFormat(QImage::Format_Grayscale8);
    };
    const QImage original = shown(sample);
    // Without this, a viewer that cannot be run would give empty pictures on both sides, and they
    // would compare equal in each case.
    ASSERT_FALSE(original.isNull());
    // Qt changes the viewer's picture of the untouched sample, and the result must match the
    // viewer's picture of the changed file. Cut takes right and bottom edges, copy takes width and
    // height, hence 80 by 80.
    const struct {
        TChange Change;
        QImage Expected;
    } cases[] = {
        {Right, original.transformed(QTransform().rotate(90))},
        {Left, original.transformed(QTransform().rotate(-90))},
        {MirrorX, original.mirrored(true, false)},
        {MirrorY, original.mirrored(false, true)},
        {Cut({20, 30, 100, 110}), original.copy(20, 30, 80, 80)},
    };
    const QString changed = Folder.filePath("changed.dcm");
    for (const auto &[change, expected] : cases) {
        TIsobr image;
        image.LoadFromFileDicom(sample);
        ASSERT_TRUE(image.HasOverlay());
        change(image);
        EXPECT_TRUE(image.HasOverlay());
        SaveImage(image, changed);
        EXPECT_EQ(shown(changed), expected) << "case " << expected.width();
    }
}

TEST_F(ImageTurning, StepsThatUndoEachOtherAreDropped)
{
    constexpr auto R = ipRotate90Right, L = ipRotate90Left, X = ipMirrorX, Y = ipMirrorY, F = ipFragment;
    using TSteps = std::vector<TImageProcessProc>;
    // Opposite turns, pairs of equal mirrorings and four equal turns vanish. Three turns right are
    // not rewritten as one turn left, and cuts never cancel. X, R, L, X keeps both mirrorings:
    // what becomes adjacent through a removal is not looked at again.
    const struct {
        TSteps Steps, Left;
    } cases[] = {
        {{R, L, X}, {X}}, {{L, L, L, L}, {}},     {{R, R, R}, {R, R, R}}, {{X, R, L, X}, {X, X}},
        {{Y, Y, F}, {F}}, {{F, F, X}, {F, F, X}}, {{R, R, R, R, R}, {R}},
    };
    for (const auto &[steps, left] : cases) {
        TIsobr image;
        TImageProcessProcedures list;
        for (const TImageProcessProc step : steps)
            list.push_back({step});
        // The steps are set as a list and not carried out, so this image needs no pixels.
        image.SetImageProcessing(list);
        image.CompactImageProcessing();
        TSteps result;
        for (const TImageProcessItem &step : image.ImageProcessing())
            result.push_back(step.Proc);
        EXPECT_EQ(result, left);
    }
}

TEST_F(ImageTurning, StepsAreRecordedDoneAgainAndTakenBack)
{
    const IProtocolItem study = MakeStudy(3);
    const IIsobr image = MakeImage(study, *MakeSlice(1));
    // Stores the picture so that its pixels may leave memory. The changes that follow have to
    // fetch them again, and RestorePrimaryImageData has something to go back to.
    study->LocalDB().SaveImageTemp(*image);
    image->ReleaseImgRef();
    image->SetModified(false);
    const TRows original = RowsOf(*image);

    image->Rotate90(rtmRight);
    image->MirrorX(mrY);
    image->ConvertToFragment({1, 2, 90, 7});
    EXPECT_TRUE(image->Modified());
    const TRows changed = RowsOf(*image); // the pixels were away in between
    EXPECT_EQ(changed.size(), 5);
    ASSERT_EQ(image->ImageProcessing().size(), 3);
    // The step records the rectangle after limiting. The turned picture is 4 wide and 8 high, so
    // the right edge 90 became 4.
    EXPECT_EQ(image->ImageProcessing()[2].Fragment, (TRect{1, 2, 4, 7}));

    const IIsobr again = MakeImage(study, *MakeSlice(1));
    again->SetImageProcessing(image->ImageProcessing());
    again->SetModified(false);
    // Replaying does the steps without recording them a second time and without marking the image
    // as modified.
    again->ReplayImageProcessing();
    again->ReleaseImgRef();
    EXPECT_EQ(RowsOf(*again), changed);
    EXPECT_EQ(again->ImageProcessing().size(), 3);
    EXPECT_FALSE(again->Modified());

    // Restoring works in two situations: with nobody using the pixels, when they are merely
    // dropped until needed, and with a view holding them, when they must be in memory at once. The
    // turn at the end of each round gives the next restoring something to undo.
    for (const bool shown : {false, true}) {
        const std::unique_ptr<TImgRef> view = shown ? std::make_unique<TImgRef>(*image) : nullptr;
        image->RestorePrimaryImageData();
        EXPECT_EQ(image->BitsPtr() != nullptr, shown);
        EXPECT_EQ(RowsOf(*image), original);
        EXPECT_TRUE(image->ImageProcessing().empty());
        image->Rotate90(rtmLeft);
    }

    // Once saved, the changed picture is the original.
    const TRows saved = RowsOf(*image);
    // The identity is kept before it is replaced, because the temporary record is still filed
    // under it when the image moves to its permanent one.
    const TIsobrDBID temporary = image->IsobrDBID();
    image->SetIsobrDBID(TIsobrDBID::CreateIDIsobrVer2(5, 1));
    study->LocalDB().SaveImageToLocalDBFromTempDB(*image, temporary, image->GetImagePropertiesLocalDB());
    EXPECT_TRUE(image->ImageProcessing().empty());
    image->MirrorX(mrX);
    image->RestorePrimaryImageData();
    EXPECT_EQ(RowsOf(*image), saved);

    // Nothing stored, nothing done.
    const IIsobr loose = Picture({{1, 2}}, 8);
    loose->MirrorX(mrX);
    loose->RestorePrimaryImageData();
    EXPECT_EQ(RowsOf(*loose), (TRows{{2, 1}}));
}

// Else they would measure other tissue than the one they were drawn on.
TEST_F(ImageTurning, MeasurementsGoBackWithTheOriginalPicture)
{
    const IProtocolItem study = MakeStudy(3);
    const IIsobr image = MakeImage(study, *MakeSlice(1));
    study->LocalDB().SaveImageTemp(*image);
    // Two kinds of measurement take part, a line of the image's own list and a tool of the tool
    // list. They are kept separately, so each has to be taken back.
    const auto line = std::make_shared<TIsmerLine>(TPoint{1, 2}, TPoint{3, 5}, 1);
    image->AddNewIsmerLine(line);
    ThxMeasuringToolList &tools = image->MeasuringToolList();
    auto &distance = dynamic_cast<TPointsTool &>(tools.Add(std::make_unique<ThxMeasuringLine>()));
    distance.Convert(ShiftMapping({2, 1}));
    // The stored copy does not know these scales. Restoring must undo the exchange made by the
    // turns and must not fall back to the scales that were saved.
    image->SetScaleX(0.5); // calibrated since it was stored
    image->SetScaleY(0.25);
    image->Rotate90(rtmRight);
    image->ConvertToFragment({1, 0, 5, 3});
    image->MirrorX(mrX);
    image->Rotate90(rtmLeft);
    image->Rotate90(rtmLeft);
    // Three quarter turns, an odd number, leave the two scales exchanged.
    EXPECT_EQ(image->ScaleX(), 0.25);
    EXPECT_NE(line->FT1, (TPoint{1, 2}));
    // The recorded steps have to be undone on the coordinates too, the last one first, since the
    // cut moved the origin between the turns.
    image->RestorePrimaryImageData();
    ASSERT_EQ(tools.Count(), 1);
    EXPECT_EQ(distance.Points().front(), (TPointF{2, 1}));
    EXPECT_EQ(std::pair(image->ScaleX(), image->ScaleY()), std::pair(0.5, 0.25));
    EXPECT_EQ(line->FT1, (TPoint{1, 2}));
    EXPECT_EQ(line->FT2, (TPoint{3, 5}));
}

TEST_F(ImageTurning, PixelsWithoutAStudyStayInMemory)
{
    const IProtocolItem study = MakeStudy(3);
    const IIsobr image = MakeImage(study, *MakeSlice(1));
    study->LocalDB().SaveImageTemp(*image);
    // Without its study the image has nowhere to load pixels from, so ReleaseImgRef must keep
    // them.
    image->SetProtocol(nullptr);
    image->ReleaseImgRef();
    image->Rotate90(rtmRight);
    const TRows turned = RowsOf(*image);
    // The left column of the 8 by 4 slice, read from the bottom: 24, 16, 8, 0, each less 1024.
    EXPECT_EQ(turned[0], (std::vector{24 - 1024, 16 - 1024, 8 - 1024, -1024}));
}

} // namespace
