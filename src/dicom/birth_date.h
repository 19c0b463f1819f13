#pragma once

#include "dicom/dataset.h"

// 0 when the object doesn't say. TDicomDataset::PatientDateOfBirth then guesses from the age: that is
// good enough to be shown, but must not be stored or tell patients apart.
inline TDateTime KnownDateOfBirth(const TDicomDataset &dataset)
{
    const TDicomAttribute *const date = dataset.Attributes().GetItem(0x0010, 0x0030);
    return date ? date->GetAsDatetime() : 0;
}
