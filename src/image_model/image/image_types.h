#pragma once

#include "foundation/protocol_id.h"
#include "image_model/geometry/geometry3d.h"
#include "image_model/geometry/view_area.h"
#include "platform/date_time.h"
#include "platform/files/byte_stream.h"

#include <QString>

#include <algorithm>
#include <cstdint>
#include <limits>
#include <string>
#include <vector>

// The records and enumerations that images, loaders and windows exchange.
// Enumerations keep their order: the numbers are stored.

enum TPaletteType : std::uint8_t {
    tpGray,
    tpInvers,
    tp3Color,
    tp5Color,
    tp8Color,
    tpFlow,
    tpRedYellow,
    tpCustom
};
enum TldbImageState : std::uint8_t { isSavedToServer, isImportedTemporary };
enum TPhotometricInterpretation : std::uint8_t {
    piUnknown,
    piMonochrome1,
    piMonochrome2,
    piRGB,
    piARGB,
    piYBR_FULL_422,
    piYBR_PARTIAL_422,
    piYBR_FULL,
    piCMYK
};
enum TDicomImageDataType : std::uint8_t {
    ditImage,
    ditOther,
    ditStructuredReport,
    ditSegmentationData,
    ditPDFData,
    ditStructuredReportWithImage
};
enum TMPRtype : std::uint8_t { mprAxial, mprCoronar, mprSagital };
enum TMGImageType : std::uint8_t { mgNone, mgRCC, mgLCC, mgRMLO, mgLMLO };
enum TImageProcessProc : std::uint8_t {
    ipRotate90Right,
    ipMirrorX,
    ipFragment,
    ipFilter,
    ipRotate90Left,
    ipMirrorY
};
enum TImageRotateMode : std::uint8_t { rtmRight, rtmLeft };
enum TImageMirrorMode : std::uint8_t { mrX, mrY }; // left and right, top and bottom
enum TDicomQRSendMode : std::uint8_t { smCMove, smCGet };
enum TFormatExportDicomFiles : std::uint8_t { dffExplicit, dffImplicit, dffPacked };
enum TErrorAction : std::uint8_t { eaRetry, eaIgnore, eaAbort };
enum TliErrorCode : std::uint8_t { liecOther, liecProtocolNotFound, liecErrorLoadLocalDB };
using TDiagnostProtocolType = int; // the host's code of a study's kind, 0 to 12

// A palette entry as it lies in a 32-bit pixel.
struct TRGBQuad {
    std::uint8_t Blue = 0, Green = 0, Red = 0, Reserved = 0;
    bool operator==(const TRGBQuad &) const = default;
};
using TRGBPalette = std::vector<TRGBQuad>; // empty: none
using TLUTData = std::vector<std::uint8_t>;

enum TImageOption : std::uint8_t { ioTurned = 0x80 }; // rows are columns of the picture the device gave

// Display state of an image. Pmin and Pmax are stored pixel values, the windows
// modality values; WCenter2 is kept minus RescaleIntercept.
struct TIsobrData {
    std::int32_t Pmax = 0, Pmin = 0;
    std::int32_t WWidth = 0, WCenter = 0;
    std::int32_t RescaleIntercept = 0;
    std::int8_t Jark = 0, Kontr = 0;
    std::uint8_t UrovenjThern = 0;
    TPaletteType TipPalette = tpGray;
    std::uint16_t TimeMS = 0;
    std::int8_t GammaCorr = 0;
    std::uint8_t ImageOptions = 0; // of TImageOption; others are kept
    std::int32_t WWidth2 = 0, WCenter2 = 0;
};

// Damaged files hold any numbers.
constexpr std::int32_t AddLevels(std::int64_t a, std::int64_t b)
{
    constexpr std::int64_t lowest = std::numeric_limits<std::int32_t>::min(),
                           highest = std::numeric_limits<std::int32_t>::max();
    return static_cast<std::int32_t>(std::clamp(a + b, lowest, highest));
}

struct TPaletteData {
    TPaletteType TypPalette = tpGray;
    std::int8_t Jark = 0, Kontr = 0;
    std::uint8_t UrovenjThern = 0;
    std::int8_t GammaCorr = 0;
    bool operator==(const TPaletteData &) const = default;
};

inline TPaletteData PaletteOf(const TIsobrData &data)
{
    return {data.TipPalette, data.Jark, data.Kontr, data.UrovenjThern, data.GammaCorr};
}

struct TIsobrDataID {
    int NumberSerii = 0, NumberIsobr = 0;
    TDateTime DateTime = 0;
    QString Marker{};
    int MGIndex = 0;
    int NumberPhase = 0;
};

struct TDicomHeaderData {
    QString SOPClassUID, SOPInstanceUID, RefSOPClassUID, RefSOPInstanceUID;
    QString PatientID, PacientName;
    TDateTime PatientDateOfBirth = 0;
    QString PatientOrientation, StudyID;
    TDateTime StudyDate = 0, StudyTime = 0;
    QString SeriesUID;
    int NumberSerii = 0;
    QString SeriesDescript;
    TDateTime AcquisitionDate = 0, AcquisitionTime = 0;
    int NumberImage = 0;
    TDateTime DateImage = 0, TimeImage = 0;
    QString Modality;
    bool PixelRepresentation = true; // true = unsigned, the reverse of the DICOM element
    ThxPoint3D ImagePosition;
    ThxDirectionCos ImageOrientation;
    double SliceLocation = 0, SliceThickness = 0, RescaleSlope = 1, RepetitionTime = 0, EchoTime = 0;
    QString Contrast;
    bool IsKontrast = false;
    QString InstitutName, ImageComment, ImageLaterality;
    TPhotometricInterpretation PhotometricInterpretation = piUnknown;
};

