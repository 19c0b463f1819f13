#pragma once

#include "platform/byte_stream.h"

#include <cstdint>
#include <memory>

enum TImageDataStorageMode : std::uint8_t { idsmMemoryData, idsmStreamData };

// One frame (or fragment) of pixel data: its bytes in memory, or their place in
// the stream they were read from. Decoding replaces the bytes by plain samples;
// a frame that came from a stream can be returned to it and decoded again.
class TDicomImageData {
public:
    TDicomImageData(const TDicomImageData &source);                       // deep copy in memory
    TDicomImageData(int transferSyntax, TByteBuffer data);                // takes the bytes over
    explicit TDicomImageData(std::size_t length);                         // zeroed, explicit little endian
    TDicomImageData(int transferSyntax, std::int64_t length, TByteStream &stream); // skips the bytes
    TDicomImageData &operator=(const TDicomImageData &) = delete;

    // Reads the bytes in when they are still in the stream; null without any.
    std::uint8_t *Data();
    TByteSpan Span() { return {Data(), static_cast<std::size_t>(Len())}; }
    std::int64_t Len() const;
    int TransferSyntax() const { return FTransferSyntax; }
    int MinValue() const { return FMin; }
    int MaxValue() const { return FMax; }
    void SetMinMax(int min, int max) { FMin = min, FMax = max; }
    bool HasDecompress() const { return FHasDecompress; }
    bool ColorSpaceIsConverted() const { return FColorSpaceIsConverted; }
    void SetColorSpaceIsConverted(bool value) { FColorSpaceIsConverted = value; }
    bool IsInStream() const { return FImageDataMode == idsmStreamData; }
    TByteStream *ImageStream() const { return FImageStream; }

    // The decoded samples take the place of the stored bytes.
    void SetDecoded(TByteBuffer samples);
    // New bytes in the same state (a turned or filtered frame).
    void SetData(TByteBuffer bytes);
    // From now on the stored form stands in a stream at this place.
    void SetStoredIn(TByteStream &stream, std::int64_t position, std::int64_t length, int transferSyntax);
    TByteBuffer TakeData();

    void FreeData1();      // drops the bytes for good
    void ResetToStream();  // drops them when the stream still has the stored form
    void SaveData(const QString &fileName);
    void LoadData(const QString &fileName);

    bool Selected = false;

private:
    TByteBuffer FImageData;
    int FMin = 0, FMax = 0;
    int FTransferSyntax;
    bool FHasDecompress = false;
    bool FColorSpaceIsConverted = false;
    TByteStream *FImageStream = nullptr; // not owned; must outlive the frame's use
    std::int64_t FImagePositionInStream = 0;
    std::int64_t FImageLenInStream = 0;
    TImageDataStorageMode FImageDataMode = idsmMemoryData;
};
