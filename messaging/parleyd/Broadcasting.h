#pragma once

#include <map>

#include "platform/chatterbase/IMDaemonProtocol.h"
#include "platform/chatterbase/IMInvocationQueue.h"

class Chatterhub;
class ListenerRegistry;

// Chooses who hears a listener message. Where that would be the messages app or a call app and there is none, it
// answers a queue, which may launch the app and holds the message until that asks for it. Lives on the main queue;
// owned by the daemon.
class Broadcasting : private IMInvocationQueue::Delegate {
public:
    using Target = std::shared_ptr<kondu::Target>;  // nullptr: nobody

    Broadcasting(const ListenerRegistry& listeners, Chatterhub& hub) : listeners_(listeners), hub_(hub) {}
    ~Broadcasting() override;

    Target allListeners() const;
    Target listenersWithID(const std::string& listenerID, const std::string& service) const;
    Target listenersWithCapabilities(Capabilities mask);
    Target listenersWithCapabilities(Capabilities mask, const std::string& service);
    Target chatDatabaseListeners();

    bool shouldQueueBroadcasterInvocationsForCapability(Capabilities mask) const;
    // The queue is gone afterwards. But what is to be delivered stays while nobody holds the mask.
    void emptyBroadcasterInvocationQueue(IMDaemonProtocol::Deliver deliver, Capabilities mask);
    void emptyBroadcasterInvocationQueues(IMDaemonProtocol::Deliver deliver);  // those whose mask somebody holds

private:
    Target _invocationQueueForCapability(Capabilities mask);  // nullptr for a mask that gets none
    Capabilities maskOf(const IMInvocationQueue& queue) const;
    bool aimAtListeners(IMInvocationQueue& queue) const;
    IMInvocationQueue::Option optionsForInvocation(IMInvocationQueue& queue, const kondu::Call& invocation) override;
    bool shouldInvoke(IMInvocationQueue& queue, const kondu::Call& invocation) override;

    const ListenerRegistry& listeners_;
    Chatterhub& hub_;
    std::map<Capabilities, std::shared_ptr<IMInvocationQueue>> invocationQueues_;  // by the mask as it was asked for
};
