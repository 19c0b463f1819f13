#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

// A file of a study in which its images keep their pixels while these are not in
// memory. Images call it with their own lock held, from several threads: it must
// not wait for an image.
class TPixelStore {
public:
    virtual ~TPixelStore() = default;

    // Returns the bytes read; fewer than asked for only at the end of the file.
    virtual std::size_t ReadImagePixels(std::int64_t position, std::span<std::uint8_t> pixels) = 0;
    // Writes at the position, or into a new slot of slotSize bytes when that is negative,
    // and returns where the pixels are.
    virtual std::int64_t SaveImagePixels(std::int64_t position, std::span<const std::uint8_t> pixels,
                                         std::int64_t slotSize) = 0;
};

struct TPixelPlace {
    std::shared_ptr<TPixelStore> Store; // null: the pixels are nowhere but in memory
    std::int64_t Position = -1;
};
