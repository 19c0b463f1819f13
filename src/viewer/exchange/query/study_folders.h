#pragma once

#include "dicom/dataset.h"

#include <QString>

#include <vector>

// Where the studies that archives send lie until they are opened: each in a folder of its own
// below the folder of retrieved images. Its name also tells one study from another.

// Empty when the UID is none: it comes from the peer.
QString StudyFolderName(const QString &studyUID, const QString &patientID);
QString StudyFolderName(const TDicomDataset &image);
QString PatientIDOf(const TDicomDataset &image);
// Archives list a study under the patient's ID of today, its images may have an older one.
bool AreOfOneStudy(const QString &folder, const QString &other);
QString StudyImageFile(const QString &study, const QString &imageUID); // below the folder of images
// Into its study's folder, as it came. Raises when it has no valid UIDs.
void SaveStudyImage(TDicomDataset &image, const QString &imagesFolder);
bool HasStudyImages(const QString &imagesFolder, const QString &study);

// The images of one transfer that could not be written. The user hears of them once.
class TImportFailures {
public:
    void Add(const QString &text); // of one image
    void Add(const TImportFailures &more);
    bool IsEmpty() const { return FCount == 0; }
    int Count() const { return FCount; }
    QString Text() const;

private:
    int FCount = 0;
    QString FFirst;
};

struct TQuerySettings {
    int ServerPort = 1142;
    QString ServerAETitle;       // ours, for every request and as the destination of a C-MOVE
    QString RemoteServerNameDef; // the archive that is chosen at first
};

TQuerySettings LoadQuerySettings();
void SaveQuerySettings(const TQuerySettings &settings);
// A setting that names the program's own folders does not count.
QString StudyImagesFolder();
// Below it, this process's own until it ends: other programs delete what nobody holds.
QString OwnStudyImagesFolder();
