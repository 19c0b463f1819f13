/*
 * Builds and reads the command sets of DIMSE messages. The create functions fill a builder that
 * starts from the command field, nearly all of them through shared helpers; converting the builder
 * to a command set sorts the elements and gives up ownership. Requests differ mainly in whether
 * they name the SOP class and instance as affected or as requested. Answers repeat the message ID
 * of the request and, but for the private one, derive their field from the request's. The getters
 * at the end read such elements back from a command.
 */
#include "network/association/dimse.h"

#include "dicom/uid_registry.h"

#include <stdexcept>

namespace {

// Collects elements in a chain of calls and ends as a TCommandSet. It owns the command through a
// unique_ptr, so it can be moved but not copied. The adding methods change this one object and
// return it as an rvalue, which lets a helper return a whole chain by moving the builder out.
class TCommandBuilder {
public:
    explicit TCommandBuilder(int commandField) { Add(ceCommandField, commandField); }

    template <class T>
    TCommandBuilder &&Add(TCommandElement element, T value)
    {
        FCommand->AddVariant(0x0000, element, value);
        return std::move(*this);
    }
    // Meant for optional numbers: a 0 adds no element, so the receiver can't tell a zero from a
    // value that wasn't given.
    TCommandBuilder &&AddIfSet(TCommandElement element, int value)
    {
        return value != 0 ? Add(element, value) : std::move(*this);
    }
    // Empty text adds no element at all, rather than an element with an empty value, so callers
    // can pass optional UIDs and titles on without testing them.
    TCommandBuilder &&AddIfSet(TCommandElement element, std::string_view value)
    {
        return !value.empty() ? Add(element, value) : std::move(*this);
    }
    // The element is written in both cases, because hasDataSet raises when it is missing.
    TCommandBuilder &&DataSet(bool present)
    {
        return Add(ceDataSetType, present ? DataSetPresent : NoDataSet);
    }
    TCommandBuilder &&SOPClass(TCommandElement element, int constant)
    {
        // The view is used only within this expression, so the text behind it lives until Add has
        // returned, even if AsString gives a temporary.
        return Add(element, std::string_view(DicomUIDRegistry().AsString(constant)));
    }

    // Not explicit, so that the create functions can return a chain directly as a TCommandSet. The
    // builder must not be used afterwards, as its FCommand is then null.
    operator TCommandSet()
    {
        // DICOM wants ascending tags, but elements arrive in call order: an echo request adds
        // 0x0100, 0x0002, 0x0110, 0x0800 and has to leave as 0x0002, 0x0100, 0x0110, 0x0800.
        FCommand->Sort();
        return std::move(FCommand);
    }

private:
    TCommandSet FCommand = std::make_unique<TDicomAttributes>();
};

TCommandBuilder Request(int field, int messageID, TCommandElement classElement, int sopClass, bool dataSet)
{
    TCommandBuilder command(field);
    // The chain changes command in place, so the reference it returns can be dropped.
    command.SOPClass(classElement, sopClass).Add(ceMessageID, messageID).DataSet(dataSet);
    return command;
}

// Passes true for the data set, so store, find, move, get and private requests each promise that
// one follows.
TCommandBuilder CompositeRequest(int field, int messageID, int sopClass, int priority)
{
    return Request(field, messageID, ceAffectedSOPClassUID, sopClass, true).Add(cePriority, priority);
}

// Serves the requests that address an existing instance, which is therefore the requested one:
// N-GET, N-SET, N-ACTION and N-DELETE. Event reports and creation use the affected elements and
// call Request themselves.
TCommandBuilder InstanceRequest(int field, int messageID, int sopClass, std::string_view instanceUID,
                                bool dataSet)
{
    return Request(field, messageID, ceRequestedSOPClassUID, sopClass, dataSet)
        .Add(ceRequestedSOPInstanceUID, instanceUID);
}

// Takes the finished answer field, so the caller has to set the response bit or pass
// cfPrivateResponse.
TCommandBuilder Response(int field, int respondedTo, int sopClass, bool dataSet)
{
    TCommandBuilder command(field);
    // Tested before the registry is asked, since 0 stands for no SOP class and not for an entry.
    if (sopClass != 0)
        command.SOPClass(ceAffectedSOPClassUID, sopClass);
    return command.Add(ceMessageIDBeingRespondedTo, respondedTo).DataSet(dataSet);
}

// Takes the field of the request and sets the response bit itself: cfNGetRequest, 0x0110, becomes
// 0x8110. The status goes through Add and not AddIfSet, because 0 means success in DICOM and has
// to be sent.
TCommandBuilder InstanceResponse(int request, int respondedTo, int sopClass, std::string_view instanceUID,
                                 bool dataSet, int status)
{
    return Response(request | cfResponse, respondedTo, sopClass, dataSet)
        .AddIfSet(ceAffectedSOPInstanceUID, instanceUID)
        .Add(ceStatus, status);
}

// Only counts other than 0 are written: with 3 remaining, 2 completed and none failed or with
// warnings, the answer holds 0x1020 and 0x1021 but neither 0x1022 nor 0x1023.
TCommandBuilder RetrieveResponse(int request, int respondedTo, int sopClass, bool dataSet, int status,
                                 const TSuboperations &counts)
{
    return Response(request | cfResponse, respondedTo, sopClass, dataSet)
        .Add(ceStatus, status)
        .AddIfSet(ceRemainingSuboperations, counts.Remaining)
        .AddIfSet(ceCompletedSuboperations, counts.Completed)
        .AddIfSet(ceFailedSuboperations, counts.Failed)
        .AddIfSet(ceWarningSuboperations, counts.Warning);
}

int SOPClassOf(const TDicomAttributes &command, TCommandElement element)
{
    const std::string uid = command.GetString(0x0000, element);
    // Empty text is sorted out first because the lookup raises for a UID it doesn't find, while a
    // command without this element is a normal case.
    return uid.empty() ? 0 : DicomUIDRegistry().getUIDEntryByValue(uid).Constant;
}

} // namespace

