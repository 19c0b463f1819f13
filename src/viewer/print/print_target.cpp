#include "viewer/print/print_target.h"

#include "foundation/printer_metrics.h"

#include <QCoreApplication>
#include <QPointer>
#include <QPrinter>

namespace {

constexpr int HighestResolution = 600; // a page of 1200 dpi takes half a gigabyte as a picture

// Goes with the application, which it needs.
struct TPaperPrinter : QObject {
    TPaperPrinter() : QObject(qApp), Printer(QPrinter::HighResolution) { Printer.setFullPage(true); }
    QPrinter Printer;
};

} // namespace

QPrinter &PaperPrinter()
{
    static QPointer<TPaperPrinter> holder;
    if (!holder)
        holder = new TPaperPrinter;
    QPrinter &printer = holder->Printer;
    if (printer.resolution() > HighestResolution) // another printer has been chosen
        printer.setResolution(HighestResolution);
    return printer;
}

QSizeF TPrintTarget::PageSizeMM() const
{
    return DICOMPrinter ? QSizeF(GetFilmSize(Film).MM) : GetPrinterPageSizeMM(PaperPrinter());
}

QSize TPrintTarget::PageSizePixels() const
{
    return DICOMPrinter ? GetFilmSize(Film).Pixels : GetPrinterPageSizePixels(PaperPrinter());
}
