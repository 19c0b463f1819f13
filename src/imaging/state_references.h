#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

class TDicomAttributes;

// A presentation state is for one or more images, and its items for some of them. Images go
// by their SOP Instance UID.

bool NamesImage(const TDicomAttributes &item, std::string_view uid);
// An item without images of its own is for all images of the state.
bool IsForImage(const TDicomAttributes &state, const TDicomAttributes &item, std::string_view uid);
const TDicomAttributes *ItemForImage(const TDicomAttributes &state, std::uint16_t group,
                                     std::uint16_t element, std::string_view uid);
// The frames of the image that an item is for, from 0; none named = all.
std::vector<int> FramesNamed(const TDicomAttributes &item, std::string_view uid);
std::string FirstImageNamed(const TDicomAttributes &item); // empty when there is none
