#pragma once

#include "viewer/reference/reference_grid.h"

class TReferenceTables;

// The table of DICOM printers, to edit.
class TfrmDICOMPrinters : public TReferenceGrid {
public:
    TfrmDICOMPrinters(QWidget *parent, TReferenceTables &tables);

private:
    void EditPageFormats();
};
