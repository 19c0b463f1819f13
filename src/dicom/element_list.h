#pragma once

#include "dicom/element.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

class TDicomImage;
class TkivClientDataSet;

enum TDicomImageBufferLength : std::uint8_t { dibl16Bit, diblFloat };

struct TDicomWriteOptions {
    int JpegQuality = 100;
    int OnlyCurrentFrame = -1; // 0 or more: write that frame alone
    bool UseUndefineLength = false;
};

// Where the file meta information begins that stands at the stream's position: behind a
// preamble, or at once in files that were made without one. The position stays.
std::optional<std::int64_t> FindMetaInformation(TByteStream &stream);

// A data set or one sequence item. It owns its elements, keeps them sorted by
// tag, and reads missing ones as 0 or empty. Used by one thread at a time; once
// sorted (after any lookup), several threads may read it.
class TDicomAttributes {
public:
    using TOnSelectChangeEvent = std::function<void(TDicomAttributes &, int)>;
    using TOnReadAttributeEvent = std::function<void(TDicomAttributes &, TDicomAttribute &, std::int64_t)>;
    using TNotifyEvent = std::function<void(TDicomAttribute &)>;

    TDicomAttributes();
    ~TDicomAttributes();
    TDicomAttributes(const TDicomAttributes &) = delete;
    TDicomAttributes &operator=(const TDicomAttributes &) = delete;

    void Clear();
    TDicomAttribute &Add(std::unique_ptr<TDicomAttribute> value);
    TDicomAttribute &Add(std::uint16_t group, std::uint16_t element); // the existing one, or a new one
    void Remove(std::uint16_t group, std::uint16_t element);
    std::unique_ptr<TDicomAttribute> Extract(std::uint16_t group, std::uint16_t element);
    void Sort() const;
    TDicomAttribute *GetItem(std::uint16_t group, std::uint16_t element) const;
    TDicomAttribute *GetItemByContant(int id) const; // by dictionary ID
    TDicomAttribute *GetItemByIndex(int index) const { return FList[index].get(); }
    int GetCount() const { return static_cast<int>(FList.size()); }

    int getInteger(std::uint16_t group, std::uint16_t element) const;
    int getInteger(int id) const;
    double GetFloat(std::uint16_t group, std::uint16_t element, int index = 0) const;
    // All values joined with "\"; text elements only, see TDicomAttribute::GetAsString.
    std::string GetString(std::uint16_t group, std::uint16_t element) const;
    std::string GetString(int id) const;
    void AddVariant(std::uint16_t group, std::uint16_t element, int value);
    void AddVariant(std::uint16_t group, std::uint16_t element, std::string_view value);
    void AddVariant(int id, int value);
    void AddVariant(int id, std::string_view value);

    void Assign(const TDicomAttributes &source); // appends deep copies
    // A copy made through the wire form: pixel data arrives decoded.
    std::unique_ptr<TDicomAttributes> CloneAttributes();
    void AssignImage(TDicomAttributes &source, int x1, int y1, int x2, int y2);
    void ListAttrinute(std::string_view indent, std::vector<std::string> &lines) const;

    // The decoded view of this list's pixel data, built on first use; null without pixel data.
    TDicomImage *ImageData();
    TDicomImage *ImageDataEx() const { return FImageData.get(); } // never builds it
    void RemoveImageData();                                       // forgets the view
    void RemoveImage();                                           // and the pixel data element
    bool IsImageChange();
    TDicomImageBufferLength BufferLength() const { return FBufferLength; }
    void SetBufferLength(TDicomImageBufferLength value);

    bool Selected = false;
    bool MultiSelected(int n) const { return FMultiSelected[n - 1]; } // n = 1 to 4
    bool MultiSelected2();                                            // true for several frames as well
    void SetMultiSelected(int n, bool value);
    void DoAfterLoad();
    void DoAfterLoad(const TDicomAttributes &source);
    // For frames that stay in a stream which nobody else keeps.
    void KeepStream(std::unique_ptr<TByteStream> stream) { FStream = std::move(stream); }

    TOnSelectChangeEvent OnSelectChange;
    TOnReadAttributeEvent OnReadAttribute;
    TNotifyEvent OnLoadFrame, OnLoadFrameFinish;

    // Part 10 meta group; returns the position behind it.
    std::int64_t ReadHeader(TByteStream &stream);
    // Elements up to and including pixel data, whose frames may stay in the stream.
    void ReadData(std::int64_t from, TByteStream &stream, int syntax, bool keepStream,
                  bool loadFrameInThread = false);
    void ReadDataPDUCommand(std::int64_t from, TByteStream &stream, int syntax);
    void ReadDataPDUData(std::int64_t from, TByteStream &stream, int syntax, bool keepInStream);
    void Write(TByteStream &stream, int syntax, const TDicomWriteOptions &options = {});
    void Write(TDicomStream &stream); // into a pass that is under way
    std::uint64_t GetDatalen(int syntax) const;
    std::uint64_t GetDatalen(std::uint16_t group, int syntax) const;
    void AddAllGrouplength(int syntax);
    void LoadDataset(TkivClientDataSet &dataset, int from, int fetchCount, const TDicomAttribute *filter);

private:
    TDicomAttribute &AddByID(int id);
    int Find(std::uint32_t tag) const;

    std::unique_ptr<TByteStream> FStream;
    mutable std::vector<std::unique_ptr<TDicomAttribute>> FList;
    mutable bool FChanged = false;
    std::unique_ptr<TDicomImage> FImageData;
    bool FMultiSelected[4] = {};
    TDicomImageBufferLength FBufferLength = dibl16Bit;
};
