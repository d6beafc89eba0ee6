#include "Daemon/Features.h"

#include "Daemon/auto-unlock/AutoUnlockRows.h"
#include "Daemon/browsing/BrowsingRows.h"
#include "Daemon/core/streams/SDServiceManager.h"
#include "Daemon/flicket-receive/ReceiveManagerRows.h"
#include "Daemon/flicket/receiver/ReceiverRows.h"
#include "Daemon/flicket/sender/SenderRows.h"
#include "Daemon/hashes/ContactHashRows.h"
#include "Daemon/kinhop/KinhopRows.h"
#include "Daemon/kinhop/hotspot/HotspotRows.h"
#include "Daemon/nearby/NearbyRows.h"
#include "Daemon/paired-unlock/PairedUnlockRows.h"
#include "Daemon/setup-agents/accessories/AccessoryRows.h"
#include "Daemon/setup-agents/remote/RemoteRows.h"
#include "Daemon/setup-agents/setup/SetupAgentRows.h"
#include "Daemon/stylus-setup/SDR509SetupAgent.h"
#include "VelmarIDAgent/AccountAgentRows.h"
#include "platform/apps/WorkspaceSettingsOpener.h"
#include "platform/keystore/SoftServices.h"
#include "platform/metrics/Metrics.h"
#include "platform/plinthos/HomeUserAlerts.h"
#include "platform/queues/Program.h"

namespace {

void beginMetrics(CoreRegistry&) { SFQMTEnsureInitialized(); }

void addKeyServices(CoreRegistry& registry) {
    registry.features.push_back({.name = "key store", .order = startOrder::keyStore, .make = [] {
                                     registerSoftKeyServices();
                                     return nullptr;
                                 }});
}

// Unless a test has put a user of its own there.
void connectScreen(CoreRegistry&) {
    Program& program = Program::current();
    if (!program.find<UserAlerts>())
        program.publish<UserAlerts>(std::make_shared<HomeUserAlerts>(HomeUserAlerts::StartsHomeProcess::no));
    if (!program.find<SettingsOpener>()) program.publish<SettingsOpener>(std::make_shared<WorkspaceSettingsOpener>());
}

}  // namespace

std::vector<AddRows> allFeatures() {
    // clang-format off
    return {
        beginMetrics,
        addKeyServices,
        addPairedUnlockRows,
        addAccountAgentRows,
        addAutoUnlockRows,
        addBrowsingRows,
        addKinhopRows, addHotspotRows,
        addContactHashRows,
        addStylusRows,
        addReceiverRows,
        addReceiveManagerRows,
        addSenderRows,
        connectScreen, addNearbyRows,
        addRemoteAgentRows,
        addSetupAgentRows, addAccessoryRows, addPairedDeviceRows,
        addCompanionStreamRows,
    };
    // clang-format on
}
