/*
 * Brings image files into a viewer window and keeps account of what did not come. Import does the
 * work for one image: read it, settle its study, number it, hand it to the window. TryImport turns
 * its exceptions into a stop or an error text, while ImportDICOMDIR calls it directly and asks the
 * user about failures on the spot. The callers leave their loop once Stopped() is true, since the
 * next step would overwrite it, and then call Finish, which shows and reports the result or takes
 * everything back.
 */
#include "viewer/exchange/image_import.h"

#include "dicom/dataset.h"
#include "foundation/application.h"
#include "foundation/message_dialog.h"
#include "imaging/graphics/tiff_graphic.h"
#include "platform/errors.h"
#include "platform/files/byte_stream.h"
#include "platform/files/native_files.h"
#include "platform/files/paths.h"
#include "platform/text/byte_text.h"
#include "platform/text/code_page.h"
#include "platform/text/exception_text.h"
#include "viewer/frame/viewer_frame.h"

#include <QFileInfo>
#include <QScopeGuard>

#include <algorithm>
#include <unordered_set>

namespace {

constexpr int ErrorsShown = 10;
constexpr int RecordInUse = 0xFFFF;

// Of a record that stands for an image; empty for all others.
QString ReferencedFileID(const TDicomAttributes &record)
{
    const std::string type = record.GetString(0x0004, 0x1430);
    const TDicomAttribute *const inUse = record.GetItem(0x0004, 0x1410);
    // The type is trimmed because DICOM pads text to an even length: "IMAGE" is stored as "IMAGE "
    // with a blank. A record without the flag counts as in use. The mask lets a flag that was read
    // as -1 compare equal to 0xFFFF.
    if (FromAnsi(type).trimmed().toUpper() != "IMAGE"
        || (inUse && (inUse->GetAsInteger() & 0xFFFF) != RecordInUse))
        return {};
    return FromAnsi(record.GetString(0x0004, 0x1500));
}

// The directory may name what lies beside it and below, nothing else.
bool StaysInFolder(const QString &fileID)
{
    // "IMAGES\0001" passes; "..\0001", "C:\0001" and "\0001" do not, the last because it begins
    // with an empty part. An empty ID splits into one empty part and is refused as well.
    return std::ranges::none_of(fileID.split('\\'), [](const QString &part) {
        return part.isEmpty() || part == ".." || part.contains('/') || part.contains(':');
    });
}

bool HasMorePages(const QString &fileName)
{
    if (!fileName.endsWith(".tif", Qt::CaseInsensitive) && !fileName.endsWith(".tiff", Qt::CaseInsensitive))
        return false;
    TFileStream file(fileName, TFileMode::OpenRead);
    return TTiffGraphic().GetImageCount(file) > 1;
}

// False when the user wants no more.
bool GoesOnBehind(const QString &fileName, bool isLast)
{
    const QString text = QString("Ошибка открытия файла \"%1\"\r\n%2").arg(fileName, CurrentExceptionText());
    if (!isLast)
        return ShowMessageDlg(text + "\r\nПродолжить?", mtError, {mbYes, mbCancel}) == mrYes;
    ShowMessageDlg(text, mtError, {mbOK});
    return true;
}

} // namespace

QString ImportFailure(const QString &fileName)
{
    return QString("Ошибка импорта файла %1.").arg(fileName);
}

// The highest serial number is noted before anything comes in: a study with a higher one was made
// during this import and may be dropped again. The user is asked about studies only for his own
// files, and only when the window has one open and does not open those of files by itself.
TImageImport::TImageImport(TframeAnalisIsobr &frame, int fileCount, TImportSource source)
    : FFrame(frame),
      FProgress("Импорт изображений", fileCount),
      FLastStudyBefore(frame.Images().GetMaxSerialNumberProtocol())
{
    if (source == isUser && !frame.OpensStudiesOfFiles() && frame.Images().ProtocolCount() > 0)
        FAskedStudies.emplace(frame.Images());
}