TCommandSet createEchoRequest(int messageID, int sopClass)
{
    return Request(cfEchoRequest, messageID, ceAffectedSOPClassUID, sopClass, false);
}

// The move originator belongs to a store that a C-MOVE has caused. Its message ID is text here, so
// empty, and not 0, means that there is none.
TCommandSet createStoreRequest(int messageID, int sopClass, int priority, std::string_view instanceUID,
                               std::string_view moveOriginator, std::string_view moveOriginatorMessageID)
{
    return CompositeRequest(cfStoreRequest, messageID, sopClass, priority)
        .Add(ceAffectedSOPInstanceUID, instanceUID)
        .AddIfSet(ceMoveOriginatorTitle, moveOriginator)
        .AddIfSet(ceMoveOriginatorMessageID, moveOriginatorMessageID);
}

TCommandSet createFindRequest(int messageID, int sopClass, int priority)
{
    return CompositeRequest(cfFindRequest, messageID, sopClass, priority);
}

TCommandSet createMoveRequest(int messageID, int sopClass, int priority, std::string_view moveDestination)
{
    return CompositeRequest(cfMoveRequest, messageID, sopClass, priority)
        .Add(ceMoveDestination, moveDestination);
}

TCommandSet createGetRequest(int messageID, int sopClass, int priority, std::string_view moveDestination)
{
    return CompositeRequest(cfGetRequest, messageID, sopClass, priority)
        .Add(ceMoveDestination, moveDestination);
}

// respondedTo is the message ID of the request to be cancelled, not a new ID for this message.
TCommandSet createCancelRequest(int respondedTo)
{
    return TCommandBuilder(cfCancelRequest).Add(ceMessageIDBeingRespondedTo, respondedTo);
}

TCommandSet createPrivateRequest(int messageID, int sopClass, int priority)
{
    return CompositeRequest(cfPrivateRequest, messageID, sopClass, priority);
}

TCommandSet createNEventReportRequest(int messageID, int sopClass, std::string_view instanceUID, bool dataSet,
                                      int eventTypeID)
{
    return Request(cfNEventReportRequest, messageID, ceAffectedSOPClassUID, sopClass, dataSet)
        .Add(ceAffectedSOPInstanceUID, instanceUID)
        .Add(ceEventTypeID, eventTypeID);
}

TCommandSet createNGetRequest(int messageID, int sopClass, std::string_view instanceUID)
{
    return InstanceRequest(cfNGetRequest, messageID, sopClass, instanceUID, false);
}

TCommandSet createNSetRequest(int messageID, int sopClass, std::string_view instanceUID)
{
    return InstanceRequest(cfNSetRequest, messageID, sopClass, instanceUID, true);
}

TCommandSet createNActionRequest(int messageID, int sopClass, std::string_view instanceUID, bool dataSet,
                                 int actionTypeID)
{
    return InstanceRequest(cfNActionRequest, messageID, sopClass, instanceUID, dataSet)
        .Add(ceActionTypeID, actionTypeID);
}

// An empty instanceUID leaves the element out, which in DICOM leaves the choice of the UID to the
// peer.
TCommandSet createNCreateRequest(int messageID, int sopClass, std::string_view instanceUID, bool dataSet)
{
    return Request(cfNCreateRequest, messageID, ceAffectedSOPClassUID, sopClass, dataSet)
        .AddIfSet(ceAffectedSOPInstanceUID, instanceUID);
}

TCommandSet createNDeleteRequest(int messageID, int sopClass, std::string_view instanceUID)
{
    return InstanceRequest(cfNDeleteRequest, messageID, sopClass, instanceUID, false);
}

