#pragma once

#include <optional>
#include <string>

#include "platform/queues/Time.h"

// How a pairing card has fared, for its one usage record. On the main queue.
class PairingResult {
public:
    static constexpr std::int32_t noOutcome = 1, homeButtonPressed = -6757, disappeared = -6726;

    void cardAppeared();
    void attemptStarted();
    void userLeft(std::int32_t code);
    bool settle(std::int32_t code);  // false: there is an outcome already, which stays

    std::int32_t pairErrorCode() const { return pairErrorCode_; }
    void reportOnce(const std::optional<std::string>& sessionUUID);

private:
    std::int32_t pairErrorCode_ = noOutcome;
    std::optional<Instant> viewAppearedTime_, userResponseTime_, pairStartTime_;
    bool reported_ = false;
};
