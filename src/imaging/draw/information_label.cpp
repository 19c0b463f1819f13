/*
 * Builds the text of a label by copying its format string and putting values of the data set in
 * place of the bracketed parts. GetText reads one character at a time, ToNumber turns the
 * collected parts into group, element and index, and ValueOf fetches the value, which
 * ShowPhaseDirection may replace by arrows. Malformed numbers raise, while elements that are
 * absent or out of range give an empty text.
 */
#include "imaging/draw/information_label.h"

#include "dicom/element_list.h"
#include "platform/text/byte_text.h"

#include <charconv>
#include <cstdint>
#include <stdexcept>

namespace {

// Takes an optional sign, then "$" for hexadecimal: "$28" is 40 and "-1" is -1. Digits must fill
// the rest, so an empty text, a second sign or a value above INT32_MAX raises.
int ToNumber(std::string_view text)
{
    const std::string_view number = TrimControlChars(text);
    const bool isNegative = number.starts_with('-');
    std::string_view digits = number.substr(isNegative || number.starts_with('+') ? 1 : 0);
    const bool isHex = digits.starts_with('$');
    digits.remove_prefix(isHex ? 1 : 0);
    std::uint32_t value = 0;
    const char *end = digits.data() + digits.size();
    const auto result = std::from_chars(digits.data(), end, value, isHex ? 16 : 10);
    if (result.ec != std::errc() || result.ptr != end || value > INT32_MAX)
        throw std::runtime_error("'" + std::string(text) + "' is not a valid integer value");
    return isNegative ? -static_cast<int>(value) : static_cast<int>(value);
}

constexpr int Unset = -1;

std::string ValueOf(const TDicomAttributes &attributes, int group, int element, int index)
{
    if (index < Unset)
        throw std::runtime_error("List index out of bounds (" + std::to_string(index) + ")");
    if (group < 0 || group > UINT16_MAX || element < 0 || element > UINT16_MAX)
        return {};
    const auto g = static_cast<std::uint16_t>(group), e = static_cast<std::uint16_t>(element);
    // Without an index the whole element is shown, with all its values.
    if (index == Unset)
        return attributes.GetString(g, e);
    const TDicomAttribute *item = attributes.GetItem(g, e);
    return item ? item->GetAsString(index) : std::string();
}

} // namespace

std::string ShowPhaseDirection(const std::string &value)
{
    return value == "ROW" ? "\xA1\xFB\xA1\xFA" : value == "COL" ? "\xA1\xFC\xA1\xFD" : value;
}

std::string TDicomInformationLabel::GetText(const TDicomAttributes &attributes) const
{
    std::string result, number;
    int part = 0; // of a placeholder, from 1; 0 outside
    // They outlive a placeholder: one that names less repeats the one before.
    int values[] = {Unset, Unset, Unset};
    for (const char c : FormatString) {
        if (c == '[') {
            part = 1;
            number.clear();
        } else if (c == ',') {
            if (part == 1 || part == 2) {
                values[part - 1] = ToNumber(number);
                number.clear();
                ++part;
            }
        } else if (c == ']') {
            // A number without a comma is dropped, so "[5]" sets nothing. After "[$28, $30, 1]",
            // "[$10, $10]" still has the index 1.
            if (part >= 2)
                values[part - 1] = ToNumber(number);
            if (values[0] != Unset && values[1] != Unset)
                result += ShowPhaseDirection(ValueOf(attributes, values[0], values[1], values[2]));
            part = 0;
        } else {
            (part == 0 ? result : number) += c;
        }
    }
    return result;
}
