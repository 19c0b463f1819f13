#pragma once

#include "platform/date_time.h"

#include <optional>
#include <string>
#include <string_view>

// Numbers, dates and times as DICOM texts; no locale takes part.

std::optional<int> DicomStrToInt(std::string_view text);
double DicomStrToFloat(std::string_view text); // 0 when it is not a number
std::string DicomFloatToStr(double value);     // at most 16 characters, as DS allows

// Components may be left out at the end; empty for what cannot be read.
std::optional<TDateTime> DicomStrToDate(std::string_view text);
std::optional<TDateTime> DicomStrToTime(std::string_view text);
std::optional<TDateTime> DicomStrToDateTime(std::string_view text);

// No date (0) is an empty text; a time of 0 is midnight.
std::string DicomDateToStr(TDateTime value);
std::string DicomTimeToStr(TDateTime value);
std::string DicomDateTimeToStr(TDateTime value);
