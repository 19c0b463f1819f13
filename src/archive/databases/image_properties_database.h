#pragma once

#include "archive/databases/properties_change.h"
#include "database/database_common.h"

#include <functional>
#include <unordered_map>
#include <unordered_set>
#include <vector>

// Both by the image's identity, TIsobrDBID::GetIDStr.
using TImagePropsList = std::unordered_map<QString, std::string>; // see TIsobr::ImageProperties
using TImageDeletedList = std::unordered_set<QString>;

// What changed of stored images whose volume is closed: their properties, and which of them were
// deleted. It goes before what the volume says.
class TdtmDBImageProps : public TDatabaseCommon {
public:
    using TDatabaseCommon::TDatabaseCommon;

    // Adds to both lists. Studies are named as by IProtocolItem's GetProtocolIDStr.
    void OpenImagesData(TImagePropsList &properties, TImageDeletedList &deleted,
                        const std::vector<QString> &protocolIDs);
    // `inVolume` reads what the volume itself says, which counts while nothing is stored here.
    void UpdateImageProperties(const TPropertiesChange &change, const std::function<std::string()> &inVolume);
    void DeleteImage(const TIsobrDBID &image, const QString &protocolID);

private:
    std::string StoredProperties(const TIsobrDBID &image,
                                 const QString &protocolID); // raises EDeletedByOthers
};
