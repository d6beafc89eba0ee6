#include "Daemon/nearby/NearbyRows.h"

#include "Daemon/nearby/AgentSessions.h"
#include "Daemon/nearby/SDNearbyAgent.h"

void addNearbyRows(CoreRegistry& registry) {
    registry.features.push_back({.name = "nearby",
                                 .phase = Phase::serverAgent,
                                 .order = startOrder::nearbyAgent,
                                 .make = SDNearbyAgent::sharedNearbyAgent});
    addSessionRequestRows(registry);
}
