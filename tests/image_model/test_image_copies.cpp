/*
 * Follows an image along the ways it can be copied: cloning, the archive stream, the local
 * database file, DICOM export, and a frame taken for print or subtraction. The tests prepare an
 * image, send it along one or more of these roads and compare pixels, window, turned state or UID
 * at the end. An archive stream is set back to 0 between writing and reading, and the local file
 * is read from the position that saving returned.
 */
#include "archive/images_file.h"
#include "dicom/dataset.h"
#include "dicom/functional_groups.h"
#include "image_model/image/palettes.h"
#include "image_model/study/isobr_list.h"
#include "platform/files/data_stream.h"
#include "support/study_images.h"

namespace {

class ImageCopies : public StudyImages {};

} // namespace

TEST_F(ImageCopies, HaveAllButTheSteps)
{
    const IProtocolItem study = MakeStudy(5);
    const IIsobr image = MakeImage(study, *MakeSlice(1, 7, 4, -3), Numbered(2, 3, 45000.5));
    image->SetWindowCenter(-5);
    image->SetLut(MakeGammaModeLUT(5));
    image->SetMarker("Метка");
    const IIsobr copy = image->CloneIsobr();
    EXPECT_EQ(PixelsOf(*copy), PixelsOf(*image));
    // The first stored value is -3, and the intercept of -1024 makes it -1027.
    EXPECT_EQ(copy->GetPixels(0, 0), -3 - 1024);
    EXPECT_EQ(copy->ImagePropertiesSaveCD(), image->ImagePropertiesSaveCD());
    EXPECT_EQ(copy->SOPInstanceUID(), image->SOPInstanceUID());
    EXPECT_EQ(copy->Protocol(), study);
    EXPECT_FALSE(copy->Modified());
    copy->SetPixels(0, 0, 0);
    copy->DicomDataset()->SetSeriesNumber(9);
    EXPECT_EQ(image->GetPixels(0, 0), -3 - 1024);

    TIsobr merged;
    merged.AssignHeader(*image, 10, 20);
    EXPECT_EQ(merged.Width(), 10);
    // The rows in the dataset have to follow the new height, or an export would contradict the
    // image.
    EXPECT_EQ(merged.DicomDataset()->Attributes().getInteger(0x0028, 0x0010), 20);
    EXPECT_EQ(merged.WindowCenter(), -5);
    // Other pixels make another image, so the header is taken over without its UID.
    EXPECT_NE(merged.SOPInstanceUID(), image->SOPInstanceUID());
}

TEST_F(ImageCopies, KnowTheSourceWindow)
{
    const auto file = std::make_shared<TImagesFile>(Folder.filePath("images"));
    for (const bool stated : {true, false}) {
        const auto slice = MakeSlice(1); // of the values -1024 to -993
        if (stated) {
            slice->Attributes().AddVariant(0x0028, 0x1050, 40);
            slice->Attributes().AddVariant(0x0028, 0x1051, 400);
        }
        const IIsobr image = MakeImage(MakeStudy(5), *slice);
        image->SetWindowCenter(-5);
        image->SetWindowWidth(77);
        TStringStreamKIV record;
        image->SaveImageToArhiveStream(record);
        record.SetPosition(0);
        TIsobr archived, local;
        archived.LoadFromStreamArc(record);
        local.LoadFromLocalDBStream(file, image->SaveToLocalDBStream(file).Position, {});
        image->RestorePrimaryImageData();
        const IIsobr clone = image->CloneIsobr();
        for (const TIsobr *copy : {image.get(), clone.get(), &archived, &local}) {
            // Without a stated window it follows from the values: -1024 to -993 is 31 wide, and
            // the middle, -1008.5, becomes -1009. The user's -5 and 77 must not replace it on any
            // of the roads.
            const TStoredWindow window = copy->SourceWindow();
            EXPECT_EQ(std::pair(window.Center, window.Width),
                      stated ? std::pair(40, 400) : std::pair(-1009, 31));
            EXPECT_EQ(copy->WindowWidth(), 77) << "the user's";
        }
    }
}

