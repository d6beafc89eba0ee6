/*
 * Turns pings, service answers and watched facts into a few main-queue states, and tells others
 * when one changes. Pauses are a map of timers, and the two callbacks run only as it goes from
 * empty to filled and back. A refusal by the service raises one password alert through the shared
 * MSAlertManager; a success, or the fact that the password is no longer needed, takes it down and
 * re-arms it. The power assertion follows a count, but lags behind releaseBusy until
 * toggleAssertion runs.
 */
#include "platform/glimvar/Managers.h"

#include "platform/glimvar/Names.h"
#include "platform/glimvar/Person.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/power/PowerFacts.h"
#include "platform/queues/Program.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/Defaults.h"

namespace glimvar {

namespace {
constexpr Duration pauseTime = 60s;
constexpr const char *passwordAlert = "password", *passwordAlertShownKey = "PasswordAlertShown";
}  // namespace

// A known UUID keeps its timer, which is only armed again: pings at 0 s and 40 s end the pause at
// 100 s.
void MSPauseManager::pingPauseUUID(const Uuid& uuid) {
    const bool wasPaused = isPaused();
    // The callback passes a copy of the UUID, since erasing the entry destroys the timer that
    // holds the captured one.
    pauses_.try_emplace(uuid, Program::current().mainQueue, [this, uuid] { unpauseUUID(Uuid(uuid)); })
        .first->second.arm(pauseTime);
    if (!wasPaused && didPause) didPause();
}

void MSPauseManager::unpauseUUID(const Uuid& uuid) {
    // erase gives 0 for an unknown UUID, so unpausing twice calls didUnpause once.
    if (pauses_.erase(uuid) && !isPaused() && didUnpause) didUnpause();
}

Result<void> MSAlertManager::displayAlert(const UserAlert& alert, Task answered) {
    withdraw(alert.identifier);
    const std::uint64_t serial = ++lastSerial_;
    // An answer may come after its alert was replaced: with serial 4 up, an answer to serial 3 is
    // ignored. The entry goes before answered runs, so isUp is already false there.
    const auto ended =
        lifetime_.guard([this, identifier = alert.identifier, serial, answered](UserAlert::Answer answer) {
            const auto up = serials_.find(identifier);
            if (up == serials_.end() || up->second != serial) return;
            serials_.erase(up);
            if (answered && answer != UserAlert::Answer::dismissed) answered();
        });
    TRY(showUserAlert(alert, ended));
    // Noted only now, so that an alert that could not be shown does not count as up.
    serials_[alert.identifier] = serial;
    return {};
}

void MSAlertManager::withdraw(const std::string& identifier) {
    if (serials_.erase(identifier)) withdrawUserAlert(identifier);
}

MSAuthenticationManager::MSAuthenticationManager()
    : alerts_(Program::current().shared<MSAlertManager>()),
      password_(Facts().observe(facts::accountNeedsPassword, Program::current().mainQueue, [this] {
          if (Facts().get(facts::accountNeedsPassword)) return;
          isWaiting_ = false;
          rearmAuthenticationAlert();
          NotificationCenter::current()->post(kMSAuthenticationManagerDidReceiveAuthenticationChangeNotification, this);
      })) {}

void MSAuthenticationManager::didEncounterAuthenticationFailureForPersonID(const std::string&) {
    // The password may have been given while the refusal was on its way.
    isWaiting_ = Facts().get(facts::accountNeedsPassword);
    if (!isWaiting_)
        return NotificationCenter::current()->post(kMSAuthenticationManagerDidReceiveAuthenticationChangeNotification,
                                                   this);

    // The key is set by the user's answer and not by the display, so an alert that was merely
    // dismissed may come again.
    if (alerts_->isUp(passwordAlert) || Defaults(preferenceDomain).boolean(passwordAlertShownKey) == true) return;
    const UserAlert alert{"Password Needed", "Enter your account's password in Settings to go on with your photos.",
                          "OK", "", passwordAlert};
    const Result<void> shown =
        alerts_->displayAlert(alert, [] { (void)Defaults(preferenceDomain).set(passwordAlertShownKey, true); });
    if (!shown) glimvarLog.error("The password alert cannot be shown: %{public}@", shown.error());
}

void MSAuthenticationManager::didEncounterAuthenticationSuccessForPersonID(const std::string&) {
    isWaiting_ = false;
    rearmAuthenticationAlert();
}

void MSAuthenticationManager::rearmAuthenticationAlert() {
    alerts_->withdraw(passwordAlert);
    const Defaults defaults(preferenceDomain);
    if (!defaults.value(passwordAlertShownKey).isNull()) (void)defaults.remove(passwordAlertShownKey);
}

MSBatteryPowerMonitor::MSBatteryPowerMonitor()
    : power_(Facts().observe(facts::externalPower, Program::current().mainQueue, [this] {
          NotificationCenter::current()->post(kMSBatteryPowerMonitorExternalPowerSourceChangedNotification, this);
      })) {}

bool MSBatteryPowerMonitor::isExternalPowerConnected() const { return Facts().get(facts::externalPower); }

void MSPowerAssertionManager::retainBusy() {
    ++busyCount_;
    toggleAssertion();
}

// An ID of 0 means that none is held. Retain, release and retain again keep the same assertion, as
// nothing toggles at 0 in between.
void MSPowerAssertionManager::toggleAssertion() {
    if (busyCount_ > 0 && !assertion_) assertion_ = PowerAssertions::current()->create({{"name", preferenceDomain}});
    if (busyCount_ <= 0 && assertion_) PowerAssertions::current()->release(std::exchange(assertion_, 0));
}

}  // namespace glimvar
