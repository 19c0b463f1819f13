/*
 * Lists a study's images from one volume into a TImageLoadList, whichever of three table layouts
 * the volume has. LoadImages reads the version and picks the loader; each loader turns rows into
 * TRetrieveImageData, lets Describe apply deletions and newer properties, and adds the image or
 * its further packets. The list receives blob IDs and pointers to this reader's transaction
 * instead of data, so the reader has to live on, with the transaction active, until the images
 * have been fetched. ReadVolumeVersion goes first because it also sets FVolumeID, which is part of
 * the images' identities.
 */
#include "archive/databases/image_volume_reader.h"

#include "database/ib_utils.h"
#include "platform/text/exception_text.h"

#include <limits>

namespace {

constexpr int OldKinoNumber = 1 << 25;            // is added to the series number of cine loops in version 0
constexpr int KinoBit = 1, NextPacketBits = 0xFE; // of ISKINO in version 1

// NUMBERISOBRINSERII of version 0 is a frame's number from here on. Below are codes for a loop that
// is one AVI file, and below these the numbers of its further packets.
constexpr int FirstFrameNumber = -6;

// For numbers below FirstFrameNumber. The smallest int sorts before all others, so such a loop's
// row comes first in its series and its packets follow it. Other numbers give kvUnknown, which
// LoadVersion0Kino takes as a further packet.
TKinoVersion AviVersion(int number)
{
    switch (number) {
    case -7:
        return kvAVI;
    case -8:
        return kvAVI20040607;
    case std::numeric_limits<int>::min():
        return kvAVI20090518;
    default:
        return kvUnknown;
    }
}

// Skips what is no number and merges duplicates: "3, x,5,3" gives 3 and 5. Text without any number
// gives an empty set.
std::set<int> ParseNumbers(const QString &text)
{
    std::set<int> numbers;
    for (const QString &item : text.split(',')) {
        bool valid = false;
        const int number = item.trimmed().toInt(&valid);
        if (valid)
            numbers.insert(number);
    }
    return numbers;
}

} // namespace

// Holds references to the arguments of LoadImages, so it mustn't outlive that call.
struct TdtbLoadImagesFB::TStudy {
    const TProtocolLoadDB_ID &ID;
    const TLoadImageProtocolData &Data;
    TImageLoadListStudyData ListData;
};

TdtbLoadImagesFB::TdtbLoadImagesFB(const QString &databaseName, const TImagePropsList *properties,
                                   const TImageDeletedList *deleted, TImageLoadList &images,
                                   const std::optional<TAtlasImages> &atlas)
    : TdtbImagesFB(databaseName, true),
      FImagesPropsList(properties),
      FImagesDeletedList(deleted),
      FImageLoadList(images)
{
    // With both texts empty there is no filter. Otherwise both filters are set, and an empty one
    // lets nothing through: with Images "12" and no Series, still 12 is listed and no loop is.
    // Only the loaders of version 0 look at them.
    if (atlas && !(atlas->Images.isEmpty() && atlas->Series.isEmpty())) {
        FAtlasImages = ParseNumbers(atlas->Images);
        FAtlasSeries = ParseNumbers(atlas->Series);
    }
    // The volume as it is now: what others delete or change can still be fetched.
    trnImages().Params = {"concurrency", "nowait", "read"};
    // Comes after the parameters have replaced those of the base class, since a transaction takes
    // them when it starts.
    StartTransaction();
}

int TdtbLoadImagesFB::ReadVolumeVersion()
{
    FVolumeID = 0;
    // All columns are selected because older volumes can lack DBVERSION: naming it would make the
    // statement fail, while FindFieldByName just returns null. A volume without the column, or
    // without a row, counts as version 0.
    TIBSQL query(dtbImages(), trnImages(), "SELECT * FROM N_DISK");
    query.ExecQuery();
    if (query.Eof())
        return 0;
    const TIBField *version = query.FindFieldByName("DBVERSION");
    const int number = version ? version->AsInteger() : 0;
    // The column with the volume's number depends on the version. If it is missing or holds no
    // number, FVolumeID is 0.
    if (const TIBField *id = query.FindFieldByName(number == 2 ? "ID" : "NUMBERDISKISOBR"))
        FVolumeID = id->AsString().trimmed().toInt();
    return number;
}

