/*
 * Wraps the nested attributes of a structured report in a tree of items. A constructor reads the
 * character set and the continuity, then makes an item for each entry of the content sequence,
 * whose constructor does the same one level down. Other values are not kept: the getters read them
 * from the attributes at each call and the setters write there, so the attributes must outlive the
 * tree. Coded terms are found by their place in tables that run parallel to the enumerations.
 */
#include "dicom/structured_report/content_item.h"

#include "database/dicom_text.h"
#include "dicom/element_list.h"
#include "dicom/sequence_items.h"
#include "platform/text/code_page.h"

#include <iterator>

namespace {

struct TTag {
    std::uint16_t Group, Element;
};
constexpr TTag ValueTypeTag = {0x0040, 0xA040}, RelationshipTag = {0x0040, 0xA010},
               CompletionTag = {0x0040, 0xA491}, VerificationTag = {0x0040, 0xA493};

// In the order of their enumerations; the first one stands for no or another term.
constexpr std::string_view ValueTypes[] = {"",      "TEXT",     "NUM",    "CODE",   "DATETIME",
                                           "DATE",  "TIME",     "UIDREF", "PNAME",  "COMPOSITE",
                                           "IMAGE", "WAVEFORM", "SCOORD", "TCOORD", "CONTAINER"};
constexpr std::string_view Relationships[] = {"",
                                              "CONTAINS",
                                              "HAS PROPERTIES",
                                              "HAS OBS CONTEXT",
                                              "HAS ACQ CONTEXT",
                                              "INFERRED FROM",
                                              "SELECTED FROM",
                                              "HAS CONCEPT MOD"};
constexpr std::string_view CompletionFlags[] = {"", "PARTIAL", "COMPLETE"};
constexpr std::string_view VerificationFlags[] = {"", "UNVERIFIED", "VERIFIED"};

template <class T, std::size_t N>
T TermOf(const TDicomAttributes &attributes, TTag tag, const std::string_view (&terms)[N])
{
    const std::string text = attributes.GetString(tag.Group, tag.Element);
    // Entry 0 is skipped, so a missing, empty or unknown term ends as T{}, the NONE member. NUM is
    // entry 2 and gives srvtNUM.
    for (std::size_t i = 1; i < N; ++i)
        if (terms[i] == text)
            return static_cast<T>(i);
    return T{};
}

void SetTerm(TDicomAttributes &attributes, TTag tag, std::string_view term)
{
    if (!term.empty())
        attributes.Add(tag.Group, tag.Element).SetAsString(0, term);
}

} // namespace

// The value of separate holds until ReadContent finds a continuity in the report. FRoot keeps its
// default, the item itself.
TSRContentItem::TSRContentItem(TDicomAttributes &report, bool separate)
    : FAttributes(report), FContinuityOfContent(separate)
{
    ReadContent();
}

TSRContentItem::TSRContentItem(TDicomAttributes &attributes, const TSRContentItem &parent)
    : FAttributes(attributes),
      FCharSet(parent.FCharSet),
      FRoot(parent.FRoot),
      FContinuityOfContent(parent.FContinuityOfContent)
{
    ReadContent();
}

void TSRContentItem::ReadContent()
{
    // Both settings are read before the items below are made, because those copy them from their
    // parent.
    if (const std::string charSet = FAttributes.GetString(0x0008, 0x0005); !charSet.empty())
        FCharSet = charSet;
    // Any text but SEPARATE counts as continuous; no text keeps the setting inherited or passed
    // in.
    if (const std::string continuity = FAttributes.GetString(0x0040, 0xA050); !continuity.empty())
        FContinuityOfContent = continuity == "SEPARATE";
    ForEachItem(FAttributes, 0x0040, 0xA730, [this](TDicomAttributes &item) { AddContentItem(item); });
}

