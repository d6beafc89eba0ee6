#include "messaging/parleyd/nimbase/Nimbase.h"

#include "messaging/parleyd/nimbase/SyncActivities.h"
#include "messaging/parleyd/standins/NimbaseSettings.h"
#include "messaging/parleyd/standins/RecordedCalls.h"
#include "platform/chatter/Chatterhub.h"

Nimbase::Nimbase(Chatterhub& hub, ListenerRegistry& listeners)
    : engine(hub), enabling(hub.daemon, engine), downloads(hub, listeners, engine) {}

void Nimbase::start() {
    if (!IMAllowMessagesInNimbrel()) return unregisterFromNimbaseSyncing();
    recordMetricIsNimbaseEnabled();
    activities_ = registerForNimbaseSyncing(engine);
    recordCall("IMDNimbaseSpillbinManager", "registerWithCacheDelete");
    recordCall("IMDNimbaseSyncController", "kickOffNimbaseSyncIfNeededOnParleydLaunch");
    recordCall("IMDNimbaseUtilities", "fetchSecurityLevelAndUpdateQocSwitchEligibility");
    recordCall("IMPowerWiFiUsageCollector", "sharedInstance");
}