// Exceptions become errorText and false. Images that were added before a failure stay in the list.
// A study without images is a success.
bool TdtbLoadImagesFB::LoadImages(const TProtocolLoadDB_ID &protocol, const TLoadImageProtocolData &data,
                                  QString &errorText)
{
    try {
        const TStudy study{protocol,
                           data,
                           {data.NumberKartImg, data.NumberIsslImg, data.DateTimeIssl, data.Vrath,
                            data.ArhNumber, data.PatientName, data.PatientDateOfBirth, data.PatientSex,
                            data.PatientHomeAddress}};
        const int version = ReadVolumeVersion();
        switch (version) {
        case 0:
            // This layout keeps stills and cine loops in separate tables, so it takes two passes.
            LoadVersion0(study);
            LoadVersion0Kino(study);
            return true;
        case 1:
            LoadVersion1(study);
            return true;
        case 2:
            LoadVersion2(study);
            return true;
        default:
            errorText = QString("Неизвестная версия \"%1\" БД изображений \"%2\".")
                            .arg(QString::number(version), dtbImages().DatabaseName);
        }
    } catch (const std::exception &) {
        // Only the low 16 bits of the study's number are shown: 65541 & 0xFFFF is 5.
        errorText = QString("Ошибка чтения изображений из БД (карточка №%1, протокол №%2).\r\n%3")
                        .arg(QString::number(protocol.CardID), QString::number(protocol.ProtocolID & 0xFFFF),
                             CurrentExceptionText());
    }
    return false;
}

// False means that the image was deleted and is to be skipped. Stored properties replace the
// volume's only when they aren't empty, the same precedence as in
// TdtmDBImageProps::UpdateImageProperties. Either list can be null, which skips its step.
bool TdtbLoadImagesFB::Describe(TRetrieveImageData &image) const
{
    const QString id = image.ImageDBID.GetIDStr();
    if (FImagesDeletedList && FImagesDeletedList->contains(id))
        return false;
    if (FImagesPropsList)
        if (const auto found = FImagesPropsList->find(id);
            found != FImagesPropsList->end() && !found->second.empty())
            image.ImageProps = found->second;
    return true;
}

void TdtbLoadImagesFB::LoadVersion2(const TStudy &study)
{
    // The name is made from the numbers under which the images were stored, NumberKartImg and
    // NumberIsslImg, and not from the card and study in ID.
    const QString protocolID =
        ProtocolIDToStr(study.ID.ProtocolType, study.Data.NumberKartImg, study.Data.NumberIsslImg);
    TIBSQL images(dtbImages(), trnImages(),
                  "SELECT ID,SERIES_NUMBER,IMAGE_NUMBER,ISKINO,DATETIME,IMAGE,IMAGE_PROPS,MARKER FROM IMAGES "
                  "WHERE PROTOCOL_ID=:PID ORDER BY SERIES_NUMBER,ISKINO,IMAGE_NUMBER,ID");
    images.SetParam(0, protocolID);
    for (images.ExecQuery(); !images.Eof(); images.Next()) {
        TRetrieveImageData image{.ProtocolStudyID = study.ID,
                                 .ImageDBID =
                                     TIsobrDBID::CreateIDIsobrVer2(images.Fields(0).AsInteger(), FVolumeID),
                                 .NumberSerii = images.Fields(1).AsInteger(),
                                 .NumberIsobr = images.Fields(2).AsInteger(),
                                 .Kino = images.Fields(3).AsInteger() == 1,
                                 .ImageDateTime = images.Fields(4).AsDateTime(),
                                 .Marker = images.Fields(7).AsBytes(),
                                 .ImageProps = ReadBlobToString(images, images.Fields(6))};
        if (!Describe(image))
            continue;
        const TBlobID data = images.Fields(5).AsBlobID();
        if (image.Kino)
            FImageLoadList.AddKino(trnImages(), data, image, kvVersionDB1, study.ListData);
        else
            FImageLoadList.AddImage(trnImages(), data, image, study.ListData);
    }
    // These parts can continue images of this volume or of another one: IMAGE_VOLUME_ID and
    // IMAGE_ID name the image, while FVolumeID tells where the part lies. The list joins them by
    // that pair, so it doesn't matter which volume is read first. Sorting by ID keeps the order of
    // several parts within one volume.
    TIBSQL parts(dtbImages(), trnImages(),
                 "SELECT IMAGE_VOLUME_ID,IMAGE_ID,NEXT_PART_DATA FROM IMAGES_NEXT_PART "
                 "WHERE PROTOCOL_ID=:PID ORDER BY ID");
    parts.SetParam(0, protocolID);
    for (parts.ExecQuery(); !parts.Eof(); parts.Next())
        FImageLoadList.AddNextDataPacketVer2(trnImages(), parts.Fields(2).AsBlobID(),
                                             parts.Fields(1).AsInteger(), parts.Fields(0).AsInteger(),
                                             FVolumeID);
}

