/*
 * Checks the texts laid over an image, from the attributes to the drawn picture. The fixture owns
 * a flat 64 by 64 test image; its helpers change attributes and then ask for the texts anew, so a
 * test can switch modality midway. Layouts and label formats are compared as strings. Drawing is
 * checked through small targets that record what they are told to write, and through real pictures
 * compared with unlabelled ones.
 */
#include "imaging/bitmap16.h"
#include "imaging/draw/image_overlay.h"
#include "imaging/test_images.h"
#include "platform/text/code_page.h"
#include "support/errors.h"

#include <QLocale>
#include <QPainter>

#include <gtest/gtest.h>

namespace {

constexpr int Size = 64;

class CornerTexts : public testing::Test {
protected:
    CornerTexts() : Source(Size, Size, 8, {TBytes(Size * Size, 60)}), Data(Source.Attributes)
    {
        Data.AddVariant(0x0010, 0x0010, "Ivanov^Ivan=Ivan");
        Data.AddVariant(0x0018, 0x0050, "5");
        Data.AddVariant(0x0018, 0x1312, "ROW");
    }
    // The default locale belongs to the whole process, so the Russian one would otherwise change
    // the numbers in later tests.
    ~CornerTexts() override { QLocale::setDefault(QLocale::C); }
    // The maker is written even when it is empty, so that one from an earlier call does not stay
    // in force.
    void Modality(const char *modality, const char *maker = "")
    {
        Data.AddVariant(0x0008, 0x0060, modality);
        Data.AddVariant(0x0008, 0x0070, maker);
    }
    QString TextAt(TDisplayArea area, int row, bool isPaper = false)
    {
        QStringList texts;
        // The leading :: is needed, as CornerTexts alone names the fixture class in here.
        for (const TCornerText &text : ::CornerTexts(Source.Image(), isPaper, true))
            if (text.Area == area && text.Row == row && !text.Text.isEmpty())
                texts << text.Text;
        return texts.join('|'); // two would lie over each other
    }
    std::string Label(const char *format)
    {
        TDicomInformationLabel label;
        label.FormatString = format;
        return label.GetText(Data);
    }

    TTestImage Source;
    TDicomAttributes &Data;
};

} // namespace

TEST_F(CornerTexts, FollowModalityAndMaker)
{
    const QString thickness = "SL    5,0";
    QLocale::setDefault(QLocale("ru_RU"));
    Modality("CT");
    EXPECT_EQ(TextAt(daLeftBottom, 4), thickness);
    EXPECT_EQ(TextAt(daLeftTop, 1), "Ivanov^Ivan=Ivan");
    // The escape sequence and the caret vanish, and the equals sign becomes a space.
    EXPECT_EQ(CleanOverlayText("\x1B(B" + TextAt(daLeftTop, 1)), "IvanovIvan Ivan");
    Modality("MR", "GEMS");
    EXPECT_EQ(TextAt(daLeftBottom, 4), "5.0 thk/ 1.0sp");
    Modality("MR", "ge medical");
    EXPECT_EQ(TextAt(daLeftBottom, 2), QStringLiteral("PE:ЎыЎъ"));
    EXPECT_EQ(TextAt(daLeftBottom, 2, true), QStringLiteral("PE: ЎыЎъ"));
    EXPECT_EQ(TextAt(daRightBottom, 6), "SL           5,00");
    EXPECT_EQ(TextAt(daRightBottom, 7), ""); // no place is better than a wrong one
    Modality("US");
    EXPECT_EQ(TextAt(daRightBottom, 1), "W:0 L:0");
    EXPECT_EQ(TextAt(daLeftTop, 7), "");
}

TEST_F(CornerTexts, NeverLieOverEachOther)
{
    for (const auto &[modality, maker] : {std::pair("CT", ""), {"MR", "GE"}, {"MR", ""}, {"US", ""}}) {
        Modality(modality, maker);
        for (const bool isPaper : {false, true})
            for (const TDisplayArea area : {daLeftTop, daLeftBottom, daRightTop, daRightBottom})
                for (int row = 1; row < 12; ++row)
                    EXPECT_FALSE(TextAt(area, row, isPaper).contains('|')) << modality << area << row;
    }
}

