#include "messaging/parleyd/requests/Requests.h"

namespace {

void deliverPendingInvitations(const Request& request, Capabilities callApp, ListenerMessage<0> complete) {
    if (!request.daemon.haveAnyListenersWithCap(callApp)) return;
    request.daemon.emptyBroadcasterInvocationQueue(IMDaemonProtocol::Deliver::yes, callApp, request.context);
    request.daemon.broadcasterForListenersWithCapabilities(callApp, request.context).send(complete);
}

}  // namespace

void requestPendingVCInvites(Request& request) {
    deliverPendingInvitations(request, kCHBListenerCapVelmarVC, "pendingVCRequestComplete");
    deliverPendingInvitations(request, kCHBListenerCapVelmarLegacyVC, "pendingVCRequestComplete");
}

void requestPendingACInvites(Request& request) {
    deliverPendingInvitations(request, kCHBListenerCapVelmarAC, "pendingACRequestComplete");
}

void forwardAVAction(Request& request, const std::optional<std::string>& account, std::uint32_t action,
                     const Value& arguments, const Value& call, bool isVideo) {
    const Broadcaster callApp =
        isVideo ? request.daemon.broadcasterForAVConferenceListenersWithMessageContext(request.context)
                : request.daemon.broadcasterForACConferenceListenersWithMessageContext(request.context);
    callApp.send("account:avAction:withArguments:toAVChat:isVideo:", account, action, arguments, call, isVideo);
}
