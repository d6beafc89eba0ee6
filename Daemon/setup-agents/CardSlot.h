#pragma once

#include "platform/log/Log.h"
#include "platform/plinthos/RemoteAlert.h"
#include "platform/queues/Queue.h"
#include "platform/values/Result.h"

class PLSRemoteAlertHandle;

// An agent's one card in Cardstage. Only the card that is in the slot is heard: what an earlier one still reports is
// logged and no more. Lives on its queue; the handlers never run inside a call. Its end leaves the card up.
class CardSlot {
public:
    // "<card> DidActivate" in the log, and "Unknown <stale> DidActivate" for one that has left the slot.
    struct LogNames {
        std::string_view card, stale;
    };

    CardSlot(std::shared_ptr<Queue> queue, Log log, LogNames names);
    CardSlot(const CardSlot&) = delete;
    ~CardSlot();

    Task activated, deactivated;              // a deactivated card still fills the slot
    std::function<void(const Error&)> ended;  // it has gone by itself, and the slot is empty

    // In place of the card that is up, which is taken down also when this fails: kSFStatusUnknown without a home
    // screen.
    Result<void> start(std::string mainController, PLSRemoteAlertConfigurationContext context);
    bool showing() const { return handle_ != nullptr; }

    // These empty the slot, without a call of `ended`.
    void invalidate();  // takes the card down
    void release();     // leaves it up

private:
    class Observer;

    const std::shared_ptr<Queue> queue_;
    const Log log_;
    const LogNames names_;
    const std::shared_ptr<Observer> observer_;
    std::shared_ptr<PLSRemoteAlertHandle> handle_;
};
