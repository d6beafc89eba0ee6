#include "Daemon/nearby/NearbyRows.h"

#include "Daemon/nearby/AgentSessions.h"
#include "Daemon/nearby/DiscoveryRows.h"
#include "Daemon/nearby/SDNearbyAgent.h"

namespace {

// The part of the state dump that can be asked for alone.
struct DeviceSetsDump final : Component {
    std::string state(StateLevel level) override {
        return level == StateLevel::full ? SDNearbyAgent::sharedNearbyAgent()->knownDevices.state() : "";
    }
};

}  // namespace

void addNearbyRows(CoreRegistry& registry) {
    registry.features.push_back({.name = "nearby",
                                 .phase = Phase::serverAgent,
                                 .order = startOrder::nearbyAgent,
                                 .make = SDNearbyAgent::sharedNearbyAgent});
    addSessionRequestRows(registry);
    registry.features.push_back(
        {.name = "qdn", .phase = Phase::serverAgent, .order = startOrder::nearbyAgent, .make = [] {
             return std::make_shared<DeviceSetsDump>();
         }});
    addDiscoveryRows(registry);
}
