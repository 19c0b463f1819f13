/*
 * Builds small DICOM objects with known pixels for the tests and reads their frames back for
 * comparison. A kind passes through MakePicture to DescribePixels, which writes the pixel
 * elements, and to PicturePixels, which fills frames that fit them. StoredFrames then gives the
 * bytes an object holds, before or after a round trip. The pixels depend on the arguments alone,
 * so two objects made alike can be compared.
 */
#pragma once

#include "dicom/dataset.h"
#include "imaging/frame.h"

#include <QTemporaryDir>

#include <vector>

using TBytes = std::vector<std::uint8_t>;

inline TBytes BytesOf(TByteSpan bytes)
{
    return {bytes.begin(), bytes.end()};
}

// What the pixel elements of a test object say.
struct TPictureKind {
    // Tests fill the fields by position, so their order counts: {"Grey16", "MONOCHROME2", 1, 16,
    // 12} is one sample of 12 bits in 16.
    std::string_view Name;
    std::string_view Photometric = "MONOCHROME2";
    // PicturePixels writes one byte a sample for 8 allocated bits and two otherwise, so Allocated
    // has to be 8 or 16.
    int Samples = 1, Allocated = 8, Stored = 8;
    bool Signed = false;
};

constexpr int PictureWidth = 48, PictureHeight = 32;

// Soft gradients and some noise; the last frame is blank.
inline TBytes PicturePixels(const TPictureKind &kind, int frame, int frames)
{
    const int count = PictureWidth * PictureHeight * kind.Samples;
    TBytes bytes(static_cast<std::size_t>(count * kind.Allocated / 8));
    // Starts anew in each call, which makes a frame repeatable. The first sample of frame 0 is 0 +
    // 0 + 2 = 2, that of a filled frame 1 is 0 + 40 + 2 = 42.
    unsigned noise = 1;
    for (int i = 0; i < count && (frames == 1 || frame + 1 < frames); ++i) {
        noise = noise * 1103515245 + 12345;
        int value = (i * 13 + frame * 40 + static_cast<int>(noise >> 29)) & ((1 << kind.Stored) - 1);
        // Extends the sign from the stored bits: with 12 of them 4095 becomes -1 and is written as
        // FF FF.
        if (kind.Signed && value >> (kind.Stored - 1))
            value -= 1 << kind.Stored;
        if (kind.Allocated == 8) {
            bytes[static_cast<std::size_t>(i)] = static_cast<std::uint8_t>(value);
        } else {
            bytes[static_cast<std::size_t>(i) * 2] = static_cast<std::uint8_t>(value);
            bytes[static_cast<std::size_t>(i) * 2 + 1] = static_cast<std::uint8_t>(value >> 8);
        }
    }
    return bytes;
}

inline void DescribePixels(TDicomAttributes &data, const TPictureKind &kind, int frames)
{
    data.AddVariant(0x0028, 0x0002, kind.Samples);
    data.AddVariant(0x0028, 0x0004, kind.Photometric);
    if (kind.Samples == 3)
        data.AddVariant(0x0028, 0x0006, 0);
    if (frames > 1)
        data.AddVariant(0x0028, 0x0008, frames);
    data.AddVariant(0x0028, 0x0010, PictureHeight);
    data.AddVariant(0x0028, 0x0011, PictureWidth);
    data.AddVariant(0x0028, 0x0100, kind.Allocated);
    data.AddVariant(0x0028, 0x0101, kind.Stored);
    data.AddVariant(0x0028, 0x0102, kind.Stored - 1);
    data.AddVariant(0x0028, 0x0103, kind.Signed ? 1 : 0);
}

inline void MakePicture(TDicomDataset &object, const TPictureKind &kind, int frames)
{
    TDicomAttributes &data = object.Attributes();
    data.AddVariant(0x0008, 0x0016, "1.2.840.10008.5.1.4.1.1.7");
    data.AddVariant(0x0008, 0x0018, "1.2.3.4");
    data.AddVariant(0x0010, 0x0010, "Test^Picture");
    DescribePixels(data, kind, frames);
    // No frames means no pixel element at all, which lets a test add its own.
    for (int i = 0; i < frames; ++i)
        data.Add(0x7FE0, 0x0010)
            .AddFrame(std::make_unique<TDicomImageData>(tsExplicitLittle,
                                                        TByteBuffer::CopyOf(PicturePixels(kind, i, frames))));
}

// The frames' bytes as they are stored.
inline std::vector<TBytes> StoredFrames(const TDicomDataset &object)
{
    std::vector<TBytes> result;
    TByteBuffer holder;
    if (const TDicomAttribute *pixels = object.Attributes().GetItem(0x7FE0, 0x0010))
        for (const auto &frame : pixels->Frames())
            result.push_back(BytesOf(frame->StoredBytes(holder)));
    return result;
}

inline TDicomSaveOptions InSyntax(int syntax)
{
    TDicomSaveOptions options;
    options.TransferSyntax = syntax;
    return options;
}

// A file whose meta information names the other of the two usual syntaxes.
inline void WriteMisnamed(TByteStream &stream, TDicomDataset &object, int syntax)
{
    // Only the name is wrong: the meta information itself stays explicit little endian, and the
    // data set follows in the given syntax.
    object.BuildInfoAttributes(syntax == tsImplicitLittle ? tsExplicitLittle : tsImplicitLittle);
    const std::string start = std::string(128, '\0') + "DICM";
    stream.Write(start.data(), start.size());
    object.InfoAttributes().Write(stream, tsExplicitLittle);
    object.Attributes().Write(stream, syntax);
}
