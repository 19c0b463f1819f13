/*
 * Prints a grid as a framed table on as many pages as it takes, or shows it in a preview dialog.
 * TPages scales the visible columns to the width between the margins, then paints title, header,
 * rows, summary and date from top to bottom. FY is the position they share: each piece is drawn
 * there and moves it down, and a new page sets it back to the top. Screen and paper go through the
 * same drawing function, so both are laid out by the same rules.
 */
#include "viewer/reports/grid_report.h"

#include "foundation/application.h"
#include "foundation/controls/grid/db_grid.h"
#include "foundation/printer_metrics.h"
#include "viewer/print/paper_delivery.h"

#include <QDateTime>
#include <QPaintEngine>
#include <QPainter>
#include <QPrintPreviewDialog>
#include <QPrinter>
#include <QTextLayout>

#include <algorithm>
#include <stdexcept>

namespace {

constexpr double RowHeight = 18.9, CellMargin = 2, TitleGap = 6; // in 1/96 inch
constexpr QColor HeaderColor(230, 230, 230);

struct TReportColumn {
    // The index among all columns of the grid, hidden ones included.
    int Column;
    double Left, Width;
    Qt::Alignment Alignment;
};

// The lines are measured with the metrics of the device, so they break where they will on the
// printed page. A blank paragraph still gives one empty line, so the result is never empty.
QStringList WrappedLines(const QString &text, const QFont &font, QPaintDevice *device, double width)
{
    QStringList lines;
    for (const QString &paragraph : QString(text).remove('\r').split('\n')) {
        QTextLayout layout(paragraph, font, device);
        QTextOption option;
        // Words stay whole where possible; only one that is wider than the column is broken
        // inside.
        option.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
        layout.setTextOption(option);
        layout.beginLayout();
        for (QTextLine line = layout.createLine(); line.isValid(); line = layout.createLine()) {
            // The width decides how much text the line takes, so it must be set before the length
            // is read.
            line.setLineWidth(width);
            lines += paragraph.mid(line.textStart(), line.textLength());
        }
        layout.endLayout();
    }
    return lines;
}

// Lays out and paints one report. The constructor only measures; IsEmpty has to be asked before
// Print, because the rows rely on there being at least one column.
class TPages {
public:
    TPages(const ThxDBGrid &grid, const TGridReport &report, QPrinter &printer)
        : FGrid(grid),
          FPrinter(printer),
          FUnit(printer.logicalDpiX() / 96.0),
          FFont(report.FontName, report.FontSize),
          FHeaderFont(report.FontName, report.FontSize, QFont::Bold)
    {
        const QSizeF page = GetPrinterPageSizePixels(printer);
        const double mm = printer.logicalDpiX() / 25.4;
        FArea = QRectF(QPointF(), page)
                    .adjusted(report.MarginsMM.left() * mm, report.MarginsMM.top() * mm,
                              -report.MarginsMM.right() * mm, -report.MarginsMM.bottom() * mm);
        double widths = 0;
        const std::vector<TGridColumn> &columns = grid.Columns();
        for (std::size_t i = 0; i < columns.size(); ++i)
            if (columns[i].Visible)
                widths += grid.columnWidth(static_cast<int>(i));
        double x = FArea.left();
        for (std::size_t i = 0; i < columns.size() && widths > 0; ++i)
            if (const int column = static_cast<int>(i); columns[i].Visible) {
                // Each column keeps its share of the grid's width: 100 and 300 on an area of 2000
                // become 500 and 1500. The loop does not run when the sum is 0, which avoids
                // dividing by it and leaves FColumns empty.
                const double width = grid.columnWidth(column) * FArea.width() / widths;
                FColumns.push_back({column, x, width, columns[i].Alignment});
                x += width;
            }
    }

    // Margins larger than the page make the width or height negative, which counts as empty too.
    bool IsEmpty() const { return FColumns.empty() || FArea.width() <= 0 || FArea.height() <= 0; }

