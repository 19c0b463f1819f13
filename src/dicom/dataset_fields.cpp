/*
 * Answers typed questions about patient, study and image from the elements in FAttributes. Values
 * are looked up on every call and not cached, so a changed element shows at once. Text and
 * FirstDate settle what a missing element means for the getters built on them: an empty string or
 * date 0. The birth date and the pixel scale are worked out from other elements when the direct
 * value is missing or needs correcting.
 */
#include "dicom/dataset.h"

#include "dicom/functional_groups.h"
#include "platform/text/byte_text.h"

#include <charconv>
#include <cmath>

namespace {

// Only where the element already has a value.
template <class F>
void ChangeValue(const TDicomAttributes &attributes, std::uint16_t element, const F &change)
{
    // The group is fixed to 0020, so callers pass the element number alone.
    if (TDicomAttribute *item = attributes.GetItem(0x0020, element); item && item->GetCount() > 0)
        change(*item);
}

// "045Y", "006M", "003W" or "012D" before the study; years give 1 January.
TDateTime BirthDateFromAge(std::string_view age, TDateTime study)
{
    age = TrimControlChars(age);
    int count = 0;
    // Parsing must end exactly after three characters: "45Y" is refused because it stops after
    // two. from_chars accepts a minus sign, so "-12" gets that far and is caught by the check on
    // count.
    if (study == 0 || age.size() < 3
        || std::from_chars(age.data(), age.data() + 3, count).ptr != age.data() + 3 || count < 0)
        return 0;
    const TDateTimeParts date = SplitDateTime(study);
    // Mistyped years may lead to a birth before the first one.
    const auto firstDay = [](int months) {
        // Months are counted from year 0, so 12 is January of year 1. A study in March 2020 with
        // "006M" gives 2020 * 12 + 3 - 1 - 6 = 24236, which is year 2019, remainder 8: 1 September
        // 2019.
        return months < 12 ? 0 : EncodeDate(months / 12, months % 12 + 1, 1);
    };
    // A missing or unknown unit counts as years.
    switch (age.size() > 3 ? age[3] : 'Y') {
    case 'D':
        // Truncation drops the time of day, so the result is a whole date.
        return std::trunc(study) - count;
    case 'W':
        return std::trunc(study) - count * 7;
    case 'M':
        return firstDay(date.Year * 12 + date.Month - 1 - count);
    default:
        return firstDay((date.Year - count) * 12);
    }
}

// Pixel spacing is that in the patient when its maker says how it was corrected, or when it is
// not the spacing of the detector.
bool IsCorrectedSpacing(const TDicomAttributes &attributes, const TDicomAttribute &spacing)
{
    // Spacing from another element counts as uncorrected, and GetScaleXY still applies the
    // magnification to it.
    if (spacing.Tag() != 0x00280030)
        return false;
    if (!attributes.GetString(0x0028, 0x0A02).empty())
        return true;
    const TDicomAttribute *detector = attributes.GetItem(0x0018, 0x1164);
    if (!detector || detector->GetCount() < 2)
        return false;
    const auto differs = [&](int index) {
        const double own = spacing.GetAsFloat(index);
        // The tolerance is a thousandth of the spacing itself: 0.5 and 0.5004 count as equal, 0.5
        // and 0.501 do not.
        return std::abs(own - detector->GetAsFloat(index)) > own / 1000;
    };
    return differs(0) || differs(1);
}

} // namespace

std::string TDicomDataset::Text(std::uint16_t group, std::uint16_t element) const
{
    const TDicomAttribute *item = FAttributes->GetItem(group, element);
    return item ? std::string(TrimControlChars(item->GetAsString())) : std::string();
}

TDateTime TDicomDataset::FirstDate(std::initializer_list<std::uint16_t> elements) const
{
    // The list is in order of preference. An element that is present but yields 0 gives way to the
    // next, just like an absent one.
    for (const std::uint16_t element : elements) {
        const TDicomAttribute *item = FAttributes->GetItem(0x0008, element);
        if (const TDateTime value = item ? item->GetAsDatetime() : 0; value != 0)
            return value;
    }
    return 0;
}

std::string TDicomDataset::AccessionNumber() const
{
    const TDicomAttribute *item = FAttributes->GetItem(0x0008, 0x0050);
    return item ? item->GetAsString() : std::string(); // blanks at the ends count
}

int TDicomDataset::FramesCount() const
{
    const TDicomAttribute *frames = FAttributes->GetItem(0x0028, 0x0008);
    // A missing or empty element means a single frame.
    return frames && frames->GetCount() > 0 ? frames->GetAsInteger() : 1;
}

TDateTime TDicomDataset::PatientDateOfBirth() const
{
    const TDicomAttribute *birthDate = FAttributes->GetItem(0x0010, 0x0030);
    if (birthDate && birthDate->GetCount() > 0)
        return birthDate->GetAsDatetime();
    return BirthDateFromAge(FAttributes->GetString(0x0010, 0x1010), StudyDate());
}

void TDicomDataset::SetSeriesUID(std::string_view value)
{
    ChangeValue(*FAttributes, 0x000E, [&](TDicomAttribute &item) { item.SetAsString(0, value); });
}

void TDicomDataset::SetSeriesNumber(int value)
{
    ChangeValue(*FAttributes, 0x0011, [&](TDicomAttribute &item) { item.SetAsInteger(0, value); });
}

void TDicomDataset::SetImageNumber(int value)
{
    ChangeValue(*FAttributes, 0x0013, [&](TDicomAttribute &item) { item.SetAsInteger(0, value); });
}

void TDicomDataset::GetScaleXY(double &scaleX, double &scaleY) const
{
    const TDicomAttribute *spacing = FindPixelSpacing(*FAttributes);
    if (spacing) {
        scaleX = spacing->GetAsFloat(1);
        scaleY = spacing->GetAsFloat(0);
    }
    const double magnification = FAttributes->GetFloat(0x0018, 0x1114);
    if (magnification > 0 && magnification != 1 && !(spacing && IsCorrectedSpacing(*FAttributes, *spacing))) {
        scaleX /= magnification;
        scaleY /= magnification;
    }
    // A zero, read or passed in, becomes 1 so that the scale stays usable as a factor or divisor.
    if (scaleX == 0)
        scaleX = 1;
    if (scaleY == 0)
        scaleY = 1;
}
