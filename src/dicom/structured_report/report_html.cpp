#include "dicom/structured_report/content_item.h"

#include "dicom/structured_report/items.h"
#include "dicom/uid_registry.h"
#include "platform/text/locale_text.h"

#include <algorithm>

namespace {

QString Html(const QString &text)
{
    return text.toHtmlEscaped().replace("\r\n", "<br>").replace('\n', "<br>").replace('\r', "<br>");
}

// An unknown date is an empty text.
QString DateText(TDateTime value, const char *format)
{
    return value == 0 ? QString() : ToQDateTime(value).toString(format);
}

constexpr char DateAndTime[] = "yyyy-MM-dd HH:mm:ss";

TDateTime DateOf(const TDicomAttributes &attributes, std::uint16_t element)
{
    const TDicomAttribute *value = attributes.GetItem(0x0008, element);
    return value ? value->GetAsDatetime() : 0;
}

void Row(QStringList &lines, const char *name, const QString &html)
{
    lines += QString("<TR><TD width=50%><b>%1</b></TD><TD width=50%>%2</TD></TR>").arg(name, html);
}

void OptionalRow(QStringList &lines, const char *name, const QString &html)
{
    if (!html.isEmpty())
        Row(lines, name, html);
}

QString Heading(const QString &name)
{
    return name.isEmpty() ? QStringLiteral("<p>") : "<p><b>" + Html(name) + ":</b><br>";
}

// Two decimals, and more when the value has more.
QString NumberText(double value)
{
    const std::string plain = FloatToPlainStr(value, 15);
    if (plain.find('E') != std::string::npos)
        return FloatToStr(value);
    const std::size_t point = plain.find('.');
    const std::size_t decimals = point == std::string::npos ? 0 : plain.size() - point - 1;
    return PlainToLocal(QString::number(value, 'f', std::max(2, static_cast<int>(decimals))));
}

// A class that nobody has registered goes by its UID.
QString ClassName(const QString &uid)
{
    const TUIDEntry *entry = DicomUIDRegistry().FindByValue(uid.toStdString());
    return entry ? QString::fromStdString(entry->ShortName) : uid;
}

} // namespace

QString TSRContentItem::HtmlText(const TDicomAttributes *attributes, std::uint16_t group,
                                 std::uint16_t element) const
{
    return Html(Text(attributes, group, element));
}

void TSRContentItem::ExportToHtml(QStringList &lines, bool anonymous) const
{
    if (FIsRoot)
        HeadToHtml(lines, anonymous);
    ItemToHtml(lines);
    for (const auto &item : FItems)
        item->ExportToHtml(lines);
    if (FIsRoot)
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
    Row(lines, "Patient:",
        QString("%1(%2 *%3 #%4)")
            .arg(anonymous ? "ANONYMOUS" : text(0x0010, 0x0010).replace('^', ' '),
                 sex == "F"   ? "Female"
                 : sex == "M" ? "Male"
                              : "",
                 text(0x0010, 0x0030), anonymous ? QString() : text(0x0010, 0x0020)));
    OptionalRow(lines, "Study:", text(0x0008, 0x1030));
    OptionalRow(lines, "Series:", text(0x0008, 0x103E));
    Row(lines, "Completion Flag:", text(0x0040, 0xA491));
    OptionalRow(lines, "", text(0x0040, 0xA492));
    Row(lines, "Verification Flag:", text(0x0040, 0xA493));
    if (const TDicomAttribute *observers = FAttributes.GetItem(0x0040, 0xA073))
        for (int i = 0; i < observers->GetCount(); ++i)
            if (const TDicomAttributes *observer = observers->GetAttributes(i)) {
                const TDicomAttribute *time = observer->GetItem(0x0040, 0xA030);
                QStringList who{DateText(time ? time->GetAsDatetime() : 0, DateAndTime),
                                HtmlText(observer, 0x0040, 0xA075).replace('^', ' '),
                                HtmlText(observer, 0x0040, 0xA027)};
                who.removeAll(QString());
                Row(lines, "Verifying Observer:", who.join(", "));
            }
    const TDateTime date = DateOf(FAttributes, 0x0023);
    Row(lines, "Content Date/Time:",
        date == 0 ? QString() : DateText(JoinDateAndTime(date, DateOf(FAttributes, 0x0033)), DateAndTime));
    lines += "</TABLE>";
    lines += "<hr>";
}

