/*
 * Writes a structured report as an HTML page, line by line. ExportToHtml goes through the tree
 * depth first: the root adds the head and the closing tags, and an item writes its lines by value
 * type, to which AddContext adds the relation to its parent. Text from the report passes through
 * Html before it is joined with tags, so helpers that take html expect it escaped.
 * FContinuityOfContent decides the form: separate items are paragraphs under their names,
 * continuous ones run on as text.
 */
#include "dicom/structured_report/content_item.h"

#include "dicom/sequence_items.h"
#include "dicom/uid_registry.h"
#include "platform/text/locale_text.h"

#include <algorithm>

namespace {

QString Html(const QString &text)
{
    // Escaping comes first, or the break tags would be escaped too. The pair \r\n goes before its
    // single characters, so that it gives one break and not two.
    return text.toHtmlEscaped().replace("\r\n", "<br>").replace('\n', "<br>").replace('\r', "<br>");
}

// An unknown date is an empty text.
QString DateText(TDateTime value, const char *format)
{
    return value == 0 ? QString() : ToQDateTime(value).toString(format);
}

constexpr char DateAndTime[] = "yyyy-MM-dd HH:mm:ss";
// Leaves a paragraph and a font open, which TextToHtml closes. AddContext knows such lines by this
// beginning.
constexpr char ObservationContext[] = "<p><b><u><font size=1> Observation Context: </u></b>";

TDateTime DateOf(const TDicomAttributes &attributes, std::uint16_t element)
{
    const TDicomAttribute *value = attributes.GetItem(0x0008, element);
    return value ? value->GetAsDatetime() : 0;
}

void Row(QStringList &lines, const char *name, const QString &html)
{
    // One arg call fills both places in a single pass, so a %1 inside html stays as it is.
    lines += QString("<TR><TD width=50%><b>%1</b></TD><TD width=50%>%2</TD></TR>").arg(name, html);
}

void OptionalRow(QStringList &lines, const char *name, const QString &html)
{
    if (!html.isEmpty())
        Row(lines, name, html);
}

QString Heading(const QString &name)
{
    // Opens a paragraph that the caller has to close.
    return name.isEmpty() ? QStringLiteral("<p>") : "<p><b>" + Html(name) + ":</b><br>";
}

// Two decimals, and more when the value has more.
QString NumberText(double value)
{
    const std::string plain = FloatToPlainStr(value, 15);
    if (plain.find('E') != std::string::npos)
        return FloatToStr(value);
    const std::size_t point = plain.find('.');
    // The text 0.125 has 5 - 1 - 1 = 3 decimals and keeps them; 7 has no point and is shown with
    // two.
    const std::size_t decimals = point == std::string::npos ? 0 : plain.size() - point - 1;
    return PlainToLocal(QString::number(value, 'f', std::max(2, static_cast<int>(decimals))));
}

// A class that nobody has registered goes by its UID.
QString ClassName(const QString &uid, std::string TUIDEntry::*name = &TUIDEntry::ShortName)
{
    const TUIDEntry *entry = DicomUIDRegistry().FindByValue(uid.toStdString());
    return entry ? QString::fromStdString(entry->*name) : uid;
}

QString Small(const QString &html)
{
    return "<font size=2>" + html + "</font>";
}

// How an item belongs to the one above it; empty for mere content.
const char *RelationName(TSRContentItemRelationshipType type)
{
    switch (type) {
    case srrtHAS_PROPERTIES:
        return "Properties";
    case srrtHAS_OBS_CONTEXT:
        return "Observation Context";
    case srrtHAS_ACQ_CONTEXT:
        return "Acquisition Context";
    case srrtINFERRED_FROM:
        return "Inferred from";
    case srrtSELECTED_FROM:
        return "Selected from";
    case srrtHAS_CONCEPT_MOD:
        return "Concept Modifier";
    default:
        return "";
    }
}

// "1.5/2, 3/4" of pairs.
QString NumbersText(const TDicomAttribute *numbers, int groupSize)
{
    QString text;
    // A group size of 1 puts a comma between all values, as i % 1 is 0; 3 gives 1/2/3, 4/5/6. Null
    // gives an empty text.
    for (int i = 0; numbers && i < numbers->GetCount(); ++i)
        text += (i == 0 ? "" : i % groupSize == 0 ? ", " : "/") + FloatToStr(numbers->GetAsFloat(i), 7);
    return text;
}

} // namespace