void TdtbLoadImagesFB::LoadVersion1(const TStudy &study)
{
    const TLoadImageProtocolData &data = study.Data;
    // The order matters: within a series the row of a loop, ISKINO 1, comes before its packets
    // with greater values, and AddNextPacketKino drops packets whose loop isn't listed yet. Among
    // rows alike in the other columns the higher ID comes first.
    TIBSQL images(dtbImages(), trnImages(),
                  "SELECT ID,NUMBERSERII,NUMBERISOBR,ISKINO,DATETIME,OPISANIE,ISOBR,MARKER FROM Isobr "
                  "WHERE NumberKart=:NK AND NumberIssl=:NI ORDER BY NUMBERSERII,ISKINO,NUMBERISOBR,ID DESC");
    images.SetParam(0, data.NumberKartImg);
    images.SetParam(1, data.NumberIsslImg);
    for (images.ExecQuery(); !images.Eof(); images.Next()) {
        const int kino = images.Fields(3).AsInteger(), series = images.Fields(1).AsInteger();
        const TBlobID blob = images.Fields(6).AsBlobID();
        // ISKINO 1 is the loop itself, as 1 & 0xFE is 0. With 3 both tests hold, so the row is a
        // further packet, and the whole value serves as the flag that tells packets apart.
        if (kino & KinoBit && kino & NextPacketBits) {
            FImageLoadList.AddNextPacketKino(trnImages(), blob, data.NumberKartImg, data.NumberIsslImg,
                                             series, kino);
            continue;
        }
        TRetrieveImageData image{.ProtocolStudyID = study.ID,
                                 .ImageDBID =
                                     TIsobrDBID::CreateIDIsobrVer1(images.Fields(0).AsInteger(), FVolumeID),
                                 .NumberSerii = series,
                                 .NumberIsobr = images.Fields(2).AsInteger(),
                                 .Kino = (kino & KinoBit) != 0,
                                 .ImageDateTime = images.Fields(4).AsDateTime(),
                                 .Marker = images.Fields(7).AsBytes(),
                                 .ImageProps = images.Fields(5).AsBytes()};
        if (!Describe(image))
            continue;
        if (image.Kino)
            FImageLoadList.AddKino(trnImages(), blob, image, kvVersionDB1, study.ListData);
        else
            FImageLoadList.AddImage(trnImages(), blob, image, study.ListData);
    }
}

void TdtbLoadImagesFB::LoadVersion0(const TStudy &study)
{
    const int card = study.Data.NumberKartImg, issl = study.Data.NumberIsslImg;
    TIBSQL images(dtbImages(), trnImages(),
                  "SELECT NUMBERISOBR,DATETIME,OPISANIE,ISOBR,MARKER FROM Isobr "
                  "WHERE NumberKart=:NK AND NumberIssl=:NI ORDER BY NUMBERISOBR");
    images.SetParam(0, card);
    images.SetParam(1, issl);
    for (images.ExecQuery(); !images.Eof(); images.Next()) {
        const int number = images.Fields(0).AsInteger();
        // The atlas lists the number as stored, so the test comes before it is split into series
        // and image.
        if (FAtlasImages && !FAtlasImages->contains(number))
            continue;
        const auto [series, imageNumber] = SplitNumberIsobrOLD(number);
        // Rows of this layout are identified by card, study and number together, so all three go
        // into the identity.
        TRetrieveImageData image{.ProtocolStudyID = study.ID,
                                 .ImageDBID = TIsobrDBID::CreateIDIsobrVer0(card, issl, number, FVolumeID),
                                 .NumberSerii = series,
                                 .NumberIsobr = imageNumber,
                                 .ImageDateTime = images.Fields(1).AsDateTime(),
                                 .Marker = images.Fields(4).AsBytes(),
                                 .ImageProps = images.Fields(2).AsBytes()};
        if (Describe(image))
            FImageLoadList.AddImage(trnImages(), images.Fields(3).AsBlobID(), image, study.ListData);
    }
}

