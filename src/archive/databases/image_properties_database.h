#pragma once

#include "database/database_common.h"
#include "image_model/image/image_types.h"

#include <string>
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
    void UpdateImageProperties(const TIsobrDBID &image, const QString &protocolID,
                               const std::string &properties);
    void DeleteImage(const TIsobrDBID &image, const QString &protocolID);
};