TEST_F(ImageCopies, KnowWhetherTheyWereTurned)
{
    const auto file = std::make_shared<TImagesFile>(Folder.filePath("images"));
    for (const int turns : {0, 1, 2, 3}) {
        const IIsobr image = MakeImage(MakeStudy(5), *MakeSlice(1));
        TIsobr sameSteps, packed, archived, local;
        for (TIsobr *copy : {&sameSteps, &packed})
            copy->LoadDicomImage(*MakeSlice(1));
        for (int i = 0; i < turns; ++i)
            image->Rotate90(rtmRight);
        const std::string properties = image->ImageProperties();
        sameSteps.SetImageProperties(properties);
        packed.SetImageProperties(image->ImagePropertiesSaveCD());
        TStringStreamKIV record;
        image->SaveImageToArhiveStream(record);
        record.SetPosition(0);
        archived.LoadFromStreamArc(record);
        local.LoadFromLocalDBStream(file, image->SaveToLocalDBStream(file).Position, {});
        const IIsobr clone = image->CloneIsobr();
        // Only the parity of the quarter turns counts: after 2 the sides are as before, after 3
        // they are swapped.
        for (const TIsobr *copy : {image.get(), &sameSteps, &packed, &archived, &local, clone.get()})
            EXPECT_EQ(copy->Turned(), turns % 2 != 0) << turns;

        // Turned back, read again and restored it is the one that was saved.
        image->SetImageProcessing({});
        // With 3 turns before, one back leaves 2: the image is unturned, and the archived copy
        // must follow the new properties although it was stored turned.
        image->Rotate90(rtmLeft);
        archived.SetImageProperties(image->ImageProperties());
        EXPECT_EQ(archived.Turned(), turns % 2 == 0);
        image->RestorePrimaryImageData();
        EXPECT_EQ(image->Turned(), turns % 2 != 0);
    }
}

TEST_F(ImageCopies, KeepTheirValuesWhenTheirPropertiesCannotBeRead)
{
    const auto file = std::make_shared<TImagesFile>(Folder.filePath("images"));
    const IIsobr image = MakeImage(MakeStudy(5), *MakeSlice(1));
    // The text cannot be read as properties. Loading has to go on without them, and the pixel
    // stays 3 - 1024 = -1021.
    image->SetImageProperties("kivImgProp of another kind");
    TIsobr copy;
    copy.LoadFromLocalDBStream(file, image->SaveToLocalDBStream(file).Position, {});
    const TImgRef pixels(copy);
    EXPECT_EQ(copy.GetPixels(3, 0), 3 - 1024);
}

