#pragma once

#include <QStringList>

#include <cstdint>
#include <memory>
#include <vector>

#include "platform/date_time.h"

class TDicomAttributes;

enum TSRContentItemValueType : std::uint8_t {
    srvtNONE,
    srvtTEXT,
    srvtNUM,
    srvtCODE,
    srvtDATETIME,
    srvtDATE,
    srvtTIME,
    srvtUIDREF,
    srvtPNAME,
    srvtCOMPOSITE,
    srvtIMAGE,
    srvtWAVEFORM,
    srvtSCOORD,
    srvtTCOORD,
    srvtCONTAINER
};
enum TSRContentItemCompletionFlag : std::uint8_t { srcfNONE, srcfPARTIAL, srcfCOMPLETE };
enum TSRContentItemRelationshipType : std::uint8_t {
    srrtNONE,
    srrtCONTAINS,
    srrtHAS_PROPERTIES,
    srrtHAS_OBS_CONTEXT,
    srrtHAS_ACQ_CONTEXT,
    srrtINFERRED_FROM,
    srrtSELECTED_FROM,
    srrtHAS_CONCEPT_MOD
};
enum TSRContentItemVerificationFlag : std::uint8_t { srvfNONE, srvfUNVERIFIED, srvfVERIFIED };

// One item of a structured report with all below it. The attributes stay their owner's, and
// texts are decoded for people.
class TSRContentItem {
public:
    // Of a whole report. separate: whether its items are paragraphs of their own, if it does not say.
    explicit TSRContentItem(TDicomAttributes &report, bool separate = false);
    TSRContentItem(const TSRContentItem &) = delete; // the items below know the root

    TSRContentItem &AddContentItem(TDicomAttributes &attributes);
    int Count() const { return static_cast<int>(FItems.size()); }
    TSRContentItem &GetItems(int index); // itself for an index that it lacks
    void Clear() { FItems.clear(); }

    TSRContentItemValueType ValueType() const;
    TSRContentItemRelationshipType RelationshipType() const;
    TSRContentItemCompletionFlag CompletionFlag() const;
    TSRContentItemVerificationFlag VerificationFlag() const;
    // The NONE members change nothing.
    void SetValueType(TSRContentItemValueType value);
    void SetRelationshipType(TSRContentItemRelationshipType value);
    void SetCompletionFlag(TSRContentItemCompletionFlag value);
    void SetVerificationFlag(TSRContentItemVerificationFlag value);

    QString CodeValue() const; // of the concept that names the item
    QString CodingSchemeDesignator() const;
    QString CodeMeaning() const;
    QString AsString() const;     // of a text, UID or name
    TDateTime AsDatetime() const; // of a date or time

    // Appends the page of a report, line by line.
    void ExportToHtml(QStringList &lines, bool anonymous = false) const;

private:
    TSRContentItem(TDicomAttributes &attributes, const TSRContentItem &parent);
    void ReadContent();

    void HeadToHtml(QStringList &lines, bool anonymous) const;
    void ItemToHtml(QStringList &lines) const;
    void AddContext(QStringList &item) const;
    void TextToHtml(QStringList &lines) const;
    void ReferenceToHtml(QStringList &lines) const;
    void ValueToHtml(QStringList &lines, const QString &html) const;
    QString NumberAsHtml() const;
    QString ReferencedItemName() const;
    QString DocumentsAsHtml(std::uint16_t element) const;
    QString CoordinatesAsHtml() const;

    QString Text(const TDicomAttributes *attributes, std::uint16_t group, std::uint16_t element) const;
    QString HtmlText(const TDicomAttributes *attributes, std::uint16_t group, std::uint16_t element) const;

    std::vector<std::unique_ptr<TSRContentItem>> FItems;
    TDicomAttributes &FAttributes;
    std::string FCharSet; // the report's, unless the item has its own
    const TSRContentItem *FRoot = this;
    bool FContinuityOfContent; // true: separate
};
