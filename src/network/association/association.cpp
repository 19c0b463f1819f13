/*
 * Keeps the negotiated state of an association and answers questions about its presentation
 * contexts. The request and the answer are stored whether they were sent or received, so both
 * sides use the same lookups. The owner reads the type byte first and passes it to the matching
 * receive method, which reads the rest from the stream. Once FRequest and FAcknowledge are both
 * there, the association counts as connected and contexts can be looked up; a reject or abort goes
 * to FRefusal instead.
 */
#include "network/association/association.h"

#include "network/association/transfer_errors.h"

#include <algorithm>
#include <stdexcept>

TAssociation::TAssociation(TQWSock &socket) : FStream(std::make_unique<TDicomQWSocketStream>(socket))
{
    // A command and its data set leave one after the other: neither may wait for the
    // peer's acknowledgement of the one before.
    socket.SetNagle(false);
}

TAssociation::TAssociation(TByteStream &stream) : FStream(std::make_unique<TDicomMemoryStream>(stream)) {}

TAssociation::~TAssociation() = default;

void TAssociation::SetReceiveTimeout(int value)
{
    FReceiveTimeout = value;
    FStream->SetReceiveTimeout(value);
}

void TAssociation::Clear()
{
    // The negotiation stays untouched, so further messages can follow on the same association.
    FReceiveDatasets.clear();
    FReceiveCommand.reset();
    FCommandPart = {};
    FDataPart = {};
    FLostPart = {};
}

void TAssociation::Init()
{
    Clear();
    FRequest.reset();
    FAcknowledge.reset();
    FRefusal.reset();
    FIsAcceptor = false;
}

void TAssociation::sendAssociateRequest(std::unique_ptr<TRequest> request)
{
    // Kept because the acknowledge names contexts by ID alone: their abstract syntaxes can be
    // found only in the request.
    FRequest = std::move(request);
    WriteAssociateRequest(*FStream, *FRequest);
}

const TDicomResponse *TAssociation::receiveAssociateResponse(int type)
{
    switch (type) {
    case pduAssociateAcknowledge:
        FAcknowledge = ReadAssociateAcknowledge(*FStream, type);
        return FAcknowledge.get();
    case pduAssociateReject:
        FRefusal = ReadAssociateReject(*FStream, type);
        return FRefusal.get();
    case pduAbort:
        FRefusal = ReadAbort(*FStream, type);
        return FRefusal.get();
    }
    // Nothing has been read from the stream here, so the caller can still handle the PDU by its
    // type.
    return nullptr;
}

const TRequest &TAssociation::receiveAssociateRequest(int type)
{
    FRequest = ReadAssociateRequest(*FStream, type);
    // From now on FragmentSize takes the peer's limit from the request rather than from the
    // acknowledge.
    FIsAcceptor = true;
    return *FRequest;
}

void TAssociation::sendAssociateResponse(std::unique_ptr<TDicomResponse> response)
{
    if (auto *acknowledge = dynamic_cast<TAcknowledge *>(response.get())) {
        // Ownership moves to a pointer of the derived type. Without the release both pointers
        // would delete the same object.
        response.release();
        FAcknowledge.reset(acknowledge);
        WriteAssociateAcknowledge(*FStream, *FAcknowledge);
        return;
    }
    // A null response passes both casts below and writes nothing.
    FRefusal = std::move(response);
    if (const auto *reject = dynamic_cast<const TDicomReject *>(FRefusal.get()))
        WriteAssociateReject(*FStream, *reject);
    else if (const auto *abort = dynamic_cast<const TDicomAbort *>(FRefusal.get()))
        WriteAbort(*FStream, *abort);
}

void TAssociation::receiveReleaseRequest(int type)
{
    // The type byte has already left the stream, so it is checked here and ReadRelease takes what
    // follows.
    if (type != pduReleaseRequest)
        throw std::runtime_error("wrong first byte for expected Release Request: " + std::to_string(type));
    ReadRelease(*FStream);
}

