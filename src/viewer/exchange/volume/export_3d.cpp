/*
 * Fills a menu with 3D programs and exports the images of the active view to the checked one. The
 * constructor adds the programs in a fixed order and checks one that is installed; a click on an
 * item saves its place in the menu as the new default and starts the export at once. The images
 * then go by shared memory, by exchange files with a DICOM receiver waiting for results, or by
 * files and a job. In all three ways the program is started after its data has been written.
 */
#include "viewer/exchange/volume/export_3d.h"

#include "foundation/application.h"
#include "foundation/message_dialog.h"
#include "foundation/run_program.h"
#include "foundation/wait_cursor.h"
#include "foundation/work_progress.h"
#include "platform/files/paths.h"
#include "viewer/exchange/volume/exchange_files.h"
#include "viewer/exchange/volume/result_receiver.h"
#include "viewer/exchange/volume/shared_volume.h"
#include "viewer/exchange/volume/volume_block.h"
#include "viewer/frame/frame_settings.h"
#include "viewer/frame/viewer_frame.h"

#include <QActionGroup>
#include <QFileInfo>

TExport3D::TExport3D(TframeAnalisIsobr &frame, TViewerActions &actions) : QObject(&frame), FFrame(frame)
{
    new QActionGroup(&ppm3DObrab);
    const TFrameSettings &settings = FrameSettings();
    // The order of these calls fixes the numbers that Proc3DDefault stores: 0, 1 and 2. In another
    // order a saved choice would start another program.
    AddProgram(mnuVelmarin3D, "Велмарин 3D", FindProgramBeside("Velmarin3D/Velmarin3D"));
    AddProgram(mnuMyrian, "Myrian", LocalPath(settings.MyrianPilotFileName));
    AddProgram(mnuTomTec3D, "TomTec 3D", LocalPath(settings.TomTec3DFileName));
    CheckDefault();

    QAction &action = actions[act3DObrab];
    action.setMenu(&ppm3DObrab);
    // CheckDefault has to come first: with no program installed nothing is checked, and that
    // disables the action.
    actions.SetDisabled(act3DObrab, drWindowMode, !ppm3DObrab.findChild<QActionGroup *>()->checkedAction());
    const TAnalisIsobrMode mode = frame.Mode();
    action.setVisible(mode != raImageViewer && mode != raWEBImageViewer && mode != raAtlas);
    ConnectHandler(&action, &QAction::triggered, this, &TExport3D::act3DObrabExecute);
}

TExport3D::~TExport3D()
{
    // The receiver is shared and can outlive this window, but it keeps plain pointers to windows.
    if (FDicomServer)
        FDicomServer->RemoveFrame(FFrame);
}

// Without its program an item would copy gigabytes for nobody.
void TExport3D::AddProgram(QAction *&item, const QString &caption, const QString &program)
{
    item = ppm3DObrab.findChild<QActionGroup *>()->addAction(caption);
    ppm3DObrab.addAction(item);
    item->setCheckable(true);
    item->setData(program);
    item->setEnabled(QFileInfo(program).isFile());
    const auto index = static_cast<std::uint8_t>(ppm3DObrab.actions().size() - 1);
    ConnectHandler(item, &QAction::triggered, this, [this, index] {
        FrameSettings().Proc3DDefault = index;
        act3DObrabExecute();
    });
}

void TExport3D::CheckDefault()
{
    // The preferred item is put in front of the full list. With 2 saved, items 2, 0, 1, 2 are
    // tried and the first enabled one is checked. setChecked does not emit triggered, so no export
    // starts here and the setting stays as it was.
    QList<QAction *> items = ppm3DObrab.actions();
    if (const int preferred = FrameSettings().Proc3DDefault; preferred < items.size())
        items.prepend(items[preferred]);
    for (QAction *const item : items)
        if (item->isEnabled())
            return item->setChecked(true);
}

