/*
 * Gives the text and the type that belong to the status code of a DIMSE answer. A lookup goes
 * through the table of the SOP class first, if there is one, and then through the general table,
 * so a class's own meaning wins. The type is not stored but read from the beginning of the text,
 * so rewording an entry can change how a status is treated. Entries are constants, and references
 * to them stay valid as long as the program runs.
 */
#include "network/association/status.h"

#include <algorithm>
#include <cstdio>
#include <span>
#include <string_view>

namespace {

// Each table is in order of the codes. The types follow from how the texts begin.
constexpr TStatusEntry GeneralEntries[] = {
    {0x0000, "Success"},
    {0x0001, "Success: Partial Study Content exists on system supporting SCP"},
    {0x0002, "Success: None of the Study Content exists on system supporting SCP"},
    {0x0003,
     "Success: It is StatusEntry.UNKNOWN whether or not study content exists on system supporting SCP"},
    {0x0105, "Failure: No such attribute"},
    {0x0106, "Failure: Invalid attribute value"},
    {0x0107, "Warning: Attribute list error"},
    {0x0110, "Failure: Processing StatusEntry.FAILURE"},
    {0x0111, "Failure: Duplicate SOP instance"},
    {0x0112, "Failure: No such object instance"},
    {0x0113, "Failure: No such event type"},
    {0x0114, "Failure: No such argument"},
    {0x0115, "Failure: Invalid argument value"},
    {0x0116, "Warning: Attribute Value Out of Range"},
    {0x0117, "Failure: Invalid object instance"},
    {0x0118, "Failure: No such SOP class"},
    {0x0119, "Failure: Class-instance conflict"},
    {0x0120, "Failure: Missing attribute"},
    {0x0121, "Failure: Missing attribute value"},
    {0x0122, "Refused: SOP class not supported"},
    {0x0210, "Failure: Duplicate invocation"},
    {0x0211, "Failure: Unrecognized operation"},
    {0x0212, "Failure: Mistyped argument"},
    {0x0213, "Failure: Resource limitation"},
    {0xA700, "Refused: Out of Resources"},
    {0xA900, "Failure: Data Set does not match SOP Class"},
    {0xB000, "Warning: Coercion of Data Elements"},
    {0xB006, "Warning: Elements Discarded"},
    {0xB007, "Warning: Data Set does not match SOP Class"},
    {0xB600, "Warning: Memory allocation not supported"},
    {0xB601, "Warning: Film session printing (collation) is not supported"},
    {0xB602,
     "Warning: Film Session SOP Instance hierarchy does not contain Image Box SOP Instances (empty page)"},
    {0xB603,
     "Warning: Film Box SOP Instance hierarchy does not contain Image Box SOP Instances (empty page)"},
    {0xB604, "Warning: Image size is larger than image box size, the image has been demagnified"},
    {0xB605, "Warning: Requested Min Density or Max Density outside of printers operating range"},
    {0xB609, "Warning: Image size is larger than the Image Box size. The Image has been cropped to fit"},
    {0xB60A, "Warning: Image size is larger than the Image Box size. Image or Combined Print Image has been "
             "decimated to fit"},
    {0xC000, "Failure: Cannot understand"},
    {0xC600, "Failure: Film Session SOP Instance hierarchy does not contain Film Box SOP Instances"},
    {0xC601, "Failure: Unable to create Print Job SOP Instance; print queue is full"},
    {0xC602, "Failure: Unable to create Print Job SOP Instance; print queue is full"},
    {0xC603, "Failure: Image size is larger than image box size"},
    {0xC605, "Failure: Insufficient memory in printer to store the image"},
    {0xC613, "Failure: Combined Print Image size is larger than the Image Box size"},
    {0xC616, "Failure: There is an existing Film Box that has not been printed and N-ACTION at the Film "
             "Session level is not supported"},
    {0xFE00, "StatusEntry.CANCEL"},
    {0xFF00, "StatusEntry.PENDING"},
    {0xFF01, "StatusEntry.PENDING - one or more Optional Keys were not supported"},
};

// The same code can mean something else here: 0xB000 tells of failed sub-operations, in the
// general table of coerced elements.
constexpr TStatusEntry QueryRetrieveEntries[] = {
    {0xA701, "Refused: Out of Resources - Unable to calculate number of matches"},
    {0xA702, "Refused: Out of Resources - Unable to perform sub-operations"},
    {0xA801, "Refused: Move Destination StatusEntry.UNKNOWN"},
    {0xA900, "Failure: Identifier does not match SOP Class"},
    {0xB000, "Warning: Sub-operations Complete - One or more Failures"},
    {0xC000, "Failure: Unable to process"},
};

// There is no entry for 0xA900 or 0xC000 here, so a code that is missing, such as 0xC601, is still
// looked up in the general table.
constexpr TStatusEntry PullPrintEntries[] = {
    {0xB604, "Warning: Annotation Box not supported, image printed without annotation"},
    {0xB605, "Warning: Image Overlay Box not supported, image printed without overlay"},
    {0xB606, "Warning: Presentation LUT not supported, image printed without applying any Presentation LUT"},
    {0xB608, "Warning: Presentation LUT not supported at Image Box level, image printed with Film Box "
             "Presentation LUT"},
    {0xC600, "Failure: Stored Print Storage SOP Instance does not contain Film Boxes"},
    {0xC607, "Failure: Stored Print Storage SOP Instance not available from Retrieve AE"},
    {0xC608, "Failure: Image SOP Instance not available from Retrieve AE"},
    {0xC609, "Failure: StatusEntry.FAILURE in retrieving Stored Print Storage SOP Instance"},
    {0xC60A, "Failure: StatusEntry.FAILURE in retrieving Image SOP Instance"},
    {0xC60B, "Failure: StatusEntry.UNKNOWN Retrieve AE title"},
    {0xC60C, "Failure: Print request rejected because printer cannot handle color image"},
    {0xC60D, "Failure: Stored Print Storage SOP Instance does not contain Image Boxes (empty page)"},
    {0xC60E, "Failure: Annotation Box not supported"},
    {0xC60F, "Failure: Image Overlay Box not supported"},
    {0xC610, "Failure: Presentation LUT not supported"},
    {0xC613, "Failure: Combined Print Image size is larger than the Image Box size"},
    {0xC614, "Failure: Presentation LUT not supported at Image Box level"},
    {0xC615, "Failure: Unable to establish an Association with the Retrieve AE"},
};

// In the general table 0xC616 is about a film box that has not been printed. Other codes of this
// class are taken from there.
constexpr TStatusEntry OverlayBoxEntries[] = {
    {0xC616, "Failure: Combined Print Image requires cropping to fit Image Box. This is not supported in "
             "this SOP Class"},
};

// Its code 0 is also that of success. What tells them apart is the text or getType(), which gives
// stUnknown here.
constexpr TStatusEntry UnknowStatus{0, "?"};

// Registry constants in decimal: 4132 is 0x1024, PatientRootFind, and 4140 is 0x102C.
// StudyRootGet, 0x1029, lies within the range, ModalityWorklist, 0x102D, just behind it.
constexpr int FirstQueryRetrieve = 4132, LastQueryRetrieve = 4140, PullPrintRequest = 4150,
              ImageOverlayBox = 4160;

const TStatusEntry *FindExact(std::span<const TStatusEntry> entries, int status)
{
    // A binary search, which can miss entries of a table that is out of order. It stops at the
    // first code that is not below the status: for 0x0108 that is 0x0110, which the comparison
    // then rejects.
    const auto found = std::ranges::lower_bound(entries, status, {}, &TStatusEntry::Code);
    return found != entries.end() && found->Code == status ? &*found : nullptr;
}

// Codes of these two classes share one entry when they have none of their own.
const TStatusEntry *Find(std::span<const TStatusEntry> entries, int status)
{
    if (const TStatusEntry *entry = FindExact(entries, status))
        return entry;
    // The last two digits are free in this class: 0xA912 gets the entry of 0xA900.
    if ((status & 0xFF00) == 0xA900)
        return FindExact(entries, 0xA900);
    // Here the last three are free: 0xC123 gets the entry of 0xC000. Codes with an entry of their
    // own, such as 0xC600 in the general table, have been found above.
    if ((status & 0xF000) == 0xC000)
        return FindExact(entries, 0xC000);
    return nullptr;
}

std::span<const TStatusEntry> EntriesOf(int sopClass)
{
    if (sopClass >= FirstQueryRetrieve && sopClass <= LastQueryRetrieve)
        return QueryRetrieveEntries;
    if (sopClass == PullPrintRequest)
        return PullPrintEntries;
    if (sopClass == ImageOverlayBox)
        return OverlayBoxEntries;
    // Nothing is found in an empty span, which sends the caller on to the general table.
    return {};
}

std::string HexCode(int status)
{
    // A negative status becomes a large unsigned number; its eight digits and the final zero still
    // fit.
    char text[16];
    std::snprintf(text, sizeof text, "%04X", static_cast<unsigned>(status));
    return text;
}

} // namespace

