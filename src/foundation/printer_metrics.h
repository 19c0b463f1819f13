#pragma once

#include <QFont>
#include <QSize>
#include <QSizeF>
#include <QString>

class QPainter;
class QPrinter;

// The whole sheet in its present orientation, margins included. What draws by
// these sizes sets the printer's full page mode.
QSize GetPrinterPageSizePixels(const QPrinter &printer);
QSizeF GetPrinterPageSizeMM(const QPrinter &printer);
QSizeF GetPrinterMMPerPixel(const QPrinter &printer);

// Bold letters of one width.
QFont PrinterFont(const QString &fontName, int size);
// The same in black, over what is there.
void SetPrinterFont(QPainter &painter, const QString &fontName, int size);
