/*
 * Exports images of the active panel to files, a DICOMDIR folder, a disc or a DICOM server. The
 * menu offers the first two, while the disc and the server are reached through public methods.
 * Whatever needs an answer from the user or the host here comes first, and the cine window is
 * closed just before the export, so cancelling a dialog leaves it open.
 */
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

} // namespace

// The frame is the parent that deletes the menu, so the reference to it stays valid.
TExportMenu::TExportMenu(TframeAnalisIsobr &frame) : QMenu(&frame), FFrame(frame)
{
    ConnectHandler(addAction("Экспорт в форматы bmp, jpg, tif, dcm, avi"), &QAction::triggered, this,
                   &TExportMenu::ExportToFiles);
    ConnectHandler(addAction("Экспорт в формат DICOMDIR"), &QAction::triggered, this,
                   &TExportMenu::ExportToDICOMDIR);
}

void TExportMenu::ExportToFiles()
{
    TPanelImage *const panel = FFrame.ImagesPanel().ActivePanel();
    if (!panel)
        return;
    const TImagesToExport images(*panel);
    // Remembered until the process ends; the first dialog starts with an empty folder.
    static QString lastFolder;
    int &filter = FrameSettings().SaveFilterIndexExport; // counts from 1
    TSaveDialog dialog(&FFrame, "Экспорт изображений", lastFolder, SaveFilters);
    // The stored index may be outside the list: 0 is taken as the first filter, 9 as the fifth.
    dialog.selectNameFilter(SaveFilters[std::clamp<qsizetype>(filter - 1, 0, SaveFilters.size() - 1)]);
    const QString fileName = dialog.Ask();
    if (fileName.isEmpty())
        return;
    lastFolder = dialog.directory().absolutePath();
    // The filter is a reference into the frame settings, so this changes them directly. The DICOM
    // filter at index 3 is stored as 4; one not found gives 0, which the clamp above turns into
    // the first filter next time.
    filter = static_cast<int>(SaveFilters.indexOf(dialog.selectedNameFilter())) + 1;
    FFrame.CloseKino(); // its film may look like something else there
    ExportImages(images, fileName);
}

void TExportMenu::ExportToDICOMDIR()
{
    TPanelImage *const panel = FFrame.ImagesPanel().ActivePanel();
    if (!panel || !FFrame.IsLoaded())
        return;
    const std::vector<IIsobr> images = ImagesForDirectory(*panel);
    const QString folder = QFileDialog::getExistingDirectory(&FFrame, "Выбор папки DICOMDIR");
    // The dialog returns an empty string when it is cancelled.
    if (folder.isEmpty())
        return;
    FFrame.CloseKino();
    SaveImagesDICOMDIR(images, folder);
}

void TExportMenu::SaveCD(const std::function<QByteArray()> &protocolDocument)
{
    TPanelImage *const panel = FFrame.ImagesPanel().ActivePanel();
    if (!panel || !FFrame.IsLoaded())
        return;
    const std::vector<IIsobr> images = ImagesForDisc(*panel);
    // Asked for only once there is something to write, and before the cine window closes, so an
    // exception from it leaves that window open.
    const QByteArray document = protocolDocument(); // the host may ask something
    FFrame.CloseKino();
    SaveImagesToCD(images, FFrame.DataModule().LexemIMG(), document);
}

void TExportMenu::SendToDICOMServer()
{
    if (!FFrame.IsLoaded())
        return;
    // Closed before the images are taken from the panel, so that the film goes out with its usual
    // look.
    FFrame.CloseKino();
    if (TPanelImage *const panel = FFrame.ImagesPanel().ActivePanel())
        ExportImagesToDICOMServer(*panel, FFrame.DataModule());
}
