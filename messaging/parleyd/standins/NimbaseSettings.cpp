#include "messaging/parleyd/standins/NimbaseSettings.h"

#include "messaging/parleyd/standins/RecordedCalls.h"
#include "platform/chatterbase/Names.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/Defaults.h"

bool IMAllowMessagesInNimbrel() { return !Facts().get(facts::accountName).empty(); }

bool nimbaseSyncingEnabled() {
    return Defaults(IMNimbaseDefinesDomain).boolean(IMNimbaseSyncingEnabled).value_or(false);
}

bool IMIsRunningInAutomation() {
    return Defaults(messagingDaemonIdentifier).boolean("RunningInAutomation").value_or(false);
}

void recordMetricIsNimbaseEnabled() { recordCall("IMDNimbaseSyncController", "recordMetricIsNimbaseEnabled"); }
