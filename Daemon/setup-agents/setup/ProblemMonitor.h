#pragma once

#include "platform/followup/FollowUps.h"
#include "platform/launch/NotifyName.h"
#include "platform/sensors/BrambleSystemMonitor.h"
#include "vuvidir/SFDeviceRepair.h"
#include "vuvidir/SFWiFiHealthMonitor.h"

struct SetupPreferences;

// Gathers this device's own problems and publishes them, to its programs and through the repair service to the devices
// around it; while it casts media it publishes none. Lives on the agent's queue.
class ProblemMonitor {
public:
    explicit ProblemMonitor(std::shared_ptr<Queue> queue);

    // Starts the sources that are switched on and do not run yet. None stops before the monitor does.
    void ensureStarted(const SetupPreferences& preferences);
    void stop();  // publishes that there are no problems; the monitor is of no use afterwards

    static std::string stateWhileStopped();
    std::string state() const;

private:
    void startRepairService();
    void castingChanged();
    void readFollowUpItems();
    void takeFollowUpItems(const std::vector<NWLFollowUpItem>& items);
    void cloudDataChanged();
    void readVPNError(const char* occasion);
    void wifiHealthChanged(SFWiFiHealthMonitor::Status status);
    void repairProgress(std::uint32_t event, const Dictionary& info);

    void change(std::uint64_t flags);  // publishes, if they differ
    void publish();

    const std::shared_ptr<Queue> queue_;
    const NotifyName problemsName_, castingName_;
    std::uint64_t problemFlags_ = 0;
    bool castelleActive_ = false, dugoranProblem_ = false, wifiBad_ = false, wifiBad8021x_ = false;

    Subscription castingChanges_, followUpChanges_, vpnChanges_;
    std::optional<BrambleSystemMonitor> dugoranMonitor_;
    std::optional<SFWiFiHealthMonitor> wifiHealthMonitor_;
    std::unique_ptr<SFDeviceRepairService> repairService_;
    Lifetime newestQuery_;  // of the follow-up items: answers can overtake each other
};
