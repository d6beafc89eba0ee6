#include "platform/glimvar/Managers.h"

#include "platform/alerts/UserAlerts.h"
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

void MSPauseManager::pingPauseUUID(const Uuid& uuid) {
    const bool wasPaused = isPaused();
    pauses_.try_emplace(uuid, Program::current().mainQueue, [this, uuid] { unpauseUUID(Uuid(uuid)); })
        .first->second.arm(pauseTime);
    if (!wasPaused && didPause) didPause();
}

void MSPauseManager::unpauseUUID(const Uuid& uuid) {
    if (pauses_.erase(uuid) && !isPaused() && didUnpause) didUnpause();
}

MSAuthenticationManager::MSAuthenticationManager()
    : password_(Facts().observe(facts::accountNeedsPassword, Program::current().mainQueue, [this] {
          if (Facts().get(facts::accountNeedsPassword)) return;
          isWaiting_ = false;
          NotificationCenter::current()->post(kMSAuthenticationManagerDidReceiveAuthenticationChangeNotification, this);
      })) {}

void MSAuthenticationManager::didEncounterAuthenticationFailureForPersonID(const std::string&) {
    // The password may have been given while the refusal was on its way.
    isWaiting_ = Facts().get(facts::accountNeedsPassword);
    if (!isWaiting_)
        return NotificationCenter::current()->post(kMSAuthenticationManagerDidReceiveAuthenticationChangeNotification,
                                                   this);

    const Defaults defaults(preferenceDomain);
    if (defaults.boolean(passwordAlertShownKey) == true) return;
    const UserAlert alert{"Password Needed", "Enter your account's password in Settings to go on with your photos.",
                          "OK", "", passwordAlert};
    if (showUserAlert(alert, [](UserAlert::Answer) {})) (void)defaults.set(passwordAlertShownKey, true);
}

void MSAuthenticationManager::didEncounterAuthenticationSuccessForPersonID(const std::string&) {
    isWaiting_ = false;
    rearmAuthenticationAlert();
}

void MSAuthenticationManager::rearmAuthenticationAlert() {
    const Defaults defaults(preferenceDomain);
    if (defaults.value(passwordAlertShownKey).isNull()) return;
    withdrawUserAlert(passwordAlert);
    (void)defaults.remove(passwordAlertShownKey);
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

void MSPowerAssertionManager::toggleAssertion() {
    if (busyCount_ > 0 && !assertion_) assertion_ = PowerAssertions::current()->create({{"name", preferenceDomain}});
    if (busyCount_ <= 0 && assertion_) PowerAssertions::current()->release(std::exchange(assertion_, 0));
}

}  // namespace glimvar
