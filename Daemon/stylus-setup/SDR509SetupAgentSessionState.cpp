#include "Daemon/stylus-setup/SDR509SetupAgentSessionState.h"

#include "Daemon/status/Preferences.h"
#include "platform/settings/Defaults.h"
#include "vuvidir/Logs.h"
#include "vuvidir/SFUtilities.h"

Value r509Default::get(std::string_view key) { return Defaults(daemonDefaultsDomain).value(key); }

void r509Default::set(std::string_view key, Value value) {
    if (const Error error = Defaults(daemonDefaultsDomain).set(key, std::move(value)).error())
        r509_log.error("Cannot store %{public}s: %{public}@", key, error);
}

SDR509SetupAgentSessionState::~SDR509SetupAgentSessionState() { stopSessionTimeout(); }

void SDR509SetupAgentSessionState::logOnce(std::string_view line, int place, const char* file) {
    if (om.firstTime(place, file)) r509_log.notice("%{public}s", line);
}

void SDR509SetupAgentSessionState::setSendsUIUpdates(bool sends) {
    if (std::exchange(sendsUIUpdates, sends) != sends) r509_log.notice("sendsUIUpdates = %{public}s", r509Text(sends));
}

void SDR509SetupAgentSessionState::setDidComplete() {
    if (!std::exchange(didComplete, true)) r509_log.notice("didComplete = true");
}

void SDR509SetupAgentSessionState::stopSessionTimeout() {
    if (!sessionTimeout) return;
    r509_log.notice("- stopSessionTimeout");
    sessionTimeout.reset();
}

void SDR509SetupAgentSessionState::stopBatteryScanner() {
    if (!btBatteryScanner) return;
    r509_log.notice("stopBatteryScanner");
    std::exchange(btBatteryScanner, nullptr)->invalidate();
}

bool SDR509SetupAgentSessionState::isStored(const bluetooth::Peripheral& peer) const {
    return storePeripheral && storePeripheral->identifier == peer.identifier;
}

std::optional<std::string> SDR509SetupAgentSessionState::formattedR509BTAddress() const {
    if (!r509BTAddr) return std::nullopt;
    return "Random " + colonSeparatedHexPairs(SFHexStringForData(*r509BTAddr)).value_or("");
}
