/*
 * Takes and releases what the app holds while it is active, and runs the work that waited for
 * that. setForegroundActive drives it: going active takes the resources before the queued blocks
 * run, and going inactive gives them up. One assertion is fetched on a background queue and may
 * arrive after the state has changed, so flags decide whether it is kept. State is changed on the
 * main queue.
 */
#include "wallet/ticketra/TKQForegroundGate.h"

#include "platform/passes/WalletConstants.h"
#include "platform/plinthos/BackgroundTask.h"
#include "platform/queues/Program.h"
#include "platform/walletui/WalletLocationManager.h"
#include "platform/walletui/WalletSystem.h"

TKQForegroundGate::TKQForegroundGate(PLSHardwareButtonEventConsumer& consumer)
    : consumer_(consumer),
      mainQueue_(Program::current().mainQueue),
      backgroundQueue_(Program::current().makeQueue("com.velmar.tkq.background")) {}

void TKQForegroundGate::setForegroundActive(bool active) {
    mainQueue_->assertCurrent();
    foregroundActive_ = active;
    if (active) {
        createForegroundActiveResources();
        // The list is emptied before the first block runs. A block that asks for more work gets it
        // run at once, as the flag is already set, and so cannot disturb this loop.
        for (const Task& block : std::exchange(blocksQueuedForForegroundExecution_, {})) block();
    } else if (foregroundActiveResourcesCreated_) {
        destroyForegroundActiveResources();
    }

    // Begin and end stay paired because only a change gets past here; a second true in a row does
    // nothing.
    if (std::exchange(brightnessRampingAllowed_, active) == active) return;
    WalletBacklightController& backlight = WalletBacklightController::sharedInstance();
    active ? backlight.beginAllowingBacklightRamping(this) : backlight.endAllowingBacklightRamping(this);
}

void TKQForegroundGate::executeWhenApplicationForegroundActive(Task block) {
    mainQueue_->assertCurrent();
    if (block) foregroundActive_ ? block() : blocksQueuedForForegroundExecution_.push_back(std::move(block));
}

void TKQForegroundGate::createForegroundActiveResources() {
    // Repeated activation must not take a second set.
    if (std::exchange(foregroundActiveResourcesCreated_, true)) return;
    inUseAssertion_ = GeonixTakeInUseAssertion(WalletCoreBundleIdentifier, "Ticketra is Active");
    // The in-use assertion is already held at this point; only the side button part is left out.
    if (WalletSecureElement::isInFailForward() || !WalletHasFaceRecognition()) return;
    lockButtonObserver_ = PLSBeginConsumingPresses(PLSSideButtonKind, consumer_, 0);
    // If the app leaves and returns before the answer, the running fetch serves the new period and
    // no second one starts.
    if (!std::exchange(fetchingAsynchronousForegroundActiveResources_, true)) fetchSuppressionAssertion();
}

// Is never cancelled: the assertion belongs to whichever active period there is when it arrives.
void TKQForegroundGate::fetchSuppressionAssertion() {
    fetchTask_ = beginBackgroundTask("Asynchronous Foreground Active Resources",
                                     lifetime_.guard([this] { fetchTask_.cancel(); }));
    backgroundQueue_->async([arrived = lifetime_.guard([this](Subscription assertion) {
        suppressionAssertionArrived(std::move(assertion));
    })] { acquireWalletPreArmSuppressionAssertionForReason(WalletServiceBundleIdentifier, arrived); });
}

// Clears the flag first, so that the next active period may fetch again. An assertion that arrives
// while inactive is cancelled at once instead of being held with nobody to release it.
void TKQForegroundGate::suppressionAssertionArrived(Subscription assertion) {
    fetchingAsynchronousForegroundActiveResources_ = false;
    if (foregroundActiveResourcesCreated_) lockButtonAssertion_ = std::move(assertion);
    assertion.cancel();
    fetchTask_.cancel();
}

void TKQForegroundGate::destroyForegroundActiveResources() {
    foregroundActiveResourcesCreated_ = false;
    if (inUseAssertion_)
        mainQueue_->after(
            WalletLocationAssertionGracePeriod,
            [assertion = std::make_shared<Subscription>(std::move(inUseAssertion_))] { assertion->cancel(); });
    lockButtonObserver_.cancel();
    lockButtonAssertion_.cancel();
}
