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
    bool OfBatch = false;    // don't wait for the disk: SyncFolder does when all files are written
    int OnlyCurrentFrame = -1;
    bool SaveInfoAttrIfImplicit = true; // false: an implicit object is written as a bare data set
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
    // Events of the data set and of the meta information, with this object as sender.
    using TOnReadAttributeEvent = std::function<void(TDicomDataset &, TDicomAttribute &, std::int64_t)>;
    void SetOnReadAttribute(TOnReadAttributeEvent handler);
    void SetOnLoadFrame(TDicomAttributes::TNotifyEvent handler);
    void SetOnLoadFrameFinish(TDicomAttributes::TNotifyEvent handler);

    bool LoadFromStream(TByteStream &stream, bool keepStream, bool loadFrameInThread = false,
                        bool resetStreamPos = true);
    bool LoadFromFile(const QString &fileName, bool keepStream, bool loadFrameInThread = false);
    bool LoadFromStreamPDU(TByteStream &stream, std::int64_t position, int syntax);

    // The one that changes nothing: that of compressed pixels, else as the object came.
    int StoredSyntax() const;
    // Without options: Part 10, implicit little endian for an object that came so,
    // explicit little endian for every other, pixels decoded.
    void SaveToStream(TByteStream &stream);
    void SaveToStream(TByteStream &stream, const TDicomSaveOptions &options);
    void SaveToFile(const QString &fileName);
    void SaveToFile(const QString &fileName, const TDicomSaveOptions &options);
    void SaveDICOMDIRToFile(const QString &fileName);
    void SaveDICOMDIRToStream(TByteStream &stream);
    int BuildInfoAttributes(int syntax);

    // The stream that backs the frames. Only a file that the program made for this
    // object has its name here: it may be rewritten, and deleted with the object.
    void SetStreamAndFileName(std::unique_ptr<TByteStream> stream, const QString &fileName,
                              bool canBeDeleted);
    TByteStream *ImageStream() const { return FImageStream.get(); }
    const QString &ImageFilename() const { return FImageFilename; }
    bool DeleteImageFile() const { return FDeleteImageFile; }
    void LoadFramesToMemory(); // every frame that is still in its stream
    void ResetDataToStream();
    void DeleteStream();
    void ResaveToStream();
    void SaveAsRawFile(const QString &fileName);
    void SaveFramesAsRawFile(const QString &prefix);
    void GetScaleXY(double &scaleX, double &scaleY) const;

    std::string SpecificCharSet() const { return FAttributes->GetString(0x0008, 0x0005); } // all of them
    std::string PatientName() const { return Text(0x0010, 0x0010); }
    std::string PatientID() const { return Text(0x0010, 0x0020); }
    TDateTime PatientDateOfBirth() const; // from the age at the study when not given
    std::string PatientSex() const { return Text(0x0010, 0x0040); }
    std::string PatientComment() const { return Text(0x0010, 0x4000); }
    std::string StudyUID() const { return Text(0x0020, 0x000D); }
    std::string StudyID() const { return Text(0x0020, 0x0010); }
    TDateTime StudyDate() const { return FirstDate({0x0020, 0x0021, 0x0023, 0x0022}); }
    TDateTime StudyTime() const { return FirstDate({0x0030, 0x0031, 0x0033, 0x0032}); }
    std::string SeriesUID() const { return Text(0x0020, 0x000E); }
    int SeriesNumber() const { return FAttributes->getInteger(0x0020, 0x0011); }
    TDateTime SeriesDate() const { return FirstDate({0x0021}); }
    TDateTime SeriesTime() const { return FirstDate({0x0031}); }
    std::string ImageUID() const { return Text(0x0008, 0x0018); }
    std::string AccessionNumber() const; // with the blanks at its ends
    int ImageNumber() const { return FAttributes->getInteger(0x0020, 0x0013); }
    TDateTime ImageDate() const { return FirstDate({0x0023}); }
    TDateTime ImageTime() const { return FirstDate({0x0033}); }
    TDateTime AcquisitionDate() const { return FirstDate({0x0022}); }
    TDateTime AcquisitionTime() const { return FirstDate({0x0032}); }
    std::string Modality() const { return Text(0x0008, 0x0060); }
    int FramesCount() const;
    std::string SeriesDescription() const { return Text(0x0008, 0x103E); }
    std::string BodyPartExamine() const { return Text(0x0018, 0x0015); }
    std::string Kontrast() const { return Text(0x0018, 0x0010); }
    std::string InstitutName() const { return Text(0x0008, 0x0080); }
    std::string PatientOrientation() const { return Text(0x0020, 0x0020); }
    std::string ImageComment() const { return Text(0x0020, 0x4000); }

    // These change an element that has a value and add nothing.
    void SetSeriesUID(std::string_view value);
    void SetSeriesNumber(int value);
    void SetImageNumber(int value);

    bool UserModify = false;
    int CustomImageIndex = 0;

private:
    std::string Text(std::uint16_t group, std::uint16_t element) const;
    TDateTime FirstDate(std::initializer_list<std::uint16_t> elements) const; // of group 0008

    int PlainSyntax() const;
    void InstallHandlers();
    void ReadPart10(TByteStream &stream, bool keepStream, bool loadFrameInThread);
    void ReadBareDataSet(TByteStream &stream, bool keepStream, bool loadFrameInThread);
    void WriteMetaInformation(TByteStream &stream);
    std::int64_t WriteObject(TByteStream &stream, const TDicomSaveOptions &options);
    void BackFramesWith(TByteStream &stream, std::int64_t dataStart, int syntax);

    std::unique_ptr<TDicomAttributes> FAttributes, FInfoAttributes;
    std::unique_ptr<TByteStream> FImageStream;
    QString FImageFilename;
    bool FDeleteImageFile = false;
    TOnReadAttributeEvent FOnReadAttribute;
    TDicomAttributes::TNotifyEvent FOnLoadFrame, FOnLoadFrameFinish;
};
