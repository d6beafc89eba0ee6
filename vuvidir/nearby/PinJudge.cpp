/*
 * Shows a PIN as long as there is a policy and somebody asks, and makes wrong tries wait longer
 * and longer. An empty pin_ means that none is shown, and hiding clears it, so the next showing
 * fetches or draws a new one.
 */
#include "vuvidir/nearby/PinJudge.h"

#include <algorithm>

namespace nearby {

void PinJudge::setPolicy(std::optional<SFPINPolicy> policy) {
    if (policy == policy_) return;
    policy_ = std::move(policy);
    hide();
    showIfAsked();
}

Subscription PinJudge::ask() {
    ++askers_;
    showIfAsked();
    // The last asker to leave hides the PIN. Otherwise a PIN is shown only if countRight has
    // cleared the old one.
    return Subscription(lifetime_.guard([this] { --askers_ == 0 ? hide() : showIfAsked(); }));
}

void PinJudge::showIfAsked() {
    constexpr int digitsMin = 4, digitsMax = 32;
    if (!policy_ || askers_ == 0 || !pin_.empty()) return;
    pin_ = policy_->pin;
    // A policy without a PIN of its own gets random digits: a wish for 2 gives 4, and one for 100
    // gives 32.
    if (pin_.empty())
        for (int left = std::clamp(policy_->digits, digitsMin, digitsMax); left > 0; --left)
            pin_ += static_cast<char>('0' + device_.random.below(10));
    display_.show(pin_);
}

void PinJudge::hide() {
    if (!std::exchange(pin_, {}).empty()) display_.hide();
}

int PinJudge::secondsToWait() const {
    const Instant now = device_.engine.now();
    if (tries_->wrong < freeTries || tries_->waitEnd <= now) return 0;
    return std::chrono::ceil<std::chrono::seconds>(tries_->waitEnd - now).count();
}

// The third wrong try brings a wait of 10 seconds, the fourth 20, the fifth 40, until the twelfth
// reaches the limit of an hour.
void PinJudge::countWrong() {
    if (++tries_->wrong < freeTries) return;
    tries_->wait = tries_->wrong == freeTries ? firstWait : std::min(2 * tries_->wait, longestWait);
    tries_->waitEnd = device_.engine.now() + tries_->wait;
}

// Those who are still asking get a new PIN when this asker lets go.
void PinJudge::countRight() {
    tries_->wrong = 0;
    hide();
}

}  // namespace nearby
