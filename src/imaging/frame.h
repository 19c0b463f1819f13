#pragma once

#include "platform/files/byte_stream.h"

#include <cstdint>

enum TImageDataStorageMode : std::uint8_t { idsmMemoryData, idsmStreamData };

// One frame (or fragment) of pixel data: its bytes in memory, or their place in
// the stream they were read from. Decoding replaces the bytes by plain samples;
// a frame that came from a stream can be returned to it and decoded again.
class TDicomImageData {
public:
    TDicomImageData(TDicomImageData &source);              // deep copy in memory; reads the source in
    TDicomImageData(int transferSyntax, TByteBuffer data); // takes the bytes over
    explicit TDicomImageData(std::size_t length);          // zeroed, explicit little endian
    TDicomImageData(int transferSyntax, std::int64_t length, TByteStream &stream); // skips the bytes
    TDicomImageData &operator=(const TDicomImageData &) = delete;

    // Reads the bytes in when they are still in the stream; null without any.
    // Whoever changes samples in place says so with MarkChanged.
    std::uint8_t *Data();
    TByteSpan Span();
    std::int64_t Len() const { return FLen; }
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
    void MarkChanged() { FChanged = true; }
    TByteBuffer TakeData();

    void FreeData1();     // drops the bytes for good
    void ResetToStream(); // drops them when the stream still has the stored form
    void LeaveStream();   // reads what is still there: the stream goes away
    void SaveData(const QString &fileName);
    void LoadData(const QString &fileName);

    // Where the stored form stands, whatever is in memory.
    struct TStoredPlace {
        TByteStream *Stream = nullptr;
        std::int64_t Position = 0, Length = 0;
        int TransferSyntax = 0;
        bool Changed = false; // the samples in memory are newer
    };
    TStoredPlace StoredPlace() const;
    void SetStoredPlace(const TStoredPlace &place);
    // The bytes as they are stored, without touching a decoded frame; nothing when
    // only samples are left, or when these were changed since.
    bool HasStoredBytes() const;
    TByteSpan StoredBytes(TByteBuffer &holder) const; // borrowed from the frame or from the holder
    // Undoes decoding for a frame that has no stream.
    void RestoreStoredBytes(TByteBuffer bytes);

    bool Selected = false;

private:
    bool HoldsStoredBytes() const
    {
        return !FHasDecompress && !IsInStream() && static_cast<std::int64_t>(FImageData.Size()) == FLen;
    }

    TByteBuffer FImageData;
    std::int64_t FLen = 0;
    int FMin = 0, FMax = 0;
    int FTransferSyntax;
    bool FHasDecompress = false;
    bool FColorSpaceIsConverted = false;
    bool FChanged = false;               // the samples are no longer those of the stored form
    TByteStream *FImageStream = nullptr; // not owned; must outlive the frame's use
    std::int64_t FImagePositionInStream = 0;
    std::int64_t FImageLenInStream = 0;
    TImageDataStorageMode FImageDataMode = idsmMemoryData;
};
