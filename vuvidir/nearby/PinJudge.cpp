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
    return Subscription(lifetime_.guard([this] { --askers_ == 0 ? hide() : showIfAsked(); }));
}

void PinJudge::showIfAsked() {
    constexpr int digitsMin = 4, digitsMax = 32;
    if (!policy_ || askers_ == 0 || !pin_.empty()) return;
    pin_ = policy_->pin;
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
    return wrongTries_ < freeTries || waitEnd_ <= now ? 0
                                                      : std::chrono::ceil<std::chrono::seconds>(waitEnd_ - now).count();
}

void PinJudge::countWrong() {
    if (++wrongTries_ < freeTries) return;
    wait_ = wrongTries_ == freeTries ? firstWait : std::min(2 * wait_, longestWait);
    waitEnd_ = device_.engine.now() + wait_;
}

// Those who are still asking get a new PIN when this asker lets go.
void PinJudge::countRight() {
    wrongTries_ = 0;
    hide();
}

}  // namespace nearby