void TSRContentItem::ItemToHtml(QStringList &lines) const
{
    const QString name = Html(CodeMeaning());
    // Coordinates and curves are only named: the page shows no pictures.
    const auto mention = [&](const QString &what) {
        lines += "<p><b>" + name + "</b></p>";
        lines += what + "</p>";
    };
    switch (ValueType()) {
    case srvtNONE:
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
        if (const TDicomAttributes *code = FirstItem(FAttributes, 0x0040, 0xA168)) {
            const QString meaning = HtmlText(code, 0x0008, 0x0104);
            ValueToHtml(lines, FContinuityOfContent ? meaning : "<u>" + meaning + "</u>");
        }
        break;
    case srvtDATETIME:
        ValueToHtml(lines, DateText(AsDatetime(), DateAndTime));
        break;
    case srvtDATE:
        ValueToHtml(lines, DateText(AsDatetime(), "yyyy-MM-dd"));
        break;
    case srvtTIME:
        if (FAttributes.GetItem(0x0040, 0xA122)) // midnight is a time
            ValueToHtml(lines, ToQDateTime(AsDatetime()).toString("HH:mm:ss"));
        break;
    case srvtCOMPOSITE:
    case srvtIMAGE:
        ReferenceToHtml(lines);
        break;
    case srvtWAVEFORM:
        mention("WAVEFORM");
        break;
    case srvtSCOORD:
        mention("SCOORD");
        break;
    case srvtTCOORD:
        mention("TCOORD");
        break;
    case srvtCONTAINER:
        lines += QString("<p><b><font size=%1> %2</font> </b></p>").arg(FIsRoot ? 6 : 5).arg(name);
        break;
    }
}

// In separate paragraphs each value has its name above it.
void TSRContentItem::ValueToHtml(QStringList &lines, const QString &html) const
{
    if (html.isEmpty())
        return;
    if (FContinuityOfContent)
        lines += Heading(CodeMeaning());
    lines += FContinuityOfContent ? html + "</p>" : html;
}

void TSRContentItem::TextToHtml(QStringList &lines) const
{
    const QString text = Html(AsString());
    if (RelationshipType() == srrtHAS_OBS_CONTEXT) {
        lines += "<p><b><u><font size=1> Observation Context: </u></b>" + Html(CodeMeaning()) + " = ";
        lines += text + "</font></p>";
    } else {
        ValueToHtml(lines, ValueType() == srvtPNAME && !FContinuityOfContent ? "<u>" + text + "</u>" : text);
    }
}

QString TSRContentItem::NumberAsHtml() const
{
    const TDicomAttributes *measured = FirstItem(FAttributes, 0x0040, 0xA300);
    const TDicomAttributes *units = measured ? FirstItem(*measured, 0x0040, 0x08EA) : nullptr;
    const TDicomAttribute *value = units ? measured->GetItem(0x0040, 0xA30A) : nullptr;
    if (!value || value->GetCount() == 0)
        return {};
    return "<u>" + NumberText(value->GetAsFloat()).rightJustified(15) + ' ' + HtmlText(units, 0x0008, 0x0100)
           + "</u>";
}

void TSRContentItem::ReferenceToHtml(QStringList &lines) const
{
    const TDicomAttributes *reference = FirstItem(FAttributes, 0x0008, 0x1199);
    const QString instance = HtmlText(reference, 0x0008, 0x1155),
                  className = Html(ClassName(Text(reference, 0x0008, 0x1150)));
    if (FContinuityOfContent) {
        lines += Heading(CodeMeaning());
        lines += "<a href=\"/IMA/" + instance + "\">Image(" + className + ")</a></p>";
    } else {
        lines += "<a href=\"" + instance + "\">" + className + "</a>";
    }
}
