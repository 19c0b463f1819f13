/*
 * Decides where retrieved studies lie on disk, writes their images there, and keeps the query
 * settings in an ini file in the data folder. A study's folder name is its UID plus a filtered
 * patient ID; saving, searching and comparing all rely on that form. StudyImagesFolder picks the
 * parent folder from the settings, and OwnStudyImagesFolder makes this process's folder below it.
 * TImportFailures gathers write errors into one message.
 */
#include "viewer/exchange/query/study_folders.h"

#include "archive/local_images.h"
#include "database/dicom_text.h"
#include "dicom/transfer_syntax.h"
#include "foundation/settings_file.h"
#include "image_model/formats/dicom_text_record.h"
#include "imaging/frame.h"
#include "platform/files/folders.h"
#include "platform/files/paths.h"
#include "platform/files/process_folder.h"
#include "platform/text/code_page.h"

#include <QDir>
#include <QFileInfo>

#include <algorithm>
#include <map>
#include <stdexcept>

namespace {

const QString SettingsSection = "DicomSRVLocal";
const QString DefaultFolder = "DicomQRImg";
const QString StudyFolders = "[0-2].*"; // by their UIDs; older programs kept them here
constexpr int MaxTitleLength = 16;

QString SettingsFile()
{
    return DataFolder() + "/dicomqr.ini";
}

// Accepts 1 to 64 characters, each a digit or a point, so that a UID brings no path separator into
// a folder or file name.
bool IsUID(const QString &text)
{
    constexpr int maxLength = 64;
    return !text.isEmpty() && text.size() <= maxLength
           && std::ranges::all_of(text, [](QChar c) { return c == '.' || (c >= '0' && c <= '9'); });
}

// The range from 'A' to 'z' also spans [, ], ^, _ and the backtick, which pass. The backslash lies
// there too and is taken out, because it separates folders. Points must stay excluded:
// AreOfOneStudy takes the last point as the border before the patient's part.
bool IsInFolderName(QChar c)
{
    return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'z' && c != '\\')
           || (c >= QChar(192) && c <= QChar(255));
}

} // namespace

QString StudyFolderName(const QString &studyUID, const QString &patientID)
{
    if (!IsUID(studyUID))
        return {};
    QString patient;
    std::ranges::copy_if(patientID, std::back_inserter(patient), IsInFolderName);
    return studyUID + '.' + (patient.isEmpty() ? "0" : patient);
}

QString StudyFolderName(const TDicomDataset &image)
{
    return StudyFolderName(FromAnsi(image.StudyUID()), PatientIDOf(image));
}

QString PatientIDOf(const TDicomDataset &image)
{
    return FromAnsi(DecodeDicomString(image.PatientID(), image.SpecificCharSet()));
}

bool AreOfOneStudy(const QString &folder, const QString &other)
{
    // The patient's part has no points.
    return folder.left(folder.lastIndexOf('.')) == other.left(other.lastIndexOf('.'));
}

QString StudyImageFile(const QString &study, const QString &imageUID)
{
    return study + '/' + imageUID + ".dcm";
}

void SaveStudyImage(TDicomDataset &image, const QString &imagesFolder)
{
    const QString study = StudyFolderName(image), uid = FromAnsi(image.ImageUID());
    // Checked before the folder is made, so a refused image leaves nothing on disk.
    if (study.isEmpty() || !IsUID(uid))
        throw std::runtime_error("Недопустимый UID исследования или изображения.");
    MakeFolder(imagesFolder + '/' + study);
    TDicomSaveOptions options;
    options.OfBatch = true;
    const TDicomAttribute *const pixels = image.Attributes().GetItem(0x7FE0, 0x0010);
    // The first frame's syntax is used for saving, which keeps the pixels in the form they came
    // in. Without frames the default of the options stands.
    if (pixels && !pixels->Frames().empty())
        options.TransferSyntax = pixels->Frames().front()->TransferSyntax();
    if (IsNativeSyntax(options.TransferSyntax)) // icons are unpacked for it
        RemoveUnreadableIcons(image.Attributes());
    image.SaveToFile(imagesFolder + '/' + StudyImageFile(study, uid), options);
}

bool HasStudyImages(const QString &imagesFolder, const QString &study)
{
    return !study.isEmpty() && !ListFiles(imagesFolder + '/' + study, "*.dcm").isEmpty();
}

void TImportFailures::Add(const QString &text)
{
    // Only the first text is kept; later ones just raise the count.
    if (FCount++ == 0)
        FFirst = text;
}

void TImportFailures::Add(const TImportFailures &more)
{
    // The first text of the other list is taken only while this one is empty, so the earliest
    // reason stays. With counts 2 and 3 the result is 5 and the text of the first list.
    if (FCount == 0)
        FFirst = more.FFirst;
    FCount += more.FCount;
}

QString TImportFailures::Text() const
{
    const QString text = "Ошибка импорта изображения.\r\n" + FFirst;
    return FCount > 1 ? text + QString("\r\nВсего не записано изображений: %1.").arg(FCount) : text;
}

TQuerySettings LoadQuerySettings()
{
    TIniFileKIV file(SettingsFile());
    TQuerySettings settings;
    // The default is the value the struct starts with, 1142, so it is defined in one place.
    settings.ServerPort = file.ReadInteger(SettingsSection, "ServerPort", settings.ServerPort);
    // The cut to 16 characters, the limit for an AE title in DICOM, applies to a stored title as
    // well as to the default one. Saving does not cut, so a longer title is shortened when it is
    // next loaded.
    settings.ServerAETitle =
        file.ReadString(SettingsSection, "ServerAETitle", FromAnsi(DicomImplementation().VersionName))
            .left(MaxTitleLength);
    settings.RemoteServerNameDef = file.ReadString(SettingsSection, "RemoteServerNameDef", {});
    return settings;
}

void SaveQuerySettings(const TQuerySettings &settings)
{
    TIniFileKIV file(SettingsFile());
    file.WriteInteger(SettingsSection, "ServerPort", settings.ServerPort);
    file.WriteString(SettingsSection, "ServerAETitle", settings.ServerAETitle);
    file.WriteString(SettingsSection, "RemoteServerNameDef", settings.RemoteServerNameDef);
    file.Save();
}

QString StudyImagesFolder()
{
    const QString setting =
        TIniFileKIV(SettingsFile()).ReadString(SettingsSection, "PathFilesImages", DefaultFolder);
    const QString folder = LocalPath(setting, DataFolder());
    const QString own[] = {ProgramFolder(), DataFolder(), LocalDBImagesRoot()};
    // The default folder replaces a setting that gives no path, or one for which HoldsFolder
    // reports the program's, the data or the local images' folder.
    const bool isUsable = !folder.isEmpty() && std::ranges::none_of(own, [&](const QString &path) {
        return HoldsFolder(folder, path);
    });
    return isUsable ? folder : DataFolder() + '/' + DefaultFolder;
}

QString OwnStudyImagesFolder()
{
    // One entry for each parent folder, kept until the process ends. When the setting changes, a
    // new folder is made below the new parent, and the old one stays held for studies already
    // there.
    static std::map<QString, std::unique_ptr<TProcessFolder>> folders;
    const QString parent = StudyImagesFolder();
    MakeFolder(parent);
    std::unique_ptr<TProcessFolder> &folder = folders[parent];
    // The folder may have been deleted from outside since the last call; then a new one is made,
    // and its path may differ from the one returned before.
    if (!folder || !QFileInfo::exists(folder->Path()))
        folder = std::make_unique<TProcessFolder>(parent, QStringList(StudyFolders));
    return folder->Path();
}