TEST_F(CornerTexts, AreFilledByLabels)
{
    Source.Attributes.Add(0x0028, 0x0030).SetAsFloat(0, 0.5);
    Source.Attributes.Add(0x0028, 0x0030).SetAsFloat(1, 4);
    // A $ marks a hexadecimal number, so [40,48,1] names the same element as [$28, $30, 1]. A
    // comma outside brackets is dropped, and an absent element gives no text.
    const struct {
        const char *Format, *Text;
    } cases[] = {
        {"Name: [$10, $10]", "Name: Ivanov^Ivan=Ivan"},
        {"a,b", "ab"},
        {"[40,48,1]", "4.00"},
        {"[$28, $30, 1] [$28, $30]", "4.00 4.00"}, // the number stays
        {"[$18, $1312]", "\xA1\xFB\xA1\xFA"},
        {"[$10, $20][$99999, 1]", ""},
        {"]", ""},
    };
    for (const auto &c : cases)
        EXPECT_EQ(Label(c.Format), c.Text) << c.Format;
    // A missing number, one that is no number, a negative index and one too large for 32 bits
    // raise an error instead of giving an empty text.
    for (const char *wrong : {"[$10, ]", "[x, 1]", "[$28, $30, -2]", "[99999999999, 1]"})
        EXPECT_NE(ErrorOf([&] { Label(wrong); }), "") << wrong;

    const auto labels = PredefineInformationLabels(Source.Image(), ilsGE);
    // 64 columns of 4 mm make 256 mm, which is 25.60 cm; the other spacing, 0.5, would give 3.20.
    EXPECT_EQ(labels[4].FormatString, "DFOV:25.60cm");
}

TEST_F(CornerTexts, NameTheSidesHoweverTheImageLies)
{
    const double orientation[] = {1, 0, 0, 0, 1, 0}; // a slice seen from the feet
    for (int i = 0; i < 6; ++i)
        Data.Add(0x0020, 0x0037).SetAsFloat(i, orientation[i]);
    struct TWritten : TDrawTarget {
        TWritten() : TDrawTarget(dtBitmap32, Size, Size) {}
        void SetFont(const QFont &) override {}
        int TextWidth(const QString &) const override { return 5; }
        int TextHeight() const override { return 5; }
        void Text(int, int, const QString &text, const QColor &) override { Texts += text; }
        void DrawLine(TPoint, TPoint, const QPen &) override {}
        QString Texts;
    };
    const auto sides = [&] { // left, top, right, bottom
        TWritten target;
        TImageOverlay(Source.Image(), target).DrawImagePosition();
        return target.Texts;
    };
    // In DICOM x grows towards the patient's left and y towards the back, so the left edge shows R
    // and the top A.
    EXPECT_EQ(sides(), "RALP");
    Source.Image().SetHozFlip(true);
    EXPECT_EQ(sides(), "LARP");
    Source.Image().SetRotate(1); // counter-clockwise
    // Turned from L, A, R, P: the top goes to the left, the right to the top, the bottom to the
    // right and the left to the bottom.
    EXPECT_EQ(sides(), "ARPL");
}

TEST_F(CornerTexts, AreDrawnOnEveryKindOfPicture)
{
    Data.Add(0x0028, 0x0030).SetAsFloat(0, -1); // no length
    Data.Add(0x0028, 0x0030).SetAsFloat(1, 1e-9);
    Source.Image().InfoLabels = DefaultInformationLabels(Source.Image());
    QImage picture(Size, Size, QImage::Format_RGB32);
    picture.fill(Qt::gray);
    const QImage empty = picture;
    QPainter canvas(&picture);
    TDicomBitmap16 film;
    film.SetSize(Size, Size);
    TPainterTarget shown(canvas, Size, Size, dtBitmap32), paper(canvas, Size, Size);
    TBitmap16Target filmed(film);
    // The scale is asked for as well, though the spacings above give it no usable length; drawing
    // must get through that on all three targets.
    for (TDrawTarget *target : std::initializer_list<TDrawTarget *>{&shown, &paper, &filmed}) {
        TImageOverlay overlay(Source.Image(), *target);
        overlay.OverlayLabels(true);
        overlay.DrawImageScale(true, true);
    }
    canvas.end();
    EXPECT_NE(picture, empty);

    Source.Image().SetWindowWidth(100);
    QImage plain, labelled;
    ASSERT_TRUE(Source.Image().AssignToBitmap32(plain));
    ASSERT_TRUE(Source.Image().AssignToBitmap32(labelled, true));
    EXPECT_NE(plain, labelled);
}

TEST_F(CornerTexts, ReportWhatWasMeasured)
{
    struct TWritten : TDrawTarget {
        TWritten() : TDrawTarget(dtBitmap32, Size, Size) {}
        void SetFont(const QFont &) override {}
        int TextWidth(const QString &text) const override { return static_cast<int>(text.size()) * 5; }
        int TextHeight() const override { return 7; }
        void Text(int x, int y, const QString &text, const QColor &) override
        {
            Texts << QString("%1,%2 %3").arg(x).arg(y).arg(text);
        }
        void DrawLine(TPoint, TPoint, const QPen &) override {}
        QStringList Texts;
    } target;
    Source.Image().MeasureReport = {{"Length", "5 mm"}, {"V", "2"}};
    TImageOverlay(Source.Image(), target).DrawMeasureReport(3.5, 40.5);
    // The columns meet at 40.5. A label ends at 40, so the 35 wide "Length:" starts at 5 and the
    // 10 wide "V:" at 30, while the values start at 41. The second row lies one text height of 7
    // lower.
    EXPECT_EQ(target.Texts.join('|'), "5,3 Length:|41,3 5 mm|30,10 V:|41,10 2");
}
