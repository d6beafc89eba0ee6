#pragma once

#include <list>
#include <set>

#include "platform/chatterbase/ListenerObjects.h"
#include "platform/chatterbase/ListenerSetup.h"
#include "platform/plinthos/BLXApplicationStateMonitor.h"

// A client that was let in. Its ID and its bundle are its own word.
struct Listener : ListenerSetup {
    std::string ID;
    std::shared_ptr<IMLocalObject> localObject;
    std::shared_ptr<IMRemoteObject> remoteObject;
    std::set<std::string> properties;  // the volatile ones that it has set
    Subscription localObjectDied, remoteObjectDied;

    bool holds(Capabilities mask) const { return (capabilities & mask) != 0; }
    bool maySee(const std::string& service) const;
};

// The daemon's listeners, in the order in which they came. One goes when its connection ends, or when its process
// stays suspended. Lives on the main queue; owned by the daemon.
class ListenerRegistry {
public:
    explicit ListenerRegistry(Task removed);  // called after each removal
    ~ListenerRegistry();

    Listener& add(Listener listener);
    void removeListener(const std::string& listenerID);  // the first of that name; it goes a moment later

    // Who has made the request, if he is a listener and holds a bit of the mask, or that is 0. Warns if not.
    Listener* listenerForLocalObject(const IMLocalObject* localObject, Capabilities required);
    Listener* listenerForContext(const IMMessageContext& context, Capabilities required = 0);
    const Listener* listenerWithName(const std::string& listenerID) const;

    bool hasListeners() const { return !listeners_.empty(); }
    bool hasMessagesListener() const;
    bool haveAnyListenersWithCap(Capabilities mask) const;
    bool haveAnyListenersWithID(const std::string& listenerID) const { return listenerWithName(listenerID); }

    // The remote objects of those who fit all three. A mask of 0, an empty ID and an empty service fit everybody.
    std::vector<std::shared_ptr<kondu::Target>> _listenersWithCapabilities(Capabilities mask,
                                                                           const std::string& listenerID = {},
                                                                           const std::string& service = {}) const;

    auto begin() { return listeners_.begin(); }
    auto end() { return listeners_.end(); }
    auto begin() const { return listeners_.begin(); }
    auto end() const { return listeners_.end(); }

private:
    void _removeListener(const IMRemoteObject* remoteObject);
    void _pidSuspended(int pid);
    void judgeSuspension(const std::weak_ptr<IMRemoteObject>& listener, const ApplicationInfo& application);
    void refreshBundleIDs();

    const Task removed_;
    std::list<Listener> listeners_;
    BLXApplicationStateMonitor stateMonitor_;
    Lifetime lifetime_;
};
