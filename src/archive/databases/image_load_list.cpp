/*
 * Gathers what the volumes list into nested maps of studies, series and images, and hands the
 * images out either one by one or by the names in a JSON listing. The image data stays in the
 * volumes: an entry holds blob IDs and pointers to transactions, and is read only when GetImage
 * writes a file. FPackets and FKinos lead from a further packet to the image that it continues.
 * FirstImage builds the order that CurrentImage and NextImage walk, so it goes before them and
 * again after images were added.
 */
#include "archive/databases/image_load_list.h"

#include "platform/files/byte_stream.h"

#include <QJsonArray>
#include <QJsonObject>

#include <algorithm>

namespace {

// In bytes. Larger blobs are copied in several reads.
constexpr std::int64_t LargestBuffer = 1 << 20;

void CopyBlob(TIBTransaction &volume, TBlobID data, TByteStream &file)
{
    // A default ID means that there is no blob, and nothing is written for it.
    if (data == TBlobID())
        return;
    TIBBlobReader reader(volume.Database(), volume, data);
    const auto size = static_cast<std::size_t>(std::min(reader.Size(), LargestBuffer));
    const auto buffer = std::make_unique_for_overwrite<char[]>(size);
    while (const std::size_t count = reader.Read(buffer.get(), size))
        file.Write(buffer.get(), count);
}

} // namespace

// The file is the first packet followed by the others in the order of the list, with nothing
// between them. FNextPackets is set by AddImage, so only items made there can be written.
void TImageData::GetImage(const QString &fileName) const
{
    TFileStream file(fileName, TFileMode::Create);
    CopyBlob(*FFirstPacket.Volume, FFirstPacket.Data, file);
    for (const TPacket &packet : *FNextPackets)
        CopyBlob(*packet.Volume, packet.Data, file);
    file.Flush();
}

// Appends in the order of the calls and leaves VolumeID at 0, unlike AddNextDataPacketVer2, which
// sorts by volume.
void TImageData::AddNextPacketData(TIBTransaction &volume, TBlobID data)
{
    FNextPackets->push_back({&volume, data});
}

TImageData &TImageLoadList::AddImage(TIBTransaction &volume, TBlobID image, const TRetrieveImageData &data,
                                     const TImageLoadListStudyData &study)
{
    const TProtocolLoadDB_ID &id = data.ProtocolStudyID;
    const auto [found, isNew] = FStudies.try_emplace({id.ProtocolType, id.CardID, id.ProtocolID});
    // The first image of a study sets its place and its data; later ones leave both as they are.
    if (isNew) {
        found->second.IndexNumber = id.IndexNumber;
        found->second.Data = study;
    }
    auto &images = found->second.Series[{data.Kino, data.NumberSerii}].Images;
    // Taken before the insertion, so the first image of a series gets 0. ImageID needs it to tell
    // apart images with the same number and time.
    const int index = static_cast<int>(images.size());
    // A multimap keeps images with equal number and time, in the order of insertion. Its nodes
    // don't move, so the pointers in FKinos and FOrder stay valid while more images are added.
    TImageData &item = images.emplace(std::pair(data.NumberIsobr, data.ImageDateTime), TImageData())->second;
    item.FData = data;
    item.FImageIndex = index;
    item.FFirstPacket = {&volume, image};
    item.FNextPackets = std::make_shared<TImageData::TPackets>();
    // Image and FPackets have to share one list. If packets came first, try_emplace returns the
    // list that they are in; otherwise it stores the new empty one, which AddNextDataPacketVer2
    // fills later.
    if (data.ImageDBID.DBVersion == 2)
        item.FNextPackets =
            FPackets.try_emplace({data.ImageDBID.DBNumber, data.ImageDBID.ID}, item.FNextPackets)
                .first->second;
    return item;
}

TImageData &TImageLoadList::AddKino(TIBTransaction &volume, TBlobID image, TRetrieveImageData data,
                                    TKinoVersion version, const TImageLoadListStudyData &study)
{
    data.Kino = true;
    TImageData &item = AddImage(volume, image, data, study);
    // Loops of these two versions aren't entered in FKinos, so AddNextPacketKino can't continue
    // them. For the others try_emplace keeps the loop that was listed first.
    if (version != kvAVI && version != kvAVI20040607)
        FKinos.try_emplace({study.NumberKartImg, study.NumberIsslImg, data.NumberSerii}, TKino{&item, {}});
    return item;
}

