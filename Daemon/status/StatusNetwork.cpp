#include <sys/utsname.h>

#include "Daemon/status/StatusState.h"
#include "platform/settings/DeviceFacts.h"

void SDStatusMonitor::State::watchNames() {
    watch(facts::deviceName, [this] {
        center->post(kStatusComputerNameChanged);
        if (!textFact(facts::multicastName)) center->post(kStatusMulticastDNSChanged);
    });
    announceChanges(facts::multicastName, kStatusMulticastDNSChanged);
}

std::optional<std::string> SDStatusMonitor::computerName() const {
    if (auto name = state_->textFact(facts::deviceName)) return name;
    utsname system{};
    if (uname(&system) != 0 || system.nodename[0] == '\0') return {};
    return system.nodename;
}

std::string SDStatusMonitor::someComputerName() const { return computerName().value_or(modelName()); }

std::optional<std::string> SDStatusMonitor::hallonetName() const {
    auto name = state_->textFact(facts::multicastName);
    return name ? name : computerName();
}

std::optional<std::string> SDStatusMonitor::netbiosName() const { return state_->textFact(facts::netbiosName); }