TStatusType TStatusEntry::getType() const
{
    const std::string_view text = Message;
    if (text.starts_with("Success"))
        return stSuccess;
    if (text.starts_with("Warning"))
        return stWarning;
    // A refusal counts as a failure, so 0x0122 gives stFailure.
    if (text.starts_with("Failure") || text.starts_with("Refused"))
        return stFailure;
    // The texts for cancel and pending begin with none of the words above, so here the code
    // decides.
    if (Code == 0xFE00)
        return stCancel;
    return TStatus::isPending(Code) ? stPending : stUnknown;
}

std::string TStatusEntry::toString() const
{
    // This is the code of the entry, not the one that was looked up: 0xC123 shows as "C000
    // [Failure: Cannot understand]" and an unknown status as "0000 [?]".
    return HexCode(Code) + " [" + Message + "]";
}

const TStatusEntry &TStatus::getStatusEntry(int status)
{
    const TStatusEntry *entry = Find(GeneralEntries, status);
    return entry ? *entry : UnknowStatus;
}

const TStatusEntry &TStatus::getStatusEntry(int sopClass, int status)
{
    // A shared entry of the class goes before an exact one of the general table: 0xC601 for
    // StudyRootFind gives "Unable to process", not the full print queue.
    const TStatusEntry *entry = Find(EntriesOf(sopClass), status);
    return entry ? *entry : getStatusEntry(status);
}

std::string TStatus::toString(int status)
{
    // Keeps the number as it was received, which an entry may not: 0xC123 gives "status #C123".
    return "status #" + HexCode(status);
}
