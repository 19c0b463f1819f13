/*
 * Writes the current view of an image into a presentation state and applies such a state to an
 * image. CreatePresentationStateEx gathers references, spacing, window, displayed area and
 * drawings; SavePresentationSate keeps the result in the image's own attributes, where
 * ApplyPresentationSate looks for it. SetPresentationSate first settles which image's UID to look
 * up, then takes over spacing, window, zoom, corner and drawings for that UID. Writer and reader
 * must agree on OwnLabel, since it decides units and the order of the corner's values.
 */
#include "dicom/dataset.h"
#include "dicom/new_uid.h"
#include "dicom/sequence_items.h"
#include "imaging/dicom_image.h"
#include "imaging/state_references.h"
#include "platform/date_time.h"
#include "platform/rounding.h"
#include "platform/text/byte_text.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

// Presentation states: how an image is to be shown, as a DICOM object of its own.

namespace {

// States with this label come from this system. They hold the pixel spacing in centimetres
// and the displayed corner as row, column; all others in millimetres, and column, row from 1.
constexpr char OwnLabel[] = "TALVERIN";
// FPixelSpacingX and FPixelSpacingY are in centimetres, the image's own attribute in millimetres:
// 0.05 becomes 0.5.
constexpr double MillimetresPerCentimetre = 10;

void AddValues(TDicomAttributes &list, std::uint16_t group, std::uint16_t element, double first,
               double second)
{
    TDicomAttribute &item = list.Add(group, element);
    item.SetAsFloat(0, first);
    item.SetAsFloat(1, second);
}

} // namespace

void TDicomImage::SetViewerZoom(double value)
{
    // A value outside the range, or one that is not a number, leaves the old zoom in place.
    if (value > 0.01 && value < 100)
        FViewerZoom = value;
}

// Takes the row spacing first, as the DICOM attribute does, both in centimetres. Values that are
// not positive finite numbers are ignored. A real change also goes into the attributes and renews
// the measurements of the drawings, which depend on it.
void TDicomImage::ApplyPixelSpacing(double y, double x)
{
    // The tolerance is relative, one millionth of the new value, so rounding in a stored text does
    // not count as a change.
    const auto differs = [](double a, double b) { return std::abs(a - b) > 1e-6 * std::abs(a); };
    const bool isLength = std::isfinite(x) && std::isfinite(y) && x > 0 && y > 0;
    if (!isLength || (!differs(y, FPixelSpacingY) && !differs(x, FPixelSpacingX)))
        return;
    FPixelSpacingY = y;
    FPixelSpacingX = x;
    AddValues(FAttributes, 0x0028, 0x0030, y * MillimetresPerCentimetre, x * MillimetresPerCentimetre);
    MeasureDrawObjects();
}

