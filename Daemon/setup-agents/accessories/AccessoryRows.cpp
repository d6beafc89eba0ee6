#include "Daemon/setup-agents/accessories/AccessoryRows.h"

#include "Daemon/core/SDKonduConnection.h"
#include "Daemon/setup-agents/AgentOrder.h"
#include "Daemon/setup-agents/accessories/SDDeviceAssetMonitor.h"
#include "Daemon/setup-agents/accessories/SDPairedDeviceAgent.h"
#include "Daemon/setup-agents/accessories/SDPlazettaAgent.h"
#include "Daemon/setup-agents/accessories/SDProximityPairingAgent.h"
#include "vuvidir/Errors.h"
#include "vuvidir/Names.h"
#include "vuvidir/SetupRequests.h"

namespace {

struct ProximityFeature final : Component {
    void activate(const std::shared_ptr<Queue>& queue) override {
        proximityLog.info("Activate");
        agent.emplace(queue).prefsChanged();
    }
    void prefsChanged() override { agent->prefsChanged(); }
    void invalidate() override {
        proximityLog.info("Invalidate");
        agent.reset();
    }
    std::string state(StateLevel) override { return agent->description(); }

    std::optional<SDProximityPairingAgent> agent;  // none on an audio accessory
};

// Serves one call of one client.
class HeadphoneRequests final : public SFHeadphoneRequests {
public:
    HeadphoneRequests(SDProximityPairingAgent& agent, SDKonduConnection& client) : agent_(agent), client_(client) {}

    void retriggerProximityPairing(kondu::Reply<Error> completion) override {
        completion(agent_.retriggerProximityPairing());
    }

    void bluetoothUserInteraction(kondu::Reply<Error> completion) override {
        const std::string name(kSFEntitlementBluetoothUserInteraction);
        if (!client_.holds(name)) client_.hold(name, agent_.bluetoothUserInteractionStart());
        completion({});
    }

private:
    SDProximityPairingAgent& agent_;
    SDKonduConnection& client_;
};

void addProximityRows(CoreRegistry& registry) {
    const auto feature = std::make_shared<ProximityFeature>();
    registry.features.push_back({.name = "prox",
                                 .phase = Phase::serverAgent,
                                 .order = startOrder::proximityPairingAgent,
                                 .wanted = isNoAudioAccessory,
                                 .make = [feature] { return feature; }});

    const auto serve = [feature](SDKonduConnection& client, kondu::Call call) {
        if (!feature->agent) return call.reply.fail(SFStatusError(kSFStatusNotPrepared));
        kondu::targetOf<SFHeadphoneRequests>(std::make_shared<HeadphoneRequests>(*feature->agent, client))
            ->receive(std::move(call));
    };
    registry.requests.push_back(
        {"retriggerProximityPairing", "RetriggerProximityPairing", kSFEntitlementClient, serve});
    registry.requests.push_back(
        {"bluetoothUserInteraction", "BluetoothUserInteraction", kSFEntitlementBluetoothUserInteraction, serve});

    const auto addWord = [&](std::string_view word, auto test, std::string firstParameter = {}) {
        registry.diagnosticWords.push_back({word, DiagnosticWord::Case::matters, [=](std::string_view rest) {
                                                if (!feature->agent) return SFStatusError(kSFStatusNotPrepared);
                                                (*feature->agent.*test)(firstParameter + std::string(rest));
                                                return Error();
                                            }});
    };
    addWord("ppair", &SDProximityPairingAgent::testPairingUI);
    addWord("pstat", &SDProximityPairingAgent::testStatusUI);
    addWord("mismatch", &SDProximityPairingAgent::testStatusUI, "mismatch");
}

}  // namespace

void addAccessoryRows(CoreRegistry& registry) {
    addProximityRows(registry);
    registry.features.push_back(
        {.name = "card activation", .order = startOrder::cardActivation, .wanted = isNoAudioAccessory, .make = [] {
             return std::make_shared<SDPlazettaAgent>();
         }});
    registry.features.push_back({.name = "device assets",
                                 .order = startOrder::cardActivation,
                                 .wanted = isNoAudioAccessory,
                                 .make = SDDeviceAssetMonitor::sharedAssetMonitor});
}

void addPairedDeviceRows(CoreRegistry& registry) {
    registry.features.push_back({.name = "paired device", .order = startOrder::cardActivation, .make = [] {
                                     const auto agent = SDPairedDeviceAgent::sharedAgent();
                                     publishProvider<PairedWatchProvider>(agent);
                                     return agent;
                                 }});
}
