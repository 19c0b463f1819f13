/*
 * Checks how an image's view (window, zoom, offset, pixel spacing and drawn notes) goes into DICOM
 * presentation states and comes back out of them. Source holds a small image with its attributes.
 * A state is either saved among those attributes and read again through a stream, or made apart,
 * altered and applied to the image. The last test hands image and state to DCMTK's programs and
 * looks at the pixels they draw.
 */
#include "imaging/test_images.h"
#include "support/errors.h"
#include "support/programs.h"

#include <QTemporaryDir>

#include <gtest/gtest.h>

namespace {

class PresentationStates : public testing::Test {
protected:
    PresentationStates() : Source(8, 4, 8, {TBytes(32, 100)})
    {
        TDicomAttributes &data = Source.Attributes;
        // The dataset's texts are in ISO 8859-5 while the note below is typed in code page 1251,
        // so a missing conversion shows.
        data.AddVariant(0x0008, 0x0005, "ISO_IR 144");
        data.AddVariant(0x0010, 0x0010, "\xB8\xD2\xD0\xDD\xDE\xD2");
        data.AddVariant(0x0020, 0x000D, "1.2.5");
        data.AddVariant(0x0020, 0x000E, "1.2.6");
        Spacing(data, 0.5, 0.25);
    }
    // DICOM puts the distance between rows first, so y is value 0 and x is value 1.
    static void Spacing(TDicomAttributes &data, double y, double x)
    {
        data.Add(0x0028, 0x0030).SetAsFloat(0, y);
        data.Add(0x0028, 0x0030).SetAsFloat(1, x);
    }
    double StoredSpacing(int index) { return Source.Attributes.GetFloat(0x0028, 0x0030, index); }

    TTestImage Source;
};

} // namespace

TEST_F(PresentationStates, BringTheViewBack)
{
    TDicomImage &image = Source.Image();
    image.SetWindowCenter(77);
    image.SetWindowWidth(33);
    image.SetViewerZoom(2.5);
    image.OffsetX = 12.7;
    image.OffsetY = -3.9;
    TDicomDrawObject &note = image.DrawObjects().Add(ldmiText);
    note.AddPoint(1, 1);
    note.AddPoint(6, 3);
    note.UserText = "\xCA\xE8\xF1\xF2\xE0"; // code page 1251
    image.SavePresentationSate();
    image.SetWindowCenter(1);
    image.SavePresentationSate(); // only the first one counts

    TMemoryStream file;
    Source.Object.SaveToStream(file);
    TDicomDataset read;
    read.LoadFromStream(file, false);
    const TDicomImage &again = *read.Attributes().ImageData();
    EXPECT_EQ(again.WindowCenter(), 77);
    EXPECT_EQ(again.WindowWidth(), 33);
    EXPECT_EQ(again.ViewerZoom(), 2.5);
    // Fractions are cut towards zero: -3.9 gives -3, where rounding down would give -4.
    EXPECT_EQ(again.OffsetX, 12);
    EXPECT_EQ(again.OffsetY, -3);
    // The image reports centimetres: 0.25 mm between columns is 0.025.
    EXPECT_DOUBLE_EQ(again.PixelSpacingX(), 0.025);
    EXPECT_EQ(read.Attributes().GetItem(0x0028, 0x0030)->GetAsFloat(0), 0.5); // still millimetres
    const TDicomAttribute &states = *read.Attributes().GetItem(0x2813, 0x2000);
    EXPECT_EQ(states.GetCount(), 2);
    EXPECT_EQ(read.Attributes().ImageData()->DrawObjects().GetDrawObject(0)->UserText, note.UserText);
    // The note lies two sequences deep, in the graphic annotation and there in the text object.
    // Its first letter, 0xCA in code page 1251, is 0xBA in the dataset's character set.
    EXPECT_EQ(states.GetAttributes(0)
                  ->GetItem(0x0070, 0x0001)
                  ->GetAttributes(0)
                  ->GetItem(0x0070, 0x0008)
                  ->GetAttributes(0)
                  ->GetString(0x0070, 0x0006),
              "\xBA\xD8\xE1\xE2\xD0"); // as the state says

    // The image is dropped first, so that ImageData() has to build one from the altered state.
    read.Attributes().RemoveImageData();
    read.Attributes().GetItem(0x2813, 0x2000)->GetAttributes(0)->AddVariant(0x0008, 0x0060, "CT");
    EXPECT_NE(read.Attributes().ImageData(), nullptr); // opens nevertheless
}

