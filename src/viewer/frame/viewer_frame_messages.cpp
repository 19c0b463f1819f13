/*
 * Answers the host's messages for the frame and brings its window forward on request. The
 * payload's type sorts the messages: lists of protocols or studies are compared with what is open
 * and answered at once, changes go on to the panels and the strip, and a single protocol leads to
 * a command. The answer is nonzero when the window was brought to the front and 0 on the other
 * paths.
 */
#include "viewer/frame/viewer_frame.h"

#include "foundation/window_commands.h"
#include "platform/window_hub.h"
#include "viewer/frame/series_strip/select_serii.h"
#include "viewer/panels/window_notices.h"
#include "viewer/saving/saving_actions.h"

#include <QShowEvent>

namespace {

// The host speaks of its own database. The same numbers in another one are another patient.
bool IsProtocol(const IProtocolItem &study, const TProtocolID &id)
{
    if (!study)
        return false;
    const TImagesProtocolData2 &data = study->ProtocolData();
    // A positive DatabaseID fails even when both numbers agree: card 5, study 7 in database 3 is
    // not the host's card 5, study 7.
    return data.DatabaseID <= 0 && data.NumberKartProt == id.CardID && data.NumberIsslProt == id.ProtocolID;
}

} // namespace

// Answers 0 unless the window shows already what is asked for.
std::intptr_t TframeAnalisIsobr::WMMessageForm(const TFormMessage &message)
{
    if (message.Msg != WM_MODULE_NOTIFY)
        return 0;
    if (const auto *protocols = message.LParam<TImagesProtocolIDList>())
        return message.WParam == meShowProtocols && ShowsProtocols(*protocols) ? BringToFront() : 0;
    if (const auto *studies = message.LParam<QStringList>()) {
        // QStringList compares in order, so the same UIDs in another order count as not shown.
        const bool isShown = !studies->isEmpty() && *studies == FSaveStudyUIDList;
        return message.WParam == meShowStudies && isShown ? BringToFront() : 0;
    }
    for (TPanelImage *panel : FPanelIsobr->ImagePanels())
        RepaintChanges(*panel, message);
    if (const auto *image = message.LParam<IIsobr>())
        frmSelectSerii->RepaintImage(*image);
    if (message.WParam == mePatientNames) {
        UpdateSeriesStrip();
        UpdateLeftOut();
    }
    const auto *protocol = message.LParam<TProtocolID>();
    if (!protocol)
        return 0;
    const IProtocolItem current = FIsobrList.ProtocolCurr();
    switch (message.WParam) {
    case meCloseProtocol:
        if (FReshim == raRedakt) {
            if (!IsProtocol(current, *protocol))
                break;
            // Put off until no command runs, so that unsaved work is not given up while a command
            // may still be using it.
            WhenNoCommandRuns(*window(), [this] { // the host has done with it, and relies on the window going
                FSavingActions->GiveUpUnsaved();
                // A refused close with the window still visible leaves it in use, so Keep follows.
                // One that is hidden by then is left alone.
                if (!window()->close() && window()->isVisible())
                    FSavingActions->Keep();
            });
            break;
        }
        // Outside raRedakt the window closes whatever protocol the message names.
        CloseWindow(*window());
        break;
    case meNextImage:
        if (const TImageView *view = FPanelIsobr->ActiveImage(); view && view->IsobrView())
            if (IsProtocol(view->IsobrView()->Protocol(), *protocol))
                FPanelIsobr->ActivePanel()->ScrollImages(FPanelIsobr->ActivePanel()->ScrollPos() + 1);
        break;
    case meEditProtocol:
        // With two studies open nothing starts, even if the current one is the study named.
        if (FReshim != raRedakt && FProtocolIsslDataList.size() == 1 && IsProtocol(current, *protocol))
            StartEditing();
        break;
    case meCloseSingleProtocol:
        if (FProtocolIsslDataList.size() == 1 && IsProtocol(current, *protocol))
            CloseWindow(*window());
        break;
    default:
        break;
    }
    return 0;
}

void TframeAnalisIsobr::showEvent(QShowEvent *event)
{
    // Spontaneous events come from the window system, such as a restore after minimizing, and
    // change nothing here.
    if (!event->spontaneous())
        FSavingActions->Keep(); // its window may have been hidden, to go after a save
    QWidget::showEvent(event);
}

std::intptr_t TframeAnalisIsobr::BringToFront()
{
    KeepWindow(*window());
    // Clears one bit of the state, so a window that was maximized before comes back maximized.
    window()->setWindowState(window()->windowState() & ~Qt::WindowMinimized);
    window()->show();
    window()->raise();
    window()->activateWindow();
    return reinterpret_cast<std::intptr_t>(this);
}

bool TframeAnalisIsobr::ShowsProtocols(const TImagesProtocolIDList &protocols) const
{
    return !protocols.empty() && protocols == FProtocolIsslDataList;
}
