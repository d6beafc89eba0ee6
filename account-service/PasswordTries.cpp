#include "account-service/PasswordTries.h"

#include <algorithm>

namespace {
constexpr int triesWithoutPause = 3;
constexpr Duration firstPause = 5s, pauseMax = 15min;
}  // namespace

bool PasswordTries::mustWait(const std::string& account, Instant now) const {
    const auto wrong = wrong_.find(account);
    return wrong != wrong_.end() && now < wrong->second.last + wrong->second.pause;
}

void PasswordTries::count(const std::string& account, bool wasRight, Instant now) {
    if (wasRight) return void(wrong_.erase(account));
    Wrong& wrong = wrong_[account];
    wrong.last = now;
    if (++wrong.count >= triesWithoutPause) wrong.pause = std::clamp(2 * wrong.pause, firstPause, pauseMax);
}
