/*
 * Writes a panel's images to files in one of two ways, and says which images are meant.
 * TImagesToExport gathers the items first; ExportImages then passes them one by one to
 * TImageWriter, inside TryExport, which repeats a failed write as long as the user says yes.
 * SaveImagesDICOMDIR numbers its files in a folder of its own, asks nothing about a failed one and
 * writes the directory last. Both work inside WriteFiles, which removes the files noted so far
 * once an exception passes through it, so a name has to be noted before its file is written.
 */
#include "viewer/exchange/image_export.h"

#include "dicom/dicomdir_records.h"
#include "foundation/message_dialog.h"
#include "foundation/save_dialog.h"
#include "foundation/wait_cursor.h"
#include "foundation/work_progress.h"
#include "platform/errors.h"
#include "platform/files/folders.h"
#include "platform/text/code_page.h"
#include "platform/text/exception_text.h"
#include "viewer/exchange/images_without_data.h"
#include "viewer/exchange/nameless_export.h"
#include "viewer/frame/actions/series_phases.h"
#include "viewer/panels/output/picture_file.h"
#include "viewer/panels/panel_image.h"

#include <QDateTime>
#include <QDir>
#include <QFileInfo>
#include <QScopeGuard>

#include <algorithm>

namespace {

const QString ExportTitle = "Экспорт изображений";

bool HasSelection(const TPanelImage &panel)
{
    return panel.ActiveImage() && panel.ActiveImage()->Selected();
}

// Yes: written, or the user does without it.
int TryExport(const QString &fileName, TMsgDlgButtons buttons, const std::function<void()> &write)
{
    // Ends with mrYes after a write without errors, or with the first answer other than Yes. The
    // wait cursor lives inside the try block, so it is gone before the question appears.
    for (;;) {
        try {
            const TWaitCursor wait;
            write();
            return mrYes;
        } catch (const ECancelled &) {
            // Cancelling is no failure to ask about. It has to reach WriteFiles as an exception,
            // or the files written so far would stay.
            throw;
        } catch (const std::exception &) {
            const int answer =
                ShowMessageDlg(QString("Ошибка экспорта изображения в файл \"%1\".\r\n%2\r\nПовторить?")
                                   .arg(fileName, CurrentExceptionText()),
                               mtConfirmation, buttons);
            if (answer != mrYes)
                return answer;
        }
    }
}

// Names of the form x01.jpg, x02.jpg, ... that no file has.
class TNumberedNames {
public:
    // The count sets the least number of digits, so that names sort in the order of writing: 99
    // images begin with x01, 100 with x001.
    TNumberedNames(const QString &fileName, int count)
        : FFile(fileName),
          FDigits(count < 100    ? 2
                  : count < 1000 ? 3
                                 : 4)
    {
    }

    QString Next()
    {
        QString name;
        // Numbers that are taken are passed over, and FNumber keeps counting between calls. With
        // x01.jpg on the disk the first name is x02.jpg. The width is only a minimum: the last of
        // 99 images is then x100.jpg.
        do {
            name = FFile.path() + '/' + FFile.completeBaseName()
                   + QString("%1").arg(++FNumber, FDigits, 10, QChar('0')) + '.' + FFile.suffix();
        } while (QFileInfo::exists(name));
        return name;
    }

private:
    const QFileInfo FFile;
    const int FDigits;
    int FNumber = 0;
};

// What was written goes again when the user stops the work, or the disk fails.
void WriteFiles(const std::function<void(QStringList &written)> &write)
{
    QStringList written;
    try {
        // The callback adds each name ahead of the write, so a half-written file is removed too. A
        // name whose file never came into being does no harm: QFile::remove just returns false.
        write(written);
    } catch (...) {
        for (const QString &name : written)
            QFile::remove(name);
        throw;
    }
}

// A view of its panel shows the image for a moment, in which nothing is painted.
QImage PictureOf(const TImagesToExport::TItem &item)
{
    TPanelImage &panel = *item.Panel;
    int index = 0;
    // The view is set by position, so the item is looked up in the list of its own panel.
    while (index < panel.IsobrListPanel().Count() && panel.IsobrListPanel().Items(index) != item.Item)
        ++index;
    TImageView &view = panel.ActiveImage() ? *panel.ActiveImage() : *panel.ImageView(0);
    const int shown = view.IsobrIndex();
    // Keeps the image shown so far in use while the view is on another one. It is declared ahead
    // of the guard and so destroyed after it: the view has its old image back before the hold
    // ends. The guard also restores the view when taking the picture raises.
    std::optional<TImageInUse> kept;
    if (const IIsobr image = view.IsobrView())
        kept.emplace(image);
    const auto restore = qScopeGuard([&] { view.SetIsobrIndex(shown); });
    view.SetIsobrIndex(index);
    return view.PictureForFile();
}

class TImageWriter {
public:
    // Files of a batch are to be synced together.
    TImageWriter(const QString &fileName, bool ofBatch)
        : FExtension(QFileInfo(fileName).suffix().toLower()),
          FAsShown(QStringList{"bmp", "jpg", "jpeg", "tif", "tiff"}.contains(FExtension)),
          FOfBatch(ofBatch)
    {
    }