IIsobr TImageImport::Import(const std::function<void(TIsobr &)> &read)
{
    const auto image = std::make_shared<TIsobr>();
    // Reset before reading: when the reader raises, the flag stays false and ImportChosenFile adds
    // no second message to the error.
    FUnknownFormat = false;
    FProgress.Run([&] { read(*image); });
    FUnknownFormat = image->Empty() && image->DicomImageDataType() == ditImage;
    // An object known to hold no picture is passed over without a word; an unknown format leaves
    // the flag set for the caller.
    if (FUnknownFormat || image->DicomImageDataType() == ditOther)
        return nullptr;
    if (FAskedStudies) {
        const IProtocolItem study = FAskedStudies->StudyOf(*image, FFile);
        // The user did not want this image. It is no error: ShowLeftOut counts it from the
        // answers.
        if (!study)
            return nullptr;
        image->SetProtocol(study);
    }
    FFrame.SetImportedImageNumbers(*image);
    bool accepted = false;
    // Also runs when numbering or importing raises, so a study made for an image that never
    // arrived does not stay behind empty.
    const auto dropStudy = qScopeGuard([&] {
        if (!accepted)
            DropStudyMadeFor(image->Protocol());
    });
    FProgress.Run([&] { // mammograms are turned and written anew
        accepted = FFrame.ImportIsobr(image);
        // Noted inside Run, together with the acceptance: should Run raise afterwards, TakeBack
        // still knows the image.
        if (accepted)
            FImported.push_back(image);
    });
    if (accepted)
        FImportedFiles += FFile;
    return accepted ? image : nullptr;
}

IIsobr TImageImport::TryImport(const QString &failure, const std::function<void(TIsobr &)> &read)
{
    // A failure only adds to the texts for Finish, so that a long import is not held up by
    // messages. Cancelling leaves no text.
    try {
        return Import(read);
    } catch (const ECancelled &) {
        FStopped = true;
        return nullptr;
    } catch (const std::exception &) {
        FErrors += failure + "\r\n" + CurrentExceptionText();
        return nullptr;
    }
}

IIsobr TImageImport::ImportImageFile(const QString &fileName)
{
    return ImportImageFile(std::filesystem::path(QFile::encodeName(fileName).toStdString()));
}

IIsobr TImageImport::ImportImageFile(const std::filesystem::path &file)
{
    const QString shownName = NameForPeople(file);
    FFile = QFile::decodeName(QByteArray::fromStdString(file.string()));
    FStopped = !FProgress.Step(shownName);
    FLeftPages = false;
    if (FStopped)
        return nullptr;
    const IIsobr imported = TryImport(ImportFailure(shownName), [&](TIsobr &image) {
        // Has to outlive the reading, as the name is a reference into it.
        const TOpenableName openable(file);
        const QString &name = openable.Name();
        if (name.endsWith(".IMG", Qt::CaseInsensitive)) {
            QString mode;
            image.LoadFromFileImg(name, tpGray, mode);
        } else {
            image.LoadFromFile(name);
            // Runs before the window gets the image: a file whose pages can't be counted fails as
            // a whole and is not imported.
            FLeftPages = HasMorePages(name);
        }
    });
    if (imported && FLeftPages)
        FMissing.push_back(
            {{}, "В файле несколько страниц, импортирована только первая: " + shownName, {FFile}});
    return imported;
}

void TImageImport::ImportChosenFile(const QString &fileName)
{
    // The flag is that of the last file read. If the step was refused nothing was read and it may
    // be left from an earlier file, hence the look at FStopped.
    if (!ImportImageFile(fileName) && FUnknownFormat && !FStopped)
        FErrors += ImportFailure(fileName) + "\r\nНеизвестный формат файла изображения.";
}

