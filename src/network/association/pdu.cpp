/*
 * Holds the contents of the association PDUs in memory and turns them into readable text. Contexts
 * and roles are kept in the order they were added, and the PDU writers reach them by index.
 * Syntaxes given as registry constants are looked up first and passed to the overloads that take
 * entries, so both kinds end in the same lists. No bytes are read or sent here.
 */
#include "network/association/pdu.h"

#include "dicom/dataset.h"

#include <algorithm>
#include <iterator>
#include <stdexcept>

namespace {

// Codes may come from the peer as plain bytes, so one outside the table or at a null gap gives
// UNKNOWN. Abort source 1 is such a gap.
std::string Text(std::span<const char *const> texts, int index)
{
    const bool known = index >= 0 && index < static_cast<int>(texts.size()) && texts[index];
    return known ? texts[index] : "UNKNOWN";
}

// The position in a table is the code on the wire, so the null gaps must stay: without the one at
// 1, source 2 would find no name.
constexpr const char *AbortSources[] = {"DICOM_UL_SERVICE_USER", nullptr, "DICOM_UL_SERVICE_PROVIDER"};
constexpr const char *AbortReasons[] = {"REASON_NOT_SPECIFIED",
                                        "UNRECOGNIZED_PDU",
                                        "UNEXPECTED_PDU",
                                        nullptr,
                                        "UNRECOGNIZED_PDU_PARAMETER",
                                        "UNEXPECTED_PDU_PARAMETER",
                                        "INVALID_PDU_PARAMETER_VALUE"};
// Rejection codes start at 1, so position 0 is a gap in the three tables for them.
constexpr const char *RejectResults[] = {nullptr, "REJECTED_PERMANENT", "REJECTED_TRANSIENT"};
constexpr const char *RejectSources[] = {nullptr, "DICOM_UL_SERVICE_USER", "DICOM_UL_SERVICE_PROVIDER_ACSE",
                                         "DICOM_UL_SERVICE_PROVIDER_PRESENTATION"};
constexpr const char *RejectReasons[] = {nullptr,
                                         "NO_REASON_GIVEN",
                                         "APPLICATIONCONTEXTNAME_NOT_SUPPORTED",
                                         "CALLING_AETITILE_NOT_RECOGNIZED",
                                         "PROTOCOL_NOT_SUPPORTED",
                                         "TEMPORARY_CONGESTION",
                                         "LOCAL_LIMIT_EXCEEDED",
                                         "CALLED_AETITILE_NOT_RECOGNIZED"};
// Follows the order of the constants from pcAccepted to pcTransferSyntaxesNotSupported, 0 to 4.
constexpr const char *ContextResults[] = {"accepted", "user rejection", "no reason",
                                          "unsupported abstract syntax", "unsupported transfer syntaxes"};

// Pads on the left: "scu" in width 4 gets one blank. A longer text is kept whole and shifts the
// columns; without min the unsigned subtraction would wrap round to a huge count.
std::string Right(std::string_view text, std::size_t width)
{
    return std::string(width - std::min(width, text.size()), ' ').append(text);
}

std::string Right(int value, std::size_t width)
{
    return Right(std::to_string(value), width);
}

std::string Line(std::string_view name, std::string_view value)
{
    return std::string(name).append(value).append("\r\n");
}

std::string Line(std::string_view name, std::int64_t value)
{
    return Line(name, std::to_string(value));
}

} // namespace

// An unregistered UID gets the kind uidSOPClass whatever it names, so only the value tells such
// entries apart.
TUIDEntry UIDEntryOf(std::string_view uid)
{
    if (const TUIDEntry *entry = DicomUIDRegistry().FindByValue(uid))
        return *entry;
    return {0, std::string(uid), "unknown uid", "??", uidSOPClass};
}

std::string TDicomAbort::GetText() const
{
    return "[abort, source: " + Text(AbortSources, Source) + ", reason: " + Text(AbortReasons, Reason) + "]";
}

