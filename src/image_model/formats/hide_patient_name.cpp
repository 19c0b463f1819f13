#include "database/dicom_text.h"
#include "dicom/element_list.h"
#include "image_model/formats/dicom_export.h"
#include "platform/text/code_page.h"

#include <algorithm>
#include <string>

namespace {

constexpr std::string_view Anonymous = "ANONYMOUS";
constexpr std::uint32_t PatientName = 0x00100010;
// Other names, that of birth, the mother's; a document, whose text nobody here can search.
constexpr std::uint32_t NeverKept[] = {0x00101001, 0x00101005, 0x00101060, 0x00420011};
constexpr qsizetype ShortestName = 3; // shorter ones are found in any text

// Letters that are written in two come together. A large text at once would take the square of the
// time; before an ASCII character it can be parted, as none is the second half of a letter.
QString Composed(const QString &text)
{
    constexpr qsizetype piece = 4096;
    QString composed;
    for (qsizetype from = 0, to = 0; from < text.size(); from = to) {
        to = std::min(from + piece, text.size());
        while (to < text.size() && text[to].unicode() >= 0x80)
            ++to;
        composed += text.mid(from, to - from).normalized(QString::NormalizationForm_C);
    }
    return composed;
}

// Names are written with "^" or blanks between their parts, and in any case.
QString Plain(std::string_view bytes, const std::string &charSet)
{
    constexpr int utf8 = 65001;
    QString text = GetDicomCharsetCodePage(charSet) == utf8 // can have letters that code page 1251 lacks
                       ? Composed(QString::fromUtf8(bytes.data(), static_cast<qsizetype>(bytes.size())))
                       : FromAnsi(DecodeDicomString(bytes, charSet));
    for (QChar &c : text)
        if (c == '^' || c == '=' || c.isNull())
            c = ' ';
    return text.simplified().toUpper();
}

struct TName {
    QString Whole, Family;
};

TName ParseName(const std::string &text, const std::string &charSet)
{
    const char end = text.find('^') != std::string::npos ? '^' : ' ';
    return {Plain(text, charSet), Plain(text.substr(0, text.find(end)), charSet)};
}

bool HoldsWord(const QString &text, const QString &word)
{
    const auto isLetter = [&](qsizetype i) { return i >= 0 && i < text.size() && text[i].isLetter(); };
    for (auto i = text.indexOf(word); i >= 0; i = text.indexOf(word, i + 1))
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

bool HoldsName(const TDicomAttribute &element, const TName &patient, const std::string &charSet)
{
    const QString &name = patient.Whole;
    if (name.size() < ShortestName)
        return false;
    if (element.DataType() == ddtString) {
        const QString text = Plain(element.GetAsStrings(), charSet);
        return text.contains(name)
               || (patient.Family.size() >= ShortestName && IsFreeText(element)
                   && HoldsWord(text, patient.Family));
    }
    if (element.DataType() != ddtOBStream)
        return false;
    for (int i = 0; i < element.GetCount(); ++i) {
        const TByteSpan bytes = element.GetOBData(i)->Span();
        if (Plain({reinterpret_cast<const char *>(bytes.data()), bytes.size()}, charSet).contains(name))
            return true;
    }
    return false;
}

void HideName(TDicomAttributes &attributes, const TName &name, const std::string &outerCharSet)
{
    const std::string own = attributes.GetString(0x0008, 0x0005), &charSet = own.empty() ? outerCharSet : own;
    for (int i = attributes.GetCount() - 1; i >= 0; --i) {
        TDicomAttribute &element = *attributes.GetItemByIndex(i);
        for (int k = 0; TDicomAttributes *item = element.GetAttributes(k); ++k)
            HideName(*item, name, charSet);
        if (element.Tag() == PatientName)
            attributes.AddVariant(0x0010, 0x0010, Anonymous);
        else if (std::ranges::find(NeverKept, element.Tag()) != std::end(NeverKept)
                 || HoldsName(element, name, charSet))
            attributes.Remove(element.Group(), element.Element());
    }
}

} // namespace

void HidePatientName(TDicomAttributes &attributes)
{
    const std::string charSet = attributes.GetString(0x0008, 0x0005);
    HideName(attributes, ParseName(attributes.GetString(0x0010, 0x0010), charSet), charSet);
}
