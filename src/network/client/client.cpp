/*
 * Holds an association with a server for a client's requests and builds it up again when it
 * breaks. SendWithRetries has Connect open the socket and negotiate the presentation contexts,
 * then runs the caller's send function. ReceiveAnswer reads what comes back and checks it against
 * FRequestField and FRequestID. Contexts and syntaxes must be added before the association is
 * made, since they are negotiated only then. After an abort, a release or an answer that doesn't
 * match, the connection is dropped, and the next request starts with a new one.
 */
#include "network/client/client.h"

#include "dicom/kit_messages.h"
#include "network/association/sop_classes.h"
#include "network/association/transfer_errors.h"
#include "network/socket/socket_errors.h"

#include <QString>

#include <algorithm>
#include <charconv>
#include <functional>
#include <stdexcept>

namespace {

constexpr int MaxResends = 3;
constexpr int ReleaseTimeout = 10000; // the peer may be gone

// Images and documents that C-GET can bring.
constexpr int StorageClasses[] = {0x1016, 0x1050, 0x1051, 0x1052, 0x1053, 0x1054, 0x1055, 0x1017,
                                  0x1018, 0x103D, 0x1019, 0x101A, 0x103F, 0x101B, 0x1045, 0x1020,
                                  0x1021, 0x1022, 0x1023, 0x1041, 0x1042, 0x1043, 0x1044, 0x1037,
                                  0x1069, 0x104C, 0x1046, 0x1047, 0x104E};

bool IsStorageClass(int sopClass)
{
    // The dot at the end matters: without it, a neighbouring branch whose last number merely
    // begins with 1 would match too.
    return DicomUIDRegistry().AsString(sopClass).starts_with("1.2.840.10008.5.1.4.1.1.");
}

} // namespace

TBrlDicomConnection::TBrlDicomConnection()
    : FTransferSyntaxes(std::begin(ProposedSyntaxes), std::end(ProposedSyntaxes))
{
    FSocket.SetOutputBufferSize(bsfHUGE);
    FSocket.EnabledNagle = false; // requests must not wait for acknowledgements of the ones before
    SetReceiveTimeout(ReceiveTimeout());
}

TBrlDicomConnection::~TBrlDicomConnection()
{
    Disconnect();
}

// Keeps the order of the calls, which matters: StudyRootGet makes the association a retrieving one
// only if it comes first.
void TBrlDicomConnection::addPresentationContext(int sopClass)
{
    if (std::ranges::find(FPresentationContext, sopClass) == FPresentationContext.end())
        FPresentationContext.push_back(sopClass);
}

void TBrlDicomConnection::ClearPresentationContext()
{
    if (IsOpen())
        throw TTransferError(MsgDisconnectFirst);
    FPresentationContext.clear();
}

// StudyRootGet is not among these and has to be added before this call, or Verification would
// stand in its place at the front.
void TBrlDicomConnection::AddCGETPresentationContexts()
{
    addPresentationContext(Verification);
    for (const int sopClass : StorageClasses)
        addPresentationContext(sopClass);
}

void TBrlDicomConnection::AddTransferSyntax(int syntax)
{
    if (std::ranges::find(FTransferSyntaxes, syntax) == FTransferSyntaxes.end())
        FTransferSyntaxes.push_back(syntax);
}

void TBrlDicomConnection::ResetSynTax()
{
    // The constructor has put the native syntaxes first, so they are what remains. The minimum
    // keeps resize from filling up a shorter list with zeros.
    FTransferSyntaxes.resize(std::min(FTransferSyntaxes.size(), NativeSyntaxes));
}

bool TBrlDicomConnection::ConnectSocket()
{
    FSocket.Host = Host;
    FSocket.Port = Port;
    FAssociation.Init();
    // Bytes left from an earlier connection must not be read as the beginning of this one.
    FAssociation.Stream().DropBuffers();
    return FSocket.DoConnect();
}

