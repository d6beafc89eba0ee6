#pragma once

#include "platform/queues/Timer.h"

class KnownDevices;

// With the preference "leashEnabled", tells the user once when the active paired device has not been near for a while,
// and takes that back when it returns. Lives on the agent's queue.
class LeashAlert {
public:
    LeashAlert(std::shared_ptr<Queue> queue, KnownDevices& devices);

    void update();  // the devices or the preferences may have changed

private:
    void show();

    KnownDevices& devices_;
    std::string missing_;  // the identifier of the device that is away
    bool shown_ = false;
    Timer timer_;
};