std::string TDicomReject::GetText() const
{
    return "[reject, result: " + Text(RejectResults, Result) + ", source: " + Text(RejectSources, Source)
           + ", reason: " + Text(RejectReasons, Reason) + "]";
}

// Starts with the values of DicomImplementation(); the PDU readers replace them when the peer
// sends its own.
TAssociateParameters::TAssociateParameters()
    : ImplementationClassUID(DicomImplementation().ClassUID),
      ImplementationVersionName(DicomImplementation().VersionName)
{
}

int TAssociateParameters::RoleIndex(const TUIDEntry &abstractSyntax) const
{
    // Compared by value, because unregistered UIDs share the constant 0.
    const auto found = std::ranges::find_if(
        FRoles, [&](const TRole &role) { return role.AbstractSyntax.Value == abstractSyntax.Value; });
    return found != FRoles.end() ? static_cast<int>(found - FRoles.begin()) : -1;
}

void TAssociateParameters::setScuScpRoleSelection(int abstractSyntax, int scuRole, int scpRole)
{
    setScuScpRoleSelection(DicomUIDRegistry().getUIDEntryByIndex(abstractSyntax), scuRole, scpRole);
}

// Keeps one entry per abstract syntax: a second call for the same UID overwrites both roles in
// place and leaves the order of the list as it was.
void TAssociateParameters::setScuScpRoleSelection(const TUIDEntry &abstractSyntax, int scuRole, int scpRole)
{
    const int index = RoleIndex(abstractSyntax);
    if (index < 0)
        FRoles.push_back({abstractSyntax, scuRole, scpRole});
    else
        FRoles[index].Scu = scuRole, FRoles[index].Scp = scpRole;
}

int TAssociateParameters::getScuRole(int abstractSyntax) const
{
    return getScuRole(DicomUIDRegistry().getUIDEntryByIndex(abstractSyntax));
}

int TAssociateParameters::getScuRole(const TUIDEntry &abstractSyntax) const
{
    const int index = RoleIndex(abstractSyntax);
    return index >= 0 ? FRoles[index].Scu : -1;
}

int TAssociateParameters::getScpRole(int abstractSyntax) const
{
    return getScpRole(DicomUIDRegistry().getUIDEntryByIndex(abstractSyntax));
}

int TAssociateParameters::getScpRole(const TUIDEntry &abstractSyntax) const
{
    const int index = RoleIndex(abstractSyntax);
    return index >= 0 ? FRoles[index].Scp : -1;
}

// The heading is printed even without roles. Its column widths, 32, 4 and 4, must match those of
// the rows below it.
std::string TAssociateParameters::RolesText() const
{
    std::string text = Right("abstract syntax", 32) + Right("scu", 4) + Right("scp", 4) + "\r\n";
    for (const TRole &role : FRoles)
        text += Right(role.AbstractSyntax.Value, 32) + Right(role.Scu, 4) + Right(role.Scp, 4) + "\r\n";
    return text;
}

std::uint8_t TRequest::addPresentationContext(int abstractSyntax, std::span<const int> transferSyntaxes)
{
    // IDs are odd: the first context gets 1, the third 5, the 128th 255. With 128 present the sum
    // is 257 and wraps to 1, but the call below raises before that is stored.
    const auto id = static_cast<std::uint8_t>(2 * getPresentationContexts() + 1);
    std::vector<TUIDEntry> entries;
    std::ranges::transform(transferSyntaxes, std::back_inserter(entries),
                           [](int syntax) { return DicomUIDRegistry().getUIDEntryByIndex(syntax); });
    addPresentationContext(id, DicomUIDRegistry().getUIDEntryByIndex(abstractSyntax), std::move(entries));
    return id;
}