QString TSRContentItem::HtmlText(const TDicomAttributes *attributes, std::uint16_t group,
                                 std::uint16_t element) const
{
    return Html(Text(attributes, group, element));
}

void TSRContentItem::ExportToHtml(QStringList &lines, bool anonymous) const
{
    if (FRoot == this)
        HeadToHtml(lines, anonymous);
    // Kept apart from lines, as AddContext changes the first and last line of the list it is given
    // or replaces them all.
    QStringList own;
    ItemToHtml(own);
    AddContext(own);
    lines += own;
    // The flag anonymous serves the head, which the root alone writes, so it is not passed down.
    for (const auto &item : FItems)
        item->ExportToHtml(lines);
    if (FRoot == this)
        lines += "</BODY></HTML>";
}

void TSRContentItem::HeadToHtml(QStringList &lines, bool anonymous) const
{
    const auto text = [this](std::uint16_t group, std::uint16_t element) {
        return HtmlText(&FAttributes, group, element);
    };
    lines += "<HTML><HEAD><meta http-equiv=\"Content-Type\" content=\"text/html\"><TITLE>Structure "
             "Report</TITLE></HEAD><BODY oncontextmenu=\"return false;\"   oncopy=\"return false;\"   "
             "oncut=\"return false;\">";
    lines += R"(<TABLE BORDER="0" WIDTH="100%" CELLPADDING="0" CELLSPACING="0">)";
    const QString sex = text(0x0010, 0x0040);
    // With anonymous the name is replaced and the place after # stays empty. A sex other than F
    // and M is left blank.
    Row(lines, "Patient:",
        QString("%1(%2 *%3 #%4)")
            .arg(anonymous ? "ANONYMOUS" : text(0x0010, 0x0010).replace('^', ' '),
                 sex == "F"   ? "Female"
                 : sex == "M" ? "Male"
                              : "",
                 text(0x0010, 0x0030), anonymous ? QString() : text(0x0010, 0x0020)));
    const auto numbered = [](const QString &name, const QString &number) {
        // The name Chest and the number 12 give Chest (#12). Both empty give an empty text, for
        // which OptionalRow writes no row.
        return number.isEmpty() ? name : name + " (#" + number + ')';
    };
    OptionalRow(lines, "Referring Physician:", text(0x0008, 0x0090).replace('^', ' '));
    OptionalRow(lines, "Study:", numbered(text(0x0008, 0x1030), text(0x0020, 0x0010)));
    OptionalRow(lines, "Series:", numbered(text(0x0008, 0x103E), text(0x0020, 0x0011)));
    OptionalRow(lines, "Manufacturer:", text(0x0008, 0x0070));
    OptionalRow(lines, "Preliminary Flag:", text(0x0040, 0xA496));
    Row(lines, "Completion Flag:", text(0x0040, 0xA491));
    OptionalRow(lines, "", text(0x0040, 0xA492));
    OptionalRow(lines, "Predecessor Docs:", DocumentsAsHtml(0xA360));
    OptionalRow(lines, "Identical Docs:", DocumentsAsHtml(0xA525));
    Row(lines, "Verification Flag:", text(0x0040, 0xA493));
    ForEachItem(FAttributes, 0x0040, 0xA073, [&](const TDicomAttributes &observer) {
        const TDicomAttribute *time = observer.GetItem(0x0040, 0xA030);
        QStringList who{DateText(time ? time->GetAsDatetime() : 0, DateAndTime),
                        HtmlText(&observer, 0x0040, 0xA075).replace('^', ' '),
                        HtmlText(&observer, 0x0040, 0xA027)};
        // Missing parts are dropped before the join, which would otherwise leave stray commas.
        who.removeAll(QString());
        Row(lines, "Verifying Observer:", who.join(", "));
    });
    const TDateTime date = DateOf(FAttributes, 0x0023);
    // A time without a date gives an empty cell; a date without a time is shown as midnight.
    Row(lines, "Content Date/Time:",
        date == 0 ? QString() : DateText(JoinDateAndTime(date, DateOf(FAttributes, 0x0033)), DateAndTime));
    lines += "</TABLE>";
    lines += "<hr>";
}

