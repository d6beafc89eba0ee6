#include "Daemon/setup-agents/setup/SetupAgentRows.h"

#include "Daemon/setup-agents/AgentOrder.h"
#include "Daemon/setup-agents/setup/SDSetupAgent.h"
#include "Daemon/setup-agents/setup/SetupTestCards.h"
#include "platform/queues/Program.h"
#include "vuvidir/Names.h"
#include "vuvidir/SFDeviceRepair.h"

namespace {

constexpr std::pair<std::string_view, std::string_view> setupRequestLabels[] = {
    {"openSetupURL", "OpenSetupURL"},
    {"reenableProxCardType", "ReenableProxCardType"},
    {"repairDevice", "RepairDevice"},
    {"setupDevice", "SetupDevice"},
    {"retriggerProximitySetup", "RetriggerProximitySetup"},
    {"showDevicePickerWithInfo", "ShowDevicePicker"},
    {"triggerDwelloraDeviceDetectedWithURL", "TriggerDwelloraDeviceDetected"},
    {"nfcTagReaderUIActivateWithEndpoint", "NFCTagReaderUIActivate"},
};

}  // namespace

void addSetupAgentRows(CoreRegistry& registry) {
    if (!Program::current().find<SFDeviceRepairProvider>())
        Program::current().publish<SFDeviceRepairProvider>(SFDeviceRepairProviderCreate());

    const auto agent = SDSetupAgent::sharedSetupAgent();
    registry.features.push_back(
        {.name = "setup", .phase = Phase::serverAgent, .order = startOrder::setupAgent, .make = [=] { return agent; }});

    const auto serve = [target = kondu::targetOf<SFSetupRequests>(agent)](SDKonduConnection&, kondu::Call call) {
        target->receive(std::move(call));
    };
    for (const auto& [method, label] : setupRequestLabels)
        registry.requests.push_back({method, label, kSFEntitlementClient, serve});

    registry.assertions.push_back(
        {kSFAssertionPreventRepair, [=] { agent->setPreventRepair(true); }, [=] { agent->setPreventRepair(false); }});
    addSetupTestWords(registry);
}
