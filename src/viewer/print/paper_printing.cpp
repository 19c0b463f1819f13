#include "viewer/print/paper_printing.h"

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

// The printer itself raises nothing.
void CheckPrinted(bool done)
{
    if (!done || PaperPrinter().printerState() == QPrinter::Error)
        throw std::runtime_error("Ошибка печати на принтере.");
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
              last = isRange ? std::clamp(dialog.toPage(), first, sheets.Count()) : sheets.Count();
    tabs.resize(static_cast<std::size_t>(last - first + 1));
    std::iota(tabs.begin(), tabs.end(), first - 1);
    return true;
}

void PrintSheets(const TPrintSheets &sheets, const std::vector<int> &tabs)
{
    QPrinter &printer = PaperPrinter();
    QPainter canvas;
    CheckPrinted(canvas.begin(&printer));
    canvas.setRenderHint(QPainter::LosslessImageRendering);
    const int copies = printer.supportsMultipleCopies() ? 1 : std::max(printer.copyCount(), 1);
    for (int copy = 0; copy < copies; ++copy)
        for (const int tab : tabs) {
            if (copy > 0 || tab != tabs.front())
                CheckPrinted(printer.newPage());
            PrintPageToPrinter(sheets, tab, canvas);
        }
    CheckPrinted(canvas.end());
}
