/*
 * Checks the overlays that lie on an image: reading and writing their records, the values they
 * show, dragging, drawing near edges, and travelling with the image through copies, archive and
 * database. Most tests build a record byte by byte, load it into the fixture's image and read the
 * texts back. Others make an overlay directly in a frame, which ties canvas coordinates to the
 * image by zoom and origin and may carry the canvas size. Values depend on the image's spacing and
 * pixels, so tests change those and ask again.
 */
#include "measure/label_box.h"
#include "measure/measuring_tools/measuring_tool_list.h"
#include "measure/overlays/line_overlays.h"
#include "measure/overlays/overlay_canvas.h"
#include "measure/overlays/region_overlays.h"
#include "measure/regions/ismer_lists.h"
#include "support/study_images.h"

#include <QPainter>

#include <cmath>

namespace {

// Overlays as files have them: of older versions with whole numbers.
class TRecord {
public:
    explicit TRecord(bool older = false) : FOlder(older) {}

    // Each kind has one number per layout: a line is written as 2 in the older and as 9 in the
    // current one.
    TRecord &Tag(int older, int current) { return Add<std::uint16_t>(FOlder ? older : current); }
    TRecord &Point(float x, float y)
    {
        return FOlder ? Add<std::int32_t>(x).Add<std::int32_t>(y) : Add<float>(x).Add<float>(y);
    }
    // After the first point come the zoom 2 and two origins, the same as in the frame `own` of the
    // ellipse test. Coordinates in these records are therefore canvas units, two to an image
    // pixel.
    TRecord &Base(float x = 5, float y = 6) { return Point(x, y).Add<double>(2).Point(1, 2).Point(3, 4); }
    TRecord &Label()
    {
        Tag(1, 8).Base(-90, 60);
        return (FOlder ? Add<std::int32_t>(20) : Add<float>(20))
            .Add<std::int32_t>(3)
            .Add<char>('a')
            .Add('b')
            .Add('c');
    }
    TRecord &NoLabel() { return Add<std::uint16_t>(0); }
    TRecord &Line() { return Tag(2, 9).Base().Point(3, 4).Point(103, 4); }
    template <class T>
    TRecord &Add(std::type_identity_t<T> value)
    {
        // The value's type cannot be deduced, so a caller has to name it. That keeps a plain
        // number from silently changing the width of a field and shifting all that follows.
        WriteValue<T>(Stream, value);
        return *this;
    }
    // Lets characters be chained without naming a type; the explicit `<char>` picks the template,
    // as a plain call would return here for ever.
    TRecord &Add(char value) { return Add<char>(value); }

    TMemoryStream Stream;

private:
    const bool FOlder;
};

// One of every kind.
std::vector<std::uint8_t> EveryOverlay(bool older)
{
    // The order fixes the indexes used below: 0 the bare label, 1 the line, 2 the angle of two
    // lines, 3 the line with its own text, 4 the region, 5 the ellipse, 6 the perpendicular. The 7
    // in front must match the number of overlays written.
    TRecord record(older);
    record.Add<std::uint16_t>(7).Label();
    record.Line().Label();
    record.Tag(3, 16).Line().Label().Tag(2, 9).Base().Point(3, 4).Point(3, 54).NoLabel();
    record.Tag(4, 17).Line().Label();
    record.Tag(5, 18).Base().Add<std::int32_t>(4).Point(3, 4).Point(23, 4).Point(23, 24).Point(3, 24).Label();
    record.Tag(6, 19).Base().Point(10, 10).Point(30, 10).Add<double>(5).Label();
    record.Tag(7, 20).Base().Point(3, 4).Point(3, 44).Point(0, 4).Point(50, 4).Label();
    return record.Stream.TakeBytes();
}

class Overlays : public StudyImages {
protected:
    Overlays() : Study(MakeStudy(1)), Image(MakeImage(Study, *MakeSlice(1, 100, 80))) {}

