/*
 * Puts one viewer frame into a top-level window, places the window from the saved settings and
 * registers the frame for outside messages. Form messages go straight to the frame, which also
 * decides whether the window may close.
 */
#include "viewer/frame/analysis_window.h"

#include "foundation/application.h"
#include "foundation/window_placement.h"
#include "viewer/exchange/outside_messages.h"
#include "viewer/frame/frame_settings.h"

#include <QCloseEvent>
#include <QGuiApplication>
#include <QScreen>
#include <QVBoxLayout>

TfrmAnalisIsobr::TfrmAnalisIsobr(const TdtmAnalisIMG &dataModule, TAnalisIsobrMode mode,
                                 const TImagesProtocolIDList &protocols, TProtocolType protocolType,
                                 int workstationID)
    : FframeAnalisIsobr(
        new TframeAnalisIsobr(this, dataModule, mode, protocols, protocolType, workstationID)),
      FOutsideMessages(TOutsideMessages::Instance())
{
    // Qt deletes the window after an accepted close, so it must be created with new and not
    // deleted by its owner afterwards.
    setAttribute(Qt::WA_DeleteOnClose);
    setWindowTitle(ApplicationTitle());
    auto *layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(FframeAnalisIsobr);
    setFocusProxy(FframeAnalisIsobr);
    PlaceWindow();
    FOutsideMessages->AddFrame(*FframeAnalisIsobr);
}

// Where it was when the settings were saved, unless that monitor has gone.
void TfrmAnalisIsobr::PlaceWindow()
{
    const TFrameSettings &settings = FrameSettings();
    QRect place(settings.WindowPosX, settings.WindowPosY, settings.Width, settings.Height);
    // Only the position is given up: moveCenter keeps the saved size.
    if (!IsRectOnDesktop(place))
        place.moveCenter(QGuiApplication::primaryScreen()->availableGeometry().center());
    resize(place.size());
    move(place.topLeft());
}

std::intptr_t TfrmAnalisIsobr::HandleFormMessage(const TFormMessage &message)
{
    return FframeAnalisIsobr->WMMessageForm(message);
}

void TfrmAnalisIsobr::closeEvent(QCloseEvent *event)
{
    // When the frame refuses, the event is ignored, the window stays open and Tag keeps its value.
    event->setAccepted(FframeAnalisIsobr->QueryClose());
    if (event->isAccepted())
        Tag = -1; // it is deleted soon: a host that asks for its study needs another window
}
