#include "viewer/print/dicom_print_data.h"

#include <QCoreApplication>

TDICOMPrintData &TDICOMPrintData::Instance(const TdtmAnalisIMG &dataModule, const QString &settingsFile)
{
    static std::unique_ptr<TDICOMPrintData> data;
    if (!data) {
        data = std::make_unique<TDICOMPrintData>(dataModule, settingsFile);
        QObject::connect(qApp, &QCoreApplication::aboutToQuit, [] { data.reset(); });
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
    FfrmDICOMPrint.setWindowState(FfrmDICOMPrint.windowState() & ~Qt::WindowMinimized);
    FfrmDICOMPrint.show();
    FfrmDICOMPrint.raise();
    FfrmDICOMPrint.activateWindow();
}
