/*
 * Builds images in memory for tests that need neither files nor a device. A TMadeImage describes
 * one image through defaults that a test overrides by name; calling it with a study writes the
 * description into a DICOM dataset, loads that the regular way and attaches the study. MakeStudy
 * supplies a study with fixed data, so that texts drawn from it are the same in each run.
 */
#pragma once

#include "image_model/made_dicom.h"
#include "image_model/study/study_item.h"

// An image as a device would have sent it.
struct TMadeImage {
    const char *Modality = "CT";
    int NumberSerii = 1, NumberIsobr = 1;
    int Width = 64, Height = 64;
    double PixelSpacing = 0.5;
    std::vector<double> Position = {}; // millimetres; by default slices lie 2 mm apart along z
    std::vector<double> Orientation = {1, 0, 0, 0, 1, 0}; // empty: no place in the patient
    int WindowWidth = 400, WindowCenter = 40;
    // Called once for each pixel with column and row, both from 0. Results are narrowed to 16 bits
    // with sign, so they should stay within -32768 and 32767.
    std::function<int(int x, int y)> Value = [](int, int) { return 40; }; // modality values
    std::vector<std::pair<std::uint32_t, std::string>> Elements = {}; // further ones: group << 16 | element

    std::string SOPInstanceUID() const
    {
        // Series 2, image 5 gives 1.2.3.2.5. Two images with the same pair of numbers share their
        // identifier.
        return "1.2.3." + std::to_string(NumberSerii) + "." + std::to_string(NumberIsobr);
    }

    IIsobr operator()(const IProtocolItem &study) const
    {
        std::vector<std::int16_t> pixels;
        // Rows form the outer loop because the pixels are stored row after row; swapping the loops
        // would transpose the picture.
        for (int y = 0; y < Height; ++y)
            for (int x = 0; x < Width; ++x)
                pixels.push_back(static_cast<std::int16_t>(Value(x, y)));
        const auto dataset = TMadeDicom{Width, Height, 16}(pixels);
        TDicomAttributes &attributes = dataset->Attributes();
        const auto setNumbers = [&](std::uint16_t group, std::uint16_t element,
                                    const std::vector<double> &values) {
            // Each number becomes a value of its own in one attribute, as text with six decimals:
            // 0.5 is written as 0.500000.
            TDicomAttribute &item = attributes.Add(group, element);
            for (std::size_t i = 0; i < values.size(); ++i)
                item.SetAsString(static_cast<int>(i), std::to_string(values[i]));
        };
        // Declares the texts of the dataset as UTF-8, which is how they are encoded here, so that
        // further elements may hold Cyrillic.
        attributes.AddVariant(0x0008, 0x0005, "ISO_IR 192");
        attributes.AddVariant(0x0008, 0x0018, SOPInstanceUID());
        attributes.AddVariant(0x0008, 0x0060, Modality);
        attributes.AddVariant(0x0020, 0x000E, "1.2.3." + std::to_string(NumberSerii));
        attributes.AddVariant(0x0020, 0x0011, NumberSerii);
        attributes.AddVariant(0x0020, 0x0013, NumberIsobr);
        // Without a given position the image number sets the height: image 3 lies at z = 6 mm. An
        // empty Position therefore means the default, whereas an empty Orientation leaves the
        // attribute out.
        setNumbers(0x0020, 0x0032, Position.empty() ? std::vector{0.0, 0.0, 2.0 * NumberIsobr} : Position);
        if (!Orientation.empty())
            setNumbers(0x0020, 0x0037, Orientation);
        // Row and column spacing are the same, so pixels are square.
        setNumbers(0x0028, 0x0030, {PixelSpacing, PixelSpacing});
        attributes.AddVariant(0x0028, 0x1050, std::to_string(WindowCenter));
        attributes.AddVariant(0x0028, 0x1051, std::to_string(WindowWidth));
        // The upper 16 bits are the group and the lower ones the element: 0x00081030 becomes
        // (0008,1030).
        for (const auto &[tag, value] : Elements)
            attributes.AddVariant(static_cast<std::uint16_t>(tag >> 16), static_cast<std::uint16_t>(tag),
                                  value);

        const auto image = std::make_shared<TIsobr>();
        image->LoadDicomImage(*dataset);
        image->SetProtocol(study);
        // The acquisition time is fixed too, so images differ by their numbers and not by when the
        // test ran.
        image->SetDataID({NumberSerii, NumberIsobr, EncodeDate(2019, 4, 3) + EncodeTime(14, 7, 0, 0), {}});
        return image;
    }
};

inline IProtocolItem MakeStudy()
{
    TImagesProtocolData2 data;
    data.NumberKartProt = 15;
    data.NumberIsslProt = 70000;
    data.PatientName = "Щербакова Юлия Фёдоровна";
    data.PatientDateOfBirth = EncodeDate(1961, 12, 4);
    return std::make_shared<TProtocolItem>(data, 1);
}
