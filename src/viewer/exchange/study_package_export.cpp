#include "viewer/exchange/study_package_export.h"

#include "archive/study_package.h"
#include "dicom/dicomdir_records.h"
#include "foundation/run_program.h"
#include "foundation/work_progress.h"
#include "image_model/image/study_item.h"
#include "platform/code_page.h"
#include "platform/errors.h"
#include "platform/folders.h"
#include "viewer/module/lexem_images.h"

#include <QCoreApplication>
#include <QDir>
#include <QFile>
#include <QFileInfo>

#include <map>

namespace {

const QString ViewerName = "kzImageViewer";
constexpr int LexemTextSize = 255;

TPackageStudy StudyRecord(const IProtocolItem &item)
{
    const TImagesProtocolData2 &study = item->ProtocolData();
    return {study.NumberKartProt, study.NumberIsslProt, ShownPatientName(item), study.PatientDateOfBirth,
            study.PatientSex,     study.DateTimeIssl,   study.StudyType,        study.Vrath};
}

TPackageImage ImageRecord(TIsobr &image)
{
    const TIsobrDataID id = image.DataID();
    TPackageImage record;
    record.NumberSerii = id.NumberSerii;
    record.NumberIsobr = id.NumberIsobr;
    record.DateTime = id.DateTime;
    record.ImageProp = image.ImagePropertiesSaveCD();
    record.IndexInProtocolList = image.Protocol()->SerialNumber();
    return record;
}

void WriteImages(const QString &folder, const std::vector<IIsobr> &images)
{
    TStudyPackageWriter package(folder);
    TDicomDirRecords directory;
    std::map<IProtocolItem, TPackageStudy> studies;
    TWorkProgress progress("Запись исследований", static_cast<int>(images.size()));
    for (const IIsobr &image : images) {
        const IProtocolItem item = image->Protocol();
        progress.StepOrCancel(ShownPatientName(item));
        const TImgRef pixels(*image);
        if (!studies.contains(item))
            studies[item] = package.AddStudy(StudyRecord(item));
        const QString file = package.AddImage(studies[item], ImageRecord(*image));
        directory.AddDicomDirImageRecords(*image->SaveToFileOfBatch(file),
                                          ToAnsi(QDir(folder).relativeFilePath(file).replace('/', '\\')));
    }
    package.Save();
    directory.SaveToFile(folder + "/DICOMDIR");
}

void WriteLexems(const QString &fileName, TLexemImages &lexems)
{
    TkivClientDataSet table;
    table.SetFieldDefs({{"ID", ftInteger},
                        {"STUDY_OTDEL_ID", ftInteger},
                        {"LEXEM_GROUP", ftInteger},
                        {"LEXEM_TEXT", ftString, LexemTextSize},
                        {"NUMBERSORT", ftInteger},
                        {"INT1", ftInteger},
                        {"INT2", ftInteger},
                        {"FLOAT1", ftFloat},
                        {"FLOAT2", ftFloat},
                        {"BLOB_DATA", ftBlob}});
    table.CreateDataSet();
    TkivClientDataSet &source = lexems.DataSet();
    source.WithEachRecord([&] {
        table.Append();
        for (int i = 0; i < table.FieldCount(); ++i)
            if (const TField *const field = source.FindField(table.Fields(i).Name()))
                table.Fields(i).SetValue(field->Value());
        table.Post();
    });
    table.MergeChangeLog();
    table.SaveToFile(fileName);
}

void WriteBytes(const QString &fileName, const QByteArray &bytes)
{
    TFileStream file(fileName, TFileMode::Replace);
    file.Write(bytes.constData(), static_cast<std::size_t>(bytes.size()));
    file.Commit();
}

// The names are those that older discs have, so that whoever starts them by hand finds them.
void WriteProgram(const QString &folder)
{
    QString program = FindProgramBeside(ViewerName);
    if (program.isEmpty())
        program = FindProgramBeside("zulImageViewer");
    const QString name = program.isEmpty() ? ViewerName + ".exe" : QFileInfo(program).fileName();
    if (program.isEmpty())
        program = QCoreApplication::applicationFilePath();
    QFile source(program);
    if (!source.copy(folder + '/' + name))
        throw EFileError(QString("Не удалось скопировать программу \"%1\".\r\n%2")
                             .arg(program, source.errorString())
                             .toStdString());
    WriteBytes(folder + "/Autorun.inf",
               QString("[AutoRun]\r\nopen=" + name + "\r\nicon=" + name + ",0\r\n").toLatin1());
}

} // namespace

void WriteStudyPackage(const QString &folder, const std::vector<IIsobr> &images, TLexemImages &lexems,
                       const QByteArray &protocolDocument)
{
    WriteImages(folder, images);
    WriteLexems(folder + "/lex_img.cds", lexems);
    WriteProgram(folder);
    if (!protocolDocument.isEmpty() && !PatientAnonymization)
        WriteBytes(folder + "/protocol.pdf", protocolDocument);
    SyncFolder(folder);
}