    void Load(const std::vector<std::uint8_t> &bytes) const
    {
        TMemoryStream stream(bytes);
        // Reads into a list of its own and hands it over only when complete. A record that throws
        // halfway thus leaves the image's overlays as they were, which the test of broken records
        // relies on.
        TOverlayList list(*Image);
        LoadOverlayListFromStream(stream, list);
        Image->OverlayList().TakeItems(list);
    }
    static std::vector<std::uint8_t> Save(TIsobr &image)
    {
        TMemoryStream stream;
        SaveOverlayListToStream(stream, image.OverlayList());
        return stream.TakeBytes();
    }
    static std::vector<std::uint8_t> EverythingOn(TIsobr &image)
    {
        // The three kinds go into one stream in a fixed order, so comparing the bytes of two
        // images compares all of them at once.
        TMemoryStream stream;
        image.IsmerLists().SaveToStream(stream);
        SaveOverlayListToStream(stream, image.OverlayList());
        image.MeasuringToolList().SaveToStream(stream);
        return stream.TakeBytes();
    }
    template <class T = TLabelledOverlay>
    T &Overlay(int index) const
    {
        return dynamic_cast<T &>(*Image->OverlayList().Items(index));
    }
    QStringList Texts() const
    {
        QStringList texts;
        for (const auto &overlay : Image->OverlayList()) {
            // Values are worked out anew before they are read, so changes of spacing or pixels
            // show. The bare label at index 0 is not a labelled overlay and gives no text, so
            // overlay 4 is found at `Texts()[3]`.
            overlay->CalcValue();
            if (const auto *labelled = dynamic_cast<const TLabelledOverlay *>(overlay.get()))
                texts << labelled->Text();
        }
        return texts;
    }

    // Must stay declared before Image, which is made from it in the constructor.
    const IProtocolItem Study;
    const IIsobr Image;
    const TOverlayFrame View{{{}, {10, 20}}, 2};
};

} // namespace

TEST_F(Overlays, RecordsOfBothLayoutsHoldTheSameAndComeBack)
{
    Load(EveryOverlay(false));
    const auto saved = Save(*Image);
    Load(EveryOverlay(true));
    EXPECT_EQ(Save(*Image), saved);
    Load(saved);
    EXPECT_EQ(Save(*Image), saved);

    auto broken = saved;
    // Every shorter piece of the record, the empty one included, has to fail rather than load in
    // part.
    for (std::size_t size = 0; size < saved.size(); ++size)
        EXPECT_ANY_THROW(Load({saved.begin(), saved.begin() + static_cast<std::ptrdiff_t>(size)})) << size;
    // The count takes the first two bytes, so this changes the kind of the first overlay to a
    // number that none has.
    broken[2] = 99;
    EXPECT_ANY_THROW(Load(broken));
    EXPECT_EQ(Save(*Image), saved);
}

TEST_F(Overlays, ValuesAreThoseOfTheImage)
{
    Load(EveryOverlay(false));
    Image->SetScaleX(0.5);
    Image->SetScaleY(0.25);
    const QStringList texts = Texts();
    // The line is 100 units long, which is 50 pixels at zoom 2 and 25 at a spacing of 0.5. The
    // perpendicular runs 40 units downward: 20 pixels, and 5 at 0.25. The region's 10 by 10 pixels
    // give 100 * 0.5 * 0.25 / 100 = 0.125.
    EXPECT_EQ(texts[0], "25"); // 50 pixels
    EXPECT_EQ(texts[1], "90.0°");
    EXPECT_EQ(texts[2], "abc");
    EXPECT_EQ(texts[5], "5 (90°)");

    // A square of 10 pixels from 1, 2 on; the slice's pixels count up, 100 a row.
    double sum = 0, squares = 0;
    for (int y = 2; y < 12; ++y)
        for (int x = 1; x < 11; ++x)
            sum += Image->GetPixels(x, y);
    sum /= 100;
    for (int y = 2; y < 12; ++y)
        for (int x = 1; x < 11; ++x)
            squares += std::pow(Image->GetPixels(x, y) - sum, 2);
    EXPECT_EQ(texts[3], QStringLiteral("Dn: %1 SD: %2 Sq: 0.125")
                            .arg(std::nearbyint(sum))
                            .arg(std::nearbyint(std::sqrt(squares / 99))));
    Image->SetScaleY(1);
    EXPECT_TRUE(Texts()[3].endsWith("Sq: 0.5"));
    Image->SetScaleX(24.68);
    Image->SetScaleY(61.7);
    EXPECT_EQ(Texts()[0], "1234");
    EXPECT_EQ(Texts()[5], "1234 (90°)");
}

