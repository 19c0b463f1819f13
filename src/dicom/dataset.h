#pragma once

#include "dicom/element_list.h"
#include "dicom/transfer_syntax.h"

#include <QString>

// Identify this implementation in every file and association; set once at start-up.
struct TDicomImplementation {
    std::string ClassUID;
    std::string VersionName;
};
TDicomImplementation &DicomImplementation();

struct TDicomSaveOptions {
    bool isPart10 = true;
    int TransferSyntax = tsExplicitLittle;
    int Quality = 100;
    bool KeepStream = false; // the new file goes on to back the frames
    bool MustDelete = false; // with KeepStream: the file goes with the object
    int OnlyCurrentFrame = -1;
    bool SaveInfoAttrIfImplicit = true; // false: implicit files are bare data sets
};

// One DICOM object: data set, file meta information, and the file that may
// still hold its frames. Failed loads and saves raise; a failed save leaves the
// old file as it was.
class TDicomDataset {
public:
    TDicomDataset();
    explicit TDicomDataset(std::unique_ptr<TDicomAttributes> data);
    ~TDicomDataset();

    TDicomAttributes &Attributes() const { return *FAttributes; }
    TDicomAttributes &InfoAttributes() const { return *FInfoAttributes; }
    std::unique_ptr<TDicomAttributes> RecreateAttributes(); // hands the old list over

    bool LoadFromStream(TByteStream &stream, bool keepStream, bool loadFrameInThread = false,
                        bool resetStreamPos = true);
    bool LoadFromFile(const QString &fileName, bool keepStream, bool loadFrameInThread = false);
    bool LoadFromStreamPDU(TByteStream &stream, std::int64_t position, int syntax);

    // Without options: Part 10, implicit little endian for an object that came so,
    // explicit little endian for every other, pixels decoded.
    void SaveToStream(TByteStream &stream);
    void SaveToStream(TByteStream &stream, const TDicomSaveOptions &options);
    void SaveToFile(const QString &fileName);
    void SaveToFile(const QString &fileName, const TDicomSaveOptions &options);
    void SaveDICOMDIRToFile(const QString &fileName);
    void SaveDICOMDIRToStream(TByteStream &stream);
    int BuildInfoAttributes(int syntax);

    void SetStreamAndFileName(std::unique_ptr<TByteStream> stream, const QString &fileName, bool canBeDeleted);
    TByteStream *ImageStream() const { return FImageStream.get(); }
    const QString &ImageFilename() const { return FImageFilename; }
    void LoadFramesToMemory(); // every frame that is still in its stream
    void ResetDataToStream();
    void DeleteStream();
    void ResaveToStream();
    void SaveAsRawFile(const QString &fileName);
    void SaveFramesAsRawFile(const QString &prefix);
    void GetScaleXY(double &scaleX, double &scaleY) const;

    std::string SpecificCharSet() const;
    std::string PatientName() const;
    std::string PatientID() const;
    TDateTime PatientDateOfBirth() const;
    std::string PatientSex() const;
    std::string PatientComment() const;
    std::string StudyUID() const;
    std::string StudyID() const;
    TDateTime StudyDate() const;
    TDateTime StudyTime() const;
    std::string SeriesUID() const;
    void SetSeriesUID(std::string_view value);
    int SeriesNumber() const;
    void SetSeriesNumber(int value);
    TDateTime SeriesDate() const;
    TDateTime SeriesTime() const;
    std::string ImageUID() const;
    std::string AccessionNumber() const;
    int ImageNumber() const;
    void SetImageNumber(int value);
    TDateTime ImageDate() const;
    TDateTime ImageTime() const;
    TDateTime AcquisitionDate() const;
    TDateTime AcquisitionTime() const;
    std::string Modality() const;
    int FramesCount() const;
    std::string SeriesDescription() const;
    std::string BodyPartExamine() const;
    std::string Kontrast() const;
    std::string InstitutName() const;
    std::string PatientOrientation() const;
    std::string ImageComment() const;

    bool UserModify = false;
    int CustomImageIndex = 0;

private:
    std::unique_ptr<TDicomAttributes> FAttributes, FInfoAttributes;
    std::unique_ptr<TByteStream> FImageStream;
    QString FImageFilename;
    bool FDeleteImageFile = false;
};
