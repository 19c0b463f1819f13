/*
 * Turns an element's values into text for display and turns typed text back into values. GetText
 * puts the tag, description, VR and count in front of GetAsStrings, which joins what GetAsString
 * returns for each index; sequences and pixel data give a short summary instead. SetAsString goes
 * the other way, choosing the conversion by FDataType.
 */
#include "dicom/element.h"
#include "dicom/element_list.h"
#include "dicom/encoding/value_text.h"
#include "imaging/frame.h"
#include "platform/text/code_page.h"
#include "platform/text/locale_text.h"

#include <cstdio>
#include <stdexcept>

// Values as people read and type them, in the user's locale.

namespace {

std::string DisplayNumber(double value)
{
    QString text = FloatToStrGrouped(value);
    return ToAnsi(text.replace(QChar(0x202F), QChar(0xA0))); // code page 1251 has only the wide blank
}

// Unwraps a parsed value or raises an error that quotes the input; the text is converted from the
// ANSI code page first, so the message is UTF-8 throughout.
template <class T>
T Typed(std::optional<T> value, std::string_view text, const char *kind)
{
    if (!value)
        throw std::runtime_error("'" + FromAnsi(text).toStdString() + "' is not a valid " + kind);
    return *value;
}

} // namespace

std::string TDicomAttribute::GetAsString(int index) const
{
    if (!HasValue(index))
        return {};
    switch (FDataType) {
    case ddtString:
        return Values<std::string>()[index];
    case ddtInteger:
    case ddtShortInt:
        return std::to_string(GetAsInteger(index));
    case ddtSingle:
    case ddtDouble:
        return DisplayNumber(GetAsFloat(index));
    case ddtDatetime:
        // The reader stores 0 for a date it cannot parse, so 0 shows as blank here; for ddtTime
        // below, 0 is also midnight and is shown.
        return GetAsDatetime(index) == 0 ? std::string() : ToAnsi(DateToStr(GetAsDatetime(index)));
    case ddtTime:
        return ToAnsi(TimeToStr(GetAsDatetime(index)));
    case ddtAttributes:
        return "Sequence Data";
    case ddtOBStream:
        return "OB/OW Data " + std::to_string(GetOBData(index)->Size()) + "Byte";
    case ddtImage:
        return "Pixel Data " + std::to_string(Frames()[index]->Len()) + "Byte";
    }
    return {};
}

std::string TDicomAttribute::GetAsStrings() const
{
    const int count = GetCount();
    if (FDataType == ddtAttributes)
        return "Sequence Data";
    std::string result;
    if (FDataType == ddtImage) {
        result = "Pixel Data " + std::to_string(count) + " frame\r\n";
        for (int i = 0; i < count; ++i)
            result += std::to_string(i + 1) + ":" + std::to_string(Frames()[i]->Len()) + "Byte\r\n";
        return result;
    }
    // Comes after the image case, so pixel data without frames reads "Pixel Data 0 frame" and not
    // "NULL".
    if (count == 0)
        return "NULL";
    for (int i = 0; i < count; ++i) {
        if (i > 0)
            result += '\\';
        result += GetAsString(i);
    }
    return result;
}

std::string TDicomAttribute::TagText() const
{
    // "(7FE0,0010)" takes 11 characters and the closing zero, so 16 bytes are enough.
    char tag[16];
    std::snprintf(tag, sizeof tag, "(%04X,%04X)", FGroup, FElement);
    return tag;
}

std::string TDicomAttribute::GetText() const
{
    return TagText()
        .append(" - ")
        .append(Description())
        .append(" (")
        .append(VR())
        .append(", ")
        .append(std::to_string(GetCount()))
        .append(") = ")
        .append(GetAsStrings());
}

void TDicomAttribute::SetAsString(int index, std::string_view value)
{
    if (!AllocValues(index))
        return;
    if (FDataType == ddtString) {
        auto &texts = Values<std::string>();
        // Erasing moves later values down one index and lowers the count; in the other types empty
        // text sets nothing.
        if (value.empty())
            texts.erase(texts.begin() + index);
        else
            texts[index] = value;
        // DicomText prefers FSource to the values, so bytes kept from reading would otherwise be
        // written in place of the new text.
        FSource.clear();
    } else if (!value.empty()) {
        switch (FDataType) {
        case ddtInteger:
        case ddtShortInt:
            SetAsInteger(index, Typed(DicomStrToInt(value), value, "integer value"));
            break;
        case ddtDatetime:
            SetAsDatetime(index, Typed(StrToDateTime(FromAnsi(value)), value, "date and time"));
            break;
        case ddtTime:
            SetAsDatetime(index, Typed(StrToTime(FromAnsi(value)), value, "time"));
            break;
        default:
            SetAsFloat(index, DicomStrToFloat(value));
        }
    }
}
