/*
 * Keeps the list of clients that were let in and sees to it that each leaves it cleanly. add()
 * ties a listener to the disconnect notices of both its objects, and entries are erased in one
 * place, _removeListener, which finds them by the address of the remote object. Removal by name
 * only invalidates that object and leaves the rest to the notice. A suspended process takes a
 * longer path: the state monitor reports it, _pidSuspended waits, a second look is taken, and
 * judgeSuspension decides. Whenever the list changes, the monitor is told anew which bundles to
 * watch.
 */
#include "messaging/parleyd/ListenerRegistry.h"

#include <algorithm>

#include "messaging/parleyd/standins/RecordedCalls.h"
#include "platform/chatterbase/MessagingLog.h"
#include "platform/chatterbase/Names.h"
#include "platform/launch/NotifyName.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/queues/Catching.h"
#include "platform/queues/Program.h"
#include "platform/values/Text.h"

namespace {

// The time between the report of a suspension and the second look. A process that is running again
// when the 5 seconds are over keeps its connection.
constexpr Duration suspensionGrace = 5s;

// A call app that has gone is in no call.
void resetCallState(const std::string& listenerID) {
    // Each call app has its own state. A listener that matches neither row changes nothing and
    // posts nothing.
    constexpr std::pair<const char*, const char*> callStates[] = {
        {kCHBACAppBundleIdentifier, "kCallvaneACCallStateChanged"},
        {kCHBVCAppBundleIdentifier, "kCallvaneAVCallStateChanged"}};
    for (const auto& [app, name] : callStates) {
        if (!equalIgnoringCase(listenerID, app)) continue;
        const NotifyName state(name);
        // The state is written before the post, so that a process woken by the post reads 0 and
        // not the state of the old call.
        state.setState(0);
        state.post();
    }
}

}  // namespace

// The denied list wins over the allowed one, and an empty allowed list lets everything through.
// With A and B allowed and B denied, A is seen, while B and C are not.
bool Listener::maySee(const std::string& service) const {
    return (allowedServices.empty() || std::ranges::count(allowedServices, service)) &&
           !std::ranges::count(deniedServices, service);
}

ListenerRegistry::ListenerRegistry(Task removed)
    : removed_(std::move(removed)), stateMonitor_(Program::current().mainQueue) {
    // Only a change to suspended starts anything. A process that wakes up again needs no handling
    // here, because judgeSuspension looks at the state afresh.
    stateMonitor_.handler = [this](const ApplicationInfo& application) {
        if (application.state == ApplicationInfo::State::suspended) _pidSuspended(application.process);
    };
}

// The loop erases nothing itself; the entries go with the list once this body has run.
ListenerRegistry::~ListenerRegistry() {
    for (const Listener& listener : listeners_) listener.localObject->invalidate();
}

Listener& ListenerRegistry::add(Listener listener) {
    const auto center = NotificationCenter::current();
    // Taken before the listener is moved into the list, and still right afterwards, since the move
    // passes on the shared pointer and leaves the object where it is. Both handlers use this
    // address as the key for _removeListener, even the one that watches the local object. As a
    // plain pointer it doesn't keep the object alive through the listener's own subscriptions.
    const IMRemoteObject* remote = listener.remoteObject.get();
    listener.localObjectDied =
        center->observe(IMLocalObjectDidDisconnectNotification, listener.localObject.get(),
                        [this, remote](const Notification& notification) {
                            messaging_log.info("localObjectDiedNotification: %p", notification.object);
                            _removeListener(remote);
                        });
    listener.remoteObjectDied =
        center->observe(IMRemoteObjectDidDisconnectNotification, remote, [this, remote](const Notification&) {
            messaging_log.info("remoteObjectDiedNotification: %{public}@", *remote);
            _removeListener(remote);
        });
    // A list never moves its nodes, so the returned reference holds while other listeners come and
    // go, until this one is erased.
    Listener& added = listeners_.emplace_back(std::move(listener));
    refreshBundleIDs();
    return added;
}

// Erases nothing directly: the disconnect notice of the remote object leads to _removeListener.
// The shared pointer is copied so that the object survives the call even if its listener goes
// meanwhile. An unknown name is logged and otherwise ignored.
void ListenerRegistry::removeListener(const std::string& listenerID) {
    const Listener* listener = listenerWithName(listenerID);
    const auto remote = listener ? listener->remoteObject : nullptr;
    messaging_log.info("Removing listener for port name: %{public}@ (%{public}@)", listenerID, remote);
    if (remote) remote->invalidate();
}

void ListenerRegistry::_removeListener(const IMRemoteObject* remoteObject) {
    const auto found =
        std::ranges::find(listeners_, remoteObject, [](const Listener& each) { return each.remoteObject.get(); });
    // Both objects of one listener may report their end, and a suspension may have removed it
    // already. Whoever comes second finds nothing and stops here, so the steps below run once for
    // each listener.
    if (found == listeners_.end()) return;
    registration_log.notice("IMDaemon: Removing listener ID: %{public}@  (%{public}@)", found->ID, *remoteObject);
    messaging_log.info("Removing listener ID: %{public}@", found->ID);
    // This and the logging must come before the erase, which destroys the ID and may release the
    // last reference to the remote object.
    resetCallState(found->ID);
    found->localObject->invalidate();
    listeners_.erase(found);
    refreshBundleIDs();
    // Asked after the erase, so that the listener that has just gone isn't counted.
    if (!haveAnyListenersWithCap(kCHBListenerCapChats)) recordCall("IMUserNotificationCenter", "removeAllListeners");
    // Called last, so that the callback finds the list and the watched bundles up to date. An
    // exception from it is logged and reported, and the removal stands.
    if (const Result<void> told = catching(removed_); !told) {
        warning_log.warning("Exception removing listener: %@", told.error());
        simulateCrashReport(messaging_log, told.error());
    }
}

