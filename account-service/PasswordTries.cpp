#include "account-service/PasswordTries.h"

#include <algorithm>

namespace {
constexpr int triesWithoutPause = 3;
constexpr Duration firstPause = 5s, pauseMax = 15min, rememberedFor = 1h;
}  // namespace

bool PasswordTries::mustWait(const Guesser& guesser, Instant now) const {
    const auto wrong = wrong_.find(guesser);
    return wrong != wrong_.end() && now < wrong->second.last + wrong->second.pause;
}

void PasswordTries::count(const Guesser& guesser, bool wasRight, Instant now) {
    if (wasRight) return void(wrong_.erase(guesser));
    std::erase_if(wrong_, [now](const auto& entry) { return now >= entry.second.last + rememberedFor; });
    Wrong& wrong = wrong_[guesser];
    wrong.last = now;
    if (++wrong.count >= triesWithoutPause) wrong.pause = std::clamp(2 * wrong.pause, firstPause, pauseMax);
}
