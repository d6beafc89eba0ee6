#pragma once

#include <list>

#include "platform/power/PowerSourcePublisher.h"

// Publishes conveyd's power sources, one for each accessory identifier and part identifier. For any queue: a call waits
// for the manager's own, which waits only for wardend.
class SDPowerSourceManager {
public:
    static std::shared_ptr<SDPowerSourceManager> sharedPowerSourceManager();
    SDPowerSourceManager();

    // Merges it into the known source that matches, if there is one. Answers 0 or a status; -6705 for no source.
    int publishPowerSource(const std::optional<SFPowerSource>& source);
    // Withdraws the known source that matches, unless that one is of another transport.
    void invalidatePowerSource(const SFPowerSource& source);

private:
    using Publishers = std::list<PowerSourcePublisher>;

    Publishers::iterator matching(const SFPowerSource& source);

    const std::shared_ptr<Queue> queue_;
    Publishers publishers_;  // each has published
};
