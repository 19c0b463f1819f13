/*
 * Declares the codes, element numbers and functions for DIMSE command sets. Each request except
 * cancel has a builder for its answer beside its own, and both return the command as an owning
 * pointer. The data set itself is not part of a command; it is only announced there, through a
 * dataSet argument or a value fixed by the service. On the receiving side the command field tells
 * the service and, by cfLastRequest, requests from answers, and the getters then give the IDs and
 * UIDs.
 */
#pragma once

#include "dicom/element_list.h"

#include <memory>
#include <string>
#include <string_view>

// Command sets of DIMSE messages (PS3.7). SOP classes are constants of the UID
// registry; the builders raise for one that it doesn't hold.

enum : int {
    cfStoreRequest = 0x0001,
    cfGetRequest = 0x0010,
    cfFindRequest = 0x0020,
    cfMoveRequest = 0x0021,
    cfEchoRequest = 0x0030,
    cfPrivateRequest = 0x0065, // named services between programs of this family
    cfNEventReportRequest = 0x0100,
    cfNGetRequest = 0x0110,
    cfNSetRequest = 0x0120,
    cfNActionRequest = 0x0130,
    cfNCreateRequest = 0x0140,
    cfNDeleteRequest = 0x0150,
    cfCancelRequest = 0x0FFF,
    // A bound and not a command: the largest request is 0x0FFF, and the smallest answer is
    // cfPrivateResponse with 0x7C38.
    cfLastRequest = 0x1000, // larger command fields are answers
    cfPrivateResponse = 0x7C38,
    // No request uses this bit, so setting it works like adding: cfMoveRequest, 0x0021, gives
    // 0x8021.
    cfResponse = 0x8000, // added to a request's field by every other answer
};

// The standard fixes only the value for no data set. DataSetPresent is one of many that mean the
// opposite, so test received commands against NoDataSet.
inline constexpr int NoDataSet = 0x0101, DataSetPresent = 0x0102;
inline constexpr const char *MsgNoDatasetInStore = "Запрос на приём изображения пришёл без изображения.";
// Pending marks a find, move or get answer that is not the last one; 0xC000 is a failure.
inline constexpr int StatusPending = 0xFF00, StatusCannotUnderstand = 0xC000;

// Elements of group 0000.
enum TCommandElement : std::uint16_t {
    ceGroupLength = 0x0000,
    ceAffectedSOPClassUID = 0x0002,
    ceRequestedSOPClassUID = 0x0003,
    ceCommandField = 0x0100,
    ceMessageID = 0x0110,
    ceMessageIDBeingRespondedTo = 0x0120,
    ceMoveDestination = 0x0600,
    cePriority = 0x0700,
    ceDataSetType = 0x0800,
    ceStatus = 0x0900,
    ceAffectedSOPInstanceUID = 0x1000,
    ceRequestedSOPInstanceUID = 0x1001,
    ceEventTypeID = 0x1002,
    ceActionTypeID = 0x1008,
    ceRemainingSuboperations = 0x1020,
    ceCompletedSuboperations = 0x1021,
    ceFailedSuboperations = 0x1022,
    ceWarningSuboperations = 0x1023,
    // This and the next element tell the receiver of a store which application asked for the move
    // behind it, and with which message.
    ceMoveOriginatorTitle = 0x1030,
    ceMoveOriginatorMessageID = 0x1031,
};

using TCommandSet = std::unique_ptr<TDicomAttributes>;

TCommandSet createEchoRequest(int messageID, int sopClass);
TCommandSet createStoreRequest(int messageID, int sopClass, int priority, std::string_view instanceUID,
                               std::string_view moveOriginator, std::string_view moveOriginatorMessageID);
TCommandSet createFindRequest(int messageID, int sopClass, int priority);
TCommandSet createMoveRequest(int messageID, int sopClass, int priority, std::string_view moveDestination);
TCommandSet createGetRequest(int messageID, int sopClass, int priority, std::string_view moveDestination);
TCommandSet createCancelRequest(int respondedTo);
TCommandSet createPrivateRequest(int messageID, int sopClass, int priority);
TCommandSet createNEventReportRequest(int messageID, int sopClass, std::string_view instanceUID, bool dataSet,
                                      int eventTypeID);
// Neither N-GET nor N-SET takes a dataSet argument: the first announces none, the second always
// announces one.
TCommandSet createNGetRequest(int messageID, int sopClass, std::string_view instanceUID);
TCommandSet createNSetRequest(int messageID, int sopClass, std::string_view instanceUID);
TCommandSet createNActionRequest(int messageID, int sopClass, std::string_view instanceUID, bool dataSet,
                                 int actionTypeID);
// The one request whose instanceUID may be left empty to omit the element; the others write it as
// given.
TCommandSet createNCreateRequest(int messageID, int sopClass, std::string_view instanceUID, bool dataSet);
TCommandSet createNDeleteRequest(int messageID, int sopClass, std::string_view instanceUID);

// In answers a SOP class of 0, an empty instance and numbers that are 0 are left out.
struct TSuboperations {
    // Move and get answers built without counts use these zeros and so carry no count elements.
    int Remaining = 0, Completed = 0, Failed = 0, Warning = 0;
};
TCommandSet createEchoResponse(int respondedTo, int sopClass); // whoever answers adds the status
// The status is an exception to the rule on zeros: it is written even when 0, since that is how
// success is reported.
TCommandSet createStoreResponse(int respondedTo, int sopClass, std::string_view instanceUID, int status);
TCommandSet createFindResponse(int respondedTo, int sopClass, bool dataSet, int status);
TCommandSet createMoveResponse(int respondedTo, int sopClass, bool dataSet, int status,
                               const TSuboperations &counts = {});
TCommandSet createGetResponse(int respondedTo, int sopClass, bool dataSet, int status,
                              const TSuboperations &counts = {});
TCommandSet createPrivateResponse(int respondedTo, int sopClass, bool dataSet, int status);
TCommandSet createNEventReportResponse(int respondedTo, int sopClass, std::string_view instanceUID,
                                       bool dataSet, int status, int eventTypeID);
TCommandSet createNGetResponse(int respondedTo, int sopClass, std::string_view instanceUID, bool dataSet,
                               int status);
TCommandSet createNSetResponse(int respondedTo, int sopClass, std::string_view instanceUID, bool dataSet,
                               int status);
// An actionTypeID of 0 is omitted here, whereas the request writes it whatever its value.
TCommandSet createNActionResponse(int respondedTo, int sopClass, std::string_view instanceUID, bool dataSet,
                                  int status, int actionTypeID);
TCommandSet createNCreateResponse(int respondedTo, int sopClass, std::string_view instanceUID, bool dataSet,
                                  int status);
TCommandSet createNDeleteResponse(int respondedTo, int sopClass, std::string_view instanceUID, int status);

int getCommandField(const TDicomAttributes &command);
// Gives the ID a request carries for itself. An answer holds the ID it refers to in
// ceMessageIDBeingRespondedTo instead.
int getMessageID(const TDicomAttributes &command);
int getAffectedSOPClass(const TDicomAttributes &command); // 0 when absent; raises for an unknown UID
int getRequestedSOPClass(const TDicomAttributes &command);
std::string getAffectedSOPInstanceUID(const TDicomAttributes &command);
std::string getRequestedSOPInstanceUID(const TDicomAttributes &command);
bool hasDataSet(const TDicomAttributes &command); // raises when the command doesn't say
