/*
 * Decides which images, and which of their frames, an item of a presentation state applies to.
 * ReferenceTo searches an item's image list for a UID; NamesImage and IsForImage build on it, and
 * ItemForImage returns the first item that fits.
 */
#include "imaging/state_references.h"

#include "dicom/sequence_items.h"
#include "platform/text/byte_text.h"

namespace {

const TDicomAttributes *ReferenceTo(const TDicomAttributes &item, std::string_view uid)
{
    // A stored UID may be padded with a null, so it is trimmed; uid is compared as given.
    for (int i = 0; const TDicomAttributes *image = ItemOf(item, 0x0008, 0x1140, i); ++i)
        if (TrimControlChars(image->GetString(0x0008, 0x1155)) == uid)
            return image;
    return nullptr;
}

} // namespace

bool NamesImage(const TDicomAttributes &item, std::string_view uid)
{
    return ReferenceTo(item, uid);
}

bool IsForImage(const TDicomAttributes &state, const TDicomAttributes &item, std::string_view uid)
{
    // The item's own image list settles the matter, even if the state's series name the image.
    if (ItemOf(item, 0x0008, 0x1140))
        return NamesImage(item, uid);
    if (!ItemOf(state, 0x0008, 0x1115))
        return true;
    for (int i = 0; const TDicomAttributes *series = ItemOf(state, 0x0008, 0x1115, i); ++i)
        if (NamesImage(*series, uid))
            return true;
    return false;
}

const TDicomAttributes *ItemForImage(const TDicomAttributes &state, std::uint16_t group,
                                     std::uint16_t element, std::string_view uid)
{
    for (int i = 0; const TDicomAttributes *item = ItemOf(state, group, element, i); ++i)
        if (IsForImage(state, *item, uid))
            return item;
    return nullptr;
}

std::vector<int> FramesNamed(const TDicomAttributes &item, std::string_view uid)
{
    const TDicomAttributes *image = ReferenceTo(item, uid);
    const TDicomAttribute *numbers = image ? image->GetItem(0x0008, 0x1160) : nullptr;
    std::vector<int> frames;
    // Stored frame numbers start at 1. An image that the item does not name also gives an empty
    // list, so callers must check that separately.
    for (int i = 0; numbers && i < numbers->GetCount(); ++i)
        frames.push_back(numbers->GetAsInteger(i) - 1);
    return frames;
}

std::string FirstImageNamed(const TDicomAttributes &item)
{
    const TDicomAttributes *image = ItemOf(item, 0x0008, 0x1140);
    const std::string uid = image ? image->GetString(0x0008, 0x1155) : std::string();
    return std::string(TrimControlChars(uid));
}
