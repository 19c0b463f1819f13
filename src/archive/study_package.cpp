/*
 * Reads and writes the two tables that describe a package of studies, Protocols.cds and
 * Images.cds. The writer gathers rows in memory: AddStudy settles a study's numbers, AddImage
 * links an image to them and hands out the path for its file, and Save writes both tables. The
 * image files themselves are not written here. Images refer to their study by the pair NumberKart
 * and NumberIssl, which must therefore be unique within a package.
 */
#include "archive/study_package.h"

#include "database/client_dataset.h"
#include "platform/files/folders.h"

#include <QDateTime>

#include <algorithm>
#include <stdexcept>

namespace {

// Readers and writer find these columns by name, so a renamed one must change in all three places.
// ImagesPath is calculated, and Save gives it no value.
const std::vector<TFieldDef> StudyColumns{
    {"NumberKart", ftInteger}, {"NumberIssl", ftInteger},
    {"FIO", ftString, 60},     {"DateRoshd", ftDateTime},
    {"Pol", ftString, 1},      {"DateTimeIssl", ftDateTime},
    {"StudyType", ftInteger},  {"Vrath", ftString, 40},
    {"Protocol", ftBlob},      {"ImagesPath", ftString, 40, fkInternalCalc}};

const std::vector<TFieldDef> ImageColumns{
    {"NumberKart", ftInteger},   {"NumberIssl", ftInteger}, {"NumberSerii", ftInteger},
    {"NumberIsobr", ftInteger},  {"IsobrID", ftInteger},    {"DateTime", ftDateTime},
    {"FileName", ftString, 120}, {"ImageProp", ftBlob},     {"IndexInProtocolList", ftInteger}};

template <class T, class TRead>
std::vector<T> ReadTable(const QString &fileName, TRead &&readRow)
{
    TkivClientDataSet table;
    table.LoadFromFile(fileName);
    std::vector<T> rows;
    rows.reserve(static_cast<std::size_t>(table.RecordCount()));
    for (table.First(); !table.Eof(); table.Next())
        rows.push_back(readRow(table));
    return rows;
}

using TRow = std::initializer_list<std::pair<const char *, QVariant>>;

// The list refers to temporaries that live only until the end of the call, so it must be used up
// here and not kept.
void AppendRow(TkivClientDataSet &table, TRow values)
{
    table.Append();
    for (const auto &[name, value] : values)
        table.FieldByName(name).SetValue(value);
    table.Post();
}

void SaveTable(TkivClientDataSet &table, const QString &fileName)
{
    // As in Delphi's TClientDataSet, appended rows are first held as changes; merging makes them
    // plain data before the file is written.
    table.MergeChangeLog();
    table.SaveToFile(fileName);
}

} // namespace

std::vector<TPackageStudy> ReadPackageStudies(const QString &fileName)
{
    return ReadTable<TPackageStudy>(fileName, [](const TkivClientDataSet &row) -> TPackageStudy {
        // The values are matched by position, not by name: two integers swapped here would still
        // compile.
        return {row.FieldByName("NumberKart").AsInteger(), row.FieldByName("NumberIssl").AsInteger(),
                row.FieldByName("FIO").AsString(),         row.FieldByName("DateRoshd").AsDateTime(),
                row.FieldByName("Pol").AsString(),         row.FieldByName("DateTimeIssl").AsDateTime(),
                row.FieldByName("StudyType").AsInteger(),  row.FieldByName("Vrath").AsString()};
    });
}

std::vector<TPackageImage> ReadPackageImages(const QString &fileName)
{
    return ReadTable<TPackageImage>(fileName, [](const TkivClientDataSet &row) -> TPackageImage {
        // ImageProp is taken as raw bytes, so zeros inside it survive. FileName comes back as
        // stored, relative and with the writer's backslash.
        return {row.FieldByName("NumberKart").AsInteger(),
                row.FieldByName("NumberIssl").AsInteger(),
                row.FieldByName("NumberSerii").AsInteger(),
                row.FieldByName("NumberIsobr").AsInteger(),
                row.FieldByName("DateTime").AsDateTime(),
                row.FieldByName("FileName").AsString(),
                row.FieldByName("ImageProp").AsBytes().toStdString(),
                row.FieldByName("IndexInProtocolList").AsInteger()};
    });
}

