#include "Daemon/flicket/archive/SpaceBudget.h"

#include "platform/queues/FreeSpace.h"

namespace {

// Others write to the volume too, so what it says does not hold for long.
constexpr std::int64_t bytesBetweenLooks = 1 << 20;

}  // namespace

Result<void> SpaceBudget::spend(const Path& folder, std::int64_t bytes) {
    if (bytes > knownRoom_) {
        const std::int64_t wanted = std::max(bytes, bytesBetweenLooks);
        knownRoom_ = std::min(spaceAboveReserve(folder).valueOr(wanted), wanted);
    }
    if (bytes > knownRoom_ || !takeFromAllowance(bytes)) return posixError(posix::noSpace);
    knownRoom_ -= bytes;
    return {};
}

bool SpaceBudget::takeFromAllowance(std::int64_t bytes) {
    std::lock_guard lock(mutex_);
    if (!allowance_) return true;
    exceededAllowance_ = !allowance_->take(claim_, bytes);
    return !exceededAllowance_;
}

void SpaceBudget::leaveAllowance() {
    std::lock_guard lock(mutex_);
    if (const auto allowance = std::exchange(allowance_, nullptr)) allowance->close(claim_);
}
