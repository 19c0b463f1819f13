#include "viewer/print/paper_printing.h"

#include "viewer/print/paper_delivery.h"
#include "viewer/print/print_sheets.h"

#include <QPainter>
#include <QPrintDialog>
#include <QPrinter>

#include <numeric>
#include <stdexcept>

namespace {

void PrintPageToPrinter(const TPrintSheets &sheets, int tab, QPainter &canvas)
{
    const TPrintTarget &target = sheets.Target();
    if (const TProtocolView *const protocol = sheets.ProtocolView(tab))
        protocol->PrintImage(canvas, target.PageSizePixels().width() / target.PageSizeMM().width());
    for (const TPrintDataItem &item : sheets.Capture(tab, pdPaper))
        item.Draw(canvas);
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
    for (int copy = 0; copy < copies; ++copy)
        for (const int tab : tabs) {
            if (copy > 0 || tab != tabs.front())
                CheckDrawn(pages.newPage());
            PrintPageToPrinter(sheets, tab, canvas);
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
    const int copies = chosen.outputFileName().isEmpty() ? 1 : std::max(chosen.copyCount(), 1);
    PrintPages(chosen, [&](QPrinter &pages) { DrawPages(sheets, tabs, copies, pages); });
}
