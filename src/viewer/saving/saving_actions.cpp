/*
 * Collects the images to save or delete, asks the user and carries it out, one save at a time. A
 * save runs behind a progress window while the disturbing actions are disabled, and SaveDBFinished
 * picks up when it ends. QueryClose ties this to closing: it asks about unsaved images, starts a
 * save if needed, refuses the close for now and notes in FAfterSave what is to follow.
 * SaveDBFinished then closes the window again, which needs the progress pointer cleared first.
 * FAsked carries the images already asked about from the first close to the second.
 */
#include "viewer/saving/saving_actions.h"

#include "foundation/application.h"
#include "foundation/message_dialog.h"
#include "image_model/image/image_name.h"
#include "image_model/study/study_item.h"
#include "viewer/exchange/import_menu.h"
#include "viewer/frame/actions/series_phases.h"
#include "viewer/frame/viewer_frame.h"
#include "viewer/module/data_module.h"
#include "viewer/saving/save_progress.h"

#include <QScopeGuard>

#include <algorithm>

namespace {

// They change images or need the study's local database, which a save holds.
constexpr TViewerAction DisturbingActions[] = {
    actSave,     actImport,       actDelete,           actRefresh,        actFiltr,     actRotate90,
    actMirror,   actPrimaryImage, actSetImageFragment, actVvodVideo,      actVvodDICOM, actMPRSave,
    actIsmerOLD, actKino,         actCalcOptimWL,      actGammaCorrection};

bool IsUnsaved(const IIsobr &image)
{
    return !image->IsSavedBD() || image->Modified();
}

// Works on a copy of the list, so the images left out here stay in the window.
std::vector<IIsobr> UnsavedImages(const TIsobrList &list)
{
    std::vector<IIsobr> images = list.Images();
    LeavePhaseCopiesOut(images);
    std::erase_if(images, [](const IIsobr &image) { return !IsUnsaved(image); });
    return images;
}

QString SaveQuestion(const TIsobr &image)
{
    const QString subject = ImageName(image);
    // The Russian ending agrees with the noun: "а" for a series, "о" for a single image.
    const QString ending = image.IsKino() ? "а" : "о";
    const QString question = image.IsSavedBD()
                                 ? subject + " изменен" + ending + ". Сохранить в базе данных?"
                                 : subject + " не сохранен" + ending + " в базе данных. Сохранить?";
    return question + "\r\n\"Отказ\": не сохранять ни "
           + (image.IsKino() ? "эту серию, ни следующие изображения." : "это изображение, ни следующие.");
}

// A selection may hold several images, so its question gives no number; a single image of series 3
// with number 7 is shown as 3/7.
QString DeleteQuestion(const TIsobr &image, bool selected)
{
    if (selected)
        return "Удалить выделенные изображения из базы данных?";
    const TIsobrDataID id = image.DataID();
    return image.IsKino()
               ? QString("Удалить серию изображений (кино) № %1 из базы данных?").arg(id.NumberSerii)
               : QString("Удалить изображение № %1/%2 из базы данных?")
                     .arg(id.NumberSerii)
                     .arg(id.NumberIsobr);
}

QStringList PatientsOf(const std::vector<IIsobr> &images)
{
    QStringList names;
    for (const IIsobr &image : images)
        names += ShownPatientName(image->Protocol());
    names.removeDuplicates();
    return names;
}

} // namespace

TSavingActions::TSavingActions(TframeAnalisIsobr &frame, TViewerActions &actions,
                               const TdtmAnalisIMG &dataModule)
    : QObject(&frame), FFrame(frame), FActions(actions), FDataModule(dataModule)
{
    ConnectHandler(&actions[actSave], &QAction::triggered, this, &TSavingActions::Save);
    ConnectHandler(&actions[actDelete], &QAction::triggered, this, &TSavingActions::Delete);
    SetEditing(false);
}

void TSavingActions::SetEditing(bool value)
{
    // Without a host this stays false, and QueryClose then lets the window go without a question.
    FEditing = value && FDataModule.HasHost();
    for (const TViewerAction action : {actSave, actDelete, actAtlasImages})
        FActions.SetDisabled(action, drWindowMode, !FEditing);
}