// The peer chooses one syntax for each context, so those that cannot hold every image get
// contexts of their own, for the images that are stored so. Archives that send images here
// mostly look at the first context of a class alone: what is lossless shares that one.
void TBrlDicomConnection::AddPresentationContexts(TRequest &request) const
{
    const bool retrieves = FPresentationContext.front() == StudyRootGet;
    std::vector<int> shared = FTransferSyntaxes;
    const auto isShared = [&](int syntax) {
        return retrieves ? !IsLossySyntax(syntax) : IsNativeSyntax(syntax);
    };
    // Both parts keep their order. What moves behind own is to get separate contexts: the lossy
    // syntaxes when retrieving, otherwise all that are not native.
    const auto own = std::ranges::stable_partition(shared, isShared);
    const std::vector<int> others(own.begin(), own.end());
    // If nothing can be shared, the list stays whole, since a context has to propose at least one
    // syntax.
    if (others.size() < shared.size())
        shared.erase(own.begin(), own.end());
    for (const int sopClass : FPresentationContext) {
        // What is asked for goes out plain, whatever the images come in.
        const std::span<const int> plain(ProposedSyntaxes, NativeSyntaxes);
        request.addPresentationContext(sopClass, sopClass == StudyRootGet ? plain : shared);
        // The images of a C-GET come as requests of the peer's, which needs our consent.
        if (retrieves && sopClass != StudyRootGet && sopClass != Verification)
            request.setScuScpRoleSelection(sopClass, 0, 1);
    }
    // Going by syntax first spreads the places that are left: with 10 storage classes and 15
    // places, each class gets the first syntax and five get the second.
    for (const int syntax : others)
        for (const int sopClass : FPresentationContext)
            if (IsStorageClass(sopClass) && request.getPresentationContexts() < TRequest::MaxContexts)
                request.addPresentationContext(sopClass, {&syntax, 1});
}

const TDicomResponse &TBrlDicomConnection::Associate()
{
    if (FPresentationContext.empty())
        throw TTransferError("No PresentationContext!");
    // Connect can get here with a socket that was connected already, without passing through
    // ConnectSocket.
    FAssociation.Init();
    auto request = std::make_unique<TRequest>();
    request->CalledTitle = CalledTitle;
    request->CallingTitle = CallingTitle;
    request->MaxPduSize = static_cast<std::uint32_t>(MaxPduSize);
    AddPresentationContexts(*request);
    FAssociation.sendAssociateRequest(std::move(request));
    const TDicomResponse *response = FAssociation.receiveAssociateResponse(FAssociation.ReadPduType());
    if (!response)
        throw TTransferError("No DicomResponse To receive!");
    return *response;
}

const TDicomResponse &TBrlDicomConnection::OpenAssociation()
{
    if (!ConnectSocket())
        throw TTransferError(MsgServerConnectError);
    return Associate();
}

void TBrlDicomConnection::Connect()
{
    // A socket can still count as connected after the peer has closed it, so both are asked. Each
    // failure moves on to another host, as long as RetryNextHost finds one.
    while (!FSocket.Connected() || FSocket.DroppedConnection()) {
        if (ConnectSocket())
            break;
        const QString text = QString::asprintf("Can not connect to server (%s:%d)!Please check you network",
                                               Host.c_str(), Port);
        if (!CanRetryConnected || !RetryNextHost(text.toStdString()))
            throw TTransferError(MsgServerConnectError);
    }
    // An association that is still open serves the next request without a new negotiation.
    if (IsOpen()) {
        FAssociation.Clear();
        return;
    }
    const TDicomResponse &response = Associate();
    // The answer may also be a rejection. That ends the request at once, as SendWithRetries
    // catches nothing and so tries no other host.
    if (!IsOpen())
        throw TTransferError(MsgRequestRejected + ("(" + HostEntry() + ")") + response.GetText());
}

