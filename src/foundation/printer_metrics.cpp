/*
 * Derives sheet and pixel sizes from a printer's page layout and resolution, and prepares a
 * painter for fixed-width text.
 */
#include "foundation/printer_metrics.h"

#include <QPainter>
#include <QPrinter>

namespace {

constexpr double kMMPerInch = 25.4;

} // namespace

QSize GetPrinterPageSizePixels(const QPrinter &printer)
{
    return printer.pageLayout().fullRectPixels(printer.resolution()).size();
}

QSizeF GetPrinterPageSizeMM(const QPrinter &printer)
{
    // At 300 dots per inch, 2480 pixels make 2480 * 25.4 / 300, about 210 mm.
    return QSizeF(GetPrinterPageSizePixels(printer)) * (kMMPerInch / printer.resolution());
}

QSizeF GetPrinterMMPerPixel(const QPrinter &printer)
{
    const double size = kMMPerInch / printer.resolution();
    return {size, size};
}

QFont PrinterFont(const QString &fontName, int size)
{
    QFont font(fontName, size, QFont::Bold);
    font.setFixedPitch(true);
    // Steers the choice of a substitute when the named font is not installed.
    font.setStyleHint(QFont::TypeWriter);
    return font;
}

void SetPrinterFont(QPainter &painter, const QString &fontName, int size)
{
    painter.setFont(PrinterFont(fontName, size));
    painter.setBackground(Qt::white);
    painter.setBrush(Qt::NoBrush);
    painter.setPen(Qt::black);
}
