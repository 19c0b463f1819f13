/*
 * Lets the user pick files or a folder and runs one TImageImport over them. ImportFiles and
 * ImportFolder are built alike: refuse while studies are still loading, feed the files one at a
 * time, leave the loop on a stop and call Finish in either case. ImportFolder also hands imported
 * files to FFilesToDelete when the folder is to be emptied; they are deleted later, through
 * ImagesSaved. The default folder and the wish to empty it live in FrameSettings and are saved at
 * once when changed here.
 */
#include "viewer/exchange/import_menu.h"

#include "foundation/application.h"
#include "foundation/message_dialog.h"
#include "foundation/settings_file.h"
#include "platform/files/native_files.h"
#include "platform/files/paths.h"
#include "platform/system_error.h"
#include "viewer/exchange/image_import.h"
#include "viewer/frame/frame_settings.h"
#include "viewer/frame/viewer_frame.h"

#include <QFileDialog>
#include <QFileInfo>

namespace {

// Qt takes blanks for the separators. Files straight from a device have no extension.
const QStringList OpenFilters = {
    "Все файлы изображений (*.bmp *.jpg *.jpeg *.tif *.tiff *.img *.g?? *.dcm *.stl *.avi DICOMDIR)",
    "Файлы изображений (*.bmp)",
    "Файлы изображений (*.jpg *.jpeg)",
    "Файлы МРТ (Россия) или ГАММА камера (*.img)",
    "Гамма камера (*.g?\?)",
    "Файлы изображений DICOM (*.dcm)",
    "Файлы изображений (*.tif *.tiff)",
    "Файлы пульмоскана (*.stl)",
    "Файлы кино (*.avi)",
    "Файлы изображений DICOMDIR (DICOMDIR)",
    "Все файлы (*)"};

struct TOpenDialogMemory {
    QString Folder, Filter;
};

// Of all windows.
TOpenDialogMemory &LastOpened()
{
    // Lasts as long as the program and is not saved: the first dialog after a start has neither
    // folder nor filter to begin with.
    static TOpenDialogMemory memory;
    return memory;
}

} // namespace

// The two folder actions are created from mnuImportFromFolder, so it has to stay declared ahead of
// them in the class: members are initialized in that order. The submenu is not added to this menu;
// FolderMenu hands it out.
TImportMenu::TImportMenu(TframeAnalisIsobr &frame)
    : QMenu(&frame),
      FFrame(frame),
      mnuImportFromFolder(new QMenu("Импорт изображений из папки", this)),
      mnuImportFolderDef(mnuImportFromFolder->addAction("Папка импорта")),
      mnuImportFolderDelete(mnuImportFromFolder->addAction("Очищать папку после импорта"))
{
    ConnectHandler(addAction("Импорт файлов"), &QAction::triggered, this, &TImportMenu::mnuImportFilesClick);
    ConnectHandler(addAction("Импорт папки"), &QAction::triggered, this, &TImportMenu::mnuImportFolderClick);
    mnuImportFolderDelete->setCheckable(true);
    ConnectHandler(mnuImportFolderDef, &QAction::triggered, this, &TImportMenu::mnuImportFolderDefClick);
    ConnectHandler(mnuImportFolderDelete, &QAction::triggered, this, [this](bool checked) {
        FrameSettings().DeleteFolderAfterImport = checked;
        FrameSettings().SaveImportFolder(FFrame.DataModule().ConfigFileName());
    });
    // The settings are read anew at each opening, as they can change in between. Setting the check
    // mark from code does not emit triggered, so nothing is saved by it.
    ConnectHandler(mnuImportFromFolder, &QMenu::aboutToShow, this, [this] {
        const QString folder = FrameSettings().ImportFolderDefault;
        // Qt takes a single & in a menu text for the mark of a shortcut key: a folder "A&B" has to
        // be given as "A&&B". Only a copy is changed.
        mnuImportFolderDef->setText("Папка импорта: "
                                    + (folder.isEmpty() ? "не задана" : QString(folder).replace('&', "&&")));
        mnuImportFolderDelete->setChecked(FrameSettings().DeleteFolderAfterImport);
    });
}

