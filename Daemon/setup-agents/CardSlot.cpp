#include "Daemon/setup-agents/CardSlot.h"

#include "platform/plinthos/RemoteAlertHandle.h"
#include "platform/queues/Lifetime.h"
#include "vuvidir/Errors.h"

namespace {
constexpr const char* cardService = "com.velmar.Cardstage";
}  // namespace

// Brings what the handles report to the slot's queue. A handle may hold it for a moment beyond the slot's end.
class CardSlot::Observer final : public PLSRemoteAlertHandleObserver, public std::enable_shared_from_this<Observer> {
    using Handle = std::shared_ptr<PLSRemoteAlertHandle>;

public:
    explicit Observer(CardSlot& slot) : slot(&slot), queue_(slot.queue_) {}

    CardSlot* slot;  // on the queue

private:
    void remoteAlertHandleDidActivate(const Handle& handle) override {
        report(handle, "DidActivate", &CardSlot::activated);
    }
    void remoteAlertHandleDidDeactivate(const Handle& handle) override {
        report(handle, "DidDeactivate", &CardSlot::deactivated);
    }

    void remoteAlertHandleDidInvalidateWithError(const Handle& handle, const Error& error) override {
        withSlot([handle, error](CardSlot& slot) {
            if (handle != slot.handle_)
                return slot.log_.info("Unknown %{public}s DidInvalidate: %{public}@", slot.names_.stale, error);
            slot.log_.info("%{public}s DidInvalidate: %{public}@", slot.names_.card, error);
            slot.handle_.reset();
            if (const auto ended = slot.ended) ended(error);
        });
    }

    void report(const Handle& handle, const char* event, Task CardSlot::*handler) {
        withSlot([=](CardSlot& slot) {
            if (handle != slot.handle_)
                return slot.log_.warning("### Unknown %{public}s %{public}s", slot.names_.stale, event);
            slot.log_.info("%{public}s %{public}s", slot.names_.card, event);
            if (const Task task = slot.*handler) task();
        });
    }

    void withSlot(std::function<void(CardSlot&)> action) {
        queue_->async(weakly(this, [action = std::move(action)](Observer& self) {
            if (self.slot) action(*self.slot);
        }));
    }

    const std::shared_ptr<Queue> queue_;
};

CardSlot::CardSlot(std::shared_ptr<Queue> queue, Log log, LogNames names)
    : queue_(std::move(queue)), log_(log), names_(names), observer_(std::make_shared<Observer>(*this)) {}

CardSlot::~CardSlot() { observer_->slot = nullptr; }

Result<void> CardSlot::start(std::string mainController, PLSRemoteAlertConfigurationContext context) {
    queue_->assertCurrent();
    invalidate();
    handle_ =
        PLSRemoteAlertHandle::newHandleWithDefinition({cardService, std::move(mainController)}, std::move(context));
    if (!handle_) return statusError(kSFStatusUnknown, "Create remote alert handle failed");
    handle_->addObserver(observer_);
    handle_->activateWithContext();
    return {};
}

void CardSlot::invalidate() {
    const auto handle = handle_;
    release();
    if (handle) handle->invalidate();
}

void CardSlot::release() {
    if (const auto handle = std::exchange(handle_, nullptr)) handle->removeObserver(*observer_);
}