void TSRContentItem::ItemToHtml(QStringList &lines) const
{
    const QString name = Html(CodeMeaning());
    // Coordinates and curves are only described: the page shows no pictures.
    const auto mention = [&](const QString &kind, const QString &html) {
        lines += "<p><b>" + name + "</b></p>";
        lines += (html.isEmpty() ? kind : kind + ' ' + html) + "</p>";
    };
    switch (ValueType()) {
    case srvtNONE:
        // SCOORD3D is not in the ValueTypes table, so ValueType() reports it as srvtNONE and the
        // stored term has to be read again.
        if (Text(&FAttributes, 0x0040, 0xA040) == "SCOORD3D")
            mention("SCOORD3D", CoordinatesAsHtml());
        break;
    case srvtTEXT:
    case srvtUIDREF:
    case srvtPNAME:
        TextToHtml(lines);
        break;
    case srvtNUM:
        ValueToHtml(lines, NumberAsHtml());
        break;
    case srvtCODE:
        if (const TDicomAttributes *code = ItemOf(FAttributes, 0x0040, 0xA168)) {
            const QString meaning = HtmlText(code, 0x0008, 0x0104);
            QStringList codes = {HtmlText(code, 0x0008, 0x0100), HtmlText(code, 0x0008, 0x0102)};
            codes.removeAll(QString());
            // Separate items show the codes behind the meaning, as in Liver (A1, X); in running
            // text the meaning is underlined instead.
            ValueToHtml(lines, FContinuityOfContent ? meaning + Small(" (" + codes.join(", ") + ')')
                                                    : "<u>" + meaning + "</u>");
        }
        break;
    case srvtDATETIME:
        ValueToHtml(lines, DateText(AsDatetime(), DateAndTime));
        break;
    case srvtDATE:
        ValueToHtml(lines, DateText(AsDatetime(), "yyyy-MM-dd"));
        break;
    case srvtTIME:
        // The element's presence is tested because AsDatetime() gives 0 in both cases; DateText is
        // not used, as it would drop that 0.
        if (FAttributes.GetItem(0x0040, 0xA122)) // midnight is a time
            ValueToHtml(lines, ToQDateTime(AsDatetime()).toString("HH:mm:ss"));
        break;
    case srvtCOMPOSITE:
    case srvtIMAGE:
        ReferenceToHtml(lines);
        break;
    case srvtWAVEFORM: {
        const TDicomAttributes *curve = ItemOf(FAttributes, 0x0008, 0x1199);
        mention("WAVEFORM", Html(ClassName(Text(curve, 0x0008, 0x1150), &TUIDEntry::Name)) + ' '
                                + NumbersText(curve ? curve->GetItem(0x0040, 0xA0B0) : nullptr, 2));
        break;
    }
    case srvtSCOORD:
        mention("SCOORD", CoordinatesAsHtml());
        break;
    case srvtTCOORD:
        mention("TCOORD", CoordinatesAsHtml());
        break;
    case srvtCONTAINER:
        // The name goes in last, so a %1 or %2 in it is not taken for a place to fill.
        lines += QString("<p><b><font size=%1> %2</font> </b></p>").arg(FRoot == this ? 6 : 5).arg(name);
        break;
    }
}

