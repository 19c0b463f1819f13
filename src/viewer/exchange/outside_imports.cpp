#include "viewer/exchange/outside_imports.h"

#include "foundation/message_dialog.h"
#include "foundation/wait_cursor.h"
#include "platform/files/byte_stream.h"
#include "platform/files/folders.h"
#include "platform/files/paths.h"
#include "viewer/exchange/image_import.h"
#include "viewer/frame/frame_settings.h"
#include "viewer/frame/viewer_frame.h"

#include <QDateTime>
#include <QFileInfo>

#include <algorithm>

namespace {

const QString BufferFailure = "Ошибка импорта файла изображений из буфера.";

// Else the file is all that stays when the window closes.
bool CanSave(const TframeAnalisIsobr &frame)
{
    return frame.Mode() == raRedakt;
}

void ImportBuffer(TframeAnalisIsobr &frame, const QString &fileName,
                  const std::function<void(TIsobr &)> &read)
{
    if (!QFileInfo::exists(fileName))
        return;
    const TWaitCursor wait;
    TImageImport import(frame, 1);
    if (import.TryImport(BufferFailure, read) && CanSave(frame))
        QFile::remove(fileName);
    import.Finish();
}

void ImportStream(TframeAnalisIsobr &frame, const QString &fileName, void (TIsobr::*read)(TByteStream &))
{
    ImportBuffer(frame, fileName, [&](TIsobr &image) {
        TFileStream file(fileName, TFileMode::OpenRead);
        (image.*read)(file);
    });
}

bool CanEdit(const TframeAnalisIsobr &frame)
{
    if (CanSave(frame))
        return true;
    ShowMessageDlg("Ошибка импорта изображения. Окно \"Анализ изображений\" не в режиме редактирования.",
                   mtError, {mbOK});
    return false;
}

// A scan that no window could save yet stays in the scanner's folder.
struct TShownScan {
    QString File;
    QDateTime Written;
    std::weak_ptr<TIsobr> Image;
};
std::vector<TShownScan> ShownScans;

bool Shows(TframeAnalisIsobr &frame, const QString &file)
{
    const std::vector<IIsobr> images = frame.Images().Images();
    const QDateTime written = QFileInfo(file).lastModified();
    return std::ranges::any_of(ShownScans, [&](const TShownScan &scan) {
        return scan.File == file && scan.Written == written
               && std::ranges::find(images, scan.Image.lock()) != images.end();
    });
}

} // namespace

void ImportImagesFromDicomFiles(TframeAnalisIsobr &frame, const QStringList &files)
{
    frame.Images().AddNewSeries();
    TImageImport import(frame, static_cast<int>(files.size()));
    for (const QString &file : files) {
        import.ImportImageFile(file);
        if (import.Stopped())
            break;
    }
    import.Finish();
}

void ImportImagesFromDicomFiles(TframeAnalisIsobr &frame, const QString &path, const QStringList &studyUIDs)
{
    if (studyUIDs.isEmpty())
        return;
    frame.SaveDicomSource(path, studyUIDs);
    QStringList files;
    for (const QString &uid : studyUIDs)
        if (!uid.isEmpty() && uid != ".." && !uid.contains('/') && !uid.contains('\\'))
            files += ListFiles(path + '/' + uid, "*.dcm");
    ImportImagesFromDicomFiles(frame, files);
}

void ImportDicomImagesFromDirectory(TframeAnalisIsobr &frame, const QString &path)
{
    if (!path.isEmpty())
        ImportImagesFromDicomFiles(frame, ListFiles(path, "*.dcm"));
}

void ImportImagesICR(TframeAnalisIsobr &frame)
{
    const QString folder = LocalPath(FrameSettings().PathImagesICR);
    if (folder.isEmpty()) // which would name the current one
        return;
    QStringList files = ListFiles(folder, "*.icr");
    files.removeIf([&](const QString &file) { return Shows(frame, file); });
    if (files.isEmpty())
        return;
    const TWaitCursor wait;
    frame.Images().AddNewSeries();
    TImageImport import(frame, static_cast<int>(files.size()));
    std::vector<TShownScan> imported;
    for (const QString &file : files) {
        if (const IIsobr image = import.ImportImageFile(file))
            imported.push_back({file, QFileInfo(file).lastModified(), image});
        if (import.Stopped())
            break;
    }
    import.Finish();
    if (import.Stopped())
        return;
    if (!CanSave(frame)) {
        std::erase_if(ShownScans, [](const TShownScan &scan) { return scan.Image.expired(); });
        std::ranges::move(imported, std::back_inserter(ShownScans));
        return;
    }
    for (const auto &[file, written, image] : imported) {
        QFile::remove(file);
        for (const QString &description : ListFiles(folder, QFileInfo(file).completeBaseName() + ".ini"))
            QFile::remove(description);
    }
}

void ImportImageXRayVideo(TframeAnalisIsobr &frame, const QString &fileName)
{
    ImportStream(frame, fileName, &TIsobr::LoadFromStreamAPLR);
}

void ImportImageXRayGigEVision(TframeAnalisIsobr &frame, const QString &fileName)
{
    if (QFileInfo::exists(fileName) && CanEdit(frame))
        ImportStream(frame, fileName, &TIsobr::LoadFromStreamGigEVision);
}

void ImportAVI(TframeAnalisIsobr &frame, const QString &fileName)
{
    if (QFileInfo::exists(fileName) && CanEdit(frame))
        ImportBuffer(frame, fileName, [&](TIsobr &image) { image.LoadFromFileAVI(fileName); });
}

void ImportImageBMP(TframeAnalisIsobr &frame, TByteSpan file)
{
    const auto read = [file](TIsobr &image) {
        TViewStream stream(file);
        image.LoadFromStream(stream);
        if (image.Empty()) // the sender has no other copy
            throw std::runtime_error("Неизвестный формат изображения.");
        image.CalculateMinMax();
    };
    TImageImport import(frame, 1);
    const IIsobr image = import.TryImport(BufferFailure, read);
    import.Finish();
    if (image && !import.Stopped() && !CanSave(frame))
        frame.ShowLeftOut(
            "Изображение от другой программы не сохранено.",
            {TLeftOutLine{{}, "Оно есть только в этом окне и пропадёт, когда окно закроется."}});
}
