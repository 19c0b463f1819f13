/*
 * Finds, writes and removes values that describe pixels, which may stand in the object itself or
 * in the items of its functional groups. Readers look at the object first, then at the functions
 * shared by all frames, then at those of single frames. Writers put a value in the object and in
 * the function items already there, so that readers find the same value on either path. The window
 * has a further pair of elements, which ReadWindowToShow prefers and SetWindowToShow keeps in
 * step.
 */
#include "dicom/functional_groups.h"

#include "dicom/sequence_items.h"

namespace {

enum : std::uint16_t {
    SharedGroups = 0x9229,
    PerFrameGroups = 0x9230,
    PixelMeasures = 0x9110,
    FrameVOILUT = 0x9132,
    PixelValueTransformation = 0x9145
};

// Goes down two levels, from the groups to the function's own sequence, and gives null when either
// is absent.
const TDicomAttributes *FindFunction(const TDicomAttributes &attributes, std::uint16_t groups,
                                     std::uint16_t sequence)
{
    const TDicomAttributes *functions = ItemOf(attributes, 0x5200, groups);
    return functions ? ItemOf(*functions, 0x0028, sequence) : nullptr;
}

// Null when there is none.
const TDicomAttributes *FirstFrameFunction(const TDicomAttributes &attributes, std::uint16_t sequence)
{
    const TDicomAttributes *shared = FindFunction(attributes, SharedGroups, sequence);
    return shared ? shared : FindFunction(attributes, PerFrameGroups, sequence);
}

// visit(TDicomAttributes &) for this function of all frames together and of each one.
template <class TVisit>
void ForEachFunction(const TDicomAttributes &attributes, std::uint16_t sequence, const TVisit &visit)
{
    // Visits only items that exist, so a writer changes functions but never adds one. The items
    // can be changed although the object comes in as const.
    for (const std::uint16_t groups : {SharedGroups, PerFrameGroups})
        ForEachItem(attributes, 0x5200, groups, [&](const TDicomAttributes &functions) {
            ForEachItem(functions, 0x0028, sequence, visit);
        });
}

// The order is the precedence in FindPixelSpacing. The element that SetPixelSpacing writes comes
// first, so a newly set spacing wins over the others.
constexpr std::pair<std::uint16_t, std::uint16_t> SpacingTags[] = {
    {0x0028, 0x0030}, {0x0018, 0x1164}, {0x6911, 0x1020}};

// The element, unless it lacks one of the two sizes.
const TDicomAttribute *SpacingIn(const TDicomAttributes *list, std::uint16_t group, std::uint16_t element)
{
    const TDicomAttribute *spacing = list ? list->GetItem(group, element) : nullptr;
    return spacing && spacing->GetAsFloat(0) > 0 && spacing->GetAsFloat(1) > 0 ? spacing : nullptr;
}

// Gives a spacing only if every item has one and they are equal. Comparing with the item before is
// enough: 0.5 by 0.5, the same again, then 0.6 by 0.5 ends in null at the third. No items give
// null too.
const TDicomAttribute *SpacingOfFrames(const TDicomAttributes &attributes, std::uint16_t groups)
{
    const TDicomAttribute *common = nullptr;
    for (int i = 0; const TDicomAttributes *frame = ItemOf(attributes, 0x5200, groups, i); ++i) {
        const TDicomAttribute *own = SpacingIn(ItemOf(*frame, 0x0028, PixelMeasures), 0x0028, 0x0030);
        const auto differs = [&](int index) { return common->GetAsFloat(index) != own->GetAsFloat(index); };
        // The tests must stay in this order, because differs reads both pointers and common is
        // still null at the first item.
        if (!own || (common && (differs(0) || differs(1))))
            return nullptr;
        common = own;
    }
    return common;
}

} // namespace

TDicomAttribute *FindFrameFunction(const TDicomAttributes &attributes, std::uint16_t group,
                                   std::uint16_t element)
{
    for (const std::uint16_t groups : {SharedGroups, PerFrameGroups}) {
        const TDicomAttributes *functions = ItemOf(attributes, 0x5200, groups);
        // The caller need not know which function holds the element: the first items of all
        // sequences in the group are searched, and the first hit counts.
        for (int i = 0; functions && i < functions->GetCount(); ++i) {
            const TDicomAttributes *function = functions->GetItemByIndex(i)->GetAttributes(0);
            if (TDicomAttribute *found = function ? function->GetItem(group, element) : nullptr)
                return found;
        }
    }
    return nullptr;
}

