/*
 * Turns a request for access into a registered listener and supplies the set-up information.
 * shouldGrantAccess checks the peer's entitlements, then _setupListenerConnection adds the
 * listener, whose later requests go to the dispatcher, and builds the reply. After that the
 * information travels as a message through _postSetupToListener, either to everybody or to a
 * listener whose capabilities have changed. Exceptions on the way are logged and go no further.
 */
#include "messaging/parleyd/ListenerSetups.h"

#include <algorithm>

#include "messaging/parleyd/Broadcasting.h"
#include "messaging/parleyd/Dispatcher.h"
#include "messaging/parleyd/ListenerRegistry.h"
#include "messaging/parleyd/SetupInformation.h"
#include "platform/chatter/Chatterhub.h"
#include "platform/chatterbase/MessagingLog.h"
#include "platform/queues/Catching.h"

namespace {

// Any one of them opens all capabilities.
constexpr std::string_view grantingEntitlements[] = {"com.velmar.parleyd", "com.velmar.private.parleyd",
                                                     "com.velmar.private.chattercore.parleyd", "com.velmar.parleyd.av",
                                                     "com.velmar.parleyd.chat"};

}  // namespace

// The decision rests on what the connection says about its peer; nothing in setupInfo, which the
// client fills in itself, has a part in it. The port name becomes the listener's ID.
std::optional<Dictionary> ListenerSetups::shouldGrantAccess(Connection connection, const std::string& portName,
                                                            const Dictionary& setupInfo) {
    const kondu::Peer& peer = connection->peer();
    if (std::ranges::none_of(grantingEntitlements, [&](std::string_view name) { return peer.hasEntitlement(name); })) {
        warning_log.warning("Not entitled, *Not* granting listener port: %{public}@ pid: %d process: %{public}@",
                            portName, peer.process, peer.bundle);
        return std::nullopt;
    }
    messaging_log.info("Granting listener: %{public}@ pid: %d  entitled: %{public}@", portName, peer.process, "YES");
    return _setupListenerConnection(connection, portName, setupInfo);
}

std::optional<Dictionary> ListenerSetups::_setupListenerConnection(Connection connection, const std::string& listenerID,
                                                                   const Dictionary& setupInfo) {
    // An empty ID stands for everybody when the registry chooses listeners, so a listener of that
    // name could not be addressed alone.
    if (listenerID.empty()) {
        warning_log.warning("Tried to set up listener (port: %p) with empty ID", connection.get());
        return std::nullopt;
    }
    // The local object keeps this function for as long as it takes requests, so the function is
    // tied to lifetime_ and not just to a bare pointer.
    const auto serve = lifetime_.guard(
        [this](kondu::Call call, const IMMessageContext& context) { dispatcher_.serve(std::move(call), context); });
    // The values follow the order of the struct: the decoded base, the ID, then the two objects,
    // which share one connection. The subscriptions are left empty here, and add() fills them in.
    const Listener& listener =
        listeners_.add({recordFields::decode<ListenerSetup>(setupInfo), listenerID,
                        IMLocalObject::make(connection, serve), std::make_shared<IMRemoteObject>(connection)});
    messaging_log.info(
        "Setting up connection to listener ID: %{public}@  bundle ID: %{public}@  pid: %d  name: %{public}@  caps: "
        "%{public}@  vc caps: %{public}@  connection: %p",
        listenerID, listener.bundleID, connection->peer().process, connection->peer().bundle,
        IMStringFromCHBListenerCapabilities(listener.capabilities),
        IMStringFromCallCapabilities(listener.vcCapabilities), connection.get());

    // The listener is registered by now. If building throws, the assignment doesn't happen and an
    // empty dictionary is answered, which still grants access: only nullopt refuses.
    Dictionary information;
    if (const auto built = catching([&] { information = _setupInfoForListener(hub_, listener, listener.context); });
        !built)
        warning_log.warning("Exception generating setup information for listener: %@", built.error());
    return information;
}

// Does nothing until the daemon is set up. The context goes to the broadcaster, while the
// information itself is built with an empty one, unlike the first reply, which uses the listener's
// own.
void ListenerSetups::_postSetupToListener(const Listener& listener, const IMMessageContext& context) {
    if (!hub_.daemon.isSetup()) return;
    const auto posted = catching([&] {
        Broadcaster(listener.remoteObject, context)
            .send("setupComplete:info:", true, _setupInfoForListener(hub_, listener, {}));
        // Follows the send, so that the queues are emptied with the new message in them. If the
        // send throws, this is skipped.
        broadcasting_.emptyBroadcasterInvocationQueues(IMDaemonProtocol::Deliver::yes);
    });
    if (!posted) warning_log.warning("Exception posting setup to listener: %@", posted.error());
}

void ListenerSetups::postSetupToAllListeners() {
    messaging_log.info("Force posting setup to all listeners");
    // Each post catches its own exceptions, so a failure with one listener doesn't keep the
    // information from the next.
    for (const Listener& listener : listeners_) _postSetupToListener(listener, {});
}

void ListenerSetups::setListenerCapabilities(Request& request, Capabilities mask) {
    messaging_log.info("Changing listener %{public}@ caps from: \"%{public}@\" to \"%{public}@\"", request.listenerID,
                       IMStringFromCHBListenerCapabilities(request.capabilities),
                       IMStringFromCHBListenerCapabilities(mask));
    // The exchange stores the new mask and gives back the old one, so the information is sent only
    // after a real change: from 0b01 to 0b11 it is, from 0b11 to 0b11 it isn't. The lookup asks
    // for no capability, so that a listener that holds none can still set some.
    if (std::exchange(listeners_.listenerForContext(request.context)->capabilities, mask) != mask)
        _postSetupToListener(*listeners_.listenerWithName(request.listenerID), request.context);
}