struct TImagesProtocolData2 {
    int DatabaseID = 0;
    TProtocolType ProtocolType = ptProtUnknown;
    int NumberKartProt = 0, NumberIsslProt = 0; // card and study of the study record
    int NumberKartImg = 0, NumberIsslImg = 0;   // card and study its images are stored under
    TDiagnostProtocolType StudyType = 0;
    QString StudyTypeName;
    int StudyOtdelID = 0;
    TDateTime DateTimeIssl = 0;
    QString Vrath, ArhNumber, PatientName;
    TDateTime PatientDateOfBirth = 0;
    QChar PatientSex;
    QString PatientHomeAddress, StudyUID;
    QString PatientID; // that DICOM headers gave; empty for studies of a database
};

struct TSeriesData {
    QString SeriesUID;
    int NumberSerii = 0;
    std::uint16_t NumberPhase = 0;
    int MGIndex = 0;
    bool IsKino = false;
    QString SeriesDescript;
    TDateTime ImageDateTime = 0;
};

// Database identity of an image. Versions 1 and 2 have a record key, version 0 card, study and image.
struct TIsobrDBID {
    int DBNumber = 0, DBVersion = 0;
    bool Kino = false;
    int NumberKart = 0, NumberIssl = 0, NumberIsobr = 0;
    int ID = 0;

    static TIsobrDBID CreateIDIsobrVer0(int numberKart, int numberIssl, int numberIsobr, int dbNumber);
    static TIsobrDBID CreateIDIsobrKinoVer0(int numberKart, int numberIssl, int numberKino, int dbNumber);
    static TIsobrDBID CreateIDIsobrVer1(int id, int dbNumber);
    static TIsobrDBID CreateIDIsobrVer2(int id, int dbNumber);
    bool operator==(const TIsobrDBID &other) const;
    QString GetIDStr() const;
    void LoadFromStream(TByteStream &stream);
    void SaveToStream(TByteStream &stream) const;
};

// How databases and folders name a study: "type.card.study".
QString ProtocolIDToStr(TProtocolType type, int card, int study);

// The series and the image number that older records pack into one.
struct TSeriesImageNumber {
    int Serii = 0, Isobr = 0;
};
TSeriesImageNumber SplitNumberIsobrOLD(int packed);
int PackNumberIsobrOLD(const TSeriesImageNumber &numbers);

struct TProtocolLoadDB_ID {
    int DatabaseID = 0, CardID = 0, ProtocolID = 0;
    TProtocolType ProtocolType = ptProtUnknown;
    int IndexNumber = 0;
    void LoadFromStream(TByteStream &stream);
    void SaveToStream(TByteStream &stream) const;
};

struct TRetrieveImageData {
    TProtocolLoadDB_ID ProtocolStudyID;
    TIsobrDBID ImageDBID;
    int NumberSerii = 0, NumberIsobr = 0;
    bool Kino = false;
    TDateTime ImageDateTime = 0;
    std::string Marker, ImageProps;
    void LoadFromStream(TByteStream &stream);
    void SaveToStream(TByteStream &stream) const;
};

struct TLoadImageProtocolData {
    int NumberKartImg = 0, NumberIsslImg = 0;
    std::vector<QString> ImageDBFilesList;
    TDateTime DateTimeImgUpdate = 0;
    QString StudyUID;
    TDiagnostProtocolType StudyType = 0;
    QString StudyTypeName;
    int StudyOtdelID = 0;
    TDateTime DateTimeIssl = 0;
    QString Vrath, ArhNumber, PatientName;
    TDateTime PatientDateOfBirth = 0;
    QChar PatientSex;
    QString PatientHomeAddress;
    QString DatabaseName;       // from which it was read; neither is streamed
    QStringList UnknownVolumes; // numbers of volumes with its images that the host no longer lists
    void LoadFromStream(TByteStream &stream);
    void SaveToStream(TByteStream &stream) const;
};

struct TStudyLoadDBData {
    TProtocolLoadDB_ID StudyID;
    TLoadImageProtocolData StudyData;
};
using TLoadDBStudyList = std::vector<TStudyLoadDBData>;

struct TImageLoadListStudyData {
    int NumberKartImg = 0, NumberIsslImg = 0;
    TDateTime StudyDateTime = 0;
    QString Vrath, ArhNumber, PatientName;
    TDateTime PatientDateOfBirth = 0;
    QChar PatientSex;
    QString PatientHomeAddress;
};

struct TImageSaveDBParams {
    int SeriesNumber = 0, ImageNumber = 0;
    bool IsKino = false;
    TDateTime DateTime = 0;
    QString Marker;
};

// A change made to the pixels since the image was read.
struct TImageProcessItem {
    TImageProcessProc Proc = ipRotate90Right;
    TRect Fragment{}; // ipFragment
    int FilterID = 0; // ipFilter
};
using TImageProcessProcedures = std::vector<TImageProcessItem>;

// A named window that the user can choose.
struct TWindowWCData {
    QString WindowCaption;
    int WWidth = 0, WCenter = 0, WWidth2 = 0, WCenter2 = 0;
};
using TWindowWCDataList = std::vector<TWindowWCData>;

// What to draw where: the source in image pixels, the destination in the buffer's.
struct TImagingParams {
    int WindowWidth = 0, WindowCenter = 0; // modality values
    TPaletteType Palette = tpGray;
    TRectF ImageSourceRect, ImageDestRect;
};

struct TOverlayViewParams {
    TRectF SourceRect, DestRect;
};

// View state of an image in one panel.
struct TIsobrPanelData {
    bool Selected = false;
    int WindowWidth = 0, WindowCenter = 0;
    TPaletteType Palette = tpGray;
    TImageViewArea ImageViewArea;
};
