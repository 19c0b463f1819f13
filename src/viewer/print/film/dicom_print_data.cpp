#include "viewer/print/film/dicom_print_data.h"

#include "viewer/exchange/queues/process_window.h"

#include <QPointer>

TDICOMPrintData &TDICOMPrintData::Instance(const TdtmAnalisIMG &dataModule, const QString &settingsFile)
{
    static QPointer<TDICOMPrintData> data;
    if (!data) {
        data = new TDICOMPrintData(dataModule, settingsFile);
        dataModule.AddWindow(data);
    }
    return *data;
}

TDICOMPrintData::TDICOMPrintData(const TdtmAnalisIMG &dataModule, const QString &settingsFile)
    : FfrmDICOMPrint(nullptr, dataModule, FIsobrList, {}, settingsFile, true)
{
    FfrmDICOMPrint.setAttribute(Qt::WA_QuitOnClose, !dataModule.HasHost());
    FfrmDICOMPrint.OnClearAll = [this] {
        FIsobrList.Clear();
        FRefIsobrList.Clear();
    };
}

void TDICOMPrintData::AddImagesToDICOMPrint(TPanelImage &panelSource, const IIsobr &refImageMPR)
{
    FfrmDICOMPrint.AddImages(panelSource, {FIsobrList, FRefIsobrList, refImageMPR});
}

void TDICOMPrintData::ShowDICOMPrintForm()
{
    BringToFront(FfrmDICOMPrint);
}
