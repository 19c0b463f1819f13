#pragma once

#include "viewer/print/print_form.h"

// The films that all viewers of the process collect images for. It keeps copies of them, so they
// can be printed when their viewers have long been closed.
class TDICOMPrintData : public QObject {
public:
    // Made when it is first needed, and gone with the data module.
    static TDICOMPrintData &Instance(const TdtmAnalisIMG &dataModule, const QString &settingsFile);

    TDICOMPrintData(const TdtmAnalisIMG &dataModule, const QString &settingsFile);

    // The chosen images of the panel. refImageMPR shows where its plane lies; else null.
    void AddImagesToDICOMPrint(TPanelImage &panelSource, const IIsobr &refImageMPR);
    void ShowDICOMPrintForm();
    TfrmPrintIsobr &Form() { return FfrmDICOMPrint; }

private:
    TIsobrList FIsobrList;
    TIsobrItemList FRefIsobrList;
    TfrmPrintIsobr FfrmDICOMPrint;
};
