/*
 * Opens the viewer's windows and dialogs for the host and carries form messages between the two.
 * Windows and frames are registered through AddWindow(), so that those still open go with the
 * module, while dialogs run to their end inside the call that opens them. A message from the host
 * is broadcast to the forms with FromHost raised; one from a form goes on to the host only while
 * that flag is down.
 */
#include "viewer/module/images_module.h"

#include "viewer/exchange/query/query_retrieve_window.h"
#include "viewer/exchange/queues/email_queue_window.h"
#include "viewer/exchange/queues/send_dicom_server.h"
#include "viewer/exchange/queues/send_konsultant.h"
#include "viewer/fluoro/fluorograph_frame.h"
#include "viewer/frame/analysis_window.h"
#include "viewer/frame/embedded_viewer.h"
#include "viewer/module/local_images_setup.h"
#include "viewer/print/film/dicom_print_data.h"
#include "viewer/reference/atlas.h"
#include "viewer/tools/remote_video.h"

#include <QScopeGuard>

#include <stdexcept>
#include <utility>

namespace {

bool FromHost = false; // the broadcast under way; it does not go back

// Takes a temporary, which lives until exec() has returned, so the dialog needs no AddWindow().
int ShowDialog(QDialog &&dialog)
{
    dialog.setAttribute(Qt::WA_QuitOnClose, false); // the host may have no window of its own
    return dialog.exec();
}

} // namespace

// The cast picks the constructor that takes the data module; a bare *this would fit the copy
// constructor of TReferenceEditor just as well. That base is already built here, since it comes
// first in the class's list of bases.
TAnalisImagesModule::TAnalisImagesModule(std::shared_ptr<IImagesModuleOwner> owner,
                                         TChangeReferenceCountCallBackProc changeRefCount)
    : TdtmAnalisIMG(std::move(owner), changeRefCount),
      TReferenceEditor(static_cast<const TdtmAnalisIMG &>(*this))
{
}

TAnalisImagesModule::~TAnalisImagesModule()
{
    Tag = -1;
    // Not left to the base's destructor: the windows hold a reference to the whole module, and by
    // then this part of it would be gone.
    DeleteWindows();
}

QWidget *TAnalisImagesModule::Show(QWidget *window)
{
    AddWindow(window);
    // Closing thus destroys the window, which clears its pointer in the module's list.
    window->setAttribute(Qt::WA_DeleteOnClose);
    window->setAttribute(Qt::WA_QuitOnClose, false);
    window->show();
    return window;
}

QWidget *TAnalisImagesModule::ShowAnalisImagesForm(TAnalisIsobrMode mode,
                                                   const TImagesProtocolIDList &protocols, TProtocolType type,
                                                   int workstationID)
{
    // A nonzero answer means that an open form has taken the protocols. No window is made then, so
    // the caller must be ready for null.
    if (BroadcastToForms(WM_MODULE_NOTIFY, meShowProtocols, protocols))
        return nullptr;
    return Show(new TfrmAnalisIsobr(*this, mode, protocols, type, workstationID));
}

// Unlike the windows opened by Show(), the frame is neither shown here nor told to delete itself
// on closing; that is left to whoever embeds it.
QWidget *TAnalisImagesModule::CreateViewerFrame(int cardID, int protocolID)
{
    auto *frame = new TEmbeddedViewer(*this, {{-1, cardID, protocolID, ptDiagnost}});
    AddWindow(frame);
    return frame;
}

void TAnalisImagesModule::DeleteProtocolImages(int databaseID, const QString &imageDBVolumes,
                                               TProtocolType type, int cardID, int protocolID)
{
    // The qualified name reaches the const method of the base; without it this method would call
    // itself without end.
    TdtmAnalisIMG::DeleteProtocolImages(databaseID, imageDBVolumes, type, cardID, protocolID);
}

void TAnalisImagesModule::ShowAtlas(std::shared_ptr<IPatientCardClick> cardClick,
                                    std::shared_ptr<IAtlasImagesOwner> owner)
{
    auto *atlas = new TfrmAtlas(std::move(cardClick), *this, std::move(owner));
    // May keep this, because the atlas is deleted at the latest by the module's destructor. The
    // images get a new window at once, without the open forms being asked as in
    // ShowAnalisImagesForm().
    atlas->OnShowImages = [this](const TImagesProtocolIDList &protocols, TProtocolType type,
                                 int workstationID) {
        Show(new TfrmAnalisIsobr(*this, raSmotr, protocols, type, workstationID));
    };
    Show(atlas);
}

int TAnalisImagesModule::ShowRemoteVideo()
{
    return ShowDialog(TfrmRemoteVideo(*this));
}

void TAnalisImagesModule::SendImagesToConsultant()
{
    ExecuteSendKonsultant(*this, {}); // the host does not say which
}

void TAnalisImagesModule::CloseDataSets()
{
    ReferenceTables().CloseDataSets();
}

// The last argument is ignored. The parent may delete the frame before the module does; the weak
// pointer in the list allows for that.
IFrameFluorograph *TAnalisImagesModule::CreateFluorographFrame(QWidget *parent,
                                                               const TImagesProtocolIDList &protocols,
                                                               IFrameFluorographOwner &owner, bool)
{
    auto *frame = new TfrmAnalisImageFlu(parent, *this, protocols, owner);
    AddWindow(frame);
    return frame;
}

void TAnalisImagesModule::ShowDICOMPrint()
{
    TDICOMPrintData::Instance(*this, ConfigFileName()).ShowDICOMPrintForm();
}

void TAnalisImagesModule::ShowLocalDBImageSetup()
{
    ShowDialog(TfrmLocalDBImageSetup(ConfigFileName()));
}

void TAnalisImagesModule::ShowQueryRetrieve()
{
    ShowDialog(TfrmAnalisIsobrQueryRetrieve(*this));
}

// The leading colons here and in the two methods below choose the free function; the bare name
// would find the method itself.
void TAnalisImagesModule::SendEMail(const TSendEmailData &data, const TSendEmailMainData &account)
{
    ::SendEMail(*this, data, account);
}

bool TAnalisImagesModule::IsEMailQueueActive()
{
    return ::IsEMailQueueActive();
}

void TAnalisImagesModule::ShowEMailQueue()
{
    ::ShowEMailQueue();
}

bool TAnalisImagesModule::SendProtocolsToDICOMServer(const TProtocolListForSendDicom &protocols)
{
    return ExecuteSendDICOMServer(*this, protocols);
}

WId TAnalisImagesModule::GetApplicationHandle()
{
    return Host() ? Host()->GetApplicationHandle() : 0;
}

// The former value is put back rather than false, so a host message that arrives during another
// one does not end the outer one's protection. The guard does this even if a form throws.
std::intptr_t TAnalisImagesModule::ModuleMessage(const TFormMessage &message)
{
    const bool outer = std::exchange(FromHost, true);
    const auto restore = qScopeGuard([outer] { FromHost = outer; });
    return BroadcastToForms(message);
}

// Returns 0 if the message came from the host, if there is no host, or if the host does not
// implement IModuleMessages; the cast of a null pointer gives null too.
std::intptr_t TAnalisImagesModule::HandleFormMessage(const TFormMessage &message)
{
    IModuleMessages *host = FromHost ? nullptr : dynamic_cast<IModuleMessages *>(Host());
    return host ? host->ModuleMessage(message) : 0;
}
