#pragma once

#include "image_model/image/isobr.h"

#include <array>

// Slices that a device has sent twice count once.
std::vector<IIsobr> WithoutCopies(const std::vector<IIsobr> &images);
// One volume holds one series, and one phase of it: those of the active image.
std::vector<IIsobr> SlicesOfOneVolume(std::vector<IIsobr> images, const IIsobr &active);

// Slices of one size as the family's 3D program reads them: random bytes, among them the key of the
// header's first byte; the header; then the rows of all images, 16 bits a pixel, from the top.
class TVolumeBlock {
public:
    // The images in any order. Raises when they make no volume.
    explicit TVolumeBlock(const std::vector<IIsobr> &images);

    const std::vector<IIsobr> &Images() const { return FImages; } // as they lie in the block
    std::size_t Size() const;
    void WriteHeader(std::uint8_t *block) const;
    void WriteImage(std::size_t index, std::uint8_t *block) const;

private:
    std::size_t ImageSize() const;
    std::vector<std::uint8_t> Header() const;

    std::vector<IIsobr> FImages;
    double FSliceSpacing = 0;
    bool FSigned = false; // the pixels in the block
};
