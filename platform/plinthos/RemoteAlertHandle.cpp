/*
 * Raises one card over a connection of its own and passes what the home process reports on to the
 * observers. Activation exports the handle on that connection, and the reply to raiseRemoteAlert
 * marks the end of the card, not its appearance. Reports run on the handle's private queue while
 * callers may come from any other, so mutex_ guards the observers, the context and the connection.
 * takenBack_ is atomic because it is also read outside the lock.
 */
#include "platform/plinthos/RemoteAlertHandle.h"

#include "platform/plinthos/HomeProcess.h"
#include "platform/plinthos/HomeProtocol.h"
#include "platform/queues/Program.h"

namespace plinthos {
namespace {

// While it is active, its connection keeps it alive.
class AlertHandle final : public PLSRemoteAlertHandle,
                          public RemoteAlertObserver,
                          public std::enable_shared_from_this<AlertHandle> {
    using Observer = PLSRemoteAlertHandleObserver;

public:
    AlertHandle(PLSRemoteAlertDefinition definition, PLSRemoteAlertConfigurationContext context)
        : definition_(std::move(definition)), context_(std::move(context)) {}

    void addObserver(std::weak_ptr<Observer> observer) override {
        // The raw address serves only as an identity to compare on removal, and is not
        // dereferenced. An entry can thus be removed even when its weak pointer has already
        // expired.
        const Observer* address = observer.lock().get();
        const std::lock_guard lock(mutex_);
        observers_.emplace_back(address, std::move(observer));
    }

    void removeObserver(const Observer& observer) override {
        const std::lock_guard lock(mutex_);
        std::erase_if(observers_, [&](const auto& each) { return each.first == &observer; });
    }

    void activateWithContext() override {
        const std::lock_guard lock(mutex_);
        // A handle that was invalidated first never raises its card. A second call must stop here
        // too, since the context has been moved out by the first.
        if (takenBack_ || connection_) return;
        connection_ = connectOnce(AlertRequests::service, queue_);
        // Exported before the request goes out, so that the report of the activation finds its
        // receiver.
        connection_->exportObject<RemoteAlertObserver>(shared_from_this());
        connection_->remote<AlertRequests>()->raiseRemoteAlert(
            definition_, std::move(context_), [self = shared_from_this()](const Error& error) { self->ended(error); });
    }

    void invalidate() override {
        const std::lock_guard lock(mutex_);
        // Set before the connection is cut, so that an end caused by the cut neither restarts
        // anything nor reaches the observers.
        takenBack_ = true;
        if (connection_) connection_->invalidate();
    }

private:
    void activated() override {
        wasShown_ = true;
        tell(&Observer::remoteAlertHandleDidActivate);
    }

    void deactivated() override { tell(&Observer::remoteAlertHandleDidDeactivate); }

    void ended(const Error& error) {
        // Only a card that was up, was not taken back and lost its connection leads to a restart;
        // a refusal in the Plinthos domain does not. The check needs the raw error, before
        // explainLoss.
        if (wasShown_ && !takenBack_ && error.domain == kondu::errorDomain) restartToTidyUp(queue_);
        tell(&Observer::remoteAlertHandleDidInvalidateWithError, explainLoss(error));
        // Comes after the observers are told, because it sets takenBack_, which would silence that
        // last report.
        invalidate();
    }

    void tell(auto callback, const auto&... more) {
        std::unique_lock lock(mutex_);
        // Works on a copy with the lock released, so an observer may add, remove or invalidate
        // from inside its callback without a deadlock. takenBack_ is read again for each one: if
        // the first of three invalidates the handle, the other two hear nothing.
        const auto observers = observers_;
        lock.unlock();
        for (const auto& [address, weak] : observers)
            if (const auto observer = weak.lock(); observer && !takenBack_)
                std::invoke(callback, *observer, shared_from_this(), more...);
    }

    const std::shared_ptr<Queue> queue_ = Program::current().makeQueue("remote-alert");
    const PLSRemoteAlertDefinition definition_;
    bool wasShown_ = false;  // on the queue

    std::mutex mutex_;
    PLSRemoteAlertConfigurationContext context_;
    std::vector<std::pair<const Observer*, std::weak_ptr<Observer>>> observers_;
    std::shared_ptr<kondu::Connection> connection_;
    std::atomic<bool> takenBack_ = false;
};

}  // namespace
}  // namespace plinthos

std::shared_ptr<PLSRemoteAlertHandle> PLSRemoteAlertHandle::newHandleWithDefinition(
    PLSRemoteAlertDefinition definition, PLSRemoteAlertConfigurationContext context) {
    if (!plinthos::checkHomeScreen()) return nullptr;
    return std::make_shared<plinthos::AlertHandle>(std::move(definition), std::move(context));
}