void TAssociation::receiveReleaseResponse(int type)
{
    if (type != pduReleaseResponse)
        throw std::runtime_error("wrong first byte for expected Release Response: " + std::to_string(type));
    ReadRelease(*FStream);
}

void TAssociation::sendAbort(int source, int reason) noexcept
{
    try {
        WriteAbort(*FStream, {source, reason});
    } catch (const std::exception &) {
    }
}

// At least one.
std::vector<std::uint8_t> TAssociation::AcceptedContexts(int sopClass) const
{
    const TUIDEntry &entry = DicomUIDRegistry().getUIDEntryByIndex(sopClass);
    if (entry.UIDType != uidSOPClass && entry.UIDType != uidMetaSOPClass)
        throw std::runtime_error("first argument should be Meta SOP Class or SOP Class");
    std::vector<std::uint8_t> contexts;
    // Request and acknowledge are matched by context ID, not by position. The result keeps the
    // order of the request, which decides what front() means to the callers. Without a connection
    // the loop does not run and the error below is raised.
    for (int i = 0; IsConnected() && i < FRequest->getPresentationContexts(); ++i) {
        const std::uint8_t id = FRequest->getPresentationContextID(i);
        const int answer = FAcknowledge->indexOf(id);
        if (FRequest->getAbstractSyntax(i).Constant == sopClass && answer >= 0
            && FAcknowledge->getResult(answer) == pcAccepted)
            contexts.push_back(id);
    }
    if (contexts.empty())
        throw TObjectError("no accepted presentation context with specified abstract syntax:" + entry.Value);
    return contexts;
}

std::uint8_t TAssociation::getPresentationContext(int sopClass, const TUIDEntry **transferSyntax) const
{
    // Among several accepted contexts the one proposed first wins.
    const std::uint8_t id = AcceptedContexts(sopClass).front();
    if (transferSyntax)
        *transferSyntax = &getAcceptedTransferSyntax(id);
    return id;
}

// The context that takes the data set as it is stored, or else one that loses nothing.
std::uint8_t TAssociation::ContextFor(int sopClass, const TDatasetSource *dataset) const
{
    const auto contexts = AcceptedContexts(sopClass);
    const auto syntax = [this](std::uint8_t id) { return getAcceptedTransferSyntax(id).Constant; };
    // Without a data set any context will do, so the first is taken.
    auto found = std::ranges::find_if(
        contexts, [&](std::uint8_t id) { return !dataset || dataset->IsStoredIn(syntax(id)); });
    if (found == contexts.end())
        found = std::ranges::find_if(contexts, [&](std::uint8_t id) { return !IsLossySyntax(syntax(id)); });
    // If the peer accepted nothing but lossy syntaxes, the first one is returned. Encode then
    // raises TObjectError, because the data set is not stored in that syntax.
    return found != contexts.end() ? *found : contexts.front();
}

const TUIDEntry &TAssociation::getAcceptedTransferSyntax(std::uint8_t id) const
{
    // Without an acknowledge the index becomes -1, so this case ends in the same error as an
    // unknown ID.
    const int index = FAcknowledge ? FAcknowledge->indexOf(id) : -1;
    if (index < 0)
        throw std::runtime_error("presentation context with specified id not present in Acknowledge");
    if (FAcknowledge->getResult(index) != pcAccepted)
        throw std::runtime_error("not an accepted presentation context");
    return FAcknowledge->getTransferSyntax(index);
}

int TAssociation::getResult(int abstractSyntax) const
{
    for (int i = 0; FRequest && i < FRequest->getPresentationContexts(); ++i) {
        // Only the first context with this abstract syntax is looked at. Its result is returned
        // even if it is a refusal and a later context was accepted.
        if (FRequest->getAbstractSyntax(i).Constant != abstractSyntax)
            continue;
        const int answer = FAcknowledge ? FAcknowledge->indexOf(FRequest->getPresentationContextID(i)) : -1;
        if (answer < 0)
            throw std::runtime_error("no matching presentation context id in request and acknowledge for "
                                     "specified abstract syntax");
        return FAcknowledge->getResult(answer);
    }
    throw std::runtime_error("abstract syntax not in request");
}
