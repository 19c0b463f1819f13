#pragma once

#include "database/database_common.h"

class TDicomDataset;

// The index of DICOM objects by patient, study, series and image. Its entries name the image in
// the volumes that they belong to. Studies are named as by IProtocolItem's GetProtocolIDStr.
class TDatabasePACS : public TDatabaseCommon {
public:
    using TDatabaseCommon::TDatabaseCommon;

    // True for a new entry, false for one that was there; imageID is -1 when the archive has none.
    bool InsertImage(const TDicomDataset &dataset, const QString &studyID, std::int64_t &imageID);
    void UpdateImageDBID(std::int64_t imageID, const QString &imageDBID);
    void DeleteImage(const QString &imageDBID);

    static void DeleteProtocolImagesFromDicomDB(const QString &databaseName, const QString &studyID);
    // False for a study of another kind; a damaged number raises.
    static bool ExtractNumberKartNumberIsslFromRISStudyUID(const QString &studyID, int &numberKart,
                                                           int &numberIssl);
};
