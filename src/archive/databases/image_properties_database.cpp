#include "archive/databases/image_properties_database.h"

void TdtmDBImageProps::OpenImagesData(TImagePropsList &properties, TImageDeletedList &deleted,
                                      const std::vector<QString> &protocolIDs)
{
    TDatabaseWork work(*this, true);
    for (const QString &protocolID : protocolIDs) {
        TIBSQL &query =
            work.Exec("SELECT IMAGE_ID,IMAGEPROP FROM IMAGE_PROP WHERE PROTOCOL_ID=:PID", {protocolID});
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

void TdtmDBImageProps::UpdateImageProperties(const TIsobrDBID &image, const QString &protocolID,
                                             const std::string &properties)
{
    TDatabaseWork work(*this);
    work.Exec("EXECUTE PROCEDURE IMAGE_PROP_UPDATE(:IMGID,:PID,:IMP)",
              {image.GetIDStr(), protocolID, QByteArray::fromStdString(properties)});
    work.Commit();
}

void TdtmDBImageProps::DeleteImage(const TIsobrDBID &image, const QString &protocolID)
{
    TDatabaseWork work(*this);
    work.Exec("INSERT INTO IMAGE_DELETED (IMAGE_ID,PROTOCOL_ID) VALUES (:IMGID,:PID)",
              {image.GetIDStr(), protocolID});
    work.Commit();
}