bool TImageImport::ImportDICOMDIR(const QString &fileName, bool isLastFile)
{
    TDicomDataset directory;
    try {
        directory.LoadFromFile(fileName, false);
    } catch (const std::exception &) {
        return GoesOnBehind(fileName, isLastFile);
    }
    const TDicomAttribute *const records = directory.Attributes().GetItem(0x0004, 0x1220);
    const int count = records ? records->GetCount() : 0;
    const QString folder = QFileInfo(fileName).absolutePath();
    // The total counted the directory as one file; its records come on top. Each takes a step,
    // also those that stand for no image.
    FProgress.AddSteps(count);
    for (int i = 0; i < count; ++i) {
        const QString fileID = ReferencedFileID(*records->GetAttributes(i));
        FStopped = !FProgress.Step(fileID);
        if (FStopped)
            break;
        // An ID that leads out of the folder gets an empty path and is reported as not found, like
        // a missing file. Records without an ID are skipped silently.
        const QString path = StaysInFolder(fileID) ? LocalPath(fileID, folder) : QString();
        if (!QFileInfo(path).isFile()) {
            if (!fileID.isEmpty())
                FMissing.push_back({{}, "Не найден файл: " + fileID, {path.isEmpty() ? fileID : path}});
            continue;
        }
        FFile = path;
        try {
            // Import and not TryImport, since the errors are told apart here. The handler for
            // unsupported files has to stand before the general one, which would ask about each of
            // them.
            Import([&path](TIsobr &image) { image.LoadFromFileDicom(path); });
        } catch (const ECancelled &) {
            FStopped = true;
            break;
        } catch (const EUnsupportedError &) { // a disc can be full of them: one message for all
            FErrors += ImportFailure(path) + "\r\n" + CurrentExceptionText();
        } catch (const std::exception &) {
            // Cancel leaves only the rest of this directory. FStopped stays false, so the images
            // that have come are kept, and the result is still true: other chosen files follow.
            if (!GoesOnBehind(path, i == count - 1))
                break;
        }
    }
    return true;
}

void TImageImport::ShowLeftOut()
{
    TLeftOutLines lines = FMissing;
    if (FAskedStudies)
        for (const auto &[patient, study, files] : FAskedStudies->Answers())
            if (!study)
                lines.push_back({patient.Name,
                                 QString(patient.Name.isEmpty() ? "Без имени пациента" : "")
                                     + QString(": не импортировано изображений: %1").arg(files.size()),
                                 files});
    FFrame.ShowNotImported(lines, FImportedFiles);
}

void TImageImport::DropStudyMadeFor(const IProtocolItem &study)
{
    // If the highest number was 7 before the import, study 8 may go and study 7 may not, even when
    // it is empty.
    if (study && study->SerialNumber() > FLastStudyBefore)
        FFrame.Images().DeleteEmptyStudy(study);
}

void TImageImport::TakeBack()
{
    if (FImported.empty())
        return;
    TIsobrList &list = FFrame.Images();
    // The images go first, since only an empty study can be deleted. The set lets each study be
    // tried once, however many images it had.
    list.DeleteImages(FImported);
    std::unordered_set<IProtocolItem> studies;
    for (const IIsobr &image : std::exchange(FImported, {}))
        if (studies.insert(image->Protocol()).second)
            DropStudyMadeFor(image->Protocol());
    if (list.ProtocolCount() == 0)
        list.Clear();          // the numbers begin anew
    FFrame.ImageListChanged(); // something else may have shown them already
}

void TImageImport::Finish()
{
    FProgress.Hide();
    // A stopped import reports nothing, not even errors met before the stop.
    if (FStopped) {
        TakeBack();
        return;
    }
    if (!FImported.empty()) {
        // The window is brought up to date ahead of the messages, so the images are there while
        // the user reads.
        FFrame.ImageListChanged();
        if (TPanelImage *const panel = FFrame.ImagesPanel().ActivePanel(); panel && !IsUserAsked())
            panel->SetVisibleSerii(FFrame.Images(), FImported.front()->SeriesID());
    }
    ShowLeftOut();
    if (FErrors.isEmpty())
        return;
    // With 13 errors ten are shown in full and the last line speaks of 3 more.
    QString text = FErrors.mid(0, ErrorsShown).join("\r\n\r\n");
    if (FErrors.size() > ErrorsShown)
        text += QString("\r\n\r\nИ ещё файлов с ошибками: %1.").arg(FErrors.size() - ErrorsShown);
    ShowMessageDlg(text, mtError, {mbOK});
}