// Says how an item explains, changes or supports the one above it, and when it was seen.
void TSRContentItem::AddContext(QStringList &item) const
{
    const QString relation = RelationName(RelationshipType()), referenced = Html(ReferencedItemName());
    // For a reference, its relation and the name of the item it points to replace whatever lines
    // there are.
    if (!referenced.isEmpty())
        item = {"<p>" + Small("<u>" + relation + "</u>: " + referenced) + "</p>"};
    if (item.isEmpty())
        return;
    QString &first = item.first(), &last = item.last();
    if (!relation.isEmpty() && referenced.isEmpty() && !first.startsWith(ObservationContext)) {
        const bool isParagraph = first.startsWith("<p>"); // which has the item's name
        const QString name = isParagraph || CodeMeaning().isEmpty() ? QString() : Html(CodeMeaning()) + " = ";
        // Position 3 is right behind the paragraph tag. Running text lacks the item's name, so it
        // is added: the text mild of an item named Severity becomes Properties: Severity = mild.
        first.insert(isParagraph ? 3 : 0, Small("<u>" + relation + "</u>: ") + name);
    }
    const TDicomAttribute *observed = FAttributes.GetItem(0x0040, 0xA032);
    // The 4 characters are those of the closing tag, so the note stays inside the paragraph. One
    // line can be both first and last, so its size is taken after the insertion above.
    if (observed && observed->GetAsDatetime() != 0)
        last.insert(last.endsWith("</p>") ? last.size() - 4 : last.size(),
                    Small(" (observed: " + DateText(observed->GetAsDatetime(), DateAndTime) + ')'));
}

// Of the item elsewhere in the report that this one stands for; empty when it is one of its own.
QString TSRContentItem::ReferencedItemName() const
{
    const TDicomAttribute *path = FAttributes.GetItem(0x0040, 0xDB73); // counted from 1; the root is first
    if (!path || path->GetCount() == 0)
        return {};
    // The path 1, 2, 1 starts at the root, goes to its second item and then to the first one below
    // that. A step that leads nowhere makes item null for the rest while number still grows, so
    // the result is Content Item 1.2.1. This needs FItems in the order of the report's sequence.
    const TSRContentItem *item = FRoot;
    QString number = "1";
    for (int i = 1; i < path->GetCount(); ++i) {
        const int position = path->GetAsInteger(i);
        number += '.' + QString::number(position);
        item = item && position >= 1 && position <= item->Count()
                   ? item->FItems[static_cast<std::size_t>(position - 1)].get()
                   : nullptr;
    }
    const QString name = item ? item->CodeMeaning() : QString();
    return name.isEmpty() ? "Content Item " + number : name;
}

// The reports that a sequence lists by study and series.
QString TSRContentItem::DocumentsAsHtml(std::uint16_t element) const
{
    QStringList documents;
    // Three levels: studies, their series and the reports in each. ForEachItem passes over a level
    // that is missing, so the text can be empty, and HeadToHtml then leaves out the row.
    ForEachItem(FAttributes, 0x0040, element, [&](const TDicomAttributes &study) {
        ForEachItem(study, 0x0008, 0x1115, [&](const TDicomAttributes &series) {
            ForEachItem(series, 0x0008, 0x1199, [&](const TDicomAttributes &report) {
                documents += Html(ClassName(Text(&report, 0x0008, 0x1150), &TUIDEntry::Name)) + ' '
                             + HtmlText(&report, 0x0008, 0x1155);
            });
        });
    });
    return documents.join("<br>");
}

