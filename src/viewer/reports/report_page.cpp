/*
 * Renders a page of a PDF report to an image, either to find its printed area or to draw it on a
 * painter. Both paths check the page number first and then share one rendering step, which puts
 * white under the page. They differ in resolution: measuring picks its own, printing takes the
 * caller's.
 */
#include "viewer/reports/report_page.h"

#include <QPainter>
#include <QPdfDocument>

#include <algorithm>
#include <stdexcept>

namespace {

constexpr double MMPerPoint = 25.4 / 72;

bool HasPage(const QPdfDocument &report, int pageIndex)
{
    return pageIndex >= 0 && pageIndex < report.pageCount();
}

QImage RenderedPage(QPdfDocument &report, int pageIndex, double pixelsPerMM)
{
    // Points become pixels: an A4 width of 595 points is 209.9 mm, which at 4 pixels per mm gives
    // 840.
    const QSizeF size = report.pagePointSize(pageIndex) * (MMPerPoint * pixelsPerMM);
    QImage page = report.render(pageIndex, size.toSize());
    if (page.isNull())
        throw std::runtime_error("Не удалось подготовить страницу протокола к печати.");
    QPainter paper(&page); // it comes transparent
    // Painting behind the content leaves it alone; without the white, clear pixels would have grey
    // 0 and count as ink.
    paper.setCompositionMode(QPainter::CompositionMode_DestinationOver);
    paper.fillRect(page.rect(), Qt::white);
    return page;
}

} // namespace

QRectF MeasureReportPageMargins(int pageIndex, QPdfDocument &report)
{
    if (!HasPage(report, pageIndex))
        return {};
    constexpr double pixelsPerMM = 4;
    const QImage page = RenderedPage(report, pageIndex, pixelsPerMM);
    const auto hasInk = [](QRgb pixel) { return qGray(pixel) < 250; };
    // Grows row by row; if no row has ink it stays null, with zero width and height.
    QRect ink;
    for (int y = 0; y < page.height(); ++y) {
        const auto *const row = reinterpret_cast<const QRgb *>(page.constScanLine(y)),
                          *const end = row + page.width(), *const first = std::find_if(row, end, hasInk);
        if (first == end)
            continue;
        const auto *last = end - 1;
        // Stops at first at the latest, as that pixel has ink.
        while (!hasInk(*last))
            --last;
        ink |= QRect(QPoint(static_cast<int>(first - row), y), QPoint(static_cast<int>(last - row), y));
    }
    return {ink.x() / pixelsPerMM, ink.y() / pixelsPerMM, ink.width() / pixelsPerMM,
            ink.height() / pixelsPerMM};
}

void PrintReportPage(int pageIndex, QPdfDocument &report, QPainter &canvas, double pixelsPerMM)
{
    if (HasPage(report, pageIndex))
        canvas.drawImage(0, 0, RenderedPage(report, pageIndex, pixelsPerMM));
}