    void Write(const TImagesToExport::TItem &item, const QString &fileName, TWorkProgress &progress) const
    {
        const IIsobr &image = item.Item->Isobr;
        if (FAsShown) {
            // The picture is finished before Run begins, so the work inside Run touches neither
            // panel nor view.
            const QImage picture = PictureOf(item);
            progress.Run([&] {
                SavePictureToFile(picture, fileName,
                                  FOfBatch ? TFileMode::ReplaceUnsynced : TFileMode::Replace);
            });
        } else if (FOfBatch && FExtension == "dcm") {
            // Such a file is not synced by itself; the SyncOrCancel at the end of the batch has to
            // follow. Other formats that are not pictures, such as avi, are saved in a batch just
            // as a single file is.
            progress.Run([&] { image->SaveToFileOfBatch(fileName); });
        } else {
            progress.Run([&] { image->SaveToFile(fileName); });
        }
    }

private:
    const QString FExtension;
    const bool FAsShown, FOfBatch;
};

std::vector<TPanelImage *> PanelsWith(TPanelImage &panel)
{
    return panel.PanelImageOwner() ? panel.PanelImageOwner()->ImagePanels() : std::vector{&panel};
}

std::vector<IIsobr> LoadedImages(const TPanelImage &panel)
{
    TIsobrList *const list = panel.PanelImageOwner() ? panel.PanelImageOwner()->GetIsobrList() : nullptr;
    // This is a copy of the list's vector, so leaving phases out changes nothing in the window.
    // Without an owner it is empty.
    std::vector<IIsobr> images = list ? list->Images() : std::vector<IIsobr>();
    LeavePhaseCopiesOut(images);
    return images;
}

} // namespace

// Whether the active image is selected decides for the whole export. If it is not, selections
// elsewhere count for nothing and the panel's active items are taken. If it is, the marked items
// of every panel of the owner are. Raises when hidden names leave only documents that can't go
// out; a list that was empty from the start passes.
TImagesToExport::TImagesToExport(TPanelImage &panel) : Selected(HasSelection(panel))
{
    if (!Selected) {
        for (const IIsobrPanelItem &active : panel.GetActiveItemList())
            Items.push_back({&panel, active});
    } else {
        for (TPanelImage *const one : PanelsWith(panel))
            for (int i = 0; i < one->IsobrListPanel().Count(); ++i)
                if (const IIsobrPanelItem &item = one->IsobrListPanel().Items(i);
                    item->IsobrPanelData.Selected)
                    Items.push_back({one, item});
    }
    LeaveNamedDocumentsOut(Items, [](const TItem &item) { return item.Item->Isobr; });
}

