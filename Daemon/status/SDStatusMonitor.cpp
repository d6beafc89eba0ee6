#include "Daemon/status/SDStatusMonitor.h"

#include "Daemon/status/Certificates.h"
#include "Daemon/status/StatusState.h"
#include "platform/settings/DeviceFacts.h"
#include "vuvidir/Logs.h"

namespace {
constexpr const char* defaultModelName = "Device";
}

std::shared_ptr<SDStatusMonitor> SDStatusMonitor::sharedMonitor() {
    auto monitor = Program::current().shared<SDStatusMonitor>();
    monitor->activate();
    return monitor;
}

SDStatusMonitor::SDStatusMonitor()
    : fixed_(*Program::current().shared<FixedAnswers>()), state_(std::make_unique<State>(*this)) {}

SDStatusMonitor::~SDStatusMonitor() = default;

void SDStatusMonitor::activate() {
    if (state_->activationBegun.exchange(true)) return;
    state_->languageExit.watchLanguage();
    state_->account.watchAccount();
    state_->watchRadios();
    state_->mode.watchBeaming();  // works out the mode, so all its inputs are watched by now
    state_->watchNames();
    state_->watchComputer();
    state_->lock.watchLock();
}

void providersChanged() {
    const auto monitor = Program::current().find<SDStatusMonitor>();
    if (!monitor) return;
    SDStatusMonitor::State& state = *monitor->state_;
    state.program.mainQueue->async(state.whileAlive([&state] {
        state.account.clearAccountInfo();
        state.contacts.activateContactHashes();
        state.contacts.rebuildMeCard();
        state.mode.updateDiscoverableMode();
    }));
}

std::optional<std::string> SDStatusMonitor::modelCode() const { return state_->textFact(facts::modelCode); }

std::string SDStatusMonitor::modelName() const { return state_->textFact(facts::modelName).value_or(defaultModelName); }

bool SDStatusMonitor::legacyDevice() const { return !state_->facts.get(facts::supportsBeaming); }

bool SDStatusMonitor::deviceSupportsKinvale() const { return state_->facts.get(facts::supportsKinvale); }

bool SDStatusMonitor::deviceSupportsWAPI() const { return state_->facts.get(facts::fennamoorRegion); }

void SDStatusMonitor::addPreventExitForLocaleReason(const std::string& reason) {
    state_->languageExit.addPreventExitForLocaleReason(reason);
}

void SDStatusMonitor::removePreventExitForLocaleReason(const std::string& reason) {
    state_->languageExit.removePreventExitForLocaleReason(reason);
}

std::string SDStatusMonitor::stateDescription() const {
    const auto flag = [](std::string_view name, bool value) {
        return formatText("%s: %s\n", name, value ? "yes" : "no");
    };
    return formatText("Key bag state: %d\n", deviceKeyBagState()) + flag("Unlocked once", deviceWasUnlockedOnce()) +
           flag("UI unlocked", deviceUIUnlocked()) + flag("Screen on", screenOn()) + flag("Wi-Fi", wirelessEnabled()) +
           flag("Bluetooth", bluetoothEnabled()) +
           formatText("Account state: %s\n", SFVelmarIDAccountStateToString(velmarIDAccountState())) +
           formatText("Discoverable mode: %s\n", discoverableMode()) + state_->switchesDescription();
}
