/*
 * Shows the two capture commands while a study is edited and runs the window of the library behind
 * the chosen one. Libraries are loaded when editing is switched on, and a command stays hidden if
 * its library exports no window. Captured pictures reach the viewer through a parent object that
 * lives as long as the window call.
 */
#include "viewer/capture/capture_actions.h"

#include "foundation/application.h"
#include "viewer/capture/capture_libraries.h"
#include "viewer/frame/video_capture.h"
#include "viewer/frame/viewer_frame.h"

#include <QScopeGuard>

TCaptureActions::TCaptureActions(TframeAnalisIsobr &frame, const TViewerActions &actions, QWidget &buttons)
    : QObject(&frame), FFrame(frame), FActions(actions)
{
    SetEditing(false);
    ConnectHandler(&actions[actVvodVideo], &QAction::triggered, this, [this, &buttons] {
        buttons.setEnabled(false);
        // Gives the buttons back even if Capture raises.
        const auto enable = qScopeGuard([&buttons] { buttons.setEnabled(true); });
        Capture(CaptureLibraries().Video, FFrame.window());
    });
    ConnectHandler(&actions[actVvodDICOM], &QAction::triggered, this,
                   [this] { Capture(CaptureLibraries().Dicom, nullptr); });
}

void TCaptureActions::SetEditing(bool value)
{
    if (value)
        CaptureLibraries().LoadVideoCaptureLibraries();
    FActions[actVvodVideo].setVisible(value && CaptureLibraries().Video.CreateVideoCaptureWindow);
    FActions[actVvodDICOM].setVisible(value && CaptureLibraries().Dicom.CreateVideoCaptureWindow);
}

void TCaptureActions::Capture(const TCaptureLibrary &library, QWidget *owner)
{
    // Checked before a series is added, so a missing library leaves the study unchanged.
    if (!library.CreateVideoCaptureWindow)
        return;
    const TCaptureLibraries &libraries = CaptureLibraries();
    if (library.SetParamIsobr)
        library.SetParamIsobr(libraries.TipPalette, libraries.Jark, libraries.Kontr, libraries.UrovenjThern);
    FFrame.Images().AddNewSeries();
    TVideoCaptureParent parent(
        FFrame, FFrame.DataModule(),
        {static_cast<TPaletteType>(libraries.TipPalette), static_cast<std::int8_t>(libraries.Jark),
         static_cast<std::int8_t>(libraries.Kontr), static_cast<std::uint8_t>(libraries.UrovenjThern), 0});
    // The parent is on the stack, which suffices because this call returns only once the window
    // has closed.
    library.CreateVideoCaptureWindow(owner, &parent);
    FFrame.ImageListChanged();
}
