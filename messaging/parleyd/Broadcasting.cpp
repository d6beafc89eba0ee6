#include "messaging/parleyd/Broadcasting.h"

#include "messaging/parleyd/AppLaunching.h"
#include "messaging/parleyd/ListenerRegistry.h"
#include "platform/chatter/Chatterhub.h"
#include "platform/chatterbase/MessagingLog.h"

namespace {

constexpr Log broadcaster_log{"DaemonBroadcaster"};
constexpr Log queue_log{"DaemonQueue"};
constexpr std::size_t queuedInvocationsAdvised = 15;

Broadcasting::Target proxyOver(std::vector<Broadcasting::Target> targets) {
    return targets.empty() ? nullptr : kondu::makeBroadcast(std::move(targets));
}

bool _allowInvocationQueuesForListenerCapability(Capabilities mask) {
    return (mask & (kCHBListenerCapVelmarVC | kCHBListenerCapVelmarAC)) || mask == kCHBListenerCapVelmarLegacyVC ||
           mask == kCHBListenerCapChats;
}

}  // namespace

Broadcasting::~Broadcasting() {
    for (const auto& [mask, queue] : invocationQueues_) queue->delegate = nullptr;
}

Broadcasting::Target Broadcasting::allListeners() const {
    return kondu::makeBroadcast(listeners_._listenersWithCapabilities(0));
}

Broadcasting::Target Broadcasting::listenersWithID(const std::string& listenerID, const std::string& service) const {
    const IMDService* known = listenerID.empty() ? hub_.services.serviceWithName(service) : nullptr;
    if (known && known->has("IsSubService")) return nullptr;
    return proxyOver(listeners_._listenersWithCapabilities(0, listenerID, service));
}

Broadcasting::Target Broadcasting::listenersWithCapabilities(Capabilities mask) {
    broadcaster_log.debug("Querying for broadcasterForListenersWithCapabilities: 0x%X", mask);
    if (Target found = proxyOver(listeners_._listenersWithCapabilities(mask))) return found;
    if (Target queue = _invocationQueueForCapability(mask)) return queue;
    broadcaster_log.debug("Empty result for broadcasterForListenersWithCapabilities: 0x%X", mask);
    return nullptr;
}

Broadcasting::Target Broadcasting::listenersWithCapabilities(Capabilities mask, const std::string& service) {
    broadcaster_log.debug("Querying for broadcasterForListenersWithCapabilities: 0x%X  forService: %{public}@", mask,
                          service);
    if (std::vector<Target> found = listeners_._listenersWithCapabilities(mask, {}, service); !found.empty()) {
        broadcaster_log.debug("   => found listeners: %@", found.size());
        return proxyOver(std::move(found));
    }
    broadcaster_log.debug("   => Empty result");
    if (Target queue = _invocationQueueForCapability(mask)) return queue;
    broadcaster_log.debug("Empty result for broadcasterForListenersWithCapabilities: 0x%X service: %{public}@", mask,
                          service);
    return nullptr;
}

Broadcasting::Target Broadcasting::chatDatabaseListeners() {
    std::vector<Target> targets =
        listeners_._listenersWithCapabilities(kCHBListenerCapChats | kCHBListenerCapDatabaseUpdateObserver);
    if (!listeners_.haveAnyListenersWithCap(kCHBListenerCapChats))
        targets.push_back(_invocationQueueForCapability(kCHBListenerCapChats));
    return proxyOver(std::move(targets));
}

Broadcasting::Target Broadcasting::_invocationQueueForCapability(Capabilities mask) {
    if (!_allowInvocationQueuesForListenerCapability(mask)) return nullptr;
    auto& queue = invocationQueues_[mask];
    if (!queue) {
        queue = std::make_shared<IMInvocationQueue>();
        queue->delegate = this;
        queue_log.debug("Created queue for capability: 0x%X", mask);
    }
    return queue;
}

bool Broadcasting::shouldQueueBroadcasterInvocationsForCapability(Capabilities mask) const {
    if (listeners_.haveAnyListenersWithCap(mask)) return false;
    const auto queue = invocationQueues_.find(mask);
    return queue == invocationQueues_.end() || queue->second->count() < queuedInvocationsAdvised;
}

void Broadcasting::emptyBroadcasterInvocationQueue(IMDaemonProtocol::Deliver deliver, Capabilities mask) {
    const auto found = invocationQueues_.find(mask);
    if (found == invocationQueues_.end()) return;
    IMInvocationQueue& queue = *found->second;
    if (deliver == IMDaemonProtocol::Deliver::yes) {
        if (!listeners_.haveAnyListenersWithCap(mask)) return;
        queue.invokeAll();
    }
    queue.delegate = nullptr;
    queue.target = nullptr;
    queue.removeAllInvocations();
    invocationQueues_.erase(found);
}

void Broadcasting::emptyBroadcasterInvocationQueues(IMDaemonProtocol::Deliver deliver) {
    for (const auto& [mask, queue] : std::map(invocationQueues_))
        if (listeners_.haveAnyListenersWithCap(mask)) emptyBroadcasterInvocationQueue(deliver, mask);
}

Capabilities Broadcasting::maskOf(const IMInvocationQueue& queue) const {
    for (const auto& [mask, stored] : invocationQueues_)
        if (stored.get() == &queue) return mask;
    fatal("a queue that has a delegate is stored");
}

bool Broadcasting::aimAtListeners(IMInvocationQueue& queue) const {
    queue.target = proxyOver(listeners_._listenersWithCapabilities(maskOf(queue)));
    return queue.target != nullptr;
}

IMInvocationQueue::Option Broadcasting::optionsForInvocation(IMInvocationQueue& queue, const kondu::Call& invocation) {
    using enum IMInvocationQueue::Option;
    queue_log.debug("Attempt to queue invocation: %{public}@", invocation.method);
    const LaunchDecision textApp = shouldLaunchTextAppForInvocation(hub_, invocation);
    if (textApp.launch) {
        launchAppForCapability(hub_, kCHBListenerCapChats);
        return keep;
    }
    if (aimAtListeners(queue)) return sendToTarget;
    if (shouldLaunchVCAppForInvocation(invocation)) launchAppForCapability(hub_, maskOf(queue));
    // What is meant for a call app is stored nowhere else.
    if (!textApp.dump || maskOf(queue) != kCHBListenerCapChats) return keep;
    queue_log.debug("Refusing/Dumping invocation: %{public}@", invocation.method);
    return discard;
}

bool Broadcasting::shouldInvoke(IMInvocationQueue& queue, const kondu::Call& invocation) {
    queue_log.debug(" Queue should invoke? [%{public}@]", invocation.method);
    const bool heard = aimAtListeners(queue);
    queue_log.debug(heard ? "    -- YES!" : "    Nope, hold on to it");
    return heard;
}
