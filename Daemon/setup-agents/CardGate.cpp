#include "Daemon/setup-agents/CardGate.h"

#include "Daemon/core/ClientAssertions.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/plinthos/PlinthosServices.h"
#include "vuvidir/Errors.h"

namespace {
constexpr Duration attentionSpan = 30s;
}  // namespace

Error cardRefusal(std::uint32_t mask, bool ownCardIsUp) {
    if (gSDProxCardsSuppressed()) return statusError(kSFStatusUnsupported);
    if (ownCardIsUp) return statusError(kSFStatusInUse);
    if (SDStatusMonitor::sharedMonitor()->systemUIFlags() & mask) return statusError(kSFStatusWrongState);
    return {};
}

bool lockScreenIsUnattended() {
    if (!PLSGetScreenLockStatus().locked) return false;
    const std::optional<Instant> lastInput = BLXHIDServicesLastUserEventTime();
    return !lastInput || Program::current().engine.now() - *lastInput > attentionSpan;
}
