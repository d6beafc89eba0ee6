#pragma once

// The places of these agents in Phase::serverAgent, behind the nearby agent.
namespace startOrder {
inline constexpr int remoteInteractionAgent = 30, remoteTextClient = 35, proximityPairingAgent = 40, setupAgent = 50,
                     autoFillAgent = 60;
}