TEST_F(Overlays, AnglesAreThoseInThePatient)
{
    TRecord record;
    record.Add<std::uint16_t>(2);
    record.Tag(3, 16).Line().Label().Tag(2, 9).Base().Point(3, 4).Point(23, 14).NoLabel();
    // A point that is 0, 10 pixels from the start of a line along 2, 1.
    record.Tag(7, 20).Base().Point(8, 4).Point(0, 20).Point(0, 0).Point(40, 20).Label();
    Load(record.Stream.TakeBytes());
    // The angle's second line goes 20 across and 10 down, which is 26.6°; halving the x spacing
    // makes both equal, hence 45°. The distance is 10 * 2 / √5 = 8.94 at first and 10 / √2 = 7.07
    // afterwards. The stored foot of the perpendicular fits square pixels only, so it has to be
    // found again when the spacing changes.
    const QStringList square{"26.6°", "8.94 (90°)"}, tall{"45.0°", "7.07 (90°)"};
    EXPECT_EQ(Texts(), square);
    Image->SetScaleX(0.5);
    Image->SetScaleY(1);
    EXPECT_EQ(Texts(), tall);
    Load(Save(*Image));
    EXPECT_EQ(Texts(), tall);
    Load(Save(*Image)); // and calibrated before anybody has looked at it
    Image->SetScaleX(1);
    EXPECT_EQ(Texts(), square);
}

// Whatever the view: a mouse that comes with one single event leaves nothing behind.
TEST_F(Overlays, StayWhereTheyAreDropped)
{
    for (const TOverlayFrame &view : {View, TOverlayFrame{{{7, 3}, {2, 2}}, 0.5}}) {
        Load(EveryOverlay(false));
        auto &line = Overlay<TkivIsmerLine>(1);
        const QPointF end = view.ToCanvas({51, 2}), to = view.ToCanvas({51, 62});
        const TOverlayHit hit = line.HitTest(end, view);
        ASSERT_EQ(hit.Part, opPoint);
        line.Drag(hit, end, to, view);
        EXPECT_EQ(Texts()[0], "78.1"); // 50 by 60
        EXPECT_EQ(line.HitTest(to, view).Part, opPoint);

        auto &region = Overlay(4);
        const QPointF inside = view.ToCanvas({6, 7});
        ASSERT_EQ(region.HitTest(inside, view).Part, opBody);
        region.Drag({opBody}, inside, view.ToCanvas({36, 27}), view);
        const QString moved = Texts()[3];
        EXPECT_TRUE(moved.endsWith("Sq: 1")) << moved.toStdString();
        // Loading replaces the list, so `region` may not be used any more and the overlay is
        // fetched again. Its text covers the pixels at the new place, so a shift in the stored
        // position would show.
        Load(Save(*Image));
        EXPECT_EQ(Texts()[3], moved);
        EXPECT_EQ(Overlay(4).HitTest(inside, view).Part, opNone);
    }
}

// On the screen, where the mouse finds it, and on a sheet that shows the view twice as large.
TEST_F(Overlays, AValueNearAnEdgeIsWhole)
{
    const QSize screen(300, 200);
    const TOverlayFrame frame({}, 1, screen);
    // Makes a line by dragging its second point from `from` to `to`, and returns the size of the
    // label found in the picture. All lines are 50 long and show the same value, so equal sizes
    // mean that nothing was cut off.
    const auto draw = [&](QPointF from, QPointF to, int scale) {
        TkivIsmerLine line(from, frame, 16);
        line.AssignIsobr(Image.get());
        line.Drag({opPoint, 1}, from, to, frame);
        QImage picture(scale * screen, QImage::Format_RGB32);
        picture.fill(Qt::black);
        QPainter canvas(&picture);
        if (scale == 1)
            line.Draw({canvas, frame});
        else
            line.Draw({canvas, {{}, 1}, {{}, 1.0 * scale, 1.0 * scale}});
        canvas.end();
        const QRect box = LabelBoxIn(picture);
        // The box is measured on the sheet, so it is divided by the scale to reach the screen
        // position where the mouse must find the same label.
        EXPECT_EQ(line.HitTest(QRectF(box).center() / scale, frame).Part, opLabel)
            << to.x() << ", " << to.y();
        return box.size();
    };
    for (const int scale : {1, 2}) {
        const QSize whole = draw({100, 100}, {150, 100}, scale);
        ASSERT_GT(whole.width(), 10);
        for (const auto &[from, to] : {std::pair{QPointF(52, 100), QPointF(2, 100)},
                                       {{248, 100}, {298, 100}},
                                       {{150, 2}, {100, 2}},
                                       {{100, 148}, {100, 198}}})
            EXPECT_EQ(draw(from, to, scale), whole) << scale << ": " << to.x() << ", " << to.y();
    }
}

