#pragma once

#include "viewer/module/reference_tables.h"
#include "viewer/print/film/film_format.h"

class QWidget;

// Asks for a DICOM printer, one of its films and the orientation. False, and nothing changes, when
// the user cancels or there is no printer.
bool ExecuteDICOMPrintDialog(QWidget *parent, TReferenceTables &tables, int &printerID, TFilmFormat &film);
// The films that a printer has, in the form in which its row keeps them.
bool EditFilmFormats(QWidget *parent, QString &formats, int longest);
