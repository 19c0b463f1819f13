#pragma once

#include "platform/date_time.h"

#include <QString>

#include <string>
#include <vector>

// A study package: DICOM files and two tables that list them, "Protocols.cds" and
// "Images.cds", in one folder. It travels on a disc or by mail, with or without the program.

struct TPackageStudy {
    int NumberKart = 0, NumberIssl = 0; // name the study in both tables
    QString FIO{};
    TDateTime DateRoshd = 0;
    QString Pol{};
    TDateTime DateTimeIssl = 0;
    int StudyType = 0;
    QString Vrath{};
};

struct TPackageImage {
    int NumberKart = 0, NumberIssl = 0;
    int NumberSerii = 0, NumberIsobr = 0;
    TDateTime DateTime = 0;
    QString FileName{};      // from the package's folder, parts separated by "\"
    std::string ImageProp{}; // see TIsobr::ImageProperties
    int IndexInProtocolList = 0;
};

// Damaged tables raise.
std::vector<TPackageStudy> ReadPackageStudies(const QString &fileName);
std::vector<TPackageImage> ReadPackageImages(const QString &fileName);

class TStudyPackageWriter {
public:
    // The folder is made when missing; what lies in it stays unless a name is used again.
    explicit TStudyPackageWriter(const QString &folder);

    // Lists the study: two of the same numbers are two studies, one of which gets free ones. Its
    // images are added with the result.
    TPackageStudy AddStudy(TPackageStudy study);
    // Lists the image, and its study when that is new, and gives it its file name: the caller writes a DICOM
    // file there.
    QString AddImage(const TPackageStudy &study, TPackageImage image);
    // Writes the tables, after the last image.
    void Save() const;

private:
    bool HasStudy(const TPackageStudy &study) const; // one of these numbers

    const QString FFolder, FImageFolder;
    std::vector<TPackageStudy> FStudies;
    std::vector<TPackageImage> FImages;
};
