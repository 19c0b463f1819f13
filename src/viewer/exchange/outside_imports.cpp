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
#include <QDir>
#include <QFileInfo>
#include <QScopedValueRollback>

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

// Of the folder of retrieved studies, and nothing beside it.
bool IsStudyFolder(const QString &uid)
{
    return !uid.isEmpty() && uid != ".." && !uid.contains('/') && !uid.contains('\\');
}

bool CanEdit(const TframeAnalisIsobr &frame)
{
    if (CanSave(frame))
        return true;
    ShowMessageDlg("Ошибка импорта изображения. Окно \"Анализ изображений\" не в режиме редактирования.",
                   mtError, {mbOK});
    return false;
}

bool IsImportingScans = false;

QStringList FilesOf(const TScans &scans)
{
    QStringList files;
    for (const TScan &scan : scans)
        files += scan.FileName;
    return files;
}

QString DescriptionOf(const QFileInfo &scan)
{
    return LocalPath(scan.completeBaseName() + ".ini", scan.absolutePath());
}

// Scans name no patient: one that stayed in the scanner's folder would come into the next patient's
// study. Returns what the user must be told; nothing when all have gone already.
QString SetAside(QStringList scans)
{
    scans.removeIf([](const QString &scan) { return !QFileInfo::exists(scan); });
    if (scans.isEmpty())
        return {};
    const QDir folder = QFileInfo(scans.front()).dir();
    const QString first = "Не сохранено " + QDateTime::currentDateTime().toString("yyyy-MM-dd HH-mm-ss");
    QString name = first; // the scanner may give a file's name again
    for (int number = 2; folder.exists(name); ++number)
        name = first + QString(" (%1)").arg(number);
    folder.mkdir(name);
    const auto move = [&](const QString &file) {
        return QFile::rename(file, folder.filePath(name + '/' + QFileInfo(file).fileName()));
    };
    QStringList stuck;
    for (const QString &scan : scans) {
        if (move(scan))
            move(DescriptionOf(QFileInfo(scan)));
        else
            stuck += QFileInfo(scan).fileName();
    }
    QStringList told;
    if (stuck.size() < scans.size())
        told += QString("Несохранённые снимки сканера перенесены в папку \"%1\".").arg(folder.filePath(name));
    if (!stuck.isEmpty())
        told += QString("Не удалось убрать снимки сканера из папки \"%1\": %2. Уберите их оттуда, иначе "
                        "они попадут в исследование следующего пациента.")
                    .arg(folder.path(), stuck.join(", "));
    return told.join('\n');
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
        if (IsStudyFolder(uid))
            files += ListFiles(path + '/' + uid, "*.dcm");
    ImportImagesFromDicomFiles(frame, files);
}

bool HaveDicomFiles(const QString &path, const QStringList &studyUIDs)
{
    return std::ranges::none_of(studyUIDs, [&path](const QString &uid) {
        return IsStudyFolder(uid) && ListFiles(path + '/' + uid, "*.dcm").isEmpty();
    });
}

void ImportDicomImagesFromDirectory(TframeAnalisIsobr &frame, const QString &path)
{
    if (!path.isEmpty())
        ImportImagesFromDicomFiles(frame, ListFiles(path, "*.dcm"));
}

TScans WaitingScans()
{
    TScans scans;
    if (const QString folder = LocalPath(FrameSettings().PathImagesICR);
        !folder.isEmpty()) // which would name the current one
        for (const QString &file : ListFiles(folder, "*.icr")) {
            const QFileInfo scan(file);
            scans.push_back(
                {file, scan.size(), scan.lastModified(), QFileInfo(DescriptionOf(scan)).lastModified()});
        }
    return scans;
}

bool AreScansImported()
{
    return IsImportingScans;
}

void ImportImagesICR(TframeAnalisIsobr &frame, const TScans &scans)
{
    if (scans.empty())
        return;
    const QStringList files = FilesOf(scans);
    QScopedValueRollback importing(IsImportingScans, true);
    const TWaitCursor wait;
    frame.Images().AddNewSeries();
    TImageImport import(frame, static_cast<int>(files.size()));
    QStringList imported;
    for (const QString &file : files) {
        if (import.ImportImageFile(file))
            imported += file;
        if (import.Stopped())
            break;
    }
    // Before anything is told: the next scan can come while the user reads.
    if (CanSave(frame) && !import.Stopped())
        for (const QString &file : imported)
            if (QFile::remove(file))
                QFile::remove(DescriptionOf(QFileInfo(file)));
    const QString told = SetAside(files);
    IsImportingScans = false;
    import.Finish();
    if (told.isEmpty())
        return;
    if (import.Stopped()) // perhaps by a close of the window
        ShowMessageDlg(told, mtWarning, {mbOK});
    else
        frame.ShowLeftOut("Проверьте снимки сканера.", {TLeftOutLine{{}, told}});
}

void SetAsideImagesICR(const TScans &scans)
{
    if (const QString told = SetAside(FilesOf(scans)); !told.isEmpty())
        ShowMessageDlg("Снимки сканера не отнесены ни к одному исследованию.\r\n" + told, mtWarning, {mbOK});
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