TCommandSet createEchoResponse(int respondedTo, int sopClass)
{
    return Response(cfEchoRequest | cfResponse, respondedTo, sopClass, false);
}

TCommandSet createStoreResponse(int respondedTo, int sopClass, std::string_view instanceUID, int status)
{
    return InstanceResponse(cfStoreRequest, respondedTo, sopClass, instanceUID, false, status);
}

// Goes straight to Response, as a find answer has neither an instance UID nor counts of
// suboperations.
TCommandSet createFindResponse(int respondedTo, int sopClass, bool dataSet, int status)
{
    return Response(cfFindRequest | cfResponse, respondedTo, sopClass, dataSet).Add(ceStatus, status);
}

TCommandSet createMoveResponse(int respondedTo, int sopClass, bool dataSet, int status,
                               const TSuboperations &counts)
{
    return RetrieveResponse(cfMoveRequest, respondedTo, sopClass, dataSet, status, counts);
}

TCommandSet createGetResponse(int respondedTo, int sopClass, bool dataSet, int status,
                              const TSuboperations &counts)
{
    return RetrieveResponse(cfGetRequest, respondedTo, sopClass, dataSet, status, counts);
}

TCommandSet createPrivateResponse(int respondedTo, int sopClass, bool dataSet, int status)
{
    // The field is passed whole because it doesn't follow from the request's: 0x0065 with the
    // response bit would be 0x8065, not 0x7C38.
    return Response(cfPrivateResponse, respondedTo, sopClass, dataSet).Add(ceStatus, status);
}

TCommandSet createNEventReportResponse(int respondedTo, int sopClass, std::string_view instanceUID,
                                       bool dataSet, int status, int eventTypeID)
{
    return InstanceResponse(cfNEventReportRequest, respondedTo, sopClass, instanceUID, dataSet, status)
        .AddIfSet(ceEventTypeID, eventTypeID);
}

TCommandSet createNGetResponse(int respondedTo, int sopClass, std::string_view instanceUID, bool dataSet,
                               int status)
{
    return InstanceResponse(cfNGetRequest, respondedTo, sopClass, instanceUID, dataSet, status);
}

TCommandSet createNSetResponse(int respondedTo, int sopClass, std::string_view instanceUID, bool dataSet,
                               int status)
{
    return InstanceResponse(cfNSetRequest, respondedTo, sopClass, instanceUID, dataSet, status);
}

TCommandSet createNActionResponse(int respondedTo, int sopClass, std::string_view instanceUID, bool dataSet,
                                  int status, int actionTypeID)
{
    return InstanceResponse(cfNActionRequest, respondedTo, sopClass, instanceUID, dataSet, status)
        .AddIfSet(ceActionTypeID, actionTypeID);
}

TCommandSet createNCreateResponse(int respondedTo, int sopClass, std::string_view instanceUID, bool dataSet,
                                  int status)
{
    return InstanceResponse(cfNCreateRequest, respondedTo, sopClass, instanceUID, dataSet, status);
}

TCommandSet createNDeleteResponse(int respondedTo, int sopClass, std::string_view instanceUID, int status)
{
    return InstanceResponse(cfNDeleteRequest, respondedTo, sopClass, instanceUID, false, status);
}

// The response bit is still in the result: the answer to a store gives 0x8001, which doesn't equal
// cfStoreRequest.
int getCommandField(const TDicomAttributes &command)
{
    return command.getInteger(0x0000, ceCommandField);
}

int getMessageID(const TDicomAttributes &command)
{
    return command.getInteger(0x0000, ceMessageID);
}

int getAffectedSOPClass(const TDicomAttributes &command)
{
    return SOPClassOf(command, ceAffectedSOPClassUID);
}

// Of the commands built here, N-GET, N-SET, N-ACTION and N-DELETE requests hold this element; the
// others that name a class, answers included, use the affected one.
int getRequestedSOPClass(const TDicomAttributes &command)
{
    return SOPClassOf(command, ceRequestedSOPClassUID);
}

std::string getAffectedSOPInstanceUID(const TDicomAttributes &command)
{
    return command.GetString(0x0000, ceAffectedSOPInstanceUID);
}

std::string getRequestedSOPInstanceUID(const TDicomAttributes &command)
{
    return command.GetString(0x0000, ceRequestedSOPInstanceUID);
}

bool hasDataSet(const TDicomAttributes &command)
{
    // Without this test a missing element could be read as some number other than NoDataSet and so
    // announce a data set that never comes.
    if (!command.GetItem(0x0000, ceDataSetType))
        throw std::runtime_error("no DataSetType tag in dicomobject");
    // Only 0x0101 means none. A peer may write another value than our 0x0102, such as 0x0000 or
    // 0x0001, and that counts as present.
    return command.getInteger(0x0000, ceDataSetType) != NoDataSet;
}
