#pragma once

#include "image_model/image/pixel_store.h"
#include "platform/files/byte_stream.h"

#include <QString>

#include <array>
#include <mutex>
#include <stdexcept>

// A data file of a study's images. Every access names its position, so that any number
// of threads can read. Images keep it open after it was deleted or replaced.
class TImagesFile : public TPixelStore {
public:
    explicit TImagesFile(const QString &fileName); // made when missing
    ~TImagesFile() override;
    TImagesFile(const TImagesFile &) = delete;
    TImagesFile &operator=(const TImagesFile &) = delete;

    std::size_t ReadImagePixels(std::int64_t position, std::span<std::uint8_t> pixels) override;
    std::int64_t SaveImagePixels(std::int64_t position, std::span<const std::uint8_t> pixels,
                                 std::int64_t slotSize) override;
    // A record and, in a slot of at least that size, the pixels behind it; returns where it
    // begins. Of all objects that have the file open only one may append at a time.
    std::int64_t Append(TByteSpan head, TByteSpan pixels, std::int64_t slotSize);
    std::int64_t Size() const;
    void SetSize(std::int64_t size);

    bool IsNamed(const QString &fileName) const; // false when that is another file by now
    // True when nobody else has the file open. From then on nobody else can open it.
    bool TakeAlone();

private:
    void Write(std::int64_t position, TByteSpan bytes);
    [[noreturn]] void RaiseError(const char *action) const;

    const QString FFileName;
    const int FHandle;
    std::mutex FAppendLock;
};

// Reads a record from its position on. Its many small fields come with one access to the file.
class TImagesFileReader : public TByteStream {
public:
    TImagesFileReader(TImagesFile &file, std::int64_t position);

    std::size_t Read(void *buffer, std::size_t count) override;
    void Write(const void *, std::size_t) override { throw std::logic_error("Stream write error"); }
    std::int64_t Position() const override { return FPosition; }
    void SetPosition(std::int64_t position) override { FPosition = position; }
    std::int64_t Size() const override { return FFile.Size(); }
    void SetSize(std::int64_t) override { throw std::logic_error("Stream write error"); }

private:
    TImagesFile &FFile;
    const std::int64_t FStart;
    std::int64_t FPosition;
    std::array<std::uint8_t, 16 << 10> FFirst;
    const std::size_t FFirstCount;
};
