#pragma once

#include "database/ib_sql.h"
#include "image_model/image/image_types.h"

#include <initializer_list>

// A connection to an image volume. Volumes are the databases in which the images lie; the host
// lists them and writes to the current one.
class TdtbImagesFB {
public:
    TdtbImagesFB(const QString &databaseName, bool readOnly);
    virtual ~TdtbImagesFB() = default;
    TdtbImagesFB(const TdtbImagesFB &) = delete;
    TdtbImagesFB &operator=(const TdtbImagesFB &) = delete;

    TIBDatabase &dtbImages() { return FdtbImages; }
    TIBTransaction &trnImages() { return FtrnImages; }

    // Images are named by ID and study: a restored volume gives an ID anew, to anybody's image.
    // As the volume itself has them. An image that is not there raises EDeletedByOthers.
    std::string ReadImageProperties(const TIsobrDBID &image, const QString &protocolID);

    // These connect to the volume when needed and leave the commit to the caller.
    bool DeleteImage(const TIsobrDBID &image, const QString &protocolID);      // false: it is not there
    void DeleteImageParts(const TIsobrDBID &image, const QString &protocolID); // of another volume's image
    void DeleteProtocolImages(const QString &protocolID);
    void CommitTransaction();

protected:
    void StartTransaction(); // connects first; one that is active goes on
    int Exec(const QString &sql, std::initializer_list<QVariant> params); // how many rows it changed
    static inline const QString SelectProperties =
        "select IMAGE_PROPS from IMAGES where ID=:ID and PROTOCOL_ID=:PID";
    static std::string StoredProperties(const TIBSQL &query); // its result

private:
    TIBDatabase FdtbImages;
    TIBTransaction FtrnImages{FdtbImages};
};
