/*
 * Builds DICOM data sets in memory, so that tests need no files. The geometry and colour model are
 * set as plain fields, and calling the object with one vector per frame yields a data set holding
 * those pixels as uncompressed little-endian data. A palette can be added to its attributes
 * afterwards.
 */
#pragma once

#include "dicom/dataset.h"
#include "imaging/frame.h"

#include <cstring>
#include <vector>

// A palette whose entry `i` of the colour `channel` is `level(channel, i)`, of 16 bits.
template <class TLevel>
void AddPalette(TDicomAttributes &data, int entries, TLevel level)
{
    for (std::uint16_t channel = 0; channel < 3; ++channel) {
        // The descriptor has three values: the number of entries, the first mapped pixel value 0,
        // and 16 bits an entry. For 256 entries that is 256, 0, 16.
        for (int i = 0; const int value : {entries, 0, 16})
            data.Add(0x0028, 0x1101 + channel).SetAsInteger(i++, value);
        TByteBuffer table(2 * static_cast<std::size_t>(entries));
        for (int i = 0; i < entries; ++i) {
            const int value = level(channel, i);
            // Low byte first: a level of 0x1234 is stored as 34 12.
            table.Data()[2 * i] = static_cast<std::uint8_t>(value);
            table.Data()[2 * i + 1] = static_cast<std::uint8_t>(value >> 8);
        }
        data.Add(0x0028, 0x1201 + channel).AddOBData(std::move(table));
    }
}

// A data set in memory with plain frames.
struct TMadeDicom {
    int Width = 2, Height = 2, Bits = 8, Samples = 1;
    const char *Photometric = "MONOCHROME2";

    // Needs at least one frame, as the common type of none does not exist. The frames must share
    // one element type.
    template <class... T>
    std::unique_ptr<TDicomDataset> operator()(const std::vector<T> &...frames) const
    {
        return OfFrames(std::vector<std::common_type_t<std::vector<T>...>>{frames...});
    }

    // The element type decides the sign attribute, so int16_t gives 1 and uint16_t gives 0. Bits
    // is set apart from it and has to fit the type; nothing compares a frame's length with Width
    // and Height.
    template <class T>
    std::unique_ptr<TDicomDataset> OfFrames(const std::vector<std::vector<T>> &frames) const
    {
        auto dataset = std::make_unique<TDicomDataset>();
        TDicomAttributes &attributes = dataset->Attributes();
        attributes.AddVariant(0x0028, 0x0002, Samples);
        attributes.AddVariant(0x0028, 0x0004, Photometric);
        attributes.AddVariant(0x0028, 0x0010, Height);
        attributes.AddVariant(0x0028, 0x0011, Width);
        attributes.AddVariant(0x0028, 0x0100, Bits);
        attributes.AddVariant(0x0028, 0x0101, Bits);
        attributes.AddVariant(0x0028, 0x0103, std::is_signed_v<T>);
        // A single frame goes without the frame count, as in an ordinary still image.
        if (frames.size() > 1)
            attributes.AddVariant(0x0028, 0x0008, static_cast<int>(frames.size()));
        for (const std::vector<T> &frame : frames) {
            TByteBuffer bytes(frame.size() * sizeof(T));
            // An empty vector may have a null data pointer, which memcpy must not get even for
            // zero bytes.
            if (!frame.empty())
                std::memcpy(bytes.Data(), frame.data(), bytes.Size());
            attributes.Add(0x7FE0, 0x0010)
                .AddFrame(std::make_unique<TDicomImageData>(tsExplicitLittle, std::move(bytes)));
        }
        return dataset;
    }
};