// Calls send on an open association until it returns true. False asks for another attempt, while
// an exception goes straight to the caller.
void TBrlDicomConnection::SendWithRetries(const std::function<bool()> &send)
{
    for (int resends = 0;; ++resends) {
        Connect();
        if (send())
            return;
        // The reason and the two flags must be read before Disconnect, which resets the
        // association and closes the socket.
        const std::string reason = FAssociation.ErrorMsg;
        // On a sound connection the same association would be refused the same way.
        const bool refused = FSocket.Connected();
        // A peer that has stopped reading has had its time.
        const bool stalled = FSocket.LastCommandStatus() == wsTimedOut;
        Disconnect();
        // The count starts at 0, so a connection that keeps breaking gets four attempts: after 0,
        // 1 and 2 the request is repeated at once, after 3 it goes on below.
        if (!refused && !stalled && !FSocket.Interrupted() && resends < MaxResends)
            continue;
        if (CanRetryConnected && RetryNextHost(reason))
            continue;
        const std::string text = MsgServerConnectError + (" " + reason);
        if (refused)
            throw TObjectError(text);
        if (resends == MaxResends) // it takes associations, but not this
            throw TUnconfirmedError(text);
        throw TTransferError(text);
    }
}

// Goes once round the list, beginning behind the current host, and then asks through OnSelectHost.
// With A, B, C and B in use, the first call takes C, the second A, and the third finds the round
// done and asks. With a single host it asks at once.
bool TBrlDicomConnection::RetryNextHost(const std::string &message)
{
    if (FSocket.Interrupted())
        return false;
    if (FRetryHostLastIndex < 0) {
        if (RetryHostList.empty())
            RetryHostList.push_back(HostEntry());
        const auto current = std::ranges::find(RetryHostList, HostEntry());
        // For a host outside the list, advancing from -1 gives 0, so the round begins with the
        // first entry.
        FRetryHostLastIndex =
            current != RetryHostList.end() ? static_cast<int>(current - RetryHostList.begin()) : -1;
        FRetryHostCurrentIndex = FRetryHostLastIndex;
        AdvanceRetryHost();
    }
    const bool roundDone = FRetryHostCurrentIndex == FRetryHostLastIndex;
    const std::string next = RetryHostList[static_cast<std::size_t>(FRetryHostCurrentIndex)];
    AdvanceRetryHost();
    if (!roundDone) {
        UseHost(next);
        return true;
    }
    // Without a handler this counts as no choice, and the request fails.
    const auto chosen =
        OnSelectHost ? OnSelectHost(message + "\r\n" + MsgRetryNow, RetryHostList) : std::nullopt;
    if (!chosen)
        return false;
    UseHost(*chosen);
    // A host that was newly chosen takes part in later rounds.
    if (std::ranges::find(RetryHostList, HostEntry()) == RetryHostList.end())
        RetryHostList.push_back(HostEntry());
    return true;
}

void TBrlDicomConnection::AdvanceRetryHost()
{
    FRetryHostCurrentIndex = (FRetryHostCurrentIndex + 1) % static_cast<int>(RetryHostList.size());
}

void TBrlDicomConnection::UseHost(const std::string &entry)
{
    // "server:104" gives host "server" and port 104. Without a colon the minimum turns npos into
    // the length, the digits are empty, and the entry is rejected like "server:104x", before Host
    // or Port has changed.
    const std::size_t colon = std::min(entry.find(':'), entry.size());
    const std::string_view digits = std::string_view(entry).substr(std::min(colon + 1, entry.size()));
    int port = 0;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), port);
    if (error != std::errc() || end != digits.data() + digits.size())
        throw TTransferError("Неверно указан порт сервера: " + entry);
    Host = entry.substr(0, colon);
    Port = port;
}

// False means that no answer has begun; a send function can pass it on to have the request
// repeated. An abort or a release request makes ReceiveMessage throw instead.
bool TBrlDicomConnection::ReceiveAnswer()
{
    const int type = FAssociation.ReadPduType();
    if (type != pduData && type != pduAbort && type != pduReleaseRequest) {
        Drop();
        return false;
    }
    ReceiveMessage(type);
    return true;
}

