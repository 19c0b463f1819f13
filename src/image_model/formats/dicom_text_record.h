#pragma once

#include "dicom/dataset.h"

#include <memory>
#include <string>
#include <string_view>

// The DICOM header inside an image's records; see TIsobr::GetDicomDatasetText.
std::unique_ptr<TDicomDataset> ParseDicomDatasetText(std::string_view text);
std::string TextOf(TDicomDataset &dataset); // with its pixels, if it has any
// A header is written unpacked, which such an icon would make impossible.
void RemoveUnreadableIcons(TDicomAttributes &attributes);
