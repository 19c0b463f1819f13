#pragma once

#include "database/ib_blob.h"
#include "image_model/image/image_types.h"

#include <map>
#include <set>
#include <utility>

class QJsonObject;

// How the image volumes hold a cine loop.
enum TKinoVersion : std::uint8_t {
    kvUnknown,
    kvFramesInTable,
    kvAVI,
    kvAVI20040607,
    kvAVI20090518,
    kvVersionDB1
};

// One stored image: what the volume lists of it, and where its data lies.
class TImageData {
public:
    const TRetrieveImageData &RetrieveData() const { return FData; }
    // Through the volumes' connections, whose transactions are still active.
    void GetImage(const QString &fileName) const;
    void AddNextPacketData(TIBTransaction &volume, TBlobID data);

private:
    friend class TImageLoadList;

    struct TPacket {
        TIBTransaction *Volume = nullptr;
        TBlobID Data;
        int VolumeID = 0; // of packets that can lie in another volume than the image
    };
    using TPackets = std::vector<TPacket>;

    TRetrieveImageData FData;
    int FImageIndex = 0; // how many images the series had before this one
    TPacket FFirstPacket;
    std::shared_ptr<TPackets> FNextPackets;
};

// What the volumes hold of some studies. The volumes' readers fill it, then the images are
// taken one by one, study by study in the order of their IndexNumber.
class TImageLoadList {
public:
    // data.ProtocolStudyID names the study.
    TImageData &AddImage(TIBTransaction &volume, TBlobID image, const TRetrieveImageData &data,
                         const TImageLoadListStudyData &study);
    TImageData &AddKino(TIBTransaction &volume, TBlobID image, TRetrieveImageData data, TKinoVersion version,
                        const TImageLoadListStudyData &study);
    // Continues an image of the newest volumes, which can be listed before or after this.
    // partVolumeID: where the packet lies, which tells the order.
    void AddNextDataPacketVer2(TIBTransaction &volume, TBlobID data, int imageID, int imageVolumeID,
                               int partVolumeID);
    // Continues the first cine loop that was listed for the series. Of packets with the same
    // flag the first counts.
    void AddNextPacketKino(TIBTransaction &volume, TBlobID data, int numberKartImg, int numberIsslImg,
                           int numberSerii, int kinoFieldFlag);
    void Clear() { *this = {}; }

    TImageData *FirstImage(); // null: there is none
    TImageData *CurrentImage() const;
    TImageData *NextImage(); // null after the last one
    int ImageCount() const;

    // By the names in the JSON listing. False when there is no such image.
    bool GetImage(const QString &studyID, const QString &seriesID, const QString &imageID,
                  const QString &fileName, TImageLoadListStudyData &study) const;
    QJsonObject GetImageListJSON() const;

private:
    struct TSeries {
        std::multimap<std::pair<int, TDateTime>, TImageData> Images; // by number and time
    };
    struct TStudy {
        int IndexNumber = 0;
        TImageLoadListStudyData Data;
        std::map<std::pair<bool, int>, TSeries> Series; // stills first, by number
    };
    struct TKino {
        TImageData *Image = nullptr;
        std::set<int> FieldFlags; // of the packets that it has
    };

    static QString StudyID(const std::tuple<int, int, int> &key);
    static QString SeriesID(const std::pair<bool, int> &key);
    static QString ImageID(const TImageData &image);

    std::map<std::tuple<int, int, int>, TStudy> FStudies; // by type, card and study
    std::map<std::tuple<int, int, int>, TKino> FKinos;    // by card, study and series of the images
    std::map<std::pair<int, int>, std::shared_ptr<TImageData::TPackets>> FPackets; // by volume and image
    std::vector<TImageData *> FOrder;
    std::size_t FCurrent = 0;
};
