#include "messaging/parleyd/Conferencing.h"

#include "messaging/parleyd/DaemonProperties.h"
#include "messaging/parleyd/ListenerRegistry.h"
#include "messaging/parleyd/standins/RecordedCalls.h"
#include "platform/chatterbase/MessagingLog.h"
#include "platform/chatterbase/ParentalControlsProtocol.h"
#include "platform/queues/Program.h"

namespace {

constexpr Duration capabilitiesRefreshDelay = 1s;

// The first call listener with a mask in which the bit is as given.
const Listener* firstCallListener(const ListenerRegistry& listeners, CallCapabilities bit, CallCapabilities wanted) {
    for (const Listener& listener : listeners) {
        if (!listener.holds(callListenerCapabilities) || listener.vcCapabilities == 0) continue;
        messaging_log.info("Caps for %{public}@ is: %{public}@", listener.ID,
                           IMStringFromCallCapabilities(listener.vcCapabilities));
        if ((listener.vcCapabilities & bit) == wanted) return &listener;
    }
    return nullptr;
}

}  // namespace

Conferencing::Conferencing(IMDaemonProtocol& daemon, ListenerRegistry& listeners, Task refreshSessions)
    : daemon_(daemon),
      listeners_(listeners),
      refreshSessions_(std::move(refreshSessions)),
      pendingCapabilitiesRefresh_(Program::current().mainQueue, [this] { _reallyRefreshServiceCapabilities(); }) {}

bool Conferencing::isSet(std::string_view property) const {
    return integerValueOf(daemon_.valueOfPersistentProperty(property)) != 0;
}

CallCapabilities Conferencing::_vcCapabilities() const {
    CallCapabilities combined = 0;
    for (const Listener& listener : listeners_) combined |= listener.vcCapabilities;
    return combined;
}

bool Conferencing::_conferencingAvailable() const {
    if (daemon_.parentalControls().disableAV()) return false;
    const Listener* unavailable = firstCallListener(listeners_, callCapability::available, 0);
    if (unavailable) messaging_log.info("   => Caps for %{public}@ does not have availability bit", unavailable->ID);
    return !unavailable;
}

bool Conferencing::conferencingActive() const {
    if (daemon_.parentalControls().disableAV()) return false;
    const Listener* inConference =
        firstCallListener(listeners_, callCapability::conferenceActive, callCapability::conferenceActive);
    if (inConference) messaging_log.info("   => %{public}@: Has an active conference", inConference->ID);
    return inConference;
}

CallCapabilities Conferencing::published(CallCapabilities mask) const {
    if (!_conferencingAvailable()) mask &= ~callCapability::available;
    if (conferencingActive()) mask |= callCapability::conferenceActive;
    if (shouldBlockCamera()) mask &= ~callCapability::camera;
    if (shouldBlockMic()) mask &= ~callCapability::microphone;
    if (isSet(kCHBDaemonPropertySoftwareCameraEnabled)) mask |= callCapability::camera;
    if (isSet(kCHBDaemonPropertySoftwareMicrophoneEnabled)) mask |= callCapability::microphone;
    return daemon_.parentalControls().disableAV() ? 0 : mask;
}

CallCapabilities Conferencing::vcCapabilities() const { return published(_vcCapabilities()); }

CallCapabilities Conferencing::vcCapabilitiesForListenerID(const std::string& listenerID) const {
    const Listener* listener = listeners_.listenerWithName(listenerID);
    return published(listener && listener->vcCapabilities ? listener->vcCapabilities : _vcCapabilities());
}

void Conferencing::tellListeners(const IMMessageContext& context) const {
    for (const Listener& listener : listeners_)
        if (listeners_.listenerWithName(listener.ID) == &listener)  // all of that name hear it
            daemon_.broadcasterWithID(listener.ID, context)
                .send("vcCapabilitiesChanged:", vcCapabilitiesForListenerID(listener.ID));
}

void Conferencing::setVCCapabilities(Request& request, CallCapabilities mask) {
    const std::string names = IMStringFromCallCapabilities(mask);
    messaging_log.info("new caps: %{public}@", names);
    listeners_.listenerForContext(request.context)->vcCapabilities = mask;
    if (mask & callCapability::conferenceActive)
        messaging_log.info("   => %{public}@: Has an active conference at update", request.listenerID);
    refreshServiceCapabilities();
    messaging_log.info("Set vc caps: %{public}@ for listener: %{public}@", names, request.listenerID);
    tellListeners(request.context);
}

void Conferencing::refreshServiceCapabilities() {
    if (!pendingCapabilitiesRefresh_.armed()) pendingCapabilitiesRefresh_.arm(capabilitiesRefreshDelay);
}

void Conferencing::_reallyRefreshServiceCapabilities() {
    refreshSessions_();
    const bool active = conferencingActive();
    messaging_log.info(active ? "Adding wifi assertion for active conference"
                              : "Removing wifi assertion for active conference");
    recordCall("IMMobileNetworkManager",
               active ? "addWiFiAutoAssociationClientToken:" : "removeWiFiAutoAssociationClientToken:",
               {"IMDaemonWiFiAssertion"});
}