// Adds to the tree alone: the attributes are not put into the sequence of FAttributes.
TSRContentItem &TSRContentItem::AddContentItem(TDicomAttributes &attributes)
{
    // Plain new, because std::make_unique cannot reach the private constructor. The items are held
    // by pointer, so references to them stay valid when FItems grows.
    FItems.push_back(std::unique_ptr<TSRContentItem>(new TSRContentItem(attributes, *this)));
    return *FItems.back();
}

TSRContentItem &TSRContentItem::GetItems(int index)
{
    return index >= 0 && index < Count() ? *FItems[index] : *this;
}

TSRContentItemValueType TSRContentItem::ValueType() const
{
    return TermOf<TSRContentItemValueType>(FAttributes, ValueTypeTag, ValueTypes);
}

TSRContentItemRelationshipType TSRContentItem::RelationshipType() const
{
    return TermOf<TSRContentItemRelationshipType>(FAttributes, RelationshipTag, Relationships);
}

TSRContentItemCompletionFlag TSRContentItem::CompletionFlag() const
{
    return TermOf<TSRContentItemCompletionFlag>(FAttributes, CompletionTag, CompletionFlags);
}

TSRContentItemVerificationFlag TSRContentItem::VerificationFlag() const
{
    return TermOf<TSRContentItemVerificationFlag>(FAttributes, VerificationTag, VerificationFlags);
}

// The value must be a member of the enumeration, since it indexes the table unchecked; the setters
// below need the same.
void TSRContentItem::SetValueType(TSRContentItemValueType value)
{
    SetTerm(FAttributes, ValueTypeTag, ValueTypes[value]);
}

void TSRContentItem::SetRelationshipType(TSRContentItemRelationshipType value)
{
    SetTerm(FAttributes, RelationshipTag, Relationships[value]);
}

void TSRContentItem::SetCompletionFlag(TSRContentItemCompletionFlag value)
{
    SetTerm(FAttributes, CompletionTag, CompletionFlags[value]);
}

void TSRContentItem::SetVerificationFlag(TSRContentItemVerificationFlag value)
{
    SetTerm(FAttributes, VerificationTag, VerificationFlags[value]);
}

QString TSRContentItem::Text(const TDicomAttributes *attributes, std::uint16_t group,
                             std::uint16_t element) const
{
    // Null gives an empty text, so what ItemOf returns can be passed on unchecked.
    return attributes ? FromAnsi(DecodeDicomString(attributes->GetString(group, element), FCharSet))
                      : QString();
}

QString TSRContentItem::CodeValue() const
{
    return Text(ItemOf(FAttributes, 0x0040, 0xA043), 0x0008, 0x0100);
}

QString TSRContentItem::CodingSchemeDesignator() const
{
    return Text(ItemOf(FAttributes, 0x0040, 0xA043), 0x0008, 0x0102);
}

QString TSRContentItem::CodeMeaning() const
{
    return Text(ItemOf(FAttributes, 0x0040, 0xA043), 0x0008, 0x0104);
}

QString TSRContentItem::AsString() const
{
    switch (ValueType()) {
    case srvtTEXT:
        return Text(&FAttributes, 0x0040, 0xA160);
    case srvtUIDREF:
        return Text(&FAttributes, 0x0040, 0xA124);
    case srvtPNAME:
        // DICOM parts the components of a name with ^, so A^B is shown as A B.
        return Text(&FAttributes, 0x0040, 0xA123).replace('^', ' ');
    default:
        return {};
    }
}

TDateTime TSRContentItem::AsDatetime() const
{
    const TSRContentItemValueType type = ValueType();
    const std::uint16_t element = type == srvtDATETIME ? 0xA120 : type == srvtDATE ? 0xA121 : 0xA122;
    const TDicomAttribute *value = FAttributes.GetItem(0x0040, element);
    // The range test needs srvtDATETIME, srvtDATE and srvtTIME to stay neighbours in the
    // enumeration; it also rejects the other types, for which element fell through to 0xA122. A
    // result of 0 can mean midnight as well as no value.
    return value && type >= srvtDATETIME && type <= srvtTIME ? value->GetAsDatetime() : 0;
}