bool TImportMenu::KnowsPatients() const
{
    // TImageImport looks at the open studies when it is made, to decide whether the user is asked
    // whose the files are. With studies still on their way it would decide too early.
    if (!FFrame.AwaitsStudies())
        return true;
    ShowMessageDlg("Загрузка исследований не завершена. Подождите.", mtInformation, {mbOK});
    return false;
}

void TImportMenu::ImportFiles(const QStringList &files)
{
    if (!KnowsPatients())
        return;
    FFrame.Images().AddNewSeries();
    TImageImport import(FFrame, static_cast<int>(files.size()), isUser);
    for (const QString &file : files) {
        if (QFileInfo(file).fileName().toUpper() != "DICOMDIR")
            import.ImportChosenFile(file);
        else if (!import.ImportDICOMDIR(file, file == files.back()))
            break;
        if (import.Stopped())
            break;
    }
    import.Finish();
}

void TImportMenu::ImportFolder(const QString &folder)
{
    if (!KnowsPatients())
        return;
    const std::filesystem::path top(QFile::encodeName(QDir(folder).absolutePath()).toStdString());
    const TFilesBelow found = ListFilesBelow(top);
    TImageImport import(FFrame, static_cast<int>(found.Files.size()), isUser);
    for (const TFilesBelow::TUnreadable &unreadable : found.Unreadable) {
        // A folder that can't be read has no image to offer, so a reader that only raises its
        // error is passed in. That puts the failure among the texts that Finish shows.
        const auto fail = [&unreadable](TIsobr &) { RaiseLastOSErrorMsg({}, unreadable.Error.value()); };
        import.TryImport(QString("Не удалось прочитать папку \"%1\".").arg(NameForPeople(unreadable.Folder)),
                         fail);
    }
    std::vector<TFilesToDelete::TFile> imported;
    for (const std::filesystem::path &name : found.Files) {
        // Made before the import, so that the size and time to compare with later are not those of
        // a file written while the image was being read.
        TFilesToDelete::TFile file(name, top);
        if (const IIsobr image = import.ImportImageFile(name)) {
            file.Image = image;
            // Has to be asked right here, since the next file overwrites it.
            file.HasMorePages = import.LeftPages();
            imported.push_back(std::move(file));
        }
        if (import.Stopped())
            break;
    }
    const TFrameSettings &settings = FrameSettings();
    // The folder is emptied only if it is the default one, compared as text: another spelling of
    // the same path does not count. Files that gave no image are not in the list and stay.
    if (FFrame.Mode() == raRedakt && settings.DeleteFolderAfterImport
        && folder == settings.ImportFolderDefault)
        FFilesToDelete.Add(std::move(imported));
    import.Finish();
}

void TImportMenu::mnuImportFilesClick()
{
    TOpenDialogMemory &last = LastOpened();
    QFileDialog dialog(&FFrame, "Импорт файлов", last.Folder);
    dialog.setFileMode(QFileDialog::ExistingFiles);
    dialog.setNameFilters(OpenFilters);
    if (!last.Filter.isEmpty())
        dialog.selectNameFilter(last.Filter);
    if (dialog.exec() != QDialog::Accepted)
        return;
    // Kept only when the user accepts; after a cancelled dialog the next one begins where this one
    // did.
    last = {dialog.directory().absolutePath(), dialog.selectedNameFilter()};
    ImportFiles(dialog.selectedFiles());
}

QString TImportMenu::ChooseFolder(const QString &start)
{
    return QFileDialog::getExistingDirectory(&FFrame, "Выбор папки импорта изображений", start,
                                             QFileDialog::ShowDirsOnly | QFileDialog::ReadOnly);
}

void TImportMenu::mnuImportFolderClick()
{
    const QString start = FrameSettings().ImportFolderDefault;
    // The choice does not become the default folder. But if the user picks the default one here,
    // emptying applies to it as well.
    if (const QString folder = ChooseFolder(start.isEmpty() ? ProgramFolder() : start); !folder.isEmpty())
        ImportFolder(folder);
}

void TImportMenu::mnuImportFolderDefClick()
{
    const QString folder = ChooseFolder(FrameSettings().ImportFolderDefault);
    // Cancelling keeps the folder that was set; this command cannot clear it.
    if (folder.isEmpty())
        return;
    FrameSettings().ImportFolderDefault = folder;
    FrameSettings().SaveImportFolder(FFrame.DataModule().ConfigFileName());
}
