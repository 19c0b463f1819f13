/*
 * Turns the study's protocol into one view per page, each with its place on the sheet in
 * millimetres. BuildProtocolViews takes the PDF when there is one and otherwise cuts the text into
 * pages by the printer's font metrics. Both kinds share paintEvent, which draws the same labelled
 * box whatever the page holds, while PrintImage draws the content at the scale it is given. A text
 * view is measured once, in its constructor, so another paper or font needs new views.
 */
#include "viewer/print/protocol_view.h"

#include "foundation/dialog_layout.h"
#include "foundation/printer_metrics.h"
#include "platform/canvas.h"
#include "platform/rounding.h"
#include "platform/text/text_routines.h"
#include "viewer/reports/report_page.h"

#include <QBuffer>
#include <QPainter>
#include <QPdfDocument>
#include <QPrinter>

#include <algorithm>
#include <stdexcept>

namespace {

class TProtocolTextView : public TProtocolView {
public:
    TProtocolTextView(const TProtocolDataPrintImages &data, QStringList lines, const QPrinter &printer)
        : FFontName(data.FontName),
          FFontSize(data.FontSize),
          FLineInterval(data.LineInterval),
          FProtocol(std::move(lines))
    {
        // Text is measured in the printer's pixels and then turned into millimetres: 2000 pixels
        // of 0.05 mm make a place 100 mm wide. A view without lines gets a place of no size.
        const QFontMetrics metrics(PrinterFont(FFontName, FFontSize), &printer);
        int width = 0;
        for (const QString &line : FProtocol)
            width = std::max(width, MarkedTextWidth(metrics, line));
        const double mmPerPixel = GetPrinterMMPerPixel(printer).width();
        FPlaceMM = {1.0 * data.MarginLeftTopMM.X, 1.0 * data.MarginLeftTopMM.Y, mmPerPixel * width,
                    mmPerPixel * static_cast<double>(FProtocol.size()) * LineStep(metrics, FLineInterval)};
    }

    static int LineStep(const QFontMetrics &metrics, double lineInterval)
    {
        // At least one pixel, since BuildProtocolViews divides by the step. A text height of 20
        // with an interval of 1.5 gives 30.
        return std::max(RoundTo(metrics.height() * lineInterval), 1);
    }

    void PrintImage(QPainter &canvas, double pixelsPerMM) const override
    {
        SetPrinterFont(canvas, FFontName, FFontSize);
        QFont font = canvas.font();
        // Taken before bold is switched on, so that bold runs don't change the line spacing.
        const int step = LineStep(canvas.fontMetrics(), FLineInterval);
        double y = FPlaceMM.top() * pixelsPerMM;
        for (QString line : FProtocol) {
            double x = FPlaceMM.left() * pixelsPerMM;
            bool bold = false;
            while (!line.isEmpty()) {
                // Takes the next run off the front of the line, which is why the loop works on a
                // copy, and updates bold. Bold starts anew on every line.
                const QString run = NextMarkedToken(line, bold);
                font.setBold(bold);
                canvas.setFont(font);
                DrawTextAt(canvas, x, y, run);
                // The run is measured in the font it was drawn with, as bold text can be wider.
                x += canvas.fontMetrics().horizontalAdvance(run);
            }
            y += step;
        }
    }

private:
    const QString FFontName;
    const int FFontSize;
    const double FLineInterval; // line spacing in text heights
    const QStringList FProtocol;
};

class TProtocolReport315View : public TProtocolView {
public:
    // The views of a report share one document, which goes with the last of them.
    TProtocolReport315View(std::shared_ptr<QPdfDocument> report, int numberPage)
        : FReport(std::move(report)), FNumberPage(numberPage)
    {
        FPlaceMM = MeasureReportPageMargins(FNumberPage, *FReport);
    }

    void PrintImage(QPainter &canvas, double pixelsPerMM) const override
    {
        PrintReportPage(FNumberPage, *FReport, canvas, pixelsPerMM);
    }

private:
    const std::shared_ptr<QPdfDocument> FReport;
    const int FNumberPage;
};

TProtocolViews ReportViews(const QByteArray &report)
{
    const auto document = std::make_shared<QPdfDocument>();
    auto *const buffer = new QBuffer(document.get()); // pages are read from it when they are drawn
    // The data must be set before the buffer is opened; QBuffer ignores setData while it is open.
    buffer->setData(report);
    buffer->open(QIODevice::ReadOnly);
    document->load(buffer);
    // Any status but Ready ends here, so no views are made from a report that failed to load.
    if (document->status() != QPdfDocument::Status::Ready)
        throw std::runtime_error("Протокол исследования повреждён.");
    TProtocolViews views;
    for (int i = 0; i < document->pageCount(); ++i)
        views.push_back(std::make_unique<TProtocolReport315View>(document, i));
    return views;
}

} // namespace

// A page that is full to its last line is followed by an empty one, which the images share.
TProtocolViews BuildProtocolViews(const TProtocolDataPrintImages &data, const QByteArray &report,
                                  const QPrinter &printer)
{
    if (!report.isEmpty())
        return ReportViews(report);
    TProtocolViews views;
    if (data.Protocol.isEmpty())
        return views;
    QStringList lines = WithPlainLineBreaks(data.Protocol).split('\n');
    // A line break at the end leaves an empty entry: "a\nb\n" splits into three, of which two are
    // kept.
    if (lines.last().isEmpty())
        lines.removeLast();
    const QFontMetrics metrics(PrinterFont(data.FontName, data.FontSize), &printer);
    // The top margin is kept free at the bottom too. With 7000 pixels of 0.04 mm and a margin of
    // 10 mm, 500 pixels go and 6500 remain.
    const double room = GetPrinterPageSizePixels(printer).height()
                        - 2 * data.MarginLeftTopMM.Y / GetPrinterMMPerPixel(printer).height();
    // At least one line, or the loop below would not move on.
    const qsizetype perPage =
        std::max(TruncTo(room / TProtocolTextView::LineStep(metrics, data.LineInterval)), 1);
    // With 40 lines to a page, 80 lines give pages from 0, 40 and 80, the last one empty; 79 lines
    // give two.
    for (qsizetype first = 0; first <= lines.size(); first += perPage)
        views.push_back(std::make_unique<TProtocolTextView>(data, lines.mid(first, perPage), printer));
    return views;
}

void TProtocolView::paintEvent(QPaintEvent *)
{
    QPainter canvas(this);
    canvas.fillRect(rect(), Qt::black);
    canvas.fillRect(rect().adjusted(1, 1, -1, -1), QColor(0xC0, 0xC0, 0xC0));
    canvas.setPen(Qt::black);
    const QString first = QStringLiteral("ПРОТОКОЛ"), second = QStringLiteral("ИССЛЕДОВАНИЯ");
    const QFontMetrics metrics = canvas.fontMetrics();
    // The words stand evenly about the middle: in a box 120 high with text of 15, room is 90 and
    // the tops are at 40 and 65, which leaves 40 free above and below.
    const int text = metrics.height(), room = height() - 2 * text;
    const auto draw = [&](const QString &word, int top) {
        DrawTextAt(canvas, (width() - metrics.horizontalAdvance(word)) / 2, top, word);
    };
    draw(first, room / 3 + room / 9);
    draw(second, text + 2 * (room / 3) - room / 9);
}
