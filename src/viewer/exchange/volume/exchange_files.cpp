/*
 * Exports images as numbered DICOM files into one shared folder and writes an XML job that lists
 * them for another program. WriteExchangeFiles replaces the folder's files and returns a record
 * for each image; WriteTomTecJob nests these records by study and series. The nesting follows the
 * order of the records, so images should go through SortForTomTec before the export, and the job
 * is written after it.
 */
#include "viewer/exchange/volume/exchange_files.h"

#include "dicom/dataset.h"
#include "foundation/work_progress.h"
#include "image_model/study/study_item.h"
#include "platform/errors.h"
#include "platform/files/byte_stream.h"
#include "platform/files/folders.h"
#include "platform/files/paths.h"
#include "platform/text/code_page.h"

#include <QDir>
#include <QScopeGuard>
#include <QXmlStreamWriter>

#include <map>
#include <tuple>

namespace {

// Has a side effect: writing a job clears the results of the one before.
QString ResultsFolder(const char *name)
{
    const QString folder = ExchangeFolder() + '/' + name;
    ClearFolderFiles(folder, "*.*");
    return folder;
}

void WriteElement(QXmlStreamWriter &xml, const char *name, const char *attribute, const QString &value)
{
    xml.writeEmptyElement(name);
    xml.writeAttribute(attribute, value);
}

// Each file is compared only with the one before it, so equal series must stand together. Series
// A, A, B of one study give one STUDY with two SERIES; A, B, A would open A twice.
void WriteStudies(QXmlStreamWriter &xml, const std::vector<TExchangeFile> &files)
{
    const TExchangeFile *last = nullptr;
    for (const TExchangeFile &file : files) {
        const bool newStudy = !last || file.StudyDate != last->StudyDate || file.StudyUID != last->StudyUID;
        // A new study always starts a new series, even if the number and UID are the same.
        const bool newSeries =
            newStudy || file.NumberSerii != last->NumberSerii || file.SeriesUID != last->SeriesUID;
        // Elements close from the inside out: the series first, then the study if that has changed
        // too.
        if (last && newSeries)
            xml.writeEndElement();
        if (last && newStudy)
            xml.writeEndElement();
        if (newStudy) {
            xml.writeStartElement("STUDY");
            // Only the first study is marked active.
            if (!last)
                xml.writeAttribute("StudySelection", "active");
            xml.writeAttribute("StudyUID", file.StudyUID);
        }
        if (newSeries) {
            xml.writeStartElement("SERIES");
            xml.writeAttribute("SeriesUID", file.SeriesUID);
            xml.writeAttribute("RepositoryRoot", ExchangeFolder());
        }
        xml.writeEmptyElement("IMAGE");
        xml.writeAttribute("FileName", '/' + file.Name);
        xml.writeAttribute("InstanceUID", file.InstanceUID);
        last = &file;
    }
    // Closes the last series and study. Without files nothing was opened, and closing here would
    // end FILELIST too early.
    if (last) {
        xml.writeEndElement();
        xml.writeEndElement();
    }
}

} // namespace

QString ExchangeFolder()
{
    return DataFolder() + "/Images3D";
}

std::vector<TExchangeFile> WriteExchangeFiles(const std::vector<IIsobr> &images)
{
    const QString folder = ExchangeFolder();
    if (!QDir().mkpath(folder))
        throw EFileError(QString("Ошибка создания каталога \"%1\".").arg(folder).toStdString());
    ClearFolderFiles(folder, "*.*");
    // Covers every way out by an exception, so no partial export is left to be found.
    auto clear = qScopeGuard([&folder] { ClearFolderFiles(folder, "*.*"); }); // after a failure
    std::vector<TExchangeFile> files;
    TWorkProgress progress("3D обработка", static_cast<int>(images.size()));
    for (const IIsobr &image : images) {
        progress.StepOrCancel(image->GetProtocolPatientName());
        const TImgRef pixels(*image);
        // The first image becomes img0001.dcm. Four digits are a minimum: number 10000 gives
        // img10000.dcm.
        const QString name = QString::asprintf("img%.4d.dcm", static_cast<int>(files.size()) + 1);
        std::unique_ptr<TDicomDataset> object;
        progress.Run([&] { object = image->SaveToFileOfBatch(folder + '/' + name); });
        // The series number comes from the image and the UIDs from the saved dataset. An image
        // without a protocol gets the date 0.
        files.push_back({name, FromAnsi(object->StudyUID()), FromAnsi(object->SeriesUID()),
                         FromAnsi(object->ImageUID()),
                         image->Protocol() ? image->Protocol()->ProtocolData().DateTimeIssl : 0,
                         image->DataID().NumberSerii});
    }
    // From here on the files stay until the next export clears them.
    clear.dismiss();
    return files;
}

void SortForTomTec(std::vector<IIsobr> &images)
{
    std::map<QString, TDateTime> seriesDates; // one for each UID, or the order could contradict itself
    const auto dateOf = [](const IIsobr &image) {
        return image->Series() ? image->Series()->SeriesData().ImageDateTime : 0;
    };
    // The first image seen with a UID sets the date for its whole series; differing dates in later
    // images are ignored.
    for (const IIsobr &image : images)
        seriesDates.try_emplace(image->SeriesUID(), dateOf(image));
    const auto key = [&](const IIsobr &image) {
        const TImagesProtocolData2 study =
            image->Protocol() ? image->Protocol()->ProtocolData() : TImagesProtocolData2();
        const TIsobrDataID id = image->DataID();
        const QString series = image->SeriesUID();
        // Compared from left to right. The study UID parts two studies of the same time, and the
        // series UID parts series with equal number and date, so neither gets mixed. The lookup
        // cannot fail, as the map was filled from the same images.
        return std::tuple(study.DateTimeIssl, study.StudyUID, id.NumberSerii, seriesDates.at(series), series,
                          id.NumberIsobr, id.DateTime, image->SOPInstanceUID());
    };
    // Images with equal keys keep the order they came in.
    std::ranges::stable_sort(images, {}, key);
}

QString WriteTomTecJob(const std::vector<TExchangeFile> &files, int monitorNumber)
{
    QByteArray text = "<?xml version=\"1.0\"?>";
    QXmlStreamWriter xml(&text);
    xml.setAutoFormatting(true);
    xml.writeStartElement("FILELIST");
    xml.writeAttribute("Version", "1.0");
    xml.writeAttribute("Creator", FromAnsi(DicomImplementation().VersionName));
    WriteStudies(xml, files);
    WriteElement(xml, "STORESCP", "Path", ResultsFolder("StoreSCP"));
    WriteElement(xml, "WINDOW", "Monitor", QString::number(monitorNumber));
    WriteElement(xml, "MMTEXPORT", "Path", ResultsFolder("MMTExport"));
    xml.writeEndElement();

    // The job lies among the images, so an export made after it would clear it as well.
    const QString fileName = ExchangeFolder() + "/TT.xml";
    WriteWholeFile(fileName, text);
    return fileName;
}
