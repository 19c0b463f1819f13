/*
 * Takes print sheets to a paper printer in two calls. AskPrintedSheets shows the print dialog and
 * turns the answer into zero-based tab numbers; PrintSheets then draws those tabs through a
 * QPainter, copy after copy. Both go to the shared PaperPrinter(), so the printer and copy count
 * picked in the first call are what the second one reads.
 */
#include "viewer/print/paper_printing.h"

#include "foundation/work_progress.h"
#include "viewer/print/paper_delivery.h"
#include "viewer/print/print_sheets.h"

#include <QPainter>
#include <QPrintDialog>
#include <QPrinter>

#include <algorithm>
#include <numeric>
#include <stdexcept>

namespace {

void PrintPageToPrinter(const TPrintSheets &sheets, int tab, QPainter &canvas, TWorkProgress &progress)
{
    const TPrintTarget &target = sheets.Target();
    // The ratio is printer pixels per millimetre: 2480 pixels across 210 mm give about 11.8.
    if (const TProtocolView *const protocol = sheets.ProtocolView(tab))
        protocol->PrintImage(canvas, target.PageSizePixels().width() / target.PageSizeMM().width());
    const std::vector<TPrintDataItem> items = sheets.Capture(tab, pdPaper);
    // A film that plays would go on meanwhile: its frame belongs to the texts that were captured.
    const bool hasFilm =
        std::ranges::any_of(items, [](const TPrintDataItem &item) { return item.IsobrView->IsKino(); });
    for (const TPrintDataItem &item : items)
        item.Draw(canvas, hasFilm ? nullptr : &progress);
}

void CheckDrawn(bool done)
{
    if (!done)
        throw std::runtime_error("Не удалось подготовить страницы к печати.");
}

void DrawPages(const TPrintSheets &sheets, const std::vector<int> &tabs, int copies, QPrinter &pages)
{
    QPainter canvas;
    CheckDrawn(canvas.begin(&pages));
    canvas.setRenderHint(QPainter::LosslessImageRendering);
    TWorkProgress progress("Подготовка страниц к печати", copies * static_cast<int>(tabs.size()));
    for (int copy = 0; copy < copies; ++copy)
        for (const int tab : tabs) {
            // A begun printer already stands on its first page, so newPage() comes before each
            // later one: tabs 0 and 1 in two copies need three calls. Comparing with front()
            // relies on no tab occurring twice in the list.
            if (copy > 0 || tab != tabs.front())
                CheckDrawn(pages.newPage());
            progress.StepOrCancel(QString("Страница %1").arg(tab + 1));
            PrintPageToPrinter(sheets, tab, canvas, progress);
        }
    CheckDrawn(canvas.end());
}

} // namespace

bool AskPrintedSheets(TPrintSheets &sheets, std::vector<int> &tabs)
{
    QPrinter &printer = PaperPrinter();
    const QSizeF paper = sheets.Target().PageSizeMM();
    printer.setPrintRange(QPrinter::AllPages);
    QPrintDialog dialog(&printer, &sheets);
    dialog.setOption(QAbstractPrintDialog::PrintPageRange);
    dialog.setMinMax(1, sheets.Count());
    dialog.setFromTo(1, 1);
    dialog.setPrintRange(QAbstractPrintDialog::AllPages);
    if (dialog.exec() != QDialog::Accepted)
        return false;
    printer.setFullPage(true);
    if (sheets.Target().PageSizeMM() != paper)
        sheets.scbPrintIsobrResize();

    // Pages are one-based and inclusive, tabs zero-based: pages 3 to 5 become tabs 2, 3 and 4.
    // Clamping the last page from first upwards keeps the range from running backwards.
    const bool isRange = dialog.printRange() == QAbstractPrintDialog::PageRange;
    const int first = isRange ? std::clamp(dialog.fromPage(), 1, sheets.Count()) : 1,
              last = isRange ? std::clamp(dialog.toPage(), first, sheets.Count()) : sheets.PrintedCount();
    tabs.resize(static_cast<std::size_t>(last - first + 1));
    std::iota(tabs.begin(), tabs.end(), first - 1);
    return true;
}

void PrintSheets(const TPrintSheets &sheets, const std::vector<int> &tabs)
{
    const QPrinter &chosen = PaperPrinter();
    // Output to a file gets one copy whatever was asked; max() covers a count below one.
    const int copies = chosen.outputFileName().isEmpty() ? 1 : std::max(chosen.copyCount(), 1);
    PrintPages(chosen, [&](QPrinter &pages) { DrawPages(sheets, tabs, copies, pages); });
}