TEST_F(Overlays, ATextStaysAtWhatItNamesAndWithinReach)
{
    const TOverlayFrame frame({}, 1, {300, 200});
    const QRectF view({}, frame.CanvasSize);
    TkivImageLabel label({260, 100}, frame, 16);
    label.EditedLabel()->Text = "A";
    const auto rect = [&] { return label.EditedLabel()->Rect(frame); };
    EXPECT_EQ(rect().topLeft(), QPointF(260, 100));
    for (const QPointF out : {QPointF(1, 0), {0, 1}, {-1, 0}, {0, -1}}) {
        QPointF mouse = rect().center();
        // The mouse runs far past both edges, to 300, 1300, -700 and 1300 from its start, while
        // the label stops at the edge. Each drag is told where the mouse was, not where the label
        // is.
        for (const double step : {300, 1000, -2000, 2000}) {
            label.Drag({opLabel}, mouse, mouse + step * out, frame);
            mouse += step * out;
            EXPECT_TRUE(view.contains(rect())) << out.x() << ", " << out.y();
        }
        const QRectF held = rect();
        // From the edge, 20 pixels back must move the label by 20 at once, with no stored
        // overshoot to use up first.
        label.Drag({opLabel}, held.center(), held.center() - 20 * out, frame);
        EXPECT_LT((rect().topLeft() - held.topLeft() + 20 * out).manhattanLength(), 0.01);
    }
}

TEST_F(Overlays, AValueStaysWithItsLineThatIsDrawnThroughACorner)
{
    const auto placeOfValue = [&](const TOverlayFrame &frame) {
        QPointF pos(285, 170);
        TkivIsmerLine line(pos, frame, 16);
        line.AssignIsobr(Image.get());
        // The end passes close to the corner at 300, 200, where a label has to give way, and
        // finishes well inside. Each event hands on the place of the one before.
        for (const QPointF next : {QPointF(290, 180), {298, 198}, {270, 190}, {240, 150}, {150, 100}})
            line.Drag({opPoint, 1}, std::exchange(pos, next), next, frame);
        QRect box;
        for (int y = 0; y < 300; ++y)
            for (int x = 0; x < 400; ++x)
                if (line.HitTest(QPointF(x, y), {{}, 1}).Part >= opLabel)
                    box |= QRect(x, y, 1, 1);
        return box;
    };
    EXPECT_EQ(placeOfValue({{}, 1, {300, 200}}), placeOfValue({{}, 1})) << "as without edges";
}

TEST_F(Overlays, EllipsesKeepTheOtherAxisAndTheOtherEnd)
{
    Load(EveryOverlay(false));
    auto &ellipse = Overlay(5);
    // In the record's own frame its numbers are canvas coordinates: an axis from 10, 10 to 30, 10
    // and a half width of 5. Pulling the end to 50 moves the centre to 30, 10, so the other axis
    // must now end at 30, 15 and 30, 5.
    const TOverlayFrame own{{{1, 2}, {3, 4}}, 2};
    ASSERT_EQ(ellipse.HitTest({30, 10}, own).Point, 1);
    ellipse.Drag({opPoint, 1}, {30, 10}, {50, 10}, own);
    for (const QPointF end : {QPointF(10, 10), QPointF(50, 10), QPointF(30, 15), QPointF(30, 5)})
        EXPECT_EQ(ellipse.HitTest(end, own).Part, opPoint) << end.x() << " " << end.y();
}