// The panel may show images that the window's list lacks; they are dropped, and the rest keep the
// panel's order.
std::vector<IIsobr> TSavingActions::ActiveImages() const
{
    const std::vector<IIsobr> loaded = FFrame.Images().Images();
    std::vector<IIsobr> images = FFrame.ImagesPanel().GetListActiveImages()->Images();
    std::erase_if(images,
                  [&](const IIsobr &image) { return std::ranges::find(loaded, image) == loaded.end(); });
    return images;
}

void TSavingActions::Save()
{
    const TImageView *const view = FFrame.ImagesPanel().ActiveImage();
    if (!view)
        return;
    // A selected active image limits the save to the active images; otherwise everything unsaved
    // in the window is taken.
    std::vector<IIsobr> images = view->Selected() ? ActiveImages() : UnsavedImages(FFrame.Images());
    std::erase_if(images, [](const IIsobr &image) { return !IsUnsaved(image); });
    SaveImagesToDB(std::move(images));
}

bool TSavingActions::SaveImagesToDB(std::vector<IIsobr> images)
{
    if (images.empty() || !FDataModule.HasHost() || FfrmSaveDBProgress)
        return false;
    DisableActions(true);
    // Forgets the plan of an earlier save; QueryClose sets its own only after this method has
    // returned.
    FAfterSave = asStay;
    FfrmSaveDBProgress = new TfrmSaveDBProgress(
        std::move(images),
        {.Host = FDataModule.dtbIBKartProtocol()->DatabaseName, .DicomArchive = FDataModule.PacsDBName()},
        *FFrame.window());
    // The progress window has no parent and can outlive this object, hence the guarded pointer.
    FfrmSaveDBProgress->OnFinished = [self = QPointer(this)](bool allSaved) {
        if (self)
            self->SaveDBFinished(allSaved);
    };
    FfrmSaveDBProgress->show();
    return true;
}

void TSavingActions::DisableActions(bool value)
{
    // Done only when a save begins; its end brings neither of them back.
    if (value) {
        FActions[actIsmerOLD].setChecked(false);
        FFrame.CloseKino(); // its film may look like something else there
    }
    for (const TViewerAction action : DisturbingActions)
        FActions.SetDisabled(action, drSaving, value);
}

// A hidden window comes back when it still has something to lose.
void TSavingActions::SaveDBFinished(bool allSaved)
{
    // The progress window is deleted only later, so the pointer would still be set, and a close
    // from here would be taken for one during a save.
    FfrmSaveDBProgress = nullptr;
    DisableActions(false);
    FFrame.ImportMenu().ImagesSaved();
    // One image that failed is enough to call off the planned close.
    const TAfterSave next = allSaved ? FAfterSave : asStay;
    QWidget &window = *FFrame.window();
    // After asRelease a hidden window stays hidden and closes. After asCloseAgain it is shown,
    // since the close may ask, unless the unsaved images were given up.
    if (next != asRelease && !window.isVisible() && (next == asStay || !FUnsavedGivenUp))
        window.show(); // to stay, or to ask
    if (next != asStay)
        window.close();
}

void TSavingActions::GiveUpUnsaved()
{
    FUnsavedGivenUp = true;
}

// A running save goes on; only the close that was to follow it is dropped.
void TSavingActions::Keep()
{
    FUnsavedGivenUp = false;
    FAsked.clear();
    FAfterSave = asStay;
}

