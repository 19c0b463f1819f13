#pragma once

#include "archive/study_package.h"
#include "dicom/dicomdir_records.h"
#include "image_model/image/isobr.h"

#include <map>

class TLexemImages;

// A study package with everything that shows it: the images with their measurements, the tables
// that list them, a DICOMDIR and this program. It goes into an empty folder.
class TStudyPackageExport {
public:
    // Raises when there is no program to copy.
    TStudyPackageExport(const QString &folder, bool isAnonymous);

    void AddImage(const IIsobr &image); // from any thread
    void AddLexems(TLexemImages &lexems);
    QString Save(); // after the last image, from any thread; returns the program's name

private:
    const QString FFolder, FProgram;
    const bool FIsAnonymous;
    TStudyPackageWriter FPackage;
    TDicomDirRecords FDirectory;
    std::map<IProtocolItem, TPackageStudy> FStudies;
};

// The package as it goes on a disc. The document is the study's protocol, and is left out where
// patients have no names.
void WriteStudyPackage(const QString &folder, const std::vector<IIsobr> &images, TLexemImages &lexems,
                       const QByteArray &protocolDocument);
