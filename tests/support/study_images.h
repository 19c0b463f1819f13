/*
 * Points the local image store at a temporary folder for the length of a test and makes data to
 * work on. MakeSlice builds a DICOM dataset in memory, MakeImage loads it into a TIsobr and ties
 * it to a study from MakeStudy, and PixelsOf reads the bytes back for comparison.
 */
#pragma once

#include "archive/local_images.h"
#include "dicom/dataset.h"
#include "image_model/made_dicom.h"
#include "image_model/study/study_item.h"

#include <QTemporaryDir>

#include <gtest/gtest.h>

// Studies of a test keep their files in a folder that goes with it.
class StudyImages : public testing::Test {
protected:
    StudyImages() { SetLocalDBImagesRoot(Folder.path()); }
    // Runs before Folder is destroyed, so the root no longer names the folder when that is
    // deleted.
    ~StudyImages() override { SetLocalDBImagesRoot({}); }

    static IProtocolItem MakeStudy(int card, int serialNumber = 1)
    {
        return std::make_shared<TProtocolItem>(TImagesProtocolID{-1, card, 7, ptDiagnost}, serialNumber);
    }

    // A signed 16-bit slice whose pixels count up from the first value.
    static std::unique_ptr<TDicomDataset> MakeSlice(int number, int width = 8, int height = 4,
                                                    int firstValue = 0)
    {
        std::vector<std::int16_t> pixels(static_cast<std::size_t>(width * height));
        // Row by row: 8 x 4 pixels from 100 hold 100 to 131.
        for (std::size_t i = 0; i < pixels.size(); ++i)
            pixels[i] = static_cast<std::int16_t>(firstValue + static_cast<int>(i));
        auto slice = TMadeDicom{width, height, 16}(pixels);
        TDicomAttributes &data = slice->Attributes();
        data.AddVariant(0x0008, 0x0016, "1.2.840.10008.5.1.4.1.1.2");
        // The number makes both the instance UID and the instance number, so slices that must
        // differ need different numbers. The series UID is the same for all.
        data.AddVariant(0x0008, 0x0018, "1.2.3." + std::to_string(number));
        data.AddVariant(0x0008, 0x0060, "CT");
        data.AddVariant(0x0020, 0x000E, "1.2.3");
        data.AddVariant(0x0020, 0x0013, number);
        data.AddVariant(0x0028, 0x1052, "-1024");
        return slice;
    }

    static TIsobrDataID Numbered(int series, int number, TDateTime dateTime = 0)
    {
        TIsobrDataID id;
        id.NumberSerii = series;
        id.NumberIsobr = number;
        id.DateTime = dateTime;
        return id;
    }

    // The default ID is series 1, image 1, whatever number the slice has; pass Numbered for a
    // second image of a study.
    static IIsobr MakeImage(const IProtocolItem &study, TDicomDataset &slice,
                            const TIsobrDataID &id = Numbered(1, 1))
    {
        const auto image = std::make_shared<TIsobr>();
        image->LoadDicomImage(slice);
        image->SetProtocol(study);
        image->SetDataID(id);
        return image;
    }

    static std::vector<std::uint8_t> PixelsOf(TIsobr &image)
    {
        // Declared before BitsPtr is called and alive until the bytes are copied; the returned
        // vector does not depend on it.
        const TImgRef pixels(image);
        const std::uint8_t *bits = image.BitsPtr();
        return bits ? std::vector(bits, bits + image.SizeIsobr()) : std::vector<std::uint8_t>();
    }

    QTemporaryDir Folder;
};