Listener* ListenerRegistry::listenerForLocalObject(const IMLocalObject* localObject, Capabilities required) {
    if (!localObject) {
        warning_log.warning("** Empty local object passed in for listener check");
        return nullptr;
    }
    const auto found =
        std::ranges::find(listeners_, localObject, [](const Listener& each) { return each.localObject.get(); });
    if (found == listeners_.end()) {
        warning_log.warning("No listener found for local object: %p", localObject);
        return nullptr;
    }
    // One common bit is enough: capabilities of 0b0110 pass a mask of 0b0101 but not one of
    // 0b1001. The mask 0 needs its own test, because holds(0) is false for everybody.
    if (required == 0 || found->holds(required)) return &*found;
    warning_log.warning(
        "*** Listener ID: %{public}@  has capabilities: %{public}@  which contain none of the required capabilities: "
        "%{public}@, not allowing request.",
        found->ID, IMStringFromCHBListenerCapabilities(found->capabilities),
        IMStringFromCHBListenerCapabilities(required));
    return nullptr;
}

// The context holds the local object weakly. If it has gone, the lock gives null, and the request
// is refused like one without a sender. The locked pointer lives until the call returns.
Listener* ListenerRegistry::listenerForContext(const IMMessageContext& context, Capabilities required) {
    return listenerForLocalObject(context.localObject.lock().get(), required);
}

// IDs aren't checked for duplicates on the way in, so this answers the one that came first. The
// pointer is good until that listener is removed.
const Listener* ListenerRegistry::listenerWithName(const std::string& listenerID) const {
    const auto found = std::ranges::find(listeners_, listenerID, &Listener::ID);
    return found == listeners_.end() ? nullptr : &*found;
}

bool ListenerRegistry::hasMessagesListener() const { return haveAnyListenersWithID(kCHBTextAppBundleIdentifier); }

bool ListenerRegistry::haveAnyListenersWithCap(Capabilities mask) const {
    return std::ranges::any_of(listeners_, [mask](const Listener& listener) { return listener.holds(mask); });
}

// Answers owning pointers in the order of arrival, so a caller can go on using them when a
// listener is removed in the meantime.
std::vector<std::shared_ptr<kondu::Target>> ListenerRegistry::_listenersWithCapabilities(
    Capabilities mask, const std::string& listenerID, const std::string& service) const {
    std::vector<std::shared_ptr<kondu::Target>> chosen;
    for (const Listener& listener : listeners_)
        if ((mask == 0 || listener.holds(mask)) && (listenerID.empty() || listener.ID == listenerID) &&
            (service.empty() || listener.maySee(service)))
            chosen.push_back(listener.remoteObject);
    return chosen;
}

// One process may have several listeners, and each gets its own delayed look. The task holds the
// remote object weakly, so that waiting doesn't prolong the life of a client that disconnects by
// itself.
void ListenerRegistry::_pidSuspended(int pid) {
    for (const Listener& listener : listeners_) {
        if (listener.remoteObject->pid != pid) continue;
        Program::current().mainQueue->after(
            suspensionGrace, lifetime_.guard([this, pid, remote = std::weak_ptr(listener.remoteObject)] {
                stateMonitor_.applicationInfoForPID(pid,
                                                    std::bind_front(&ListenerRegistry::judgeSuspension, this, remote));
            }));
    }
}

// Ends the connection only if the listener is still there, isn't the messages app, and its process
// is suspended at this second look. The bundle compared is the one that the state monitor reports,
// not the one that the client gave. The locked pointer keeps the object alive through the removal.
void ListenerRegistry::judgeSuspension(const std::weak_ptr<IMRemoteObject>& listener,
                                       const ApplicationInfo& application) {
    const auto remote = listener.lock();
    if (!remote) return;
    if (application.bundleIdentifier == kCHBTextAppBundleIdentifier)
        return messaging_log.info("Textery got suspended. Not disconnecting it");
    if (application.state != ApplicationInfo::State::suspended)
        return messaging_log.info("PID: %d was suspended, but isn't anymore", remote->pid);
    messaging_log.info("PID: %d was suspended", remote->pid);
    registration_log.notice("Disconnecting suspended object: %{public}@", *remote);
    _removeListener(remote.get());
}

// Built anew from the whole list rather than changed by one entry, since several listeners may
// share a bundle: when one of two goes, the bundle must stay watched for the other. Listeners
// without a bundle ID are left out.
void ListenerRegistry::refreshBundleIDs() {
    std::vector<std::string> bundleIDs;
    for (const Listener& listener : listeners_)
        if (!listener.bundleID.empty()) bundleIDs.push_back(listener.bundleID);
    messaging_log.info("Updating interested bundle IDs to: (%{public}@)", join(bundleIDs, ", "));
    stateMonitor_.updateInterestedBundleIDs({bundleIDs.begin(), bundleIDs.end()});
}
