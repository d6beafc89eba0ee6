#pragma once

#include "platform/queues/Device.h"
#include "platform/queues/Lifetime.h"
#include "vuvidir/nearby/SessionTypes.h"

namespace nearby {

// A service's PIN, and its count of wrong tries over all sessions and peers. Lives on the sessions' queue; no timer
// runs.
class PinJudge {
public:
    static constexpr int freeTries = 3;
    static constexpr Duration firstWait = 10s, longestWait = 1h;

    struct Display {
        std::function<void(const std::string& pin)> show;
        Task hide;
    };

    struct Tries {
        int wrong = 0;  // since the last success
        Duration wait{};
        Instant waitEnd;
    };

    PinJudge(Device& device, std::shared_ptr<Tries> tries, Display display)
        : device_(device), tries_(std::move(tries)), display_(std::move(display)) {}

    void setPolicy(std::optional<SFPINPolicy> policy);
    const std::optional<SFPINPolicy>& policy() const { return policy_; }  // none: no PIN proves anybody

    Subscription ask();  // the PIN is shown while somebody asks
    const std::string& pin() const { return pin_; }

    int secondsToWait() const;  // rounded up; 0: a try is judged
    void countWrong();
    void countRight();

private:
    void hide();
    void showIfAsked();

    Device& device_;
    const std::shared_ptr<Tries> tries_;
    const Display display_;
    std::optional<SFPINPolicy> policy_;
    std::string pin_;  // while it is shown
    int askers_ = 0;
    Lifetime lifetime_;
};

}  // namespace nearby