QString TSRContentItem::CoordinatesAsHtml() const
{
    // SCOORD points are pairs; SCOORD3D, which arrives with the type srvtNONE, has triples.
    const int dimensions = ValueType() == srvtSCOORD ? 2 : 3;
    QStringList parts = {
        HtmlText(&FAttributes, 0x0070, 0x0023), NumbersText(FAttributes.GetItem(0x0070, 0x0022), dimensions),
        HtmlText(&FAttributes, 0x0040, 0xA130), NumbersText(FAttributes.GetItem(0x0040, 0xA132), 1),
        NumbersText(FAttributes.GetItem(0x0040, 0xA138), 1)};
    if (const TDicomAttribute *times = FAttributes.GetItem(0x0040, 0xA13A))
        for (int i = 0; i < times->GetCount(); ++i)
            parts += DateText(times->GetAsDatetime(i), DateAndTime);
    // Parts that the item lacks are dropped, so the join leaves no double spaces. A POLYLINE with
    // the numbers 1, 2, 3, 4 reads POLYLINE 1/2, 3/4.
    parts.removeAll(QString());
    return parts.join(' ');
}

// In separate paragraphs each value has its name above it.
void TSRContentItem::ValueToHtml(QStringList &lines, const QString &html) const
{
    if (html.isEmpty())
        return;
    // The heading opens the paragraph that the line below closes. Running text gets no name here;
    // AddContext adds it where there is a relation to tell.
    if (FContinuityOfContent)
        lines += Heading(CodeMeaning());
    lines += FContinuityOfContent ? html + "</p>" : html;
}

void TSRContentItem::TextToHtml(QStringList &lines) const
{
    const QString text = Html(AsString());
    // This context gets a small paragraph of its own whatever the continuity.
    if (RelationshipType() == srrtHAS_OBS_CONTEXT) {
        lines += ObservationContext + Html(CodeMeaning()) + " = ";
        lines += text + "</font></p>";
    } else {
        ValueToHtml(lines, ValueType() == srvtPNAME && !FContinuityOfContent ? "<u>" + text + "</u>" : text);
    }
}

QString TSRContentItem::NumberAsHtml() const
{
    const TDicomAttributes *measured = ItemOf(FAttributes, 0x0040, 0xA300);
    const TDicomAttributes *units = measured ? ItemOf(*measured, 0x0040, 0x08EA) : nullptr;
    // A value without units is not shown. Units can be found just inside measured, so measured
    // needs no test of its own here.
    const TDicomAttribute *value = units ? measured->GetItem(0x0040, 0xA30A) : nullptr;
    QStringList parts;
    if (value && value->GetCount() > 0)
        parts += "<u>" + NumberText(value->GetAsFloat()).rightJustified(15) + ' '
                 + HtmlText(units, 0x0008, 0x0100) + "</u>";
    // Why there is no value, or how far it can be trusted.
    if (const TDicomAttributes *qualifier = ItemOf(FAttributes, 0x0040, 0xA301))
        parts += '[' + HtmlText(qualifier, 0x0008, 0x0104) + ']';
    return parts.join(' ');
}

void TSRContentItem::ReferenceToHtml(QStringList &lines) const
{
    const TDicomAttributes *reference = ItemOf(FAttributes, 0x0008, 0x1199);
    const QString instance = HtmlText(reference, 0x0008, 0x1155),
                  className = Html(ClassName(Text(reference, 0x0008, 0x1150)));
    // DICOM parts multiple values with a backslash: 1\3 becomes (frames 1, 3).
    QString frames = HtmlText(reference, 0x0008, 0x1160).replace('\\', ", ");
    if (!frames.isEmpty())
        frames = " (frames " + frames + ')';
    // The two forms link differently: /IMA/ and the instance UID in separate paragraphs, the bare
    // UID in running text. HtmlText has escaped any quotes, so instance stays within the href.
    if (FContinuityOfContent) {
        lines += Heading(CodeMeaning());
        lines += "<a href=\"/IMA/" + instance + "\">Image(" + className + ")</a>" + frames + "</p>";
    } else {
        lines += "<a href=\"" + instance + "\">" + className + "</a>" + frames;
    }
}
