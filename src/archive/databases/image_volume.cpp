/*
 * Wraps one connection to a volume and the single transaction on it. Reading and deleting start
 * both on demand through StartTransaction, and successive calls share the transaction until
 * CommitTransaction ends it. Images are addressed by ID together with the study.
 */
#include "archive/databases/image_volume.h"

#include "archive/databases/properties_change.h"
#include "database/ib_utils.h"

// Only sets parameters; the connection is made by the first StartTransaction.
TdtbImagesFB::TdtbImagesFB(const QString &databaseName, bool readOnly)
{
    SetDefaultDatabaseParams(FdtbImages, databaseName);
    SetTransactionParams(FtrnImages.Params, readOnly);
}

void TdtbImagesFB::StartTransaction()
{
    if (!FdtbImages.Connected())
        FdtbImages.Connect();
    if (!FtrnImages.Active())
        FtrnImages.StartTransaction();
}

int TdtbImagesFB::Exec(const QString &sql, std::initializer_list<QVariant> params)
{
    TIBSQL statement(FdtbImages, FtrnImages, sql);
    // Parameters are numbered from 0 in the order of the placeholders in the SQL text.
    for (int i = 0; const QVariant &param : params)
        statement.SetParam(i++, param);
    statement.ExecQuery();
    return statement.RowsAffected();
}

// Expects a query that has been executed, with the properties in its first column.
std::string TdtbImagesFB::StoredProperties(const TIBSQL &query)
{
    if (query.Eof())
        throw EDeletedByOthers("Изображения в базе данных больше нет.");
    return ReadBlobToString(query, query.Fields(0));
}

std::string TdtbImagesFB::ReadImageProperties(const TIsobrDBID &image, const QString &protocolID)
{
    StartTransaction();
    TIBSQL query(FdtbImages, FtrnImages, SelectProperties);
    query.SetParam(0, image.ID);
    query.SetParam(1, protocolID);
    query.ExecQuery();
    return StoredProperties(query);
}

// The parts lie in this volume but the image may lie in another, so DBNumber is needed beside the
// ID, which is counted per volume.
void TdtbImagesFB::DeleteImageParts(const TIsobrDBID &image, const QString &protocolID)
{
    StartTransaction();
    Exec("delete from IMAGES_NEXT_PART where IMAGE_VOLUME_ID=:VID and IMAGE_ID=:IID and PROTOCOL_ID=:PID",
         {image.DBNumber, image.ID, protocolID});
}

bool TdtbImagesFB::DeleteImage(const TIsobrDBID &image, const QString &protocolID)
{
    DeleteImageParts(image, protocolID);
    // Only the image's own row decides the result; parts that were deleted don't count.
    return Exec("delete from IMAGES where ID=:IID and PROTOCOL_ID=:PID", {image.ID, protocolID}) > 0;
}

// Goes by the study alone, so it also removes parts here that continue images of other volumes.
void TdtbImagesFB::DeleteProtocolImages(const QString &protocolID)
{
    StartTransaction();
    Exec("delete from IMAGES_NEXT_PART where PROTOCOL_ID=:PID", {protocolID});
    Exec("delete from IMAGES where PROTOCOL_ID=:PID", {protocolID});
}

void TdtbImagesFB::CommitTransaction()
{
    // Without an active transaction there is nothing to commit, and the call does nothing.
    if (FtrnImages.Active())
        FtrnImages.Commit();
}
