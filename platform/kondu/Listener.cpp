/*
 * Takes connections from the launcher's line and hands them to `accepted` on the listener's queue.
 * They gather in waiting_ under mutex_ until resume lets deliverWaiting empty the list; after
 * invalidate it ends them instead. `accepted` must be set before resume, since a connection
 * delivered without it is invalidated. Handlers run outside the lock, so they may call back into
 * the listener.
 */
#include "platform/kondu/Listener.h"

#include "platform/kondu/KonduLog.h"
#include "platform/kondu/LauncherLine.h"
#include "platform/log/Log.h"

namespace kondu {
namespace {

using Lock = std::unique_lock<std::mutex>;

}  // namespace

Listener::Listener(std::string service, std::shared_ptr<Queue> queue)
    : service_(std::move(service)), queue_(std::move(queue)) {}

Listener::~Listener() {
    // These were never handed to anyone, so nobody else would end them.
    for (const auto& connection : waiting_) connection->invalidate();
}

std::shared_ptr<Listener> Listener::named(std::string service, std::shared_ptr<Queue> queue) {
    CHECK(!service.empty());
    return std::shared_ptr<Listener>(new Listener(std::move(service), std::move(queue)));
}

std::shared_ptr<Listener> Listener::anonymous(std::shared_ptr<Queue> queue) {
    std::shared_ptr<Listener> listener(new Listener({}, queue));
    // Listening starts here and not in resume, because the endpoint comes from it; early clients
    // stay in waiting_.
    auto anonymous = LauncherLine::of(queue->program)->listen(listener->acceptor());
    listener->endpoint_ = anonymous.endpoint;
    listener->listening_ = std::move(anonymous.listening);
    return listener;
}

LauncherLine::Accept Listener::acceptor() {
    return weakly(this, [](Listener& self, std::unique_ptr<Stream> stream, Peer peer) {
        auto connection = Connection::accept(std::move(stream), std::move(peer), self.queue_);
        if (!connection) return;
        Lock lock(self.mutex_);
        self.waiting_.push_back(std::move(connection));
        lock.unlock();
        self.queue_->async(weakly(&self, [](Listener& self) { self.deliverWaiting(); }));
    });
}

void Listener::deliverWaiting() {
    Lock lock(mutex_);
    if (!resumed_ && !invalid_) return;
    const auto connections = std::exchange(waiting_, {});
    // Read once under the lock: an invalidate during the loop leaves it as it is for the rest of
    // this batch.
    const bool open = !invalid_;
    lock.unlock();
    for (const auto& connection : connections) {
        if (open && accepted)
            accepted(connection);
        else
            connection->invalidate();
    }
}

void Listener::resume() {
    Lock lock(mutex_);
    // resumed_ is set before listening begins, so clients accepted during the listen call are
    // delivered.
    if (invalid_ || std::exchange(resumed_, true)) return;
    lock.unlock();
    if (service_.empty()) return queue_->async(weakly(this, [](Listener& self) { self.deliverWaiting(); }));

    auto listening = LauncherLine::of(queue_->program)->listen(service_, acceptor());
    if (!listening) {
        kondu_log.error("Cannot serve %{public}s: %{public}@", service_, listening.error());
        return invalidate();
    }
    lock.lock();
    // invalidate may have run while the lock was open; then the new subscription is not kept and
    // ends with this call.
    if (!invalid_) listening_ = std::move(*listening);
    lock.unlock();
}

void Listener::invalidate() {
    Lock lock(mutex_);
    if (std::exchange(invalid_, true)) return;
    const Subscription listening = std::move(listening_);
    lock.unlock();
    queue_->async(weakly(this, [](Listener& self) {
        // invalid_ is set by now, so this ends what still waits before `invalidated` is told.
        self.deliverWaiting();
        const auto dropped = std::exchange(self.accepted, nullptr);
        if (const Task handler = std::exchange(self.invalidated, nullptr)) handler();
    }));
}

}  // namespace kondu