void TBrlDicomConnection::ReceiveMessage(int pduType)
{
    for (;; pduType = FAssociation.ReadPduType()) {
        if (pduType == pduAbort) {
            // The text is taken before Drop resets the association.
            const std::string text = FAssociation.receiveAbort(pduType)->GetText();
            Drop();
            throw TUnconfirmedError(MsgAbortReceived + text);
        }
        if (pduType == pduReleaseRequest) {
            FAssociation.receiveReleaseRequest(pduType);
            FAssociation.sendReleaseResponse();
            Drop();
            throw TUnconfirmedError(MsgReleaseRequested);
        }
        try {
            if (FAssociation.ReceiveDataPdu(pduType) && !AnswerEvent()) {
                CheckAnswer();
                return;
            }
        } catch (const TDamagedDatasetError &error) {
            // Only an image that the peer stores can be refused and skipped. A damaged answer is
            // what the caller is waiting for, so the exception goes on to it.
            if (getCommandField(*FAssociation.ReceiveCommand()) != cfStoreRequest)
                throw;
            FAssociation.SendStatus(StatusCannotUnderstand); // and the images behind it may be sound
            if (OnDamagedImage)
                OnDamagedImage(error.what());
        }
        // Reached after each PDU but the one that completes the answer.
        if (OnPDUProcess)
            OnPDUProcess(*this, FPduCount++);
    }
}

// Printers tell of themselves at any time ("film low"), also instead of the answer that is
// due, which comes behind it. False for every other message.
bool TBrlDicomConnection::AnswerEvent()
{
    const TDicomAttributes &command = *FAssociation.ReceiveCommand();
    if (getCommandField(command) != cfNEventReportRequest)
        return false;
    if (hasDataSet(command))
        ReceiveDatasets().pop_back();
    // The peer waits for this before it goes on; the data set is removed first, so that it can't
    // pass for part of the answer.
    FAssociation.SendStatus(0);
    return true;
}

// Anything else would pass for the answer to a request that the peer has not carried out.
void TBrlDicomConnection::CheckAnswer()
{
    const TDicomAttributes &command = *FAssociation.ReceiveCommand();
    const int field = getCommandField(command);
    const bool bringsImages =
        FRequestField == cfGetRequest || FRequestField == cfMoveRequest || FRequestField == cfEchoRequest;
    // Images come as requests of the peer's, with message IDs of its own, so the comparison below
    // is not for them.
    if (field == cfStoreRequest && bringsImages)
        return;
    // A response has the command field of its request with one more bit: C-FIND, 0x0020, is
    // answered by 0x8020.
    const int answer = FRequestField == cfPrivateRequest ? cfPrivateResponse : FRequestField | cfResponse;
    // An answer that names no message ID is accepted; one that names another request's is not.
    const bool isOfOther = command.GetItem(0x0000, ceMessageIDBeingRespondedTo)
                           && command.getInteger(0x0000, ceMessageIDBeingRespondedTo) != FRequestID;
    if (field == answer && !isOfOther && !command.GetString(0x0000, ceStatus).empty())
        return;
    // Later answers could no longer be matched to their requests, so this association is given up.
    Drop();
    throw TUnconfirmedError("Сервер не подтвердил выполнение запроса.");
}

int TBrlDicomConnection::GetState() const
{
    const TDicomAttributes *command = FAssociation.ReceiveCommand();
    // Without a received command this gives 0, the same as success, so it means something only
    // after an answer.
    return command ? command->getInteger(0x0000, ceStatus) : 0;
}

void TBrlDicomConnection::Drop()
{
    FAssociation.Init();
    FSocket.CloseGracefully();
}

void TBrlDicomConnection::Disconnect()
{
    if (IsOpen() && FSocket.Connected()) {
        const int timeout = ReceiveTimeout();
        try {
            // The shorter time wins: 60000 becomes 10000, 5000 stays, and 0 or less becomes 10000.
            SetReceiveTimeout(timeout > 0 ? std::min(timeout, ReleaseTimeout) : ReleaseTimeout);
            FAssociation.sendReleaseRequest();
            const int type = FAssociation.ReadPduType();
            if (type == pduReleaseResponse)
                FAssociation.receiveReleaseResponse(type);
        } catch (const std::exception &) {
            // the connection ends either way
        }
        // Reached after an exception too, so that the next request gets its own timeout back.
        SetReceiveTimeout(timeout);
    }
    Drop();
}
