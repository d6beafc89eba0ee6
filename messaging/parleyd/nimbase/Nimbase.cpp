#include "messaging/parleyd/nimbase/Nimbase.h"

#include "messaging/parleyd/nimbase/SyncActivities.h"
#include "messaging/parleyd/nimbase/SyncRequests.h"
#include "messaging/parleyd/standins/NimbaseSettings.h"
#include "messaging/parleyd/standins/RecordedCalls.h"
#include "platform/chatter/Chatterhub.h"

Nimbase::Nimbase(Chatterhub& hub, ListenerRegistry& listeners)
    : engine_(hub), switch_(hub.daemon, engine_), downloads_(hub, listeners, engine_) {}

RequestRows Nimbase::requests() {
    RequestRows rows = syncRequests(engine_);
    for (const RequestRows& more : {switch_.requests(), downloads_.requests()})
        rows.insert(rows.end(), more.begin(), more.end());
    return rows;
}

void Nimbase::start() {
    if (!IMAllowMessagesInNimbrel()) return unregisterFromNimbaseSyncing();
    recordMetricIsNimbaseEnabled();
    activities_ = registerForNimbaseSyncing(engine_);
    recordCall("IMDNimbaseSpillbinManager", "registerWithCacheDelete");
    recordCall("IMDNimbaseSyncController", "kickOffNimbaseSyncIfNeededOnParleydLaunch");
    recordCall("IMDNimbaseUtilities", "fetchSecurityLevelAndUpdateQocSwitchEligibility");
    recordCall("IMPowerWiFiUsageCollector", "sharedInstance");
}

void Nimbase::broadcastNimbaseStateAfterFetchingAccountStatus() {
    ::broadcastNimbaseStateAfterFetchingAccountStatus(engine_);
}
