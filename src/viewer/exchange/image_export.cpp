#include "viewer/exchange/image_export.h"

#include "dicom/dicomdir_records.h"
#include "foundation/message_dialog.h"
#include "foundation/save_dialog.h"
#include "foundation/wait_cursor.h"
#include "foundation/work_progress.h"
#include "platform/errors.h"
#include "platform/text/code_page.h"
#include "platform/text/exception_text.h"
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
    for (;;) {
        try {
            const TWaitCursor wait;
            write();
            return mrYes;
        } catch (const ECancelled &) {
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

// What was written goes again when the user stops the work.
void WriteFiles(const std::function<void(QStringList &written)> &write)
{
    QStringList written;
    try {
        write(written);
    } catch (const ECancelled &) {
        for (const QString &name : written)
            QFile::remove(name);
        throw;
    }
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

    void Write(TImageView &view, const QString &fileName, TWorkProgress &progress) const
    {
        const IIsobr image = view.IsobrView();
        if (FAsShown) {
            const QImage picture = view.PictureForFile();
            progress.Run([&] {
                SavePictureToFile(picture, fileName,
                                  FOfBatch ? TFileMode::ReplaceUnsynced : TFileMode::Replace);
            });
        } else if (FOfBatch && FExtension == "dcm") {
            progress.Run([&] { image->SaveToFileOfBatch(fileName); });
        } else {
            progress.Run([&] { image->SaveToFile(fileName); });
        }
    }

private:
    const QString FExtension;
    const bool FAsShown, FOfBatch;
};

// The active view shows each image in turn, and afterwards what it showed before.
void ExportPanelSelectedImages(TPanelImage &panel, const TImageWriter &writer, TNumberedNames &names,
                               QStringList &written, TWorkProgress &progress)
{
    TImageView *const view = panel.ActiveImage() ? panel.ActiveImage() : panel.ImageView(0);
    const int shown = view->IsobrIndex();
    const std::shared_ptr<void> restore(nullptr, [&](void *) { view->SetIsobrIndex(shown); });
    for (int i = 0; i < panel.IsobrListPanel().Count(); ++i) {
        if (!panel.IsobrListPanel().Items(i)->IsobrPanelData.Selected)
            continue;
        const QString fileName = names.Next();
        progress.StepOrCancel(fileName);
        written += fileName;
        const int answer = TryExport(fileName, {mbYes, mbNo, mbCancel}, [&] {
            view->SetIsobrIndex(i);
            writer.Write(*view, fileName, progress);
        });
        if (answer == mrCancel)
            return;
    }
}

int SelectedCount(const TPanelImage &panel)
{
    int count = 0;
    for (int i = 0; i < panel.IsobrListPanel().Count(); ++i)
        count += panel.IsobrListPanel().Items(i)->IsobrPanelData.Selected;
    return count;
}

std::vector<TPanelImage *> PanelsWith(TPanelImage &panel)
{
    return panel.PanelImageOwner() ? panel.PanelImageOwner()->ImagePanels() : std::vector{&panel};
}

std::vector<IIsobr> LoadedImages(const TPanelImage &panel)
{
    TIsobrList *const list = panel.PanelImageOwner() ? panel.PanelImageOwner()->GetIsobrList() : nullptr;
    return list ? list->Images() : std::vector<IIsobr>();
}

} // namespace

void ExportImages(TPanelImage &panel, const QString &fileName)
{
    TImageView *const view = panel.ActiveImage();
    if (!view || !view->IsobrView())
        return;
    const TImageWriter writer(fileName, view->Selected());
    if (!view->Selected()) {
        const bool isNew = !QFileInfo::exists(fileName);
        if (!MayReplaceFile(fileName))
            return;
        TWorkProgress progress(ExportTitle, 1);
        WriteFiles([&](QStringList &written) {
            progress.StepOrCancel(fileName);
            if (isNew)
                written += fileName;
            TryExport(fileName, {mbYes, mbCancel}, [&] { writer.Write(*view, fileName, progress); });
        });
        return;
    }
    const std::vector<TPanelImage *> panels = PanelsWith(panel);
    int count = 0;
    for (const TPanelImage *one : panels)
        count += SelectedCount(*one);
    TNumberedNames names(fileName, count);
    TWorkProgress progress(ExportTitle, count);
    WriteFiles([&](QStringList &written) {
        for (TPanelImage *one : panels)
            ExportPanelSelectedImages(*one, writer, names, written, progress);
        progress.SyncOrCancel(QFileInfo(fileName).path());
    });
}

void SaveImagesDICOMDIR(TPanelImage &panel, const QString &path)
{
    std::vector<IIsobr> images;
    if (HasSelection(panel))
        for (const IIsobrPanelItem &item : panel.GetActiveItemList())
            images.push_back(item->Isobr);
    else
        images = LoadedImages(panel);
    const QString directoryFile = path + "/DICOMDIR";
    if (images.empty() || !MayReplaceFile(directoryFile))
        return;

    const QString folder = QDateTime::currentDateTime().toString("yyMMddHH");
    if (!QDir(path).mkpath(folder))
        throw EFileError("Не удалось создать папку \"" + QDir(path).filePath(folder).toStdString() + '"');
    const auto dropEmpty = qScopeGuard([&] { QDir(path).rmdir(folder); }); // with files it stays
    TDicomDirRecords directory;
    TWorkProgress progress("Экспорт в формат DICOMDIR", static_cast<int>(images.size()));
    WriteFiles([&](QStringList &written) {
        int number = 0;
        for (const IIsobr &image : images) {
            QString name;
            do {
                name = QString("%1").arg(++number, 8, 10, QChar('0'));
            } while (QFileInfo::exists(path + '/' + folder + '/' + name));
            progress.StepOrCancel(image->GetProtocolPatientName());
            written += path + '/' + folder + '/' + name;
            progress.Run([&] {
                const TImgRef pixels(*image);
                directory.AddDicomDirImageRecords(*image->SaveToFileOfBatch(written.back()),
                                                  ToAnsi(folder + '\\' + name));
            });
        }
        progress.SyncOrCancel(path);
    });
    progress.RunToEnd([&] { directory.SaveToFile(directoryFile); }); // lists only what the disk has
}

std::vector<IIsobr> ImagesForDisc(TPanelImage &panel)
{
    return HasSelection(panel) ? panel.GetListActiveImages()->Images() : LoadedImages(panel);
}
