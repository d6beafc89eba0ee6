#include "Daemon/core/SDKonduDaemon.h"

#include "Daemon/core/ConnectionIdentity.h"
#include "platform/kondu/Listener.h"
#include "vuvidir/Logs.h"
#include "vuvidir/SDKonduDaemonProtocol.h"

// Answers the first call of every client.
struct SDKonduDaemon::Greeter final : SDKonduDaemonProtocol {
    explicit Greeter(SDKonduDaemon& daemon) : daemon(daemon) {}

    void establishConnectionWithCompletionHandler(kondu::Reply<Error> completion) override {
        const ConnectionRef connection = currentConnection();
        completion({});
        daemon_log.info("New connection established to %{public}@", clientName(connection->peer()));
        daemon.connectionEstablished(connection);
    }

    SDKonduDaemon& daemon;
};

std::shared_ptr<Queue> SDKonduDaemon::dispatchQueue() const {
    const std::lock_guard lock(mutex_);
    return queue_;
}

void SDKonduDaemon::setDispatchQueue(std::shared_ptr<Queue> queue) {
    const std::lock_guard lock(mutex_);
    if (activated_) fatal("Attempt to set dispatch queue after activate has been called");
    queue_ = std::move(queue);
}

void SDKonduDaemon::activateService() {
    if (const std::lock_guard lock(mutex_); !std::exchange(activated_, true))
        return queue_->async([self = shared_from_this()] { self->onqueue_activate(); });
    daemon_log.error("Activate already called");
}

void SDKonduDaemon::invalidateService() {
    dispatchQueue()->async([self = shared_from_this()] { self->onqueue_invalidate(); });
}

const std::vector<SDKonduDaemon::ConnectionRef>& SDKonduDaemon::activeConnections() const {
    dispatchQueue()->assertCurrent();
    return activeConnections_;
}

SDKonduDaemon::TargetRef SDKonduDaemon::remoteTarget(kondu::Connection& connection) {
    return connection.remoteTarget([name = clientName(connection.peer())](const Error& error) {
        daemon_log.error("Failed to get remote object proxy for %{public}@ (%@)", name, error);
    });
}

void SDKonduDaemon::enumerateTargets(std::function<void(const TargetRef&, bool&)> block) {
    enqueue([this, block = std::move(block)] {
        bool stop = false;
        for (const auto& connection : activeConnections_)
            if (!stop) block(remoteTarget(*connection), stop);
    });
}

void SDKonduDaemon::enqueue(Task task) {
    const std::lock_guard lock(mutex_);
    if (!activated_) fatal("Attempt to enqueue Kondu block before activate has been called");
    queue_->async([self = shared_from_this(), task = std::move(task)] { task(); });
}

void SDKonduDaemon::onqueue_activate() {
    if (invalidated_) return;
    daemon_log.notice("Activating %{public}@", konduServiceName());
    listener_ = kondu::Listener::named(konduServiceName(), dispatchQueue());
    listener_->accepted =
        weakly(this, [](SDKonduDaemon& self, const ConnectionRef& connection) { self.onqueue_accept(connection); });
    listener_->resume();
}

void SDKonduDaemon::onqueue_invalidate() {
    if (std::exchange(invalidated_, true)) return;
    if (const auto listener = std::exchange(listener_, nullptr)) listener->invalidate();
    for (const auto& connection : activeConnections_) connection->invalidate();
}

void SDKonduDaemon::onqueue_accept(const ConnectionRef& connection) {
    const bool accepted = !invalidated_ && shouldAcceptNewConnection(connection);
    daemon_log.info("New connection from %{public}@ accepted %{public}s", clientName(connection->peer()),
                    accepted ? "yes" : "no");
    if (!accepted) return connection->invalidate();

    // The connection lets go of these when it ends, and so of this object.
    const auto self = shared_from_this();
    connection->exportTarget(exportedInterface());
    connection->incoming = [self](TargetRef object, kondu::Call call) {
        if (kondu::interfaceOf<SDKonduDaemonProtocol>().find(call.method))
            object = kondu::targetOf<SDKonduDaemonProtocol>(std::make_shared<Greeter>(*self));
        object->receive(std::move(call));
    };
    connection->invalidated = [self, connection] { self->onqueue_connectionInvalidated(connection); };
    activeConnections_.push_back(connection);
    connection->resume();
}

void SDKonduDaemon::onqueue_connectionInvalidated(const ConnectionRef& connection) {
    daemon_log.info("Connection %{public}@ invalidated", clientName(connection->peer()));
    std::erase(activeConnections_, connection);
    connectionInvalidated(connection);
}
