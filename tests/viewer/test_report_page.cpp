/*
 * Writes a two-page PDF, loads it again and checks that measuring and printing place the same box
 * at the same millimetres, and that a page number outside the document yields an empty box and
 * prints nothing.
 */
#include "viewer/reports/report_page.h"

#include <QPageSize>
#include <QPainter>
#include <QPdfDocument>
#include <QPdfWriter>
#include <QTemporaryDir>

#include <gtest/gtest.h>

// A4: a black box, an empty page.
TEST(ReportPage, IsMeasuredAndPrintedInMillimetres)
{
    const QTemporaryDir folder;
    const QString name = folder.filePath("report.pdf");
    {
        QPdfWriter writer(name);
        writer.setPageSize(QPageSize(QPageSize::A4));
        writer.setPageMargins({});
        // 254 dots an inch are 10 a millimetre, so the box below spans 30 to 130 mm across and 50
        // to 90 mm down.
        writer.setResolution(254);
        QPainter canvas(&writer);
        canvas.fillRect(300, 500, 1000, 400, Qt::black);
        writer.newPage();
    }
    QPdfDocument report;
    report.load(name);
    ASSERT_EQ(report.pageCount(), 2);

    const QRectF box = MeasureReportPageMargins(0, report);
    EXPECT_NEAR(box.left(), 30, 0.5);
    EXPECT_NEAR(box.top(), 50, 0.5);
    EXPECT_NEAR(box.right(), 130, 0.5);
    EXPECT_NEAR(box.bottom(), 90, 0.5);
    // Before the first page, the empty page, and one past the last.
    for (const int pageIndex : {-1, 1, 2})
        EXPECT_TRUE(MeasureReportPageMargins(pageIndex, report).isEmpty()) << pageIndex;

    QImage paper(1050, 1485, QImage::Format_RGB32); // 5 pixels a millimetre
    paper.fill(Qt::red);
    QPainter canvas(&paper);
    // Page 2 does not exist, so the red stays. Page 0 then covers it with white.
    PrintReportPage(2, report, canvas, 5);
    EXPECT_EQ(paper.pixelColor(200, 300), Qt::red);
    PrintReportPage(0, report, canvas, 5);
    // The samples lie 1 mm to either side of an edge: 155 / 5 is 31 mm, inside, and 145 / 5 is 29
    // mm, outside.
    EXPECT_EQ(paper.pixelColor(155, 255), Qt::black);
    EXPECT_EQ(paper.pixelColor(645, 445), Qt::black);
    EXPECT_EQ(paper.pixelColor(145, 255), Qt::white);
    EXPECT_EQ(paper.pixelColor(645, 455), Qt::white);
}
