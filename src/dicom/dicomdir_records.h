#pragma once

#include "dicom/dataset.h"

// The directory of a set of DICOM files: patients, their studies, series and images. Whatever
// order the images come in, each lies under its own patient.
class TDicomDirRecords {
public:
    TDicomDirRecords();
    ~TDicomDirRecords();

    // An image as it was written. The file ID is its path from the directory's folder, with "\"
    // between the parts.
    void AddDicomDirImageRecords(const TDicomDataset &image, std::string_view fileID);
    void SaveToFile(const QString &fileName);

private:
    struct TRecord;
    using TRecords = std::vector<TRecord>;

    // The record with that key, or a new one filled with what such records have of the image.
    static TRecord &FindAdd(TRecords &records, std::string_view type, const std::string &key,
                            const TDicomAttributes &image);
    static void AppendTo(TDicomAttribute &sequence, TRecords &records);

    TRecords FPatients;
};
