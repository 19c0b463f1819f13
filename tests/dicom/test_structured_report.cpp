#include "dicom/structured_report/content_item.h"

#include "dicom/dataset.h"
#include "support/programs.h"

#include <QFile>
#include <QRegularExpression>
#include <QSet>
#include <QTemporaryDir>
#include <QTextDocument>

#include <gtest/gtest.h>

namespace {

const char Concept[] = "<concept><value>1</value><scheme><designator>99TEST</designator></scheme>"
                       "<meaning>%1</meaning></concept>";

QString Item(const QString &tag, const QString &name, const QString &content,
             const QString &relationship = "CONTAINS")
{
    return QString("<%1><relationship>%2</relationship>%3%4</%1>")
        .arg(tag, relationship, QString(Concept).arg(name), content);
}

const QString Millimetres = "<unit><value>mm</value><scheme><designator>UCUM</designator></"
                            "scheme><meaning>millimeter</meaning></unit>";

// The page of a report that another program has written.
class StructuredReport : public testing::Test {
protected:
    void Make(const QString &flag, const QString &content)
    {
        const QString xml =
            "<?xml version=\"1.0\" encoding=\"UTF-8\"?><report type=\"Comprehensive SR\">"
            "<sopclass uid=\"1.2.840.10008.5.1.4.1.1.88.33\"/><charset>ISO_IR 192</charset>"
            "<modality>SR</modality><patient><id>42</id><name><last>Иванова</last><first>Анна</first></name>"
            "<sex>F</sex></patient><study uid=\"1.2.1\"/><series uid=\"1.2.2\"><number>1</number></series>"
            "<instance uid=\"1.2.3\"><number>1</number></instance>"
            "<document><completion flag=\"PARTIAL\"><description>черновик</description>"
            "</completion><verification flag=\"VERIFIED\"><observer pos=\"1\"><datetime>2020-02-04T01:02:03"
            "</datetime><name><last>Сидоров</last></name><organization>Клиника</organization></observer>"
            "</verification><predecessor><study uid=\"1.2.1\"><series uid=\"1.2.2\"><value>"
            "<sopclass uid=\"1.2.840.10008.5.1.4.1.1.88.33\"/><instance uid=\"1.2.3.0\"/></value></series>"
            "</study></predecessor><content>"
            "<date>2020-02-03</date><time>10:11:12</time><container flag=\""
            + flag + "\">" + QString(Concept).arg("Заключение") + content
            + "</container></content></document></report>";
        QFile file(FFolder.filePath("report.xml"));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(xml.toUtf8());
        file.close();
        RunProgram("xml2dsr", {file.fileName(), FFolder.filePath("report.dcm")});
        ASSERT_TRUE(Report.LoadFromFile(FFolder.filePath("report.dcm"), false));
    }

    QString Page(bool anonymous = false) const
    {
        QStringList lines;
        TSRContentItem(Report.Attributes()).ExportToHtml(lines, anonymous);
        return lines.join('\n');
    }

    QString OtherPage() const
    {
        const QByteArray page = RunProgram("dsr2html", {"-q", "+Rd", FFolder.filePath("report.dcm")});
        return QString::fromUtf8(page.left(page.lastIndexOf("<hr>")));
    }

    TDicomDataset Report;

private:
    const QTemporaryDir FFolder;
};

} // namespace

TEST_F(StructuredReport, NamesEachValueInParagraphsOfTheirOwn)
{
    Make("SEPARATE", Item("text", "Описание", "<value>5 &lt; 6\nвторая строка</value>")
                         + Item("num", "Диаметр", "<value>12.5</value>" + Millimetres)
                         + Item("num", "Толщина", "<value>0.004</value>" + Millimetres)
                         + Item("date", "Дата операции", "<value>2020-02-03</value>"));
    const QString page = Page();
    EXPECT_TRUE(page.contains("Иванова Анна(Female")) << page.toStdString();
    EXPECT_TRUE(page.contains("<font size=6> Заключение</font>"));
    EXPECT_TRUE(page.contains("<p><b>Описание:</b><br>\n5 &lt; 6<br>вторая строка</p>"));
    EXPECT_TRUE(page.contains("<p><b>Диаметр:</b><br>\n<u>          12.50 mm</u></p>"));
    EXPECT_TRUE(page.contains("0.004 mm"));
    EXPECT_TRUE(page.contains("<p><b>Дата операции:</b><br>\n2020-02-03</p>"));
}

TEST_F(StructuredReport, RunningTextHasNoNames)
{
    Make("CONTINUOUS", Item("text", "Описание", "<value>Узел</value>")
                           + Item("num", "Диаметр", "<value>3</value>" + Millimetres));
    EXPECT_TRUE(Page().contains("\nУзел\n<u>           3.00 mm</u>\n")) << Page().toStdString();
}

