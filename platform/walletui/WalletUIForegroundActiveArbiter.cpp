/*
 * Keeps the state in the program's shared arbiter and passes changes on to observers; the service
 * at the end answers from whichever arbiter it was given.
 */
#include "platform/walletui/WalletUIForegroundActiveArbiter.h"

#include <algorithm>
#include <utility>

#include "platform/queues/Program.h"

std::shared_ptr<WalletUIForegroundActiveArbiter> WalletUIForegroundActiveArbiter::sharedInstance() {
    return Program::current().shared<WalletUIForegroundActiveArbiter>();
}

WalletForegroundActiveState WalletUIForegroundActiveArbiter::registerObserver(
    WalletForegroundActiveArbiterObserver& observer) {
    // The pointer is not owned, so an observer must unregister before it dies.
    observers_.push_back(&observer);
    return state_;
}

void WalletUIForegroundActiveArbiter::unregisterObserver(WalletForegroundActiveArbiterObserver& observer) {
    std::erase(observers_, &observer);
}

void WalletUIForegroundActiveArbiter::change(WalletForegroundActiveState state) {
    Program::current().mainQueue->assertCurrent();
    if (std::exchange(state_, state) == state) return;
    // Goes over a copy, as an observer may register or unregister others during the call; the
    // check skips those removed meanwhile.
    for (auto* observer : std::vector(observers_))
        if (std::ranges::count(observers_, observer))
            observer->foregroundActiveArbiterDidUpdateForegroundActiveState(state_);
}

void WalletKonduService::setForegroundActiveArbiter(std::shared_ptr<WalletUIForegroundActiveArbiter> arbiter) {
    Program::current().shared<WalletKonduService>()->arbiter_ = std::move(arbiter);
}

bool WalletKonduService::isInForeground() {
    const auto arbiter = Program::current().shared<WalletKonduService>()->arbiter_;
    // Without an arbiter the program counts as in front.
    return !arbiter || arbiter->state().foreground;
}
