#include "Daemon/status/Preferences.h"
#include "Daemon/status/StatusState.h"
#include "platform/log/Log.h"
#include "platform/settings/Defaults.h"
#include "platform/settings/DeviceClasses.h"
#include "platform/settings/DeviceFacts.h"

namespace {

struct Switch {
    std::string_view key;
    bool fallback;

    bool isOn() const { return booleanValueForPreference(key, fallback); }
};

// clang-format off
constexpr Switch switches[] = {
    {"AlwaysAutoAccept", false},
    {"AlwaysSendPayload", false},
    {"BroadcastPicture", false},
    {"BypassLTKeyAbort", false},
    {"CoalesceMe", false},
    {"DisableAutoAccept", false},
    {"DisableCompression", false},
    {"DisableFlicketAdvertising", false},
    {"DisableKinvale", false},
    {"DisablePipelining", false},
    {"EnableABImages", true},
    {"EnableBugs", false},
    {"EnableBlockZip", true},
    {"EnableDebugMode", false},
    {"EnableDemoMode", false},
    {"EnableHotspotFallback", false},
    {"EnableWeblink", false},
    {"EnableXML", false},
    {"EnableZip", false},
    {"ForceZPLK", false},
    {"FullyEnableNewHashing", true},
    {"PreferABImages", true},
    {"R509PairingEnabled", true},
    {"RegisterAllInterfaces", false},
    {"ShowMeInTunnelhop", false},
    {"ShowThisComputer", false},
    {"TestDiskFull", false},
};
// clang-format on

// A key that is not in the table does not compile.
struct KnownSwitch {
    consteval KnownSwitch(const char* key) {
        while (switches[index].key != key) ++index;
    }
    std::size_t index = 0;
};

bool isOn(KnownSwitch known) { return switches[known.index].isOn(); }

struct BrowseAllInterfaces {
    const bool isOn = booleanValueForPreference("BrowseAllInterfaces", ::isOn("EnableDemoMode"));
};

}  // namespace

bool SDStatusMonitor::alwaysAutoAccept() const { return isOn("AlwaysAutoAccept"); }
bool SDStatusMonitor::alwaysSendPayload() const { return isOn("AlwaysSendPayload"); }
bool SDStatusMonitor::broadcastPicture() const { return isOn("BroadcastPicture"); }
bool SDStatusMonitor::coalesceMe() const { return isOn("CoalesceMe"); }
bool SDStatusMonitor::disableAutoAccept() const { return isOn("DisableAutoAccept"); }
bool SDStatusMonitor::disableCompression() const { return isOn("DisableCompression"); }
bool SDStatusMonitor::disablePipelining() const { return isOn("DisablePipelining"); }
bool SDStatusMonitor::enableABImages() const { return isOn("EnableABImages"); }
bool SDStatusMonitor::enableBugs() const { return isOn("EnableBugs"); }
bool SDStatusMonitor::enableBlockZip() const { return isOn("EnableBlockZip"); }
bool SDStatusMonitor::enableDebugMode() const { return isOn("EnableDebugMode"); }
bool SDStatusMonitor::enableDemoMode() const { return isOn("EnableDemoMode"); }
bool SDStatusMonitor::enableFlicketAdvertising() const { return !isOn("DisableFlicketAdvertising"); }
bool SDStatusMonitor::enableHotspotFallback() const { return isOn("EnableHotspotFallback"); }
bool SDStatusMonitor::enableKinvale() const { return !isOn("DisableKinvale") && deviceSupportsKinvale(); }
bool SDStatusMonitor::enableNewHashing() const { return isOn("FullyEnableNewHashing"); }
bool SDStatusMonitor::enableWeblink() const { return isOn("EnableWeblink"); }
bool SDStatusMonitor::enableXML() const { return isOn("EnableXML"); }
bool SDStatusMonitor::enableZip() const { return isOn("EnableZip"); }
bool SDStatusMonitor::forceZPLK() const { return isOn("ForceZPLK"); }
bool SDStatusMonitor::preferABImages() const { return isOn("PreferABImages"); }
bool SDStatusMonitor::r509PairingEnabled() const { return isOn("R509PairingEnabled"); }
bool SDStatusMonitor::registerAllInterfaces() const { return isOn("RegisterAllInterfaces"); }
bool SDStatusMonitor::showMeInTunnelhop() const { return isOn("ShowMeInTunnelhop"); }
bool SDStatusMonitor::showThisComputer() const { return isOn("ShowThisComputer"); }
bool SDStatusMonitor::testDiskFull() const { return isOn("TestDiskFull"); }

bool SDStatusMonitor::browseAllInterfaces() const { return state_->program.shared<BrowseAllInterfaces>()->isOn; }

bool SDStatusMonitor::bypassLTKeyAbort() const {
    return state_->facts.get(facts::internalBuild) && isOn("BypassLTKeyAbort");
}

bool SDStatusMonitor::isUsherCompleted() const {
    return Defaults(firstRunSetupDomain).boolean("SetupDone").value_or(false);
}

std::int64_t SDStatusMonitor::minPersonImageSize() const { return longValueForPreference("MinPersonImageSize", 32); }
std::int64_t SDStatusMonitor::sidebarMaxCount() const { return longValueForPreference("SidebarMaxCount", 7); }
std::int64_t SDStatusMonitor::workgroupThreshold() const { return longValueForPreference("WorkgroupThreshold", 6); }

std::string SDStatusMonitor::State::switchesDescription() const {
    std::string text;
    for (const Switch& each : switches) text += formatText("%s: %s\n", each.key, each.isOn() ? "yes" : "no");
    return text;
}