TEST_F(Overlays, TurnWithTheirPixels)
{
    Load(EveryOverlay(false));
    const QStringList texts = Texts();
    // Turns the image itself, pixels and overlays together. The turn back and the two mirrorings
    // cancel out, so even the region's density must be as before.
    Image->Rotate90(rtmRight);
    const auto turned = Texts();
    EXPECT_EQ(turned[0], texts[0]);
    EXPECT_EQ(turned[1], texts[1]);
    Image->Rotate90(rtmLeft);
    Image->MirrorX(mrX);
    Image->MirrorX(mrX);
    EXPECT_EQ(Texts(), texts);
}

TEST_F(Overlays, CopiesTellTheValuesOfTheirOwnImage)
{
    Load(EveryOverlay(false));
    const IIsobr other = MakeImage(Study, *MakeSlice(2, 100, 80, 5000));
    other->SetScaleX(3);
    for (const int index : {1, 4})
        other->ADDOverlay(Image->OverlayList().Items(index)->CloneImageOverlay());
    // Read without recalculating, unlike in `Texts`, so adding the copy must already have brought
    // its value up to date: 50 pixels at a spacing of 3 are 150.
    EXPECT_EQ(dynamic_cast<TLabelledOverlay &>(*other->OverlayList().Items(0)).Text(), "150");
    EXPECT_NE(dynamic_cast<TLabelledOverlay &>(*other->OverlayList().Items(1)).Text(), Texts()[3]);
    EXPECT_TRUE(other->Modified());
}

// Each kind of record holds everything that can lie on an image.
TEST_F(Overlays, ImagesKeepEverythingThatLiesOnThem)
{
    Load(EveryOverlay(false));
    Image->AddNewIsmerLine(std::make_shared<TIsmerLine>(TPoint{1, 2}, TPoint{3, 4}, 0.5));
    Image->AddNewIsmerUgol(std::make_shared<TIsmerUgol>(TPoint{1, 2}, TPoint{3, 4}, TPoint{5, 6}, 2));
    Image->AddNewInfoLabel(std::make_shared<TInfoLabel>(TPoint{1, 2}, TPoint{3, 4}, 1, "текст"));
    const auto region = std::make_shared<TOblastj>(toPieLine, 1.5, TColor{0x123456});
    for (const TPoint point : {TPoint{1, 2}, {30, 4}, {30, 40}})
        region->ADD(point);
    Image->AddNewOblastj(region);
    Image->AddNewOblastj(std::make_shared<TOblastj>(2, TColor{255}, TOblastjAxis{{0, 0}, {10, 0}},
                                                    TOblastjAxis{{5, 5}, {5, -5}}, 2.5));
    for (const auto &toolClass : MeasuringToolClasses())
        Image->MeasuringToolList().Add(toolClass.Create());
    TMemoryStream tools; // what they leave out of their records is not to come back
    Image->MeasuringToolList().SaveToStream(tools);
    tools.SetPosition(0);
    Image->MeasuringToolList().Clear();
    Image->MeasuringToolList().LoadFromStream(tools);
    // The bytes that each way of keeping an image, tried in turn below, has to reproduce.
    const auto everything = EverythingOn(*Image);

    TMemoryStream archive;
    Image->SaveImageToArhiveStream(archive);
    archive.SetPosition(0);
    TIsobr fromArchive;
    fromArchive.LoadFromStreamArc(archive);
    EXPECT_EQ(EverythingOn(fromArchive), everything);

    const IIsobr withProperties = MakeImage(Study, *MakeSlice(1, 100, 80));
    withProperties->SetImageProperties(Image->ImageProperties());
    EXPECT_EQ(EverythingOn(*withProperties), everything);

    EXPECT_EQ(EverythingOn(*Image->CloneIsobr()), everything);

    TldbProtocolImages &database = Study->LocalDB();
    database.StartSaveImages(true);
    // Saving and loading each run between a start and a finish. The 100 given at the end of saving
    // is the one that loading asks for.
    database.SaveImage(*Image, isSavedToServer, {});
    database.FinishSaveImages(100);
    TIsobr fromDatabase;
    int count = 0;
    ASSERT_TRUE(database.StartLoadImages(100, count));
    ASSERT_TRUE(database.LoadNextImage(fromDatabase));
    database.FinishLoadImages();
    EXPECT_EQ(EverythingOn(fromDatabase), everything);
}