// Takes the ID as it is, so a context read from a peer keeps the number by which the answer refers
// to it.
void TRequest::addPresentationContext(std::uint8_t id, TUIDEntry abstractSyntax,
                                      std::vector<TUIDEntry> transferSyntaxes)
{
    // One byte has 128 odd values, 1 to 255, so there is no ID for a further context.
    if (getPresentationContexts() >= MaxContexts)
        throw std::runtime_error("В одном соединении не может быть больше 128 видов изображений");
    FContexts.push_back({id, std::move(abstractSyntax), std::move(transferSyntaxes)});
}

std::string TRequest::GetText() const
{
    std::string text =
        "*** request ***\r\n" + Line("application context UID: ", ApplicationContextUID)
        + Line("called title: ", CalledTitle) + Line("calling title: ", CallingTitle)
        + Line("max pdu size: ", MaxPduSize) + Line("max operation invoked: ", MaxOperationsInvoked)
        + Line("max operation performed: ", MaxOperationsPerformed)
        + Line("implementation class UID: ", ImplementationClassUID)
        + Line("implementation version Name: ", ImplementationVersionName) + RolesText() + Right("nr", 5)
        + Right("abstract syntax", 32) + Right("pcid", 6) + Right("description", 55) + "\r\n";
    for (int i = 0; i < getPresentationContexts(); ++i) {
        const TContext &context = FContexts[i];
        text += Right(i, 5) + Right(context.AbstractSyntax.Value, 32) + Right(context.ID, 6)
                + Right(context.AbstractSyntax.Name, 55) + "\r\n";
        // The numbering of the transfer syntaxes starts at 0 again below each context row.
        for (int n = 0; n < getTransferSyntaxes(i); ++n)
            text += "ts-" + Right(n, 2) + Right(getTransferSyntax(i, n).Value, 32)
                    + Right(getTransferSyntax(i, n).Name, 55) + "\r\n";
    }
    return text + "***************";
}

void TAcknowledge::addPresentationContext(std::uint8_t id, int result, int transferSyntax)
{
    addPresentationContext(id, result, DicomUIDRegistry().getUIDEntryByIndex(transferSyntax));
}

void TAcknowledge::addPresentationContext(std::uint8_t id, int result, TUIDEntry transferSyntax)
{
    FContexts.push_back({id, result, std::move(transferSyntax)});
}

// Answers are matched to the requested contexts by ID, not by position. Should an ID occur twice,
// the first one is found.
int TAcknowledge::indexOf(std::uint8_t id) const
{
    const auto found = std::ranges::find(FContexts, id, &TContext::ID);
    return found != FContexts.end() ? static_cast<int>(found - FContexts.begin()) : -1;
}

std::string TAcknowledge::GetText() const
{
    std::string text = "*** acknowledge ***\r\n" + Line("max pdu size: ", MaxPduSize)
                       + Line("max operation invoked: ", MaxOperationsInvoked)
                       + Line("max operation performed: ", MaxOperationsPerformed)
                       + Line("implementation class UID: ", ImplementationClassUID)
                       + Line("implementation version name: ", ImplementationVersionName)
                       + Line("ApplicationContextUid: ", ApplicationContextUID)
                       + Line("CalledTitle: ", CalledTitle) + Line("CallingTitle: ", CallingTitle)
                       + RolesText() + Right("nr", 5) + Right("pcid", 6) + Right("result", 32)
                       + Right("transfer syntax", 20) + "\r\n";
    for (int i = 0; i < getPresentationContexts(); ++i) {
        const TContext &context = FContexts[i];
        // The result may be any byte the peer sent. One above 4 has no text and would index beyond
        // the table, so its row is left out, though i still counts it.
        if (context.Result < 0 || context.Result >= static_cast<int>(std::size(ContextResults)))
            continue;
        text += Right(i, 5) + Right(context.ID, 6) + Right(ContextResults[context.Result], 32);
        // Only an accepted context has a transfer syntax that counts; for a refused one the PDU
        // reader just fills in implicit little endian.
        if (context.Result == pcAccepted)
            text += Right(context.TransferSyntax.Value, 20);
        text += "\r\n";
    }
    return text + "*******************";
}
