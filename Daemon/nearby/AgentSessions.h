#pragma once

#include "Daemon/core/CoreRegistry.h"
#include "Daemon/nearby/KnownDevices.h"
#include "Daemon/nearby/OwnAdvertisements.h"
#include "vuvidir/nearby/Sessions.h"

// Sessions as conveyd hosts them: with this device's peers, advertisements, account and contacts.
std::shared_ptr<nearby::Sessions> makeAgentSessions(const std::shared_ptr<Queue>& queue, KnownDevices& knownDevices,
                                                    OwnAdvertisements& advertisements);

Uuid ownBluetoothIdentifier();

void addSessionRequestRows(CoreRegistry& registry);
