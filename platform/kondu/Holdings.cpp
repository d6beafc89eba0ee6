/*
 * Keeps a count per process and kind name, raised by take and lowered when the returned
 * Subscription ends; a count of zero leaves the map.
 */
#include "platform/kondu/Holdings.h"

namespace kondu {

std::optional<Subscription> Holdings::take(int process, const Kind& kind, std::size_t amount) {
    if (amount == 0) return Subscription();
    const std::pair key(process, kind.name);
    const std::lock_guard lock(mutex_);
    const std::size_t held = amounts_.contains(key) ? amounts_.at(key) : 0;
    // Subtracting avoids an overflowing sum: with 250 of 256 held, 6 more fit and 7 do not.
    if (amount > kind.perProcessMax - held) return {};
    amounts_[key] = held + amount;
    return Subscription([self = shared_from_this(), key, amount] {
        const std::lock_guard lockAgain(self->mutex_);
        if ((self->amounts_.at(key) -= amount) == 0) self->amounts_.erase(key);
    });
}

}  // namespace kondu