const TDicomAttribute *FindPixelSpacing(const TDicomAttributes &attributes)
{
    for (const auto &[group, element] : SpacingTags)
        if (const TDicomAttribute *spacing = SpacingIn(&attributes, group, element))
            return spacing;
    const TDicomAttribute *shared = SpacingOfFrames(attributes, SharedGroups);
    return shared ? shared : SpacingOfFrames(attributes, PerFrameGroups);
}

void SetPixelSpacing(TDicomAttributes &attributes, double height, double width)
{
    const auto write = [=](TDicomAttributes &target) {
        TDicomAttribute &spacing = target.Add(0x0028, 0x0030);
        spacing.SetAsFloat(0, height);
        spacing.SetAsFloat(1, width);
    };
    // The object gets the spacing even if it had none, and as FindPixelSpacing looks here first,
    // it returns this one.
    write(attributes);
    attributes.AddVariant(0x0028, 0x0A02, "FIDUCIAL");
    ForEachFunction(attributes, PixelMeasures, write);
}

void RemovePixelSpacing(TDicomAttributes &attributes)
{
    // All the alternatives have to go, or FindPixelSpacing would fall back on one of the remaining
    // elements.
    for (const auto &[group, element] : SpacingTags)
        attributes.Remove(group, element);
    attributes.Remove(0x0028, 0x0A02);
    ForEachFunction(attributes, PixelMeasures,
                    [](TDicomAttributes &function) { function.Remove(0x0028, 0x0030); });
}

void KeepFunctionsOfFrame(TDicomAttributes &attributes, int frame)
{
    // The whole sequence is taken out first, and stays alive in all while the wanted item is
    // copied into a new sequence of one. If own is null, nothing is put back. The shared functions
    // are not touched.
    const std::unique_ptr<TDicomAttribute> all = attributes.Extract(0x5200, PerFrameGroups);
    if (const TDicomAttributes *own = all ? all->GetAttributes(frame) : nullptr)
        attributes.Add(0x5200, PerFrameGroups).AddItem().Assign(*own);
}

TRescale ReadRescale(const TDicomAttributes &attributes)
{
    // Either element is enough to make the object the source of both, so slope and intercept are
    // never mixed from two places.
    const bool isOwn = attributes.GetItem(0x0028, 0x1052) || attributes.GetItem(0x0028, 0x1053);
    const TDicomAttributes *source =
        isOwn ? &attributes : FirstFrameFunction(attributes, PixelValueTransformation);
    if (!source)
        return {};
    const double slope = source->GetFloat(0x0028, 0x1053);
    // A slope of 0 would turn every sample into the intercept, so it counts as 1.
    return {slope != 0 ? slope : 1, source->getInteger(0x0028, 0x1052)};
}

TStoredWindow ReadStoredWindow(const TDicomAttributes &attributes)
{
    // As with the rescale, center and width come from the same place, even if only one of them is
    // there.
    const bool isOwn = attributes.GetItem(0x0028, 0x1050) || attributes.GetItem(0x0028, 0x1051);
    const TDicomAttributes *source = isOwn ? &attributes : FirstFrameFunction(attributes, FrameVOILUT);
    if (!source)
        return {};
    return {source->getInteger(0x0028, 0x1050), source->getInteger(0x0028, 0x1051)};
}

TStoredWindow ReadWindowToShow(const TDicomAttributes &attributes)
{
    TStoredWindow window = ReadStoredWindow(attributes);
    // Center and width are replaced separately, and 0 leaves the stored value: a stored 40 and 400
    // with a saved center of 50 alone gives 50 and 400.
    if (const int center = attributes.getInteger(0x2809, 0x2000))
        window.Center = center;
    if (const int width = attributes.getInteger(0x2809, 0x2001))
        window.Width = width;
    return window;
}

void SetWindowToShow(TDicomAttributes &attributes, TStoredWindow window, bool isGrey)
{
    const auto write = [window](TDicomAttributes &target) {
        target.AddVariant(0x0028, 0x1050, window.Center);
        target.AddVariant(0x0028, 0x1051, window.Width);
    };
    // A colour picture gets the standard elements only if it already has a width.
    if (isGrey || attributes.GetItem(0x0028, 0x1051))
        write(attributes);
    ForEachFunction(attributes, FrameVOILUT, write);
    // A look-up table brings a window, which goes before the others.
    if (!isGrey || attributes.GetItem(0x2809, 0x2001) || attributes.GetItem(0x0028, 0x3010)) {
        // Once these elements exist they must be written again, because ReadWindowToShow would
        // otherwise go on returning the older window.
        attributes.AddVariant(0x2809, 0x2000, window.Center);
        attributes.AddVariant(0x2809, 0x2001, window.Width);
    }
}
