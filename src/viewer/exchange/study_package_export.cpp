/*
 * Fills a folder with a set of studies that can be viewed from it: image files, their tables, a
 * DICOMDIR, the viewer program and an autorun file. WriteStudyPackage passes the images one by one
 * to AddImage, which saves each file and gathers its entries. Save then writes the gathered tables
 * and the DICOMDIR and copies the program. The anonymity flag is read once and handed on, so all
 * records and image files are made under the same setting.
 */
#include "viewer/exchange/study_package_export.h"

#include "foundation/run_program.h"
#include "foundation/work_progress.h"
#include "image_model/study/study_item.h"
#include "platform/errors.h"
#include "platform/text/code_page.h"
#include "viewer/exchange/images_without_data.h"
#include "viewer/exchange/nameless_export.h"
#include "viewer/module/lexem_images.h"

#include <QCoreApplication>
#include <QDir>
#include <QFile>
#include <QFileInfo>

namespace {

// As older discs name it, so that whoever starts it by hand finds it.
const QString ViewerName = "kzImageViewer", OtherViewerName = "zulImageViewer";

TPackageStudy StudyRecord(const IProtocolItem &item, bool isAnonymous)
{
    const TImagesProtocolData2 &study = item->ProtocolData();
    // A null character would otherwise become a string of length one instead of an empty one.
    const QString sex = study.PatientSex.isNull() ? QString() : QString(study.PatientSex);
    return {study.NumberKartProt,
            study.NumberIsslProt,
            ShownPatientName(study.PatientName, isAnonymous),
            study.PatientDateOfBirth,
            sex,
            study.DateTimeIssl,
            study.StudyType,
            study.Vrath};
}

TPackageImage ImageRecord(TIsobr &image, bool isAnonymous)
{
    const TIsobrDataID id = image.DataID();
    TPackageImage record;
    record.NumberSerii = id.NumberSerii;
    record.NumberIsobr = id.NumberIsobr;
    record.DateTime = id.DateTime;
    record.ImageProp = image.ImagePropertiesSaveCD(isAnonymous);
    record.IndexInProtocolList = image.Protocol()->SerialNumber();
    return record;
}

// The names are tried in this order and the first program found is taken.
QString FindViewerProgram()
{
    for (const QString &name : {ViewerName, OtherViewerName, QString("image_viewer")})
        if (const QString program = FindProgramBeside(name); !program.isEmpty())
            return program;
    const QString folder = QCoreApplication::applicationDirPath() + '/';
    throw EFileError(QString("Модуль анализа изображений \"%1\" или \"%2\" не найден.")
                         .arg(folder + OtherViewerName + ".exe", folder + ViewerName + ".exe")
                         .toStdString());
}

// Returns its name there.
QString CopyViewerProgram(const QString &program, const QString &folder)
{
    QString name = QFileInfo(program).fileName();
    // image_viewer.exe is copied as kzImageViewer.exe; a program under either of the other names
    // keeps its own.
    if (name.startsWith("image_viewer"))
        name = ViewerName + ".exe";
    const QString copy = folder + '/' + name;
    CopyWholeFile(program, copy);
    QFile::setPermissions(copy, QFile::permissions(program)); // not every disk keeps them
    return name;
}

} // namespace

// Members are initialised in the order of their declaration, so a missing program raises before
// the package writer is made.
TStudyPackageExport::TStudyPackageExport(const QString &folder, bool isAnonymous)
    : FFolder(folder), FProgram(FindViewerProgram()), FIsAnonymous(isAnonymous), FPackage(folder)
{
}

void TStudyPackageExport::AddImage(const IIsobr &image)
{
    // Tested before the study is registered, so a study with no image that may leave gets no
    // record.
    if (!MayLeave(image, FIsAnonymous))
        return;
    const IProtocolItem item = image->Protocol();
    // Not used by name, but held until the file is saved.
    const TImgRef pixels(*image);
    // A study is added with its first image, and the record kept here serves the later ones.
    // Without the test it would be added again for each image.
    if (!FStudies.contains(item))
        FStudies[item] = FPackage.AddStudy(StudyRecord(item, FIsAnonymous));
    const QString file = FPackage.AddImage(FStudies[item], ImageRecord(*image, FIsAnonymous));
    // The records are made from the dataset that saving returns, so they describe the file as
    // written. DICOMDIR wants paths relative to its folder with backslashes: "A/1.dcm" is listed
    // as "A\1.dcm".
    FDirectory.AddDicomDirImageRecords(*image->SaveToFileOfBatch(file, FIsAnonymous),
                                       ToAnsi(QDir(FFolder).relativeFilePath(file).replace('/', '\\')));
}

void TStudyPackageExport::AddLexems(TLexemImages &lexems)
{
    lexems.WritePackageFile(FFolder + "/lex_img.cds");
}

QString TStudyPackageExport::Save()
{
    FPackage.Save();
    FDirectory.SaveToFile(FFolder + "/DICOMDIR");
    return CopyViewerProgram(FProgram, FFolder);
}

void WriteStudyPackage(const QString &folder, const std::vector<IIsobr> &images, TLexemImages &lexems,
                       const QByteArray &protocolDocument)
{
    const bool isAnonymous = PatientAnonymization;
    TStudyPackageExport package(folder, isAnonymous);
    // Filtered first, so that the progress counts only images that are handed to the package.
    const std::vector<IIsobr> leaving = LeaveImagesWithoutDataOut(images);
    TWorkProgress progress("Запись исследований", static_cast<int>(leaving.size()));
    for (const IIsobr &image : leaving) {
        progress.StepOrCancel(ShownPatientName(image->Protocol()));
        progress.Run([&] { package.AddImage(image); });
    }
    package.AddLexems(lexems);
    // The autorun file needs the name that Save returns, which may differ from that of the program
    // found. The ",0" picks the program's first icon.
    progress.Run([&] {
        const QString program = package.Save();
        WriteWholeFile(folder + "/Autorun.inf",
                       QString("[AutoRun]\r\nopen=" + program + "\r\nicon=" + program + ",0\r\n").toLatin1(),
                       TFileMode::ReplaceUnsynced);
        if (!protocolDocument.isEmpty() && !isAnonymous)
            WriteWholeFile(folder + "/protocol.pdf", protocolDocument, TFileMode::ReplaceUnsynced);
    });
    // Comes last because the files above are written unsynced.
    progress.SyncOrCancel(folder);
}
