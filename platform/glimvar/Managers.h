#pragma once

#include <map>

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

// Knows whether the service wants the account's password, and asks for it with one alert until that is re-armed. Posts
// kMSAuthenticationManagerDidReceiveAuthenticationChangeNotification when the password was given.
class MSAuthenticationManager {
public:
    MSAuthenticationManager();

    bool isWaitingForAuth() const { return isWaiting_; }
    void didEncounterAuthenticationFailureForPersonID(const std::string& personID);
    void didEncounterAuthenticationSuccessForPersonID(const std::string& personID);
    void rearmAuthenticationAlert();

private:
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
