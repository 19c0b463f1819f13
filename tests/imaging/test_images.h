/*
 * Supplies small images in memory for the tests, with helpers that turn samples into bytes for
 * comparison. The constructor describes the frames and adds them as pixel data; a test may then
 * change elements before it asks for the image or its samples.
 */
#pragma once

#include "dicom/dataset.h"
#include "dicom/element_list.h"
#include "dicom/transfer_syntax.h"
#include "imaging/dicom_image.h"
#include "support/samples.h"

#include <cstring>
#include <vector>

using TBytes = std::vector<std::uint8_t>;

inline TBytes BytesOf(TByteSpan bytes)
{
    return {bytes.begin(), bytes.end()};
}

// Copies the samples as they lie in memory, so the byte order is the machine's and T has to be
// trivially copyable.
template <class T>
TBytes BytesOf(const std::vector<T> &samples)
{
    TBytes bytes(samples.size() * sizeof(T));
    std::memcpy(bytes.data(), samples.data(), bytes.size());
    return bytes;
}

// A data set with one or more native frames, described by a few elements.
class TTestImage {
public:
    TTestImage(int width, int height, int bits, const std::vector<TBytes> &frames,
               int syntax = tsExplicitLittle)
    {
        Attributes.AddVariant(0x0008, 0x0016, "1.2.840.10008.5.1.4.1.1.7");
        Attributes.AddVariant(0x0008, 0x0018, "1.2.3.4");
        Set(0x0002, 1);
        Set(0x0004, "MONOCHROME2");
        Set(0x0010, height);
        Set(0x0011, width);
        Set(0x0100, bits);
        Set(0x0101, bits);
        Set(0x0102, bits - 1);
        Set(0x0103, 0);
        // The number of frames is written only for several, so a single frame also tests the case
        // where the element is absent.
        if (frames.size() > 1)
            Set(0x0008, static_cast<int>(frames.size()));
        for (const TBytes &frame : frames)
            Attributes.Add(0x7FE0, 0x0010)
                .AddFrame(std::make_unique<TDicomImageData>(syntax, TByteBuffer::CopyOf(frame)));
    }
    // Returns the object itself, so that calls can be chained.
    TTestImage &Set(std::uint16_t element, int value)
    {
        Attributes.AddVariant(0x0028, element, value);
        return *this;
    }
    TTestImage &Set(std::uint16_t element, std::string_view value)
    {
        Attributes.AddVariant(0x0028, element, value);
        return *this;
    }
    TDicomImage &Image() { return *Attributes.ImageData(); }
    // Gives an empty vector if the frame can't be decompressed, so a failure shows up as a
    // difference in the comparison.
    TBytes Samples(int frame = 0)
    {
        return Image().DecompressData(frame) ? BytesOf(Image().GetImagedata(frame)->Span()) : TBytes();
    }

    TDicomDataset Object;
    // Refers into Object, which therefore has to be declared first.
    TDicomAttributes &Attributes = Object.Attributes();
};
