#pragma once

#include "viewer/exchange/files_to_delete.h"

#include <QMenu>

class TframeAnalisIsobr;

// Brings the user's own files into a viewer window.
class TImportMenu : public QMenu {
public:
    explicit TImportMenu(TframeAnalisIsobr &frame);

    void ImportFiles(const QStringList &files); // DICOMDIRs stand for the images that they list
    void ImportFolder(const QString &folder);   // and those below it
    QMenu *FolderMenu() { return mnuImportFromFolder; }
    void ImagesSaved() { FFilesToDelete.DeleteSaved(); } // some of the window's

private:
    bool KnowsPatients() const; // else tells the user to wait
    void mnuImportFilesClick();
    void mnuImportFolderClick();
    void mnuImportFolderDefClick();
    QString ChooseFolder(const QString &start); // empty: none

    TframeAnalisIsobr &FFrame;
    TFilesToDelete FFilesToDelete;
    QMenu *const mnuImportFromFolder;
    QAction *const mnuImportFolderDef;
    QAction *const mnuImportFolderDelete;
};
