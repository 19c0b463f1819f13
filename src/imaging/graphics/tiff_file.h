#pragma once

#include "imaging/graphics/graphic_error.h"
#include "platform/files/byte_stream.h"

#include <tiffio.h>

#include <exception>

class ETiffError : public EPeloraError {
public:
    explicit ETiffError(const std::string &detail) : EPeloraError("ETiffError " + detail) {}
};

// A TIFF in a stream, whose position is the file's beginning. What the stream raises inside
// the library comes out of the call that failed for it.
class TTiffFile {
public:
    // The text tags that the library does not know by itself.
    static constexpr std::uint32_t FirstUserTag = 40000;
    static constexpr int UserTagCount = 20;

    TTiffFile(TByteStream &stream, const char *mode);
    ~TTiffFile();
    TTiffFile(const TTiffFile &) = delete;
    TTiffFile &operator=(const TTiffFile &) = delete;

    TIFF *Handle() const { return FTiff; }
    void Close(); // writes what is missing
    [[noreturn]] void Raise(const std::string &detail) const;

    // The value when the tag is missing.
    template <class T>
    T GetField(std::uint32_t tag, T value) const
    {
        T found;
        return TIFFGetField(FTiff, tag, &found) ? found : value;
    }
    std::string GetText(std::uint32_t tag) const;
    void SetField(std::uint32_t tag, int value);
    void SetFloatField(std::uint32_t tag, double value);
    void SetText(std::uint32_t tag, const std::string &value);

private:
    struct TCallbacks;
    TByteStream &FStream;
    const std::int64_t FStart;
    std::exception_ptr FStreamError;
    TByteBuffer FMapped;
    TIFF *FTiff = nullptr;
};