// A loop is one row, an AVI file, or a row for each of its frames; in both cases further packets can
// follow, which belong to the loop before them.
void TdtbLoadImagesFB::LoadVersion0Kino(const TStudy &study)
{
    const int card = study.Data.NumberKartImg, issl = study.Data.NumberIsslImg;
    TIBSQL rows(dtbImages(), trnImages(),
                "SELECT NUMBERSERII,NUMBERISOBRINSERII,DATETIME,OPISANIE,ISOBR FROM Isobr_sr "
                "WHERE NumberKart=:NK AND NumberIssl=:NI ORDER BY NUMBERSERII,NUMBERISOBRINSERII");
    rows.SetParam(0, card);
    rows.SetParam(1, issl);
    TImageData *loop = nullptr; // null: it was deleted
    int loopSeries = -1;
    bool loopInFrames = false;
    for (rows.ExecQuery(); !rows.Eof(); rows.Next()) {
        const int series = rows.Fields(0).AsInteger(), number = rows.Fields(1).AsInteger();
        // The atlas has series numbers without the offset: a stored 33554435 is 33554432 + 3 and
        // is looked up as 3.
        if (FAtlasSeries && !FAtlasSeries->contains(series - OldKinoNumber))
            continue;
        const TBlobID data = rows.Fields(4).AsBlobID();
        const bool isFrame = number >= FirstFrameNumber;
        const TKinoVersion version = isFrame ? kvFramesInTable : AviVersion(number);
        // True for a row that continues a loop: a packet's number, or another frame of the series
        // whose loop is already being read in frames. A frame after an AVI row starts a loop of
        // its own, as loopInFrames is false then.
        if (version == kvUnknown || (isFrame && loopInFrames && series == loopSeries)) {
            // Drops the row if its loop was deleted or if the last loop belongs to another series.
            if (loop && series == loopSeries)
                loop->AddNextPacketData(trnImages(), data);
            continue;
        }
        // Remembered before Describe decides. Otherwise the second frame of a deleted loop would
        // look like the start of a new one.
        loopSeries = series;
        loopInFrames = isFrame;
        // All loops of the study go into one series, -1, and the stored series number becomes the
        // image number, which sorts them there.
        TRetrieveImageData image{.ProtocolStudyID = study.ID,
                                 .ImageDBID =
                                     TIsobrDBID::CreateIDIsobrKinoVer0(card, issl, series, FVolumeID),
                                 .NumberSerii = -1,
                                 .NumberIsobr = series,
                                 .Kino = true,
                                 .ImageDateTime = rows.Fields(2).AsDateTime(),
                                 .Marker = {},
                                 .ImageProps = rows.Fields(3).AsBytes()};
        // The pointer stays good while later rows add images, because the list's nodes don't move.
        loop = Describe(image) ? &FImageLoadList.AddKino(trnImages(), data, image, version, study.ListData)
                               : nullptr;
    }
}

// Names every study in the volume. Only version 2 stores the names themselves; in the others they
// are built from card and study numbers with the type ptDiagnost.
std::vector<QString> TdtbLoadImagesFB::GetProtocolIDList()
{
    std::vector<QString> list;
    const auto read = [&](const QString &sql, auto &&name) {
        TIBSQL query(dtbImages(), trnImages(), sql);
        for (query.ExecQuery(); !query.Eof(); query.Next())
            list.push_back(name(query));
    };
    const auto fromNumbers = [](const TIBSQL &query) {
        return ProtocolIDToStr(ptDiagnost, query.Fields(0).AsInteger(), query.Fields(1).AsInteger());
    };
    const int version = ReadVolumeVersion();
    if (version == 2)
        read("select distinct PROTOCOL_ID from images",
             [](const TIBSQL &query) { return query.Fields(0).AsString().trimmed(); });
    else
        read("select distinct NumberKart, NumberIssl from Isobr", fromNumbers);
    // Loops have a table of their own in version 0. `distinct` works within one query, so a study
    // with both stills and loops is in the result twice.
    if (version == 0)
        read("select distinct NumberKart, NumberIssl from Isobr_sr", fromNumbers);
    return list;
}
