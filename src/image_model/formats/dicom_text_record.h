#pragma once

#include "dicom/dataset.h"

#include <memory>
#include <string_view>

// The DICOM header inside an image's records; see TIsobr::GetDicomDatasetText.
std::unique_ptr<TDicomDataset> ParseDicomDatasetText(std::string_view text);
