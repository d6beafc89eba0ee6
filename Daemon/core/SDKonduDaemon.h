#pragma once

#include "platform/kondu/Connection.h"
#include "vuvidir/Queues.h"

namespace kondu {
class Listener;
}

// Base of the per-feature services: one name, its listener and its clients' connections. Lives in a shared_ptr, which
// each connection holds too. Its public functions are for any queue; the subclass is called on the service's queue.
// Build the object first and activate it afterwards, never from a constructor.
//
// SDKonduDaemonProtocol is answered here, so a subclass's interface does not repeat it.
class SDKonduDaemon : public std::enable_shared_from_this<SDKonduDaemon> {
public:
    using ConnectionRef = std::shared_ptr<kondu::Connection>;

    virtual ~SDKonduDaemon() = default;

    std::shared_ptr<Queue> dispatchQueue() const;
    void setDispatchQueue(std::shared_ptr<Queue> queue);  // before the activation

    // Each does its work once, later, on the service's queue.
    void activateService();
    void invalidateService();

    // The block runs later, on the service's queue. `Remote` is the remoteObjectInterface().
    template <class Remote>
    void enumerateRemoteObjectProxiesUsingBlock(std::function<void(Remote& proxy, bool& stop)> block) {
        enumerateTargets([this, block = std::move(block)](const TargetRef& target, bool& stop) {
            block(*proxyFor<Remote>(target), stop);
        });
    }
    template <class Remote>
    void remoteObjectProxyForConnection(ConnectionRef connection, std::function<void(Remote& proxy)> block) {
        enqueue([this, connection = std::move(connection), block = std::move(block)] {
            block(*proxyFor<Remote>(remoteTarget(*connection)));
        });
    }

protected:
    virtual std::string konduServiceName() const = 0;
    virtual std::shared_ptr<kondu::Target> exportedInterface() = 0;     // `return exportAs<Interface>(this);`
    virtual const kondu::Interface& remoteObjectInterface() const = 0;  // `return kondu::interfaceOf<Remote>();`
    virtual bool shouldAcceptNewConnection(const ConnectionRef& connection) = 0;
    virtual void connectionEstablished(const ConnectionRef& connection) = 0;
    virtual void connectionInvalidated(const ConnectionRef& connection) = 0;  // it is no longer among the active ones

    template <class Interface>
    std::shared_ptr<kondu::Target> exportAs(Interface* self) {
        return kondu::targetOf<Interface>(std::shared_ptr<Interface>(shared_from_this(), self));
    }

    const std::vector<ConnectionRef>& activeConnections() const;
    // The caller, during an incoming call only: read it before a hop.
    static ConnectionRef currentConnection() { return kondu::Connection::current(); }

private:
    using TargetRef = std::shared_ptr<kondu::Target>;
    struct Greeter;

    template <class Remote>
    std::shared_ptr<Remote> proxyFor(const TargetRef& target) const {
        CHECK(&kondu::interfaceOf<Remote>() == &remoteObjectInterface());
        return kondu::makeProxy<Remote>(target);
    }
    static TargetRef remoteTarget(kondu::Connection& connection);
    void enumerateTargets(std::function<void(const TargetRef& target, bool& stop)> block);
    void enqueue(Task task);

    void onqueue_activate();
    void onqueue_invalidate();
    void onqueue_accept(const ConnectionRef& connection);
    void onqueue_connectionInvalidated(const ConnectionRef& connection);

    mutable std::mutex mutex_;
    std::shared_ptr<Queue> queue_ = SFMainQueue();
    bool activated_ = false;

    // On the service's queue.
    std::shared_ptr<kondu::Listener> listener_;
    std::vector<ConnectionRef> activeConnections_;
    bool invalidated_ = false;
};
