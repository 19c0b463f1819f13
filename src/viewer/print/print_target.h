#pragma once

#include "viewer/print/film/film_format.h"

#include <QMarginsF>
#include <QSizeF>

class QPrinter;

// The printer that all windows print paper on. Its page is the whole sheet; the user chooses
// printer, paper and orientation in its dialogs.
QPrinter &PaperPrinter();

// What the sheets of a print window are for.
struct TPrintTarget {
    bool DICOMPrinter = false; // else paper
    TFilmFormat Film;
    QMarginsF PaperMarginsMM;

    QSizeF PageSizeMM() const;
    QSize PageSizePixels() const;
    QMarginsF MarginsMM() const { return DICOMPrinter ? QMarginsF() : PaperMarginsMM; }
};