void TExport3D::act3DObrabExecute()
{
    if (!FFrame.IsLoaded())
        return;
    TIsobrItemList list;
    if (TPanelImage *const panel = FFrame.ImagesPanel().ActivePanel())
        panel->GetActiveImageList(list);
    const std::vector<IIsobr> images = list.Images();
    // A single still image is enough for TomTec 3D alone; the other programs need two images or
    // one that IsKino.
    if (images.empty() || (!mnuTomTec3D->isChecked() && images.size() == 1 && !images.front()->IsKino()))
        return;
    const TWaitCursor wait;
    if (mnuVelmarin3D->isChecked())
        ShowInVelmarin(images);
    else if (mnuMyrian->isChecked())
        ShowInMyrian(images);
    else if (mnuTomTec3D->isChecked())
        ShowInTomTec(images);
}

void TExport3D::ShowInVelmarin(const std::vector<IIsobr> &images)
{
    const IIsobr active = FFrame.ImagesPanel().ActiveImage()->IsobrView();
    if (active->BitCount() != 8 && !active->IsGrey16())
        return;
    const std::vector<IIsobr> slices = SlicesOfOneVolume(images, active);
    // Built before the question below, since it raises when the slices make no volume.
    const TVolumeBlock block(slices);
    const std::size_t leftOut = WithoutCopies(images).size() - slices.size();
    if (leftOut > 0
        && ShowMessageDlg(QString("Объём строится по одной серии и одной её фазе.\r\n"
                                  "Серия № %1: в объём войдёт изображений: %2, не войдёт: %3.")
                              .arg(active->DataID().NumberSerii)
                              .arg(slices.size())
                              .arg(leftOut),
                          mtInformation, {mbOK, mbCancel})
               != mrOk)
        return;
    const TWaitProgress turn("3D обработка", "Программа занята другим исследованием.");
    const TSharedVolume volume(block.Size());
    block.WriteHeader(volume.Data());
    {
        TWorkProgress progress("3D обработка", static_cast<int>(block.Images().size()));
        for (std::size_t i = 0; i < block.Images().size(); ++i) {
            progress.StepOrCancel(block.Images()[i]->GetProtocolPatientName());
            block.WriteImage(i, volume.Data());
        }
    }
    FFrame.Images().AddNewSeries();
    const qint64 process = RunProgram(mnuVelmarin3D->data().toString(), {});
    const TWaitProgress reading("3D обработка", "Программа читает изображения.");
    // The name of the block goes with the volume at the end of this method. Without the wait the
    // program could come too late to find it.
    volume.WaitUntilTaken(process);
}

void TExport3D::ShowInMyrian(const std::vector<IIsobr> &images)
{
    StartLocalDicomServer(); // first: without it the results would be lost
    const std::vector<TExchangeFile> files = WriteExchangeFiles(images);
    // The program is given the whole exchange folder to import, but just the study of the first
    // file to open.
    RunProgram(mnuMyrian->data().toString(),
               {"-login=admin", "-import=" + ExchangeFolder(), "-loadoptions=Minimize,CloseCurrent",
                "-autoload=," + files.front().StudyUID + ",,,"});
}

void TExport3D::ShowInTomTec(std::vector<IIsobr> images)
{
    SortForTomTec(images);
    const std::vector<TExchangeFile> files = WriteExchangeFiles(images);
    FFrame.Images().AddNewSeries();
    const QString job = WriteTomTecJob(files, FrameSettings().TomTecWindowMonitorNumber);
    RunProgram(mnuTomTec3D->data().toString(), {"--language", "RUS", "/File", job});
}

void TExport3D::StartLocalDicomServer()
{
    if (!FDicomServer)
        FDicomServer = TResultReceiver::Instance(FrameSettings().DicomServerLocalPort);
    // Repeated at each export: it moves this window to the end of the receiver's list, which is
    // searched from the end.
    FDicomServer->AddFrame(FFrame);
}