    void Print(const TGridReport &report)
    {
        if (!FCanvas.begin(&FPrinter))
            throw std::runtime_error("Ошибка печати таблицы.");
        FY = FArea.top();
        if (!report.Title.isEmpty()) {
            const QFont font(report.FontName, report.FontSize + 2, QFont::Bold);
            PrintText(report.Title, font, Qt::AlignHCenter);
            FY += TitleGap * FUnit;
        }
        PrintHeader();
        // Records are numbered from 1.
        TkivClientDataSet &table = *FGrid.DataSet();
        for (int row = 1; row <= table.RecordCount(); ++row) {
            std::vector<QStringList> cells;
            // The texts are collected while the record is the current one; painting needs only the
            // copies.
            table.WithRecord(row, [&] {
                for (const TReportColumn &column : FColumns)
                    cells.push_back(Wrapped(CellText(column.Column), FFont, column.Width));
            });
            PrintRow(cells);
        }
        // If this runs onto a new page, the column header is not repeated there.
        if (!report.SummaryText.isEmpty())
            PrintText(report.SummaryText, FFont, Qt::AlignRight);
        if (report.PrintDate)
            PrintText(QDateTime::currentDateTime().toString("dd.MM.yyyy HH:mm"), FFont, Qt::AlignLeft);
        FCanvas.end();
    }

private:
    QString CellText(int column) const
    {
        const TField *field = FGrid.ColumnField(column);
        QString text = field ? field->DisplayText() : QString();
        // The grid's own handler may change the text, so that the report shows what the grid does.
        // A column without a field stays blank.
        if (field && FGrid.OnGetCellText)
            FGrid.OnGetCellText(*field, text);
        return text;
    }

    QStringList Wrapped(const QString &text, const QFont &font, double width)
    {
        // The margins are taken off on both sides; the lower limit keeps a very narrow column from
        // getting a width of zero or less.
        return WrappedLines(text, font, &FPrinter, std::max(width - 2 * CellMargin * FUnit, 1.0));
    }

    double LineHeight(const QFont &font) { return QFontMetricsF(font, &FPrinter).height(); }

    double HeightOf(qsizetype lines, const QFont &font)
    {
        // Even a single line gets the usual row height. At 600 dots per inch a unit is 6.25
        // pixels, so the minimum is 118.125.
        return std::max(static_cast<double>(lines) * LineHeight(font) + 2 * CellMargin * FUnit,
                        RowHeight * FUnit);
    }

    void NewPage()
    {
        FPrinter.newPage();
        FY = FArea.top();
    }

    // Over the whole width, without a frame.
    void PrintText(const QString &text, const QFont &font, Qt::Alignment alignment)
    {
        const double height = LineHeight(font);
        for (const QString &line : Wrapped(text, font, FArea.width())) {
            // Tested line by line, so a long text can continue on the next page.
            if (FY + height > FArea.bottom())
                NewPage();
            FCanvas.setFont(font);
            FCanvas.drawText(QRectF(FArea.left(), FY, FArea.width(), height),
                             static_cast<int>(alignment) | Qt::TextSingleLine, line);
            FY += height;
        }
    }

    void PrintHeader()
    {
        std::vector<QStringList> titles;
        qsizetype lines = 1;
        for (const TReportColumn &column : FColumns) {
            titles.push_back(Wrapped(FGrid.ColumnTitle(column.Column), FHeaderFont, column.Width));
            lines = std::max(lines, titles.back().size());
        }
        const double height = HeightOf(lines, FHeaderFont);
        for (std::size_t i = 0; i < FColumns.size(); ++i)
            PrintCell(FColumns[i], titles[i], height, FHeaderFont, Qt::AlignCenter, HeaderColor);
        FY += height;
        // Tells PrintRow whether a row already stands below the header on this page.
        FHeaderBottom = FY;
    }

