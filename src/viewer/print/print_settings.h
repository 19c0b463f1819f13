#pragma once

#include "viewer/print/film/film_format.h"
#include "viewer/print/print_page.h"

// What the user has chosen for the print windows of one kind. All windows of the process share
// it; they change the values and save them on command.
struct TPrintSettings {
    int Width = 800, Height = 600, WindowPosX = 0, WindowPosY = 0, WidthPanelView = 212;
    int ShowInfoModeSel = imText | imIsmerVisible | imShowRefImage;
    int OtstLeftMM = 10, OtstRightMM = 5, OtstTopMM = 5, OtstBottomMM = 5;
    double IntervalMM = 1;
    bool ProtocolVisible = false;
    int PanelColCount = 1, PanelRowCount = 1;
    int ImagesColCountSel = 2, ImagesRowCountSel = 5; // of the panel with the study's images
    bool DICOMPrinter = false;
    int DICOMPrinterID = 0;
    QString DICOMPageFormat;
    int DICOMPageOrientation = dpoPortrait;
    QString DicomMediumType = "BLUE FILM";
    double ZoomRealProc = 120;
    bool GrayGlyphButton = false;
    bool ProtocolSeparately = false;                     // of the window for one study
    bool FormStyleOnTopDCM = false, NewPageAuto = false; // of the one that collects films
    TImagesColRowCount ImagesColRowCount;

    TFilmFormat Film() const
    {
        return {DICOMPageFormat, DicomMediumType, DICOMPageOrientation == 1 ? dpoLandSCape : dpoPortrait};
    }
};

// printNew: of the window that collects films from all viewers.
TPrintSettings &PrintSettings(bool printNew);
void LoadPrintSettings(bool printNew, const QString &fileName);
void SavePrintSettings(bool printNew, const QString &fileName);
void ResetPrintSettings(bool printNew, const QString &fileName); // and saves
void SetStandalonePrintSettings(bool printNew);                  // where there is no file