// Throws when the modality is not PR. A state for another image needs a yes from ask; without ask
// it is dropped and the image stays as it was.
void TDicomImage::SetPresentationSate(const TDicomAttributes &state, const TQuestion &ask)
{
    if (TrimControlChars(state.GetString(0x0008, 0x0060)) != "PR")
        throw std::runtime_error("The dataset assigned PresentationSate is not Presentation Sate data");
    const std::string stored = FAttributes.GetString(0x0008, 0x0018);
    std::string uid(TrimControlChars(stored));
    const TDicomAttributes *window = ItemForImage(state, 0x0028, 0x3110, uid);
    const TDicomAttributes *firstWindow = ItemOf(state, 0x0028, 0x3110);
    // Windows that name only other images make the state a foreign one, even if it mentions this
    // image elsewhere. A state without windows is judged by its image references.
    if (!window && (firstWindow || !IsForImage(state, {}, uid))) {
        // Nothing of it may reach the image before the answer, least of all its pixel size.
        if (!ask || !ask("The PresentationSate is not for this image.Apply it anyway?"))
            return;
        window = firstWindow;
        // As if this were the image that it is for.
        const TDicomAttributes *series = ItemOf(state, 0x0008, 0x1115);
        // From here on uid names the image the state was made for, so the area and the drawings
        // below are found under it. Without a window item, the first image of the referenced
        // series serves.
        uid = window ? FirstImageNamed(*window) : std::string();
        if (uid.empty() && series)
            uid = FirstImageNamed(*series);
    }

    const bool isOwn = TrimControlChars(state.GetString(0x0070, 0x0080)) == OwnLabel;
    if (const TDicomAttribute *spacing = state.GetItem(0x0028, 0x0030); spacing && spacing->GetCount() >= 2) {
        // A foreign 0.5 mm becomes 0.05 cm; an own state already holds 0.05.
        const double unit = isOwn ? 1 : MillimetresPerCentimetre;
        ApplyPixelSpacing(spacing->GetAsFloat(0) / unit, spacing->GetAsFloat(1) / unit);
    }
    // A missing or zero width leaves the image's present window alone.
    if (window && window->getInteger(0x0028, 0x1051) > 0) {
        SetWindowCenter(window->getInteger(0x0028, 0x1050));
        SetWindowWidth(window->getInteger(0x0028, 0x1051));
    }
    const TDicomAttributes *area = ItemForImage(state, 0x0070, 0x005A, uid);
    if (area)
        SetViewerZoom(area->GetFloat(0x0070, 0x0103));
    const TDicomAttribute *corner = area ? area->GetItem(0x0070, 0x0052) : nullptr;
    if (corner && corner->GetCount() >= 2) {
        // A foreign corner of 101, 51 means column 101 and row 51 counted from 1, so OffsetX is
        // 100 and OffsetY 50. An own state holds 50, 100 for the same place.
        OffsetY = isOwn ? corner->GetAsInteger(0) : corner->GetAsInteger(1) - 1;
        OffsetX = isOwn ? corner->GetAsInteger(1) : corner->GetAsInteger(0) - 1;
    }
    FDrawObjects.LoadAll(state, uid);
}

void TDicomImage::ApplyPresentationSate()
{
    // The modality is tested before the call because SetPresentationSate throws on anything but
    // PR.
    const TDicomAttributes *state = ItemOf(FAttributes, 0x2813, 0x2000);
    // An image opens whatever else its file holds.
    if (state && TrimControlChars(state->GetString(0x0008, 0x0060)) == "PR")
        SetPresentationSate(*state);
}

void TDicomImage::SavePresentationSate()
{
    FAttributes.Add(0x2813, 0x2000).AddItem(CreatePresentationStateEx());
}

std::unique_ptr<TDicomDataset> TDicomImage::CreatePresentationState() const
{
    return std::make_unique<TDicomDataset>(CreatePresentationStateEx());
}