    void PrintRow(std::vector<QStringList> cells)
    {
        // Counted anew on each call, as the loop below shortens the cells.
        const auto lineCount = [&cells] { return std::ranges::max(cells, {}, &QStringList::size).size(); };
        // A row that does not fit moves whole to the next page. Directly below the header it
        // stays, since moving it would leave a page with a header and no rows.
        if (FY + HeightOf(lineCount(), FFont) > FArea.bottom() && FY > FHeaderBottom) {
            NewPage();
            PrintHeader();
        }
        // Prints as many lines as fit, cuts them off every cell and goes on with the rest on a new
        // page. With 50 lines and room for 20 on each page, the parts have 20, 20 and 10.
        for (;;) {
            const double space = FArea.bottom() - FY - 2 * CellMargin * FUnit;
            // At least one line is taken even if there is no room for it; otherwise the loop would
            // never end on a very low page.
            const qsizetype fitting =
                std::max<qsizetype>(1, static_cast<qsizetype>(space / LineHeight(FFont)));
            const qsizetype lines = std::min(lineCount(), fitting);
            const double height = HeightOf(lines, FFont);
            for (std::size_t i = 0; i < FColumns.size(); ++i) {
                // Cells that have run out of lines are still drawn, empty, so the frame of the row
                // stays complete.
                PrintCell(FColumns[i], cells[i].mid(0, lines), height, FFont, FColumns[i].Alignment,
                          Qt::white);
                cells[i] = cells[i].mid(lines);
            }
            FY += height;
            if (lineCount() == 0)
                return;
            NewPage();
            PrintHeader();
        }
    }

    void PrintCell(const TReportColumn &column, const QStringList &lines, double height, const QFont &font,
                   Qt::Alignment alignment, const QColor &background)
    {
        const QRectF cell(column.Left, FY, column.Width, height);
        FCanvas.setPen(QPen(Qt::black, FUnit));
        FCanvas.setBrush(background);
        FCanvas.drawRect(cell);
        FCanvas.setFont(font);
        const double lineHeight = LineHeight(font), margin = CellMargin * FUnit;
        double y = cell.top() + margin;
        // The header is centred vertically by its own number of lines; without this flag the text
        // starts at the top margin.
        if (alignment & Qt::AlignVCenter)
            y = cell.center().y() - lineHeight * static_cast<double>(lines.size()) / 2;
        // Only the horizontal part is passed on, because y already places each line.
        const int horizontal = static_cast<int>(alignment & Qt::AlignHorizontal_Mask);
        for (const QString &line : lines) {
            // Wrapping leaves the blank at the end of a line, which would shift centred or
            // right-aligned text.
            FCanvas.drawText(QRectF(cell.left() + margin, y, cell.width() - 2 * margin, lineHeight),
                             horizontal | Qt::TextSingleLine, line.trimmed());
            y += lineHeight;
        }
    }

    const ThxDBGrid &FGrid;
    QPrinter &FPrinter;
    QPainter FCanvas;
    const double FUnit; // device pixels in 1/96 inch
    const QFont FFont, FHeaderFont;
    QRectF FArea;
    std::vector<TReportColumn> FColumns;
    double FY = 0, FHeaderBottom = 0;
};

} // namespace

void PrintDBGridReport(const ThxDBGrid &grid, const TGridReport &report, QPrinter &printer)
{
    // Places the origin at the corner of the paper, so that the report's own margins are the ones
    // that count. It must come before TPages measures the page.
    printer.setFullPage(true);
    TPages pages(grid, report, printer);
    // An inactive grid or an empty area draws nothing and raises no error.
    if (grid.Active() && !pages.IsEmpty())
        pages.Print(report);
}

void ShowDBGridReport(const ThxDBGrid &grid, const TGridReport &report)
{
    QPrinter printer(QPrinter::HighResolution);
    printer.setPageOrientation(report.Orientation);
    QPrintPreviewDialog preview(&printer, grid.window());
    // The dialog asks for the pages whenever it needs them, for the screen as well as for
    // printing. Capturing by reference works because exec below returns only after the dialog has
    // closed.
    ConnectHandler(&preview, &QPrintPreviewDialog::paintRequested, &preview, [&](QPrinter *target) {
        const auto draw = [&](QPrinter &pages) { PrintDBGridReport(grid, report, pages); };
        // For its view on the screen the dialog records the pages as pictures, which are drawn
        // directly. With any other engine real output is wanted, and PrintPages takes over with
        // the same function.
        if (target->paintEngine()->type() == QPaintEngine::Picture) // on the screen
            draw(*target);
        else
            PrintPages(*target, draw);
    });
    preview.exec();
}
