#pragma once

#include "image_model/image/image_types.h"

#include <stdexcept>
#include <string>

// Somebody else has changed a stored image since it was loaded here, or deleted it.
class EChangedByOthers : public std::runtime_error {
    using runtime_error::runtime_error;
};
class EDeletedByOthers : public std::runtime_error {
    using runtime_error::runtime_error;
};

// New properties of a stored image, see TIsobr::ImageProperties.
struct TPropertiesChange {
    TIsobrDBID Image;
    QString ProtocolID;         // its study, see IProtocolItem's GetProtocolIDStr
    std::string Known, New;     // Known: what was stored when the image was loaded
    bool ReplaceOthers = false; // whatever is stored meanwhile

    void Check(const std::string &stored) const // before it is replaced
    {
        if (!ReplaceOthers && stored != Known && stored != New)
            throw EChangedByOthers("Другой пользователь изменил сохранённое изображение.");
    }
};
