/*
 * Turns requests for well-known groups of listeners into calls of the virtual broadcaster methods.
 * Each helper fills in a capability bit or leaves a name empty, so the implementing class alone
 * decides who is reached and what waits in a queue. sharedDaemon() finds that implementation in
 * the running program.
 */
#include "platform/chatterbase/IMDaemonProtocol.h"

#include "platform/log/Log.h"
#include "platform/queues/Program.h"
#include "platform/values/Check.h"

Broadcaster IMDaemonProtocol::broadcasterWithID(const std::string& listenerID, Context context) {
    return broadcasterWithID(listenerID, "", context);
}

Broadcaster IMDaemonProtocol::broadcasterForService(const std::string& service, Context context) {
    return broadcasterWithID("", service, context);
}

Broadcaster IMDaemonProtocol::broadcasterForChatListenersWithMessageContext(Context context) {
    return broadcasterForListenersWithCapabilities(kCHBListenerCapChats, context);
}

Broadcaster IMDaemonProtocol::broadcasterForPaginatedChatRegistryListenersWithMessageContext(Context context) {
    return broadcasterForListenersWithCapabilities(kCHBListenerCapOnDemandChatRegistry, context);
}

Broadcaster IMDaemonProtocol::broadcasterForAVInvitationListenersWithMessageContext(Context context) {
    // The check serves the log line only: the broadcaster is made even when it says NO, since a
    // message for a call app may wait in the queue.
    Log{"DaemonIncomingAV"}.debug("broadcasterForAVInvitationListeners hasInvitationListeners: %{public}@",
                                  haveAnyListenersWithCap(kCHBListenerCapVCInvitations) ? "YES" : "NO");
    return broadcasterForListenersWithCapabilities(kCHBListenerCapVCInvitations, context);
}

Broadcaster IMDaemonProtocol::broadcasterForAVConferenceListenersWithMessageContext(Context context) {
    return broadcasterForListenersWithCapabilities(kCHBListenerCapVelmarVC, context);
}

Broadcaster IMDaemonProtocol::broadcasterForACConferenceListenersWithMessageContext(Context context) {
    return broadcasterForListenersWithCapabilities(kCHBListenerCapVelmarAC, context);
}

IMDaemonProtocol& sharedDaemon() {
    // The daemon must be registered with the program before the first call. The reference returned
    // does not keep it alive.
    const auto daemon = Program::current().find<IMDaemonProtocol>();
    CHECK(daemon);
    return *daemon;
}