// The image folder is named after the hour, "24030514" for 5 March 2024, 14:30. The name is taken
// once, so a run that lasts past the hour stays in one folder.
TStudyPackageWriter::TStudyPackageWriter(const QString &folder)
    : FFolder(folder), FImageFolder(QDateTime::currentDateTime().toString("yyMMddHH"))
{
    MakeFolder(FFolder + '/' + FImageFolder);
}

bool TStudyPackageWriter::HasStudy(const TPackageStudy &study) const
{
    return std::ranges::any_of(FStudies, [&study](const TPackageStudy &known) {
        return known.NumberKart == study.NumberKart && known.NumberIssl == study.NumberIssl;
    });
}

TPackageStudy TStudyPackageWriter::AddStudy(TPackageStudy study)
{
    // If 7/1 is taken and the highest NumberKart is 9, the study becomes 10/1, a pair that cannot
    // be in the list yet. Callers must pass the returned copy to AddImage, or the images would go
    // to the study that had the numbers first. The list is not empty here, as max requires,
    // because HasStudy found a match.
    if (HasStudy(study))
        study.NumberKart = std::ranges::max(FStudies, {}, &TPackageStudy::NumberKart).NumberKart + 1;
    FStudies.push_back(study);
    return study;
}

QString TStudyPackageWriter::AddImage(const TPackageStudy &study, TPackageImage image)
{
    // A study that was not added before is entered under its own numbers, without the renumbering
    // of AddStudy.
    if (!HasStudy(study))
        FStudies.push_back(study);
    image.NumberKart = study.NumberKart;
    image.NumberIssl = study.NumberIssl;
    // Numbered through all studies of the package, from "00000001". The name is made before the
    // image is appended, hence the + 1.
    const QString name = QString("%1").arg(FImages.size() + 1, 8, 10, QChar('0'));
    // The table gets a path relative to the package with a backslash, such as "24030514\00000001",
    // while the caller gets the full path with slashes.
    image.FileName = FImageFolder + '\\' + name;
    FImages.push_back(std::move(image));
    return FFolder + '/' + FImageFolder + '/' + name;
}

void TStudyPackageWriter::Save() const
{
    TkivClientDataSet studies, images;
    studies.SetFieldDefs(StudyColumns);
    studies.CreateDataSet();
    // Orders the studies by their key; the images below get no index.
    studies.SetIndexFieldNames("NumberKart;NumberIssl");
    for (const TPackageStudy &study : FStudies)
        AppendRow(studies, {{"NumberKart", study.NumberKart},
                            {"NumberIssl", study.NumberIssl},
                            {"FIO", study.FIO},
                            {"DateRoshd", study.DateRoshd},
                            {"Pol", study.Pol},
                            {"DateTimeIssl", study.DateTimeIssl},
                            {"StudyType", study.StudyType},
                            {"Vrath", study.Vrath},
                            {"Protocol", QByteArray()}});
    SaveTable(studies, FFolder + "/Protocols.cds");

    images.SetFieldDefs(ImageColumns);
    images.CreateDataSet();
    // FImages already has the final study numbers and file names from AddImage, so the rows are
    // copied unchanged.
    for (const TPackageImage &image : FImages)
        AppendRow(images, {{"NumberKart", image.NumberKart},
                           {"NumberIssl", image.NumberIssl},
                           {"NumberSerii", image.NumberSerii},
                           {"NumberIsobr", image.NumberIsobr},
                           {"DateTime", image.DateTime},
                           {"FileName", image.FileName},
                           {"ImageProp", QByteArray::fromStdString(image.ImageProp)},
                           {"IndexInProtocolList", image.IndexInProtocolList}});
    SaveTable(images, FFolder + "/Images.cds");
}