// An archive would take a turned copy for the original, and drop it or replace that.
TEST_F(ImageCopies, OfChangedPixelsHaveOneUIDOnEveryRoad)
{
    // The UID is judged as a receiver would get it, by writing a DICOM file and reading it again.
    const auto exportedUID = [&](TIsobr &exported) {
        exported.SaveToFileDicom(Folder.filePath("a.dcm"));
        TIsobr file;
        file.LoadFromFileDicom(Folder.filePath("a.dcm"));
        return file.SOPInstanceUID().toStdString();
    };
    const auto file = std::make_shared<TImagesFile>(Folder.filePath("images.dat"));
    const std::function<void(TIsobr &)> changes[] = {
        [](TIsobr &image) { image.Rotate90(rtmRight); },
        [](TIsobr &image) {
            image.ConvertToFragment({1, 0, 3, 2});
        },
        [](TIsobr &image) { image.SetPixels(0, 0, 77); },
    };
    // Holds the source's own UID from the start, so that an insert fails both for an unchanged UID
    // and for one shared by two kinds of change.
    std::set<std::string> uids{"1.2.3.1"};
    for (const auto &change : changes) {
        const IIsobr image = MakeImage(MakeStudy(5), *MakeSlice(1));
        const std::int64_t original = image->SaveToLocalDBStream(file).Position;
        change(*image);
        const std::string uid = exportedUID(*image);
        EXPECT_TRUE(uids.insert(uid).second) << uid;
        EXPECT_EQ(exportedUID(*image->CloneIsobr()), uid);

        TStringStreamKIV record;
        image->SaveImageToArhiveStream(record);
        record.SetPosition(0);
        TIsobr stored, packed, local;
        stored.LoadFromStreamArc(record);
        EXPECT_EQ(exportedUID(stored), uid);
        image->SaveToFileDicom(Folder.filePath("packed.dcm"));
        packed.LoadFromFileDicom(Folder.filePath("packed.dcm"));
        // The file already holds the changed pixels and their UID; setting the properties must not
        // derive another one.
        packed.SetImageProperties(image->ImagePropertiesSaveCD());
        EXPECT_EQ(exportedUID(packed), uid);

        local.LoadFromLocalDBStream(file, original, {});
        // A change that left no steps cannot be repeated from the properties.
        if (image->ImageProcessing().empty())
            continue;
        local.SetImageProperties(image->ImageProperties()); // whose steps change the original anew
        EXPECT_EQ(exportedUID(local), uid);
        // A turn there and back ends at the same pixels, so the UID has to be the same again.
        local.Rotate90(rtmRight);
        local.Rotate90(rtmLeft);
        EXPECT_EQ(exportedUID(local), uid);
    }

    const IIsobr image = MakeImage(MakeStudy(5), *MakeSlice(1));
    image->SaveToLocalDBStream(file);
    // The UID follows the pixels: one mirroring gives a new one, the second brings back the
    // original's.
    image->MirrorX(mrX);
    EXPECT_FALSE(uids.contains(exportedUID(*image)));
    image->MirrorX(mrX);
    EXPECT_EQ(exportedUID(*image), "1.2.3.1") << "the original's pixels again";
}

TEST_F(ImageCopies, ForPaperLetGoOfTheirPixels)
{
    const IProtocolItem study = MakeStudy(5);
    TIsobrItemList frames;
    for (int i = 0; i < 2; ++i)
        frames.Add(MakeImage(study, *MakeSlice(i, 8, 4, 10 * i)));
    const auto film = std::make_shared<TIsobr>();
    film->CreateImageKinoFromImageList(frames);
    film->SetProtocol(study);
    film->MoveImageFrameFromKino(1);
    const IIsobr copy = film->CloneIsobrToPrint();
    EXPECT_FALSE(copy->IsKino());
    // Frees the pixels; reading them afterwards has to bring back frame 1, whose values start at
    // 10 and not at 0.
    copy->ReleaseImgRef();
    EXPECT_EQ(copy->BitsPtr(), nullptr);
    EXPECT_EQ(PixelsOf(*copy), PixelsOf(*frames.Items(1)));
    EXPECT_EQ(film->KinoFrameCount(), 2);
}

TEST_F(ImageCopies, ToSubtractFromCanBeNegative)
{
    const auto image = std::make_shared<TIsobr>();
    image->LoadDicomImage(*TMadeDicom{2, 1, 16}(std::vector<std::uint16_t>{5, 9}));
    const IIsobr mask = image->CloneIsobrFrameFromKino(true);
    const IIsobr still = image->CloneIsobrFrameFromKino(true);
    // 5 - 8 = -3 although the source is unsigned, so the copies made for subtraction must hold
    // signed values.
    mask->SetPixels(0, 0, 8);
    still->SubstractImage(mask, 0, 0);
    EXPECT_EQ(still->GetPixels(0, 0), -3);
    EXPECT_NE(still->SOPInstanceUID(), mask->SOPInstanceUID());
    // Reading the header again must not turn the values back to unsigned, which would show -3 as
    // 65533.
    still->FillHeaderDataFromDicom();
    EXPECT_EQ(still->GetPixels(0, 0), -3);
}
