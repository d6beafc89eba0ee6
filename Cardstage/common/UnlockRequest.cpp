#include "Cardstage/common/UnlockRequest.h"

#include "platform/plinthos/BackgroundTask.h"
#include "platform/plinthos/PlinthosServices.h"
#include "platform/settings/ScreenFacts.h"

bool isLockedWithPasscode() {
    const auto [locked, passcodeSet] = PLSGetScreenLockStatus();
    return locked && passcodeSet;
}

Subscription observeUnlock(Task unlocked) {
    return Facts().observe(facts::uiLocked, SFMainQueue(), [unlocked = std::move(unlocked)] {
        if (!Facts().get(facts::uiLocked)) unlocked();
    });
}

void unlockAndRetrigger(const std::shared_ptr<CSGBaseMainController>& card, const char* button,
                        std::function<void(SFClient&, kondu::Reply<Error>)> retrigger, Task failed) {
    const Log log = card->flow.log;
    log.info("%{public}s button requesting unlock", button);
    const auto task = std::make_shared<Subscription>(
        beginBackgroundTask("Unlock", [log] { log.info("Unlock background task expired"); }));
    // The card may be gone by the time that the user has answered.
    PLSRequestPasscodeUnlockUI([=, weak = std::weak_ptr(card)](bool unlocked) {
        if (!unlocked && isLockedWithPasscode()) {
            log.info("%{public}s button unlock canceled", button);
            if (const auto main = weak.lock()) main->dismiss(CSGDismissReasonUnlockRequired);
            return task->cancel();
        }
        log.info("%{public}s button asking daemon to restart us after unlock", button);
        const auto client = std::make_shared<SFClient>();
        retrigger(*client, [=](const Error& error) {
            log.info("Retrigger completed: %{public}@", error);
            if (error && failed) failed();
            SFMainQueue()->async([client, task] { task->cancel(); });
        });
    });
}
