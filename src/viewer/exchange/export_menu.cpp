#include "viewer/exchange/export_menu.h"

#include "foundation/application.h"
#include "foundation/save_dialog.h"
#include "viewer/exchange/disc_export.h"
#include "viewer/exchange/image_export.h"
#include "viewer/exchange/queues/image_send.h"
#include "viewer/frame/frame_settings.h"
#include "viewer/frame/viewer_frame.h"

#include <algorithm>

namespace {

const QStringList SaveFilters = {"Файлы изображений (*.bmp)", "Файлы изображений (*.jpg)",
                                 "Файлы изображений (*.tif)", "Файлы изображений DICOM (*.dcm)",
                                 "Файлы кино (*.avi)"};

QString SuffixOf(const QString &filter)
{
    return filter.section("*.", 1).chopped(1);
}

} // namespace

TExportMenu::TExportMenu(TframeAnalisIsobr &frame) : QMenu(&frame), FFrame(frame)
{
    ConnectHandler(addAction("Экспорт в форматы bmp, jpg, tif, dcm, avi"), &QAction::triggered, this,
                   &TExportMenu::ExportToFiles);
    ConnectHandler(addAction("Экспорт в формат DICOMDIR"), &QAction::triggered, this,
                   &TExportMenu::ExportToDICOMDIR);
}

void TExportMenu::ExportToFiles()
{
    static QString lastFolder;
    int &filter = FrameSettings().SaveFilterIndexExport; // counts from 1
    TSaveDialog dialog(&FFrame, "Экспорт изображений", lastFolder, SaveFilters);
    ConnectHandler(&dialog, &QFileDialog::filterSelected, &dialog,
                   [&dialog](const QString &chosen) { dialog.setDefaultSuffix(SuffixOf(chosen)); });
    const QString start = SaveFilters[std::clamp<qsizetype>(filter - 1, 0, SaveFilters.size() - 1)];
    dialog.selectNameFilter(start);
    dialog.setDefaultSuffix(SuffixOf(start));
    const QString fileName = dialog.Ask();
    if (fileName.isEmpty())
        return;
    lastFolder = dialog.directory().absolutePath();
    filter = static_cast<int>(SaveFilters.indexOf(dialog.selectedNameFilter())) + 1;
    FFrame.CloseKino(); // its film may look like something else there
    if (TPanelImage *const panel = FFrame.ImagesPanel().ActivePanel())
        ExportImages(*panel, fileName);
}

void TExportMenu::ExportToDICOMDIR()
{
    if (!IsLoaded())
        return;
    const QString folder = QFileDialog::getExistingDirectory(&FFrame, "Выбор папки DICOMDIR");
    if (folder.isEmpty())
        return;
    FFrame.CloseKino();
    if (TPanelImage *const panel = FFrame.ImagesPanel().ActivePanel())
        SaveImagesDICOMDIR(*panel, folder);
}

void TExportMenu::SaveCD(const QByteArray &protocolDocument)
{
    if (!IsLoaded())
        return;
    FFrame.CloseKino();
    if (TPanelImage *const panel = FFrame.ImagesPanel().ActivePanel())
        SaveImagesToCD(*panel, FFrame.DataModule().LexemIMG(), protocolDocument);
}

void TExportMenu::SendToDICOMServer()
{
    if (!IsLoaded())
        return;
    FFrame.CloseKino();
    if (TPanelImage *const panel = FFrame.ImagesPanel().ActivePanel())
        ExportImagesToDICOMServer(*panel, FFrame.DataModule());
}

// Else a disc would lack images, and nobody would know.
bool TExportMenu::IsLoaded()
{
    if (!FFrame.IsLoading())
        return true;
    ShowMessageDlg("Загрузка изображений не завершена. Подождите.", mtInformation, {mbOK});
    return false;
}
