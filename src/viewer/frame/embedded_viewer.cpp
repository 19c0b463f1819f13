/*
 * Puts a viewer frame into a window of the host, sifts the broadcast messages for it, and lets the
 * frame refuse when that window is about to close.
 */
#include "viewer/frame/embedded_viewer.h"

#include "viewer/panels/window_notices.h"

#include <QEvent>
#include <QVBoxLayout>

TEmbeddedViewer::TEmbeddedViewer(const TdtmAnalisIMG &dataModule, const TImagesProtocolIDList &protocols,
                                 TAnalisIsobrMode mode, TProtocolType protocolType)
    : FFrame(new TframeAnalisIsobr(this, dataModule, mode, protocols, protocolType, 0))
{
    auto *layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(FFrame);
    setFocusProxy(FFrame);
}

std::intptr_t TEmbeddedViewer::HandleFormMessage(const TFormMessage &message)
{
    // A message that neither carries an image nor is mePatientNames gets 0 as its answer.
    return message.LParam<IIsobr>() || message.WParam == mePatientNames ? FFrame->WMMessageForm(message) : 0;
}

void TEmbeddedViewer::showEvent(QShowEvent *event)
{
    // Here and not in the constructor, for the widget may have come into another window since.
    // Installing the same filter again does not make it run twice.
    window()->installEventFilter(this);
    QWidget::showEvent(event);
}

// The host's window asks before it closes, as the viewer's own does.
bool TEmbeddedViewer::eventFilter(QObject *watched, QEvent *event)
{
    if (event->type() != QEvent::Close || watched != window() || FFrame->QueryClose(false))
        return false;
    event->ignore();
    return true;
}
