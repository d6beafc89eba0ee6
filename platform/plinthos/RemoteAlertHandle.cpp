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
public:
    AlertHandle(PLSRemoteAlertDefinition definition, PLSRemoteAlertConfigurationContext context)
        : definition_(std::move(definition)), context_(std::move(context)) {}

    void addObserver(std::weak_ptr<PLSRemoteAlertHandleObserver> observer) override {
        const std::lock_guard lock(mutex_);
        observers_.push_back(std::move(observer));
    }

    void removeObserver(const PLSRemoteAlertHandleObserver& observer) override {
        const auto kept = presentObservers();
        const std::lock_guard lock(mutex_);
        std::erase_if(observers_, [&](const auto& each) { return each.lock().get() == &observer; });
    }

    void activate() override {
        const std::lock_guard lock(mutex_);
        if (over_ || connection_) return;
        connection_ = connectOnce(AlertRequests::service, queue_);
        connection_->exportObject<RemoteAlertObserver>(shared_from_this());
        connection_->remote<AlertRequests>()->raiseRemoteAlert(
            definition_, std::move(context_), [self = shared_from_this()](const Error& error) { self->ended(error); });
    }

    void invalidate() override { close(); }

private:
    using Observers = std::vector<std::shared_ptr<PLSRemoteAlertHandleObserver>>;

    void activated() override {
        wasShown_ = true;
        for (const auto& observer : presentObservers()) observer->remoteAlertHandleDidActivate(shared_from_this());
    }

    void deactivated() override {
        for (const auto& observer : presentObservers()) observer->remoteAlertHandleDidDeactivate(shared_from_this());
    }

    void ended(const Error& error) {
        const Observers observers = presentObservers();
        if (!close()) return;
        if (wasShown_ && error.domain == kondu::errorDomain) restartToTidyUp(queue_);
        for (const auto& observer : observers)
            observer->remoteAlertHandleDidInvalidate(shared_from_this(), explainLoss(error));
    }

    Observers presentObservers() {
        const std::lock_guard lock(mutex_);
        Observers present;
        for (const auto& each : observers_)
            if (auto observer = over_ ? nullptr : each.lock()) present.push_back(std::move(observer));
        return present;
    }

    bool close() {  // answers whether it was still open
        const std::lock_guard lock(mutex_);
        if (connection_) connection_->invalidate();
        return !std::exchange(over_, true);
    }

    const std::shared_ptr<Queue> queue_ = Program::current().makeQueue("remote-alert");
    const PLSRemoteAlertDefinition definition_;
    bool wasShown_ = false;  // on the queue

    std::mutex mutex_;
    PLSRemoteAlertConfigurationContext context_;
    std::vector<std::weak_ptr<PLSRemoteAlertHandleObserver>> observers_;
    std::shared_ptr<kondu::Connection> connection_;
    bool over_ = false;
};

}  // namespace
}  // namespace plinthos

std::shared_ptr<PLSRemoteAlertHandle> PLSRemoteAlertHandle::newHandleWithDefinition(
    PLSRemoteAlertDefinition definition, PLSRemoteAlertConfigurationContext context) {
    if (!plinthos::checkHomeScreen()) return nullptr;
    return std::make_shared<plinthos::AlertHandle>(std::move(definition), std::move(context));
}
