/*
 * Numbers targets by identity and counts sendings: add raises the count, and release takes both
 * map entries away when it reaches zero.
 */
#include "platform/kondu/ExportTable.h"

namespace kondu {

std::uint64_t ExportTable::add(const std::shared_ptr<Target>& target) {
    std::lock_guard lock(mutex_);
    // A closed table still hands out a fresh number, which find will not know.
    if (closed_) return ++lastNumber_;
    std::uint64_t& number = numbers_[target->identity()];
    if (number == 0) {
        number = ++lastNumber_;
        exports_[number].target = target;
    }
    ++exports_[number].sent;
    return number;
}

std::shared_ptr<Target> ExportTable::find(std::uint64_t number) const {
    std::lock_guard lock(mutex_);
    const auto found = exports_.find(number);
    return found == exports_.end() ? nullptr : found->second.target;
}

std::shared_ptr<Target> ExportTable::release(std::uint64_t number, std::uint64_t count) {
    std::lock_guard lock(mutex_);
    const auto found = exports_.find(number);
    // Refusing a count above `sent` keeps the unsigned subtraction below from wrapping.
    if (found == exports_.end() || count > found->second.sent) return nullptr;
    auto target = found->second.target;
    if ((found->second.sent -= count) == 0) {
        numbers_.erase(target->identity());
        exports_.erase(found);
    }
    return target;
}

void ExportTable::close() {
    std::unique_lock lock(mutex_);
    closed_ = true;
    numbers_.clear();
    const auto exports = std::exchange(exports_, {});
    // Locals die in reverse order, so without this `exports` would go while the mutex is still
    // held.
    lock.unlock();
}

}  // namespace kondu
