/*
 * Opens the structured report of the active image in a window that belongs to the frame.
 * ActiveImageChanged() keeps the image only if it is a report, and that one field decides both
 * whether the action is enabled and what Show() opens.
 */
#include "viewer/frame/actions/report_action.h"

#include "dicom/dataset.h"
#include "foundation/application.h"
#include "viewer/frame/viewer_frame.h"
#include "viewer/reports/structured_report_window.h"

TReportAction::TReportAction(TframeAnalisIsobr &frame, TViewerActions &actions, QString configFileName)
    : QObject(&frame), FFrame(frame), FActions(actions), FConfigFileName(std::move(configFileName))
{
    ConnectHandler(&actions[actStructurReportView], &QAction::triggered, this, &TReportAction::Show);
    // Starts with the action disabled, until a report becomes active.
    ActiveImageChanged(nullptr);
}

void TReportAction::ActiveImageChanged(const IIsobr &image)
{
    FImage = image && image->DicomHeaderData().Modality == "SR" && image->DicomDataset() ? image : nullptr;
    FActions.SetDisabled(actStructurReportView, drNoImage, !FImage);
}

void TReportAction::Show()
{
    TfrmStructReportView *window = nullptr;
    // Open windows are found among the frame's children, so no list of them has to be kept, and a
    // closed one cannot be left behind in it.
    for (QObject *child : FFrame.children())
        if (auto *open = dynamic_cast<TfrmStructReportView *>(child); open && open->IsReportOf(FImage))
            window = open;
    if (!window)
        window = new TfrmStructReportView(&FFrame, FImage, FConfigFileName);
    // Only the minimized bit is cleared, so a maximized window comes back maximized.
    window->setWindowState(window->windowState() & ~Qt::WindowMinimized);
    window->show();
    window->raise();
    window->activateWindow();
}
