#pragma once

#include "viewer/exchange/query/study_folders.h"

#include <map>
#include <mutex>
#include <set>

// Says that images of a study came with other patients' IDs than the archive has listed.
QString OtherPatientText(const QString &listed, const QStringList &others);

// What has come of one study that an archive was asked for. Filled by the threads that take its
// images, and read by all.
class TStudyReceipt {
public:
    TStudyReceipt(QString study, QString patientID)
        : FStudy(std::move(study)), FPatientID(std::move(patientID))
    {
    }

    const QString &Study() const { return FStudy; } // the name of its folder
    void ImageSaved(const TDicomDataset &image);
    void ImageFailed(const std::string &uid, const QString &reason); // no UID: nobody knows which

    int Transfers() const;       // images that have come, each time that they did
    int Images() const;          // without those that came again
    bool LacksRefused() const;   // an image could not be kept, and has not come again since
    QStringList Folders() const; // where they lie: an image is filed with its own patient
    std::set<QString> Files() const;
    TImportFailures Failures() const;
    // Says that they came with another patient's ID than the archive has listed; else empty.
    QString OtherPatientText() const;

private:
    const QString FStudy, FPatientID;
    mutable std::mutex FLock;
    int FTransfers = 0;
    std::map<std::string, QString> FImages; // their folders, by UIDs
    std::set<std::string> FRefused;
    std::map<QString, QString> FPatientIDs; // by folders
    TImportFailures FFailures;
};
