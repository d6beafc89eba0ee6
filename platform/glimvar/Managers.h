#pragma once

#include <map>

#include "platform/alerts/UserAlerts.h"
#include "platform/power/PowerAssertions.h"
#include "platform/queues/Lifetime.h"
#include "platform/queues/Timer.h"

// What the two engines of a program share: `Program::shared<T>()`. All live on the main queue.
namespace glimvar {

// A pause lasts until its UUID is unpaused, or for 60 s after its last ping.
class MSPauseManager {
public:
    Task didPause, didUnpause;

    bool isPaused() const { return !pauses_.empty(); }
    void pingPauseUUID(const Uuid& uuid);
    void unpauseUUID(const Uuid& uuid);

private:
    std::map<Uuid, Timer> pauses_;
};

// An alert goes with its program, so this one should stay while any is up. One with the identifier of another takes its
// place.
class MSAlertManager {
public:
    Result<void> displayAlert(const UserAlert& alert, Task answered = {});  // by the user, and not otherwise
    void withdraw(const std::string& identifier);
    bool isUp(const std::string& identifier) const { return serials_.contains(identifier); }
    bool isAnyUp() const { return !serials_.empty(); }

private:
    std::map<std::string, std::uint64_t> serials_;  // by identifier
    std::uint64_t lastSerial_ = 0;
    Lifetime lifetime_;
};

// Knows whether the service wants the account's password, and asks for it until the user has answered one alert or this
// is re-armed. Posts kMSAuthenticationManagerDidReceiveAuthenticationChangeNotification when the password was given.
class MSAuthenticationManager {
public:
    MSAuthenticationManager();

    bool isWaitingForAuth() const { return isWaiting_; }
    void didEncounterAuthenticationFailureForPersonID(const std::string& personID);
    void didEncounterAuthenticationSuccessForPersonID(const std::string& personID);
    void rearmAuthenticationAlert();

private:
    const std::shared_ptr<MSAlertManager> alerts_;
    bool isWaiting_ = false;
    Subscription password_;
};

// Posts kMSBatteryPowerMonitorExternalPowerSourceChangedNotification.
class MSBatteryPowerMonitor {
public:
    MSBatteryPowerMonitor();
    bool isExternalPowerConnected() const;

private:
    Subscription power_;
};

// Keeps the device awake while an engine is busy.
class MSPowerAssertionManager {
public:
    void retainBusy();
    void releaseBusy() { --busyCount_; }
    void toggleAssertion();  // takes or drops it, as the count is

private:
    int busyCount_ = 0;
    PowerAssertionID assertion_ = 0;
};

}  // namespace glimvar
