#pragma once

#include "image_model/image/isobr.h"
#include "viewer/frame/actions/actions.h"

#include <QPointer>

#include <vector>

class TframeAnalisIsobr;
class TfrmSaveDBProgress;
class TdtmAnalisIMG;

// Saves the window's images to the host's databases and deletes them there, and sees to it that no
// change is lost when the window closes.
class TSavingActions : public QObject {
public:
    TSavingActions(TframeAnalisIsobr &frame, TViewerActions &actions, const TdtmAnalisIMG &dataModule);

    void SetEditing(bool value); // whether the user may change what is stored; never without a host

    // False when the images must stay: the user wants it, or they are being saved. A window that
    // closes then hides, and goes when all is saved.
    bool QueryClose(bool closesWindow);
    bool SaveImagesToDB(std::vector<IIsobr> images); // false for none
    void GiveUpUnsaved();                            // a close asks nothing about it
    void Keep(); // the window is needed again, whatever it was to do after a save

private:
    enum TAfterSave : std::uint8_t { asStay, asCloseAgain, asRelease };

    void Save();
    void Delete();
    void RemoveImages(const std::vector<IIsobr> &images);
    bool AskWhatToSave(const std::vector<IIsobr> &unsaved, std::vector<IIsobr> &images) const;
    std::vector<IIsobr> ActiveImages() const; // that the window's list has
    void SaveDBFinished(bool allSaved);
    void DisableActions(bool value);

    TframeAnalisIsobr &FFrame;
    TViewerActions &FActions;
    const TdtmAnalisIMG &FDataModule;
    bool FEditing = false, FUnsavedGivenUp = false;
    QPointer<TfrmSaveDBProgress> FfrmSaveDBProgress; // null: nothing is being saved
    TAfterSave FAfterSave = asStay;
    std::vector<IIsobr> FAsked; // about these, by the close that waits for the save
};
