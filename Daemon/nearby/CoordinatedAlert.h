#pragma once

#include "Daemon/nearby/Sightings.h"
#include "platform/queues/Timer.h"

// Decides once whether this device is the one of its user's to alert: at once where it can, else after listening for a
// second to how busy the user is with the others. Lives on the agent's queue; owned by the client's connection.
class CoordinatedAlert {
public:
    CoordinatedAlert(Sightings& sightings, std::uint32_t alertType, std::function<void(bool bestIsMe)> decided);

private:
    void finish();

    Sightings& sightings_;
    const std::uint32_t alertType_;
    const std::function<void(bool)> decided_;
    std::map<Uuid, std::uint32_t> levels_;  // of all who were heard, strangers too
    Timer timer_;
    Subscription scan_;
};
