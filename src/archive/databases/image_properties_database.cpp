/*
 * Stores image properties and marks of deletion apart from the volumes, by image and study.
 * OpenImagesData reads both for whole studies before their images are listed, while
 * UpdateImageProperties and DeleteImage change one image each. An update compares the state before
 * it with what its caller expects, and takes that state from here or, if nothing is stored, from
 * the volume.
 */
#include "archive/databases/image_properties_database.h"

void TdtmDBImageProps::OpenImagesData(TImagePropsList &properties, TImageDeletedList &deleted,
                                      const std::vector<QString> &protocolIDs)
{
    TDatabaseWork work(*this, true);
    for (const QString &protocolID : protocolIDs) {
        TIBSQL &query =
            work.Exec("SELECT IMAGE_ID,IMAGEPROP FROM IMAGE_PROP WHERE PROTOCOL_ID=:PID", {protocolID});
        // IDs are trimmed so that padding doesn't spoil the lookup by GetIDStr. An entry that is
        // already in the list stays.
        for (; !query.Eof(); query.Next())
            properties.try_emplace(query.Fields(0).AsString().trimmed(),
                                   ReadBlobToString(query, query.Fields(1)));
    }
    for (const QString &protocolID : protocolIDs) {
        TIBSQL &query = work.Exec("SELECT IMAGE_ID FROM IMAGE_DELETED WHERE PROTOCOL_ID=:PID", {protocolID});
        for (; !query.Eof(); query.Next())
            deleted.insert(query.Fields(0).AsString().trimmed());
    }
    work.Commit();
}

std::string TdtmDBImageProps::StoredProperties(const TIsobrDBID &image, const QString &protocolID)
{
    TDatabaseWork work(*this, true);
    const bool isDeleted =
        !work.Exec("SELECT IMAGE_ID FROM IMAGE_DELETED WHERE IMAGE_ID=:IMGID AND PROTOCOL_ID=:PID",
                   {image.GetIDStr(), protocolID})
             .Eof();
    const TIBSQL &query =
        work.Exec("SELECT IMAGEPROP,PROTOCOL_ID FROM IMAGE_PROP WHERE IMAGE_ID=:IMGID", {image.GetIDStr()});
    // Raises for an image marked as deleted in this study, and for a row that belongs to another
    // study. No row at all is no error: it gives an empty string.
    if (isDeleted || (!query.Eof() && query.Fields(1).AsString().trimmed() != protocolID))
        throw EDeletedByOthers("Изображения в базе данных больше нет.");
    std::string properties = query.Eof() ? std::string() : ReadBlobToString(query, query.Fields(0));
    work.Commit();
    return properties;
}

void TdtmDBImageProps::UpdateImageProperties(const TPropertiesChange &change,
                                             const std::function<std::string()> &inVolume)
{
    TDatabaseWork work(*this);
    work.Exec("EXECUTE PROCEDURE IMAGE_PROP_UPDATE(:IMGID,:PID,:IMP)",
              {change.Image.GetIDStr(), change.ProtocolID, QByteArray::fromStdString(change.New)});
    // Nobody else changes the row until the commit, and this still reads what it was.
    const std::string stored = StoredProperties(change.Image, change.ProtocolID);
    // The volume is asked only when nothing is stored. If Check raises, the commit below isn't
    // reached.
    change.Check(stored.empty() ? inVolume() : stored);
    work.Commit();
}

// Only adds a mark; the image's data in the volume isn't touched here. StoredProperties raises for
// this image and study from then on.
void TdtmDBImageProps::DeleteImage(const TIsobrDBID &image, const QString &protocolID)
{
    TDatabaseWork work(*this);
    work.Exec("INSERT INTO IMAGE_DELETED (IMAGE_ID,PROTOCOL_ID) VALUES (:IMGID,:PID)",
              {image.GetIDStr(), protocolID});
    work.Commit();
}