void TImageLoadList::AddNextDataPacketVer2(TIBTransaction &volume, TBlobID data, int imageID,
                                           int imageVolumeID, int partVolumeID)
{
    // Creates an empty pointer when the image hasn't been listed yet; AddImage picks up the list
    // that is made for it here.
    std::shared_ptr<TImageData::TPackets> &packets = FPackets[{imageVolumeID, imageID}];
    if (!packets)
        packets = std::make_shared<TImageData::TPackets>();
    // A volume that was filled up is followed by one with a higher number.
    const auto place =
        std::upper_bound(packets->begin(), packets->end(), partVolumeID,
                         [](int id, const TImageData::TPacket &packet) { return id < packet.VolumeID; });
    // Packets of one volume keep the order of the calls, as upper_bound goes past equals: with
    // volumes 3 and 5 in the list, another packet of 3 lands between them.
    packets->insert(place, {&volume, data, partVolumeID});
}

void TImageLoadList::AddNextPacketKino(TIBTransaction &volume, TBlobID data, int numberKartImg,
                                       int numberIsslImg, int numberSerii, int kinoFieldFlag)
{
    const auto kino = FKinos.find({numberKartImg, numberIsslImg, numberSerii});
    // Packets of a loop that isn't listed are dropped, and so are those whose flag is already in
    // the set.
    if (kino != FKinos.end() && kino->second.FieldFlags.insert(kinoFieldFlag).second)
        kino->second.Image->AddNextPacketData(volume, data);
}

TImageData *TImageLoadList::FirstImage()
{
    std::vector<TStudy *> studies;
    for (auto &[key, study] : FStudies)
        studies.push_back(&study);
    // Studies with the same IndexNumber stay in the map's order, by type, card and study.
    std::ranges::stable_sort(studies, {}, &TStudy::IndexNumber);
    FOrder.clear();
    for (TStudy *study : studies) {
        for (auto &[key, series] : study->Series) {
            for (auto &[place, image] : series.Images)
                FOrder.push_back(&image);
        }
    }
    FCurrent = 0;
    return CurrentImage();
}

TImageData *TImageLoadList::CurrentImage() const
{
    return FCurrent < FOrder.size() ? FOrder[FCurrent] : nullptr;
}

TImageData *TImageLoadList::NextImage()
{
    // Stops one past the last image, so further calls keep returning null.
    FCurrent = std::min(FCurrent + 1, FOrder.size());
    return CurrentImage();
}

// Counts in the maps and not in FOrder, so it is right before FirstImage too.
int TImageLoadList::ImageCount() const
{
    std::size_t count = 0;
    for (const auto &[studyKey, study] : FStudies) {
        for (const auto &[key, series] : study.Series)
            count += series.Images.size();
    }
    return static_cast<int>(count);
}

QString TImageLoadList::StudyID(const std::tuple<int, int, int> &key)
{
    return QString::asprintf("%d.%d.%d", std::get<0>(key), std::get<1>(key), std::get<2>(key));
}

// The bool is printed as a number: loops of series 5 are "1.5", stills "0.5".
QString TImageLoadList::SeriesID(const std::pair<bool, int> &key)
{
    return QString::asprintf("%d.%d", key.first, key.second);
}

QString TImageLoadList::ImageID(const TImageData &image)
{
    return QString::asprintf("%d.%d.", image.FData.NumberIsobr, image.FImageIndex)
           + ToQDateTime(image.FData.ImageDateTime).toString("ddMMyyyyhhmmsszzz");
}

// Builds the names anew and compares them, so they have to match the listing to the letter. It
// doesn't move the current image, and studyData is left alone when nothing is found or the writing
// raises.
bool TImageLoadList::GetImage(const QString &studyID, const QString &seriesID, const QString &imageID,
                              const QString &fileName, TImageLoadListStudyData &studyData) const
{
    for (const auto &[studyKey, study] : FStudies) {
        if (StudyID(studyKey) != studyID)
            continue;
        for (const auto &[key, series] : study.Series) {
            if (SeriesID(key) != seriesID)
                continue;
            for (const auto &[place, image] : series.Images) {
                if (ImageID(image) != imageID)
                    continue;
                image.GetImage(fileName);
                studyData = study.Data;
                return true;
            }
        }
    }
    return false;
}

// Uses the same naming functions as GetImage. Studies come in the order of their keys, not of
// IndexNumber, and an empty list still reports success.
QJsonObject TImageLoadList::GetImageListJSON() const
{
    QJsonArray studies;
    for (const auto &[studyKey, study] : FStudies) {
        QJsonArray seriesList;
        for (const auto &[key, series] : study.Series) {
            QJsonArray images;
            for (const auto &[place, image] : series.Images)
                images.append(QJsonObject{{"ImageID", ImageID(image)}});
            seriesList.append(QJsonObject{{"SeriesID", SeriesID(key)}, {"ImageList", images}});
        }
        studies.append(QJsonObject{{"StudyID", StudyID(studyKey)}, {"SeriesList", seriesList}});
    }
    return {{"Successfully", true}, {"Message", "OK"}, {"Data", QJsonObject{{"StudyList", studies}}}};
}
