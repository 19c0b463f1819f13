/*
 * Decides which of the services a peer proposes are taken. PrepareResponse lets AnswerContext
 * judge each presentation context on its own and gathers the results in an acknowledge. A single
 * accepted context is enough; with none, the acknowledge is dropped for a permanent reject.
 */
#include "network/association/acceptance.h"

#include "network/association/sop_classes.h"

#include <algorithm>

namespace {

// Equal values are no clash: they go into different fields of the reject.
enum : int { rjPermanent = 1, rjServiceUser = 1, rjNoReason = 1, rjApplicationContext = 2 };

struct TAnswer {
    // A refused context has to carry some transfer syntax in the acknowledge as well, hence the
    // default.
    int Result, TransferSyntax = tsExplicitLittle;
};

bool Proposes(const TRequest &request, int context, int syntax)
{
    for (int n = 0; n < request.getTransferSyntaxes(context); ++n)
        if (request.getTransferSyntax(context, n).Constant == syntax)
            return true;
    return false;
}

TAnswer AnswerContext(const TRequest &request, int context, bool trusted)
{
    const TUIDEntry &service = request.getAbstractSyntax(context);
    const bool known =
        service.Constant != 0 && (service.UIDType == uidSOPClass || service.UIDType == uidMetaSOPClass);
    if (!known)
        return {pcAbstractSyntaxNotSupported};
    if (service.Constant == PrivateServices && !trusted)
        return {pcUserRejection};
    // The order of AcceptedSyntaxes decides, not the order in which the peer proposes them.
    for (const int syntax : AcceptedSyntaxes)
        if (Proposes(request, context, syntax))
            return {pcAccepted, syntax};
    return {pcTransferSyntaxesNotSupported};
}

std::unique_ptr<TDicomReject> Reject(int reason)
{
    return std::make_unique<TDicomReject>(rjServiceUser, reason, rjPermanent);
}

} // namespace

std::unique_ptr<TDicomResponse> PrepareResponse(const TRequest &request, bool trusted)
{
    if (request.isPrivateApplicationContext())
        return Reject(rjApplicationContext);
    auto acknowledge = std::make_unique<TAcknowledge>();
    // A request with 0, which stands for no limit in DICOM, gets DefaultMaxPduSize.
    acknowledge->MaxPduSize = std::max<std::uint32_t>(request.MaxPduSize, DefaultMaxPduSize);
    acknowledge->CalledTitle = request.CalledTitle;
    acknowledge->CallingTitle = request.CallingTitle;
    bool accepted = false;
    for (int i = 0; i < request.getPresentationContexts(); ++i) {
        const auto [result, syntax] = AnswerContext(request, i, trusted);
        acknowledge->addPresentationContext(request.getPresentationContextID(i), result, syntax);
        accepted |= result == pcAccepted;
        // Who takes images over its own association, as C-GET does, has to be told that it may.
        const TUIDEntry &service = request.getAbstractSyntax(i);
        if (result == pcAccepted && request.getScpRole(service) == 1)
            acknowledge->setScuScpRoleSelection(service, request.getScuRole(service), 1);
    }
    // Also reached when the request holds no presentation context.
    if (!accepted)
        return Reject(rjNoReason);
    return acknowledge;
}