// Leaves the image unchanged and gives the caller ownership of the new attributes.
std::unique_ptr<TDicomAttributes> TDicomImage::CreatePresentationStateEx() const
{
    auto result = std::make_unique<TDicomAttributes>();
    TDicomAttributes &state = *result;
    // An element that the image lacks is still added, but empty.
    const auto copy = [&](std::uint16_t group, std::uint16_t element) {
        TDicomAttribute &target = state.Add(group, element);
        if (const TDicomAttribute *source = FAttributes.GetItem(group, element))
            target.Assign(*source);
    };
    // Names this image by class and instance UID. The series, the window and the area each carry
    // such a reference, and SetPresentationSate finds window and area by it.
    const auto addImage = [&](TDicomAttributes &item) {
        TDicomAttributes &image = item.Add(0x0008, 0x1140).AddItem();
        image.AddVariant(0x0008, 0x1150, FAttributes.GetString(0x0008, 0x0016));
        image.AddVariant(0x0008, 0x1155, FAttributes.GetString(0x0008, 0x0018));
    };

    if (FAttributes.GetItem(0x0008, 0x0005))
        copy(0x0008, 0x0005); // the letters of the names below
    // The SOP class of a grayscale softcopy presentation state.
    state.AddVariant(0x0008, 0x0016, "1.2.840.10008.5.1.4.1.1.11.1");
    // The state needs an instance UID of its own; it is made from the image's UID. The series UID
    // further down is made the same way.
    state.AddVariant(0x0008, 0x0018, JoinUID(FAttributes.GetString(0x0008, 0x0018), 8888));
    state.AddVariant(0x0008, 0x0060, "PR");
    for (const std::uint16_t element : {0x0050, 0x0070, 0x0090, 0x103E})
        copy(0x0008, element);
    for (const std::uint16_t element : {0x0020, 0x0030}) // a study has them, and states must name them
        copy(0x0008, element);
    for (const std::uint16_t element : {0x0010, 0x0020, 0x0030, 0x0040})
        copy(0x0010, element);
    copy(0x0020, 0x000D);
    copy(0x0020, 0x0010);
    TDicomAttributes &series = state.Add(0x0008, 0x1115).AddItem();
    addImage(series);
    series.AddVariant(0x0020, 0x000E, FAttributes.GetString(0x0020, 0x000E));
    state.AddVariant(0x0020, 0x000E, JoinUID(FAttributes.GetString(0x0020, 0x000E), 9999));
    state.AddVariant(0x0020, 0x0011, "1");
    state.AddVariant(0x0020, 0x0013, "1");

    // Without a known spacing, both spacing elements are left out and the area gets a pixel aspect
    // ratio of 1 to 1 instead.
    const bool hasSpacing = FPixelSpacingX > 0 && FPixelSpacingY > 0;
    if (hasSpacing)
        AddValues(state, 0x0028, 0x0030, FPixelSpacingY, FPixelSpacingX);
    // The window below is in these units.
    state.Add(0x0028, 0x1052).SetAsFloat(0, FRescaleIntercept);
    state.Add(0x0028, 0x1053).SetAsFloat(0, FRescaleSlope);
    const std::string unit = FAttributes.GetString(0x0028, 0x1054);
    state.AddVariant(0x0028, 0x1054, unit.empty() ? "US" : unit); // unspecified
    TDicomAttributes &window = state.Add(0x0028, 0x3110).AddItem();
    addImage(window);
    // In modality units, after slope and intercept, just as FWindowCenter and FWindowWidth are
    // held.
    window.AddVariant(0x0028, 0x1050, FWindowCenter);
    window.AddVariant(0x0028, 0x1051, FWindowWidth);

    state.AddVariant(0x0070, 0x0041, "N");
    state.AddVariant(0x0070, 0x0042, 0);
    TDicomAttributes &area = state.Add(0x0070, 0x005A).AddItem();
    addImage(area);
    // Row before column, as SetPresentationSate expects under OwnLabel.
    AddValues(area, 0x0070, 0x0052, TruncTo(OffsetY), TruncTo(OffsetX));
    AddValues(area, 0x0070, 0x0053, FWidth, FHeight);
    area.AddVariant(0x0070, 0x0100, "MAGNIFY");
    area.Add(0x0070, 0x0103).SetAsFloat(0, FViewerZoom);
    // Never read back here, and millimetres to everybody else.
    if (hasSpacing)
        AddValues(area, 0x0070, 0x0101, FPixelSpacingY * MillimetresPerCentimetre,
                  FPixelSpacingX * MillimetresPerCentimetre);
    else
        AddValues(area, 0x0070, 0x0102, 1, 1);

    state.AddVariant(0x0070, 0x0080, OwnLabel);
    state.Add(0x0070, 0x0081);
    // Read once, so that date and time belong to the same moment even around midnight.
    const TDateTime now = NowDateTime();
    state.Add(0x0070, 0x0082).SetAsDatetime(0, now);
    state.Add(0x0070, 0x0083).SetAsDatetime(0, now);
    state.AddVariant(0x0070, 0x0084, "zelvic");
    // No further grey curve follows the window.
    state.AddVariant(0x2050, 0x0020, "IDENTITY");
    FDrawObjects.SaveAll(state);
    return result;
}
