#pragma once

#include "platform/chatter/AgentRequest.h"
#include "platform/chatterbase/IMSystemMonitor.h"
#include "platform/queues/Backoff.h"

class Chatterhub;

// The daemon's side of the two helpers that change its store: it has Keepwell end the unprotected file after the first
// unlock, wakes Scythewell once a day, and has the chats reloaded after either. Lives on the main queue.
class StoreUpkeep final : IMSystemMonitorListener {
public:
    // A standing job: the real store may have unsent messages, of which the unprotected file knows nothing.
    static constexpr const char* switchJobName = "com.velmar.parleyd.unprotected";
    static constexpr const char* dailyJobName = "com.velmar.parleyd.daily-deletion";

    explicit StoreUpkeep(Chatterhub& hub);

    void start(Task ready);  // `ready` comes later: once a switch that is due has been tried

private:
    void systemDidLeaveFirstDataProtectionLock() override { switchIfDue(); }
    void switchIfDue();
    void keepwellReplied();
    void storeWasSwitched();
    void tellReady();
    void tellEarlyNews();
    void updateSwitchJob() const;

    Chatterhub& hub_;
    Task ready_;
    bool awaitsSwitch_ = false;
    std::unique_ptr<AgentRequest> request_;
    Backoff retry_;
    Timer patience_;
    std::vector<Subscription> observations_;
};
