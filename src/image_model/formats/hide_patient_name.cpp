#include "dicom/element_list.h"
#include "image_model/formats/dicom_export.h"

#include <algorithm>
#include <string>

namespace {

constexpr std::string_view Anonymous = "ANONYMOUS";
constexpr std::uint32_t PatientName = 0x00100010;
constexpr std::uint32_t OtherNames[] = {0x00101001, 0x00101005, 0x00101060}; // other, birth, mother's
constexpr std::size_t ShortestName = 3; // shorter ones are found in any text

// Names are written with "^" or blanks between their parts, and in any case. Letters beyond
// ASCII are compared as they are.
std::string Plain(std::string_view text)
{
    std::string plain;
    for (const char c : text) {
        const char letter = c == '^' || c == '=' || c == '\0' ? ' ' : c >= 'a' && c <= 'z' ? c - 32 : c;
        if (letter != ' ' || (!plain.empty() && plain.back() != ' '))
            plain += letter;
    }
    while (plain.ends_with(' '))
        plain.pop_back();
    return plain;
}

struct TName {
    std::string Whole, Family;
};

TName ParseName(const std::string &text)
{
    return {Plain(text),
            Plain(text.substr(0, text.find_first_of(text.find('^') != std::string::npos ? "^" : " ")))};
}

bool HoldsWord(const std::string &text, const std::string &word)
{
    const auto isLetter = [&](std::size_t i) {
        return i < text.size() && (text[i] & 0x80 || (text[i] >= 'A' && text[i] <= 'Z'));
    };
    for (auto i = text.find(word); i != std::string::npos; i = text.find(word, i + 1))
        if (!isLetter(i - 1) && !isLetter(i + word.size()))
            return true;
    return false;
}

// Free texts have the parts of a name in any order, or the family name alone. Physicians can
// have the same one.
bool IsFreeText(const TDicomAttribute &element)
{
    constexpr std::string_view kinds[] = {"LO", "LT", "SH", "ST", "UC", "UT"};
    return std::ranges::find(kinds, element.VR()) != std::end(kinds);
}

bool HoldsName(const TDicomAttribute &element, const TName &patient)
{
    const std::string &name = patient.Whole;
    if (name.size() < ShortestName)
        return false;
    if (element.DataType() == ddtString) {
        const std::string text = Plain(element.GetAsStrings());
        return text.find(name) != std::string::npos
               || (patient.Family.size() >= ShortestName && IsFreeText(element)
                   && HoldsWord(text, patient.Family));
    }
    if (element.DataType() != ddtOBStream || element.Tag() == 0x00420011) // an enclosed document
        return false;
    for (int i = 0; i < element.GetCount(); ++i) {
        const TByteSpan bytes = element.GetOBData(i)->Span();
        if (Plain({reinterpret_cast<const char *>(bytes.data()), bytes.size()}).find(name)
            != std::string::npos)
            return true;
    }
    return false;
}

void HideName(TDicomAttributes &attributes, const TName &name)
{
    for (int i = attributes.GetCount() - 1; i >= 0; --i) {
        TDicomAttribute &element = *attributes.GetItemByIndex(i);
        for (int k = 0; TDicomAttributes *item = element.GetAttributes(k); ++k)
            HideName(*item, name);
        if (element.Tag() == PatientName)
            attributes.AddVariant(0x0010, 0x0010, Anonymous);
        else if (std::ranges::find(OtherNames, element.Tag()) != std::end(OtherNames)
                 || HoldsName(element, name))
            attributes.Remove(element.Group(), element.Element());
    }
}

} // namespace

void HidePatientName(TDicomAttributes &attributes)
{
    HideName(attributes, ParseName(attributes.GetString(0x0010, 0x0010)));
}
