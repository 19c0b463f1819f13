#pragma once

#include "dicom/dictionary/dictionary.h"
#include "dicom/ob_stream.h"
#include "platform/date_time.h"

#include <cstdint>
#include <memory>
#include <string>
#include <variant>
#include <vector>

class TDicomAttributes;
class TDicomImageData;
class TDicomStream;

enum TDicomDataType : std::uint8_t {
    ddtString,
    ddtInteger,
    ddtSingle,
    ddtDouble,
    ddtShortInt,
    ddtDatetime,
    ddtTime,
    ddtAttributes,
    ddtOBStream,
    ddtImage
};

// One data element in memory: tag, VR and values. Texts are bytes as stored;
// nothing here converts a character set.
class TDicomAttribute {
public:
    using TFrames = std::vector<std::unique_ptr<TDicomImageData>>;

    explicit TDicomAttribute(TDicomAttributes *owner); // to be filled by a reader
    TDicomAttribute(TDicomAttributes *owner, std::uint16_t group, std::uint16_t element);
    ~TDicomAttribute();
    TDicomAttribute(const TDicomAttribute &) = delete;
    TDicomAttribute &operator=(const TDicomAttribute &) = delete;

    TDicomAttributes *Parent() const { return FParent; }
    void SetParent(TDicomAttributes *owner) { FParent = owner; }
    std::uint16_t Group() const { return FGroup; }
    std::uint16_t Element() const { return FElement; }
    std::uint32_t Tag() const { return std::uint32_t{FGroup} << 16 | FElement; }
    bool IsPixelData() const { return Tag() == 0x7FE00010; }
    std::uint8_t VRCode() const { return FVRCode; }
    std::string_view VR() const { return VRName(FVRCode); }
    TDicomDataType DataType() const { return FDataType; }
    std::string_view Description() const { return FDict->Description; }
    std::string_view VM() const { return FDict->VM; }
    int ID() const { return FDict->ID; }
    std::string GetText() const; // one line for display
    std::string TagText() const; // "(7FE0,0010)"

    int GetCount() const;
    void Clear();
    void Assign(const TDicomAttribute &source); // everything but its own pixel frames

    // Display and convenience access with conversion; a missing value reads as
    // empty, 0 or no date. Dates, times and decimals come in the user's locale:
    // never store or compare these texts, use the typed getters.
    std::string GetAsString(int index = 0) const;
    std::string GetAsStrings() const; // all of them, joined with "\"
    int GetAsInteger(int index = 0) const;
    double GetAsFloat(int index = 0) const;
    TDateTime GetAsDatetime(int index = 0) const;
    // Setting an index past the end appends.
    void SetAsString(int index, std::string_view value);
    void SetAsInteger(int index, int value);
    void SetAsFloat(int index, double value);
    void SetAsDatetime(int index, TDateTime value);

    TDicomAttributes *GetAttributes(int index) const; // null when there is no such item
    TDicomAttributes &AddItem();                      // appends an empty sequence item
    TDicomAttributes &AddItem(std::unique_ptr<TDicomAttributes> item);
    TDicomAttributes &InsertItem(int index, std::unique_ptr<TDicomAttributes> item);

    TOBStream *GetOBData(int index) const;
    std::size_t WordSize() const;            // of the numbers in such data, whose bytes follow the byte order
    TOBStream &AddOBData(TByteBuffer bytes); // raises "Element is not OB type" for other elements
    void LoadFromStream(TByteStream &stream);
    void LoadFromFile(const QString &fileName);
    void SaveToStream(TByteStream &stream) const;
    void SaveToFile(const QString &fileName) const;

    // The frames or fragments of pixel data; every other element has none, and
    // raises when they are asked for to be changed.
    TFrames &Frames();
    const TFrames &Frames() const;
    void AddFrame(std::unique_ptr<TDicomImageData> frame);
    bool IsCutOff = false; // the file ended inside the frames

    // The wire form. The readers answer false for an element to be dropped: its
    // bytes are passed over and reading can go on behind it.
    [[nodiscard]] bool readVRHeader(TDicomStream &stream, std::uint32_t &length);
    [[nodiscard]] bool readVRData(TDicomStream &stream, std::uint32_t length);
    // Header and value, the length corrected where encoding the pixels changed it.
    void Write(TDicomStream &stream);
    std::uint32_t writeVRHeader(TDicomStream &stream) const; // returns the length it wrote
    void writeVRData(TDicomStream &stream);
    void rewriteVRHeader(TDicomStream &stream, std::uint32_t length) const;
    int GetHeaderLen(int syntax) const;
    std::uint64_t GetDataLen(int syntax) const; // the bytes that writeVRData produces
    std::uint64_t GetLen(int syntax) const;     // both together

private:
    using TItems = std::vector<std::unique_ptr<TDicomAttributes>>;
    using TBuffers = std::vector<std::unique_ptr<TOBStream>>;
    using TValues = std::variant<std::vector<std::string>, std::vector<std::int32_t>, std::vector<float>,
                                 std::vector<double>, std::vector<std::int16_t>, TItems, TBuffers, TFrames>;

    void SetVR(std::uint8_t code); // drops the values
    template <class T>
    std::vector<T> &Values()
    {
        return *std::get_if<std::vector<T>>(&FValues);
    }
    template <class T>
    const std::vector<T> &Values() const
    {
        return *std::get_if<std::vector<T>>(&FValues);
    }
    bool HasValue(int index) const;
    bool AllocValues(int index);

    void ReadText(std::string_view text);
    void ReadValues(TDicomStream &stream, std::uint32_t length);
    void ReadSequence(TDicomStream &stream, std::uint32_t length);
    bool IsEncapsulated(int syntax) const;
    bool IsSentAsUN(int syntax, std::uint64_t length) const;
    int HeaderLength(int syntax, std::uint64_t length) const;
    void WriteSequence(TDicomStream &stream);
    std::string DicomText() const;

    TDicomAttributes *FParent = nullptr;
    const TDDictEntry *FDict;
    std::uint16_t FGroup = 0, FElement = 0;
    std::uint8_t FVRCode = vrUnknown;
    TDicomDataType FDataType = ddtString;
    char FWireVR[2] = {}; // letters read that have no VR code of their own, written back as they came
    TValues FValues;
    // The text that the values were read from. It is written back while they are
    // unchanged, so that saving neither rounds a number nor loses a date it cannot read.
    std::string FSource;
};