TEST_F(PresentationStates, OfOthersAreInMillimetres)
{
    TDicomImage &image = Source.Image();
    const auto state = image.CreatePresentationStateEx();
    // With this content label the state counts as another program's, and its 0.8 is taken as
    // millimetres: 0.08 cm in the image, 0.8 in the dataset.
    state->AddVariant(0x0070, 0x0080, "FOREIGN");
    Spacing(*state, 0.8, 0.4);
    image.SetPresentationSate(*state);
    EXPECT_DOUBLE_EQ(image.PixelSpacingY(), 0.08);
    EXPECT_DOUBLE_EQ(StoredSpacing(0), 0.8);
    EXPECT_DOUBLE_EQ(StoredSpacing(1), 0.4);
}

TEST_F(PresentationStates, OfOtherImagesAskFirst)
{
    TDicomImage &image = Source.Image();
    const auto state = image.CreatePresentationStateEx();
    Spacing(*state, 3, 3);
    TDicomAttributes &window = *state->GetItem(0x0028, 0x3110)->GetAttributes(0);
    window.AddVariant(0x0028, 0x1050, 5);
    window.AddVariant(0x0028, 0x1051, 6);
    // The state now refers to another image, so the callback decides: false leaves window and
    // spacing as they were, true applies the state.
    window.GetItem(0x0008, 0x1140)->GetAttributes(0)->AddVariant(0x0008, 0x1155, "9.9");
    image.SetPresentationSate(*state, [](const char *) { return false; });
    EXPECT_DOUBLE_EQ(StoredSpacing(0), 0.5);
    EXPECT_NE(image.WindowCenter(), 5);
    image.SetPresentationSate(*state, [](const char *) { return true; });
    EXPECT_EQ(image.WindowCenter(), 5);
    // Plain image attributes are no presentation state and must end in an error.
    EXPECT_NE(ErrorOf([&] { image.SetPresentationSate(Source.Attributes); }), "");
}

TEST_F(PresentationStates, AreUnderstoodByOthers)
{
    const QTemporaryDir folder;
    const QString imageFile = folder.filePath("image.dcm"), stateFile = folder.filePath("state.dcm");
    TBytes ramp;
    for (int i = 0; i < 32; ++i)
        ramp.push_back(static_cast<std::uint8_t>(i * 8));
    TTestImage source(8, 4, 8, {ramp});
    source.Attributes.AddVariant(0x0020, 0x000D, "1.2.5");
    source.Attributes.AddVariant(0x0020, 0x000E, "1.2.6");
    source.Attributes.AddVariant(0x0010, 0x0010, "Test^Picture");
    source.Set(0x1052, "-1000").Set(0x1053, "2");
    // Window values are in rescaled units, 2 * stored - 1000, so -744 and 128 stand for stored 128
    // and 64. By DICOM's linear function black ends at -744.5 - 63.5 = -808, stored 96, and white
    // begins above -681, stored 159.5.
    source.Image().SetWindowCenter(-1000 + 2 * 128);
    source.Image().SetWindowWidth(2 * 64);
    source.Object.SaveToFile(imageFile);
    source.Image().CreatePresentationState()->SaveToFile(stateFile);
    const QByteArray report = RunProgram("dcmpschk", {stateFile});
    EXPECT_TRUE(report.contains("Test passed")) << report.constData();
    const QString picture = folder.filePath("picture.pgm");
    RunProgram("dcmp2pgm", {"-p", stateFile, imageFile, picture});
    QFile file(picture);
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    // The header comes first in a PGM file; the last 8 * 4 bytes are the pixels.
    const QByteArray drawn = file.readAll().right(32);
    for (int i = 0; i < 32; ++i) { // black and white outside the window
        const int value = static_cast<std::uint8_t>(drawn[i]);
        // Pixel 12 (stored 96) is the last black one, and pixel 20 (stored 160) the first white
        // one.
        EXPECT_EQ(value == 0, i * 8 <= 96) << i;
        EXPECT_EQ(value == 255, i * 8 >= 159) << i;
    }
}