bool TSavingActions::QueryClose(bool closesWindow)
{
    if (FfrmSaveDBProgress) {
        if (closesWindow) {
            // The order of the enum counts: a further close during asRelease must not turn it back
            // into asCloseAgain, while asStay is raised.
            FAfterSave = std::max(FAfterSave, asCloseAgain);
            FFrame.window()->hide();
        }
        return false;
    }
    if (!FEditing || FUnsavedGivenUp)
        return true;
    // Taking FAsked empties it, so its answers hold for this one close only.
    std::vector<IIsobr> images, asked = std::exchange(FAsked, {});
    bool mayClose = true;
    // If C arrives while A and B are being asked about, the next round asks about C alone, and the
    // one after finds nothing and ends.
    while (mayClose) { // more can arrive while a question stands, or behind a save
        std::vector<IIsobr> unsaved = UnsavedImages(FFrame.Images());
        std::erase_if(unsaved,
                      [&](const IIsobr &image) { return std::ranges::find(asked, image) != asked.end(); });
        if (unsaved.empty())
            break;
        if (closesWindow)
            FFrame.window()->show(); // it was hidden for the save
        // Noted before the questions, so images that an Abort skips do not come up again in the
        // next round.
        asked.insert(asked.end(), unsaved.begin(), unsaved.end());
        mayClose = AskWhatToSave(unsaved, images);
    }
    // Also reached after Cancel: images answered with Yes before it are still saved, but the
    // window stays. With nothing to save, the answer alone decides.
    if (!SaveImagesToDB(std::move(images)))
        return mayClose;
    if (mayClose && closesWindow) {
        // Must follow SaveImagesToDB, which resets FAfterSave.
        FAfterSave = asRelease;
        FAsked = std::move(asked);
        FFrame.window()->hide();
    }
    return false;
}

// Returns false only when the user wants to keep the window open; images collects what to save.
// With A, B and C, a No for A and All at B add B and C, while Abort adds nothing more and lets the
// close go on.
bool TSavingActions::AskWhatToSave(const std::vector<IIsobr> &unsaved, std::vector<IIsobr> &images) const
{
    for (auto image = unsaved.begin(); image != unsaved.end(); ++image) {
        switch (
            ShowMessageDlg(SaveQuestion(**image), mtConfirmation, {mbYes, mbNo, mbCancel, mbAbort, mbAll})) {
        case mrYes:
            images.push_back(*image);
            break;
        case mrNo:
            break;
        case mrAbort:
            return true;
        case mrAll:
            images.insert(images.end(), image, unsaved.end()); // and none that was answered with No
            return true;
        default:
            return false;
        }
    }
    return true;
}

void TSavingActions::Delete()
{
    const std::vector<IIsobr> images = ActiveImages();
    if (images.empty())
        return;
    QString question = DeleteQuestion(*images.front(), FFrame.ImagesPanel().ActiveImage()->Selected());
    // The patients are named only when the window holds more than one, where a mix-up is possible.
    if (PatientsOf(FFrame.Images().Images()).size() > 1)
        question += "\r\nПациент: " + PatientsOf(images).join(", ");
    if (ShowMessageDlg(question, mtConfirmation, TMsgDlgButtons{mbYes, mbCancel}.WithDefault(mbCancel))
        != mrYes)
        return;
    FFrame.CloseKino(); // it may play one of them
    std::vector<IIsobr> deleted;
    QGuiApplication::setOverrideCursor(Qt::WaitCursor);
    const auto restore = qScopeGuard([] { QGuiApplication::restoreOverrideCursor(); });
    try {
        // Each image is noted as it is reported deleted, so a failure halfway leaves an exact
        // list.
        FDataModule.DeleteIsobrFromBD(images, [&](const IIsobr &image) { deleted.push_back(image); });
    } catch (...) {
        // What is already gone from the database must leave the window too, before the error goes
        // on to the caller.
        RemoveImages(deleted);
        throw;
    }
    RemoveImages(deleted);
}

void TSavingActions::RemoveImages(const std::vector<IIsobr> &images)
{
    FFrame.Images().DeleteImages(images);
    FFrame.ImageListChanged();
    TPanelImage *const panel = FFrame.ImagesPanel().ActivePanel();
    // Nothing to choose without a panel, or while the active view still has its image.
    if (!panel || (panel->ActiveImage() && panel->ActiveImage()->IsobrView()))
        return;
    // Otherwise the last view that still has an image becomes active.
    for (int i = panel->ImageViewCount() - 1; i >= 0; --i)
        if (panel->ImageView(i)->IsobrView()) {
            panel->SetActiveImage(panel->ImageView(i));
            return;
        }
}