// Every word that another program finds in a report stands on the page too.
TEST_F(StructuredReport, ShowsAllThatAnotherProgramShows)
{
    const QString image = "<sopclass uid=\"1.2.840.10008.5.1.4.1.1.2\"/><instance uid=\"1.2.9\"/>",
                  curve = "<sopclass uid=\"1.2.840.10008.5.1.4.1.1.9.1.1\"/><instance uid=\"1.2.8\"/>"
                          "<channels>1/2</channels>",
                  seen = "<observation><datetime>2019-05-06T07:08:09</datetime></observation>";
    const auto below = [](QString item, const QString &attributes) {
        return item.insert(item.indexOf('>'), ' ' + attributes);
    };
    const QString outline = below(
        Item("scoord", "Контур",
             Item("image", "Снимок", "<value>" + image + "<frames>3,4</frames></value>", "SELECTED FROM")
                 + "<data>10.5/20,30/40.25</data>",
             "INFERRED FROM"),
        "type=\"POLYLINE\"");
    const QString moment =
        below(Item("tcoord", "Интервал",
                   Item("waveform", "Кривая", "<value>" + curve + "</value>", "SELECTED FROM")
                       + "<data type=\"TIME OFFSET\">1.5,2.5</data>",
                   "INFERRED FROM"),
              "type=\"SEGMENT\"");
    const QString items =
        below(Item("text", "Основание", seen + "<value>Узел</value>"), "id=\"2\"")
        + Item("num", "Диаметр", outline + "<value>12.25</value>" + Millimetres)
        + Item("num", "Частота", moment + "<value>61.75</value>" + Millimetres)
        + Item("code", "Оценка",
               "<reference ref=\"2\"><relationship>INFERRED FROM</relationship></reference>"
                   + Item("text", "Уточнение", "<value>предварительно</value>", "HAS CONCEPT MOD")
                   + "<value>K1</value><scheme><designator>99TEST</designator></scheme>"
                     "<meaning>Доброкачественный</meaning>");
    for (const char *flag : {"SEPARATE", "CONTINUOUS"}) {
        Make(flag, items);
        // Those of the report: its own captions and its footer are the other program's.
        const QRegularExpression ofReport("[а-яё]|\\w.*\\d|\\d.*\\w|polyline|segment|verified|partial",
                                          QRegularExpression::UseUnicodePropertiesOption);
        const auto words = [&](const QString &html) {
            QTextDocument page;
            page.setHtml(html);
            const QStringList all = page.toPlainText().toLower().split(
                QRegularExpression("[\\s,()\"#*=]+|:(?=\\s)"), Qt::SkipEmptyParts);
            const QStringList own = all.filter(ofReport);
            return QSet<QString>(own.begin(), own.end());
        };
        const QSet<QString> missing = words(OtherPage()) - words(Page());
        EXPECT_TRUE(missing.isEmpty()) << QStringList(missing.values()).join(' ').toStdString();
    }
}

TEST_F(StructuredReport, HidesAnAnonymousPatient)
{
    Make("SEPARATE", {});
    const QString page = Page(true);
    EXPECT_TRUE(page.contains("ANONYMOUS"));
    EXPECT_FALSE(page.contains("Иванова"));
    EXPECT_FALSE(page.contains("#42"));
}

// Neither an unknown class nor missing parts end the page.
TEST(StructuredReportItem, ShowsWhatIsThere)
{
    TDicomAttributes report;
    report.AddVariant(0x0040, 0xA040, "CONTAINER");
    TDicomAttribute &content = report.Add(0x0040, 0xA730);
    for (const char *type : {"IMAGE", "NUM", "CODE", "DATETIME", "TIME", "WAVEFORM", "new kind", "UIDREF"})
        content.AddItem().AddVariant(0x0040, 0xA040, type);
    content.GetAttributes(0)->Add(0x0008, 0x1199).AddItem().AddVariant(0x0008, 0x1150, "1.2.3.4");
    content.GetAttributes(7)->AddVariant(0x0040, 0xA124, "1.2.3.5");
    TSRContentItem root(report);
    QStringList lines;
    root.ExportToHtml(lines);
    const QString page = lines.join('\n');
    EXPECT_TRUE(page.contains(">1.2.3.4</a>")) << page.toStdString();
    EXPECT_TRUE(page.contains("1.2.3.5"));
    EXPECT_TRUE(page.endsWith("</BODY></HTML>"));
    EXPECT_FALSE(page.contains("1899"));
    EXPECT_FALSE(page.contains("ale")); // no sex is no sex

    EXPECT_EQ(root.Count(), 8);
    EXPECT_EQ(&root.GetItems(8), &root);
    EXPECT_EQ(root.GetItems(6).ValueType(), srvtNONE);
    root.GetItems(6).SetValueType(srvtTEXT);
    root.GetItems(6).SetValueType(srvtNONE);
    EXPECT_EQ(root.GetItems(6).ValueType(), srvtTEXT);
}
