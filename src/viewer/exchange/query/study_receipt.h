#pragma once

#include "viewer/exchange/query/study_folders.h"

#include <map>
#include <mutex>
#include <set>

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
    void ImageFailed(const QString &reason);

    int Transfers() const;       // images that have come, each time that they did
    int Images() const;          // without those that came again
    QStringList Folders() const; // where they lie: an image is filed with its own patient
    TImportFailures Failures() const;
    // Says that they came with another patient's ID than the archive has listed; else empty.
    QString OtherPatientText() const;

private:
    const QString FStudy, FPatientID;
    mutable std::mutex FLock;
    int FTransfers = 0;
    std::set<std::string> FImages;
    std::map<QString, QString> FPatientIDs; // by folders
    TImportFailures FFailures;
};
