#include "Daemon/status/SDStatusMonitor.h"

#include "Daemon/status/Certificates.h"
#include "Daemon/status/StatusState.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/LockFacts.h"
#include "platform/values/Text.h"
#include "vuvidir/Logs.h"

namespace {

constexpr const char* defaultModelName = "Device";

std::string listed(const std::set<std::string>& reasons) {
    return "(" + join({reasons.begin(), reasons.end()}, ", ") + ")";
}

}  // namespace

std::shared_ptr<SDStatusMonitor> SDStatusMonitor::sharedMonitor() {
    auto monitor = Program::current().shared<SDStatusMonitor>();
    monitor->activate();
    return monitor;
}

SDStatusMonitor::SDStatusMonitor()
    : fixed_(*Program::current().shared<FixedAnswers>()), state_(std::make_unique<State>(*this)) {}

SDStatusMonitor::~SDStatusMonitor() = default;

SDStatusMonitor::State::State(SDStatusMonitor& monitor)
    : monitor(monitor),
      keyBagState(facts.get(facts::lockState)),
      wasUnlockedOnce(facts.wasUnlockedSinceBoot()),
      systemUIFlags(flagsOfDisplayLayout()) {}

void SDStatusMonitor::activate() {
    if (state_->activationBegun.exchange(true)) return;
    state_->watch(facts::language, [this] { state_->languageChanged(); });
    state_->watchAccount();
    state_->watchRadios();
    state_->watchBeaming();  // works out the mode, so all its inputs are watched by now
    state_->watchNames();
    state_->watchComputer();
    state_->watchLock();
}

void providersChanged() {
    const auto monitor = Program::current().find<SDStatusMonitor>();
    if (!monitor) return;
    SDStatusMonitor::State& state = *monitor->state_;
    state.program.mainQueue->async(state.whileAlive([&state] {
        state.clearAccountInfo();
        state.activateContactHashes();
        state.rebuildMeCard();
        state.updateDiscoverableMode();
    }));
}

Task SDStatusMonitor::State::whileAlive(Task task) {
    return weakly(&monitor, [task = std::move(task)](SDStatusMonitor&) { task(); });
}

void SDStatusMonitor::State::keep(Subscription subscription) {
    const std::lock_guard lock(mutex);
    subscriptions.push_back(std::move(subscription));
}

void SDStatusMonitor::State::watch(const FactInfo& fact, Task changed) {
    keep(facts.observe(fact, program.mainQueue, whileAlive(std::move(changed))));
}

void SDStatusMonitor::State::announceChanges(const FactInfo& fact, std::string_view notification) {
    watch(fact, [this, notification] { center->post(notification); });
}

std::optional<std::string> SDStatusMonitor::State::textFact(const Fact<std::string>& fact) const {
    std::string text = facts.get(fact);
    return text.empty() ? std::nullopt : std::optional(std::move(text));
}

std::optional<std::string> SDStatusMonitor::modelCode() const { return state_->textFact(facts::modelCode); }

std::string SDStatusMonitor::modelName() const { return state_->textFact(facts::modelName).value_or(defaultModelName); }

bool SDStatusMonitor::legacyDevice() const { return !state_->facts.get(facts::supportsBeaming); }

bool SDStatusMonitor::deviceSupportsKinvale() const { return state_->facts.get(facts::supportsKinvale); }

bool SDStatusMonitor::deviceSupportsWAPI() const { return state_->facts.get(facts::fennamoorRegion); }

void SDStatusMonitor::State::languageChanged() {
    std::unique_lock lock(mutex);
    const auto reasons = preventExitReasons;
    exitPending = !reasons.empty();
    lock.unlock();

    if (!reasons.empty())
        return daemon_log.notice("Delaying exit for language change (reasons %{public}@)", listed(reasons));
    daemon_log.notice("Exiting for language change");
    program.exit(0);
}

void SDStatusMonitor::addPreventExitForLocaleReason(const std::string& reason) {
    std::unique_lock lock(state_->mutex);
    state_->preventExitReasons.insert(reason);
    const std::string reasons = listed(state_->preventExitReasons);
    lock.unlock();

    daemon_log.notice("Added reason to prevent locale change exit (reason %{public}@, reasons %{public}@)", reason,
                      reasons);
}

void SDStatusMonitor::removePreventExitForLocaleReason(const std::string& reason) {
    std::unique_lock lock(state_->mutex);
    state_->preventExitReasons.erase(reason);
    const std::string reasons = listed(state_->preventExitReasons);
    const bool exits = state_->preventExitReasons.empty() && std::exchange(state_->exitPending, false);
    lock.unlock();

    daemon_log.notice("Removed reason to prevent locale change exit (reason %{public}@, reasons %{public}@)", reason,
                      reasons);
    if (!exits) return;
    daemon_log.notice("Exiting for language change -- delayed");
    state_->program.exit(0);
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
