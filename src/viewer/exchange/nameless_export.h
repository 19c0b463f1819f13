#pragma once

#include "image_model/image/isobr.h"
#include "image_model/study/study_item.h"

#include <functional>
#include <stdexcept>
#include <vector>

// The name can't be hidden inside a document: it stays in the house while names are hidden.
inline bool MayLeave(const IIsobr &image, bool isAnonymous = PatientAnonymization)
{
    return !isAnonymous || image->DicomImageDataType() != ditPDFData;
}

// `image` finds the image of an item. Raises when nothing is left.
template <class TItem, class TImageOf = std::identity>
void LeaveNamedDocumentsOut(std::vector<TItem> &items, TImageOf image = {})
{
    const auto stays = [&](const TItem &item) { return !MayLeave(std::invoke(image, item)); };
    if (std::erase_if(items, stays) > 0 && items.empty())
        throw std::runtime_error("Имя пациента в документе скрыть нельзя. Отключите анонимизацию.");
}