void ExportImages(const TImagesToExport &images, const QString &fileName)
{
    if (images.Items.empty())
        return;
    // The selection decides on numbering, not the count: a single selected image still becomes
    // x01.jpg.
    const TImageWriter writer(fileName, images.Selected);
    if (!images.Selected) {
        // Has to be asked before anything is written. Only a new file is noted for removal; one
        // that the user agreed to replace was there before and must not vanish when he cancels.
        const bool isNew = !QFileInfo::exists(fileName);
        if (!MayReplaceFile(fileName))
            return;
        TWorkProgress progress(ExportTitle, 1);
        WriteFiles([&](QStringList &written) {
            progress.StepOrCancel(fileName);
            if (isNew)
                written += fileName;
            TryExport(fileName, {mbYes, mbCancel},
                      [&] { writer.Write(images.Items.front(), fileName, progress); });
        });
        return;
    }
    const int count = static_cast<int>(images.Items.size());
    TNumberedNames names(fileName, count);
    TWorkProgress progress(ExportTitle, count);
    WriteFiles([&](QStringList &written) {
        for (const TImagesToExport::TItem &item : images.Items) {
            const QString name = names.Next();
            progress.StepOrCancel(name);
            written += name;
            // No leaves this image out and goes on. Cancel here only ends the loop: no exception
            // is raised, so the files before it stay and are still synced.
            if (TryExport(name, {mbYes, mbNo, mbCancel}, [&] { writer.Write(item, name, progress); })
                == mrCancel)
                break;
        }
        // Still inside WriteFiles: when syncing fails or is cancelled, the whole batch is removed.
        progress.SyncOrCancel(QFileInfo(fileName).path());
    });
}

std::vector<IIsobr> ImagesForDirectory(TPanelImage &panel)
{
    std::vector<IIsobr> images;
    // Unlike in TImagesToExport, a selection means the items of this panel alone.
    if (HasSelection(panel))
        for (const IIsobrPanelItem &item : panel.GetActiveItemList())
            images.push_back(item->Isobr);
    else
        images = LoadedImages(panel);
    LeaveNamedDocumentsOut(images);
    return images;
}

void SaveImagesDICOMDIR(const std::vector<IIsobr> &images, const QString &path)
{
    const QString directoryFile = path + "/DICOMDIR";
    if (images.empty() || !MayReplaceFile(directoryFile))
        return;

    // Raises when nothing is left to write, and so has to come before the folder is made.
    const std::vector<IIsobr> leaving = LeaveImagesWithoutDataOut(images);
    // The name has eight digits, down to the hour, which fits the eight characters that DICOM
    // allows for each part of a file ID. A second export within the hour gets the same folder, so
    // the loop below passes over the numbers already there.
    const QString folder = QDateTime::currentDateTime().toString("yyMMddHH");
    MakeFolder(path + '/' + folder);
    // Runs when the function is left, after WriteFiles has removed its files; rmdir fails on a
    // folder that still holds some.
    const auto dropEmpty = qScopeGuard([&] { QDir(path).rmdir(folder); }); // with files it stays
    TDicomDirRecords directory;
    TWorkProgress progress("Экспорт в формат DICOMDIR", static_cast<int>(leaving.size()));
    WriteFiles([&](QStringList &written) {
        int number = 0;
        for (const IIsobr &image : leaving) {
            QString name;
            do {
                name = QString("%1").arg(++number, 8, 10, QChar('0'));
            } while (QFileInfo::exists(path + '/' + folder + '/' + name));
            progress.StepOrCancel(image->GetProtocolPatientName());
            written += path + '/' + folder + '/' + name;
            progress.Run([&] {
                const TImgRef pixels(*image);
                // The directory wants the path relative to itself, with the backslash that
                // separates the parts of a DICOM file ID, whatever the platform uses.
                directory.AddDicomDirImageRecords(*image->SaveToFileOfBatch(written.back()),
                                                  ToAnsi(folder + '\\' + name));
            });
        }
        progress.SyncOrCancel(path);
        // When this fails the images go as well. The directory file itself is never noted for
        // removal, as it may be an older one that the user agreed to replace.
        progress.RunToEnd([&] { directory.SaveToFile(directoryFile); }); // lists only what the disk has
    });
}

std::vector<IIsobr> ImagesForDisc(TPanelImage &panel)
{
    // Empty when nothing is selected and the panel has no owner.
    return HasSelection(panel) ? panel.GetListActiveImages()->Images() : LoadedImages(panel);
}
