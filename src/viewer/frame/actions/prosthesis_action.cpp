/*
 * Lets the user pick a prosthesis template from a catalogue and lays it over the active image.
 * Choose() runs when the button drops down, checks the image, waits for the choice, checks the
 * template and then stores the overlay in the measurement lists of the image. The checkable action
 * shows or hides the overlays, and a successful choice switches it on.
 */
#include "viewer/frame/actions/prosthesis_action.h"

#include "foundation/application.h"
#include "foundation/controls/arrow_button.h"
#include "foundation/message_dialog.h"
#include "measure/regions/ismer_lists.h"
#include "viewer/module/reference_tables.h"
#include "viewer/panels/viewing_area.h"
#include "viewer/reference/select_from_tree.h"

#include <QPointer>

namespace {

constexpr int CatalogueLines = 30;

} // namespace

TProsthesisAction::TProsthesisAction(TkivArrowButton &button, QAction &action, TfrmPanelImageAll &panels,
                                     TReferenceTables &tables)
    : QObject(&panels), FButton(button), FAction(action), FPanels(panels), FTables(tables)
{
    if (!tables.HasHost())
        FAction.setVisible(false);
    FButton.OnDrop = [this] { Choose(); };
    ConnectHandler(&FAction, &QAction::toggled, this, [this](bool on) {
        FPanels.ShowBitmapOverlay(on);
        if (on && OnShow)
            OnShow();
    });
}

void TProsthesisAction::Choose()
{
    // The view can be destroyed while the catalogue is open, and the QPointer then turns null.
    const QPointer<TImageView> view(FPanels.ActiveImage());
    const IIsobr image = view ? view->IsobrView() : nullptr;
    if (!image || image->Empty() || image->DicomImageDataType() != ditImage)
        return;
    if (!image->Calibrated()) {
        ShowMessageDlg("Снимок не откалиброван, и размер протеза на нём неизвестен.\r\n"
                       "Сначала откалибруйте снимок.",
                       mtInformation, {mbOK});
        return;
    }
    // The rectangle is in screen coordinates and covers the button's height from its top left
    // corner, six heights wide: a button 24 high gives 144 by 24.
    const QRect below(FButton.mapToGlobal(QPoint()), QSize(6 * FButton.height(), FButton.height()));
    const std::optional<TTreeChoice> choice =
        SelectFromTree(&FButton, below, CatalogueLines, {&FTables.OpenProtezKatalog()});
    // The view may have gone or may show another image by now; the template must land only on the
    // image that was checked above.
    if (!choice || !view || view->IsobrView() != image)
        return;
    const IIsobr prosthesis = FTables.GetProtezImage(choice->ID);
    if (!prosthesis || prosthesis->Empty())
        return;
    if (!prosthesis->Calibrated()) {
        ShowMessageDlg(QString("Шаблон \"%1\" не откалиброван, и его размер неизвестен.\r\n"
                               "Сначала откалибруйте его в каталоге протезов.")
                           .arg(choice->Texts.join(", ")),
                       mtInformation, {mbOK});
        return;
    }
    // If the action was off, this emits toggled, whose handler already calls OnShow. The call
    // below serves the case where it was on, so OnShow can run twice and has to bear that.
    FAction.setChecked(true);
    if (OnShow)
        OnShow();
    // The assignment destroys the template that lay on the image before, so an image has one at
    // most. The new one is centred in the view: 800 by 600 gives the point (400, 300).
    image->IsmerLists().BitmapOverlay = std::make_unique<TkivBitmapOverlay>(
        *image, *prosthesis, QRectF(view->rect()).center(), view->OverlayFrame());
    view->OverlaysEdited();
}
