/*
 * Runs at most one repair session with a nearby paired device, and gives it up when management
 * withdraws its permission. start() replaces an earlier session and sends the new one's events to
 * progress(), which ends it through stop() on success or error. Either way session_ is null
 * afterwards, but only success calls succeeded_.
 */
#include "Daemon/setup-agents/setup/SilentRepair.h"

#include "Daemon/nearby/SDNearbyAgent.h"
#include "Daemon/setup-agents/setup/SetupCards.h"
#include "Daemon/setup-agents/setup/SetupLog.h"
#include "platform/queues/Program.h"
#include "platform/settings/ManagedFacts.h"
#include "platform/values/Archive.h"
#include "vuvidir/SetupNames.h"

void SilentRepair::start(const SFDevice& device) {
    // Checked before stop(), so a device with this flag leaves a repair that is under way alone.
    if (device.problemFlags & SFProblem8021x)
        return setupLog.warning("Ignoring proximity repair for WiFi 802.1x (needs user)");
    stop();
    const auto provider = Program::current().find<SFDeviceRepairProvider>();
    if (!provider) return setupLog.warning("Ignoring proximity repair: this device cannot repair others");
    session_ = provider->makeSession();
    session_->dispatchQueue = queue_;
    session_->peerDevice = device;
    session_->progressHandler = [this](std::uint32_t event, const Dictionary& info) { progress(event, info); };
    session_->triggerMs = timeSinceFound(device) / 1ms;
    session_->activate();
    prohibition_ = Facts().observe(facts::setupAllowed, queue_, [this] {
        if (!Facts().get(facts::setupAllowed)) stop();
    });
}

void SilentRepair::stop() {
    prohibition_.cancel();
    // Moved out first, so session_ is already null while invalidate() runs, and a nested stop()
    // finds nothing to end.
    if (const auto session = std::move(session_)) session->invalidate();
}

void SilentRepair::progress(std::uint32_t event, const Dictionary& info) {
    setupLog.info("Repair silent progress: %{public}s %@", SFDeviceSetupProgressEventToString(event), info);
    switch (event) {
        case SFSetupEventFinal: return setupLog.info("Repair Finalized");
        case SFSetupEventSetupFinished:
            // The peer is read from session_, so this has to come before stop().
            setupLog.info("Repair completed: %@", session_->peerDevice);
            succeeded_();
            return stop();
        case SFSetupEventError:
            // Identifier and peer are both taken from the session before stop() empties session_.
            if (std::string identifier = session_->qdnIdentifier(); !identifier.empty())
                SDNearbyAgent::sharedNearbyAgent()->qdnAddCachedQDNIdentifier(std::move(identifier),
                                                                              session_->peerDevice);
            setupLog.info("Repair silent done: %@", unarchive<Error>(info.at(kSFSetupErrorKey)));
            return stop();
    }
}

std::string SilentRepair::state() const {
    return session_ ? formatText("RepairSession: Yes, %@\n", session_->peerDevice.identifier) : "";
}
